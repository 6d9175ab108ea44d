import type { CopperLayer } from "./document.ts";

/** The kinds of issue that the check finds, in the order of its report. */
export const pcbIssueCodes = [
  "short_circuit",
  "unrouted_net",
  "unconnected_pad",
  "clearance",
  "trace_pad_conflict",
  "pad_net_conflict",
  "outside_board",
  "edge_clearance",
  "trace_width",
  "layer_unsupported",
  "via_invalid",
  "component_overlap",
] as const;

export type PcbIssueCode = (typeof pcbIssueCodes)[number];

/** One issue of the design rule check, with the place at which to mark it. */
export interface DrcIssue {
  code: PcbIssueCode;
  severity: "error" | "warning";
  x: number;
  y: number;
  layer?: CopperLayer;
  /** The copper concerned, as pad references, trace and via ids, or the components concerned. */
  objects: string[];
  nets: string[];
  /** The measured value and the limit that it breaks. */
  value?: number;
  limit?: number;
  detail?: string;
}

/** A connection that a net still lacks, drawn between two of its pads. */
export interface Airwire {
  net: string;
  from: string;
  to: string;
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}
