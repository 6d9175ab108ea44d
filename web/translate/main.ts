import { startPage } from "../page/startPage.ts";
import { installWebPlatform, registerOffline } from "../platform/index.ts";
import { TranslationWorkbench } from "./app.ts";

startPage("wSetupMsg", async () => {
  installWebPlatform();
  if (window.parent === window) registerOffline({ ready() {}, update() {} });
  await new TranslationWorkbench().start();
});
