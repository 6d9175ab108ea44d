import {
  type BoardPoint,
  logicPortPosition,
} from "../../../../core/src/builders/logic/geometry.ts";
import {
  logicGateTypes,
  logicPartPorts,
  logicPartType,
} from "../../../../core/src/builders/logic/offer.ts";
import {
  type LogicWireSearches,
  routeLogicWire,
  routeLogicWires,
} from "../../../../core/src/builders/logic/route.ts";
import type {
  LogicDesign,
  LogicDesignWire,
  LogicPart,
  LogicPartType,
  LogicPortRef,
} from "../../../../core/src/lesson/builderTasks.ts";
import type { LogicEditModel } from "./logicEditModel.ts";
import { type PlacedLabel, placeBadges, placeLogicLabels } from "./logicLabels.ts";

export interface DrawnPart {
  part: LogicPart;
  type: LogicPartType;
}

interface LayoutHooks {
  label(part: LogicPart): string;
  /** A way for the wire instead of the usual one. */
  route?(wire: LogicDesignWire): BoardPoint[];
  /** The part under the pointer, off the grid. */
  carried(): { id: string; x: number; y: number } | null;
}

/** Where the parts, wires and names of a logic circuit are drawn. */
export class LogicLayout {
  /** The wires' ways, until the design changes. */
  private routes = new Map<string, BoardPoint[]>();
  private readonly searches: LogicWireSearches = new Map();
  private labels = new Map<string, PlacedLabel>();
  /** Where the values beside the outputs stand, by "part.port". */
  badges: ReadonlyMap<string, BoardPoint> = new Map();
  /** The design for which the names' places were found. */
  private labelsOf: Readonly<LogicDesign> | undefined;

  constructor(
    private readonly model: LogicEditModel,
    private readonly hooks: LayoutHooks,
  ) {}

  /** The parts as they are seen: one that is being dragged is where the pointer has it. */
  parts(): DrawnPart[] {
    const { model, hooks } = this;
    const carried = hooks.carried();
    return model.design.parts.flatMap(part => {
      const type = logicPartType(model.offer, part);
      if (!type) return [];
      if (part.id !== carried?.id) return [{ part, type }];
      return [{ part: { ...part, x: carried.x, y: carried.y }, type }];
    });
  }

  ports(): { port: LogicPortRef; at: BoardPoint }[] {
    return this.parts().flatMap(({ part, type }) => {
      const ports = logicPartPorts(type, part);
      return [...ports.in, ...ports.out].map(name => ({
        port: portRef(part.id, name),
        at: logicPortPosition(type, part, name),
      }));
    });
  }

  route(wire: LogicDesignWire): BoardPoint[] {
    const { model, hooks } = this;
    const { design, offer } = model;
    const carried = hooks.carried()?.id;
    if (carried !== undefined && (wire.from.part === carried || wire.to.part === carried)) {
      // it looks for a free way once the part lies
      const parts = this.parts().map(({ part }) => part);
      return routeLogicWire({ ...design, parts }, offer, wire);
    }
    if (!this.routes.has(wire.id)) {
      const { board } = model.spec;
      this.routes = routeLogicWires(design, offer, board, hooks.route, this.searches);
    }
    return this.routes.get(wire.id) ?? [];
  }

  forgetRoutes(): void {
    this.routes.clear();
  }

  /** The names themselves or the size of their letters may have changed. */
  forgetLabels(): void {
    this.labelsOf = undefined;
  }

  /**
   * Where the parts' names stand, and with them the `badges`, in letters of a size in board units.
   * While a part is dragged, the others' stay where they are.
   */
  labelsAt(size: number): ReadonlyMap<string, PlacedLabel> {
    const { model, labels } = this;
    const carried = this.hooks.carried();
    if (!carried && this.labelsOf === model.design) return labels;
    const alone = carried !== null && labels.size > 0;
    const named = this.parts()
      .filter(({ part }) => !alone || part.id === carried.id)
      .map(drawn => ({ ...drawn, label: this.labelOf(drawn) }));
    const ways = alone ? [] : model.design.wires.map(wire => this.route(wire));
    const { width, height } = model.spec.board;
    const badges = placeBadges(named, ways, size);
    const placed = placeLogicLabels(named, ways, size, [width, height], badges);
    this.badges = alone ? new Map([...this.badges, ...badges]) : badges;
    this.labels = alone ? new Map([...labels, ...placed]) : placed;
    this.labelsOf = alone ? undefined : model.design;
    return this.labels;
  }

  /** A gate says what it is already; only one of several also needs its number. */
  private labelOf({ part, type }: DrawnPart): string {
    const label = this.hooks.label(part);
    return logicGateTypes.includes(type) && !/\d/.test(label) ? "" : label;
  }
}

/** The names come from the part's own list of ports, so they are of the right type. */
export const portRef = (part: string, port: string) => ({ part, port }) as LogicPortRef;
