import type { DesignKind, DesignOf } from "../../../../core/src/designs/kinds.ts";
import type { DesignGoal } from "../../../../core/src/lesson/designEditor.ts";
import type { DesignChallengeDraft, DesignLesson } from "../design/lesson.ts";
import { tunableValues } from "../design/targets.ts";
import type { StudioDraft } from "../draft.ts";
import { newDraft } from "../kinds.ts";
import { describeAbout, expectWhatIsMeasured } from "./roundTrip.ts";

interface SampleTask<Kind extends DesignKind> {
  operations: string[];
  settings?: Partial<DesignLesson["editor"]>;
  goal: DesignGoal;
  solve(design: DesignOf[Kind]): void;
  /** Seconds, where the usual run takes long to compute. */
  run?: number;
}

/** A task for the learner on each kind's first design. */
const tasks: { [Kind in DesignKind]: SampleTask<Kind> } = {
  structure: {
    operations: ["area"],
    settings: { areas: [1000, 2000] },
    goal: { key: "max_displacement", op: "lt", value: 0.1 },
    solve({ members }) {
      for (const member of members) member.area = 2000;
    },
  },
  program: {
    operations: ["add_state", "add_transition", "condition"],
    goal: { key: "output_on_time:lamp", op: "ge", value: 5 },
    solve({ states, transitions }) {
      // as the author's editor names a new state
      states.push({ id: "s1", nameKey: "st.s1", x: 3, y: 4 });
      transitions[1]!.when = { after: 5 };
    },
  },
  robot: {
    operations: ["program"],
    goal: { key: "distance", op: "lt", value: 1.4 },
    solve({ program }) {
      program.transitions[0]!.when = { cmp: "lt", a: { input: "front" }, b: 50 };
    },
  },
  pcb: {
    operations: ["route", "delete"],
    goal: { key: "unrouted_nets", op: "le", value: 2 },
    solve({ traces }) {
      const points: [number, number][] = [
        [16, 6],
        [23.73, 10],
      ];
      traces.push({ id: "t1", layer: "top", width: 0.4, points, net: "led" });
    },
  },
  thermal: {
    operations: ["power"],
    goal: { key: "temperature:block", op: "lt", value: 45 },
    solve({ heaters }) {
      heaters![0]!.power = 10;
    },
  },
  optics: {
    operations: ["rotate"],
    goal: { key: "hit:screen", op: "eq", value: 0 },
    solve({ mirrors }) {
      mirrors![0]!.angle = 90;
    },
  },
  fluid: {
    operations: ["diameter", "tank"],
    settings: { opts: { diameters: [2, 3], levels: [0.2, 0.5] } },
    goal: { key: "outflow:out", op: "lt", value: 2 },
    solve({ pipes }) {
      pipes[0]!.diameter = 2;
    },
  },
  control: {
    run: 120,
    operations: ["kp"],
    goal: { key: "steady_error", op: "lt", value: 5 },
    solve({ controller }) {
      controller.kp = 10;
    },
  },
};

/** The kind's task, beginning from this design. */
export function sampleChallenge<Kind extends DesignKind>(
  kind: Kind,
  design: DesignOf[Kind],
): DesignChallengeDraft {
  const solution = structuredClone(design);
  tasks[kind].solve(solution);
  const text = { en: "Change it", ru: "Измените это" };
  return { id: "ch1", title: text, text, hint: {}, goals: [tasks[kind].goal], solution };
}

/** A finished lesson of the kind: a value to set, what it is measured by, and a task. */
export function designDraft(kind: DesignKind): StudioDraft & { design: DesignLesson } {
  const draft = describeAbout(newDraft(kind));
  const lesson = draft.design!;
  const { operations, settings, run } = tasks[kind];
  if (run !== undefined) lesson.run = run;
  lesson.title = { en: "First look", ru: "Первый взгляд" };
  lesson.objective = { en: "See what it does", ru: "Посмотрите, что будет" };
  const [first] = tunableValues(lesson.design);
  const { target, value } = first!;
  const slider = { control: "slider", min: value, max: value + 0.1, step: null } as const;
  lesson.params = [{ target, ...slider, options: [], label: {}, hint: {} }];
  lesson.cases = [{ id: "case1", title: {}, values: {}, expected: {} }];
  Object.assign(lesson.editor, settings, {
    on: true,
    operations,
    challenges: [sampleChallenge(kind, lesson.design as DesignOf[typeof kind])],
  });
  expectWhatIsMeasured(draft);
  return draft as StudioDraft & { design: DesignLesson };
}
