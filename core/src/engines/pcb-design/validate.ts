import { requireAtMost, takeId } from "../designChecks.ts";
import { isPositive } from "../designEngine.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import {
  type PcbDesign,
  type PcbFootprint,
  type PcbRules,
  type PcbTrace,
  pcbLimits,
  pcbLists,
} from "./document.ts";
import { refusePcb } from "./refusals.ts";

/**
 * Throws an `EngineError` for the first fault in a design without parameter references. Mistakes
 * that a learner can make on a well-formed board, such as a net of unknown pads, are left to the
 * design rule check.
 */
export function validatePcbDesign(design: PcbDesign): void {
  if (typeof design !== "object" || design?.kind !== "pcb") {
    refusePcb("the design is not a printed circuit board", "kind");
  }
  const { board } = design;
  if (!isPositive(board?.width) || !isPositive(board.height)) {
    refusePcb("board width and height must be positive numbers", "board", "positive");
  }
  if (Math.max(board.width, board.height) > pcbLimits.board) {
    refusePcb(
      `boards are at most ${pcbLimits.board} mm`,
      "board",
      { reason: "atMost", highest: pcbLimits.board },
      "limit_exceeded",
    );
  }
  checkRules(design.rules);
  requireDesignLists(design, pcbLists);

  const padCounts = new Map<string, number>();
  const footprintIds = new Set<string>();
  const netIds = new Set<string>();
  const placedIds = new Set<string>();
  const takePlacedId = (thing: { id: string }, place: string) =>
    takeId(placedIds, thing, "component, trace and via ids must be unique", place);
  let [pads, segments] = [0, 0];
  fromEachThing<PcbDesign, void>(design, {
    footprints(footprint, place) {
      takeId(footprintIds, footprint, "footprint ids must be unique", place);
      checkFootprint(footprint, place);
      padCounts.set(footprint.id, footprint.pads.length);
    },
    components(component, place) {
      takePlacedId(component, place);
      const { footprint, x, y, rotation } = component;
      const padCount = padCounts.get(footprint);
      if (padCount === undefined) {
        refusePcb(`footprint '${footprint}' does not exist`, `${place}/footprint`, "missing");
      }
      if (!isPoint([x, y]) || ![0, 90, 180, 270].includes(rotation)) {
        refusePcb("a component needs finite x, y and a rotation of 0, 90, 180 or 270", place);
      }
      pads += padCount;
      requireAtMost(pcbLimits.pads, pads, "pads on the board", "components");
    },
    nets(net, place) {
      takeId(netIds, net, "net ids must be unique", place);
      const listsPads =
        Array.isArray(net.pads) &&
        net.pads.length <= pcbLimits.padsPerNet &&
        net.pads.every(pad => typeof pad === "string" && pad.length <= 73);
      if (!listsPads) refusePcb("a net lists pad references (component.pad)", `${place}/pads`);
    },
    traces(trace, place) {
      takePlacedId(trace, place);
      checkTrace(trace, place);
      const { net, points } = trace;
      if (net !== undefined && !netIds.has(net)) {
        refusePcb(`net '${net}' does not exist`, `${place}/net`, "missing");
      }
      segments += points.length - 1;
      requireAtMost(pcbLimits.segments, segments, "trace segments", "traces");
    },
    vias(via, place) {
      takePlacedId(via, place);
      const { x, y, drill, diameter } = via;
      if (!isPoint([x, y]) || !isPositive(drill) || !isPositive(diameter)) {
        refusePcb("a via needs finite x, y and positive drill and diameter", place, "positive");
      }
    },
  });
}

function checkRules(rules: PcbRules): void {
  const layers: readonly unknown[] = rules?.layers;
  if (!Array.isArray(layers) || layers.length === 0) {
    refusePcb("rules.layers is required", "rules/layers");
  }
  if (layers.length > 2) {
    refusePcb(
      "at most two copper layers are supported",
      "rules/layers",
      { reason: "tooMany", most: 2 },
      "limit_exceeded",
    );
  }
  const known = layers.every(layer => layer === "top" || layer === "bottom");
  if (!known || new Set(layers).size < layers.length || !layers.includes("top")) {
    refusePcb(
      "layers are 'top' and optionally 'bottom'",
      "rules/layers",
      "value",
      "unsupported_feature",
    );
  }
  for (const key of ["minTraceWidth", "minClearance", "minViaDrill", "minAnnularRing"] as const) {
    if (!isPositive(rules[key])) {
      refusePcb(`rules.${key} must be a positive number`, `rules/${key}`, "positive");
    }
  }
  if (!Number.isFinite(rules.edgeClearance) || rules.edgeClearance < 0) {
    refusePcb("rules.edgeClearance must be a number >= 0", "rules/edgeClearance", {
      reason: "atLeast",
      lowest: 0,
    });
  }
}

function checkFootprint({ pads, body }: PcbFootprint, place: string): void {
  if (!Array.isArray(pads) || pads.length === 0) {
    refusePcb("a footprint needs pads", `${place}/pads`);
  }
  requireAtMost(pcbLimits.padsPerFootprint, pads.length, "pads in a footprint", `${place}/pads`);
  const ids = new Set<string>();
  pads.forEach((pad, j) => {
    const padPlace = `${place}/pads/${j}`;
    if (typeof pad?.id !== "string" || !/^[a-z0-9]{1,8}$/.test(pad.id) || ids.has(pad.id)) {
      refusePcb("pad ids must be unique within a footprint", padPlace);
    }
    ids.add(pad.id);
    const { x, y, w, h, shape, drill } = pad;
    const shaped = isPositive(w) && isPositive(h) && (shape === "rect" || shape === "round");
    if (!isPoint([x, y]) || !shaped) {
      refusePcb("a pad needs finite x, y, positive w, h and a shape", padPlace);
    }
    if (shape === "round" && w !== h) {
      refusePcb("a round pad has w = h (its diameter)", padPlace);
    }
    if (drill !== undefined && !(isPositive(drill) && drill < Math.min(w, h))) {
      refusePcb("a drill must be positive and smaller than the pad", padPlace);
    }
  });
  if (![body?.w, body?.h, body?.height].every(isPositive)) {
    refusePcb("a footprint body needs positive w, h and height", `${place}/body`);
  }
}

function checkTrace({ layer, width, points }: PcbTrace, place: string): void {
  if (layer !== "top" && layer !== "bottom") {
    refusePcb("a trace is on 'top' or 'bottom'", `${place}/layer`);
  }
  if (!isPositive(width)) {
    refusePcb("a trace width must be positive", `${place}/width`, "positive");
  }
  if (!Array.isArray(points) || points.length < 2 || !points.every(isPoint)) {
    refusePcb("a trace has at least two finite points", `${place}/points`);
  }
  if (points.length > pcbLimits.pointsPerTrace) {
    const refusal = `more than ${pcbLimits.pointsPerTrace} points in a trace`;
    refusePcb(refusal, `${place}/points`, "maxCorners", "limit_exceeded");
  }
}

function isPoint(point: unknown): boolean {
  return Array.isArray(point) && point.length === 2 && point.every(Number.isFinite);
}
