/*
 * Walks the Lab page on localhost through its home page, six lessons and its menus and dialogs,
 * and prints the accessibility violations that axe finds on the way. The walk runs once for each
 * pairing of two languages and two viewports, each time in a new browser context. All four walks
 * share one set of printed findings, so the order of the steps decides under which name a finding
 * appears.
 */
import { chromium } from "@playwright/test"; import AxeBuilder from "@axe-core/playwright";
const b = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--use-angle=swiftshader","--enable-unsafe-swiftshader"] });
const seen=new Set();
/**
 * A finding is keyed by rule id and element selector, without the page's name, so the same fault
 * of the same element is not printed again on a later screen or in the other language. The 300 ms
 * give the page time to settle before the scan.
 */
const check=async(p,name)=>{ await p.waitForTimeout(300); const {violations,incomplete}=await new AxeBuilder({page:p}).analyze(); for(const v of violations) for(const n of v.nodes){const k=v.id+n.target; if(seen.has(k))continue; seen.add(k); console.log(name,v.id,n.target.join(" "),n.html.slice(0,140), (n.any[0]??n.all[0]??n.none[0])?.message?.slice(0,200));} };
for (const lang of ["en","ar-XB"]) for (const [w,h] of [[1280,800],[360,740]]) {
 const c=await b.newContext({viewport:{width:w,height:h}}); const p=await c.newPage(); const n=lang+w;
 await p.goto(`http://localhost:4611/?lang=${lang}`); await p.waitForFunction(()=>window.__vorn); await check(p,n+" home");
 for (const l of ["inclined-plane-lesson","smart-alarm","circuit-basics","robotics-own-robot","thermal-cup","automation-traffic-light"]) {
  await p.goto(`http://localhost:4611/?lang=${lang}&lesson=${l}`); await p.waitForFunction(()=>window.__vorn&&!document.getElementById("bStart").disabled);
  for (const t of ["tabTask","tabControls","tabTeacher"]) { await p.locator("#"+t).click(); await check(p,n+" "+l+" "+t); }
  await p.locator("#bStart").click(); await p.waitForTimeout(800); await check(p,n+l+" results");
 }
 await p.locator("#btnMore").click(); await check(p,n+" menu"); await p.locator("#btnFiles").click(); await p.evaluate(()=>document.querySelectorAll("#filesDialog details").forEach(d=>d.open=true)); await p.locator("#diagOn").click(); await check(p,n+" files"); await p.keyboard.press("Escape");
 await p.locator("#btnLang").click(); await check(p,n+" lang"); await p.keyboard.press("Escape");
 await p.evaluate(()=>window.__vorn.importBytes(new Uint8Array([1]))); await check(p,n+" toast");
 await p.locator("#btnClass").click(); await check(p,n+" class"); await p.locator("#clsAnswers").click(); await check(p,n+" class hidden"); await p.locator("#clsMore").click(); await p.locator("#clsLink").click(); await check(p,n+" link"); await p.keyboard.press("Escape");
 await p.locator("#btnLibrary").click(); await check(p,n+" library over lesson");
 await c.close();
}
await b.close();
