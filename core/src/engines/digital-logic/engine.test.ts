/*
 * Drives the engine through a registry's client, with the same init, step, snapshot and restore
 * calls that a host makes, and checks the reports that come back. Circuits are written as short
 * texts that `circuit` expands into documents; `start` initialises a fresh engine with one and
 * `step` advances it. Expected values come from arithmetic, from a second evaluation in the test
 * itself, or from timelines worked out by hand. Refusals are turned into strings, so code, message
 * and place are compared together.
 */
import { describe, expect, test } from "vitest";
import type { EngineClient } from "../../protocol/client.ts";
import { EngineRegistry } from "../../protocol/registry.ts";
import { DigitalLogicEngine, type LogicReport } from "./engine.ts";
import { logicPorts } from "./ports.ts";

type Component = { id: string; type: string } & Record<string, unknown>;

/**
 * Builds a document from one line a component, "id: type source source …" in the order of the input
 * ports, where a source is a component or "component.port". Further members follow as JSON.
 */
function circuit(text: string, schedule?: object[]) {
  const components: Component[] = [];
  const wires: object[] = [];
  for (const line of text.trim().split("\n")) {
    // The groups are the id, the type, everything up to the first brace as sources, and the JSON
    // object. A line that doesn't match yields empty strings through the defaults.
    const [, id = "", type = "", sources = "", more = "{}"] =
      /^\s*(\w+): (\w+)([^{]*)(\{.*\})?/.exec(line) ?? [];
    components.push({ id, type, ...JSON.parse(more) });
    const drivers = sources.split(" ").filter(Boolean);
    drivers.forEach((source, i) => {
      // Flip-flops have no port `y`, so their outputs must be written out, as in `b.q` or `b0.nq`.
      const [component, port = "y"] = source.split(".");
      // The number of sources selects the port names here, but the engine counts a gate's inputs
      // from its own `inputs` member. That is why gates with three sources also carry
      // {"inputs":3}. A line without sources never gets here, so even an unsupported type can be
      // written.
      const to = { component: id, port: logicPorts(type, drivers.length).in[i] };
      wires.push({ id: `w${wires.length}`, from: { component, port }, to });
    });
  }
  return { components, wires, ...(schedule ? { schedule } : {}) };
}

/**
 * One tick is 0.01 s, which the periods, scheduled times and error messages below rely on.
 * `solverIterations` limits the rounds of flip-flop updates in a tick.
 */
const discrete = {
  fixedTimestep: 0.01,
  integrator: "discrete",
  solverIterations: 20,
  seed: 0,
  precision: "float32",
};

/**
 * Each call builds its own registry and engine, so tests share no state. The returned report shows
 * the circuit at tick 0, before any step.
 */
function start(logic: object, determinism: object = discrete) {
  const { client } = new EngineRegistry()
    .register("vornalis.digital-logic", () => new DigitalLogicEngine())
    .seal()
    .create({ id: "vornalis.digital-logic", min: "0.1.0", maxExclusive: "0.2.0" });
  const payload = { packId: "p", packSha256: "0", parameters: {}, logic, determinism };
  const ready = client.call<{ logic: LogicReport }>("init", payload, "ready");
  return { client, report: ready.logic };
}

/**
 * Returns the report after the last of the ticks; states in between aren't seen. `inputs` is left
 * out of the payload when no live change is wanted.
 */
const step = (client: EngineClient, ticks = 1, inputs?: object) =>
  client.call<{ logic: LogicReport }>("step", { ticks, ...(inputs ? { inputs } : {}) }, "state")
    .logic;

/**
 * Returns "accepted" when nothing is thrown, so a fault that goes unnoticed shows up as a plain
 * text mismatch.
 */
const refusal = (action: () => unknown) => {
  try {
    action();
  } catch (thrown) {
    return `${(thrown as { code: string }).code} ${(thrown as Error).message}`;
  }
  return "accepted";
};

describe("digital logic engine", () => {
  test("an adder adds, for all inputs", () => {
    const { client } = start(
      circuit(`
        a: input
        b: input
        carry: input
        sum: xor a b carry {"inputs":3}
        ab: and a b
        bc: and b carry
        ac: and a carry
        over: or ab bc ac {"inputs":3}
        low: output sum
        high: output over`),
    );
    for (let bits = 0; bits < 8; bits++) {
      // Takes the three bits of the counter apart. For 6 they are a = 0, b = 1 and carry = 1: the
      // sum bit is 0 and the carry out is 1, which reads as 0 + 2 = 2.
      const [a, b, carry] = [bits & 1, (bits >> 1) & 1, bits >> 2];
      const { outputs } = step(client, 1, { a, b, carry });
      expect(outputs.low! + 2 * outputs.high!).toBe(a + b + carry);
    }
  });

  test("random gates in any order agree with a direct evaluation", () => {
    // A multiplicative generator with a fixed seed, so each run tests the same circuits and a
    // failure can be repeated. The product stays far below 2^53 and is therefore exact.
    let state = 7;
    const below = (n: number) => {
      state = (state * 48271) % 2147483647;
      return state % n;
    };
    for (let round = 0; round < 40; round++) {
      const lines = ["i0: input", "i1: input", "i2: input"];
      // `value[i]` computes the signal of `names[i]` from the three input bits. Both arrays must
      // grow together, since gates refer to their sources by this shared index.
      const value: ((bits: number[]) => number)[] = [0, 1, 2].map(i => bits => bits[i]!);
      const names = ["i0", "i1", "i2"];
      for (let g = 0; g < 25; g++) {
        const type = ["and", "or", "xor", "not"][below(4)]!;
        const count = type === "not" ? 1 : 2 + below(4);
        // Sources are drawn from the names so far, which rules out loops. The same source may be
        // drawn twice, so one net can reach several ports of a gate.
        const from = Array.from({ length: count }, () => below(names.length));
        const more = type === "not" ? "" : `{"inputs":${count}}`;
        lines.push(`g${g}: ${type} ${from.map(i => names[i]).join(" ")} ${more}`);
        names.push(`g${g}`);
        // Evaluates recursively back to the inputs, without any ordering of gates, so it can't
        // share an ordering mistake with the engine. For xor, the reduction yields 1 when an odd
        // number of inputs are 1.
        value.push(bits => {
          const ins = from.map(i => value[i]!(bits) === 1);
          if (type === "and") return +ins.every(Boolean);
          if (type === "or") return +ins.some(Boolean);
          return type === "not" ? +!ins[0] : ins.reduce((odd, bit) => odd ^ +bit, 0);
        });
      }
      // the document may list a gate before those that drive it
      const document = circuit(lines.join("\n"));
      // Generated gates follow their sources, so reversing the list puts each gate ahead of them
      // and makes the engine sort. The wires still fit because they refer to components by id.
      document.components.reverse();
      const { client } = start(document);
      for (let bits = 0; bits < 8; bits++) {
        const inputs = [bits & 1, (bits >> 1) & 1, bits >> 2];
        const { signals } = step(client, 1, { i0: inputs[0], i1: inputs[1], i2: inputs[2] });
        names.forEach((name, i) => {
          expect(signals[`${name}.y`], `${lines.join("\n")} at ${inputs}`).toBe(value[i]!(inputs));
        });
      }
    }
  });

  test("a clock starts low and spends half of its period high", () => {
    const { client, report } = start(
      circuit(`
        slow: clock {"periodSeconds":0.04}
        fast: clock {"periodSeconds":0.02}`),
    );
    // Eight states, from tick 0 to tick 7. Half a period is 2 ticks for the slow clock and 1 tick
    // for the fast one, hence the two patterns.
    const seen = [report, ...Array.from({ length: 7 }, () => step(client))];
    expect(seen.map(({ signals }) => signals["slow.y"]).join("")).toBe("00110011");
    expect(seen.map(({ signals }) => signals["fast.y"]).join("")).toBe("01010101");
  });

  test("flip-flops that share an edge all take the bits from before it", () => {
    // The two flip-flops feed each other, so each edge must swap their bits. Updating them one
    // after the other would leave both with the same bit.
    const { client, report } = start(
      circuit(`
        c: clock {"periodSeconds":0.02}
        a: dff b.q c {"initial":1}
        b: dff a.q c`),
    );
    expect(report.flipflops).toEqual({ a: 1, b: 0 });
    expect(report.signals["a.nq"]).toBe(0);
    expect(step(client).flipflops).toEqual({ a: 0, b: 1 });
    // Tick 2 is a falling edge and changes nothing; tick 3 rises and swaps the bits back. Two
    // flip-flops on each of two rising edges make 4 updates since the start.
    expect(step(client, 2)).toMatchObject({ flipflops: { a: 1, b: 0 }, updates: 4 });
  });

  test("a ripple counter counts the edges, also those that its own bits make in one tick", () => {
    const { client } = start(
      circuit(`
        c: clock {"periodSeconds":0.02}
        b0: dff b0.nq c
        b1: dff b1.nq b0.nq
        b2: dff b2.nq b1.nq`),
    );
    for (let edges = 1; edges < 20; edges++) {
      // The first rising edge is at tick 1 and the others follow every 2 ticks. Each `nq` rises
      // when its bit falls, which clocks the next bit: on edge 4, b0 and b1 fall and b2 rises
      // within one tick, giving 4. Three bits wrap to 0 at edge 8.
      const { b0, b1, b2 } = step(client, edges === 1 ? 1 : 2).flipflops;
      expect(b0! + 2 * b1! + 4 * b2!).toBe(edges % 8);
    }
  });

  test("a chain of flip-flops may clock each other for as many rounds as allowed", () => {
    // Each flip-flop takes its own inverted output, so it goes from 0 to 1 when clocked, and its
    // rising `q` clocks the next. One push thus needs three rounds in a single tick.
    const chain = circuit(`
      push: input
      d1: dff d1.nq push
      d2: dff d2.nq d1.q
      d3: dff d3.nq d2.q`);
    expect(
      step(start(chain, { ...discrete, solverIterations: 3 }).client, 1, { push: 1 }).updates,
    ).toBe(3);
    const { client: hasty } = start(chain, { ...discrete, solverIterations: 2 });
    // Four quiet ticks first, so that the refusal comes in tick 5 and its message must say 0.05 s.
    step(hasty, 4);
    expect(refusal(() => step(hasty, 1, { push: 1 }))).toBe(
      "ENGINE_EVENT_LIMIT at t = 0.05 s the flip-flops keep clocking each other (more than 2 rounds in one time step); a clock input should not depend on its own flip-flop",
    );
  });

  test("scheduled changes apply from their tick on, and live ones win", () => {
    // The entries are out of order on purpose. They land on ticks 3, 1 and 2, because 0.025 s
    // rounds up and a change at 0 s waits for the first tick.
    const { client, report } = start(
      circuit("a: input\nb: input", [
        { at: 0.025, input: "b", value: 1 },
        { at: 0, input: "a", value: 1 },
        { at: 0.02, input: "a", value: 0 },
      ]),
    );
    // `a` is 1 at tick 1 and 0 again at tick 2. At tick 3 the schedule would set `b` to 1, but the
    // live 0 wins and still holds at tick 4.
    const seen = [report, step(client), step(client), step(client, 1, { b: 0 }), step(client)];
    expect(seen.map(({ inputs }) => `${inputs.a}${inputs.b}`)).toEqual([
      "00",
      "10",
      "00",
      "00",
      "00",
    ]);
    expect(step(client, 2, { b: 1 }).inputs.b).toBe(1);
  });

  test("a state keeps its own bits when the run goes on", () => {
    const { client } = start(circuit(`c: clock {"periodSeconds":0.02}`));
    // The report is kept while the run goes on. The clock is high at tick 1 and low at tick 2, so
    // a report that shared its bits with the running engine would now read 0.
    const first = client.call<{ logic: LogicReport }>("step", { ticks: 1 }, "state");
    step(client);
    expect(first.logic.signals["c.y"]).toBe(1);
  });

  test("a snapshot brings everything back, and fits only its circuit", () => {
    const text = `
      c: clock {"periodSeconds":0.02}
      a: input
      d: dff a c`;
    // This change falls on tick 5. The snapshot is taken at tick 2 and the compared steps reach
    // tick 6, so the replay has to pass through the scheduled change as well as further clock
    // edges.
    const schedule = [{ at: 0.05, input: "a", value: 0 }];
    const { client } = start(circuit(text, schedule));
    step(client, 2, { a: 1 });
    const snapshot = client.call<object>("snapshot", {}, "snapshotData");
    const future = [step(client), step(client, 3)];
    client.call("restore", snapshot, "ok");
    expect([step(client), step(client, 3)]).toEqual(future);

    // The first circuit differs in the name of its input, the second just in lacking the schedule;
    // each has its own message.
    const cases = [
      [
        circuit(text.replace("a: input", "b: input").replace("dff a", "dff b")),
        "engine and circuit",
      ],
      [circuit(text), "circuit's schedule"],
    ] as const;
    for (const [other, noun] of cases) {
      expect(refusal(() => start(other).client.call("restore", snapshot, "ok"))).toBe(
        `ENGINE_INVALID_ARGUMENT snapshot does not belong to this ${noun} [data]`,
      );
    }
  });

  test("a faulty request is refused with its first fault", () => {
    // Replaces all wires of a small valid circuit with a single one, written as "component.port"
    // at both ends. A faulty end is reported while the wire is read, before the inputs left open
    // are noticed.
    const wire = (from: string, to: string) => {
      const end = (text: string) => ({ component: text.split(".")[0], port: text.split(".")[1] });
      return {
        ...circuit("a: input\nn: not a\no: output n"),
        wires: [{ id: "w", from: end(from), to: end(to) }],
      };
    };
    // Returns a function instead of starting at once, so that the error is thrown inside
    // `refusal`, which catches it.
    const on = (text: string, schedule?: object[]) => () => start(circuit(text, schedule));
    const many = (count: number) =>
      Array.from({ length: count }, (_, i) => `i${i}: input`).join("\n");
    const change = { at: 0, input: "a", value: 1 };
    // Several of these circuits also have a later fault, such as a gate without wires, so the
    // expected text pins down the order of the checks too. The common prefix "ENGINE_" is added in
    // the loop at the end.
    const cases: [() => unknown, string][] = [
      [() => start({ components: [] }), "INVALID_LOGIC a logic circuit needs components and wires"],
      [on(many(257)), "LIMIT_EXCEEDED more than 256 components [components]"],
      [
        on("a: input", Array(257).fill(change)),
        "LIMIT_EXCEEDED the schedule must be a list of at most 256 changes [schedule]",
      ],
      [
        on("a: input\na: input"),
        "INVALID_LOGIC component ids must be unique lowercase identifiers [components/1]",
      ],
      [
        on("a: nand"),
        "UNSUPPORTED_FEATURE component type 'nand' is not supported (input, output, and, or, not, xor, dff, clock) [components/0/type]",
      ],
      [on(`a: and {"inputs":9}`), "INVALID_LOGIC a gate has 2 to 8 inputs [components/0/inputs]"],
      [
        on(`a: not {"inputs":1}`),
        "INVALID_LOGIC only and, or and xor gates have a number of inputs [components/0/inputs]",
      ],
      [
        on(`a: input {"initial":2}`),
        "INVALID_LOGIC an initial value is 0 or 1 [components/0/initial]",
      ],
      [
        on(`a: not {"initial":0}`),
        "INVALID_LOGIC only inputs and flip-flops have an initial value [components/0/initial]",
      ],
      [
        on("a: clock"),
        "INVALID_LOGIC a clock needs periodSeconds within (0, 3600] [components/0/periodSeconds]",
      ],
      ...[0.01, 0.03].map((period): [() => unknown, string] => [
        on(`a: clock {"periodSeconds":${period}}`),
        "INVALID_LOGIC a clock period must be an even number of time steps (2 x 0.01 s, 4 x 0.01 s, ...) [components/0/periodSeconds]",
      ]),
      [
        on(`a: input {"periodSeconds":1}`),
        "INVALID_LOGIC only clocks have a period [components/0/periodSeconds]",
      ],
      [on("a: not constructor"), `INVALID_LOGIC unknown component "constructor" [wires/0/from]`],
      [
        () => start({ ...circuit("a: input"), wires: [{ id: "w" }] }),
        "INVALID_LOGIC unknown component null [wires/0/from]",
      ],
      [
        () => start(wire("n.a", "o.a")),
        "INVALID_LOGIC n.a is an input port; a wire runs from an output to an input [wires/0/from]",
      ],
      [
        () => start(wire("a.y", "n.y")),
        "INVALID_LOGIC n.y is an output port; a wire runs from an output to an input [wires/0/to]",
      ],
      [
        () => start(wire("a.y", "n.b")),
        "INVALID_LOGIC not 'n' has no port 'b' (ports: a, y) [wires/0/to]",
      ],
      [
        () => start(wire("a.y", "n.a")),
        "INVALID_LOGIC input o.a is not connected (every input needs a wire) [wires]",
      ],
      [
        () => {
          // The second wire needs an id of its own, or the check for repeated ids would refuse it
          // before the check for a doubly wired input.
          const twice = circuit("a: input\nn: not a");
          return start({ ...twice, wires: [twice.wires[0], { ...twice.wires[0], id: "again" }] });
        },
        "INVALID_LOGIC input n.a has more than one wire (two outputs would fight) [wires/1]",
      ],
      // the loop is told in the direction of the signal
      [
        on("g1: not g2\ng2: not g1"),
        "COMBINATIONAL_LOOP combinational loop g2 -> g1 -> g2: a signal would depend on itself without a flip-flop in between [wires]",
      ],
      [
        on("a: input\nout: output g1\ng1: or a g3\ng2: not g1\ng3: not g2"),
        "COMBINATIONAL_LOOP combinational loop g2 -> g3 -> g1 -> g2: a signal would depend on itself without a flip-flop in between [wires]",
      ],
      [
        on("a: input\nn: not a", [{ ...change, input: "n" }]),
        `INVALID_LOGIC schedule names "n", which is not an input [schedule/0/input]`,
      ],
      [
        on("a: input", [{ ...change, value: true }]),
        "INVALID_LOGIC a scheduled value is 0 or 1 [schedule/0/value]",
      ],
      [
        on("a: input", [change, { ...change, at: 3601 }]),
        "INVALID_LOGIC a scheduled time is within [0, 3600] s [schedule/1/at]",
      ],
      [
        () => start(circuit("a: input"), { ...discrete, integrator: "static" }),
        "UNSUPPORTED_FEATURE a logic engine needs integrator 'discrete' [determinism/integrator]",
      ],
      [
        () => start(circuit("a: input"), { ...discrete, solverIterations: 0 }),
        "INVALID_ARGUMENT solverIterations (rounds of flip-flop updates per tick) must be within [1, 100] [determinism/solverIterations]",
      ],
      [
        () => step(start(circuit("a: input\nn: not a")).client, 1, { a: 1, n: 1 }),
        "INVALID_ARGUMENT 'n' is not an input [inputs/n]",
      ],
      [
        () => step(start(circuit("a: input")).client, 1, { a: true }),
        "INVALID_ARGUMENT an input value is 0 or 1 [inputs/a]",
      ],
    ];
    for (const [action, message] of cases) expect(refusal(action)).toBe(`ENGINE_${message}`);
  });
});
