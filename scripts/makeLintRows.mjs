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
/** Packages whose folders stand on floors of their own, from the ground up; tests and what is not named are free. */
const FLOORS = {
  annotations: [["geometry", "rich-text", "model"], ["drawing"], ["measuring"], ["xfdf"], ["markup-list"], ["pdf"]],
  viewer: [
    ["layout", "document/renderer"],
    [
      "rendering/planning",
      "rendering/picture-cache",
      "rendering/memoryBudget",
      "rendering/coarse-pass",
      "rendering/recycling",
      "widget-looks",
    ],
    [
      "document/opening",
      "document/pdf-document",
      "document/page-render",
      "document/text-runs",
      "document/textRuns",
      "document/widgets",
    ],
    ["rendering/pageRenderer", "painting"],
    ["layers", "viewer", "navigation"],
  ],
};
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

const bannedFrom = (name) => [
  ...packagePaths(PACKAGE_ROWS.slice(PACKAGE_ROWS.indexOf(name) + 1)),
  "@app/**",
  "**/src/**",
];

/** Every way to write an import of one of the paths inside a package from files at `from`. */
function relativePaths(from, paths) {
  const folders = new Set(from.map((path) => path.split("/")[0]));
  const siblings = paths.filter((path) => path.includes("/") && folders.has(path.split("/")[0]));
  const groups = [oneOf(CLIMBS) + oneOf(paths)];
  if (siblings.length > 0) {
    groups.push(oneOf(CLIMBS) + oneOf(siblings.map((path) => path.slice(path.indexOf("/") + 1))));
  }
  return groups.flatMap((group) => [group, `${group}/**`]);
}

const oneOf = (texts) => (texts.length > 1 ? `{${texts.join(",")}}` : texts[0]);

/** The last override of a file replaces the earlier ones, so that these repeat what holds for the whole package. */
function innerRows(name, floors) {
  return floors
    .slice(0, -1)
    .map((paths, index) =>
      row(
        [
          ...paths.flatMap((path) => [`packages/${name}/src/${path}/**`, `packages/${name}/src/${path}.ts`]),
          "!**/*.test.ts",
        ],
        [...bannedFrom(name), ...relativePaths(paths, floors.slice(index + 1).flat())],
        `In packages/${name}, ${paths.join(", ")} import only from their own floor and those below it.`,
      ),
    );
}

const overrides = [
  ...PACKAGE_ROWS.map((name) =>
    row(
      [`packages/${name}/**`],
      bannedFrom(name),
      `packages/${name} imports only from the packages above it, by their @quorvel paths.`,
    ),
  ),
  ...Object.entries(FLOORS).flatMap(([name, rows]) => innerRows(name, rows)),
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
