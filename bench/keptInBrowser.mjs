// node bench/keptInBrowser.mjs [minutes] [seed]
// The same as keptWork.mjs for an ordinary browser, where drawings live in My documents and save themselves: types at random,
// reloads the page, closes the browser or ends it without a word, and looks whether every word is there afterwards.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium } from "playwright-core";
import { buildIfChanged } from "../scripts/build.mjs";
import { chromiumPath } from "../scripts/programs.mjs";
import { servePage } from "../scripts/servePage.mjs";
import { pressing, randomFrom, SHOW_COMMENTS } from "./randomWork.mjs";

const NAME = "sample-plan";
/** What was typed so long ago is kept, whatever the header says. */
const KEPT_MS = 1000;
const [minutes = "60", seed = String(Date.now() % 100_000)] = process.argv.slice(2);
const { pick, oneOf } = randomFrom(Number(seed));
const folder = mkdtempSync(join(tmpdir(), "quorvel-kept-"));
const words = new Map();
const faults = [];
let typed = 0;
let context;
let page;

await buildIfChanged();
const address = await servePage(join(import.meta.dirname, "..", "samples", `${NAME}.pdf`));

async function start(url) {
  const options = { executablePath: chromiumPath(), args: ["--no-sandbox"], viewport: { width: 1440, height: 900 } };
  context = await chromium.launchPersistentContext(join(folder, "browser"), options);
  page = context.pages()[0] ?? (await context.newPage());
  await page.goto(url);
}

/** A start without a drawing shows those of My documents. */
async function reopen() {
  const isShown = () => page.evaluate(`document.querySelector(".page-nav") !== null`);
  await wait(3000);
  if (!(await isShown()))
    await page
      .getByText(new RegExp(`^${NAME}`))
      .first()
      .click();
  await page.waitForSelector(".page-nav");
  await page.waitForSelector(".save-status, .draft-offer");
  await wait(6000); // what is kept beside the file is offered once its markups are there
  if (!(await press("Draft"))) return;
  await page.waitForSelector(".draft-popup");
  await press("Restore");
  await wait(1000);
}

const press = (name) => page.evaluate(pressing(name));

async function drawWith(tool) {
  await page.evaluate("document.activeElement?.blur()");
  for (const key of ["Escape", "Escape", tool]) await page.keyboard.press(key);
  const [x, y] = [260 + pick(620), 140 + pick(380)];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 30, y + 15);
  await page.mouse.move(x + 60, y + 30);
  await page.mouse.up();
  await wait(300);
}

async function type() {
  const word = `word${++typed}x${pick(1000)}`;
  await page.keyboard.type(`${word} `, { delay: 20 });
  const field = await page.evaluate(`(({ textContent, value = textContent }) => value)(document.activeElement)`);
  if (field?.includes(word)) words.set(word, performance.now());
  else note(`${word} was not taken by its field`);
}

const STEPS = {
  async "text box"() {
    await drawWith("t");
    // A drawing saves itself 1.5 s after a change: nobody is interrupted by that.
    for (let count = 2 + pick(3); count > 0; count--) {
      await type();
      await wait(pick(4000));
    }
  },
  async comment() {
    await drawWith("r");
    await page.evaluate(SHOW_COMMENTS);
    await page.waitForSelector(".comment");
    await page.evaluate(`[...document.querySelectorAll(".comment .comment-main")].at(-1).click()`);
    await wait(400);
    if (!(await press("Add comment"))) return;
    await page.locator('[contenteditable][aria-label="Comment"]').focus();
    for (let count = 1 + pick(2); count > 0; count--) {
      await type();
      await wait(pick(3000));
    }
  },
  async save() {
    if (words.size > 0) await checkSaved(); // an empty drawing isn't downloaded
  },
};

/** The markups that Ctrl+S downloads besides are those of the drawing. */
async function checkSaved() {
  const [download] = await Promise.all([page.waitForEvent("download"), page.keyboard.press("Control+s")]);
  const text = readFileSync(await download.path(), "utf8");
  for (const word of words.keys()) {
    if (text.includes(word)) continue;
    note(`${word} is gone`);
    words.delete(word);
  }
}

const ENDS = {
  reloads: () => page.reload(),
  async "closes the browser"() {
    await context.close();
    await start(new URL("/", address).href);
  },
};

let log = [];
function note(what) {
  faults.push(`${what}\n    ${log.join("; ")}`);
  console.log(faults.at(-1));
}

console.log(`Seed ${seed}, ${minutes} minutes, in ${folder}`);
await start(address);
await page.waitForSelector(".page-nav");
await wait(5000);
await page.keyboard.press("Control+s"); // from here on it lives in My documents
await wait(3000);
await page.goto(new URL("/", address).href); // the first address would open the sample anew
await reopen();
let ends = 0;
for (const end = Date.now() + Number(minutes) * 60_000; Date.now() < end; ends++) {
  log = [];
  for (let steps = 1 + pick(4); steps > 0; steps--) {
    log.push(oneOf(Object.keys(STEPS)));
    await STEPS[log.at(-1)]();
  }
  const told = await page.evaluate(`document.querySelector(".save-status")?.innerText ?? ""`);
  const how = oneOf(Object.keys(ENDS));
  log.push(`${how} (${told})`);
  const now = performance.now();
  if (!told.startsWith("Saved")) for (const [word, at] of words) if (now - at < KEPT_MS) words.delete(word);
  await ENDS[how]();
  await reopen();
  if (words.size > 0) await checkSaved();
}
await context.close();
console.log(`${typed} words, ${ends} ends, ${faults.length} faults.`);
if (faults.length === 0) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
process.exit(faults.length > 0 ? 1 : 0);
