import { readdirSync, rmSync, statSync } from "node:fs";
import { builtinModules } from "node:module";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { defineConfig, type Plugin } from "vite";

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

/** Builds the host process; with the mode "bridge" the script that it runs in the page. */
export default defineConfig(({ mode }) => ({
  root: path("."),
  resolve: { tsconfigPaths: true },
  plugins: mode === "bridge" ? [] : [removeOldBuilds()],
  define: { "import.meta.dirname": "__dirname", "import.meta.filename": "__filename" },
  publicDir: false,
  logLevel: "warn",
  build: {
    outDir: path("../dist/desktop"),
    emptyOutDir: false,
    minify: false,
    ...(mode === "bridge"
      ? {
          target: "chrome120",
          lib: {
            entry: path("src/bridge/bridgeScript.ts"),
            formats: ["iife"],
            name: "bridge",
            fileName: () => "bridge.js",
          },
        }
      : {
          target: "node20",
          // Node begins a CommonJS program sooner than a module, and the browser's start waits for it.
          lib: { entry: path("src/main.ts"), formats: ["cjs"], fileName: () => "main.cjs" },
          rolldownOptions: {
            external: [...builtinModules, /^node:/],
            output: { chunkFileNames: "[name]-[hash].cjs" },
          },
        }),
  },
}));
