import { requireAtMost, requireList, takeId } from "../designChecks.ts";
import { isPositive, refuseDesign } from "../designEngine.ts";
import { type PcbDesign, type PcbFootprint, type PcbRules, pcbLimits } from "./document.ts";

/**
 * Throws an `EngineError` for the first fault in a design without parameter references. Mistakes
 * that a learner can make on a well-formed board, such as a net of unknown pads, are left to the
 * design rule check.
 */
export function validatePcbDesign(design: PcbDesign): void {
  if (typeof design !== "object" || design?.kind !== "pcb") {
    refuseDesign("the design is not a printed circuit board", "kind");
  }
  const { board } = design;
  if (!isPositive(board?.width) || !isPositive(board.height)) {
    refuseDesign("board width and height must be positive numbers", "board");
  }
  if (Math.max(board.width, board.height) > pcbLimits.board) {
    refuseDesign(`boards are at most ${pcbLimits.board} mm`, "board", "limit_exceeded");
  }
  checkRules(design.rules);
  for (const list of ["footprints", "components", "nets", "traces", "vias"] as const) {
    requireList(design[list], list);
    requireAtMost(pcbLimits[list], design[list].length, list);
  }

  const footprintIds = new Set<string>();
  const padCounts = new Map<string, number>();
  design.footprints.forEach((footprint, i) => {
    const place = `footprints/${i}`;
    takeId(footprintIds, footprint, "footprint ids must be unique", place);
    checkFootprint(footprint, place);
    padCounts.set(footprint.id, footprint.pads.length);
  });

  const partIds = new Set<string>();
  const partRefusal = "component, trace and via ids must be unique";

  let pads = 0;
  design.components.forEach((component, i) => {
    const place = `components/${i}`;
    takeId(partIds, component, partRefusal, place);
    const padCount = padCounts.get(component.footprint);
    if (padCount === undefined) {
      refuseDesign(`footprint '${component.footprint}' does not exist`, `${place}/footprint`);
    }
    const { x, y, rotation } = component;
    if (!Number.isFinite(x) || !Number.isFinite(y) || ![0, 90, 180, 270].includes(rotation)) {
      refuseDesign("a component needs finite x, y and a rotation of 0, 90, 180 or 270", place);
    }
    pads += padCount;
  });
  requireAtMost(pcbLimits.pads, pads, "pads on the board", "components");

  const netIds = new Set<string>();
  design.nets.forEach((net, i) => {
    const place = `nets/${i}`;
    takeId(netIds, net, "net ids must be unique", place);
    const listsPads =
      Array.isArray(net.pads) &&
      net.pads.length <= pcbLimits.padsPerNet &&
      net.pads.every(pad => typeof pad === "string" && pad.length <= 73);
    if (!listsPads) refuseDesign("a net lists pad references (component.pad)", `${place}/pads`);
  });

  let segments = 0;
  design.traces.forEach((trace, i) => {
    const place = `traces/${i}`;
    takeId(partIds, trace, partRefusal, place);
    const { layer, width, points, net } = trace;
    if (layer !== "top" && layer !== "bottom") {
      refuseDesign("a trace is on 'top' or 'bottom'", `${place}/layer`);
    }
    if (!isPositive(width)) refuseDesign("a trace width must be positive", `${place}/width`);
    if (!Array.isArray(points) || points.length < 2 || !points.every(isPoint)) {
      refuseDesign("a trace has at least two finite points", `${place}/points`);
    }
    requireAtMost(pcbLimits.pointsPerTrace, points.length, "points in a trace", `${place}/points`);
    if (net !== undefined && !netIds.has(net)) {
      refuseDesign(`net '${net}' does not exist`, `${place}/net`);
    }
    segments += points.length - 1;
  });
  requireAtMost(pcbLimits.segments, segments, "trace segments", "traces");

  design.vias.forEach((via, i) => {
    const place = `vias/${i}`;
    takeId(partIds, via, partRefusal, place);
    const { x, y, drill, diameter } = via;
    if (!isPoint([x, y]) || !isPositive(drill) || !isPositive(diameter)) {
      refuseDesign("a via needs finite x, y and positive drill and diameter", place);
    }
  });
}

function checkRules(rules: PcbRules): void {
  const layers: readonly unknown[] = rules?.layers;
  if (!Array.isArray(layers) || layers.length === 0) {
    refuseDesign("rules.layers is required", "rules/layers");
  }
  if (layers.length > 2) {
    refuseDesign("at most two copper layers are supported", "rules/layers", "limit_exceeded");
  }
  const known = layers.every(layer => layer === "top" || layer === "bottom");
  if (!known || new Set(layers).size < layers.length || !layers.includes("top")) {
    refuseDesign("layers are 'top' and optionally 'bottom'", "rules/layers", "unsupported_feature");
  }
  for (const key of ["minTraceWidth", "minClearance", "minViaDrill", "minAnnularRing"] as const) {
    if (!isPositive(rules[key])) {
      refuseDesign(`rules.${key} must be a positive number`, `rules/${key}`);
    }
  }
  if (!Number.isFinite(rules.edgeClearance) || rules.edgeClearance < 0) {
    refuseDesign("rules.edgeClearance must be a number >= 0", "rules/edgeClearance");
  }
}

function checkFootprint({ pads, body }: PcbFootprint, place: string): void {
  if (!Array.isArray(pads) || pads.length === 0) {
    refuseDesign("a footprint needs pads", `${place}/pads`);
  }
  requireAtMost(pcbLimits.padsPerFootprint, pads.length, "pads in a footprint", `${place}/pads`);
  const ids = new Set<string>();
  pads.forEach((pad, j) => {
    const padPlace = `${place}/pads/${j}`;
    if (typeof pad?.id !== "string" || !/^[a-z0-9]{1,8}$/.test(pad.id) || ids.has(pad.id)) {
      refuseDesign("pad ids must be unique within a footprint", padPlace);
    }
    ids.add(pad.id);
    const { x, y, w, h, shape, drill } = pad;
    const shaped = isPositive(w) && isPositive(h) && (shape === "rect" || shape === "round");
    if (!isPoint([x, y]) || !shaped) {
      refuseDesign("a pad needs finite x, y, positive w, h and a shape", padPlace);
    }
    if (shape === "round" && w !== h) {
      refuseDesign("a round pad has w = h (its diameter)", padPlace);
    }
    if (drill !== undefined && !(isPositive(drill) && drill < Math.min(w, h))) {
      refuseDesign("a drill must be positive and smaller than the pad", padPlace);
    }
  });
  if (![body?.w, body?.h, body?.height].every(isPositive)) {
    refuseDesign("a footprint body needs positive w, h and height", `${place}/body`);
  }
}

function isPoint(point: unknown): boolean {
  return Array.isArray(point) && point.length === 2 && point.every(Number.isFinite);
}
