import { byId } from "../page/dom.ts";
import { showStartFailure } from "../page/startFailure.ts";
import { installWebPlatform, prepareNativeShell, registerOffline } from "../platform/index.ts";
import { TranslationWorkbench } from "./app.ts";

async function begin(): Promise<void> {
  installWebPlatform();
  if (window.parent === window) registerOffline({ ready() {}, update() {} });
  await new TranslationWorkbench().start();
  prepareNativeShell();
}

begin().catch((error: unknown) => showStartFailure(byId("wSetupMsg"), error));
