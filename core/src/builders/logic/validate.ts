import { hasInputCount } from "../../engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicDesign,
  LogicDesignWire,
  LogicPart,
  LogicPortRef,
} from "../../lesson/builderTasks.ts";
import { asText, type BuilderIssue, invalidDesign, isDesignId, unknownField } from "../common.ts";
import { isOnBoard } from "./geometry.ts";
import {
  clockPeriods,
  type LogicOffer,
  logicInputRange,
  logicPartType,
  logicPortDirection,
  maxLogicParts,
  maxLogicWires,
} from "./offer.ts";

/**
 * Checks a learner's design, which may come from a file and hold anything. Returns the issue of the
 * first fault, or an empty list.
 */
export function validateLogicDesign(
  design: LogicDesign,
  task: LogicBuilderTask,
  offer: LogicOffer,
): BuilderIssue[] {
  if (design?.version !== 1 || !Array.isArray(design.parts) || !Array.isArray(design.wires)) {
    return invalidDesign("not a logic design (version 1)");
  }
  const stranger = unknownField(design, ["version", "parts", "wires"]);
  if (stranger !== undefined) return invalidDesign(`unknown field '${stranger}'`);
  const [mostParts, mostWires] = [maxLogicParts(offer), maxLogicWires(task)];
  if (design.parts.length > mostParts) return invalidDesign(`more than ${mostParts} parts`);
  if (design.wires.length > mostWires) return invalidDesign(`more than ${mostWires} wires`);

  const parts = new Map<string, LogicPart>();
  const used = new Map<string, number>(); // by palette entry
  for (const part of design.parts) {
    const id: unknown = part?.id;
    if (!isDesignId(id) || parts.has(id)) {
      return invalidDesign(`bad or duplicate part id ${JSON.stringify(id)}`);
    }
    parts.set(id, part);
    used.set(part.item, (used.get(part.item) ?? 0) + 1);
    const fault = partFault(part, used.get(part.item)!, task, offer);
    if (fault !== null) return invalidDesign(fault, [id]);
  }

  const wires = new Set<string>();
  const driven = new Set<string>(); // "part.port" of the inputs that have a wire
  for (const wire of design.wires) {
    const id: unknown = wire?.id;
    if (!isDesignId(id) || parts.has(id) || wires.has(id)) {
      return invalidDesign(`bad or duplicate wire id ${JSON.stringify(id)}`);
    }
    wires.add(id);
    const fault = wireFault(wire, parts, driven, offer);
    if (fault !== null) return invalidDesign(fault, [id]);
    driven.add(portName(wire.to));
  }
  return [];
}

/**
 * Returns what is wrong with a part, or null. `count` is how many of its palette entry there are so
 * far.
 */
function partFault(
  part: LogicPart,
  count: number,
  task: LogicBuilderTask,
  offer: LogicOffer,
): string | null {
  const fields = ["id", "item", "x", "y", "rot", "inputs", "initial", "period"];
  const stranger = unknownField(part, fields);
  if (stranger !== undefined) return `unknown field '${stranger}'`;
  const entry = offer.byId.get(part.item);
  if (!entry) return `'${asText(part.item)}' is not offered by this lesson or engine`;
  const { type, max } = entry;
  if (count > max) return `at most ${max} part(s) '${part.item}'`;
  if (![0, 90, 180, 270].includes(part.rot)) return "rotation must be 0, 90, 180 or 270";
  if (!Number.isFinite(part.x) || !Number.isFinite(part.y)) return "position must be two numbers";

  const { inputs, initial, period } = part;
  const [fewest, most] = logicInputRange(entry);
  if (inputs !== undefined) {
    if (!hasInputCount(type)) return "only AND, OR and XOR gates have a number of inputs";
    if (!Number.isInteger(inputs) || inputs < fewest || inputs > most) {
      return `this gate has ${fewest === most ? fewest : `${fewest} to ${most}`} inputs`;
    }
  } else if (hasInputCount(type) && fewest > 2) {
    return "the number of inputs is missing";
  }
  if (initial !== undefined) {
    const settable = type === "switch" || type === "sensor";
    if (!settable || (initial !== 0 && initial !== 1)) {
      return "only switches and sensors have a start value (0 or 1)";
    }
  }
  if (period !== undefined && !(type === "clock" && clockPeriods(entry).includes(period))) {
    return `clock period ${asText(period)} s is not offered`;
  }
  return isOnBoard(task.board, type, part) ? null : "part outside the board";
}

function wireFault(
  wire: LogicDesignWire,
  parts: ReadonlyMap<string, LogicPart>,
  driven: ReadonlySet<string>,
  offer: LogicOffer,
): string | null {
  const stranger = unknownField(wire, ["id", "from", "to"]);
  if (stranger !== undefined) return `unknown field '${stranger}'`;
  const id = JSON.stringify(wire.id);
  const known = (end: LogicPortRef) =>
    parts.has(end?.part) && unknownField(end, ["part", "port"]) === undefined;
  if (!known(wire.from) || !known(wire.to)) return `wire ${id} ends at an unknown part`;
  const direction = ({ part, port }: LogicPortRef) => {
    const end = parts.get(part)!;
    return logicPortDirection(logicPartType(offer, end)!, end, port);
  };
  if (direction(wire.from) !== "out") {
    return `wire ${id} must start at an output port (${portName(wire.from)} is not one)`;
  }
  if (direction(wire.to) !== "in") {
    return `wire ${id} must end at an input port (${portName(wire.to)} is not one)`;
  }
  if (driven.has(portName(wire.to))) {
    return `input ${portName(wire.to)} has more than one wire (two outputs would fight)`;
  }
  return null;
}

const portName = ({ part, port }: LogicPortRef) => `${part}.${asText(port)}`;
