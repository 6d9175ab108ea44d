import {
  type ConditionBlockKind,
  conditionBlockKinds,
  type ProgramAction,
  type ProgramCondition,
  type ProgramDesign,
  type ProgramState,
  type ProgramTransition,
  programLists,
} from "../../../../core/src/engines/automation/document.ts";
import type {
  ProgramEditorOptions,
  ProgramOperation,
} from "../../../../core/src/engines/automation/editing.ts";
import { listNames } from "../../../../core/src/engines/designLists.ts";
import { type Refusal, refusal } from "../../../../core/src/protocol/refusal.ts";
import type { DesignEdits } from "../designModel.ts";
import { KindEditModel, type Selection } from "../kindEditModel.ts";

export type ProgramTool = "state" | "transition" | "initial";
export type ProgramEdits = DesignEdits<ProgramDesign, ProgramEditorOptions>;

const toolOperations: Readonly<Record<ProgramTool, ProgramOperation>> = {
  state: "add_state",
  transition: "add_transition",
  initial: "initial",
};

const grid = 0.5;
/** The least distance between the middles of two states; one of the two directions is enough. */
const room = { x: 6, y: 4.5 };
export const longestName = 24;

const farthest = 1000;

const toGrid = (value: number) => {
  const near = Math.min(Math.max(value, -farthest), farthest);
  return Math.round(near / grid) * grid + 0;
};

/** The operations on a program. Places are those of the drawing, with y down. */
export class ProgramEditModel extends KindEditModel<
  ProgramDesign,
  ProgramEditorOptions,
  ProgramTool
> {
  private from: string | null = null;

  constructor(model: ProgramEdits) {
    super(model);
  }

  protected override has({ kind, id }: Selection): boolean {
    return (kind === "state" ? this.state(id) : this.transition(id)) !== undefined;
  }

  state(id: string): ProgramState | undefined {
    return this.design.states.find(state => state.id === id);
  }

  transition(id: string): ProgramTransition | undefined {
    return this.design.transitions.find(transition => transition.id === id);
  }

  // The lesson's options

  /** The blocks that conditions may be made of. */
  get blocks(): readonly ConditionBlockKind[] {
    return this.options.blocks ?? conditionBlockKinds;
  }

  /** The outputs that actions may set. */
  get outputs(): readonly string[] {
    return this.options.outputs ?? this.design.outputs.map(({ id }) => id);
  }

  /** The variables that actions may change. */
  get variables(): readonly string[] {
    return this.options.variables ?? (this.design.variables ?? []).map(({ id }) => id);
  }

  offers(tool: ProgramTool): boolean {
    return this.allowed(toolOperations[tool]);
  }

  private isFixed(id: string): boolean {
    return this.options.fixedStates?.includes(id) ?? false;
  }

  private isLocked(id: string): boolean {
    return this.options.lockedTransitions?.includes(id) ?? false;
  }

  /** Whether a state or a transition keeps what it is and does. */
  isKept({ kind, id }: Selection): boolean {
    return kind === "state" ? this.isFixed(id) : this.isLocked(id);
  }

  canEditEntry(state: string): boolean {
    return this.allowed("actions") && !this.isFixed(state);
  }

  canEditCondition(transition: string): boolean {
    return this.allowed("condition") && !this.isLocked(transition);
  }

  canEditActions(transition: string): boolean {
    return this.allowed("actions") && !this.isLocked(transition);
  }

  /** A name from the lesson can't be changed: it is translated, and the learner's would not be. */
  canRename(id: string): boolean {
    const named = this.state(id)?.nameKey !== undefined;
    return this.allowed("rename") && !this.isFixed(id) && !named;
  }

  // Tools

  override setTool(tool: ProgramTool | "select"): void {
    if (tool === "select" || this.offers(tool)) super.setTool(tool);
  }

  /** The state from which the next transition goes. */
  get pendingFrom(): string | null {
    return this.from !== null && this.state(this.from) ? this.from : null;
  }

  protected override dropPending(): boolean {
    const pending = this.pendingFrom !== null;
    this.from = null;
    return pending;
  }

  // States

  /** All things of a program share one namespace. */
  private newId(prefix: string): string {
    const { design, model } = this;
    const lists = listNames(programLists).flatMap(list => [design[list], model.start[list]]);
    return this.nextId(prefix, ...lists);
  }

  private isFree(x: number, y: number, except?: string): boolean {
    return this.design.states.every(
      state =>
        state.id === except || Math.abs(state.x - x) >= room.x || Math.abs(state.y - y) >= room.y,
    );
  }

  /** The nearest place on the grid where a state covers no other. */
  private freePlace(x: number, y: number): readonly [x: number, y: number] {
    let best = [toGrid(x), toGrid(y)] as const;
    if (this.isFree(...best)) return best;
    const [middleX, middleY] = best;
    let least = Number.POSITIVE_INFINITY;
    for (let dx = -2 * room.x; dx <= 2 * room.x; dx += grid) {
      for (let dy = -2 * room.y; dy <= 2 * room.y; dy += grid) {
        const place = [middleX + dx, middleY + dy] as const;
        const distance = Math.hypot(place[0] - x, place[1] - y);
        if (distance >= least || !this.isFree(...place)) continue;
        best = place;
        least = distance;
      }
    }
    return best;
  }

  private statesFit(): boolean {
    return this.hasRoom("states", this.design.states, programLists.states.most);
  }

  private transitionsFit(): boolean {
    return this.hasRoom("transitions", this.design.transitions, programLists.transitions.most);
  }

  private newState(x: number, y: number): ProgramState {
    const id = this.newId("s");
    const [stateX, stateY] = this.freePlace(x, y);
    const name = this.model.author ? { nameKey: `st.${id}` } : { label: id.toUpperCase() };
    return { id, x: stateX, y: stateY, ...name, entry: [] };
  }

  /** The new state's id, or null when it was refused. */
  addState(x: number, y: number): string | null {
    if (!this.statesFit()) return null;
    const state = this.newState(x, y);
    const kept = this.model.commit(copy => {
      copy.states.push(state);
    });
    if (!kept) return null;
    this.select({ kind: "state", id: state.id });
    return state.id;
  }

  beginMove(id: string): boolean {
    if (!this.allowed("move_state") || !this.state(id) || !this.model.beginDrag()) return false;
    this.hold({ kind: "state", id });
    return true;
  }

  /** A state can't be moved onto another, which it would hide. */
  dragMove(id: string, x: number, y: number): void {
    const present = this.state(id);
    const place = { x: toGrid(x), y: toGrid(y) };
    if (!present || (present.x === place.x && present.y === place.y)) return;
    if (!this.isFree(place.x, place.y, id) && this.isFree(present.x, present.y, id)) return;
    this.model.dragTo(copy => {
      const state = copy.states.find(one => one.id === id);
      if (state) Object.assign(state, place);
    });
  }

  private changeState(id: string, change: Partial<ProgramState>): boolean {
    return this.model.commit(copy => {
      const state = copy.states.find(one => one.id === id);
      if (state) Object.assign(state, change);
    });
  }

  /** Ignores an empty name. */
  rename(id: string, name: string): boolean {
    const label = name
      .replace(/[<>&"]/g, "")
      .trim()
      .slice(0, longestName)
      .trimEnd();
    return label !== "" && label !== this.state(id)?.label && this.changeState(id, { label });
  }

  setEntry(id: string, entry: ProgramAction[]): boolean {
    return this.changeState(id, { entry });
  }

  setInitial(id: string): boolean {
    return this.model.commit(copy => {
      copy.initial = id;
    });
  }

  // Transitions

  /** The condition of a new transition: the simplest that no other transition from its state has. */
  defaultCondition(from?: string): ProgramCondition {
    const { inputs = [], transitions } = this.design;
    const offered = new Set(this.blocks);
    const first = (types: readonly string[]) => inputs.find(({ type }) => types.includes(type));
    const [signal, contact, number] = [
      first(["bool", "event"]),
      first(["bool"]),
      first(["number"]),
    ];
    const candidates: ProgramCondition[] = [];
    if (offered.has("input") && signal) candidates.push({ input: signal.id });
    if (offered.has("after")) candidates.push({ after: 1 });
    if (offered.has("rose") && contact) candidates.push({ rose: contact.id });
    if (offered.has("cmp") && number) {
      candidates.push({ cmp: "gt", a: { input: number.id }, b: number.min ?? 0 });
    }
    const taken = new Set(
      transitions.filter(one => one.from === from).map(({ when }) => JSON.stringify(when)),
    );
    const free = candidates.find(condition => !taken.has(JSON.stringify(condition)));
    return free ?? candidates[0] ?? { after: 1 };
  }

  private newTransition(from: string, to: string): ProgramTransition {
    return { id: this.newId("t"), from, to, when: this.defaultCondition(from), do: [] };
  }

  /** Begins a transition at a state or leads it there, also back to where it began. */
  tapForTransition(id: string): "first" | "added" | "refused" {
    const from = this.pendingFrom;
    if (from === null) {
      this.from = id;
      this.model.emit();
      return "first";
    }
    return this.join(from, id) ? "added" : "refused";
  }

  /** The new transition is checked after those that leave its state already. */
  join(from: string, to: string): boolean {
    if (!this.transitionsFit()) return false;
    const transition = this.newTransition(from, to);
    const kept = this.model.commit(copy => {
      copy.transitions.push(transition);
    });
    if (kept) this.added(transition);
    return kept;
  }

  /** A transition to a new state. */
  joinNew(from: string, x: number, y: number): boolean {
    if (!this.statesFit() || !this.transitionsFit()) return false;
    const state = this.newState(x, y);
    const transition = this.newTransition(from, state.id);
    const kept = this.model.commit(copy => {
      copy.states.push(state);
      copy.transitions.push(transition);
    });
    if (kept) this.added(transition);
    return kept;
  }

  private added({ id }: ProgramTransition): void {
    this.from = null;
    this.select({ kind: "transition", id });
  }

  private changeTransition(id: string, change: Partial<ProgramTransition>): boolean {
    return this.model.commit(copy => {
      const transition = copy.transitions.find(one => one.id === id);
      if (transition) Object.assign(transition, change);
    });
  }

  setCondition(id: string, when: ProgramCondition): boolean {
    return this.changeTransition(id, { when });
  }

  setActions(id: string, actions: ProgramAction[]): boolean {
    return this.changeTransition(id, { do: actions });
  }

  // Removing

  override get canRemove(): boolean {
    const { selected } = this;
    return super.canRemove && selected !== null && !this.isKept(selected);
  }

  protected override whyKept({ kind, id }: Selection): Refusal {
    return refusal(`${kind} '${id}' cannot be removed`, "keptPart");
  }

  protected override remove(copy: ProgramDesign, { kind, id }: Selection): void {
    if (kind === "state") copy.states = copy.states.filter(state => state.id !== id);
    copy.transitions = copy.transitions.filter(transition =>
      kind === "state" ? transition.from !== id && transition.to !== id : transition.id !== id,
    );
  }
}
