import {
  type BufferGeometry,
  type Object3D,
  type Texture,
  Vector2,
  type WebGLRenderer,
} from "three";
import { eachMesh, materialsOf, texturesOf } from "./materials.ts";
import type { SmoothPictures } from "./smoothing.ts";

export interface RenderStats {
  drawCalls: number;
  triangles: number;
  geometries: number;
  textures: number;
  estimatedGpuMB: number;
  /** `<width>x<height>` */
  canvasPx: string;
  pixelRatio: number;
  shadows: boolean;
}

export function renderStats(
  renderer: WebGLRenderer,
  pictures: SmoothPictures,
  world: Object3D,
): RenderStats {
  const { x: width, y: height } = renderer.getDrawingBufferSize(new Vector2());
  const { geometries, textures } = renderer.info.memory;
  const bytes = bytesOfWorld(world) + width * height * 4 * 2;
  return {
    drawCalls: pictures.drawCalls,
    triangles: pictures.triangles,
    geometries,
    textures,
    estimatedGpuMB: bytes / 1048576,
    canvasPx: `${width}x${height}`,
    pixelRatio: renderer.getPixelRatio(),
    shadows: renderer.shadowMap.enabled,
  };
}

function bytesOfWorld(world: Object3D): number {
  const geometries = new Set<BufferGeometry>();
  const textures = new Set<Texture>();
  eachMesh(world, mesh => {
    geometries.add(mesh.geometry);
    for (const material of materialsOf(mesh)) {
      for (const texture of texturesOf(material)) textures.add(texture);
    }
  });
  let bytes = 0;
  for (const { attributes, index } of geometries) {
    for (const { array } of [...Object.values(attributes), ...(index ? [index] : [])]) {
      bytes += array.byteLength;
    }
  }
  for (const { image } of textures as Set<Texture<{ width?: number; height?: number } | null>>) {
    // a third more for the mipmaps
    if (image?.width) bytes += image.width * (image.height ?? 0) * 4 * 1.33;
  }
  return bytes;
}

/** Counts the clearly different colours on the canvas. An empty stage has one. */
export function countColours(canvas: HTMLCanvasElement): number {
  const side = 64;
  const small = document.createElement("canvas");
  small.width = small.height = side;
  const context = small.getContext("2d")!; // every browser that has WebGL has it
  context.drawImage(canvas, 0, 0, side, side);
  const { data } = context.getImageData(0, 0, side, side);
  const colours = new Set<number>();
  for (let i = 0; i < data.length; i += 4) {
    colours.add(((data[i]! >> 4) << 8) | ((data[i + 1]! >> 4) << 4) | (data[i + 2]! >> 4));
  }
  return colours.size;
}
