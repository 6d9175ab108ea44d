// The engines, the check of lesson packs and the pictures of designs: the largest part of the page's
// code. The library needs none of it, so the page fetches this module by itself.

import { schemaByName } from "../../core/src/packs/schemas.ts";
import { installCoreServices } from "../../core/src/packs/services.ts";

installCoreServices(schemaByName);

export { createEngineRegistry } from "../../core/src/engines/index.ts";
export { readZipArchive } from "../../core/src/packs/archive.ts";
export { checkPack } from "../../core/src/packs/check.ts";
export { loadPack } from "../../core/src/packs/loadPack.ts";
export { designKindScenes } from "../tools/design/kinds.ts";
