// `node bench/symbols.mjs FOLDER`: looks for the symbols that `truth.tsv` in a folder of plans names, as "Find similar" does,
// and prints how many are found, missed and false at the preset limit (*) and at others. Each symbol is boxed at three places.
import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { chromiumPath } from "../scripts/programs.mjs";
import { ROOT } from "../scripts/setup.mjs";

const LIMITS = [0.95, 0.9, 0.85, 0.8, 0.75, 0.7, 0.65];
/** What a person draws a box around: its side in points, and the middles as parts of the sheet. */
const BOXED = {
  "ceiling fan": { side: 43, places: ["0.4009 0.2652", "0.4054 0.5550", "0.7301 0.6595"] },
  downlight: { side: 13, places: ["0.4018 0.2447", "0.1779 0.3983", "0.4385 0.5123"] },
  "star light": { side: 13, places: ["0.6591 0.2462", "0.6591 0.3967", "0.6605 0.2985"] },
};

const [folder = "samples"] = process.argv.slice(2);
const places = readFileSync(join(folder, "truth.tsv"), "utf8")
  .split("\n")
  .map((line) => line.split("\t"))
  .filter(([, , kind, name]) => kind === "symbol" && name in BOXED)
  .map(([file, page, , name, x, y]) => ({ file, page: Number(page), name, x: Number(x), y: Number(y) }));

const server = await createServer({
  root: ROOT,
  configFile: join(ROOT, "vite.config.ts"),
  logLevel: "error",
  cacheDir: join(ROOT, "node_modules", ".vite-bench"),
  optimizeDeps: { entries: ["bench/symbolSearch.ts"] },
  server: { port: 0, hmr: false, watch: null, fs: { allow: [ROOT, resolve(folder)] } },
});
await server.listen();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const page = await browser.newPage();
  await page.goto(`${server.resolvedUrls.local[0]}bench/empty.html`);
  for (const name of new Set(places.map((place) => place.name))) {
    const wanted = places.filter((place) => place.name === name);
    const { side, places: boxed } = BOXED[name];
    for (const place of boxed) {
      const [x, y] = place.split(" ").map(Number);
      const { found, size, preset } = await page.evaluate(search, {
        ...{ address: `/@fs${resolve(folder, wanted[0].file)}`, number: wanted[0].page },
        ...{ place: { x, y }, side, least: Math.min(...LIMITS) },
      });
      const row = LIMITS.map((limit) => {
        const { right, wrong } = judge(found, wanted, limit, side / 2 / size);
        return `${limit * 100}%${limit === preset ? "*" : ""} ${right}/${wanted.length - right}/${wrong}`;
      });
      console.log(`${name} at ${place}, found/missed/false: ${row.join("  ")}`);
    }
  }
} finally {
  await browser.close();
  await server.close();
}

/** Runs in the page. */
async function search({ address, number, place, side, least }) {
  const { sheetPicture, findAround, preset } = await import("/bench/symbolSearch.ts");
  const sheet = await sheetPicture(address, number);
  return { found: findAround(sheet, place, side, least), size: Math.max(sheet.width, sheet.height) / 1.5, preset };
}

/** Each symbol is found once; whatever is found beside them is false. */
function judge(found, wanted, limit, reach) {
  const left = new Set(wanted);
  let wrong = 0;
  for (const { x, y, score } of found) {
    if (score < limit) continue;
    const hit = [...left].find((place) => Math.hypot(place.x - x, place.y - y) < reach);
    if (hit) left.delete(hit);
    else wrong++;
  }
  return { right: wanted.length - left.size, wrong };
}
