import { Color, type Object3D } from "three";
import type { VisualMaterial } from "../../../core/src/documents/scene.ts";
import type { ResolvedVisual } from "../../../core/src/run/resolve.ts";
import { zeroThreshold } from "../texts/quantity.ts";
import { displayColour, eachMesh, type Rgb, recolour } from "./materials.ts";

interface SignalVisual {
  id: string;
  holder: Object3D;
  signal: string;
  off: Rgb;
  on: Rgb;
  value: 0 | 1;
}

interface LampVisual {
  id: string;
  holder: Object3D;
  component: string;
  color: Rgb;
  /** 0 to 1 of the brightest lamp. */
  glow: number;
}

const black = new Color(0);
const warmWhite: Rgb = [1, 1, 0.85];

const rgbOf = ({ baseColor: [r, g, b] }: VisualMaterial): Rgb => [r, g, b];
const dimmed = ([r, g, b]: Rgb, share: number): Color =>
  displayColour([r * share, g * share, b * share]);

/** The visuals that show a logic signal or the power of a lamp by their colour. */
export class StageSignals {
  private signals: SignalVisual[] = [];
  private lamps: LampVisual[] = [];

  clear(): void {
    this.signals = [];
    this.lamps = [];
  }

  add(
    { id, logic, component, material }: ResolvedVisual,
    holder: Object3D,
    materials: ReadonlyMap<string, VisualMaterial>,
  ): void {
    const own = materials.get(material ?? "");
    if (!own) return;
    const on = logic && materials.get(logic.on);
    if (on) {
      this.signals.push({
        id,
        holder,
        signal: logic.signal,
        off: rgbOf(own),
        on: rgbOf(on),
        value: 0,
      });
    }
    if (component && own.id === "lamp") {
      this.lamps.push({ id, holder, component, color: rgbOf(own), glow: 0 });
    }
  }

  applySignals(readSignal: (signal: string) => unknown): void {
    for (const visual of this.signals) {
      visual.value = readSignal(visual.signal) === 1 ? 1 : 0;
      const { holder, value, on, off } = visual;
      paint(holder, displayColour(value ? on : off), value ? dimmed(on, 0.55) : black);
    }
  }

  /** The brightest lamp glows fully, whatever its power; what leaks past open switches lights none. */
  applyLamps(powerOf: (component: string) => number | null | undefined): void {
    const powers = this.lamps.map(lamp => Math.max(0, powerOf(lamp.component) || 0));
    const peak = Math.max(0, ...powers);
    this.lamps.forEach((lamp, i) => {
      lamp.glow = peak >= zeroThreshold("W") ? powers[i]! / peak : 0;
      const { color, glow, holder } = lamp;
      const mix = (channel: 0 | 1 | 2) =>
        color[channel] + (warmWhite[channel] - color[channel]) * 0.6 * glow;
      paint(holder, displayColour([mix(0), mix(1), mix(2)]), dimmed(color, 0.9 * glow));
    });
  }

  signalStates(): Record<string, 0 | 1> {
    return Object.fromEntries(this.signals.map(({ id, value }) => [id, value]));
  }

  lampStates(): Record<string, number> {
    return Object.fromEntries(
      this.lamps.map(({ id, glow }) => [id, Math.round(glow * 1000) / 1000]),
    );
  }
}

function paint(holder: Object3D, colour: Color, glow: Color): void {
  // marks the mesh, so that selecting doesn't change its glow
  eachMesh(holder, mesh => {
    mesh.userData.signal = true;
  });
  recolour(holder, colour, glow);
}
