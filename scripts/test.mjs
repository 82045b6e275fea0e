// `npm test`: sets the machine up and runs every check side by side. Fails when any of them fails.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { chromiumPath } from "./programs.mjs";
import { describeMissing, ROOT, setUp } from "./setup.mjs";

const missing = describeMissing(setUp());
const hasBrowser = chromiumPath() !== "";

const REPORT = join(ROOT, "dist", "tests.json");
const TESTS = ["run", "--reporter=minimal", "--silent=passed-only", "--reporter=json", `--outputFile=${REPORT}`];
const CHECKS = [
  ["format and lint", "biome", "ci", "--error-on-warnings", "."],
  ["types", "tsc", "--noEmit"],
  ["tests", "vitest", ...TESTS, "--project=node", ...(hasBrowser ? ["--project=browser"] : [])],
];

rmSync(REPORT, { force: true });
const failedChecks = (await Promise.all(CHECKS.map(runCheck))).filter((name) => name !== null);
const tests = readReport();
if (!hasBrowser) tests.skipped.push("all tests in Chromium");

for (const name of tests.skipped) print(`Skipped: ${name}`);
for (const line of missing) print(line);
if (failedChecks.length > 0) print(`FAILED: ${failedChecks.join(", ")}`);
// Format, lint and types count as one test each; a run of tests that failed has at least one that did.
const otherFailures = failedChecks.filter((name) => name !== "tests").length;
const missingInCi = process.env.CI ? missing.length : 0;
const failed = otherFailures + missingInCi + Math.max(tests.failed, failedChecks.length - otherFailures);
print(`${tests.passed + CHECKS.length - 1 - otherFailures} passed, ${failed} failed, ${tests.skipped.length} skipped`);
process.exitCode = failed === 0 ? 0 : 1;

/** Tells how a check ended, with what it wrote when it failed; gives its name then. */
function runCheck([name, program, ...args]) {
  return new Promise((resolve) => {
    const started = Date.now();
    const child = spawn(join(ROOT, "node_modules", ".bin", program), args, { cwd: ROOT });
    const output = [];
    child.stdout.on("data", (chunk) => output.push(chunk));
    child.stderr.on("data", (chunk) => output.push(chunk));
    child.on("close", (code) => {
      const seconds = Math.round((Date.now() - started) / 1000);
      print(`== ${name}: ${code === 0 ? "passed" : "FAILED"} in ${seconds} s`);
      if (code !== 0) print(Buffer.concat(output).toString());
      resolve(code === 0 ? null : name);
    });
  });
}

function readReport() {
  if (!existsSync(REPORT)) return { passed: 0, failed: 0, skipped: [] };
  const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(REPORT, "utf8"));
  const tests = testResults.flatMap((file) => file.assertionResults);
  const broken = testResults.filter((file) => file.status === "failed" && file.assertionResults.length === 0);
  const skipped = tests.filter(({ status }) => !["passed", "failed"].includes(status));
  return {
    passed: numPassedTests,
    failed: numFailedTests + broken.length,
    skipped: skipped.map(({ fullName }) => fullName),
  };
}

function print(text) {
  console.log(process.stdout.isTTY ? text : stripVTControlCharacters(text));
}
