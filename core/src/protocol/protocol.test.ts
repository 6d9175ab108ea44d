import { describe, expect, test } from "vitest";
import { EngineClient } from "./client.ts";
import { describeEngine, Engine, EngineError } from "./engine.ts";
import { EngineRegistry } from "./registry.ts";

class Counter extends Engine {
  readonly descriptor = describeEngine({
    engineId: "test.counter",
    dimensions: [],
    features: ["count"],
    limits: {},
  });
  protected readonly noun = "counter";
  load() {
    this.dt = 0.5;
    return { bodyCount: 0 };
  }
  advance(ticks: number) {
    this.tick += ticks;
    if (this.tick > 900) throw new EngineError("numerical_failure", "too far", "ticks");
    if (this.tick > 800) throw new TypeError("x".repeat(900));
  }
  addState<Reply extends object>(reply: Reply) {
    return reply;
  }
  save() {
    return { tick: this.tick };
  }
  restoreSaved(saved: Record<string, unknown>, tick: number) {
    if (saved.tick !== tick) return false;
    this.tick = tick;
    return true;
  }
  clear() {}
}

const any = { min: "0.0.0", maxExclusive: "1000.0.0" };
const registry = () => new EngineRegistry().register("test.counter", () => new Counter()).seal();
const codeOf = (action: () => unknown) => {
  try {
    action();
  } catch (error) {
    return (error as { code?: string }).code;
  }
  return "no refusal";
};

describe("engine protocol", () => {
  test("a run goes through the client, and a snapshot brings its tick back", () => {
    const { client } = registry().create({ id: "test.counter", ...any });
    expect(codeOf(() => client.call("step", { ticks: 1 }, "state"))).toBe("ENGINE_NOT_INITIALIZED");
    client.call("init", {}, "ready");
    expect(client.call("step", { ticks: 3 }, "state")).toEqual({ tick: 3, time: 1.5 });
    const snapshot = client.call<{ stateSha256: string }>("snapshot", {}, "snapshotData");
    client.call("step", { ticks: 5 }, "state");
    client.call("restore", snapshot, "ok");
    expect(client.call("step", { ticks: 1 }, "state")).toMatchObject({ tick: 4 });
    expect(() => client.call("restore", { ...snapshot, stateSha256: "" }, "ok")).toThrow(
      "snapshot hash does not match its data [stateSha256]",
    );
    expect(() => client.call("restore", { ...snapshot, data: "?" }, "ok")).toThrow(
      "snapshot data is not valid base64 [data]",
    );
    expect(() => client.call("restore", { ...snapshot, tick: 9 }, "ok")).toThrow(
      "snapshot does not belong to this counter [data]",
    );
  });

  test("failures of an engine arrive as refusals with a bounded message", () => {
    const client = new EngineClient(new Counter());
    client.call("init", {}, "ready");
    expect(() => client.call("step", { ticks: 1.5 }, "state")).toThrow(
      "ticks must be an integer in [1, 1000] [ticks]",
    );
    expect(() => client.call("step", { ticks: 850 }, "state")).toThrow(/^x{400}$/);
    expect(() => client.call("step", { ticks: 100 }, "state")).toThrow("too far [ticks]");
    for (const request of [null, undefined, {}, { apiVersion: "0.2", id: -1 }]) {
      expect(new Counter().handle(request)).toMatchObject({
        id: 0,
        type: "error",
        payload: { code: "unsupported_api_version" },
      });
    }
  });

  test("the registry hands out only engines that meet the requirement", () => {
    const create = (requirement: object) =>
      codeOf(() => registry().create({ id: "test.counter", ...any, ...requirement }));
    expect(create({ id: "constructor" })).toBe("ENGINE_NOT_INSTALLED");
    expect(create({ min: "0.1.0", maxExclusive: "0.1.0" })).toBe("ENGINE_VERSION");
    expect(create({ features: ["count", "joints"] })).toBe("ENGINE_FEATURES");
    expect(codeOf(() => registry().register("test.late", () => new Counter()))).toBe(
      "REGISTRY_SEALED",
    );
  });
});
