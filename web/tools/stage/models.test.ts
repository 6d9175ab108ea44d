import { Mesh } from "three";
import { expect, test } from "vitest";
import { readModel } from "./models.ts";

/** A binary glTF file with one triangle as its data. */
function glb(members: object): Uint8Array {
  const triangle = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const json = JSON.stringify({
    asset: { version: "2.0" },
    buffers: [{ byteLength: 36 }],
    bufferViews: [{ buffer: 0, byteLength: 36 }],
    accessors: [
      {
        bufferView: 0,
        componentType: 5126,
        count: 3,
        type: "VEC3",
        min: [0, 0, 0],
        max: [1, 1, 0],
      },
    ],
    ...members,
  });
  const text = new TextEncoder().encode(json.padEnd(Math.ceil(json.length / 4) * 4));
  const head = (...numbers: number[]) => new Uint8Array(new Uint32Array(numbers).buffer);
  const parts = [
    head(0x46546c67, 2, 28 + text.length + 36, text.length, 0x4e4f534a),
    text,
    head(36, 0x004e4942),
    new Uint8Array(triangle.buffer),
  ];
  return new Uint8Array(parts.flatMap(part => [...part]));
}

test("a model is shown without what no lesson shows of it", async () => {
  const attributes = { POSITION: 0 };
  const copies = await readModel(
    glb({
      scene: 1,
      scenes: [{ nodes: [1] }, { nodes: [0] }],
      nodes: [
        {
          mesh: 0,
          camera: 0,
          skin: 0,
          weights: [1],
          translation: [0, 2, 0],
          extras: { long: "text" },
          extensions: { EXT_mesh_gpu_instancing: { attributes: { TRANSLATION: 0 } } },
        },
        { camera: 0 },
      ],
      meshes: [{ primitives: [{ attributes, targets: [attributes] }], extras: { long: "text" } }],
      cameras: [{ type: "perspective", perspective: { yfov: 1, znear: 1 } }],
      skins: [{ joints: [1] }],
      animations: [
        {
          channels: [{ sampler: 0, target: { node: 0, path: "translation" } }],
          samplers: [{ input: 0, output: 0 }],
        },
      ],
    }),
  );
  const [shown, ...others] = copies().children;
  expect(others).toEqual([]);
  expect(shown).toBeInstanceOf(Mesh);
  expect(shown).toMatchObject({ type: "Mesh", children: [], userData: {}, position: { y: 2 } });
});
