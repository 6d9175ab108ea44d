import type { MeshLambertMaterial } from "three";

// The lights of the stage have no position, so a flat face is lit evenly and a round one smoothly:
// lighting the vertices looks nearly the same as lighting each pixel, and takes half the time on a
// device without a graphics chip. The vertex shader already outputs display colours.
const vertexShader = `
#include <common>
#include <morphtarget_pars_vertex>
#include <skinning_pars_vertex>
struct DirectionalLight { vec3 direction; vec3 color; };
struct HemisphereLight { vec3 direction; vec3 skyColor; vec3 groundColor; };
uniform DirectionalLight directionalLights[1];
uniform HemisphereLight hemisphereLights[1];
uniform vec3 diffuse;
uniform vec3 emissive;
varying vec3 vColour;

void main() {
  #include <beginnormal_vertex>
  #include <morphnormal_vertex>
  #include <skinbase_vertex>
  #include <skinnormal_vertex>
  #include <defaultnormal_vertex>
  #include <begin_vertex>
  #include <morphtarget_vertex>
  #include <skinning_vertex>
  #include <project_vertex>

  vec3 normalSeen = normalize(transformedNormal);
  DirectionalLight sun = directionalLights[0];
  HemisphereLight sky = hemisphereLights[0];
  vec3 light = max(dot(normalSeen, sun.direction), 0.0) * sun.color
    + mix(sky.groundColor, sky.skyColor, 0.5 + 0.5 * dot(normalSeen, sky.direction));
  vec3 linear = clamp(diffuse * light * RECIPROCAL_PI + emissive, 0.0, 1.0);
  vColour = mix(
    pow(linear, vec3(0.41666)) * 1.055 - 0.055,
    linear * 12.92,
    vec3(lessThanEqual(linear, vec3(0.0031308)))
  );
}`;

const fragmentShader = `
uniform float opacity;
varying vec3 vColour;

void main() {
  gl_FragColor = vec4(vColour, opacity);
}`;

export function lightPerVertex(material: MeshLambertMaterial): void {
  material.onBeforeCompile = shader => {
    shader.vertexShader = vertexShader;
    shader.fragmentShader = fragmentShader;
  };
  material.customProgramCacheKey = () => "vertex-light";
}
