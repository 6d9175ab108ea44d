import { designKinds } from "../../designs/kinds.ts";
import type { PcbDesign } from "../../engines/pcb-design/document.ts";
import type { RobotDesign } from "../../engines/robotics/document.ts";
import type { StructureDesign } from "../../engines/structures/document.ts";
import { EngineError } from "../../protocol/engine.ts";
import { messageOf } from "../../protocol/error.ts";
import { resolveDesignParams } from "../../run/resolve.ts";
import { collectParamRefs, valuesOfCase } from "./bindings.ts";
import { idsOf, type PackReview } from "./review.ts";

export function checkDesignDocument(review: PackReview): void {
  const { design, experiment, manifest } = review.pack;
  if (!design) return;
  const { kind } = design;
  const rules = designKinds.get(kind);
  if (!rules) {
    review.report("DESIGN_KIND", `unknown design kind '${kind}'`, "design#/kind");
    return;
  }
  const { engine } = experiment.determinism;
  if (engine !== rules.engine) {
    const message = `a ${kind} design is read by ${rules.engine}, not ${engine}`;
    review.report("DESIGN_ENGINE", message, "experiment#/determinism/engine");
  }
  const features = manifest.compat.requiredEngines
    .filter(({ id }) => id === rules.engine)
    .flatMap(requirement => requirement.features ?? []);
  if (kind === "robot" && !features.includes("checkpoints")) {
    const { field } = design as RobotDesign;
    if ((field.checkpoints ?? []).length > 0) {
      const message = "a field with checkpoints needs the engine feature 'checkpoints'";
      review.report("DESIGN_FEATURE", message, "manifest.json#/compat/requiredEngines");
    }
  }

  const bound = collectParamRefs(design, "design#");
  for (const { pointer, binding } of bound) {
    const path = pointer.slice("design#".length);
    // an element of a list has the unit of the list
    const field = path.split("/").findLast(key => !/^\d+$/.test(key)) ?? "";
    const needed = rules.fieldUnit(field, design, path);
    if (needed !== null) review.unit(binding, needed, pointer, `'${field}' of a ${kind}`);
  }
  if (kind === "pcb") checkPcbReferences(review, design as PcbDesign);
  if (kind === "structure") checkStructureReferences(review, design as StructureDesign);

  // without a value for each parameter there is no design to judge
  if (bound.some(({ binding }) => !review.parameters.has(binding.$param))) return;
  const checkSolvable = (situation: string, set?: Record<string, number>) => {
    const resolved = resolveDesignParams(design, valuesOfCase(review.parameters, set));
    try {
      rules.solvable(resolved);
    } catch (error) {
      const path = error instanceof EngineError ? error.path : "";
      const message = `with the ${situation}: ${messageOf(error)}`;
      review.report("DESIGN_INVALID", message, `design#${path.replace(/^design/, "")}`);
    }
  };
  checkSolvable("defaults");
  for (const { id, parameters } of experiment.expected) checkSolvable(`case '${id}'`, parameters);
}

function checkPcbReferences(review: PackReview, design: PcbDesign): void {
  const footprints = new Map(design.footprints.map(footprint => [footprint.id, footprint]));
  design.components.forEach(({ footprint }, i) => {
    if (footprints.has(footprint)) return;
    const where = `design#/components/${i}/footprint`;
    review.report("REF_UNKNOWN", `footprint '${footprint}' does not exist`, where);
  });

  const netOf = new Map<string, string>();
  design.nets.forEach((net, n) => {
    net.pads.forEach((ref, k) => {
      const where = `design#/nets/${n}/pads/${k}`;
      const [componentId, padId] = ref.split(".");
      const component = design.components.find(({ id }) => id === componentId);
      const pads = component && footprints.get(component.footprint)?.pads;
      if (!pads?.some(({ id }) => id === padId)) {
        review.report("REF_UNKNOWN", `pad '${ref}' does not exist`, where);
      }
      const other = netOf.get(ref);
      if (other === undefined) netOf.set(ref, net.id);
      else {
        const message = `pad '${ref}' is in net '${other}' and in net '${net.id}'`;
        review.report("PCB_PAD_TWO_NETS", message, where);
      }
    });
  });

  const nets = idsOf(design.nets);
  design.traces.forEach(({ net }, i) => {
    if (net === undefined || nets.has(net)) return;
    review.report("REF_UNKNOWN", `net '${net}' does not exist`, `design#/traces/${i}/net`);
  });
}

function checkStructureReferences(review: PackReview, design: StructureDesign): void {
  const nodes = idsOf(design.nodes);
  const materials = idsOf(design.materials);
  const checkNode = (id: string, where: string) => {
    if (!nodes.has(id)) review.report("REF_UNKNOWN", `node '${id}' does not exist`, where);
  };
  design.members.forEach(({ a, b, material }, i) => {
    const where = `design#/members/${i}`;
    checkNode(a, `${where}/a`);
    checkNode(b, `${where}/b`);
    if (!materials.has(material)) {
      const message = `material '${material}' does not exist`;
      review.report("REF_UNKNOWN", message, `${where}/material`);
    }
  });
  for (const list of ["supports", "loads"] as const) {
    design[list].forEach(({ node }, i) => {
      checkNode(node, `design#/${list}/${i}/node`);
    });
  }
}
