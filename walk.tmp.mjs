import { chromium } from "@playwright/test";
// usage: node walk.tmp.mjs name:url:WxH:step;step ...
const b = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--use-angle=swiftshader","--enable-unsafe-swiftshader"] });
const one = async a => {
  const [name,url,size,steps=""] = a.split("|"); const [w,h]=size.split("x").map(Number);
  const p = await b.newPage({ viewport: { width:w, height:h }, hasTouch: w<800, serviceWorkers:"block" });
  p.on("console", m => { if (["error","warning"].includes(m.type()) && !/GPU stall|GL Driver/.test(m.text())) console.log(name, m.type(), m.text().slice(0,300)); });
  p.on("pageerror", e => console.log(name, "PAGEERROR", e.stack?.slice(0,500)));
  try {
  await p.goto("http://localhost:4611/" + url);
  await p.waitForFunction(() => window.__vorn, null, { timeout: 20000 });
  if (url.includes("lesson=")) await p.waitForFunction(() => !document.getElementById("bStart").disabled, null, { timeout: 20000 });
  await p.waitForTimeout(1000);
  for (const s of steps.split(";").filter(Boolean)) { if (/^\d+$/.test(s)) await p.waitForTimeout(+s); else if (s.startsWith("@")) { await p.screenshot({path:`/tmp/walk/shots/${name}${s.slice(1)}.png`}); } else if (/^[#.]/.test(s)) await p.click(s,{timeout:4000}); else if (s.startsWith("key:")) await p.keyboard.press(s.slice(4)); else {const r=await p.evaluate(s); if(r!==undefined)console.log(name, JSON.stringify(r));} }
  await p.screenshot({ path: `/tmp/walk/shots/${name}.png` });
  } catch(e){ console.log(name, "FAILED", e.message.slice(0,300)); await p.screenshot({ path: `/tmp/walk/shots/${name}.png` }); }
  await p.close();
};
const list = process.argv.slice(2); 
await Promise.all([0,1,2,3].map(async()=>{ while(list.length) await one(list.shift()); }));
await b.close();
