import { chromium } from "@playwright/test";
const b = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--use-angle=swiftshader","--enable-unsafe-swiftshader"] });
const p = await b.newPage({viewport:{width:1280,height:720}}); let t=performance.now(); const lap=n=>{const x=performance.now();console.log(n,Math.round(x-t));t=x};
await p.goto("http://localhost:4611/?lang=en&direction=circuits"); lap("goto");
await p.locator(".lib-lesson").first().click(); lap("click"); await p.waitForFunction(()=>!document.getElementById("bStart").disabled); lap("open");
await p.locator("#tabControls").click(); lap("tab"); await p.locator("#bStart").click(); lap("start"); await p.waitForFunction(()=>window.__vorn.snapshot().state=="stopped"); lap("stopped");
await p.evaluate(()=>window.__vorn.colours()); lap("colours"); await p.locator("#btnMore").click(); lap("more"); await p.locator("#btnFiles").click(); lap("files"); await p.locator("#filesClose").click(); lap("close"); await p.locator("#btnSave").click(); lap("save"); await p.goto("http://localhost:4611/?lang=en"); lap("goto2"); await p.getByRole("button",{name:/^Continue/}).click(); lap("cont"); await b.close(); lap("bye")
