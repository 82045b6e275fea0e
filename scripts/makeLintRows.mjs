// Writes the import rows into biome.json: a module imports only from its own row or from rows above it.
// Run it after changing the rows: node scripts/makeLintRows.mjs
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";

const PACKAGE_ROWS = [
  "core",
  "measure",
  "pdf",
  "fonts",
  "annotations",
  "viewer",
  "tools",
  "editing",
  "text",
  "forms",
  "convert",
];
const APP_ROWS = [
  ["model"],
  ["state"],
  ["widgets"],
  ["adapter"],
  ["drawings"],
  ["commands"],
  ["markuplist", "measure", "toolchest", "search", "spell", "collab", "forms"],
  ["desktop"],
  ["ui"],
  ["build"],
];
const HOST_MAY_IMPORT = ["core", "measure", "pdf", "fonts", "forms"];
/** How far up a relative import may reach before it is no longer plain which row it lands in. */
const CLIMBS = [1, 2, 3, 4, 5].map((steps) => "../".repeat(steps));

const packagePaths = (names) => names.flatMap((name) => [`@quorvel/${name}/**`]);
const appPaths = (names) =>
  names.flatMap((name) => [`@app/${name}/**`, ...CLIMBS.map((climb) => `${climb}${name}/**`)]);

function row(includes, group, message) {
  const options = { patterns: [{ group, message }] };
  return { includes, linter: { rules: { style: { noRestrictedImports: { level: "error", options } } } } };
}

const overrides = [
  ...PACKAGE_ROWS.map((name, index) =>
    row(
      [`packages/${name}/**`],
      [...packagePaths(PACKAGE_ROWS.slice(index + 1)), "@app/**", "**/src/**"],
      `packages/${name} imports only from the packages above it, by their @quorvel paths.`,
    ),
  ),
  ...APP_ROWS.map((names, index) =>
    row(
      names.map((name) => `src/${name}/**`),
      [...appPaths(APP_ROWS.slice(index + 1).flat()), "**/src/**", "**/desktop/src/**"],
      `src/${names.join(", src/")} imports only from its own row, the rows above it and the packages.`,
    ),
  ),
  row(
    ["desktop/**"],
    [...packagePaths(PACKAGE_ROWS.filter((name) => !HOST_MAY_IMPORT.includes(name))), "@app/**", "**/src/**"],
    `The host imports only from packages/${HOST_MAY_IMPORT.join(", packages/")}, by their @quorvel paths.`,
  ),
];

const consoleAllowed = {
  includes: ["scripts/**", "bench/**"],
  linter: { rules: { suspicious: { noConsole: "off" } } },
};

const path = new URL("../biome.json", import.meta.url);
const config = JSON.parse(readFileSync(path, "utf8"));
writeFileSync(path, `${JSON.stringify({ ...config, overrides: [...overrides, consoleAllowed] }, null, 2)}\n`);
execFileSync("npx", ["biome", "format", "--write", path.pathname], { stdio: "inherit" });
