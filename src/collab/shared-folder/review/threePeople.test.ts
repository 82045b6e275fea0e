/*
 * Lets three reviewers act at random on folders that are synchronised only now and then, and
 * checks that they end up alike. Changes travel from a store to its folder by a pass, and from
 * there to the other computers by a sync, so people often work on outdated versions. After the
 * random steps everybody meets several times; then texts, stacking and files must have settled.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { random, Synchroniser, square, TestFolder, TestReviewer } from "./testReviewers";

beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 1), toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

const HOUR = 3_600_000;
/** In the last ones a page is loaded again without a markup that somebody else has changed, or that has become a copy. */
const SEEDS = [...Array.from({ length: 60 }, (_, seed) => seed + 1), 270_112, 271_985];

test.each([
  ["three people", [0, 1, 2]],
  ["a person in two windows and another one", [0, 0, 2]],
])("whatever %s do, nothing is lost and nothing doubled", async (_, computers) => {
  for (const seed of SEEDS) {
    const pick = random(seed);
    const cloud = new Synchroniser();
    const inFile = [square("file", "file"), { ...square("file2", "file2", "Ann Lee"), createdAt: Date.now() + 1 }];
    // Two have the same name, and each has a clock of their own.
    const folders = computers.map(() => new TestFolder());
    const people = ["Ann Lee", "Ann Lee", "Боб"].map((name, place) => {
      // Computers 0, 1 and 2 are an hour slow, right and an hour fast. With [0, 0, 2] the first
      // two reviewers share folder and clock, as two windows do.
      const computer = computers[place]!;
      return new TestReviewer(name, `w${place}`, folders[computer]!, (computer - 1) * HOUR, inFile);
    });
    // The sync before the pass brings what others wrote, the one after it hands out the answer.
    // The first person hears of the last one's news only in the next round, so one round is not
    // enough.
    const meet = async () => {
      for (const [place, one] of people.entries()) {
        cloud.sync(one.folder, `PC${place}`);
        await one.pass();
        cloud.sync(one.folder, `PC${place}`);
      }
    };
    const live = new Set(["file", "file2"]);
    const log: string[] = [];
    // Who wrote each text, to tell whether a markup's present version is somebody's own.
    const makers = new Map<string, TestReviewer>();
    /**
     * Their review has yet to start again: until then it only follows what they do to their own markups, and not in another
     * window.
     */
    const reloaded = new Set<TestReviewer>();
    const pass = async (one: TestReviewer) => {
      reloaded.delete(one);
      await one.pass();
    };
    for (const one of people) await one.pass();
    for (let step = 0; step < 25; step++) {
      const place = pick(3);
      const one = people[place]!;
      const text = `t${step}`;
      const what = ["draw", "draw", "change", "change", "erase", "reload", "pass", "sync"][pick(8)]!;
      // Picked once, so that the markup can be looked up again after a pass that may have changed
      // the store. In an empty store the index is NaN and there is no markup.
      const chosen = pick(100);
      const markupNow = () => one.drawing.store.all()[chosen % one.drawing.store.size];
      const isOwn = makers.get(markupNow()?.contents ?? "") === one;
      const isAlone = computers.filter((computer) => computer === computers[place]).length === 1;
      // After a reload with drafts, only a change to their own version on a computer of their own
      // may come before the next pass.
      if (/change|erase/.test(what) && reloaded.has(one) && !(isOwn && isAlone)) await pass(one);
      const markup = markupNow();
      // Reads like "1 change m4=t4>t7,": the person, the step, the markup with its text, and the
      // new text.
      log.push(`${place} ${what} ${markup?.id}=${markup?.contents}>${text},`);
      if (what === "draw") one.draw(`m${step}`, text);
      else if (what === "change" && markup) one.change(markup.id, { contents: text });
      else if (what === "erase" && markup) one.erase(markup.id);
      else if (what === "sync") cloud.sync(one.folder, `PC${place}`);
      else await pass(one);
      // The branch above has already made a pass, so the folder has their work before the page
      // goes.
      if (what === "reload") {
        const hasDrafts = pick(2) === 0;
        one.reload(hasDrafts);
        if (hasDrafts) reloaded.add(one);
        else await one.pass();
      }
      if (markup && /change|erase/.test(what)) live.delete(markup.contents);
      if (what === "draw" || (markup && what === "change")) {
        live.add(text);
        makers.set(text, one);
      }
    }
    for (let round = 0; round < 4; round++) await meet();
    const expected = [...live].sort().join(" ");
    expect(
      people.map(({ sheet }) => sheet),
      `seed ${seed}: ${log.join(" ")}`,
    ).toEqual(people.map(() => expected));
    // Copies must have the same ids and places for everybody, too.
    const stackings = people.map(({ drawing }) => drawing.store.ids);
    expect(stackings, `seed ${seed}: ${log.join(" ")}`).toEqual(people.map(() => stackings[0]));
    // One more round must leave each file as it is, or the computers would keep answering each
    // other.
    const before = people.map(({ folder }) => [...folder.files]);
    await meet();
    expect(people.map(({ folder }) => [...folder.files])).toEqual(before); // and then there is rest
  }
});
