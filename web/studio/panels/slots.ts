import type { LessonPack } from "../../../core/src/lesson/pack.ts";

/** An editor of the Lab's inside the form. It shows a design and tells of each change. */
export interface StudioPanel<Design = unknown> {
  /** The editor's kind: `design`, `mechanism`, `logic` or `circuit`. */
  readonly kind: string;
  readonly root: HTMLElement;
  readonly design: Design;
  /** The lesson around the design, whose texts are shown in the drawing. */
  readonly pack?: LessonPack;
  /** Called after each change of the form: names, the language and the check's report may be new. */
  refresh?(): void;
  /** Where a place of the design is in the window. */
  screenPoint?(place: never): { x: number; y: number } | null;
  /** Why the design can't be shown in the editor any more, if that is so. */
  readonly unfit?: string | null;
  /** Returns the engine's analysis of the design, for automation. */
  analysis?(): unknown;
  destroy(): void;
}

export interface PanelRequest<Design, Panel extends StudioPanel<Design>> {
  /** Different for each panel of the section: `design`, `start`, `solution:ch1`. */
  key: string;
  design: Design;
  /** All else that the panel is made from. Where it differs, the panel is made anew. */
  spec?: unknown;
  make(changed: (design: Design) => void): Panel;
  /** Puts the changed design into the draft. */
  set(design: Design): void;
}

interface Slot {
  readonly panel: StudioPanel;
  readonly spec: string;
  /** The draft's design as the panel last saw it. */
  design: unknown;
  set: (design: never) => void;
  placed: boolean;
}

/**
 * The panels of the section that is shown. One stays, with its selection and its undo, as long as
 * the draft holds the design that it shows; the others are made anew or taken away.
 */
export class PanelSlots {
  private readonly slots = new Map<string, Slot>();

  constructor(private readonly changed: () => void) {}

  /** The panel's element, for a template of the form. */
  place<Design, Panel extends StudioPanel<Design>>(
    request: PanelRequest<Design, Panel>,
  ): HTMLElement {
    const { key, design, make, set } = request;
    const spec = JSON.stringify(request.spec) ?? "";
    const known = this.slots.get(key);
    if (known && known.design === design && known.spec === spec) {
      known.set = set;
      known.placed = true;
      return known.panel.root;
    }
    known?.panel.destroy();
    let slot: Slot | undefined;
    const tell = (changed: Design) => {
      // a panel may tell of a last change while it is being taken away
      if (!slot || this.slots.get(key) !== slot) return;
      slot.design = changed;
      (slot.set as typeof set)(changed);
      this.changed();
    };
    // an editor that completes its design at once does so before the form can take it
    const panel = make(changed => (slot ? tell(changed) : queueMicrotask(() => tell(changed))));
    slot = { panel, spec, design, set, placed: true };
    this.slots.set(key, slot);
    return panel.root;
  }

  get(key: string): StudioPanel | undefined {
    return this.slots.get(key)?.panel;
  }

  /** The panels of one kind by their keys, in the order in which they were made. */
  ofKind(kind: string): Map<string, StudioPanel> {
    const panels = [...this.slots].map(([key, { panel }]) => [key, panel] as const);
    return new Map(panels.filter(([, panel]) => panel.kind === kind));
  }

  all(): StudioPanel[] {
    return [...this.slots.values()].map(({ panel }) => panel);
  }

  /** Draws the section, and takes away the panels that are no longer part of it. */
  drawing(draw: () => void): void {
    for (const slot of this.slots.values()) slot.placed = false;
    draw();
    for (const [key, { panel, placed }] of [...this.slots]) {
      if (placed) panel.refresh?.();
      else {
        panel.destroy();
        this.slots.delete(key);
      }
    }
  }
}
