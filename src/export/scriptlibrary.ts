/** The library for scripts in Node, whose long jobs use all cores. */
import { startScriptWorkers } from "../modules/background/scriptworkers.js";
import { setTaskRunner } from "../modules/framework/tasks.js";

export * from "./qivweb_exportobject.js";

setTaskRunner(startScriptWorkers);
