import type { WebGLRenderer } from "three";

/** What the browser says of the graphics chip that draws. */
export function rendererName(renderer: WebGLRenderer): string {
  const gl = renderer.getContext();
  const info = gl.getExtension("WEBGL_debug_renderer_info");
  return String(gl.getParameter(info ? info.UNMASKED_RENDERER_WEBGL : gl.RENDERER));
}

/** Whether the processor does the drawing, for want of a graphics chip. */
export function isSoftwareRenderer(name: string): boolean {
  return /swiftshader|llvmpipe|software|mesa offscreen|microsoft basic render/i.test(name);
}
