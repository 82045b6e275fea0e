import { builtinModules } from "node:module";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";

const path = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/** Builds the host process; with the mode "bridge" the script that it runs in the page. */
export default defineConfig(({ mode }) => ({
  root: path("."),
  resolve: { tsconfigPaths: true },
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
          lib: { entry: path("src/main.ts"), formats: ["es"], fileName: () => "main.mjs" },
          rollupOptions: { external: [...builtinModules, /^node:/] },
        }),
  },
}));
