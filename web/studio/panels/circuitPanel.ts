import type { CircuitMetrics } from "../../../core/src/builders/circuit/readings.ts";
import { validateCircuitDesign } from "../../../core/src/builders/circuit/validate.ts";
import type { CircuitBuilderTask, CircuitDesign } from "../../../core/src/lesson/builderTasks.ts";
import { CircuitBuilderHost } from "../../tools/builders/circuit/circuitBuilderHost.ts";
import type { FormContext } from "../form/context.ts";
import { misfitText } from "../issues/texts.ts";
import { circuitEditorPack, circuitMisfit } from "../model/circuit/board.ts";
import { formatValue } from "../model/values.ts";
import type { FrameCard, RunButton } from "./builderFrame.ts";
import { BuilderPanel, selectedCard } from "./builderPanel.ts";
import type { StudioPanel } from "./slots.ts";

export interface CircuitBoardOptions {
  form: FormContext;
  /** The board and the parts that can be had. */
  task: CircuitBuilderTask;
  design: CircuitDesign;
  changed(design: CircuitDesign): void;
  /** Returns a further sentence about a circuit that was calculated. */
  describe?(metrics: CircuitMetrics): string;
}

const cards: readonly FrameCard[] = [
  selectedCard,
  { id: "bResults", heading: "results", className: "run-results" },
];

/** The learners' circuit board inside the form; it calculates the circuit when asked. */
export class CircuitBoardPanel
  extends BuilderPanel<CircuitDesign>
  implements StudioPanel<CircuitDesign>
{
  readonly kind = "circuit";
  private readonly board: CircuitBuilderHost | undefined;
  private calculated = false;

  constructor(private readonly options: CircuitBoardOptions) {
    const { form, task, design, changed } = options;
    super(
      { form, key: "board", prefix: "cp", className: "cpanel", drawingClass: "cview" },
      design,
      changed,
      validateCircuitDesign(design, task),
    );
    this.draw();
    if (this.unfit !== null) return;

    const features = task.palette.map(({ type }) => type);
    const board = new CircuitBuilderHost(
      {
        pack: circuitEditorPack(task, features),
        registry: form.registry,
        features,
        host: {
          lang: () => form.lang,
          view: () => undefined,
          status: (text, refused) => {
            // the figures stand as long as they are true
            if (text === "" && this.calculated) this.sum();
            else this.frame.say(text, refused);
          },
          edited: () => this.run?.reset(),
          saveSoon: () => {},
        },
        saved: { design, challenges: {}, mode: "build" },
      },
      this.frame.places,
    );
    this.board = board;
    this.host(board);
    requestAnimationFrame(() => board.editor?.fit());
  }

  protected override draw(): void {
    const { form, task, design } = this.options;
    const buttons: readonly RunButton[] = [
      { id: "calculate", label: "calculate", primary: true, run: () => this.calculate() },
    ];
    if (this.unfit === null) this.frame.draw(buttons, cards);
    else {
      const misfit = circuitMisfit(design, task);
      this.frame.drawUnfit(misfit && misfitText(misfit, form.lang), "cUnfit");
    }
  }

  /** A steady circuit is solved in a single tick. */
  private calculate(): void {
    this.run?.step();
    this.sum();
  }

  private sum(): void {
    const metrics = this.board?.metrics;
    this.calculated = Boolean(metrics);
    if (metrics) this.frame.say(() => this.summary(metrics));
  }

  private summary(metrics: CircuitMetrics): string {
    const { form, describe } = this.options;
    const { battery_count, battery_current, battery_voltage, equivalent_resistance } = metrics;
    const shown = (value: number, unit: string) =>
      Number.isFinite(value) ? formatValue(value, unit, form.lang, 3) : "∞";
    const figures = [`I = ${shown(battery_current, "A")}`];
    // they are those of one battery, and only alone does it drive the whole circuit
    if (battery_count === 1) {
      figures.push(
        `U = ${shown(battery_voltage, "V")}`,
        `R = ${shown(equivalent_resistance, "ohm")}`,
      );
    }
    const more = describe?.(metrics) ?? "";
    return `${form.text("results")}: ${figures.join(" · ")}${more && `. ${more}`}`;
  }

  protected override tell(): void {
    if (this.calculated && !this.board?.metrics) {
      this.calculated = false;
      this.frame.say(() => this.options.form.text("cEdited"));
    }
    super.tell();
  }
}
