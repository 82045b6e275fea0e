/*
 * Checks what is loaded together by following the static imports in the source text, without
 * bundling or running anything. One function reads the imports of a single module, another follows
 * them until nothing new turns up, and the tests look at the modules gathered from different
 * starting points.
 */
import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";

const ROOT = join(import.meta.dirname, "..");
const START = "src/ui/shell/start/startPage.tsx";
const OPENER = "src/adapter/documents/lifecycle/bytesAhead.ts";
const LATE = "packages/pdf/src/library/pdfLibrary.ts";

/**
 * An `import(...)` call doesn't match, since a space must follow the keyword: what is loaded on
 * use doesn't count. Nor does `import type`.
 */
const IMPORT = /^(?:import|export)\s+(?!type\b)(?:([^;"]*?)\sfrom\s+)?"([^"]+)";/gm;
const ALIASES: readonly (readonly [RegExp, string])[] = [
  [/^@app\//, "src/"],
  [/^@quorvel\/([^/]+)\//, "packages/$1/src/"],
];

/** The modules that one has loaded before it runs. */
function importsOf(file: string): string[] {
  const text = readFileSync(join(ROOT, file), "utf8");
  return [...text.matchAll(IMPORT)].flatMap(([, names = "", from]) => {
    const parts = /^\{([\s\S]*)\}$/.exec(names.trim())?.[1].split(",") ?? [];
    const named = parts.map((part) => part.trim()).filter(Boolean);
    // `{ type A, type B }` loads nothing, but `{ type A, b }` does. Default and namespace imports
    // leave this list empty and so count.
    if (named.length > 0 && named.every((name) => name.startsWith("type "))) return [];
    const alias = ALIASES.find(([start]) => start.test(from));
    const path = alias ? from.replace(...alias) : from.startsWith(".") ? join(dirname(file), from) : null;
    return path === null ? [] : (moduleAt(path) ?? []);
  });
}

function moduleAt(path: string): string | undefined {
  const isFile = (name: string) => existsSync(join(ROOT, name)) && statSync(join(ROOT, name)).isFile();
  return [`${path}.ts`, `${path}.tsx`, `${path}/index.ts`, `${path}/index.tsx`].find(isFile);
}

/** All modules that are loaded with one, each with the way that leads to it. */
function loadedWith(start: string): ReadonlyMap<string, string> {
  const ways = new Map([[start, start]]);
  // A Map's loop also visits entries added while it runs, so this one is both queue and record,
  // and circular imports end.
  for (const [file, way] of ways) {
    for (const next of importsOf(file)) if (!ways.has(next)) ways.set(next, `${way} > ${next}`);
  }
  return ways;
}

test("the first picture doesn't wait for the object library: what needs it is imported when it is used", () => {
  const ways = loadedWith(START);
  // Were imports no longer recognised, the next check would pass with nothing found; this minimum
  // prevents that.
  expect(ways.size).toBeGreaterThan(500);
  expect(ways.get(LATE)).toBeUndefined();
});

test("the first drawing is opened without the application's views and font tables, and the page begins with next to nothing", () => {
  const opener = loadedWith(OPENER);
  expect(opener.size).toBeGreaterThan(100);
  const late = /\.tsx$|\/engine\/adapter\.ts$|\/app-store\/|\.generated\.ts$/;
  expect([...opener].filter(([file]) => late.test(file) || file === LATE)).toEqual([]);
  expect(loadedWith("src/main.tsx").size).toBeLessThan(20);
});
