import { startPage } from "../page/startPage.ts";
import { LabApp } from "./app.ts";
import { start } from "./start.ts";

startPage("status", () => start(new LabApp()));
