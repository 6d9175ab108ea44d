import { radiansPerDegree, roundTo } from "../../protocol/math.ts";
import type { BodyState } from "../../protocol/messages.ts";
import {
  type InputValues,
  ProgramMachine,
  type ProgramMoment,
  type ProgramReport,
} from "../automation/machine.ts";
import { Readings, roundReading, secondsOf } from "../readings.ts";
import { robotBodyState } from "./bodyState.ts";
import { type MotorSide, motorSides, type RobotDesign, robotLimits } from "./document.ts";
import { obstacleClearance, robotBlocked, robotRadius } from "./field.ts";
import { sensorReading } from "./sensors.ts";

/** The state of a robot at the end of a tick. The tick −1 stands for "never". */
export interface RobotMoment {
  tick: number;
  x: number;
  y: number;
  /** Radians, whole turns included. */
  heading: number;
  /** The wheels' speeds in rad/s. */
  wheels: Record<MotorSide, number>;
  /** The program's commands to the motors in percent. */
  commands: Record<MotorSide, number>;
  /** m/s, negative when driving backwards. */
  speed: number;
  /** rad/s */
  turnRate: number;
  /** By sensor: the reading, and how many ticks a line was seen. */
  readings: number[];
  lineTicks: number[];
  crashTick: number;
  goalTick: number;
  /** By checkpoint. */
  checkpointTicks: number[];
  distance: number;
  maxSpeed: number;
  /** The smallest so far; infinite without obstacles. */
  clearance: number;
  trail: [number, number][];
  program: ProgramMoment;
}

/** The engine's report for the drawings and panels of a robot. Headings are in degrees. */
export interface RobotReport {
  kind: "robot";
  pose: { x: number; y: number; heading: number };
  speed: number;
  turnRate: number;
  crashed: boolean;
  sensors: Record<string, number>;
  motors: Record<MotorSide, number>;
  trail: [number, number][];
  program: ProgramReport;
  checkpoints: Record<string, boolean>;
}

/** Ticks between two points of the trail. */
const trailPeriod = 5;

/** Moves a valid robot over its field, steered by its program. */
export class RobotSimulation {
  /** Each tick replaces it and never changes it later. */
  private moment: RobotMoment;
  /** Reads the reported values from any moment of the run. */
  readonly readings: Readings<RobotMoment>;
  private readonly machine: ProgramMachine;
  /** The index of each sensor that feeds an input of the program. */
  private readonly feeding: number[];
  /** The output that drives each motor, and the command in percent for an output of 1. */
  private readonly drives: { motor: MotorSide; output: string; percent: number }[];
  private readonly radius: number;
  /** The wheel speed at full command, in rad/s. */
  private readonly topWheelSpeed: number;
  /** The share of the difference to its commanded speed by which a wheel changes in a tick. */
  private readonly response: number;

  constructor(
    private readonly design: RobotDesign,
    private readonly dt: number,
  ) {
    const { chassis, motors, battery, start, sensors } = design.robot;
    const { timeConstant, maxRpm } = motors;
    const { program, links } = design;
    const feeds = links.sensors ?? [];
    this.feeding = feeds.map(({ sensor }) => sensors.findIndex(({ id }) => id === sensor));
    this.drives = (links.motors ?? []).map(({ motor, output }) => {
      const isBool = program.outputs.some(({ id, type }) => id === output && type === "bool");
      return { motor, output, percent: isBool ? 100 : 1 };
    });
    this.radius = robotRadius(chassis);
    this.topWheelSpeed = (((maxRpm * 2 * Math.PI) / 60) * battery.voltage) / battery.ratedVoltage;
    this.response = timeConstant > 0 ? Math.min(1, dt / timeConstant) : 1;

    const pose = { x: start.x, y: start.y, heading: start.heading * radiansPerDegree };
    const readings = this.read(pose);
    const fed = feeds.map(({ input }) => input);
    this.machine = new ProgramMachine(program, dt, fed, this.sensed(readings));
    this.readings = this.ownReadings();
    this.moment = {
      tick: 0,
      ...pose,
      wheels: { left: 0, right: 0 },
      commands: this.command(),
      speed: 0,
      turnRate: 0,
      readings,
      lineTicks: sensors.map(() => 0),
      crashTick: -1,
      goalTick: -1,
      checkpointTicks: (design.field.checkpoints ?? []).map(() => -1),
      distance: 0,
      maxSpeed: 0,
      clearance: Number.POSITIVE_INFINITY,
      trail: [trailPoint(pose)],
      program: this.machine.now,
    };
    this.lookAround(this.moment);
  }

  get now(): RobotMoment {
    return this.moment;
  }

  /** Continues from a moment of an earlier run of the same design. */
  resume(moment: RobotMoment): void {
    this.moment = moment;
    this.machine.now = moment.program;
  }

  /** Advances one tick. `live` holds the program inputs set by the learner. */
  step(live: InputValues = {}): void {
    const before = this.moment;
    const now: RobotMoment = {
      ...before,
      tick: before.tick + 1,
      lineTicks: before.lineTicks.map((ticks, i) =>
        this.design.robot.sensors[i]!.type === "line" ? ticks + before.readings[i]! : ticks,
      ),
      checkpointTicks: before.checkpointTicks.slice(),
    };
    this.moment = now;
    if (now.crashTick < 0) this.drive(now);

    now.readings = this.read(now);
    this.machine.step(live, this.sensed(now.readings));
    now.program = this.machine.now;
    now.commands = this.command();

    now.maxSpeed = Math.max(now.maxSpeed, Math.abs(now.speed));
    this.lookAround(now);
    if (now.tick % trailPeriod === 0) {
      now.trail = [...now.trail.slice(1 - robotLimits.trail), trailPoint(now)];
    }
  }

  private drive(now: RobotMoment): void {
    const { dt, design, radius } = this;
    const { wheels } = design.robot;
    const left = this.wheelSpeed(now, "left");
    const right = this.wheelSpeed(now, "right");
    const speed = ((left + right) * wheels.radius) / 2;
    const turnRate = ((right - left) * wheels.radius) / wheels.track;

    // moving along the heading at half the tick keeps circles round
    const heading = now.heading + (turnRate * dt) / 2;
    const dx = speed * Math.cos(heading) * dt;
    const dy = speed * Math.sin(heading) * dt;
    // a fast robot would otherwise jump over a wall
    const places = Math.max(1, Math.ceil(Math.abs(speed * dt) / radius));
    const blocked = Array.from({ length: places }, (_, i) => (i + 1) / places).some(share =>
      robotBlocked(now.x + share * dx, now.y + share * dy, radius, design.field),
    );
    if (blocked) {
      now.crashTick = now.tick;
      now.wheels = { left: 0, right: 0 };
      now.speed = 0;
      now.turnRate = 0;
      return;
    }
    now.wheels = { left, right };
    now.speed = speed;
    now.turnRate = turnRate;
    now.distance += Math.sqrt(dx * dx + dy * dy);
    now.x += dx;
    now.y += dy;
    now.heading += turnRate * dt;
  }

  private wheelSpeed({ wheels, commands }: RobotMoment, side: MotorSide): number {
    const wanted = (commands[side] / 100) * this.topWheelSpeed;
    return wheels[side] + (wanted - wheels[side]) * this.response;
  }

  private read(pose: { x: number; y: number; heading: number }): number[] {
    const { robot, field } = this.design;
    return robot.sensors.map(sensor => sensorReading(sensor, pose, field));
  }

  /** The readings that feed an input. */
  private sensed(readings: readonly number[]): number[] {
    return this.feeding.map(place => readings[place]!);
  }

  private command(): Record<MotorSide, number> {
    const commands = { left: 0, right: 0 };
    for (const { motor, output, percent } of this.drives) {
      commands[motor] = this.machine.value({ output }) * percent;
    }
    return commands;
  }

  /**
   * Records the clearance to the obstacles, and when the goal and the checkpoints are first
   * reached.
   */
  private lookAround(now: RobotMoment): void {
    const { obstacles = [], goal, checkpoints = [] } = this.design.field;
    const { x, y, tick } = now;
    for (const box of obstacles) {
      now.clearance = Math.min(now.clearance, obstacleClearance(x, y, this.radius, box));
    }
    const isIn = (circle: { x: number; y: number; r: number }) =>
      (x - circle.x) ** 2 + (y - circle.y) ** 2 <= circle.r ** 2;
    if (goal && now.goalTick < 0 && isIn(goal)) now.goalTick = tick;
    checkpoints.forEach((checkpoint, i) => {
      if (now.checkpointTicks[i]! < 0 && isIn(checkpoint)) now.checkpointTicks[i] = tick;
    });
  }

  /** The values that a robot reports: its program's, then its own. */
  private ownReadings(): Readings<RobotMoment> {
    const { robot, field } = this.design;
    const { checkpoints = [] } = field;
    const seconds = (tick: number | undefined) => secondsOf(tick!, this.dt);
    const readings = new Readings<RobotMoment>()
      .include(this.machine.readings, now => now.program)
      .add("x", now => roundReading(now.x))
      .add("y", now => roundReading(now.y))
      .add("heading", now => degrees(now.heading))
      .add("distance", now => roundReading(now.distance))
      .add("speed", now => roundReading(now.speed))
      .add("turn_rate", now => roundReading(now.turnRate / radiansPerDegree))
      .add("max_speed", now => roundReading(now.maxSpeed))
      .add("crashed", now => (now.crashTick < 0 ? 0 : 1))
      .add("crash_time", now => seconds(now.crashTick))
      .add("goal_time", now => seconds(now.goalTick))
      .add("min_clearance", now =>
        Number.isFinite(now.clearance) ? roundReading(now.clearance) : 99,
      );
    for (const side of motorSides) readings.add(`motor:${side}`, now => now.commands[side]);
    robot.sensors.forEach(({ id, type }, i) => {
      readings.add(`sensor:${id}`, now => now.readings[i]!);
      if (type === "line") readings.add(`sensor_on_time:${id}`, now => seconds(now.lineTicks[i]));
    });
    if (checkpoints.length === 0) return readings;
    checkpoints.forEach(({ id }, i) => {
      readings.add(`checkpoint_time:${id}`, now => seconds(now.checkpointTicks[i]));
    });
    return readings
      .add("checkpoints_reached", now => now.checkpointTicks.filter(tick => tick >= 0).length)
      .add("checkpoints_in_order", ({ checkpointTicks: ticks }) =>
        ticks.every((tick, i) => tick >= (ticks[i - 1] ?? 0)) ? 1 : 0,
      );
  }

  report(now = this.moment): RobotReport {
    const { robot, field } = this.design;
    return {
      kind: "robot",
      pose: { x: roundReading(now.x), y: roundReading(now.y), heading: degrees(now.heading) },
      speed: roundReading(now.speed),
      turnRate: roundReading(now.turnRate / radiansPerDegree),
      crashed: now.crashTick >= 0,
      sensors: Object.fromEntries(robot.sensors.map(({ id }, i) => [id, now.readings[i]!])),
      motors: now.commands,
      trail: now.trail,
      program: this.machine.report(now.program),
      checkpoints: Object.fromEntries(
        (field.checkpoints ?? []).map(({ id }, i) => [id, now.checkpointTicks[i]! >= 0]),
      ),
    };
  }

  body({ x, y, heading, speed, turnRate } = this.moment): BodyState {
    return robotBodyState(x, y, heading, speed, turnRate);
  }
}

/** Converts to degrees within (−180, 180], also after rounding. */
function degrees(radians: number): number {
  const angle = radians / radiansPerDegree;
  const folded = roundReading(angle - 360 * Math.floor((angle + 180) / 360));
  return folded === -180 ? 180 : folded;
}

function trailPoint({ x, y }: { x: number; y: number }): [number, number] {
  return [roundTo(x, 4), roundTo(y, 4)];
}
