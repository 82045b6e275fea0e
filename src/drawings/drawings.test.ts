/*
 * Plays random sessions against a disk in memory and compares the application with a model of its
 * own. After a step the model is held against the open tabs; then the drafts are copied, and files
 * of open drawings are opened once more from that copy, as after a power cut. Random numbers come
 * from one seeded generator, so a seed names a session. Faults noticed inside calls of the
 * application are gathered and thrown at the next cut. Drafts and stores are shared between
 * sessions, so a session has to stop its page and clear the drafts before the next starts.
 */
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { desktopHooks, libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { SaveAnswer } from "@app/state/saveQuestion";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { groupBy } from "@quorvel/core/groupBy";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DraftStorage, draftStorage } from "./drafts/draftStorage";
import { readKeptWork } from "./drafts/draftTexts";
import { MemoryDurableStore } from "./drafts/memoryStore";
import { pageWay } from "./drafts/pageWays";
import { draftKeyForOpening } from "./save-state/draftPlaces";
import { markupsWithWork, putMarkups } from "./save-state/layingOver";
import { onSaved } from "./save-state/runSave";
import { installSaveWatch } from "./save-state/saveWatch";
import { activate, close, installTabs } from "./tabs/drawingTabs";
import { contentOf, encode, lineOf, lock, type Mark, mended, plainOf, TestDisk } from "./testDisk";
import { drawings, isKnown, marksOf, markupOf, nameOf, type PageWorld, TestPage } from "./testPage";
import { installTimeline } from "./undo-timeline/timeline";
import { undo } from "./undo-timeline/undoing";

/**
 * vi.mock is lifted above the imports, so the function that it hands out has to be lifted as well;
 * a plain const would not exist yet.
 */
const ask = vi.hoisted(() => vi.fn<(drawingName: string) => Promise<SaveAnswer>>());
vi.mock("@app/state/saveQuestion", () => ({ askToSave: ask }));

/*
 * People draw, save, change tabs and edit pages faster than anything ends; writes fail; other programs write too. After
 * every step the power is cut: what lies on the disk and in the drafts has to give back all that was drawn.
 */

/** What a person sees: the page and value of each markup, by its id. */
type Seen = Map<string, string>;
/** What a person may find when they open a file again after the power was cut. */
interface Waiting {
  readonly path: string;
  readonly file: string;
  readonly seen: Seen;
  readonly pages: readonly string[];
}
/** What undo takes back: a change of the pages, or what a markup was before; undefined when it wasn't there. */
type Step = "pages" | { readonly id: string; readonly before: string | undefined };
/** What the test knows of a drawing, beside the application. */
interface Known {
  readonly mayOpenWith: readonly Waiting[];
  readonly pages: readonly string[];
  /** Of the pages, as they were when it was opened. */
  readonly pageIds: readonly string[];
  /** Every file that it has read or written, and those that the person agreed to replace. */
  readonly files: Set<string>;
  readonly agreed: Set<string>;
  seen: Seen;
  /** Markups that went with their page. */
  readonly aside: Seen;
  /** The last one is undone first. */
  steps: Step[];
  typed: string;
  wasRead: boolean;
  /** Pages were edited in the moment of reading: what they had isn't known. */
  isUnsure: boolean;
  /** What the last whole save, and the one under way, should hold. */
  saved: string;
  picture: string;
}

const pageOf = (value: string) => value.split(":")[0];
const plain = (file: string) => plainOf(mended(file));
const text = (seen: Seen) =>
  Array.from(seen, ([id, value]) => `${id}=${value}`)
    .sort()
    .join(" ");
/**
 * Page indexes become page names, so that a markup keeps its value when pages move: with pages a1
 * to a4, the mark ["a-own", 2, "0"] is seen as a3:0.
 */
const seenIn = (pages: readonly string[], marks: readonly Mark[]): Seen =>
  new Map(marks.filter(isKnown).map(([id, page, value]) => [id, `${pages[page]}:${value}`]));
const on = (pages: readonly string[], seen: Seen): Seen =>
  new Map([...seen].filter(([, value]) => pages.includes(pageOf(value))));
/**
 * One line to compare by. Four pages of a, typed 0 and that one mark give "a1,a2,a3,a4 0
 * a-own=a3:0"; text sorts the markups, so the order of the map doesn't count.
 */
const told = (pages: readonly string[], typed: string, seen: Seen) => `${pages} ${typed} ${text(seen)}`;
const toldBy = (file: string) => {
  const { pages, typed, markups } = contentOf(plain(file));
  return told(pages, typed, seenIn(pages, markups));
};
const ownOf = (path: string, file: string): Waiting => {
  const { pages, markups } = contentOf(plain(file));
  return { path, file: mended(file), seen: seenIn(pages, markups), pages };
};
/**
 * setImmediate is left out of the faked timers, so this hands the turn to pending work without
 * moving the faked clock.
 */
const tick = () => new Promise((done) => setImmediate(done));

/** Drafts as they lie there at this moment. */
async function copyOf(storage: DraftStorage): Promise<MemoryDurableStore> {
  const copy = new MemoryDurableStore();
  for (const key of await storage.keys("")) {
    const { draft, journal } = await storage.read(key);
    if (draft) await copy.putDraft(key, draft);
    await copy.appendJournal(key, journal);
  }
  return copy;
}

/** What a file shows with its drafts when it is opened after everything else is gone. */
async function reopened(path: string, file: string, drafts: DraftStorage, held: Set<string>): Promise<Seen> {
  const { pages, markups } = contentOf(plain(file));
  const drawing = makeDrawing({ name: nameOf(path), bytes: encode(plain(file)), pageIds: newPageIds(pages.length) });
  drawing.store.put(markups.filter(isKnown).map(markupOf), { origin: "import" });
  if (nameOf(path) !== "big") {
    // The keys taken so far are handed in, so that a second drawing of the same path can be given
    // other drafts than the first.
    const key = await draftKeyForOpening(drawing.name, [encode(file)], {
      home: path,
      storage: drafts,
      heldKeys: () => held,
    });
    held.add(key);
    const work = readKeptWork(await drafts.read(key));
    const way = pageWay(drawing.pageIds, drawing.pageIds);
    const result = work && markupsWithWork(drawing, work, way, new Set());
    if (result) putMarkups(drawing, result);
  }
  return seenIn(pages, marksOf(drawing.store));
}

/** No file is moved away: what was drawn on it comes to no equal one. */
libraryHooks.hasFile = async () => true;

/**
 * The names steer the session: one that starts with locked gets a secret, one with signed in it a
 * byte range, and big is reopened without a look at its drafts.
 */
const KINDS = ["a", "b", "locked", "signed", "lockedSigned", "big", "x/copy", "y/copy"];
/**
 * The chance that a step of that name fails. What isn't listed has 0 and can't fail, though asking
 * still uses up a random number.
 */
const RISKS: Record<string, number> = { append: 0.1, copy: 0.1, answer: 0.05, bytes: 0.2, "own markups": 0.03 };
const stats: Record<string, number> = {};
const count = (what: string) => {
  stats[what] = (stats[what] ?? 0) + 1;
};

/** The page lives three times: it is killed twice, and goes on with what lies there. */
async function run(seed: number, steps: number): Promise<void> {
  let state = seed * 7919;
  // Needs exact products: a state below 2 ** 32 times 1664525 stays below 2 ** 53, which a larger
  // multiplier might not. Seed 1 starts at 7919, moves to 1310375810 and gives about 0.305. One
  // call more or less shifts the choices that follow, so an old seed then plays another session.
  const next = () => {
    state = (state * 1664525 + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
  const pick = (n: number) => Math.floor(next() * n);
  const one = <T>(list: readonly T[]): T => list[pick(list.length)];
  const fault = (what: string) => new Error(`seed ${seed}: ${what}`);
  const faults: Error[] = [];

  const paths = KINDS.filter(() => next() < 0.3);
  if (paths.length === 0) paths.push(one(KINDS));
  const known = new Map<Drawing, Known>();
  const waiting: Waiting[] = [];
  const sent: { path: string; file: string; drawing: Drawing }[] = [];
  /** Changed by others or redacted; and left while the test couldn't know what was there. */
  const changed = new Set<string>();
  const unsure = new Set<string>();
  const redacted = new Set<Drawing>();
  /** Save As is under way: the person has picked a file to replace. */
  const pickedFor: Drawing[] = [];
  // The write call doesn't tell its drawing, so the last one built is taken for it.
  let built: Drawing | null = null;
  let isOver = false;

  // ---- The world: random pauses, mishaps and answers
  const pagesOf = (drawing: Drawing) => {
    // Looked up by id, since places change: if the second of a1 to a4 is gone, this gives a1, a3,
    // a4.
    const { pages, pageIds } = know(drawing);
    return drawing.pageIds.map((id) => pages[pageIds.indexOf(id)]);
  };
  const shown = (drawing: Drawing) => seenIn(pagesOf(drawing), marksOf(drawing.store));
  const world: PageWorld = {
    async pause(what, drawing) {
      // The picture is taken before the pause, because what is drawn while the file is being built
      // isn't expected in that save.
      if (what === "build") know(drawing!).picture = told(pagesOf(drawing!), know(drawing!).typed, shown(drawing!));
      if (what === "answer" && !isOver) checkSaved(drawing!);
      // From 1 to 3 ticks for rendering and 1 to 8 otherwise, as the loop also runs at 0.
      for (let n = pick(what === "render" ? 3 : 8); n >= 0; n--) await tick();
      if (what === "build") built = drawing!;
    },
    fails(what) {
      const isFailing = next() < (RISKS[what] ?? 0);
      if (isFailing && what === "bytes") know(frontDrawing()!).steps = []; // the page edit is taken back
      return isFailing;
    },
    async agrees(drawing) {
      await this.pause("question");
      const isAgreed = next() < 0.5;
      count(`replace: ${isAgreed}`);
      // After a no, an earlier yes counts no more, and replacing the file would be a fault.
      if (!isAgreed) know(drawing).agreed.clear();
      return isAgreed;
    },
  };
  ask.mockImplementation(async (name) => {
    await world.pause("question");
    const answer = one(["save", "discard", "cancel"] as const);
    count(`unsaved: ${answer}`);
    // The question tells just a name, so any open drawing that has it may be meant. If one was
    // discarded whose markups weren't read, later openings under that name aren't compared with
    // the model.
    for (const drawing of drawings().filter((other) => other.name === name)) {
      const isRead = know(drawing).wasRead && drawing.ownMarkups === "read";
      if (answer === "discard" && !isRead) unsure.add(name);
    }
    return answer;
  });
  // Looks up page when called: it is declared further down and replaced after a kill.
  desktopHooks.save = (within) => page.save(undefined, within);

  let disk = new TestDisk(world, new Map());
  for (const path of paths) {
    const name = nameOf(path);
    const secret = path.startsWith("locked") ? "secret" : "";
    const pages = [1, 2, 3, 4].map((page) => `${secret}${name}${page}`);
    // cutPower counts on the strange one lying on the second page: it has to be there exactly as
    // long as that page is.
    const markups: Mark[] = [
      [`${name}-own`, 2, "0"],
      [`strange-${name}`, 1, "0"],
    ];
    const signed = /signed/i.test(path) ? "/ByteRange[0 1]" : undefined;
    const first = lineOf({ pages, typed: `${secret}0`, markups, signed });
    disk.files.set(path, secret ? lock(first) : first);
  }
  const firstFiles = new Map(disk.files);

  // ---- What the person should see
  const know = (drawing: Drawing): Known => {
    // Has to be called first while token, digest and pages are still those of the opening;
    // otherwise edited pages would be taken for the original ones. The digest on this disk is the
    // whole text of the file, which is why it can be parsed.
    const before = known.get(drawing);
    if (before) return before;
    const path = drawing.token!;
    const file = drawing.seen!.digest;
    const { pages, typed } = contentOf(plain(file));
    // Equal copies may get each other's drafts.
    const fits = waiting.filter((other) => other.path === path && other.file === mended(file));
    const its: Known = {
      ...{ mayOpenWith: fits.length > 0 ? fits : [ownOf(path, file)], pages, typed, pageIds: drawing.pageIds },
      ...{ files: new Set([mended(file)]), agreed: new Set(), seen: new Map(), aside: new Map(), steps: [] },
      ...{ wasRead: false, isUnsure: false, saved: toldBy(file), picture: toldBy(file) },
    };
    known.set(drawing, its);
    return its;
  };
  const look = () => {
    const front = frontDrawing();
    const isUndoable = front !== null && know(front).steps.length > 0;
    if (appStore.get().history.canUndo !== isUndoable) throw fault(`undo in ${front?.token} should be ${isUndoable}`);
    for (const { drawing, dirty } of viewerStore.get().tabs.tabs) {
      const its = know(drawing);
      const pages = pagesOf(drawing);
      // Deleting while going through a Map is allowed, and delete gives true here, so one
      // expression moves the entry. Expected markups go aside with their page and come back when
      // the page does.
      const swap = (from: Seen, to: Seen, moves: (page: string) => boolean) => {
        for (const [id, value] of from) if (moves(pageOf(value)) && from.delete(id)) to.set(id, value);
      };
      swap(its.seen, its.aside, (page) => !pages.includes(page));
      swap(its.aside, its.seen, (page) => pages.includes(page));
      if (dirty !== isUnsaved(drawing)) throw fault(`the tab of ${drawing.token} tells ${dirty}`);
      if (drawing.ownMarkups === "unread") continue;
      const now = shown(drawing);
      if (!its.wasRead) checkOpened(drawing, its, now);
      // Once unsure, the drawing stays so, and what it shows is taken over at every look.
      if (its.isUnsure) its.seen = now;
      if (text(now) !== text(its.seen)) {
        throw fault(`${drawing.token} shows\n  ${text(now)}\n  not ${text(its.seen)}`);
      }
    }
  };
  const checkOpened = (drawing: Drawing, its: Known, now: Seen) => {
    const pages = pagesOf(drawing);
    // What the person drew before the reading ended is already expected; the rest has to come from
    // the file or its drafts.
    const found = new Map([...now].filter(([id]) => !its.seen.has(id)));
    const { path, file } = ownOf(drawing.token!, drawing.seen!.digest);
    const left = its.mayOpenWith.filter(
      (other) => waiting.includes(other) || text(other.seen) === text(ownOf(path, file).seen),
    );
    const fits = left.length > 0 ? left : [ownOf(path, file)];
    // Compared on the pages that both have, since pages may be edited before the markups are read.
    const its1 = fits.find((other) => text(on(other.pages, found)) === text(on(pages, other.seen)));
    its.wasRead = true;
    its.isUnsure = pages.length < its.pages.length;
    its.seen = now;
    if (drawing.ownMarkups !== "read" || unsure.has(nameOf(path))) return;
    if (!its1) {
      throw fault(`${path} opens with ${text(found)}\n  not ${fits.map(({ seen }) => text(seen)).join(" or ")}`);
    }
    // Taken out once found, so that a second drawing can't answer for the same work.
    if (waiting.includes(its1)) waiting.splice(waiting.indexOf(its1), 1);
  };
  const checkSaved = (drawing: Drawing) => {
    const its = know(drawing);
    const { path, file } = sent.findLast((other) => other.drawing === drawing)!;
    if (disk.files.get(path) !== file) return;
    if (path === drawing.token) its.saved = its.picture;
    if (drawing.ownMarkups !== "read" || toldBy(file) === its.picture) return;
    // Only noted, since this runs inside a call of the application, where a throw would end up
    // instead of in the test; cutPower throws it.
    faults.push(fault(`${path} is saved as\n  ${toldBy(file)}\n  not ${its.picture}`));
  };

  // ---- The power is cut: what lies there, and what comes back?
  const cutPower = async () => {
    if (faults.length > 0) throw faults[0];
    for (const [path, file] of disk.files) {
      const first = firstFiles.get(path)!;
      if (path.includes("locked") && file.includes("secret")) throw fault(`${path} lies there unlocked`);
      if (changed.has(path)) continue;
      // Saving a signed file may add to its end but not change what was there before.
      if (/signed/i.test(path) && !file.startsWith(first)) throw fault(`${path} lost its signature`);
      const { pages, markups } = contentOf(plain(file));
      const isThere = markups.some(([id]) => id.startsWith("strange"));
      if (pages.includes(contentOf(plain(first)).pages[1]) !== isThere) {
        throw fault(`${path} lost a strange annotation`);
      }
    }
    const copy = new DraftStorage(await copyOf(draftStorage()));
    for (const key of await copy.keys("")) {
      if (JSON.stringify(await copy.read(key)).includes("secret")) throw fault("a secret lies in the drafts");
    }
    const open = drawings().filter((drawing) => known.has(drawing));
    for (const [token, same] of groupBy(open, (drawing) => drawing.token!)) {
      // After a Save As over an open drawing two have one file, and are looked at together. While one is being saved,
      // nobody knows yet which of them the file is.
      const isSettled = ({ drafts }: Drawing) => drafts.length === 1 && !changed.has(token);
      if (same.length > 1 && !same.every(isSettled)) continue;
      if (same.some(({ name, drafts }) => name === "copy" && drafts.length > 1)) continue;
      const held = new Set<string>();
      const got: Seen[] = [];
      for (const _ of same) got.push(await reopened(token, disk.files.get(token)!, copy, held));
      // Which drawing gets which drafts is open, so pairings are tried until one fits: with two
      // drawings and results A and B, first A for the first drawing and B for the second, then the
      // other way round.
      const areBack = (which: readonly Drawing[], from: readonly Seen[]): boolean =>
        which.length === 0 ||
        from.some((seen, n) => isBack(which[0]!, seen) && areBack(which.slice(1), from.toSpliced(n, 1)));
      if (areBack(same, got)) continue;
      const wanted = same.map((drawing) => text(know(drawing).seen));
      throw fault(`${token} lost\n  want ${wanted.join("\n       ")}\n  got  ${got.map(text).join("\n       ")}`);
    }
    count("power cuts");
  };
  const isBack = (drawing: Drawing, got: Seen): boolean => {
    const its = know(drawing);
    const file = disk.files.get(drawing.token!)!;
    if (!its.files.has(mended(file))) return true; // others replaced it
    // No drafts are read for big, so its file must be the one last seen, or hold what the last
    // whole save or the one under way should.
    if (drawing.name === "big") {
      if (drawing.ownMarkups === "failed") return true;
      return mended(file) === mended(drawing.seen!.digest) || [its.saved, its.picture].includes(toldBy(file));
    }
    const { pages, seen: own } = ownOf(drawing.token!, file);
    // What the file itself held isn't known to the model before it is read, so just the drawn
    // markups are asked for.
    if (drawing.ownMarkups !== "read") return [...on(pages, its.seen)].every(([id, value]) => got.get(id) === value);
    // What went with its page is there again with it.
    for (const [id, value] of its.aside) if (own.has(id) && pages.includes(pageOf(value)) && !got.has(id)) return false;
    // Both sides come down to the pages that file and drawing share: a page deleted in the drawing
    // but still in the file doesn't count.
    return text(on(pagesOf(drawing), got)) === text(on(pages, its.seen));
  };

  // ---- What people and others do
  let page = newPage();
  function newPage(): TestPage {
    // Bound before it is replaced, or the new function would call itself.
    const put = disk.files.set.bind(disk.files);
    disk.files.set = (path, file) => {
      const before = disk.files.get(path) ?? "";
      const its = sent.findLast((other) => other.path === path && other.file === file);
      // A write that was cut short or is still growing leaves the start of a sent file, and going
      // on from there needs no consent.
      const isPart = sent.some((other) => other.drawing === its?.drawing && other.file.startsWith(before));
      if (its && !isOver && !before.startsWith(file) && !isPart) {
        const { files, agreed } = know(its.drawing);
        if (!files.has(mended(before)) && !agreed.has(before)) {
          faults.push(fault(`${path} is replaced without a question`));
        }
      }
      return put(path, file);
    };
    const write = disk.write.bind(disk);
    disk.write = async (path, seen, file) => {
      // The same text again is taken for a repeated write of the drawing that sent it before, even
      // if another was built meanwhile.
      const again = sent.findLast((other) => other.file === file && drawings().includes(other.drawing));
      const drawing = again?.drawing ?? built!;
      const { files, agreed } = know(drawing);
      files.add(mended(file));
      sent.push({ path, file, drawing });
      if (changed.has(drawing.token!)) changed.add(path);
      if (pickedFor.includes(drawing)) agreed.add(seen);
      if (redacted.has(drawing) && plain(file).includes("strange")) faults.push(fault("redacted, and still there"));
      const answer = await write(path, seen, file);
      // What the disk found instead counts as agreed until the person says no, which clears it in
      // agrees.
      if (!answer.ok) agreed.add(answer.there);
      return answer;
    };
    return new TestPage(disk, world);
  }
  const doing = new Set<Promise<unknown>>();
  const start = (what: string, work: Promise<unknown>) => {
    doing.add(work);
    void work.then((done) => count(`${what}: ${!!done}`)).finally(() => doing.delete(work));
  };
  const settle = async () => {
    // At least 60 ticks, even with nothing in doing, because work may go on that no promise there
    // stands for; after 600, anything still under way counts as hanging.
    for (let n = 0; n < 600 && (doing.size > 0 || n < 60); n++) {
      await tick();
      if (!isOver) look();
    }
    if (doing.size > 0) throw fault("hangs");
  };
  /** What was under way ends on a disk that nobody looks at any more. */
  const die = async () => {
    for (const drawing of drawings()) {
      const path = drawing.token!;
      const file = mended(disk.files.get(path)!);
      const isKnown = drawing.ownMarkups === "read" && known.has(drawing);
      // Where the markups weren't read, or a Save As was under way, the model can't tell what will
      // be found, so later openings under that name aren't compared with it.
      if (!isKnown || pickedFor.length > 0) unsure.add(nameOf(path));
      if (!isKnown || drawing.name === "big" || !know(drawing).files.has(file)) continue;
      waiting.push({ path, file, seen: know(drawing).seen, pages: pagesOf(drawing) });
    }
    // Copied before the settling below, in which old work still writes to the disk and the drafts.
    // Those writes come after the kill and must not be found by the next page.
    const files = new Map(disk.files);
    const drafts = await copyOf(draftStorage());
    isOver = true;
    await settle();
    await inTurn(async (turn) => page.stop(turn));
    await clearDrafts();
    const storage = draftStorage();
    for (const key of await drafts.keysWithDrafts("")) {
      const draft = await drafts.getDraft(key);
      if (draft) await storage.keep(key, draft);
      await storage.appendJournal(key, await drafts.readJournal(key));
    }
    isOver = false;
    built = null;
    disk = new TestDisk(world, files);
    page = newPage();
    count("killed");
  };
  const act = (step: number) => {
    const drawing = frontDrawing();
    const its = drawing && know(drawing);
    const tabs = drawings();
    // From 0 to 25. With a drawing in front, what has no branch of its own draws a markup: 12, 13
    // and 21 to 25, and also 9, 10 and 18 to 20 when their further condition isn't met.
    const what = pick(26);
    if (what <= 1 || (tabs.length === 0 && next() < 0.1)) {
      const path = one(paths);
      const open = tabs.find(({ token }) => token === path);
      start("open", open ? activate(open.id) : page.open(path, path === "big"));
    } else if (what <= 4 && tabs.length > 0) start("change tab", activate(one(tabs).id));
    else if (what <= 7 && tabs.length > 0) start("save", page.save());
    else if (what === 8 && tabs.length > 0) {
      const tab = one(tabs);
      start(
        "close",
        close(tab.id).then((done) => {
          if (done && isUnsaved(tab)) unsure.add(tab.name);
          return done;
        }),
      );
    } else if (what === 9 && next() < 0.2) start("save all", page.saveAll());
    else if (what === 10 && next() < 0.3) changeByOthers(one(paths), step);
    else if (what === 11) vi.advanceTimersByTime(pick(2000));
    else if (!drawing || !its) return;
    else if (what === 14) {
      // With 4 pages this is 0 to 4, and 4 takes nothing away. A drawing's last page is kept too.
      const gone = pick(drawing.pageIds.length + 1);
      const kept = drawing.pageIds.map((_, page) => page).filter((page, _, { length }) => length < 2 || page !== gone);
      start(
        "edit pages",
        page.editPages(next() < 0.3 ? kept.reverse() : kept, next() < 0.5).then((done) => {
          if (done) its.steps.push("pages");
          return done;
        }),
      );
    } else if (what === 15 || what === 16) for (let n = pick(8); n >= 0; n--) start("undo", undoLast(its));
    else if (what === 17) {
      // A locked drawing gets a typed text with the word that cutPower looks for in locked files
      // and in drafts.
      its.typed = `${drawing.lock ? "secret" : ""}${pick(3)}`;
      page.type(its.typed);
    } else if (what === 18 && drawing.store.size > 0) {
      const { id } = one(drawing.store.all());
      drawing.store.remove(id);
      its.steps.push({ id, before: its.seen.get(id) });
      its.seen.delete(id);
    } else if (what === 19 && next() < 0.5) {
      const there = [...disk.files.keys()].filter((path) => nameOf(path) === drawing.name);
      const to = next() < 0.7 ? `new${step}/${drawing.name}` : one(there);
      // A new path has no first file, yet cutPower compares with one, so it is held to that of its
      // drawing.
      if (!disk.files.has(to)) firstFiles.set(to, firstFiles.get(drawing.token!)!);
      pickedFor.push(drawing);
      start(
        "save as",
        page.save(drawing.id, undefined, to).finally(() => pickedFor.splice(pickedFor.indexOf(drawing), 1)),
      );
    } else if (what === 20 && next() < 0.2) {
      start(
        "redact",
        page.redact().then((done) => {
          if (done) {
            changed.add(drawing.token!);
            redacted.add(drawing);
            its.steps = [];
          }
          return done;
        }),
      );
    } else {
      if (drawing.writing) count("drawn while saving");
      const place = pick(drawing.pageIds.length);
      drawing.store.add(markupOf([`m${step}`, place, `${step}`]));
      its.steps.push({ id: `m${step}`, before: undefined });
      its.seen.set(`m${step}`, `${pagesOf(drawing)[place]}:${step}`);
    }
  };
  let isUndoing = false;
  /** Markups are back at once, however often the tab was changed. Pages take their time, and one undo waits for another. */
  const undoLast = async (its: Known): Promise<boolean> => {
    if (isUndoing) return undo();
    const last = its.steps.at(-1);
    if (last && last !== "pages") {
      its.steps.pop();
      if (last.before === undefined) its.seen.delete(last.id);
      else its.seen.set(last.id, last.before);
      return undo();
    }
    isUndoing = true;
    const isDone = await undo();
    isUndoing = false;
    if (isDone) {
      // Without a count, splice cuts to the end: steps added while the page undo was under way go
      // with it.
      its.steps.splice(its.steps.lastIndexOf("pages"));
      count("pages undone");
    }
    return isDone;
  };
  const changeByOthers = (path: string, step: number) => {
    if (disk.appending.has(path)) return;
    const file = mended(disk.files.get(path)!);
    const content = contentOf(plain(file));
    const theirs = lineOf({ ...content, markups: [...content.markups, [`other${step}`, 0, "x"]] });
    // Half of the time they append to the file, otherwise they replace it. Locked files start with
    // # here, and what others add to them is locked too.
    disk.files.set(path, (next() < 0.5 ? file : "") + (file.startsWith("#") ? lock(theirs) : theirs));
    changed.add(path);
    count("changed by others");
  };

  const endTimeline = installTimeline();
  const endSaved = onSaved((drawing) => {
    // Its pages were parts of a file that is another one now.
    const its = know(drawing);
    // Drops the steps up to the last change of pages: "pages", m3, "pages", m7 leaves m7. Without
    // such a change lastIndexOf gives -1, the slice starts at 0 and nothing is dropped.
    if (!drawing.bytes) its.steps = its.steps.slice(its.steps.lastIndexOf("pages") + 1);
  });
  try {
    for (let step = 0; step < steps; step++) {
      act(step);
      await tick();
      look();
      await cutPower();
      // With 100 steps this is after steps 34 and 69, counted from 0.
      if (step % 35 === 34) await die();
    }
    await settle();
    await cutPower();
    for (const drawing of drawings()) {
      const { token, seen, ownMarkups } = drawing;
      // Only where the drawing is saved and its file is still the last one seen does the file have
      // to tell the same as the model.
      if (isUnsaved(drawing) || ownMarkups !== "read" || disk.files.get(token!) !== seen!.digest) continue;
      expect(toldBy(seen!.digest)).toBe(told(pagesOf(drawing), know(drawing).typed, know(drawing).seen));
    }
  } finally {
    // Also done after a fault, or drafts and listeners of this session would reach the next seed.
    isOver = true;
    await settle();
    await inTurn(async (turn) => page.stop(turn));
    endTimeline();
    endSaved();
    await clearDrafts();
  }
}

async function clearDrafts(): Promise<void> {
  const storage = draftStorage();
  for (const key of await storage.keys("")) await storage.drop(key);
}

beforeAll(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  installSaveWatch();
  installTabs();
});
afterAll(() => {
  vi.useRealTimers();
});

/** RUNS=5000 FIRST=1 runs more, or one that failed again. */
test("nothing is lost, whatever overlaps and whenever the power is cut", async () => {
  const { RUNS = "150", FIRST = "1" } = process.env;
  const faults: string[] = [];
  // Seeds 1 to 150 by default, ending early after four faults. RUNS=1 FIRST=73 plays seed 73
  // alone.
  for (let seed = +FIRST; seed < +FIRST + +RUNS && faults.length < 4; seed++) {
    await run(seed, 100).catch((error: Error) => faults.push(error.stack ?? error.message));
  }
  if (process.env.RUNS) console.warn(stats);
  expect(faults.join("\n\n")).toBe("");
}, 600_000);
