import "../designs/kinds.ts";
import { schemaByName } from "../packs/schemas.ts";
import { installCoreServices } from "../packs/services.ts";

// The headless entry: importing it is all that a command or a test needs to run the core.
installCoreServices(schemaByName);
