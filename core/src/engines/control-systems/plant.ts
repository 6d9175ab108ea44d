import { axisQuaternion } from "../../protocol/math.ts";
import type { BodyState } from "../../protocol/messages.ts";
import type { ControlPlant, PlantQuantity } from "./document.ts";

/** The plant's output and, for those of second order and motors, its rate. */
export interface PlantState {
  y: number;
  v: number;
}

/**
 * Advances a plant's state by one time step under a constant signal in %. The result is exact for
 * any step, except for plants of second order.
 */
export type PlantMotion = (state: PlantState, signal: number) => void;

export function plantMotion(plant: ControlPlant, dt: number): PlantMotion {
  const advance = unlimitedMotion(plant, dt);
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = plant;
  return (state, signal) => {
    advance(state, signal);
    if (state.y >= min && state.y <= max) return;
    // a NaN passes through, and the loop refuses it
    state.y = Math.min(max, Math.max(min, state.y));
    state.v = 0;
  };
}

function unlimitedMotion(plant: ControlPlant, dt: number): PlantMotion {
  const { type, gain, tau = 0, rest = 0 } = plant;
  const remaining = Math.exp(-dt / tau);
  switch (type) {
    case "first":
      return (state, signal) => {
        state.y = rest + remaining * (state.y - rest) + (1 - remaining) * gain * signal;
      };
    case "integrator":
      return (state, signal) => {
        state.y += gain * signal * dt;
      };
    case "motor":
      return (state, signal) => {
        const speed = gain * signal;
        state.y += speed * dt + (state.v - speed) * tau * (1 - remaining);
        state.v = speed + (state.v - speed) * remaining;
      };
    case "second":
      return secondOrderMotion(plant, dt);
  }
}

/** The classical Runge–Kutta scheme, in steps short enough for it to be stable. */
function secondOrderMotion(plant: ControlPlant, dt: number): PlantMotion {
  const { gain, wn = 0, zeta = 0, rest = 0 } = plant;
  const fastest = zeta <= 1 ? wn : wn * (zeta + Math.sqrt(zeta * zeta - 1)); // 1/s
  const substeps = Math.max(4, Math.ceil((dt * fastest) / 2));
  const h = dt / substeps;
  const stiffness = wn * wn;
  const damping = 2 * zeta * wn;
  return (state, signal) => {
    const drive = stiffness * (gain * signal + rest);
    let { y, v } = state;
    for (let i = 0; i < substeps; i++) {
      const a1 = drive - damping * v - stiffness * y;
      const v2 = v + (h / 2) * a1;
      const a2 = drive - damping * v2 - stiffness * (y + (h / 2) * v);
      const v3 = v + (h / 2) * a2;
      const a3 = drive - damping * v3 - stiffness * (y + (h / 2) * v2);
      const v4 = v + h * a3;
      const a4 = drive - damping * v4 - stiffness * (y + h * v3);
      y += (h / 6) * (v + 2 * v2 + 2 * v3 + v4);
      v += (h / 6) * (a1 + 2 * a2 + 2 * a3 + a4);
    }
    state.y = y;
    state.v = v;
  };
}

/** The body that rises, slides or turns with the output in the 3D view. A temperature has none. */
export function plantBodies(quantity: PlantQuantity, value: number): BodyState[] {
  if (quantity === "temperature") return [];
  return [
    {
      id: "plant",
      position: [
        quantity === "position" ? value / 1000 : 0, // mm
        quantity === "level" ? value / 100 : 0, // cm
        0,
      ],
      rotation: axisQuaternion(2, quantity === "angle" ? value : 0),
      linearVelocity: [0, 0, 0],
      angularVelocity: [0, 0, 0],
    },
  ];
}
