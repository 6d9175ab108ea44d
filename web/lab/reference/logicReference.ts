import type { LogicDocument } from "../../../core/src/documents/logic.ts";
import { isGate } from "../../../core/src/engines/digital-logic/ports.ts";
import type { LogicPart } from "../../../core/src/lesson/builderTasks.ts";
import { type LessonPack, packText } from "../../../core/src/lesson/pack.ts";
import { type LogicSignals, logicSignalValue } from "../../../core/src/run/logicSignals.ts";
import type { RunSession } from "../../../core/src/run/session.ts";
import { labText } from "../../i18n/labTexts.ts";
import { type LogicBoardHooks, LogicBoardView } from "../../tools/builders/logic/logicBoardView.ts";
import { LogicEditModel } from "../../tools/builders/logic/logicEditModel.ts";
import type { ReferenceView } from "./contract.ts";
import { DiagramFrame, diagramArea } from "./diagramFrame.ts";
import { type LogicScheme, layoutLogicScheme, routeAroundGates } from "./logicLayout.ts";

interface Moment {
  tick: number;
  state?: string;
  report?: LogicSignals | null;
}

/** The diagram of a lesson's own logic circuit: the builder's board, on which nothing can be changed. */
export class LogicReferenceView extends DiagramFrame<LogicBoardView> implements ReferenceView {
  private readonly scheme: LogicScheme;
  private readonly pack: LessonPack;
  private readonly logic: LogicDocument;
  /** The moment of the run that is drawn. */
  private drawn: Moment = { tick: -1 };

  constructor(pack: LessonPack, lang: () => string) {
    super(lang);
    if (!pack.logic) throw new Error("the lesson has no logic circuit");
    this.pack = pack;
    this.logic = pack.logic;
    this.scheme = layoutLogicScheme(pack.logic, pack.scene);
  }

  get clean(): boolean {
    return this.scheme.ok;
  }

  private name(id: string): string {
    const key = this.logic.components.find(component => component.id === id)?.nameKey;
    return key === undefined ? id.toUpperCase() : packText(this.pack, key, this.lang());
  }

  mount(): void {
    const { spec, offer, design } = this.scheme;
    const model = new LogicEditModel(spec, offer);
    // not through the model's check: a lesson's circuit may be larger than a learner's
    model.replaceDesign(design);
    const editor = new LogicBoardView(diagramArea(), model, this.hooks());
    editor.root.classList.add("reference");
    editor.describe = ({ kind, id = "", part = "", port = "" }) => {
      if (kind === "part") return this.name(id);
      return kind === "port" ? `${this.name(part)} · ${port.toUpperCase()}` : "";
    };
    this.editor = editor;
    this.drawn = { tick: -1 };
    this.translate();
  }

  private hooks(): LogicBoardHooks {
    const { offer, design } = this.scheme;
    const nothing = () => {};
    return {
      label: ({ id }) => this.name(id),
      symbol: ({ item }) => (isGate(item) ? labText(this.lang(), `lsym_${item}`) : ""),
      onTapPort: nothing,
      onPlace: nothing,
      onTapPart: nothing,
      onPressPart: () => undefined,
      route: wire => routeAroundGates(design, offer, wire),
    };
  }

  afterFrame(session: RunSession): void {
    const { editor, logic, drawn } = this;
    const { tick, state } = session;
    const report = session.logicState();
    const same = drawn.tick === tick && drawn.state === state && drawn.report === report;
    if (!editor || same) return;
    this.drawn = { tick, state, report };
    const value = (signal: string) => logicSignalValue(logic, report, signal);
    if (state === "idle") {
      // before a run only the switches' positions are shown, not the signals
      const { design } = this.scheme;
      const parts = design.parts.map(
        (part): LogicPart => ({ ...part, initial: value(part.id) === 1 ? 1 : 0 }),
      );
      editor.model.replaceDesign({ ...design, parts });
    }
    editor.setSignals(
      state === "idle" || !report
        ? null
        : { value, known: new Set(logic.components.map(({ id }) => id)), flashes: new Set() },
    );
  }
}
