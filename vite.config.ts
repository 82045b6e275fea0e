/*
 * Builds the page into `dist/page` for Chrome 120, with workers as ES modules and chunks divided
 * by `pageChunks()`. Vite warns of a chunk's size only above 4000 kB.
 */
import { defineConfig } from "vite";
import { pageAssets } from "./scripts/pageAssets.mjs";
import { fetchChunksAtOnce, pageChunks } from "./scripts/pageChunks.mjs";
import { serviceWorker } from "./src/build/service-worker/serviceWorkerBuild.ts";

export default defineConfig({
  resolve: { tsconfigPaths: true },
  plugins: [pageAssets(), fetchChunksAtOnce(), serviceWorker()],
  worker: { format: "es" },
  build: {
    outDir: "dist/page",
    target: "chrome120",
    chunkSizeWarningLimit: 4000,
    // Marks for servers that render pages, which this page has none of.
    rolldownOptions: { checks: { moduleLevelDirective: false }, output: { codeSplitting: pageChunks() } },
  },
});
