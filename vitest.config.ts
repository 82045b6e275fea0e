import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { pageAssets } from "./scripts/pageAssets.mjs";
import { chromiumPath } from "./scripts/programs.mjs";

const BROWSER_TESTS = "**/*.browser.test.{ts,tsx}";
/** They open every view and start every command of the whole window, which takes minutes and a machine of their own. */
const WALKS = "**/*.walk.test.{ts,tsx}";

export default defineConfig({
  resolve: { tsconfigPaths: true },
  plugins: [pageAssets()],
  // A package that is first met in the middle of a run would reload the page under the tests.
  optimizeDeps: {
    include: [
      "@cantoo/pdf-lib",
      "@noble/curves/abstract/modular.js",
      "@noble/curves/ed25519.js",
      "@noble/curves/ed448.js",
      "@noble/curves/utils.js",
      "fflate",
      "lucide-react",
      "nspell",
      "react",
      "react/jsx-dev-runtime",
      "react-dom",
      "react-dom/client",
      "saxes",
      "tesseract.js",
    ],
  },
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          include: ["{packages,src,desktop,scripts}/**/*.test.{ts,tsx}"],
          exclude: [BROWSER_TESTS, WALKS],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: [`{packages,src}/${BROWSER_TESTS}`],
          ...inBrowser(),
        },
      },
      {
        extends: true,
        test: { name: "walks", include: [`src/${WALKS}`], fileParallelism: false, ...inBrowser() },
      },
    ],
  },
});

function inBrowser() {
  return {
    setupFiles: ["scripts/testPatience.ts"],
    expect: { poll: { timeout: 30_000 } },
    testTimeout: 120_000,
    hookTimeout: 120_000,
    browser: {
      enabled: true,
      headless: true,
      screenshotFailures: false,
      provider: playwright({ launchOptions: { executablePath: chromiumPath() } }),
      instances: [{ browser: "chromium" as const }],
    },
  };
}
