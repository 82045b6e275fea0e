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
const TESTS = [
  ...["vitest", "run", "--reporter=minimal", "--silent=passed-only", "--reporter=json", `--outputFile=${REPORT}`],
  ...["--project=node", ...(hasBrowser ? ["--project=browser"] : [])],
];
const CHECKS = [
  ["format and lint", "biome", "ci", "--error-on-warnings", "."],
  ["types", "tsc", "--noEmit"],
  ["tests", ...TESTS],
];
/** In more files than these it isn't chance. */
const MOST_BY_CHANCE = 3;

rmSync(REPORT, { force: true });
let failedChecks = (await Promise.all(CHECKS.map(runCheck))).filter((name) => name !== null);
let tests = readReport();
if (failedChecks.includes("tests") && tests.failedFiles.length > 0 && tests.failedFiles.length <= MOST_BY_CHANCE)
  await runAgain();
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

/** Hundreds of windows at once leave some without time or memory. What fails alone, too, is broken; the rest is named. */
async function runAgain() {
  const before = tests;
  rmSync(REPORT, { force: true });
  const hasFailed = await runCheck(["failed tests, alone", ...TESTS, "--maxWorkers=1", ...before.failedFiles]);
  const alone = readReport();
  if (hasFailed || alone.passed === 0) return;
  for (const name of before.failedTests) print(`Passed only alone: ${name}`);
  failedChecks = failedChecks.filter((name) => name !== "tests");
  tests = { ...before, passed: before.passed + before.failed, failed: 0 };
}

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
  if (!existsSync(REPORT)) return { passed: 0, failed: 0, skipped: [], failedTests: [], failedFiles: [] };
  const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(REPORT, "utf8"));
  const tests = testResults.flatMap((file) => file.assertionResults);
  const failedFiles = testResults.filter(({ status }) => status === "failed");
  const broken = failedFiles.filter((file) => file.assertionResults.length === 0);
  const skipped = tests.filter(({ status }) => !["passed", "failed"].includes(status));
  return {
    passed: numPassedTests,
    failed: numFailedTests + broken.length,
    skipped: skipped.map(({ fullName }) => fullName),
    failedTests: [
      ...tests.filter(({ status }) => status === "failed").map(({ fullName }) => fullName),
      ...broken.map(({ name }) => name),
    ],
    failedFiles: failedFiles.map(({ name }) => name),
  };
}

function print(text) {
  console.log(process.stdout.isTTY ? text : stripVTControlCharacters(text));
}
