// Installs what the project needs and this machine lacks. Both `npm start` and `npm test` begin here, so it must run
// before any package is installed and must cost next to nothing when everything is in place.
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { findProgram } from "./programs.mjs";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** Programs beside Node: what finds them, the Debian package that brings them, and what needs them. */
const PROGRAMS = [
  {
    names: ["chromium", "chromium-browser", "google-chrome", "chrome"],
    package: "chromium",
    use: "the application window and browser tests",
  },
  { names: ["Xvfb"], package: "xvfb", use: "window tests without a display" },
  { names: ["xdotool"], package: "xdotool", use: "window tests" },
  { names: ["xrandr"], package: "x11-xserver-utils", use: "window tests" },
  { names: ["zenity"], package: "zenity", use: "native dialogs" },
  { names: ["qpdf"], package: "qpdf", use: "tests of written PDF files" },
  { names: ["pdftotext"], package: "poppler-utils", use: "tests of written PDF files" },
  { names: ["mutool"], package: "mupdf-tools", use: "tests of written PDF files" },
  { names: ["gs"], package: "ghostscript", use: "tests of written PDF files" },
  { names: ["openssl"], package: "openssl", use: "tests of encryption" },
  { names: ["fonttools"], package: "fonttools", use: "tests of written fonts" },
];

/** Makes the machine ready; gives the programs that are still missing afterwards. */
export function setUp() {
  installPackages();
  const missing = missingPrograms();
  if (missing.length > 0 && canInstallPrograms()) installPrograms(missing);
  return missingPrograms();
}

function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(ROOT, "package-lock.json")))
    .digest("hex");
  const stamp = join(ROOT, "node_modules", ".quorvel-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  console.error("Installing npm packages …");
  execFileSync("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], { cwd: ROOT, stdio: ["ignore", 2, 2] });
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, wanted);
}

function missingPrograms() {
  return PROGRAMS.filter(({ names }) => !findProgram(...names));
}

function canInstallPrograms() {
  return process.platform === "linux" && process.getuid?.() === 0 && findProgram("apt-get") !== null;
}

function installPrograms(missing) {
  const packages = missing.map((program) => program.package);
  console.error(`Installing ${packages.join(", ")} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const run = (...args) => spawnSync("apt-get", args, { env, stdio: ["ignore", 2, 2] }).status === 0;
  if (!run("update", "-qq") || !run("install", "-y", "-qq", "--no-install-recommends", ...packages)) {
    console.error("Some programs could not be installed.");
  }
}

/** One line for each missing program: what lacks it, and how to get it. */
export function describeMissing(missing) {
  return missing.map(
    (program) => `Missing: ${program.names[0]} (for ${program.use}). On Debian: apt-get install ${program.package}`,
  );
}
