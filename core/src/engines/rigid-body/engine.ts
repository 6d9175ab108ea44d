import {
  describeEngine,
  Engine,
  EngineError,
  requireMethod,
  requireTimestep,
} from "../../protocol/engine.ts";
import {
  addVectors,
  dotVectors,
  type Quaternion,
  scaleVector,
  subtractVectors,
  type Vector3,
  vectorLength,
} from "../../protocol/math.ts";
import type { BodyState, InitPayload } from "../../protocol/messages.ts";
import { checkScene, maxBodies, maxColliders, type ResolvedScene } from "./scene.ts";
import { findSupport, isOver, type Support } from "./support.ts";

interface MovingBody {
  id: string;
  position: Vector3;
  /** From the position to the centre of the box, which may stand beside it. */
  toCenter: Vector3;
  velocity: Vector3;
  rotation: Quaternion;
  resting: boolean;
  support: Support | null;
  /** The support found at the start, which a restored snapshot may need again. */
  firstSupport: Support | null;
}

interface SavedBody {
  id: string;
  pos: Vector3;
  vel: Vector3;
  supported: boolean;
  resting: boolean;
}

interface ContactEvent {
  kind: "contact_begin";
  bodyA: string;
  bodyB: string;
  tick: number;
}

const restThreshold = 1e-12; // m/s
/** Larger than the rounding error of a velocity along a rotated face. */
const leavingThreshold = 1e-9; // m/s
/** Lets friction hold a body whose slope is exactly as steep as it can hold, despite rounding. */
const slack = 1 + 1e-12;

/**
 * Boxes that stand on, slide down or fall off static boxes. Bodies don't turn and don't meet each
 * other; a body touches only the face that it stands on at the start, and never returns to it. One
 * that starts with a velocity away from its face doesn't touch it.
 */
export class RigidBodyEngine extends Engine {
  override readonly descriptor = describeEngine({
    engineId: "vornalis.rigid-body",
    dimensions: [3],
    features: ["rigid-body", "friction"],
    limits: { maxBodies, maxColliders },
  });
  protected override readonly noun = "scene";

  private gravity: Vector3 = [0, 0, 0];
  /** In scene order: a static body's state, which never changes, or the moving body itself. */
  private bodies: (BodyState | MovingBody)[] = [];
  private moving: MovingBody[] = [];
  /** All contacts begin in the first tick. */
  private contacts: ContactEvent[] = [];
  private events: ContactEvent[] = [];

  protected override load(payload: InitPayload): { bodyCount: number } {
    const { determinism } = payload;
    const scene = payload.scene as ResolvedScene | undefined;
    if (!determinism || !scene) {
      throw new EngineError("invalid_argument", "init needs 'scene' and 'determinism'");
    }
    requireMethod(determinism, "semi-implicit-euler", "only semi-implicit-euler is implemented");
    this.dt = requireTimestep(determinism.fixedTimestep);

    const checked = checkScene(scene);
    const { gravity, frictionCombine } = scene.environment;
    this.gravity = gravity;
    const strength = vectorLength(gravity);
    const grounds = checked.filter(body => !body.dynamic).flatMap(body => body.boxes);
    for (const { id, dynamic, position, rotation, velocity, boxes } of checked) {
      if (!dynamic) {
        this.bodies.push(bodyState(id, position, rotation, [0, 0, 0], true));
        continue;
      }
      const [box] = boxes;
      const body: MovingBody = {
        id,
        position,
        toCenter: box ? subtractVectors(box.center, position) : [0, 0, 0],
        velocity,
        rotation,
        resting: false,
        support: null,
        firstSupport: null,
      };
      if (strength > 0 && box) {
        const up = scaleVector(gravity, -1 / strength);
        const face = findSupport(box, grounds, up, frictionCombine);
        const leaves = face !== null && dotVectors(velocity, face.normal) > leavingThreshold;
        body.firstSupport = leaves ? null : face;
        body.support = body.firstSupport;
      }
      if (body.support) {
        const { normal, bodyId } = body.support;
        body.velocity = alongFace(velocity, normal);
        this.contacts.push({ kind: "contact_begin", bodyA: bodyId, bodyB: id, tick: 1 });
      }
      this.bodies.push(body);
      this.moving.push(body);
    }
    return { bodyCount: checked.length };
  }

  protected override advance(ticks: number): void {
    this.events = this.tick === 0 ? this.contacts : [];
    this.contacts = [];
    this.tick += ticks;
    for (const body of this.moving) {
      for (let i = 0; i < ticks; i++) advanceBody(body, this.gravity, this.dt);
    }
    const lost = this.moving.find(
      ({ position, velocity }) =>
        !position.every(Number.isFinite) || !velocity.every(Number.isFinite),
    );
    if (lost) {
      throw new EngineError("numerical_failure", `body '${lost.id}' left the finite range`);
    }
  }

  protected override addState<Reply extends object>(reply: Reply): Reply {
    const bodies = this.bodies.map(body =>
      "resting" in body
        ? bodyState(body.id, body.position, body.rotation, body.velocity, body.resting)
        : body,
    );
    return Object.assign(reply, { bodies }, this.events.length > 0 ? { events: this.events } : {});
  }

  protected override save(): object {
    const dyn = this.moving.map(
      ({ id, position, velocity, support, resting }): SavedBody => ({
        id,
        pos: position,
        vel: velocity,
        supported: support !== null,
        resting,
      }),
    );
    return { tick: this.tick, dyn };
  }

  protected override restoreSaved(saved: Record<string, unknown>, tick: number): boolean {
    if (!Array.isArray(saved.dyn) || saved.tick !== tick) return false;
    const dyn: SavedBody[] = saved.dyn;
    const own =
      dyn.length === this.moving.length && this.moving.every((body, i) => body.id === dyn[i]?.id);
    if (!own) return false;
    this.tick = tick;
    for (const [i, body] of this.moving.entries()) {
      const { pos, vel, supported, resting } = dyn[i] as SavedBody;
      body.position = pos;
      body.velocity = vel;
      body.resting = resting;
      body.support = supported ? body.firstSupport : null;
    }
    return true;
  }

  protected override foreignSnapshot(): string {
    return "snapshot comes from a different engine id or version";
  }

  protected override clear(): void {
    this.bodies = [];
    this.moving = [];
    this.contacts = [];
    this.events = [];
  }
}

/** One tick: first the velocity, then the position with the new velocity. */
function advanceBody(body: MovingBody, gravity: Vector3, dt: number): void {
  const { support } = body;
  if (!support) {
    body.velocity = addVectors(body.velocity, scaleVector(gravity, dt));
    body.position = addVectors(body.position, scaleVector(body.velocity, dt));
    body.resting = false;
    return;
  }
  const { normal, staticFriction, kineticFriction } = support;
  const load = -dotVectors(gravity, normal);
  const pull = addVectors(gravity, scaleVector(normal, load));
  const sliding = alongFace(body.velocity, normal);

  // static friction holds a body that stands still
  const held = vectorLength(pull) <= staticFriction * load * slack;
  if (held && vectorLength(sliding) < restThreshold) {
    body.velocity = [0, 0, 0];
    body.resting = true;
    return;
  }

  // kinetic friction takes away speed, at most all of it; a body that would turn back within the
  // tick stands still on the way, where static friction may hold it
  const pulled = addVectors(sliding, scaleVector(pull, dt));
  const speed = vectorLength(pulled);
  const loss = kineticFriction * load * dt;
  const stops = speed <= loss || (held && dotVectors(pulled, sliding) < 0);
  body.velocity = stops ? [0, 0, 0] : scaleVector(pulled, 1 - loss / speed);
  body.position = addVectors(body.position, scaleVector(body.velocity, dt));
  body.resting = false;
  if (!isOver(support, addVectors(body.position, body.toCenter))) body.support = null;
}

function alongFace(velocity: Vector3, normal: Vector3): Vector3 {
  return subtractVectors(velocity, scaleVector(normal, dotVectors(velocity, normal)));
}

function bodyState(
  id: string,
  position: Vector3,
  rotation: Quaternion,
  linearVelocity: Vector3,
  sleeping: boolean,
): BodyState {
  return { id, position, rotation, linearVelocity, angularVelocity: [0, 0, 0], sleeping };
}
