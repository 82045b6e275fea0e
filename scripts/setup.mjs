// Installs what the project needs and this machine lacks. Both `npm start` and `npm test` begin here, so it must run
// before any package is installed and must cost next to nothing when everything is in place.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { BROWSERS, findProgram } from "./programs.mjs";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** Programs beside Node: what finds them, the Debian packages that bring them, and what needs them. */
const PROGRAMS = [
  {
    names: BROWSERS,
    package: "chromium fonts-liberation", // the fonts stand in for Arial, Times and Courier
    use: "the application window and browser tests",
    forStart: true,
  },
  { names: ["zenity"], package: "zenity", use: "native dialogs", forStart: true },
  { names: ["Xvfb"], package: "xvfb", use: "window tests without a display" },
  { names: ["xdotool"], package: "xdotool", use: "window tests" },
  { names: ["xrandr"], package: "x11-xserver-utils", use: "window tests" },
  { names: ["qpdf"], package: "qpdf", use: "tests of written PDF files" },
  { names: ["pdftotext"], package: "poppler-utils", use: "tests of written PDF files" },
  { names: ["mutool"], package: "mupdf-tools", use: "tests of written PDF files" },
  { names: ["gs"], package: "ghostscript", use: "tests of written PDF files" },
  { names: ["openssl"], package: "openssl", use: "tests of encryption" },
  { names: ["fonttools"], package: "fonttools", use: "tests of written fonts" },
];

/** What was installed, or could not be: nothing is tried twice for nothing. */
const PACKAGES_STAMP = join(ROOT, "node_modules", ".quorvel-lock");
const PROGRAMS_STAMP = join(ROOT, "node_modules", ".quorvel-programs");
const TRY_AGAIN_MS = 60 * 60 * 1000;

/** Makes the machine ready; gives the programs that are still missing afterwards. */
export function setUp() {
  installPackages();
  const missing = missingPrograms();
  if (missing.length === 0 || !canInstallPrograms() || haveJustFailed(missing)) return missing;
  installPrograms(missing.flatMap((program) => program.package.split(" ")));
  const stillMissing = missingPrograms();
  if (stillMissing.length > 0) writeFileSync(PROGRAMS_STAMP, namesOf(stillMissing));
  return stillMissing;
}

function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(ROOT, "package-lock.json")))
    .digest("hex");
  if (existsSync(PACKAGES_STAMP) && readFileSync(PACKAGES_STAMP, "utf8") === wanted) return;
  console.error("Installing npm packages …");
  const args = ["ci", "--no-audit", "--no-fund", "--loglevel=error"];
  if (spawnSync("npm", args, { cwd: ROOT, stdio: ["ignore", 2, 2] }).status !== 0) {
    console.error("The npm packages could not be installed.");
    process.exit(1);
  }
  writeFileSync(PACKAGES_STAMP, wanted);
}

function missingPrograms() {
  return PROGRAMS.filter(({ names }) => !findProgram(...names));
}

function canInstallPrograms() {
  return process.platform === "linux" && process.getuid?.() === 0 && findProgram("apt-get") !== null;
}

function haveJustFailed(missing) {
  const tried = statSync(PROGRAMS_STAMP, { throwIfNoEntry: false });
  if (!tried || Date.now() - tried.mtimeMs > TRY_AGAIN_MS) return false;
  return readFileSync(PROGRAMS_STAMP, "utf8") === namesOf(missing);
}

function namesOf(programs) {
  return programs.map((program) => program.package).join(" ");
}

function installPrograms(packages) {
  console.error(`Installing ${packages.join(", ")} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const aptGet = (...args) =>
    spawnSync("apt-get", ["-o", "DPkg::Lock::Timeout=300", ...args], { env, stdio: ["ignore", "ignore", 2] }).status ===
    0;
  const install = (...names) => aptGet("install", "-y", "-qq", "--no-install-recommends", ...names);
  aptGet("update", "-qq");
  if (install(...packages)) return;
  for (const name of packages) install(name); // one that can't be had keeps the others away
}

/** One line for each missing program: what lacks it, and how to get it. */
export function describeMissing(missing) {
  return missing.map(
    (program) => `Missing: ${program.names[0]} (for ${program.use}). On Debian: apt-get install ${program.package}`,
  );
}
