/*
 * Plays random sessions of three windows over one folder whose reads and writes are held back, and
 * checks that all sheets end with the same expected texts. The seed decides what happens, so a
 * failing run can be repeated from the number in its message. A window's passes queue in its
 * turns, and goOn lets one waiting read or write proceed, so other steps can fall into the middle
 * of a pass. Alongside, the test keeps the expected texts, the file as last saved and the windows
 * that may save.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SavedMarks } from "./savedVersions";
import { random, square, TestFolder, TestReviewer } from "./testReviewers";

// Only Date is faked: promises and setImmediate, on which goOn relies, run as usual.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 1), toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

/** In the last ones the drawing's file and the folder have different copies of one markup. */
const SEEDS = [...Array.from({ length: 150 }, (_, seed) => seed + 1), 1832, 2164, 3011, 3326, 3671, 5146, 5387];
/** Without what is known of versions that drafts have brought back, markups were lost here, or stood twice. */
const SEEDS_WITH_ENDS = [10, 63, 280, 331, 420, 1758, 2793, 3130];
const STEPS = 30;
/**
 * One entry is picked per step, so repeats are weights: "go" has 4 chances in 13, "draw" has 1.
 */
const STEPS_TAKEN = [
  ...["draw", "change", "change", "erase", "pass", "pass", "go", "go", "go", "go", "save", "reload"],
  "change file", // in a program that takes no part
];

/** Each read and write waits until it may go on. */
class SlowFolder extends TestFolder {
  override readonly files: TestFolder["files"];
  readonly #waiting: (() => void)[] = [];

  constructor(shared: TestFolder) {
    super();
    this.files = shared.files;
    // Both are fields of the instance, not methods, so they are taken from it and wrapped. They
    // look up this.files when called, and so reach the shared map.
    const { list, write } = this;
    this.list = () => this.#turn().then(list);
    this.write = (name, text) => this.#turn().then(() => write(name, text));
  }

  #turn(): Promise<void> {
    return new Promise((resolve) => this.#waiting.push(resolve));
  }

  override async read(name: string): Promise<string> {
    await this.#turn();
    return super.read(name);
  }

  /**
   * Releases the one that has waited longest, then yields so that the promises behind it can run
   * on to their next wait. With nobody waiting it only yields.
   */
  async goOn(): Promise<void> {
    this.#waiting.shift()?.();
    await new Promise(setImmediate);
  }
}

/** A window of the application. Those of one person take turns in the folder. */
class SlowWindow {
  #pass: Promise<void> | null = null;

  constructor(
    readonly reviewer: TestReviewer<SlowFolder>,
    readonly turns: { last: Promise<void> },
  ) {}

  /**
   * Ignored while a pass of this window is queued or running. A queued one counts as busy at once,
   * though it reads nothing before its turn.
   */
  start(): void {
    if (this.#pass) return;
    this.#pass = this.turns.last.then(() => this.reviewer.pass());
    this.turns.last = this.#pass;
    void this.#pass.then(() => {
      this.#pass = null;
    });
  }

  get isBusy(): boolean {
    return this.#pass !== null;
  }
}

test.each([
  ["however slow the folder is", SEEDS, STEPS_TAKEN],
  ["when pages end and drafts bring everything back", SEEDS_WITH_ENDS, ["end", "end", ...STEPS_TAKEN]],
])(
  "two windows of one person, another one and somebody with the file alone lose nothing %s",
  async (_, seeds, steps) => {
    for (const seed of seeds) {
      const pick = random(seed);
      const folder = new TestFolder();
      let saved: readonly Annotation[] = [square("file", "file"), square("file2", "file2", "Ann Lee")];
      let savedMarks: SavedMarks = new Map();
      const annsTurns = { last: Promise.resolve() };
      const windows = ["Ann Lee", "Ann Lee", "Боб"].map((name, place) => {
        const reviewer = new TestReviewer(name, `w${place}`, new SlowFolder(folder), 0, saved);
        return new SlowWindow(reviewer, place < 2 ? annsTurns : { last: Promise.resolve() });
      });
      // Serves all folders in turn, since a window may be queued behind another one's pass.
      const rest = async () => {
        while (windows.some(({ isBusy }) => isBusy)) for (const { reviewer } of windows) await reviewer.folder.goOn();
      };
      // Without the first rest, start would be ignored in a busy window, whose pass may have read
      // the folder too early.
      const passNow = async (one: SlowWindow) => {
        await rest();
        one.start();
        await rest();
      };
      // The first pass shares what only this window has, because the reload keeps just the file's
      // markups. The second fetches the rest from the folder.
      const openAgain = async (one: SlowWindow) => {
        await passNow(one);
        Object.assign(one.reviewer, { fileMarkups: saved, savedMarks });
        one.reviewer.reload(false);
        await passNow(one);
      };
      for (const one of windows) await passNow(one);

      /** The others would be asked whether they want to replace the file. */
      const haveFile = new Set(windows);
      // Texts that must stand in the end. Each step has its own, so if two windows change "file"
      // unknown to each other in steps 4 and 7, "file" goes and both t4 and t7 are expected.
      const live = new Set(["file", "file2"]);
      for (let step = 0; step < STEPS; step++) {
        const one = windows[pick(3)]!;
        const { reviewer } = one;
        const { store, heldIds } = reviewer.drawing;
        const [text, markup] = [`t${step}`, store.all()[pick(100) % Math.max(1, store.size)]];
        const what = steps[pick(steps.length)]!;
        if (what === "pass") one.start();
        else if (what === "go") await reviewer.folder.goOn();
        else if (what === "draw") reviewer.draw(`m${step}`, text);
        else if (what === "change" && markup) reviewer.change(markup.id, { contents: text });
        else if (what === "erase" && markup) reviewer.erase(markup.id);
        else if (what === "save" && haveFile.has(one)) {
          // Earlier saved markups stay if this drawing doesn't hold their ids. One that is held
          // but no longer in the store drops out of the file.
          saved = [...store.all(), ...saved.filter(({ id }) => !heldIds.has(id))];
          savedMarks = new Map([...[...savedMarks].filter(([id]) => !heldIds.has(id)), ...reviewer.marksToSave]);
          await passNow(one);
        } else if (what === "reload") {
          await openAgain(one);
          haveFile.add(one);
        } else if (what === "end") {
          // No pass may be under way while the drawing is replaced.
          await rest();
          reviewer.reload(true);
        } else if (what === "change file" && saved.length > 0) {
          const chosen = saved[pick(saved.length)]!;
          const changed = { ...chosen, contents: text, modifiedAt: Date.now() };
          // Versions are told apart by whole seconds, so the next change must not fall into this
          // one.
          vi.setSystemTime(Date.now() + 1000);
          saved = saved.map((other) => (other === chosen ? changed : other));
          haveFile.clear();
          live.delete(chosen.contents);
          live.add(text);
        }
        // Mostly they are shared before a page ends.
        if (steps.includes("end") && /^(draw|change|erase)$/.test(what) && pick(20) > 0) await passNow(one);
        // The markup was taken before the step, so it still has the text that was replaced.
        if (markup && /^(change|erase)$/.test(what)) live.delete(markup.contents);
        if (what === "draw" || (markup && what === "change")) live.add(text);
      }
      for (const one of windows) await openAgain(one);
      for (let round = 0; round < 4; round++) for (const one of windows) await passNow(one);
      const sheets = windows.map(({ reviewer }) => reviewer.sheet);
      // A set has each text once, while a sheet repeats the text of a doubled markup, so this
      // finds losses and doublings alike.
      expect(sheets, `seed ${seed}`).toEqual(sheets.map(() => [...live].sort().join(" ")));
    }
  },
);
