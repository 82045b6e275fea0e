// Draws the sample plan that the application opens when it is given no file: three A1 sheets of a small library.
// Run it from anywhere: node scripts/data/makeSamplePlan.mjs [plan.pdf]
import { writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { drawSheets } from "./sample-plan/index.mjs";

const target = process.argv[2] ?? fileURLToPath(new URL("../../samples/sample-plan.pdf", import.meta.url));
writeFileSync(target, await drawSheets());
