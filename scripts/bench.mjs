// `npm run bench [name] [argument]`: prints how long ours takes against a reference measured in the same run, as a
// ratio, so that the figures say the same on every machine. Each bench/*.bench.ts exports run(); those named
// *.browser.bench.ts run in Chromium.
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build, createServer } from "vite";
import { offerPageMemory } from "../bench/pageMemory.mjs";
import { buildIfChanged } from "./build.mjs";
import { chromiumPath } from "./programs.mjs";
import { ROOT, setUp } from "./setup.mjs";

const FOLDER = join(ROOT, "bench");
const OUTPUT = join(ROOT, "dist", "bench");
const configFile = join(ROOT, "vite.config.ts");

setUp();
const given = process.argv.slice(2);
// A folder of real plans, of which it is known what stands on them, needs no name.
const isOfPlans = given.length > 0 && existsSync(join(given[0], "truth.tsv"));
const [wanted = "", argument] = isOfPlans ? ["rooms", given.join(" ")] : given;
const files = readdirSync(FOLDER).filter((name) => name.endsWith(".bench.ts") && name.includes(wanted));
const inBrowser = files.filter((name) => name.endsWith(".browser.bench.ts"));
const inNode = files.filter((name) => !inBrowser.includes(name));

function print(results) {
  for (const { name, ours, reference, unit = "ms" } of [results].flat()) {
    const figures = `${ours.toFixed(1)} ${unit} against ${reference.toFixed(1)} ${unit}`;
    console.log(`${name}: ${(ours / reference).toFixed(2)} times the reference (${figures})`);
  }
}

/** Some take a minute. */
function tellOf(name) {
  console.error(`${name.replace(/(\.browser)?\.bench$/, "")} ...`);
}

async function runInNode() {
  const input = Object.fromEntries(inNode.map((name) => [name.replace(".ts", ""), join(FOLDER, name)]));
  await build({
    root: ROOT,
    configFile,
    logLevel: "error",
    publicDir: false,
    build: { ssr: true, outDir: OUTPUT, emptyOutDir: true, minify: false, rolldownOptions: { input } },
  });
  for (const name of Object.keys(input)) {
    tellOf(name);
    const { run } = await import(pathToFileURL(join(OUTPUT, `${name}.js`)).href);
    print(await run(argument));
  }
}

async function runInBrowser() {
  process.env.NODE_ENV = "production"; // while the views are developed, they take twice as long
  const { chromium } = await import("playwright-core");
  const server = await createServer({
    root: ROOT,
    configFile,
    logLevel: "error",
    cacheDir: join(ROOT, "node_modules", ".vite-bench"), // another server may be writing to the usual one
    optimizeDeps: { entries: inBrowser.map((name) => `bench/${name}`) },
    server: { port: 0, hmr: false, watch: null }, // a page that loads anew loses its figures
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath: chromiumPath() });
  try {
    for (const name of inBrowser) {
      tellOf(name.replace(".ts", ""));
      const page = await browser.newPage();
      await page.goto(`${server.resolvedUrls.local[0]}bench/empty.html`);
      await offerPageMemory(browser, page);
      print(
        await page.evaluate(
          async ([path, argument]) => (await import(path)).run(argument),
          [`/bench/${name}`, argument],
        ),
      );
      await page.close();
    }
  } finally {
    await browser.close();
    await server.close();
  }
}

if (inNode.includes("starting.bench.ts")) await buildIfChanged(); // it starts the whole application
if (inNode.length > 0) await runInNode();
if (inBrowser.length > 0) await runInBrowser();
