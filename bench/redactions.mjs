// `node bench/redactions.mjs FOLDER [COUNT] [FIRST]`: redacts random places of the PDFs in a folder, with markups of every kind
// under them, and has other programs look for what was there in the files that a save writes. It prints each file that still
// holds any of it though the application's own check says "Passed".
import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { chromiumPath } from "../scripts/programs.mjs";
import { ROOT } from "../scripts/setup.mjs";

/** Fonts tell of their makers, in words that stand on many pages, too. */
const FONT_FILE = /<<(?:(?!>>).)*\/(?:length1|type1c|cidfonttype0c|opentype)\b(?:(?!>>).)*>>\s*stream.*?endstream/gs;
/** Colour profiles, too, have words of their own. */
const COLOUR_PROFILE = /stream\r?\n.{36}acsp.*?endstream/gs;
const FONT_NAME = /\/(?:basefont|fontname)\s*\/\S+/g;
const LONGEST_MS = 90_000;
const [folder = "samples", count = "300", first = "0"] = process.argv.slice(2);
const files = readdirSync(folder).filter((name) => name.endsWith(".pdf"));
const kept = mkdtempSync(join(tmpdir(), "redactions-"));

const server = await createServer({
  root: ROOT,
  configFile: join(ROOT, "vite.config.ts"),
  logLevel: "error",
  cacheDir: join(ROOT, "node_modules", ".vite-redactions"),
  optimizeDeps: { entries: ["bench/redactSomewhere.ts"] },
  server: { port: 0, hmr: false, watch: null, fs: { allow: [ROOT, resolve(folder)] } },
});
await server.listen();
const browser = await chromium.launch({ executablePath: chromiumPath(), handleSIGTERM: false });
const tally = { redacted: 0, refused: 0, alarmed: 0, named: 0, left: 0, failed: 0 };
let page = null;
let isStopped = false;
process.once("SIGTERM", () => {
  isStopped = true; // after the file at hand it tells what it has found
});

for (let seed = Number(first); seed < Number(first) + Number(count) && !isStopped; seed++) {
  const name = files[(seed * 7919) % files.length];
  try {
    page ??= await newPage();
    const result = await withinTime(
      page.evaluate(
        async ([address, seed]) => (await import("/bench/redactSomewhere.ts")).redactSomewhere(address, seed),
        [`/@fs${resolve(folder, name)}`, seed],
      ),
    );
    judge(name, seed, result);
  } catch (error) {
    tally.failed++;
    console.log(`${seed} ${name}: ${String(error).split("\n")[0].slice(0, 200)}`);
    await page?.close().catch(() => {});
    page = null;
  }
}
console.log(tally);
await browser.close();
await server.close();
if (tally.left === 0) rmSync(kept, { recursive: true });
else console.log(`The files are in ${kept}.`);

async function newPage() {
  const page = await browser.newPage();
  await page.goto(`${server.resolvedUrls.local[0]}bench/empty.html`);
  return page;
}

function withinTime(work) {
  let timer;
  const late = new Promise((_, reject) => {
    timer = setTimeout(() => reject(new Error("no answer in time")), LONGEST_MS);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}

function judge(name, seed, { saved, pageWords, markupWords, passed, told }) {
  if (saved === null) {
    tally.refused++;
    console.log(`${seed} ${name}: ${told[0] || "nothing was redacted"}`);
    return;
  }
  tally.redacted++;
  // What lay under the area has just been taken out: the check should see nothing there.
  const alarms = told.filter((sentence) => /still (?:inside|crosses|under)|could not/.test(sentence));
  if (alarms.length > 0) {
    tally.alarmed++;
    console.log(`${seed} ${name}: ${alarms[0]}`);
  }
  const path = join(kept, `${seed} ${name}`);
  writeFileSync(path, Buffer.from(saved, "base64"));
  const [before, after] = [join(folder, name), path].map((file) => run("pdftotext", [file, "-"]).normalize("NFKC"));
  const everything = unpacked(path);
  // A word that the pages still show elsewhere has its place in the file, but it stands there less often than before.
  const isLeft = (word) => {
    const [former, now] = [before, after].map((text) => countOf(text, word.normalize("NFKC")));
    return now > 0 ? now >= former : isIn(everything, word);
  };
  const left = [...markupWords.filter((word) => isIn(everything, word)), ...pageWords.filter(isLeft)];
  if (left.length === 0) {
    rmSync(path);
    return;
  }
  const isNamed = !passed && left.every((word) => told.join(" ").toLowerCase().includes(word.toLowerCase()));
  tally[isNamed ? "named" : "left"]++;
  if (isNamed) rmSync(path);
  else
    console.log(
      `${seed} ${name}: ${left.slice(0, 5).join(", ")} left; passed: ${passed}; ${told.slice(0, 4).join(" | ")}`,
    );
}

function unpacked(path) {
  const plain = run("qpdf", ["--qdf", "--object-streams=disable", "--decode-level=all", path, "-"]);
  return `${plain || run("mutool", ["clean", "-d", path, "-"])}`
    .toLowerCase()
    .replace(FONT_FILE, "")
    .replace(COLOUR_PROFILE, "")
    .replace(FONT_NAME, "");
}

/** Some texts are read with gaps in their words. */
function countOf(text, word) {
  return text.toLowerCase().replace(/\s+/g, "").split(word.toLowerCase()).length - 1;
}

/** As plain letters, as hexadecimal UTF-16, and as bytes of it. */
function isIn(text, word) {
  const wide = Buffer.from(word, "utf16le").swap16();
  const forms = [word.toLowerCase(), wide.toString("hex"), wide.toString("latin1").toLowerCase()];
  return forms.some((form) => new RegExp(`(?<![a-z0-9/])${form.replace(/[^a-z0-9]/g, "\\$&")}(?![a-z0-9])`).test(text));
}

function run(program, args) {
  try {
    return execFileSync(program, args, {
      encoding: program === "pdftotext" ? "utf8" : "latin1",
      maxBuffer: 2 ** 30,
      stdio: ["ignore", "pipe", "ignore"],
    });
  } catch (error) {
    return error.stdout ?? ""; // with warnings, too, there is what they wrote
  }
}
