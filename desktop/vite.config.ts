import { readdirSync, rmSync, statSync } from "node:fs";
import { builtinModules } from "node:module";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type BuildOptions, defineConfig, type Plugin } from "vite";

const path = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/** All files of one build are written within this time. */
const WRITING_MS = 10_000;

/** A window that is open now may still load parts of the last build. Those of earlier ones go. */
function removeOldBuilds(): Plugin {
  let folder = "";
  return {
    name: "remove-old-builds",
    configResolved: ({ build }) => {
      folder = build.outDir;
    },
    buildStart() {
      const last = statSync(join(folder, "main.cjs"), { throwIfNoEntry: false });
      if (!last) return;
      for (const name of readdirSync(folder).filter((file) => /-[\w-]{8}\.cjs$/.test(file))) {
        const part = join(folder, name);
        if (statSync(part).mtimeMs < last.mtimeMs - WRITING_MS) rmSync(part);
      }
    },
  };
}

/** A program for Node, which begins a CommonJS one sooner than a module: the browser's start waits for the host's. */
function nodeProgram(entry: string, name: string): BuildOptions {
  return {
    target: "node20",
    lib: { entry: path(entry), formats: ["cjs"], fileName: () => `${name}.cjs` },
    rolldownOptions: {
      external: [...builtinModules, /^node:/],
      output: { chunkFileNames: "[name]-[hash].cjs" },
    },
  };
}

const HOST = nodeProgram("src/main.ts", "main");

/** What the host runs elsewhere: in the page, and in a process beside itself. */
const SCRIPTS: Readonly<Record<string, BuildOptions>> = {
  bridge: {
    target: "chrome120",
    lib: { entry: path("src/bridge/bridgeScript.ts"), formats: ["iife"], name: "bridge", fileName: () => "bridge.js" },
  },
  "sheet-reader": {
    ...nodeProgram("../packages/viewer/src/document/renderer/answers-ahead/sheetReader.ts", "sheetReader"),
    minify: true, // it is read at each start, and most of it is the renderer's
  },
};

/** Builds the host process, or one of its scripts when the mode names one. */
export default defineConfig(({ mode }) => ({
  root: path("."),
  resolve: { tsconfigPaths: true },
  plugins: mode in SCRIPTS ? [] : [removeOldBuilds()],
  define: {
    "import.meta.dirname": "__dirname",
    "import.meta.filename": "__filename",
    "import.meta.url": "undefined",
  },
  publicDir: false,
  logLevel: "warn",
  build: { outDir: path("../dist/desktop"), emptyOutDir: false, minify: false, ...(SCRIPTS[mode] ?? HOST) },
}));
