/*
 * Checks a board's copper and component bodies against its design rules and returns issues,
 * airwires, the net of each copper item and a table of counts and measures. The constructor does
 * the groundwork: it gives pads to nets, finds which shapes touch or come too close, and groups
 * the copper that is connected. `finish` then runs the rules on those results, and they add to one
 * shared list of issues that is sorted, cut and counted only after the last rule. Contacts and
 * groups refer to copper by its index in `items`.
 */
import type { DesignValueMap } from "../../protocol/messages.ts";
import { roundReading } from "../readings.ts";
import {
  CopperConnections,
  type CopperPair,
  CopperSweep,
  closePairs,
  endsFirst,
  smallestGap,
} from "./connections.ts";
import { type Box, boardCopper, boxGap, type CopperItem, rectangle } from "./copper.ts";
import { type PcbDesign, pcbLimits } from "./document.ts";
import { type Airwire, type DrcIssue, type PcbIssueCode, pcbIssueCodes } from "./issues.ts";
import { type BoardPad, boardPads, componentBounds } from "./placement.ts";
import { missingLinks } from "./ratsnest.ts";

export interface BoardCheck {
  /**
   * Sorted by code, objects and place, then cut to the limit. `values` has the full counts.
   */
  issues: DrcIssue[];
  airwires: Airwire[];
  /** By copper reference: the net it is connected to, "" without one, "*" for several. */
  itemNets: Record<string, string>;
  values: DesignValueMap;
}

/** Tolerance of the distance rules, in mm. */
const slack = 1e-9;

/** Runs the design rule check on a valid board. */
export function checkBoard(design: PcbDesign): BoardCheck {
  return new BoardInspection(design).finish();
}

/** The check in two halves: first what copper touches, then the rules. */
export class BoardInspection {
  private readonly pads: Map<string, BoardPad>;
  /**
   * The order matters: the index identifies the item in shapes, contacts and groups, and a group
   * is named after its lowest index.
   */
  private readonly items: CopperItem[];
  /**
   * Kept after the constructor because `values` sweeps the shapes again for the smallest gap.
   */
  private readonly sweep: CopperSweep;
  /**
   * In the order in which they were joined, contacts at trace ends first.
   */
  private readonly contacts: CopperPair[];
  /**
   * The closest shapes of each pair of items below the clearance. Pairs that are allowed to be
   * close are still among them.
   */
  private readonly near: CopperPair[];
  private readonly connections: CopperConnections;
  /** Pad reference to the net that owns it. */
  private readonly netOfPad = new Map<string, string>();
  /**
   * Has an entry for every net, even without pads, but lists a pad only under the net that owns
   * it.
   */
  private readonly padsOfNet = new Map<string, BoardPad[]>();
  private readonly issues: DrcIssue[] = [];

  constructor(private readonly design: PcbDesign) {
    const pads = boardPads(design);
    this.pads = new Map(pads.map(pad => [pad.ref, pad]));
    // Has to come before the connections are made, since they read `netOfPad` to seed each pad's
    // group with its net.
    this.claimPads();
    const { items, shapes } = boardCopper(design, pads);
    this.items = items;
    this.sweep = new CopperSweep(shapes);
    const { contacts, near } = closePairs(this.sweep, design.rules.minClearance);
    // The order decides which contact is blamed for a short circuit and which net a trace without
    // one takes, so both use this same list.
    this.contacts = endsFirst(contacts, items);
    this.near = near;
    this.connections = new CopperConnections(this.items, this.netOfPad, this.contacts);
  }

  /**
   * Meant to run once per inspection: the rules append to `issues`, so a second call would count
   * everything twice.
   */
  finish(): BoardCheck {
    this.checkShorts();
    this.checkTracesOverPads();
    const { airwires, routed } = this.checkNets();
    this.checkClearance();
    this.checkEdges();
    this.checkBodies();
    this.checkTraces();
    this.checkVias();

    // a loop takes a tenth of the time of `Object.fromEntries`
    const itemNets: Record<string, string> = {};
    this.items.forEach(({ ref }, i) => {
      // Goes by pads alone, so a trace drawn for a net but connected to none of any net's pads
      // gets "".
      const nets = this.connections.netsOf(i);
      itemNets[ref] = nets.length > 1 ? "*" : (nets[0] ?? "");
    });
    const order = new Map(pcbIssueCodes.map((code, i) => [code, i]));
    const sorted = this.issues
      .map(issue => ({ issue, place: order.get(issue.code)!, objects: issue.objects.join() }))
      .sort(
        (a, b) =>
          a.place - b.place ||
          (a.objects < b.objects ? -1 : a.objects > b.objects ? 1 : 0) ||
          a.issue.x - b.issue.x ||
          a.issue.y - b.issue.y,
      )
      .map(({ issue }) => issue);
    // Cutting after the sort keeps the codes that come first in `pcbIssueCodes`. The counts are
    // taken from the uncut list, so 320 clearance errors are counted as 320 though fewer are
    // listed.
    return {
      issues: sorted.slice(0, pcbLimits.issues),
      airwires: airwires.slice(0, pcbLimits.airwires),
      itemNets,
      values: this.values(airwires.length, routed),
    };
  }

  /** Assigns each pad to the first net that lists it. */
  private claimPads(): void {
    for (const net of this.design.nets) {
      const owned: BoardPad[] = [];
      this.padsOfNet.set(net.id, owned);
      for (const ref of net.pads) {
        const pad = this.pads.get(ref);
        const owner = this.netOfPad.get(ref);
        // An unknown pad has no place, so the issue is put at the origin and names only the net.
        if (!pad) {
          const found = { objects: [], nets: [net.id], detail: "unknown_pad" };
          this.report("pad_net_conflict", { x: 0, y: 0 }, found);
        } else if (owner !== undefined) {
          // A pad repeated within one net ends up here too, with the same net given twice.
          const found = { objects: [ref], nets: [owner, net.id], detail: "two_nets" };
          this.report("pad_net_conflict", pad, found);
        } else {
          this.netOfPad.set(ref, net.id);
          owned.push(pad);
        }
      }
    }
  }

  private checkShorts(): void {
    const reported = new Set<number>();
    for (let item = 0; item < this.items.length; item++) {
      const group = this.connections.group(item);
      const nets = this.connections.netsOf(item);
      const witness = this.connections.witness(item);
      // One issue per group, however many nets meet in it. The witness is the contact that first
      // joined different nets, and need not involve the current item.
      if (nets.length < 2 || !witness || reported.has(group)) continue;
      reported.add(group);
      this.report("short_circuit", witness, {
        layer: witness.a.layer,
        objects: this.refs(witness),
        nets,
      });
    }
  }

  private checkTracesOverPads(): void {
    // a trace drawn for no net takes the net of the first pad that it ends at, or else touches
    const netOfTrace = new Map<string, string>();
    let last: CopperPair | undefined;
    for (const contact of this.contacts) {
      // A contact has its earlier item first and pads come before other copper, so a pad and a
      // trace can be expected in this order.
      const [pad, trace] = [this.items[contact.a.item]!, this.items[contact.b.item]!];
      if (!("pad" in pad && "trace" in trace)) continue;
      const padNet = this.netOfPad.get(pad.ref);
      // Copper may cross a pad that no net owns without a conflict.
      if (padNet === undefined) continue;
      // The net that a trace was drawn for goes before the one taken from a pad. If a trace
      // without a net ends at a red pad and crosses a blue one, the blue pad is the conflict.
      const traceNet = trace.trace.net ?? netOfTrace.get(trace.ref);
      if (traceNet === undefined) netOfTrace.set(trace.ref, padNet);
      else if (traceNet !== padNet) {
        // contacts are sorted, so those of one pair of items follow each other
        const repeated = last?.a.item === contact.a.item && last.b.item === contact.b.item;
        last = contact;
        if (repeated) continue;
        this.report("trace_pad_conflict", contact, {
          layer: contact.a.layer,
          objects: [trace.ref, pad.ref],
          nets: [traceNet, padNet],
        });
      }
    }
  }

  /** Finds the connections that nets still lack, and the nets that are complete. */
  private checkNets(): { airwires: Airwire[]; routed: Set<string> } {
    const airwires: Airwire[] = [];
    const routed = new Set<string>();
    const itemOfPad = new Map(this.items.map((item, i) => [item.ref, i]));
    for (const [net, pads] of this.padsOfNet) {
      // The net's pads by the copper group they are in. The net is complete when one group holds
      // them all.
      const groups = new Map<number, BoardPad[]>();
      for (const pad of pads) {
        const group = this.connections.group(itemOfPad.get(pad.ref)!);
        const members = groups.get(group);
        if (members) members.push(pad);
        else groups.set(group, [pad]);
      }
      // A net with a single pad is routed by this, one without pads is not.
      if (groups.size === 1) routed.add(net);
      if (pads.length < 2) continue;
      for (const [pad, ...others] of groups.values()) {
        // The pad may have copper attached and still be reported, as long as that copper reaches
        // no other pad of its net.
        if (pad && others.length === 0) {
          this.report("unconnected_pad", pad, { objects: [pad.ref], nets: [net] });
        }
      }
      const links = missingLinks([...groups.values()]);
      // Relies on `missingLinks` returning the shortest link first. Without a link there is
      // nothing to report.
      const [shortest] = links;
      if (!shortest) continue;
      const { from, to } = shortest;
      this.report(
        "unrouted_net",
        { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 },
        { objects: [from.ref, to.ref], nets: [net], value: links.length },
      );
      for (const { from, to } of links) {
        airwires.push({
          net,
          from: from.ref,
          to: to.ref,
          x1: roundReading(from.x),
          y1: roundReading(from.y),
          x2: roundReading(to.x),
          y2: roundReading(to.y),
        });
      }
    }
    return { airwires, routed };
  }

  private checkClearance(): void {
    for (const pair of this.near) {
      // A near pair may be connected elsewhere, through other shapes of the same two items or
      // through other copper, so this can be decided only once the groups are complete.
      if (this.connections.mayTouch(pair.a.item, pair.b.item)) continue;
      const nets = [pair.a, pair.b].flatMap(({ item }) => this.connections.netsCountedFor(item));
      this.report("clearance", pair, {
        layer: pair.a.layer,
        objects: this.refs(pair),
        nets: [...new Set(nets)].sort(),
        value: roundReading(pair.gap),
        limit: this.design.rules.minClearance,
      });
    }
  }

  private checkEdges(): void {
    const { edgeClearance } = this.design.rules;
    this.items.forEach(({ ref, box }, item) => {
      const found = { objects: [ref], nets: this.connections.netsCountedFor(item) };
      const place = this.nearestEdge(box);
      const { margin } = place;
      // Copper beyond the edge is reported by how far it sticks out: a pad that ends at 50.25 on a
      // board 50 wide has a margin of -0.25 and a value of 0.25. Such copper gets no
      // `edge_clearance` issue on top.
      if (margin < -slack) {
        this.report("outside_board", place, { ...found, value: roundReading(-margin) });
      } else if (margin < edgeClearance - slack) {
        const measured = { value: roundReading(margin), limit: edgeClearance };
        this.report("edge_clearance", place, { ...found, ...measured });
      }
    });
    // Bodies have no edge clearance to keep and may reach right up to the edge.
    for (const { id, box } of this.bodies()) {
      const place = this.nearestEdge(box);
      if (place.margin < -slack) {
        this.report("outside_board", place, {
          objects: [id],
          nets: [],
          value: roundReading(-place.margin),
        });
      }
    }
  }

  /** The smallest distance to a board edge, negative beyond it, and the middle of that side. */
  private nearestEdge(box: Box): { margin: number; x: number; y: number } {
    const { width, height } = this.design.board;
    const x = (box.minX + box.maxX) / 2;
    const y = (box.minY + box.maxY) / 2;
    const margin = Math.min(box.minX, box.minY, width - box.maxX, height - box.maxY);
    // Exact comparison works because `Math.min` returns one of its arguments unchanged. On a tie
    // the left side wins, then the one at the lowest y, then the right.
    if (margin === box.minX) return { margin, x: box.minX, y };
    if (margin === box.minY) return { margin, x, y: box.minY };
    if (margin === width - box.maxX) return { margin, x: box.maxX, y };
    return { margin, x, y: box.maxY };
  }

  private checkBodies(): void {
    const bodies = this.bodies();
    for (let i = 0; i < bodies.length; i++) {
      const a = bodies[i]!;
      for (let j = i + 1; j < bodies.length; j++) {
        const b = bodies[j]!;
        const place = boxGap(a.box, b.box);
        // A negative gap is the depth of the overlap. Bodies that merely touch are allowed, within
        // the tolerance.
        if (place.gap >= -slack) continue;
        const found = { objects: [a.id, b.id], nets: [], value: roundReading(-place.gap) };
        this.report("component_overlap", place, found);
      }
    }
  }

  private bodies(): { id: string; box: Box }[] {
    return this.design.components.flatMap(component => {
      const bounds = componentBounds(this.design, component);
      // A component without bounds is left out of both the overlap and the edge check.
      if (!bounds) return [];
      const { cx, cy, hw, hh } = bounds;
      return [{ id: component.id, box: rectangle(cx, cy, hw, hh) }];
    });
  }

  private checkTraces(): void {
    const { minTraceWidth, layers } = this.design.rules;
    for (const { id, layer, width, points, net } of this.design.traces) {
      const [x = 0, y = 0] = points[0] ?? [];
      // Names only the net that the trace was drawn for, not those it is connected to.
      const found = { layer, objects: [id], nets: net === undefined ? [] : [net] };
      if (width < minTraceWidth - slack) {
        this.report("trace_width", { x, y }, { ...found, value: width, limit: minTraceWidth });
      }
      if (!layers.includes(layer)) {
        this.report("layer_unsupported", { x, y }, { ...found, detail: layer });
      }
    }
  }

  private checkVias(): void {
    const { layers, minViaDrill, minAnnularRing } = this.design.rules;
    // Items that touch other copper, by layer. Contacts are between different items, so a via
    // never counts as touching itself.
    const touched = { top: new Set<number>(), bottom: new Set<number>() };
    for (const { a, b } of this.contacts) {
      touched[a.layer].add(a.item);
      touched[b.layer].add(b.item);
    }
    this.items.forEach((item, i) => {
      if (!("via" in item)) return;
      const { via } = item;
      const found = { objects: [via.id], nets: this.connections.netsCountedFor(i) };
      if (!layers.includes("bottom")) {
        this.report("via_invalid", via, { ...found, detail: "single_layer_board" });
        // On a board without a bottom layer the via is wrong as such, so its sizes and contacts
        // are not looked at.
        return;
      }
      if (via.drill < minViaDrill - slack) {
        const measured = { value: roundReading(via.drill), limit: minViaDrill };
        this.report("via_invalid", via, { ...found, ...measured, detail: "drill_too_small" });
      }
      // The width of copper left around the hole: a diameter of 0.3 with a drill of 0.2 leaves
      // 0.05.
      const ring = (via.diameter - via.drill) / 2;
      if (ring < minAnnularRing - slack) {
        const measured = { value: roundReading(ring), limit: minAnnularRing };
        const detail = "annular_ring_too_small";
        this.report("via_invalid", via, { ...found, ...measured, detail });
      }
      // A via has to meet copper on both layers to join them. Missing one is a warning, while the
      // findings above are errors.
      if (!touched.top.has(i) || !touched.bottom.has(i)) {
        this.report("via_invalid", via, { ...found, detail: "dangling" }, "warning");
      }
    });
  }

  private values(airwires: number, routed: ReadonlySet<string>): DesignValueMap {
    const { design, connections, padsOfNet } = this;
    // Starting from zero gives every code its `issues:` value, even when nothing was found.
    const counts = new Map(pcbIssueCodes.map(code => [code, 0]));
    let warnings = 0;
    for (const { code, severity } of this.issues) {
      counts.set(code, counts.get(code)! + 1);
      if (severity === "warning") warnings++;
    }

    const lengthOfNet = new Map(design.nets.map(({ id }) => [id, 0]));
    let traceLength = 0;
    this.items.forEach((item, i) => {
      if (!("trace" in item)) return;
      const length = polylineLength(item.trace.points);
      traceLength += length;
      // A trace in a short circuit adds its full length to each net it joins, so the net lengths
      // can sum to more than `trace_length`. A trace connected to no net's pad counts only in the
      // total.
      for (const net of connections.netsOf(i)) {
        lengthOfNet.set(net, lengthOfNet.get(net)! + length);
      }
    });

    // Nets with fewer than two owned pads need no routing and stay out of these totals, though
    // each still gets its own `net_routed:` value below.
    const nets = [...padsOfNet].filter(([, pads]) => pads.length >= 2).map(([net]) => net);
    const complete = nets.filter(net => routed.has(net)).length;
    // Considers all copper that may not touch, however far apart. With no such pair the result is
    // infinity, which is replaced by -1 below.
    const gap = smallestGap(this.sweep, connections);
    const values: DesignValueMap = {
      drc_errors: this.issues.length - warnings,
      drc_warnings: warnings,
      nets: nets.length,
      routed_nets: complete,
      unrouted_nets: nets.length - complete,
      unconnected_pads: counts.get("unconnected_pad")!,
      airwires,
      min_clearance: gap === Number.POSITIVE_INFINITY ? -1 : roundReading(gap),
      trace_length: roundReading(traceLength),
      trace_count: design.traces.length,
      via_count: design.vias.length,
      component_count: design.components.length,
    };
    for (const [code, count] of counts) values[`issues:${code}`] = count;
    for (const { id } of design.nets) values[`net_routed:${id}`] = routed.has(id) ? 1 : 0;
    for (const [net, length] of lengthOfNet) values[`net_length:${net}`] = roundReading(length);
    return values;
  }

  private refs({ a, b }: CopperPair): string[] {
    return [this.items[a.item]!.ref, this.items[b.item]!.ref];
  }

  private report(
    code: PcbIssueCode,
    { x, y }: { x: number; y: number },
    found: Omit<DrcIssue, "code" | "severity" | "x" | "y">,
    severity: DrcIssue["severity"] = "error",
  ): void {
    // Coordinates are rounded here, but values in `found` are stored as given, so callers round
    // what they measure.
    this.issues.push({ code, severity, x: roundReading(x), y: roundReading(y), ...found });
  }
}

/**
 * Measures along the centre line and ignores the width. Fewer than two points give 0.
 */
function polylineLength(points: readonly [number, number][]): number {
  let length = 0;
  for (let i = 1; i < points.length; i++) {
    const from = points[i - 1]!;
    const to = points[i]!;
    length += Math.sqrt((to[0] - from[0]) ** 2 + (to[1] - from[1]) ** 2);
  }
  return length;
}
