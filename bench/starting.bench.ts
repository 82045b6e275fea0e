import { mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openApp } from "../scripts/appDriver.mjs";
import { medianOf, type Result } from "./timing";

const ROUNDS = 5;
/** Benches run from dist/bench. */
const ROOT = join(import.meta.dirname, "..", "..");
const SHARP = `new Promise((done) => {
  const look = () => {
    const isSharp = [...document.querySelectorAll(".page canvas")].some(({ width }) => width > 600);
    if (isSharp) done([performance.timeOrigin, performance.timeOrigin + performance.now()]);
    else setTimeout(look, 5);
  };
  look();
})`;

/** From the start of the application to the sharp sample plan, against the part in which the browser itself starts. */
export async function run(): Promise<Result> {
  const userData = mkdtempSync(join(tmpdir(), "quorvel-bench-"));
  const ours: number[] = [];
  const reference: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const files = [join(ROOT, "samples", "sample-plan.pdf")];
    const app = await openApp({ entry: join(ROOT, "dist", "desktop", "main.mjs"), files, userData });
    const started = startOf(app.hostId!);
    const [loading, sharp] = (await app.evaluate(SHARP)) as [number, number];
    await app.close();
    if (round === 0) continue; // a new profile takes longer, once
    reference.push(loading - started);
    ours.push(sharp - started);
  }
  await rm(userData, { recursive: true, force: true, maxRetries: 10 }); // the browser writes for a moment longer
  return { name: "Start with the sample plan", ours: medianOf(ours), reference: medianOf(reference) };
}

/** When a process was started, in milliseconds since 1970. The system counts hundredths of a second since it runs. */
function startOf(id: number): number {
  const [uptime] = readFileSync("/proc/uptime", "latin1").split(" ");
  const fields = readFileSync(`/proc/${id}/stat`, "latin1").split(") ").at(-1)!.split(" ");
  return Date.now() - (Number(uptime) * 1000 - Number(fields[19]) * 10);
}
