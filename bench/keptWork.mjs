// node bench/keptWork.mjs [minutes] [seed]
// Works in the real window at random: types into every field that takes text, saves, quits, and ends the application, its
// browser or its page without a word, while other programs write the same files. After each end it looks whether what the
// header promised is there. Prints what was lost, with the steps that led to it.
import { spawnSync } from "node:child_process";
import { copyFileSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { PDFDocument } from "@cantoo/pdf-lib";
import { openApp } from "../scripts/appDriver.mjs";
import { buildIfChanged } from "../scripts/build.mjs";
import { encodePng } from "../scripts/screenPicture.mjs";
import { openLastComment, pressing, randomFrom, SHOW_COMMENTS, wordsIn } from "./randomWork.mjs";

const ROOT = join(import.meta.dirname, "..");
/** What was typed so long ago is in the drafts, whatever the header says. */
const IN_DRAFT_MS = 1000;
/**
 * Where drags may begin, in pixels of the window. A drag goes on 60 to the right and 30 down from
 * there.
 */
const PAGE = { left: 260, top: 160, width: 620, height: 360 };

/**
 * Without a seed the last five digits of the clock serve. The seed is printed at the start, so
 * that the same choices can be asked for again, though timing may still differ.
 */
const [minutes = "60", seedText = String(Date.now() % 100_000)] = process.argv.slice(2);
const { pick, oneOf } = randomFrom(Number(seedText));
const GIVEN_UP = "quits without saving";

const folder = mkdtempSync(join(tmpdir(), "quorvel-kept-"));
const userData = join(folder, "data");
const form = await makeForm();
const drawings = ["plan-a.pdf", "plan-b.pdf", "form.pdf"].map((name) => {
  const path = join(folder, name);
  if (name === "form.pdf") writeFileSync(path, form);
  else copyFileSync(join(ROOT, "samples", "sample-plan.pdf"), path);
  /** `words` are by now in the file, or wait to be: with the time when they were typed. */
  return { name, path, words: new Map(), reply: null };
});
/** What the person didn't want to save. */
const givenUp = new Set();
const faults = [];
/**
 * The steps of the current round, emptied when the next one begins. A fault is told with the last
 * 14 of them.
 */
let log = [];
let typed = 0;
let app = null;

const header = () => app.evaluate(`document.querySelector(".save-status")?.innerText ?? ""`);
const pressButton = (name) => app.evaluate(pressing(name));
/**
 * Tells whether there is such a field. The selector goes through JSON.stringify because its own
 * quotes would end the string in the page's script.
 */
const focus = (selector) =>
  app.evaluate(`(() => {
    const field = document.querySelector(${JSON.stringify(selector)});
    field?.focus();
    return field !== null;
  })()`);

/**
 * Opens the same files with the same user data as before, so that drafts left by the last end can
 * be found again.
 */
async function start() {
  app = await openApp({ files: drawings.map(({ path }) => path), userData });
  for (const { name } of drawings)
    await app.waitFor(`document.querySelector('[role=tab][title="${name}"]') !== null`, 60_000);
  await app.waitFor('document.querySelector(".page-nav") !== null', 60_000);
  await wait(1500);
}

async function show({ name }) {
  await app.evaluate(`document.querySelector('[role=tab][title="${name}"]').click()`);
  await app.waitFor(`document.querySelector('[role=tab][title="${name}"][aria-selected=true]') !== null`);
  await app.waitFor(`document.querySelector(".page-nav") !== null`);
  await app.stillPicture(); // the sheet comes after its tab
}

/**
 * The running number and the x keep words apart: word1x5 can't be a part of word11x5.
 */
const newWord = () => `word${++typed}x${pick(1000)}`;

/**
 * Only a word that its field has shown is expected later. After 5 s it counts as a fault, and the
 * further 15 s merely tell a late word from a lost one.
 */
async function type(drawing, word) {
  await app.type(`${word} `);
  // An input has a value; an editable element has none, so the default takes its textContent.
  const text = "(({ textContent, value = textContent }) => value)(document.activeElement)";
  // The keys may still be on their way.
  if (!(await app.waitFor(`${text}?.includes("${word}")`, 5000).catch(() => false))) {
    const where = await app.evaluate(`document.activeElement.outerHTML.slice(0, 300)`);
    const isLate = await app.waitFor(`${text}?.includes("${word}")`, 15_000).catch(() => false);
    note(drawing, `${word} was ${isLate ? "late in" : "not taken by"} its field, ${where}`);
    return;
  }
  drawing.words.set(word, { at: performance.now(), isSaved: false });
}

/** A press on the sheet at random, and a drag from there. */
async function drawWith(tool) {
  await app.evaluate("document.activeElement?.blur()"); // Escape would drop a comment
  for (const _ of [1, 2]) await app.key("Escape");
  await app.key(tool);
  const [x, y] = [PAGE.left + pick(PAGE.width), PAGE.top + pick(PAGE.height)];
  await app.drag([x, y], [x + 30, y + 15], [x + 60, y + 30]);
}

/** A sheet with fields at its lower end. */
async function makeForm() {
  const file = await PDFDocument.create();
  const page = file.addPage([1191, 842]);
  // Eight fields, 135 apart and 120 wide: the last goes from 1005 to 1125 on a sheet of 1191. The
  // "form field" step picks among the same eight.
  for (let count = 0; count < 8; count++) {
    const field = file.getForm().createTextField(`field ${count}`);
    field.addToPage(page, { x: 60 + 135 * count, y: 40, width: 120, height: 24 });
  }
  return file.save();
}

/**
 * The keys are what the main loop picks from and logs. Each step gets the drawing in front, and
 * several just return where the element they need isn't there.
 */
const STEPS = {
  async "form field"(drawing) {
    // The field is picked here and not in the page, so the seed governs it. In a drawing without
    // fields nothing is typed.
    const isThere = await app.evaluate(`(() => {
      const fields = document.querySelectorAll(".qv-field input");
      fields[${pick(8)}]?.focus();
      return fields.length > 0;
    })()`);
    if (isThere) await type(drawing, newWord());
  },
  async "text box"(drawing) {
    await drawWith("t");
    if (!(await app.waitFor("document.activeElement.isContentEditable", 5000).catch(() => false)))
      return note(drawing, "no text box to type into");
    for (let count = 1 + pick(3); count > 0; count--) {
      await type(drawing, newWord());
      await wait(pick(2000));
    }
  },
  async comment(drawing) {
    await drawWith("r");
    await openLastComment(app);
    if (!(await pressButton("Add comment"))) return;
    await wait(200);
    if (!(await focus('[contenteditable][aria-label="Comment"]'))) return;
    await type(drawing, newWord());
    if (pick(2) === 0) await type(drawing, newWord());
  },
  async name(drawing) {
    await drawWith("r");
    await openLastComment(app);
    await app.evaluate(`document.querySelector(".comment[aria-current] .comment-main")?.focus()`);
    await app.key("F2");
    if (await app.waitFor(`document.activeElement?.ariaLabel === "Markup name"`, 1000).catch(() => false))
      await type(drawing, newWord());
  },
  // The reply is typed but not sent, so it is kept apart from the words expected in the file. A
  // later reply to the same drawing takes its place, and findReply looks for the last one.
  async reply(drawing) {
    await drawWith("r");
    await openLastComment(app);
    if (!(await focus('[contenteditable][aria-label="Reply"]'))) return;
    const word = newWord();
    await app.type(word);
    if (await app.evaluate(`document.activeElement.textContent.includes("${word}")`))
      drawing.reply = { word, at: performance.now() };
    else note(drawing, `${word} was not taken by the reply's field`);
  },
  async save(drawing) {
    await save(drawing);
  },
  async "another program writes"({ path }) {
    // Writes a neighbour first and renames it over the drawing, so the application finds a whole
    // file in its place, not one half written.
    const other = `${path}.other`;
    spawnSync("qpdf", [path, other]); // its warnings tell of nothing that matters here
    renameSync(other, path);
  },
  async "another tab"() {},
};

/** Markups of a file that another program wrote since are offered, as soon as those of the file are there. */
async function restoreOffered() {
  if (!(await pressButton("Draft"))) return false;
  // The expression presses the button and tells whether it could, so waiting for it presses
  // Restore as soon as it is there.
  await app.waitFor(pressing("Restore"));
  await app.waitFor(`document.querySelector(".draft-offer") === null`);
  return true;
}

async function save(drawing) {
  await app.key("ctrl+s");
  const end = Date.now() + 20_000;
  // The save begins a moment after the key.
  for (let times = 0, text = ""; times < 4; times = /^Saved \d/.test(text) ? times + 1 : 0) {
    if (Date.now() > end) return note(drawing, `can't be saved: ${text}`);
    await wait(500);
    await pressButton("Replace");
    // Restored markups aren't in the file yet, so they need a save of their own.
    if (await restoreOffered()) await app.key("ctrl+s");
    text = await header();
  }
  const there = wordsIn(drawing.path);
  for (const [word, kept] of drawing.words) {
    if (there(word)) kept.isSaved = true;
    else note(drawing, `${word} isn't in the file, and the header says it is saved`);
  }
}

/**
 * Doesn't wait for the picture, so callers needn't either, and the screen may have moved on a
 * little. The picture's number is taken before the fault is added: the first is fault-1.png.
 */
function note(drawing, what) {
  const picture = join(folder, `fault-${faults.length + 1}.png`);
  faults.push(`${drawing.name}: ${what}. See ${picture}.\n    ${log.slice(-14).join("; ")}`);
  console.log(faults.at(-1));
  app.picture().then(
    (screen) => writeFileSync(picture, encodePng(screen)),
    () => {}, // the application has just ended
  );
}

/**
 * All descendants, each process before its own children, read from Linux's /proc. Of "812 815 "
 * the empty last piece has to go, since Number would make it process 0.
 */
const processesOf = (id) =>
  readFileSync(`/proc/${id}/task/${id}/children`, "latin1")
    .split(" ")
    .filter(Boolean)
    .map(Number)
    .flatMap((child) => [child, ...processesOf(child)]);
const isNamed = (id, pattern) => pattern.test(readFileSync(`/proc/${id}/cmdline`, "latin1"));
const kill = (ids) => {
  for (const id of ids) process.kill(id, "SIGKILL");
};

/** Each tells whether the person gave up what wasn't saved. */
const ENDS = {
  async "everything is killed"() {
    await app.crash();
  },
  async "the browser is killed"() {
    // Of the processes with this option the first is taken, which can't be a descendant of another
    // in the list.
    kill(
      processesOf(app.hostId)
        .filter((id) => isNamed(id, /remote-debugging-pipe/))
        .slice(0, 1),
    );
    await wait(500);
    await app.close();
  },
  async "the page crashes"() {
    kill(processesOf(app.hostId).filter((id) => isNamed(id, /--type=renderer/)));
    await wait(500);
    await app.crash();
  },
  async "the shell is killed"() {
    kill([app.hostId]);
    await app.ended;
    await app.close();
  },
  async "the system ends it"() {
    // SIGTERM, unlike SIGKILL, lets the application finish its work. It has 20 s for that before
    // it is closed anyway.
    process.kill(app.hostId, "SIGTERM");
    await Promise.race([app.ended, wait(20_000)]);
    await app.close();
  },
  "quits and saves": () => quit("Save"),
  [GIVEN_UP]: () => quit("Don't save"),
};

/** From the right. */
const ANSWERS = ["Save", "Cancel", "Don't save"];

/**
 * Looks twice a second, for up to 40 s, whether the dialog is on the screen, and clicks the answer
 * there. It is found in the picture because it isn't part of the page.
 */
async function quit(answer) {
  await app.key("ctrl+q");
  let isOver = false;
  // A promise can't be asked whether it is settled, so a flag tells the loop.
  void app.ended.then(() => {
    isOver = true;
  });
  for (const end = Date.now() + 40_000; !isOver && Date.now() < end; await wait(500)) {
    const question = questionIn(await app.picture());
    // Buttons are 116 pixels apart, counted from the right edge: "Save" is 62 from it, "Cancel"
    // 178 and "Don't save" 294.
    if (question) await app.click(question.right - 62 - 116 * ANSWERS.indexOf(answer), question.bottom - 24);
    await pressButton("Replace").catch(() => {}); // another program has written the file
  }
  if (!isOver) note({ name: "The window" }, `didn't close after "${answer}"`);
  await app.close();
}

/** The system's own dialog is the only thing that has so much of its grey. */
function questionIn({ width, height, pixels }) {
  const [across, down] = [[], []];
  for (let y = 300; y < height - 200; y++) {
    for (let x = 400; x < width - 400; x++) {
      // Three bytes for each pixel, row after row.
      const at = (y * width + x) * 3;
      if (pixels[at] !== 246 || pixels[at + 1] !== 245 || pixels[at + 2] !== 244) continue;
      across.push(x);
      down.push(y);
    }
  }
  // Fewer pixels than an area of 200 by 100 are taken for something else of that colour.
  if (across.length < 20_000) return null;
  // Not Math.max(...numbers): so many arguments could overflow the stack.
  const last = (numbers) => numbers.reduce((most, number) => Math.max(most, number), 0);
  return { right: last(across), bottom: last(down) };
}

/**
 * Ends the application, compares the file with what the header said, then starts again and checks
 * every drawing. The header and the time have to be read before the end, as they decide what must
 * have survived.
 */
async function endWith(how, front) {
  const told = await header();
  const now = performance.now();
  log.push(`${how} (${told})`);
  await ENDS[how]();
  // The header speaks for the drawing in front, so only its file is checked here, before a restart
  // can write to it.
  if (/^Saved/.test(told) || how === "quits and saves") {
    const there = wordsIn(front.path);
    for (const word of front.words.keys()) if (!there(word)) note(front, `${word} isn't in the file after "${told}"`);
  }
  if (how === GIVEN_UP) {
    for (const drawing of drawings) drawing.reply = null; // its markup may be gone
    // Unsaved words of all the drawings are given up at once, since the answer holds for the whole
    // window. From here on it is a fault if one comes back.
    for (const { words } of drawings) for (const [word, { isSaved }] of words) if (!isSaved) givenUp.add(word);
  }
  await start();
  for (const drawing of drawings) {
    await show(drawing);
    await wait(3000); // drafts are laid over the markups of the file
    await restoreOffered();
    await findReply(drawing, now);
    // A copy, because words that needn't be there are taken out before the save, which would note
    // them as lost. They are looked for afterwards all the same.
    const before = new Map(drawing.words);
    // An unsaved word typed 400 ms before the end may be lost; one typed 1500 ms before it must be
    // there, unless it was given up.
    const isLate = (word, { at, isSaved }) => givenUp.has(word) || (!isSaved && now - at < IN_DRAFT_MS);
    for (const [word, kept] of before) if (isLate(word, kept)) drawing.words.delete(word);
    await save(drawing);
    const there = wordsIn(drawing.path);
    for (const [word] of before)
      if (givenUp.has(word) && there(word)) note(drawing, `${word} is back, and was given up`);
    // What came a moment too late may be there all the same.
    for (const [word, kept] of before) if (there(word)) drawing.words.set(word, { ...kept, isSaved: true });
    for (const [word] of drawing.words) if (!there(word)) drawing.words.delete(word); // told once
  }
}

/**
 * Looks for a reply once, and not at all if it was typed less than IN_DRAFT_MS before the end. It
 * opens each comment marked as having an unsent reply, until a field holds the word.
 */
async function findReply(drawing, now) {
  const { reply } = drawing;
  drawing.reply = null;
  if (!reply || now - reply.at < IN_DRAFT_MS) return;
  await app.evaluate(SHOW_COMMENTS);
  await app.waitFor(`document.querySelector(".comment") !== null`).catch(() => {}); // told below
  const isThere = await app.evaluate(`(async () => {
    for (const row of document.querySelectorAll(".comment .comment-main")) {
      if (!row.querySelector('[title="Reply not sent"]')) continue;
      row.click();
      await new Promise((done) => setTimeout(done, 300));
      const field = document.querySelector('[contenteditable][aria-label="Reply"]');
      if (field?.textContent.includes(${JSON.stringify(reply.word)})) return true;
    }
    return false;
  })()`);
  if (!isThere) note(drawing, `the half reply ${reply.word} is gone`);
}

await buildIfChanged();
console.log(`Seed ${seedText}, ${minutes} minutes, in ${folder}`);
const end = Date.now() + Number(minutes) * 60_000;
const counts = new Map();
await start();
try {
  // The time is checked between rounds, so the last round is finished even if it goes beyond the
  // end.
  while (Date.now() < end) {
    log = [];
    let front = drawings[0];
    for (let steps = 2 + pick(5); steps > 0; steps--) {
      // The first step of a round has to show its drawing, since the checks after a restart leave
      // the last one in front. Later steps change the drawing about one time in three.
      if (pick(3) === 0 || log.length === 0) {
        front = oneOf(drawings);
        await show(front);
      }
      const step = oneOf(Object.keys(STEPS));
      log.push(`${front.name} ${step}`);
      if (process.env.VERBOSE) console.log(log.at(-1));
      await STEPS[step](front);
      await wait(pick(2500));
    }
    const how = oneOf(Object.keys(ENDS));
    counts.set(how, (counts.get(how) ?? 0) + 1);
    await endWith(how, front);
  }
} catch (error) {
  const picture = join(folder, "end.png");
  writeFileSync(picture, encodePng(await app.picture()));
  faults.push(`The run broke off: ${error.message}`);
  console.log(faults.at(-1), log.join("; "), `See ${picture}.`);
} finally {
  await app.crash().catch(() => {});
}
console.log(
  `${typed} words, ${[...counts].map(([how, count]) => `${how}: ${count}`).join(", ")}; ${faults.length} faults.`,
);
// After a fault the folder stays, with the pictures and the files as they were left.
if (faults.length === 0) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
process.exitCode = faults.length > 0 ? 1 : 0;
