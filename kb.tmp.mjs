import { chromium } from "@playwright/test";
const b = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--use-angle=swiftshader","--enable-unsafe-swiftshader"] });
const p = await b.newPage({viewport:{width:+process.argv[3]||1280,height:800}});
await p.goto("http://localhost:4611/"+process.argv[2]); await p.waitForFunction(()=>window.__vorn); await p.waitForTimeout(2500);
for(let i=0;i<+process.argv[4];i++){ await p.keyboard.press("Tab"); console.log(await p.evaluate(()=>{const e=document.activeElement; const r=e.getBoundingClientRect(); const s=getComputedStyle(e); return `${e.tagName}#${e.id}.${e.className} "${(e.ariaLabel??e.textContent??"").trim().slice(0,30)}" ${Math.round(r.x)},${Math.round(r.y)} ${Math.round(r.width)}x${Math.round(r.height)} ${s.outlineStyle}${s.outlineWidth}`}));}
await b.close();
