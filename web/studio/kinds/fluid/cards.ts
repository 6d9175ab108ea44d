import { html, nothing, type TemplateResult } from "lit-html";
import type {
  FluidDesign,
  FluidNode,
  FluidPipe,
  FluidTank,
} from "../../../../core/src/engines/fluid-networks/document.ts";
import { firstFreeId } from "../../model/values.ts";
import type { AuthorDesk, AuthorTools } from "../../panels/designPanel.ts";
import { byId, Cards, checkRow, editsOf, takeOut } from "../valueCards.ts";

type PipeCards = Cards<FluidDesign>;

/** The author's cards for a pipe network. Its pipes are laid as learners lay them. */
export function author(desk: AuthorDesk<FluidDesign>): AuthorTools {
  const cards = new Cards(desk);
  return { card: () => cardOf(cards) };
}

function cardOf(cards: PipeCards): TemplateResult | null {
  const { design, desk } = cards;
  const { kind, id = "" } = desk.selected ?? {};
  const { nodes, pipes, tanks = [] } = design;
  const [node, pipe, tank] = [nodes.find(byId(id)), pipes.find(byId(id)), tanks.find(byId(id))];
  if (kind === "node" && node) return nodeCard(cards, node);
  if (kind === "pipe" && pipe) return pipeCard(cards, pipe);
  return kind === "tank" && tank ? cards.card(levelField(cards, tank)) : null;
}

const levelField = (cards: PipeCards, tank: FluidTank) =>
  cards.numbers(tank, copy => copy.tanks?.find(byId(tank.id)), [
    { member: "level", key: "k_level", unit: "m" },
  ]);

function nodeCard(cards: PipeCards, node: FluidNode): TemplateResult {
  const { id } = node;
  const { design, desk } = cards;
  const { nodes, pipes, tanks = [], outlets = [] } = design;
  const standsHere = (thing: { node: string }) => thing.node === id;
  const [tank, outlet] = [tanks.find(standsHere), outlets.find(standsHere)];
  const free = (prefix: string) =>
    firstFreeId(prefix, nodes, pipes, tanks, outlets, desk.model.taken);
  const isBare = !tank && !outlet && !pipes.some(({ a, b }) => a === id || b === id);
  return cards.card(
    html`${cards.numbers(node, copy => copy.nodes.find(byId(id)), [
      { member: "z", key: "k_height", unit: "m" },
      { member: "x", key: "k_x", unit: "m" },
      { member: "y", key: "k_y", unit: "m" },
    ])}
      ${tank ? levelField(cards, tank) : nothing}
      ${checkRow(
        outlet
          ? nothing
          : cards.check("k_tank", "tank", tank !== undefined, (copy, on) => {
              if (on) {
                copy.tanks = [...(copy.tanks ?? []), { id: free("tk"), node: id, level: 0.2 }];
              } else takeOut(copy, "tanks", standsHere);
            }),
        tank
          ? nothing
          : cards.check("k_outlet", "outlet", outlet !== undefined, (copy, on) => {
              if (on) copy.outlets = [...(copy.outlets ?? []), { id: free("o"), node: id }];
              else takeOut(copy, "outlets", standsHere);
            }),
      )}`,
    isBare && nodes.length > 1
      ? cards.remove("k_removeNode", copy => {
          copy.nodes = copy.nodes.filter(node => node.id !== id);
        })
      : nothing,
  );
}

function pipeCard(cards: PipeCards, pipe: FluidPipe): TemplateResult {
  const { id, valve, pump } = pipe;
  const find = (copy: FluidDesign) => copy.pipes.find(byId(id));
  const edit = editsOf(find);
  return cards.card(
    html`${cards.numbers(pipe, find, [
      { member: "length", key: "k_length", unit: "m" },
      { member: "diameter", key: "k_diameter", unit: "mm" },
    ])}
      ${
        valve
          ? cards.numbers(valve, copy => find(copy)?.valve, [
              { member: "opening", key: "k_opening", unit: "1" },
            ])
          : nothing
      }
      ${
        pump
          ? cards.numbers(pump, copy => find(copy)?.pump, [
              { member: "pressure", key: "k_pressure", unit: "kPa" },
            ])
          : nothing
      }
      ${checkRow(
        cards.check(
          "k_valve",
          "valve",
          valve !== undefined,
          edit((pipe, on: boolean) => {
            if (on) pipe.valve = { opening: 1 };
            else delete pipe.valve;
          }),
        ),
        cards.check(
          "k_pump",
          "pump",
          pump !== undefined,
          edit((pipe, on: boolean) => {
            if (on) pipe.pump = { pressure: 5 };
            else delete pipe.pump;
          }),
        ),
      )}`,
    html`${
      pump
        ? cards.button(
            "k_turnPump",
            "turn",
            edit(pipe => {
              [pipe.a, pipe.b] = [pipe.b, pipe.a];
            }),
          )
        : nothing
    }${cards.remove("k_removePipe", copy => {
      copy.pipes = copy.pipes.filter(pipe => pipe.id !== id);
    })}`,
  );
}
