import { chromium } from "@playwright/test"; import {writeFileSync} from "node:fs";
const [,,out,h,...n]=process.argv;
const b = await chromium.launch({ executablePath: "/usr/bin/chromium"}); const p=await b.newPage({viewport:{width:200,height:200}});
writeFileSync("/tmp/walk/s.html",`<body style="margin:0;background:#555;display:flex;align-items:flex-start;gap:8px">`+n.map(x=>`<img style="flex:none" src="shots/${x}.png" ${+h?`height=${h}`:""}>`).join("")); await p.goto("file:///tmp/walk/s.html"); await p.waitForLoadState();
await p.setViewportSize(await p.evaluate(()=>({width:Math.max(...[...document.images].map(i=>i.offsetLeft+i.offsetWidth)),height:Math.max(...[...document.images].map(i=>i.offsetHeight))})));
await p.screenshot({path:`/tmp/walk/${out}.png`}); await b.close();
