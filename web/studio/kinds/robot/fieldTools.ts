import type { RobotDesign } from "../../../../core/src/engines/robotics/document.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import type { FieldHooks } from "../../../tools/design/robot/fieldBoard.ts";
import type { RobotPanel } from "../../../tools/design/robot/panel.ts";
import { toolButton } from "../../../tools/editing/toolbar.ts";
import type { IconDrawing } from "../../../tools/widgets/icons.ts";
import { firstFreeId } from "../../model/values.ts";
import type { AuthorDesk, AuthorTools } from "../../panels/designPanel.ts";

const icons = {
  move: {
    d: "M12 3v18M3 12h18M9.5 5.5L12 3l2.5 2.5M9.5 18.5L12 21l2.5-2.5M5.5 9.5L3 12l2.5 2.5M18.5 9.5L21 12l-2.5 2.5",
  },
  obstacle: { d: "M4 7h16v10H4ZM4 12h16M10 7v5M15 12v5" },
  checkpoint: { d: "M12 4a8 8 0 1 0 0 16a8 8 0 0 0 0-16ZM8.5 12l2.5 2.5l4.5-5" },
  goal: { d: "M6 21V4M6 4.5h12l-3 4l3 4H6" },
  start: { d: "M4 12a2 2 0 1 0 0 .01M7 12h12M15 8l4 4l-4 4" },
  line: { d: "M4 18C8 18 8 6 13 6s4 8 7 8" },
} satisfies Record<string, IconDrawing>;
type FieldTool = keyof typeof icons;
const tools = Object.keys(icons) as FieldTool[];

type Point = [x: number, y: number];

/** Places on the field are on a grid of 5 cm. */
const onGrid = (value: number): number => Math.round(value * 20) / 20;
const within = (value: number, most: number): number =>
  roundTo(Math.min(Math.max(value, 0), most), 6);

const circleRadius = 0.15; // m
const boxSide = 0.2; // m
const lineWidth = 0.03; // m

/** With these the author of a robot lesson furnishes the field. */
export function author(desk: AuthorDesk<RobotDesign>): AuthorTools {
  if (!desk.main) return {};
  const panel = desk.kindPanel as RobotPanel;
  const hand = new FieldTools(desk, panel);
  panel.authorHooks = hand;
  return {
    tools() {
      if (panel.mode === "robot") return hand.buttons();
      hand.hush();
      return [];
    },
  };
}

class FieldTools implements FieldHooks {
  private tool: FieldTool = "move";
  /** The first point of a line that has no second one yet. */
  pending: Point | null = null;
  /** The line to which the next points belong. */
  private line: string | null = null;
  /** The dragged thing, and how far its place is from the pointer. */
  private held: { kind: string; id: string; dx: number; dy: number } | undefined;

  /** A sentence about the chosen tool stands under the drawing. */
  private hinted = false;

  constructor(
    private readonly desk: AuthorDesk<RobotDesign>,
    private readonly panel: RobotPanel,
  ) {}

  /** The program has taken the field's place. */
  hush(): void {
    if (this.hinted) this.desk.say("");
    this.hinted = false;
  }

  buttons() {
    const { desk } = this;
    return tools.map(tool =>
      toolButton({
        id: desk.id(`f_${tool}`),
        icon: icons[tool],
        label: desk.text(`ft_${tool}`),
        pressed: this.tool === tool,
        run: () => {
          this.tool = tool;
          this.pending = null;
          this.line = null;
          desk.say(desk.text(`fth_${tool}`));
          this.hinted = true;
          desk.model.emit();
        },
      }),
    );
  }

  tap(pointX: number, pointY: number): boolean {
    const { desk } = this;
    const { width, height } = desk.design.field;
    const x = within(onGrid(pointX), width);
    const y = within(onGrid(pointY), height);
    switch (this.tool) {
      case "obstacle": {
        const [w, h] = [Math.min(boxSide, width), Math.min(boxSide, height)];
        const corner = {
          x: within(onGrid(x - w / 2), width - w),
          y: within(onGrid(y - h / 2), height - h),
        };
        const id = this.freeId("box");
        desk.commit(({ field }) => {
          field.obstacles = [...(field.obstacles ?? []), { id, ...corner, w, h }];
        });
        break;
      }
      case "checkpoint": {
        const id = this.freeId("cp");
        desk.commit(({ field }) => {
          field.checkpoints = [...(field.checkpoints ?? []), { id, x, y, r: circleRadius }];
        });
        break;
      }
      case "goal":
        desk.commit(({ field }) => {
          field.goal = { x, y, r: field.goal?.r ?? circleRadius };
        });
        break;
      case "start":
        desk.commit(({ robot }) => {
          Object.assign(robot.start, { x, y });
        });
        break;
      case "line":
        this.drawLine([x, y]);
        break;
      default:
        return false;
    }
    return true;
  }

  private drawLine(point: Point): void {
    const { desk, pending } = this;
    // an undo may have taken the line away
    const line = desk.design.field.lines?.find(({ id }) => id === this.line)?.id;
    if (line === undefined && !pending) this.pending = point;
    else {
      const id = line ?? this.freeId("line");
      const kept = desk.commit(({ field }) => {
        const added = { id, width: lineWidth, points: [...(pending ? [pending] : []), point] };
        if (line === undefined) field.lines = [...(field.lines ?? []), added];
        else field.lines?.find(one => one.id === line)?.points.push(point);
      });
      if (!kept) return;
      this.line = id;
      this.pending = null;
    }
    desk.say(desk.text("fth_lineNext"));
    desk.model.emit();
  }

  private freeId(prefix: string): string {
    const { obstacles, lines, checkpoints } = this.desk.design.field;
    return firstFreeId(prefix, obstacles, lines, checkpoints, this.desk.model.taken);
  }

  readonly drag = {
    start: (kind: string, id: string, x: number, y: number): boolean => {
      const { desk, tool } = this;
      const thing = placed(desk.design, kind, id);
      if (tool !== "move" || !thing || !desk.model.beginDrag()) return false;
      this.held = { kind, id, dx: thing.x - x, dy: thing.y - y };
      return true;
    },
    move: (x: number, y: number): void => {
      const { held, desk } = this;
      if (!held) return;
      const place = { x: onGrid(x + held.dx), y: onGrid(y + held.dy) };
      desk.model.dragTo(copy => {
        Object.assign(placed(copy, held.kind, held.id) ?? {}, place);
      });
    },
    end: (): void => {
      this.held = undefined;
      this.panel.parts.attempt(() => this.desk.model.endDrag());
    },
  };
}

/** A thing of the field that has a place. */
function placed(
  { field, robot }: Readonly<RobotDesign>,
  kind: string,
  id: string,
): { x: number; y: number } | undefined {
  if (kind === "robot") return robot.start;
  if (kind === "goal") return field.goal;
  const list = kind === "obstacle" ? field.obstacles : field.checkpoints;
  return list?.find(one => one.id === id);
}
