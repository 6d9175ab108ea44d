import type { KindForms } from "../index.ts";
import { board } from "./board.ts";
import { challenges } from "./challenges.ts";
import { examples } from "./examples.ts";
import { experiment } from "./experiment.ts";
import { parts } from "./parts.ts";

export const forms: KindForms = { board, parts, examples, challenges, experiment };
