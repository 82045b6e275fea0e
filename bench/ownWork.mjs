// node bench/ownWork.mjs [minutes] [seed]
// Works in the real window at random on equal copies of one drawing, in folders of their own and in a drawing set, while all
// ways that there are bring another one to the front: also right after a command was started, and over open dialogs. Now and
// then everything is killed. Prints what landed in another file than its own or in none, and what was offered where it doesn't
// belong.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { openApp } from "../scripts/appDriver.mjs";
import { buildIfChanged } from "../scripts/build.mjs";
import { findProgram } from "../scripts/programs.mjs";
import { encodePng } from "../scripts/screenPicture.mjs";
import { openLastComment, pressing, randomFrom, wordsIn } from "./randomWork.mjs";

const ROOT = join(import.meta.dirname, "..");
const HOST = join(ROOT, "dist", "desktop", "main.cjs");
const PAGE_COMMANDS = ["Rotate page clockwise", "Rotate page counter-clockwise"];
const DIALOGS = ["Document properties", "Page labels", "Destinations", "Flatten", "Signature"];

const [minutes = "10", seedText = String(Date.now() % 100_000)] = process.argv.slice(2);
const { pick, oneOf } = randomFrom(Number(seedText));

const folder = mkdtempSync(join(tmpdir(), "quorvel-own-"));
const userData = join(folder, "data");
const plans = ["north", "south", "west"].map((place) => newDrawing(place, join(place, "plan.pdf")));
/** Those of the set: more than stay open beside each other. */
const levels = [1, 2, 3, 4, 5].map((level) =>
  newDrawing(`level${level}`, join("set", `level ${level}.pdf`), `level ${level}.pdf`),
);
const drawings = [...plans, ...levels];
const SHEETS = 3;
const faults = [];
/** The words that are known to be missing. */
const missed = new Set();
let log = [];
let typed = 0;
let app = null;

function newDrawing(place, file, tab = null) {
  const path = join(folder, file);
  mkdirSync(dirname(path), { recursive: true });
  copyFileSync(join(ROOT, "samples", "sample-plan.pdf"), path);
  return { place, path, tab, words: [], isChanged: false, mayHaveOtherPages: false };
}

/** The system's dialog for files chooses those of the set by itself. */
function chooseSetFiles() {
  const tools = join(folder, "tools");
  mkdirSync(tools);
  const paths = levels.map(({ path }) => path).join("//");
  const script = `#!/bin/sh\n[ "$1" = --file-selection ] && echo "${paths}" || exec ${findProgram("zenity")} "$@"\n`;
  writeFileSync(join(tools, "zenity"), script, { mode: 0o755 });
  process.env.PATH = `${tools}:${process.env.PATH}`;
}

function note(text) {
  const picture = join(folder, `fault-${faults.length + 1}.png`);
  faults.push(`${text}. See ${picture}.\n    ${log.slice(-14).join("; ")}`);
  console.log(faults.at(-1));
  app.picture().then(
    (screen) => writeFileSync(picture, encodePng(screen)),
    () => {}, // the application has just ended
  );
}

/** As a second start of the application does, with a click on the file. */
async function show({ path }) {
  const DISPLAY = /DISPLAY=([^\0]+)/.exec(readFileSync(`/proc/${app.hostId}/environ`, "latin1"))[1];
  const env = { ...process.env, DISPLAY, QUORVEL_PDF_USER_DATA: userData };
  await once(spawn(process.execPath, [HOST, path], { env, stdio: "ignore" }), "exit");
}

const clickSheet = (number) =>
  app.evaluate(`(() => {
    const rows = [...document.querySelectorAll(".set-rows .list-row")];
    const row = rows.find((one) => one.querySelector(".count").textContent === "${number}");
    row?.click();
    return row !== undefined;
  })()`);

/** Those of the set are closed now and then, to make room. */
const clickTab = ({ tab }) =>
  app.evaluate(`(() => {
    const shown = document.querySelector(${JSON.stringify(`[role=tab][title="${tab}"]`)});
    shown?.click();
    return shown !== null;
  })()`);

/** For who goes on to work there. */
async function goTo(drawing) {
  const level = levels.indexOf(drawing);
  const isInFront = `${FRONT_TAB} === ${JSON.stringify(drawing.tab)}`;
  // What was started before may come to the front after it.
  for (let tries = 3, isThere = false; !isThere; tries--) {
    const isClicked =
      (level >= 0 && pick(2) === 0 && (await clickSheet(level * SHEETS + 1 + pick(SHEETS)))) ||
      (pick(4) > 0 && (await clickTab(drawing)));
    if (!isClicked) await show(drawing);
    isThere = await app.waitFor(isInFront, 10_000).catch((error) => {
      log.push(`${drawing.place} doesn't come after ${isClicked ? "a click" : "a second start"}`);
      if (tries <= 1) throw error;
    });
    await app.stillPicture(); // the sheet comes after its tab
    isThere &&= await app.evaluate(isInFront);
  }
  await app.waitFor(`document.querySelector(".page-nav") !== null`, 30_000);
  await app.evaluate("document.activeElement?.blur()");
  for (const _ of [1, 2]) await app.key("Escape");
}

const WAYS = {
  "next tab": () => app.key("ctrl+alt+Right"),
  "a click on a tab": () =>
    app.evaluate(`document.querySelectorAll("[role=tab][title*='.pdf']")[${pick(drawings.length)}]?.click()`),
  "a second start": () => show(oneOf(drawings)),
  "a sheet of the set": () => clickSheet(1 + pick(levels.length * SHEETS)),
};

async function leave() {
  const way = oneOf(Object.keys(WAYS));
  log.push(way);
  await WAYS[way]();
}

async function command(label) {
  await app.key("ctrl+shift+k");
  await wait(300);
  await app.type(label);
  await wait(300);
  await app.key("Return");
}

/** What is seen of the sheet in view: a turned one is narrow. */
const SEEN_SHEET = `(() => {
  const view = document.querySelector(".viewport").getBoundingClientRect();
  const seen = [...document.querySelectorAll(".viewport .page")].map((page) => {
    const { left, top, right, bottom } = page.getBoundingClientRect();
    const [x, y] = [Math.max(left, view.left), Math.max(top, view.top)];
    return { x, y, width: Math.min(right, view.right) - x, height: Math.min(bottom, view.bottom) - y };
  });
  return seen.toSorted((a, b) => b.height - a.height)[0];
})()`;

/** A press on the sheet at random, and a drag from there. */
async function drawWith(tool) {
  await app.key(tool);
  const seen = await app.evaluate(SEEN_SHEET);
  const x = Math.round(seen.x) + 10 + pick(Math.floor(seen.width) - 140);
  const y = Math.round(seen.y) + 10 + pick(Math.floor(seen.height) - 120);
  await app.drag([x, y], [x + 40, y + 20], [x + 120, y + 40]);
}

/** What was typed last may still be on its way when another drawing comes. */
async function typeWords(drawing) {
  for (let count = 1 + pick(4); count > 0; count--) {
    const word = `${drawing.place}${++typed}x`;
    await app.type(`${word} `);
    await app.waitFor(`document.activeElement.textContent.includes("${word}")`, 5000);
    drawing.words.push(word);
    drawing.isChanged = true;
    await wait(pick(600));
  }
}

const STEPS = {
  async text(drawing) {
    await drawWith("t");
    const isReady = await app.waitFor("document.activeElement.isContentEditable", 5000).catch(() => false);
    if (!isReady) return note(`${drawing.place} has no text box to type into`);
    await typeWords(drawing);
  },
  async comment(drawing) {
    await drawWith("r");
    await openLastComment(app);
    if (!(await app.evaluate(pressing("Add comment")))) return;
    await app.waitFor(`document.activeElement.ariaLabel === "Comment"`);
    await typeWords(drawing);
  },
  async "a page command"(drawing) {
    drawing.mayHaveOtherPages = true;
    drawing.isChanged = true;
    const label = oneOf(PAGE_COMMANDS);
    log.push(label);
    await command(label);
    await wait(pick(200));
  },
  async "a dialog"(drawing) {
    const label = oneOf(DIALOGS);
    log.push(label);
    await command(label);
    await wait(500 + pick(500));
    await leave();
    await wait(1000);
    const left = await app.evaluate(`document.querySelector("dialog[open] h2")?.textContent ?? null`);
    if (left && !(await isInFront(drawing))) note(`"${left}" of ${drawing.place} stays open over another drawing`);
  },
};

/** Tabs of one name have a number behind it. */
const FRONT_TAB = `document.querySelector("[role=tab][title*='.pdf'][aria-selected=true]")?.title`;
async function isInFront(drawing) {
  return (await app.evaluate(FRONT_TAB)) === drawing.tab;
}

async function save(drawing) {
  await goTo(drawing);
  log.push(`save ${drawing.place}`);
  await app.key("ctrl+s");
  await wait(1500);
  await app
    .waitFor(`/^Saved/.test(document.querySelector(".save-status")?.innerText ?? "")`, 20_000)
    .catch(async () => {
      note(`${drawing.place} can't be saved: ${await app.evaluate(`document.body.innerText.slice(0, 300)`)}`);
    });
  drawing.isChanged = false;
  const there = wordsIn(drawing.path);
  const missing = drawing.words.filter((word) => !there(word) && !missed.has(word));
  if (missing.length > 0) note(`${drawing.place} was saved without ${missing.join(", ")}`);
  for (const word of missing) missed.add(word);
}

/** All that were changed, in front or not. */
async function saveSet() {
  log.push("save the set");
  await app.evaluate(pressing("Save the set's changed files"));
  await app.waitFor(`/Saved .* of the set|No file in the set/.test(document.body.innerText)`, 60_000).catch(() => {
    note("The set can't be saved");
  });
  for (const level of levels) level.isChanged = false;
}

const pagesOf = (path) => {
  const { stdout } = spawnSync("qpdf", ["--json", "--json-key=pages", "--json-key=qpdf", path], { maxBuffer: 2 ** 30 });
  const text = stdout.toString("latin1");
  return `${(text.match(/"pageposfrom1"/g) ?? []).length} pages, turned ${(text.match(/"\/Rotate": \d+/g) ?? []).join()}`;
};

function checkFiles() {
  for (const drawing of drawings) {
    const there = wordsIn(drawing.path);
    for (const other of drawings) {
      const strange = other === drawing ? null : other.words.find(there);
      if (strange) note(`${drawing.place} has ${strange}`);
    }
    if (!drawing.mayHaveOtherPages && pagesOf(drawing.path) !== PAGES) note(`${drawing.place} has other pages`);
  }
}

/** Drawings with unsaved work are there before the others: which of one name comes first isn't known. */
async function learnTabs() {
  do {
    for (const plan of plans) {
      await show(plan);
      await wait(3000); // drafts are laid over the markups of the file
      plan.tab = await app.evaluate(FRONT_TAB);
      plan.told = await toldOfSaving();
    }
  } while (new Set(plans.map(({ tab }) => tab)).size < plans.length);
}

const toldOfSaving = () => app.evaluate(`document.querySelector(".save-status")?.innerText ?? ""`);

async function start() {
  app = await openApp({ files: [...plans, levels[0]].map(({ path }) => path), userData });
  await app.waitFor(`document.querySelectorAll("[role=tab][title^=plan]").length === ${plans.length}`, 60_000);
  await learnTabs();
  await command("Open as a set");
  await app.waitFor(`document.querySelector(".set-rows .list-row") !== null`, 30_000);
  await app.waitFor(`${FRONT_TAB} === "${levels[0].tab}"`); // a new set goes to its first sheet
  for (const level of levels) {
    await goTo(level);
    await wait(2000);
    level.told = await toldOfSaving();
  }
  for (const { place, told, isChanged } of drawings)
    if (!isChanged && /draft|unsaved/i.test(told)) note(`${place} was saved, and is told "${told}"`);
}

await buildIfChanged();
chooseSetFiles();
const PAGES = pagesOf(drawings[0].path);
console.log(`Seed ${seedText}, ${minutes} minutes, in ${folder}`);
const end = Date.now() + Number(minutes) * 60_000;
let rounds = 0;
await start();
try {
  for (; Date.now() < end; rounds++) {
    log = [];
    for (let steps = 15 + pick(15); steps > 0; steps--) {
      const drawing = oneOf(drawings);
      await goTo(drawing);
      const step = oneOf([...Object.keys(STEPS), "text", "comment"]);
      log.push(`${drawing.place}: ${step}`);
      if (process.env.VERBOSE) console.log(new Date().toISOString().slice(11, 19), log.at(-1));
      await STEPS[step](drawing);
      if (pick(2) === 0) await leave();
    }
    if (pick(3) === 0) await saveSet();
    for (const drawing of drawings) if (pick(2) === 0) await save(drawing);
    await wait(2000);
    log.push("everything is killed");
    await app.crash();
    checkFiles();
    await start();
  }
} catch (error) {
  note(`The run broke off: ${error.message}`);
} finally {
  await app.crash().catch(() => {});
}
console.log(`${rounds} rounds, ${typed} words; ${faults.length} faults.`);
if (faults.length === 0) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
process.exitCode = faults.length > 0 ? 1 : 0;
