import { html, nothing } from "lit-html";
import {
  type RobotDesign,
  type RobotField,
  robotLimits,
} from "../../../../core/src/engines/robotics/document.ts";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import type { FormContext } from "../../form/context.ts";
import { at } from "../../form/context.ts";
import { card, labelled, removeButton } from "../../form/fields.ts";
import { writtenInput } from "../../form/valueInput.ts";
import { formatInputNumber, parseValue } from "../../model/values.ts";
import { type ExactNumber, exactNumbers } from "../designFields.ts";
import { commitDesign } from "../designForms.ts";
import { byId, takeOut } from "../valueCards.ts";

// The exact numbers of what stands on the field. Most is drawn with the tools over the field.

type Line = NonNullable<RobotField["lines"]>[number];
type Circle = { x: number; y: number; r: number };

const edit = (form: FormContext, change: (field: RobotField) => void) =>
  commitDesign<RobotDesign>(form, ({ field }) => change(field));

export function fieldForms(form: FormContext, { field }: RobotDesign) {
  const text = (key: StudioKey) => form.text(key);
  const { obstacles = [], lines = [], goal, checkpoints = [] } = field;
  const box = (place: string, title: string, tools: unknown, content: unknown) =>
    card(
      form,
      at("design", place),
      html`<div class="chead"><b>${title}</b><div class="itools">${tools}</div></div>${content}`,
    );
  const none = (list: readonly unknown[], key: StudioKey) =>
    list.length === 0 ? html`<p class="note">${text(key)}</p>` : nothing;
  const metres = (label: string) => ({ label, unit: "m" });
  const circle = (k: string): ExactNumber<Circle>[] => [
    { member: "x", ...metres("x"), k: `${k}_x` },
    { member: "y", ...metres("y"), k: `${k}_y` },
    { member: "r", ...metres(text("rRadius")), k: `${k}_r` },
  ];
  return html`<div data-where="design::field">
      ${exactNumbers<RobotDesign, RobotField>(form, field, ({ field }) => field, [
        { member: "width", ...metres(text("rWidth")), k: "rfield_width" },
        { member: "height", ...metres(text("rHeight")), k: "rfield_height" },
      ])}
    </div>
    <h4>${text("rObstacles")}</h4>
    ${none(obstacles, "rNoObstacles")}
    ${obstacles.map((one, i) =>
      box(
        `obstacle_${one.id}`,
        `${text("rObstacle")} ${i + 1}`,
        removeButton(form, {
          k: `rob_${one.id}_remove`,
          run: () => edit(form, field => takeOut(field, "obstacles", byId(one.id))),
        }),
        exactNumbers<RobotDesign, typeof one>(
          form,
          one,
          ({ field }) => field.obstacles?.find(byId(one.id)),
          [
            { member: "x", ...metres("x"), k: `rob_${one.id}_x` },
            { member: "y", ...metres("y"), k: `rob_${one.id}_y` },
            { member: "w", ...metres(text("rWidth")), k: `rob_${one.id}_w` },
            { member: "h", ...metres(text("rDepth")), k: `rob_${one.id}_h` },
          ],
        ),
      ),
    )}
    <h4>${text("rLines")}</h4>
    ${none(lines, "rNoLines")}
    ${lines.map((line, i) =>
      box(
        `line_${line.id}`,
        `${text("rLine")} ${i + 1}`,
        removeButton(form, {
          k: `rln_${line.id}_remove`,
          run: () => edit(form, field => takeOut(field, "lines", byId(line.id))),
        }),
        html`${exactNumbers<RobotDesign, Line>(
          form,
          line,
          ({ field }) => field.lines?.find(byId(line.id)),
          [{ member: "width", ...metres(text("rLineWidth")), k: `rln_${line.id}_width` }],
        )}${labelled(text("rPoints"), linePoints(form, line))}`,
      ),
    )}
    <h4>${text("rGoal")}</h4>
    ${
      goal
        ? box(
            "goal",
            text("rGoal"),
            removeButton(form, {
              k: "rgoal_remove",
              run: () => edit(form, field => delete field.goal),
            }),
            exactNumbers<RobotDesign, Circle>(
              form,
              goal,
              ({ field }) => field.goal,
              circle("rgoal"),
            ),
          )
        : html`<p class="note">${text("rNoGoal")}</p>`
    }
    <h4>${text("rCheckpoints")}</h4>
    ${none(checkpoints, "rNoCheckpoints")}
    ${checkpoints.map(({ id, ...place }, i) =>
      box(
        `checkpoint_${id}`,
        `${text("rCheckpoint")} ${i + 1}`,
        html`${moveButton(form, i, -1, checkpoints.length)}${moveButton(form, i, 1, checkpoints.length)}
          ${removeButton(form, {
            k: `rcp_${id}_remove`,
            run: () => edit(form, field => takeOut(field, "checkpoints", byId(id))),
          })}`,
        exactNumbers<RobotDesign, Circle>(
          form,
          place,
          ({ field }) => field.checkpoints?.find(byId(id)),
          circle(`rcp_${id}`),
        ),
      ),
    )}`;
}

/** Robots pass the checkpoints in the order of their list. */
function moveButton(form: FormContext, index: number, by: -1 | 1, count: number) {
  const other = index + by;
  const label = form.text(by < 0 ? "up" : "down");
  return html`<button type="button" class="btn small icon" title=${label} aria-label=${label}
    ?disabled=${other < 0 || other >= count} @click=${() =>
      edit(form, ({ checkpoints = [] }) => {
        [checkpoints[index], checkpoints[other]] = [checkpoints[other]!, checkpoints[index]!];
      })}>${by < 0 ? "↑" : "↓"}</button>`;
}

function linePoints(form: FormContext, { id, points }: Line) {
  const show = (points: Line["points"]) =>
    points
      .map(point => point.map(value => formatInputNumber(value, form.lang)).join(" "))
      .join("; ");
  return writtenInput(form, {
    value: points,
    show,
    read: readPoints,
    example: points,
    problem: form.text("rPointsUnreadable", { example: show(points.slice(0, 2)) }),
    aria: form.text("rPoints"),
    k: `rln_${id}_points`,
    set: typed =>
      edit(form, ({ lines = [] }) => {
        const line = lines.find(byId(id));
        if (line && typed) line.points = typed;
      }),
  });
}

/** Null unless every point can be read: one that was left out would be lost. */
function readPoints(text: string): Line["points"] | null {
  const parts = text.split(";").map(part => part.trim());
  // a sign at the end begins no further point
  if (parts.at(-1) === "") parts.pop();
  const points = parts.map(part => part.split(/\s+/).map(value => parseValue(value, "1")));
  const areRead = points.every(point => point.length === 2 && !point.includes(null));
  const fits = points.length >= 2 && points.length <= robotLimits.linePoints;
  return areRead && fits ? (points as Line["points"]) : null;
}
