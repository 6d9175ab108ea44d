import type { PcbDesign } from "../engines/pcb-design/document.ts";

/** A board of two layers without any components, whose one footprint is a round pad of 1 mm. */
export const emptyBoard: PcbDesign = {
  schemaVersion: "0.1",
  kind: "pcb",
  board: { width: 50, height: 40 },
  rules: {
    layers: ["top", "bottom"],
    minTraceWidth: 0.2,
    minClearance: 0.25,
    edgeClearance: 0.5,
    minViaDrill: 0.3,
    minAnnularRing: 0.1,
  },
  footprints: [
    {
      id: "dot",
      pads: [{ id: "1", x: 0, y: 0, shape: "round", w: 1, h: 1 }],
      body: { w: 1, h: 1, height: 1 },
    },
  ],
  components: [],
  nets: [],
  traces: [],
  vias: [],
};
