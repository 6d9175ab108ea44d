import {
  inRange,
  outside,
  rangeText,
  requireRange,
  takeId,
  type ValueRange,
} from "../designChecks.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import {
  ambient,
  type ThermalDesign,
  type ThermalLink,
  thermalLimits,
  thermalLists,
} from "./document.ts";
import { refuseThermal } from "./refusals.ts";

const temperatureRange: ValueRange = [-100, 1000, "degC"];
const massRange: ValueRange = [0.0001, 10000, "kg"];
const areaRange: ValueRange = [0.000001, 100, "m^2"];
const thicknessRange: ValueRange = [0.01, 2000, "mm"];
const powerRange: ValueRange = [0, 100000, "W"];
const conductivityRange: ValueRange = [0.001, 5000, "W/(m*K)"];
const densityRange: ValueRange = [1, 25000, "kg/m^3"];
const specificHeatRange: ValueRange = [50, 50000, "J/(kg*K)"];
const filmRange: ValueRange = [0.1, 100000, "W/(m^2*K)"];
const timeRange: ValueRange = [0, thermalLimits.duration, "s"];
const drawingRange: ValueRange = [-100, 100];

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateThermalDesign(design: ThermalDesign): void {
  if (typeof design !== "object" || design?.kind !== "thermal") {
    refuseThermal("the design is not a thermal network", "kind");
  }
  requireDesignLists(design, thermalLists);
  if (design.bodies.length === 0)
    refuseThermal("a thermal network needs at least one body", "bodies", "needsOne");
  if (design.ambient !== undefined) {
    requireRange(
      design.ambient?.temperature,
      temperatureRange,
      "the surroundings need a temperature of",
      "ambient",
    );
  }

  const materialIds = new Set<string>();
  const taken = new Set([ambient]);
  const idRefusal = `ids must be unique names (a-z, 0-9, _), and '${ambient}' is the surroundings`;
  const fixedById = new Map<string, boolean>();
  fromEachThing<ThermalDesign, void>(design, {
    materials(material, place) {
      takeId(materialIds, material, "material ids must be unique names (a-z, 0-9, _)", place);
      const { id, conductivity, density, specificHeat } = material;
      const subject = `material '${id}':`;
      requireRange(
        conductivity,
        conductivityRange,
        `${subject} thermal conductivity`,
        `${place}/conductivity`,
      );
      requireRange(density, densityRange, `${subject} density`, `${place}/density`);
      requireRange(
        specificHeat,
        specificHeatRange,
        `${subject} specific heat`,
        `${place}/specificHeat`,
      );
    },
    bodies(body, place) {
      takeId(taken, body, idRefusal, place);
      const { id, material, mass, initial, fixed, x, y } = body;
      if (fixed !== undefined && typeof fixed !== "boolean") {
        refuseThermal(`body '${id}': 'fixed' is true or false`, `${place}/fixed`);
      }
      if (!materialIds.has(material)) {
        refuseThermal(
          `body '${id}': material '${material}' does not exist`,
          `${place}/material`,
          "missing",
        );
      }
      requireRange(
        initial,
        temperatureRange,
        `body '${id}': start temperature`,
        `${place}/initial`,
      );
      if (!fixed || mass !== undefined) {
        requireRange(mass, massRange, `body '${id}': mass`, `${place}/mass`);
      }
      if (!inRange(x, drawingRange) || !inRange(y, drawingRange)) {
        refuseThermal(
          `body '${id}' needs a place on the drawing (x, y within 100)`,
          place,
          "outside",
        );
      }
      fixedById.set(id, fixed === true);
    },
    links(link, place) {
      takeId(taken, link, idRefusal, place);
      const { id, a, b } = link;
      const exists = (end: string) =>
        fixedById.has(end) || (end === ambient && design.ambient !== undefined);
      if (!exists(a) || !exists(b)) {
        refuseThermal(
          `link '${id}' must join two existing bodies (or a body and the surroundings)`,
          place,
          "missing",
        );
      }
      if (a === b) refuseThermal(`link '${id}' joins '${a}' to itself`, place, "selfLink");
      checkPath(link, place, materialIds);
    },
    heaters(heater, place) {
      takeId(taken, heater, idRefusal, place);
      const { id, body, power, from, until } = heater;
      if (!fixedById.has(body)) {
        refuseThermal(`heater '${id}': body '${body}' does not exist`, `${place}/body`, "missing");
      }
      if (fixedById.get(body)) {
        refuseThermal(
          `heater '${id}' is on a body of fixed temperature, where it changes nothing`,
          `${place}/body`,
          "onFixedBody",
        );
      }
      requireRange(power, powerRange, `heater '${id}': power`, `${place}/power`);
      for (const [name, time] of Object.entries({ from, until })) {
        if (time !== undefined) {
          requireRange(time, timeRange, `heater '${id}': '${name}'`, `${place}/${name}`);
        }
      }
      if (!((from ?? 0) < (until ?? Number.POSITIVE_INFINITY))) {
        refuseThermal(
          `heater '${id}' is switched off before it is switched on`,
          place,
          "timeOrder",
        );
      }
    },
    sensors(sensor, place) {
      takeId(taken, sensor, idRefusal, place);
      const { id, body, threshold } = sensor;
      if (!fixedById.has(body)) {
        refuseThermal(`sensor '${id}': body '${body}' does not exist`, `${place}/body`, "missing");
      }
      if (threshold !== undefined) {
        requireRange(
          threshold,
          temperatureRange,
          `sensor '${id}': threshold`,
          `${place}/threshold`,
        );
      }
    },
  });
}

/** Checks a link's layers and surface. Without either, its resistance would be 0. */
function checkPath(link: ThermalLink, place: string, materials: ReadonlySet<string>): void {
  const { id, area, layers = [], film } = link;
  requireRange(area, areaRange, `link '${id}': area`, `${place}/area`);
  if (!Array.isArray(layers) || layers.length > thermalLimits.layers) {
    refuseThermal(
      `link '${id}': at most ${thermalLimits.layers} layers`,
      `${place}/layers`,
      { reason: "tooMany", most: thermalLimits.layers },
      Array.isArray(layers) ? "limit_exceeded" : "invalid_design",
    );
  }
  layers.forEach((layer, k) => {
    const layerPlace = `${place}/layers/${k}`;
    if (!materials.has(layer?.material)) {
      refuseThermal(
        `link '${id}': material '${layer?.material}' does not exist`,
        `${layerPlace}/material`,
        "missing",
      );
    }
    if (!inRange(layer.thickness, thicknessRange)) {
      refuseThermal(
        `link '${id}': a layer is ${rangeText(thicknessRange)} thick`,
        `${layerPlace}/thickness`,
        outside(thicknessRange),
      );
    }
  });
  if (film !== undefined) {
    requireRange(film, filmRange, `link '${id}': surface coefficient`, `${place}/film`);
  }
  if (layers.length === 0 && film === undefined) {
    refuseThermal(
      `link '${id}' needs at least one layer or a surface (film) - a path with no resistance does not exist`,
      place,
      "noLayer",
    );
  }
}
