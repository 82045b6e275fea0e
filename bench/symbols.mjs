// `node bench/symbols.mjs FOLDER [LIMIT...]`: looks for the symbols that `truth.tsv` in a folder of plans names, as "Find similar"
// does, and prints how many are found, missed and false. Each symbol is boxed at three places, and looked for at the preset limit,
// or at those that are given (0.65 0.95).
import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { chromiumPath } from "../scripts/programs.mjs";
import { ROOT } from "../scripts/setup.mjs";

/** What a person draws a box around: its side in points, and the middles as parts of the sheet. Legends show the symbol, too. */
const BOXED = {
  "ceiling fan": { side: 43, places: ["0.4009 0.2652", "0.4054 0.5550", "0.7301 0.6595"], legends: [] },
  downlight: {
    side: 13,
    places: ["0.4018 0.2447", "0.1779 0.3983", "0.4385 0.5123"],
    legends: ["0.7738 0.4937", "0.7002 0.8254"],
  },
  "star light": {
    side: 13,
    places: ["0.6591 0.2462", "0.6591 0.3967", "0.6605 0.2985"],
    legends: ["0.7738 0.7391", "0.7011 0.9367"],
  },
};
/** What is drawn at places for which the table names another symbol. */
const MISNAMED = { "0.4953 0.652": "star light", "0.6587 0.652": "star light", "0.4391 0.6685": "downlight" };

const [folder = "samples", ...limits] = process.argv.slice(2);
const places = readFileSync(join(folder, "truth.tsv"), "utf8")
  .split("\n")
  .map((line) => line.split("\t"))
  .filter(([, , kind, name]) => kind === "symbol" && name in BOXED)
  .map(([file, page, , name, x, y]) => ({
    ...{ file, page: Number(page), name: MISNAMED[`${x} ${y}`] ?? name, x: Number(x), y: Number(y) },
  }));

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
    const { side, places: boxed, legends } = BOXED[name];
    for (const place of boxed) {
      const { searches, size } = await page.evaluate(search, {
        ...{ address: `/@fs${resolve(folder, wanted[0].file)}`, number: wanted[0].page },
        ...{ place: pointOf(place), side, limits: limits.map(Number) },
      });
      const row = searches.map(({ limit, found }) => {
        const { right, inLegends, wrong } = judge(found, wanted, legends.map(pointOf), side / 2 / size);
        return `${limit * 100}% ${right}/${wanted.length - right}/${wrong} and ${inLegends} in legends`;
      });
      console.log(`${name} at ${place}, found/missed/false: ${row.join("  ")}`);
    }
  }
} finally {
  await browser.close();
  await server.close();
}

/** Runs in the page. */
async function search({ address, number, place, side, limits }) {
  const { sheetPicture, findAround, preset } = await import("/bench/symbolSearch.ts");
  const sheet = await sheetPicture(address, number);
  const searches = [];
  for (const limit of limits.length > 0 ? limits : [preset]) {
    searches.push({ limit, found: await findAround(sheet, place, side, limit) });
  }
  return { searches, size: Math.max(sheet.width, sheet.height) / 1.5 };
}

function pointOf(place) {
  const [x, y] = place.split(" ").map(Number);
  return { x, y };
}

/** Each symbol is found once; whatever is found beside them is false. */
function judge(found, wanted, legends, reach) {
  const left = new Set([...wanted, ...legends]);
  let wrong = 0;
  for (const { x, y } of found) {
    const hit = [...left].find((place) => Math.hypot(place.x - x, place.y - y) < reach);
    if (hit) left.delete(hit);
    else wrong++;
  }
  const foundOf = (symbols) => symbols.filter((symbol) => !left.has(symbol)).length;
  return { right: foundOf(wanted), inLegends: foundOf(legends), wrong };
}
