// `npm test`: sets the machine up and runs every check side by side. Fails when any of them fails.
import { spawn } from "node:child_process";
import { describeMissing, ROOT, setUp } from "./setup.mjs";

const missing = setUp();
for (const line of describeMissing(missing)) console.error(line);
if (missing.length > 0 && process.env.CI) process.exit(1);

const CHECKS = [
  ["format and lint", "biome", ["ci", "--error-on-warnings", "."]],
  ["types", "tsc", ["--noEmit"]],
  ["tests", "vitest", ["run"]],
];

function runCheck([name, program, args]) {
  return new Promise((resolve) => {
    const started = Date.now();
    const child = spawn("npx", ["--no-install", program, ...args], { cwd: ROOT, stdio: ["ignore", "pipe", "pipe"] });
    const output = [];
    child.stdout.on("data", (chunk) => output.push(chunk));
    child.stderr.on("data", (chunk) => output.push(chunk));
    child.on("close", (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(0);
      process.stdout.write(`\n== ${name}: ${code === 0 ? "passed" : "FAILED"} in ${seconds} s\n`);
      process.stdout.write(Buffer.concat(output));
      resolve(code === 0);
    });
  });
}

const results = await Promise.all(CHECKS.map(runCheck));
const failed = results.filter((passed) => !passed).length;
process.stdout.write(`\n${results.length - failed} passed, ${failed} failed\n`);
process.exit(failed === 0 ? 0 : 1);
