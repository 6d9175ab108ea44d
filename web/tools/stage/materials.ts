import {
  type BufferGeometry,
  Color,
  FrontSide,
  type Material,
  Mesh,
  MeshLambertMaterial,
  MeshStandardMaterial,
  type Object3D,
  SRGBColorSpace,
  Texture,
} from "three";
import { LineSegments2 } from "three/examples/jsm/lines/LineSegments2.js";
import type { VisualMaterial } from "../../../core/src/documents/scene.ts";
import { roundTo } from "../../../core/src/protocol/math.ts";
import { lightPerVertex } from "./vertexLight.ts";

/** Red, green and blue from 0 to 1 as a display shows them, like every colour in a document. */
export type Rgb = readonly [red: number, green: number, blue: number];

type LitMaterial = MeshStandardMaterial | MeshLambertMaterial;

export const displayColour = ([r, g, b]: Rgb) => new Color().setRGB(r, g, b, SRGBColorSpace);

/**
 * The colour in which a surface is painted for it to look like the given one. Scenes draw their grounds
 * and boards in a charcoal that would weigh on the whole picture: such dull colours are lifted to a calm
 * light grey, while vivid, dark and light ones stay as they are.
 */
export function surfaceColour(colour: Color): Color {
  const { r, g, b } = colour.getRGB({ r: 0, g: 0, b: 0 }, SRGBColorSpace);
  const brightest = Math.max(r, g, b);
  if (brightest === 0) return colour.clone();
  const saturation = 1 - Math.min(r, g, b) / brightest;
  const share =
    smoothstep(brightest, 0.33, 0.37) *
    (1 - smoothstep(brightest, 0.6, 0.7)) *
    (1 - smoothstep(saturation, 0.2, 0.45));
  const lifted = (value: number) => 0.88 + 0.1 * brightest + 0.5 * (value - brightest);
  return colour.clone().lerp(displayColour([lifted(r), lifted(g), lifted(b)]), share);
}

function smoothstep(value: number, low: number, high: number): number {
  const t = Math.min(Math.max((value - low) / (high - low), 0), 1);
  return t * t * (3 - 2 * t);
}

/** Paints a surface, which remembers the colour that was asked for. */
function paint(material: LitMaterial, colour: Color): void {
  material.color.copy(surfaceColour(colour));
  material.userData.colour = colour.clone();
}

/** A fresh material every time: what recolours one visual must not touch another. */
export function sceneMaterial(material: VisualMaterial, low: boolean): LitMaterial {
  const [r, g, b, opacity] = material.baseColor;
  const full = new MeshStandardMaterial({
    // a metal shows its surroundings; the stage has none, which would leave it dark
    metalness: (material.metallic ?? 0) * 0.5,
    roughness: material.roughness ?? 0.8,
    transparent: opacity < 1,
    opacity,
    // what lies behind glass or in water must show, whichever is drawn first
    depthWrite: opacity === 1,
  });
  paint(full, displayColour([r, g, b]));
  return low ? (toLow(full) as LitMaterial) : full;
}

/** The cheaper twin of a standard material, which it remembers; any other material stays. */
export function toLow(material: Material): Material {
  if (!(material instanceof MeshStandardMaterial)) return material;
  const { color, map, transparent, opacity, depthWrite, emissive, side, vertexColors } = material;
  const low = new MeshLambertMaterial({
    color,
    map,
    transparent,
    opacity,
    depthWrite,
    emissive,
    side,
    vertexColors,
  });
  if (!map && !vertexColors && side === FrontSide) lightPerVertex(low);
  low.userData.hq = material;
  low.userData.colour = material.userData.colour;
  return low;
}

/** The full twin of a low material, or the material itself. */
export const toHigh = (material: Material): Material => material.userData.hq ?? material;

export const materialsOf = ({ material }: Mesh): Material[] =>
  Array.isArray(material) ? material : [material];

/** Every solid thing below an object. */
export function eachMesh(root: Object3D, visit: (mesh: Mesh) => void): void {
  root.traverse(object => {
    // a pen's thick line is made of small meshes too
    if (object instanceof Mesh && !(object instanceof LineSegments2)) visit(object);
  });
}

/** Colours a visual, and lets it glow when a glow is given, at either graphics level. */
export function recolour(root: Object3D, colour: Color, glow?: Color): void {
  for (const material of litMaterials(root)) {
    for (const twin of new Set([material, toHigh(material) as LitMaterial])) {
      paint(twin, colour);
      if (glow) twin.emissive?.copy(glow);
    }
  }
}

function litMaterials(root: Object3D): LitMaterial[] {
  const found: LitMaterial[] = [];
  eachMesh(root, mesh => {
    for (const material of materialsOf(mesh)) {
      if ("color" in material) found.push(material as LitMaterial);
    }
  });
  return found;
}

/** The colour of a visual's first mesh as it was given, free of the rounding on the way. */
export function colourOf(root: Object3D): [number, number, number] | null {
  const [first] = litMaterials(root);
  if (!first) return null;
  const colour: Color = first.userData.colour ?? first.color;
  const { r, g, b } = colour.getRGB({ r: 0, g: 0, b: 0 }, SRGBColorSpace);
  return [roundTo(r, 4), roundTo(g, 4), roundTo(b, 4)];
}

const highlight = new Color(0x2a6df4);

/** Gives the mesh the glow of a selected thing, or its own glow back. */
export function setHighlight(mesh: Mesh, on: boolean): void {
  for (const material of materialsOf(mesh)) {
    if (!("emissive" in material)) continue;
    const { emissive, userData } = material as LitMaterial;
    userData.baseEmissive ??= emissive.clone();
    emissive.copy(on ? highlight : userData.baseEmissive);
  }
}

/** Everything below an object that takes room on the graphics chip until it is disposed of. */
export function chipContent(root: Object3D): Set<BufferGeometry | Material | Texture> {
  const held = new Set<BufferGeometry | Material | Texture>();
  root.traverse(object => {
    if (!("geometry" in object && "material" in object)) return;
    const drawn = object as Mesh; // or a line, which holds the same two
    held.add(drawn.geometry);
    for (const own of materialsOf(drawn)) {
      for (const material of [own, toHigh(own)]) {
        held.add(material);
        for (const texture of texturesOf(material)) held.add(texture);
      }
    }
  });
  return held;
}

export function texturesOf(material: Material): Texture[] {
  return Object.values(material).filter(value => value instanceof Texture);
}
