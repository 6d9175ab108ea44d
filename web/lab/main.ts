import { byId } from "../page/dom.ts";
import { showStartFailure } from "../page/startFailure.ts";
import { prepareNativeShell } from "../platform/index.ts";
import { LabApp } from "./app.ts";
import { start } from "./start.ts";

start(new LabApp())
  .then(() => prepareNativeShell())
  .catch((error: unknown) => showStartFailure(byId("status"), error));
