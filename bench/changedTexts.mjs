// `node bench/changedTexts.mjs FOLDER...`: changes one letter in some texts of each PDF in the folders, one at a time, and has
// another program draw the page before and after. Outside of the changed line both pictures have to be the same to the pixel, for
// each text of a file. Then it looks for phrases of each file: the search, "Change text" and the search for redactions have to find
// the same.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { chromiumPath } from "../scripts/programs.mjs";
import { ROOT } from "../scripts/setup.mjs";

const DPI = "100";
const LONGEST_MS = 30_000;
const TEXTS_OF_A_FILE = 4;
/** The first that a text of a file has counts for the file. What something covers is "unseen". */
const OUTCOMES = ["moved", "refused", "same", "unseen"];
const folders = process.argv.slice(2);
const files = folders.flatMap((folder) =>
  readdirSync(folder)
    .filter((name) => name.endsWith(".pdf"))
    .map((name) => join(folder, name)),
);
const kept = mkdtempSync(join(tmpdir(), "changed-texts-"));
const server = await createServer({
  root: ROOT,
  configFile: join(ROOT, "vite.config.ts"),
  logLevel: "error",
  cacheDir: join(ROOT, "node_modules", ".vite-changed-texts"),
  optimizeDeps: { entries: ["bench/foundPhrases.ts"] },
  server: { port: 0, hmr: false, watch: null, fs: { allow: [ROOT, ...folders.map((folder) => resolve(folder))] } },
});
const { changeLetters } = await server.ssrLoadModule("/bench/changeLetter.ts");
const tally = { same: 0, moved: 0, unseen: 0, refused: 0, unreadable: 0, withoutText: 0 };
let texts = 0;

for (const file of files) {
  const name = file.split("/").at(-1);
  try {
    const changes = await changeLetters(new Uint8Array(readFileSync(file)), TEXTS_OF_A_FILE);
    const outcomes = changes.map((change, index) => outcomeOf(file, change, join(kept, `${index + 1} ${name}`)));
    tally[OUTCOMES.find((outcome) => outcomes.includes(outcome)) ?? "withoutText"]++;
    texts += outcomes.length;
  } catch (error) {
    tally.unreadable++;
    console.log(`${name}: ${String(error).split("\n")[0].slice(0, 160)}`);
  }
}
console.log({ texts, ...tally }, `The files are in ${kept}.`);
if (tally.moved + tally.unseen === 0) rmSync(kept, { recursive: true });

await server.listen();
const browser = await chromium.launch({ executablePath: chromiumPath() });
const phrases = { files: 0, same: 0, different: 0, changeable: 0, unread: 0 };
let page = null;
for (const file of files) {
  try {
    page ??= await newPage();
    const search = page.evaluate(
      async (address) => (await import("/bench/foundPhrases.ts")).foundPhrases(address),
      `/@fs${resolve(file)}`,
    );
    const found = await Promise.race([search, new Promise((_, fail) => setTimeout(fail, LONGEST_MS, "too slow"))]);
    if (found) phrases.files++;
    for (const each of found ?? []) {
      const isSame = each.search > 0 && each.search === each.redaction && each.search === each.change;
      phrases[isSame ? "same" : "different"]++;
      if (each.reasons.length === 0) phrases.changeable++;
      if (!isSame || each.reasons.length > 0) console.log(`${file.split("/").at(-1)}: ${JSON.stringify(each)}`);
    }
  } catch (error) {
    phrases.unread++;
    console.log(`${file.split("/").at(-1)}: ${String(error).split("\n")[0].slice(0, 160)}`);
    await page?.close().catch(() => {});
    page = null;
  }
}
console.log(phrases);
await browser.close();
await server.close();

async function newPage() {
  const opened = await browser.newPage();
  await opened.goto(`${server.resolvedUrls.local[0]}bench/empty.html`);
  return opened;
}

function outcomeOf(file, change, after) {
  const text = `${file.split("/").at(-1)}, page ${change.page}: "${change.before}" -> "${change.after}"`;
  if (!change.bytes) {
    console.log(`${text}: refused (${change.refusal})`);
    return "refused";
  }
  writeFileSync(after, change.bytes);
  const changed = changedPixels(pictureOf(file, change.page), pictureOf(after, change.page), change.line);
  const outcome = changed.elsewhere > 0 ? "moved" : changed.inLine > 0 ? "same" : "unseen";
  if (outcome === "same") rmSync(after);
  else console.log(`${text}: ${outcome} ${JSON.stringify(changed)}`);
  return outcome;
}

function pictureOf(file, page) {
  const options = { maxBuffer: 1 << 28, timeout: LONGEST_MS, stdio: ["ignore", "pipe", "ignore"] };
  const order = ["draw", "-q", "-r", DPI, "-F", "pgm", "-o", "-", file, String(page)];
  const { stdout: picture } = spawnSync("mutool", order, options); // it draws faulty sheets, too, but says that it failed
  const [head, width, height] = /^P5\s+(\d+)\s+(\d+)\s+255\s/.exec(picture.subarray(0, 40).toString("latin1")) ?? [];
  if (!head) throw new Error("mutool draws nothing");
  return { width: Number(width), height: Number(height), pixels: picture.subarray(head.length) };
}

/** How many pixels have changed in the line, and elsewhere. */
function changedPixels(before, after, { x1, y1, x2, y2 }) {
  const { width, height } = before;
  const changed = { inLine: 0, elsewhere: 0 };
  if (after.width !== width || after.height !== height) return { ...changed, elsewhere: width * height };
  for (let at = 0; at < width * height; at++) {
    if (before.pixels[at] === after.pixels[at]) continue;
    const [x, y] = [(at % width) / width, Math.floor(at / width) / height];
    if (x < x1 || x > x2 || y < y1 || y > y2) changed.elsewhere++;
    else changed.inLine++;
  }
  return changed;
}
