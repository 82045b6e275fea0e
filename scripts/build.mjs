// Builds the page and the host when their sources changed since the last build.
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT } from "./setup.mjs";

const STAMP = join(ROOT, "dist", "sources");
const SOURCES = [
  "src",
  "packages",
  "desktop",
  "public",
  "samples",
  "scripts/build.mjs",
  "scripts/pageAssets.mjs",
  "index.html",
  "vite.config.ts",
  "package-lock.json",
  "tsconfig.json",
];

export async function buildIfChanged() {
  const sources = sourcesNow();
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === sources) return;
  console.error("Building the application …");
  rmSync(STAMP, { force: true }); // a build that breaks off leaves less than it found
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = "production"; // tests say "test", and the page would be one for its developers
  try {
    await buildAll();
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
  writeFileSync(STAMP, sources);
}

async function buildAll() {
  const { build } = await import("vite");
  const host = join(ROOT, "desktop", "vite.config.ts");
  await Promise.all([
    build({ root: ROOT, configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" }),
    build({ configFile: host }),
    build({ configFile: host, mode: "bridge" }),
    build({ configFile: host, mode: "sheet-reader" }),
  ]);
}

/** Stands for every source file with its size and time. Tests aren't built. */
function sourcesNow() {
  const hash = createHash("sha256");
  for (const source of SOURCES) {
    const path = join(ROOT, source);
    const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory();
    if (isFolder) addFolder(hash, path);
    else addFile(hash, path);
  }
  return hash.digest("hex");
}

/** Every start waits for this: of the thousands of files only those are looked at that count. */
function addFolder(hash, folder) {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) addFolder(hash, path);
    else if (!/\.test\.tsx?$/.test(entry.name)) addFile(hash, path);
  }
}

function addFile(hash, path) {
  const file = statSync(path, { throwIfNoEntry: false });
  if (file) hash.update(`${path} ${file.size} ${file.mtimeMs}\n`);
}
