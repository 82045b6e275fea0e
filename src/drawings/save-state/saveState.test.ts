/*
 * Checks that work on a drawing outlives a crash, a full disk, a failed save or a change of its
 * file, and that the badge's state tells the truth meanwhile. The usual path is to lay kept drafts
 * over with `openDrawing`, change the store and note it with `draw`, let the fake clock run with
 * `rest`, then compare what storage holds (`kept`) with what the person is told (`state`). The
 * save watch, the clock and the storage are shared by all tests, while `drawing` is made anew for
 * each. A test that keeps anything under another key than `KEY`, or leaves a file behind,
 * therefore has to remove it itself.
 */
import { TYPED_VALUES } from "@app/adapter/markups/exchange/drawingElements";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteChange, noteSaved, noteUndoable, tabOf } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { Typing } from "@app/state/drawing/typing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import {
  libraryHooks,
  pageTextHooks,
  redactionCheckHooks,
  type TypedPageText,
} from "@app/state/engine-access/hooks/commandHooks";
import { type PageActions, setPageActions } from "@app/state/engine-access/pageActions";
import { answerPassword, pendingPassword } from "@app/state/engine-access/passwordPrompt";
import { keepWhenTypingEnds } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { REDACT_KEYS } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { Failure, FileToken } from "@quorvel/core/bridge/files";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { makeElement } from "@quorvel/core/guardedXml";
import { typedValuesText } from "@quorvel/forms/fields/typedValues";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { encryptCopy } from "@quorvel/pdf/security/document-security/encryptCopy";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { draftKey } from "../drafts/draftKeys";
import { draftStorage } from "../drafts/draftStorage";
import { readKeptWork } from "../drafts/draftTexts";
import { listKeptFiles, openKeptFile } from "../drafts/keptFiles";
import { doubtDrafts } from "../drafts/wantedDrafts";
import { forgetChangedPages, noteNewDrawing, openNewAgain, openWithChangedPages } from "./changedPages";
import { keeperOf } from "./draftKeeper";
import { draftKeyForOpening, keepRedactionMarks } from "./draftPlaces";
import { runSave, type SavedFile } from "./runSave";
import { saveBadge } from "./saveBadge";
import { type KeepingProgress, type SaveTarget, saveState } from "./saveState";
import {
  discardDraft,
  dropDrafts,
  installSaveWatch,
  isDraftOffered,
  keepAllDrafts,
  refreshSaveTarget,
  restoreDraft,
} from "./saveWatch";

/**
 * Tests that list the kept places ask for the prefix "plan.pdf|", so this key shows up among them
 * until it is dropped.
 */
const KEY = "plan.pdf|1|a";
/**
 * The id is given, not generated, so that drafts, journals and stores can be compared by it. The
 * box of 9 by 9 at the origin matters in the test about a turned sheet.
 */
const markup = (id: string) =>
  createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }, { idGenerator: () => id });

/**
 * Some tests put another drawing here. The helpers read the variable when they are called, so they
 * follow the change, and so does `afterEach`.
 */
let drawing: Drawing;
const show = (shown: Drawing | null) => inTurn((turn) => setFrontDrawing(shown, turn));
const ids = () => drawing.store.all().map(({ id }) => id);
const state = () => saveState.get().state;
/**
 * Longer than the pause after which a draft is written. The async form also lets promises settle
 * between timers, without which a write in several steps would stop halfway.
 */
const rest = () => vi.advanceTimersByTimeAsync(2000);
/**
 * Reduces storage to ids. The draft becomes the names in its XFDF, or null if there is none. A
 * journal entry holds either one change with an `id` or a batch under `markups`, and both end up
 * in one flat list.
 */
const kept = async () => {
  const { draft, journal } = await draftStorage().read(KEY);
  return {
    draft: draft && (draft.xfdf.match(/name="\w+"/g) ?? []).join(" "),
    journal: journal.flatMap((change) => ("id" in change ? change.id : change.markups.map(({ id }) => id))),
  };
};
/**
 * Changing the store isn't enough here: `noteChange` is what counts it as unsaved work. After
 * `openWithHistory` tests add to the store directly instead, since its listener notes changes
 * already.
 */
function draw(id: string): void {
  drawing.store.add(markup(id));
  noteChange(drawing);
}

// The fake clock has to be there before the watch is installed, so that timers it sets run on that
// clock.
beforeAll(() => {
  vi.useFakeTimers();
  setCurrentAdapter(fakeAdapter());
  installSaveWatch();
});
// The drawing has no token, as in a browser, where older drafts are offered instead of laid over
// at once. Tests that need the other way set one.
beforeEach(async () => {
  const pageIds = newPageIds(1);
  drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds, drafts: [{ key: KEY, pageIds }] });
  await show(drawing);
});
// Mocks go first, so that storage works again for the clean-up. The drop comes after the rest, so
// that what a late timer still wrote under `KEY` goes as well.
afterEach(async () => {
  vi.restoreAllMocks();
  // Other hooks, such as `hasFile` or those for page text and redaction checks, aren't cleared
  // here: a test that sets them has to unset them.
  for (const hook of ["fromLibrary", "fileOf", "saveBack"] as const) libraryHooks[hook] = undefined;
  await show(null);
  drawing.drafts = [];
  await rest();
  await draftStorage().drop(KEY);
});
/**
 * Left to the test rather than done in `beforeEach`, so that older drafts can be put into storage,
 * or something drawn, beforehand.
 */
const openDrawing = () => draftHooks.layOver?.(drawing);

// One millisecond is enough for the journal, while the draft is still null. After the rest the
// draft holds both markups and the journal is empty: a whole draft takes the place of the entries
// it covers.
test("each change is in the journal at once, and in the draft a moment later", async () => {
  await openDrawing();
  draw("a");
  draw("b");
  await vi.advanceTimersByTimeAsync(1);
  expect(await kept()).toEqual({ draft: null, journal: ["a", "b"] });
  expect(state().kind).toBe("pending");
  await rest();
  expect(await kept()).toEqual({ draft: 'name="a" name="b"', journal: [] });
  expect(state().kind).toBe("saved");
});

/** Follows the drawing as the engine does, with each change a step. Gives undo and redo, which tell whether it is unsaved then. */
async function openWithHistory() {
  const { store } = drawing;
  // Imported markups stand for those that the file itself has. The listener below skips this
  // origin, so they don't make the drawing unsaved.
  store.put([markup("own"), markup("other")], { origin: "import" });
  drawing.ownMarkups = "read";
  await openDrawing();
  store.events.on("change", ({ origin }) => origin !== "import" && noteChange(drawing));
  // With a window of 0 no two changes melt into one step, so the tests can count one undo for each
  // change.
  const history = new MarkupHistory(store, { windowMs: 0 });
  const step = (direction: "undo" | "redo") => () => {
    history[direction]();
    // Comes after the history has moved the store: the keeper compares what is there now with what
    // was saved, and `isUnsaved` then gives the result.
    keeperOf(drawing).stepped();
    return isUnsaved(drawing);
  };
  return { store, undo: step("undo"), redo: step("redo") };
}

/**
 * Announces the bytes before it answers, as a real save does before it writes. A failure thus
 * comes after the announcement, too.
 */
const saveAs = (answer: SavedFile | Failure) =>
  runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([1])]);
    return answer;
  });

// Three changes take three undos, and only the last one reaches the saved state: true, true,
// false. The save after the redo moves that state to "with a", so from then on undo makes the
// drawing unsaved and redo makes it saved again.
test("undo and redo back to what was saved leave nothing to save", async () => {
  const { store, undo, redo } = await openWithHistory();
  store.add(markup("a"));
  store.update("own", { contents: "Door" });
  store.remove("own");
  expect([undo(), undo(), undo()]).toEqual([true, true, false]);
  await rest();
  expect([state().kind, drawing.saves, await kept()]).toEqual(["idle", 0, { draft: null, journal: [] }]);
  expect(redo()).toBe(true);
  await saveAs({ ok: true });
  expect([undo(), redo()]).toEqual([true, false]);
});

test("nothing of thousands of markups stays behind once undo has brought them back", async () => {
  const { store, undo } = await openWithHistory();
  const many = Array.from({ length: 1500 }, (_, index) => markup(`m${index}`));
  store.put(many, { origin: "import" });
  store.clear();
  // Time for the removal of all the markups to be kept, so that the undo has something in storage
  // to take back.
  await vi.advanceTimersByTimeAsync(1000);
  // They are kept once they are painted.
  vi.stubGlobal("document", Object.assign(new EventTarget(), { visibilityState: "visible" }));
  expect(undo()).toBe(false);
  await rest();
  vi.unstubAllGlobals();
  expect(await kept()).toEqual({ draft: null, journal: [] });
});

// Goes through what is compared besides the markups the person changes: the bytes, the order of
// the pages, the page a markup lies on, and the elements beside the markups. Each is changed and
// put back, and the drawing has to be unsaved in between and saved after.
test("a drawing whose pages and scales are as they were saved again has nothing to save", async () => {
  let beside = [makeElement("scales", [], ["1:50"])];
  setCurrentAdapter(fakeAdapter({ elementsBesideMarkups: () => beside }));
  const { store, undo } = await openWithHistory();
  const isUnsavedAfter = (change: () => unknown) => {
    change();
    // Notes a change that can be compared with the saved state. A plain `noteChange`, used at the
    // end of this test, can't be taken back that way.
    noteUndoable(drawing);
    keeperOf(drawing).stepped();
    return isUnsaved(drawing);
  };
  const { bytes, pageIds } = drawing;
  const scale = (text: string) => () => {
    beside = [makeElement("scales", [], [text])];
  };
  expect(isUnsavedAfter(() => Object.assign(drawing, { bytes: new Uint8Array(2) }))).toBe(true);
  // The bytes are the same object again but the ids are in a new array, so the page order has to
  // be compared by its content.
  expect(isUnsavedAfter(() => Object.assign(drawing, { bytes, pageIds: [...pageIds] }))).toBe(false);
  const own = store.get("own")!;
  const move = (page: number) => () => store.put([{ ...own, page }], { origin: "import" });
  expect([isUnsavedAfter(move(1)), isUnsavedAfter(move(0))]).toEqual([true, false]);

  await saveAs({ ok: true });
  expect([isUnsavedAfter(scale("1:100")), isUnsavedAfter(scale("1:50"))]).toEqual([true, false]);
  store.add(markup("a"));
  // Putting the scale back doesn't help while "a" is still there. Only the undo that removes "a"
  // makes everything equal to what was saved.
  expect([isUnsavedAfter(scale("1:100")), isUnsavedAfter(scale("1:50")), undo()]).toEqual([true, true, false]);
  noteChange(drawing); // of something that nobody compares
  expect([isUnsavedAfter(scale("1:100")), isUnsavedAfter(scale("1:50"))]).toEqual([true, true]);
  setCurrentAdapter(fakeAdapter());
});

// In each case a markup is added, something else happens, and the markup is undone. The store may
// look as before, but the drawing has to stay unsaved because of the other event. A full save then
// ends the case, so that the next one starts from a saved drawing.
test("undo leaves a drawing unsaved as long as its file may lack something", async () => {
  const { store, undo } = await openWithHistory();
  const typing = new Typing(drawing, "own");
  // Does nothing until the case of a save that is being written puts its `resolve` here. Later
  // cases call that again, which has no effect on a promise that is settled.
  let answer = (_: SavedFile) => {};
  const cases: Record<string, () => unknown> = {
    "a page scale": () => noteChange(drawing),
    "another order": () => store.reorder("own", "front"),
    "a comment that is being typed": () => typing.typed((before) => updateAnnotation(before, { contents: "Do" })),
    "what others did meanwhile": () => store.put([markup("theirs")], { origin: "import" }),
    "a save that is being written": async () => {
      // Not awaited, as it ends only when `answer` is called after the undo. The millisecond lets
      // the save begin.
      void runSave(drawing, () => new Promise<SavedFile>((resolve) => (answer = resolve)));
      await vi.advanceTimersByTimeAsync(1);
    },
    "a save that failed": () => saveAs({ ok: false, error: "The share doesn't answer." }),
    "My documents, which may have it already": () => {
      // Stays last among the cases: the hook remains set until `afterEach`, and in any case after
      // it the drawing would be unsaved for this reason instead of its own.
      libraryHooks.fromLibrary = () => true;
    },
  };
  for (const [name, happens] of Object.entries(cases)) {
    store.add(markup("b"));
    await happens();
    expect(undo(), name).toBe(true);
    answer({ ok: true });
    typing.end();
    await saveAs({ ok: true });
    expect(isUnsaved(drawing), name).toBe(false);
  }
});

// The undo takes back "b" alone, which leaves the ids the drawing was opened with. Still it isn't
// saved, because "read late" came from the file and was removed here: comparing with the first
// state alone would lose that removal.
test("undo doesn't take a drawing for saved that lacks what came from its file meanwhile", async () => {
  const { store, undo } = await openWithHistory();
  store.add(markup("a"));
  store.put([markup("read late")], { origin: "import" });
  store.remove(["a", "read late"]);
  store.add(markup("b"));
  expect([undo(), ids()]).toEqual([true, ["own", "other"]]);
});

test("what is drawn right after an undo is kept, also while a draft is being written", async () => {
  const { store, undo, redo } = await openWithHistory();
  let write = () => {};
  const keep = draftStorage().keep.bind(draftStorage());
  // Holds the first write of a draft until `write` is called; later ones go through to the real
  // `keep`, which was bound before the spy took its place.
  vi.spyOn(draftStorage(), "keep").mockImplementationOnce(async (...draft) => {
    await new Promise<void>((resolve) => (write = resolve));
    return keep(...draft);
  });
  store.add(markup("a"));
  await rest();
  // Both steps happen while the draft with "a" is held. The undo reaches the saved state, which
  // could make that draft look needless, and the redo needs it again.
  expect([undo(), redo()]).toEqual([false, true]);
  write();
  await vi.advanceTimersByTimeAsync(100);
  expect(await kept()).toMatchObject({ draft: 'name="own" name="other" name="a"' });
});

// Typed text goes to storage but not to the store until it is committed: the draft says "Door"
// while the store still says "". Three inputs leave one journal entry. Typing ends here without a
// commit, so the draft has to go back to the empty contents.
test("what is being typed is in the journal within a second, and in the draft when the person rests", async () => {
  await openDrawing();
  draw("a");
  await rest();
  const typing = new Typing(drawing, "a");
  const typed = async () => {
    const work = readKeptWork(await draftStorage().read(KEY));
    return [work?.markups.get("a")?.contents, drawing.store.get("a")?.contents];
  };
  for (const text of ["D", "Do", "Door"]) typing.typed((markup) => updateAnnotation(markup, { contents: text }));
  await vi.advanceTimersByTimeAsync(500);
  expect([await typed(), (await kept()).journal]).toEqual([["Door", ""], ["a"]]);
  await rest();
  expect([await typed(), (await kept()).journal, state().kind]).toEqual([["Door", ""], [], "saved"]);
  typing.end();
  await rest();
  expect(await typed()).toEqual(["", ""]);
});

// An updater that gives null tells that the box has nothing worth keeping. That outweighs the
// entry which `draw` made, so the box is absent from the kept work until its first letter is
// typed.
test("a crash brings back no text box that was empty until then", async () => {
  await openDrawing();
  draw("a");
  const typing = new Typing(drawing, "a");
  const cameBack = async () => readKeptWork(await draftStorage().read(KEY))?.markups.get("a")?.contents;
  typing.typed(() => null);
  await vi.advanceTimersByTimeAsync(500);
  expect(await cameBack()).toBeUndefined();
  typing.typed((markup) => updateAnnotation(markup, { contents: "D" }));
  await vi.advanceTimersByTimeAsync(500);
  expect(await cameBack()).toBe("D");
});

// The older draft can't be overwritten before the person has answered, so new markups go to the
// journal beside it and count as saved there. A change without a markup has no such place and
// gives the error. Restoring puts the old markups before the new ones, and the next rest writes a
// single draft of both.
test("in a browser older drafts wait for the person's answer, and nothing takes their place", async () => {
  await draftStorage().keep(KEY, { name: "plan.pdf", at: 5, seq: 1, xfdf: writeXfdf([markup("old")]) });
  await openDrawing();
  expect([isDraftOffered(), saveState.get().draft, ids()]).toEqual([true, { name: "plan.pdf", at: 5 }, []]);
  draw("new");
  await rest();
  expect(await kept()).toEqual({ draft: 'name="old"', journal: ["new"] });
  expect(state().kind).toBe("saved");
  noteChange(drawing); // a scale, say: only a whole draft would hold it
  await rest();
  expect(state()).toEqual({ kind: "error", message: "an older draft has to be restored or discarded first" });

  await restoreDraft();
  expect([isDraftOffered(), ids()]).toEqual([false, ["old", "new"]]);
  await rest();
  expect([await kept(), state().kind]).toEqual([{ draft: 'name="old" name="new"', journal: [] }, "saved"]);
});

// The draft and the entry "older" were there before, while "early" and "new" are of this sitting;
// "early" was even drawn before the drafts were laid over. `dropDrafts` may take only the latter
// two, since the person hasn't answered about the older ones.
test("what the person doesn't want to save doesn't come back with an older draft", async () => {
  await draftStorage().keep(KEY, { name: "plan.pdf", at: 5, seq: 1, xfdf: writeXfdf([markup("old")]) });
  await draftStorage().appendJournal(KEY, [{ seq: 2, id: "older", xfdf: writeXfdf([markup("older")]) }]);
  draw("early");
  await openDrawing();
  draw("new");
  await rest();
  expect(await kept()).toEqual({ draft: 'name="old"', journal: ["older", "early", "new"] });
  await dropDrafts(drawing);
  expect(await kept()).toEqual({ draft: 'name="old"', journal: ["older"] });
});

test("changed pages are kept with all that lies on them, until they are saved", async () => {
  await openDrawing();
  const disk = new Uint8Array([1]);
  Object.assign(drawing, { disk: { bytes: disk, plain: disk, from: drawing.bytes } });
  // Opens the file as after a crash. `open` makes a drawing of two pages out of whatever bytes it
  // is handed, and the result is null if no changed pages are to be opened in place of the file.
  const reopened = async (isKnown: boolean, file = disk) => {
    const open = async (bytes: Uint8Array, key: string) => {
      const pageIds = newPageIds(2);
      return makeDrawing({ name: "plan.pdf", bytes, pageIds, drafts: [{ key, pageIds }] });
    };
    return openWithChangedPages(file, KEY, isKnown, open);
  };
  expect(await reopened(true)).toBeNull();

  const [page] = drawing.pageIds;
  // A new page goes before the only one there was, so the old page is now at index 1. The
  // expectations below about `pageIds` rest on that.
  Object.assign(drawing, { bytes: new Uint8Array([2, 2]), pageIds: [...newPageIds(1), page] });
  const keep = vi.spyOn(draftStorage(), "keep");
  draw("new");
  await rest();
  await rest();
  // The page can end at any moment: what lies on the copy is there before the file's draft leads to it.
  const written = keep.mock.calls.map(([key, { changedPages }]) => [key === KEY, changedPages !== undefined]);
  // The key differs from `KEY` in the first write, which is for the copy of the pages, and only
  // the second write, to the file's own draft, names changed pages. The other order would leave a
  // draft that points to a copy without its markups.
  expect(written.slice(0, 2)).toEqual([
    [false, false],
    [true, true],
  ]);
  const back = (await reopened(false))!;
  expect([back.bytes, back.disk?.bytes, isUnsaved(back)]).toEqual([new Uint8Array([2, 2]), disk, true]);
  // The drafts of the file go on, and count its pages.
  expect(back.drafts.map(({ key, pageIds }) => [key === KEY, pageIds])).toEqual([
    [true, [back.pageIds[1]]],
    [false, back.pageIds],
  ]);
  expect((await draftStorage().read(back.drafts[1].key)).draft?.xfdf).toMatch('name="new"');
  expect(await reopened(false, new Uint8Array([3]))).toBeNull(); // a stranger of the same name

  // Back in the old order, but turned.
  Object.assign(drawing, { bytes: new Uint8Array([4, 4]), pageIds: drawing.drafts[0].pageIds });
  noteChange(drawing);
  await rest();
  await rest();
  expect((await reopened(true))?.bytes).toEqual(new Uint8Array([4, 4]));

  await runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([2, 2])]);
    return { ok: true };
  });
  await rest();
  // After the save the file has the pages itself, so neither the lead to a copy nor the copy may
  // remain.
  expect([await reopened(true), await (await draftStorage().durable).listFiles()]).toEqual([null, []]);
});

// The trailer's first ID is "AB", which ties the file to the draft called former, though its key
// was made for other content. The stranger has the same name but the ID "CD" and must be left
// alone. Plain drafts are offered over the file. Those that belong to changed pages can't lie on
// it, so their copy opens beside it.
test("what was made on a file that somebody else has changed since is offered, or opens beside it", async () => {
  const file = new TextEncoder().encode("%PDF-1.7 trailer << /ID [<AB> <02>] >> %%EOF");
  const storage = draftStorage();
  const durable = await storage.durable;
  const former = { name: "plan.pdf", at: 5, seq: 1, xfdf: writeXfdf([markup("old")]), documentId: "AB" };
  await storage.keep("plan.pdf|8|stranger", { ...former, documentId: "CD" });
  await storage.keep("plan.pdf|9|former", former);
  const key = await draftKeyForOpening("plan.pdf", file);
  expect(key).toBe("plan.pdf|9|former");
  const { pageIds } = drawing;
  drawing = makeDrawing({ name: "plan.pdf", bytes: file, token: "t", pageIds, drafts: [{ key: key!, pageIds }] });
  await show(drawing);
  expect(saveState.get().target).toBe("none"); // nobody reads "Saved" before
  // The target stays "none" until the person has answered, although the drawing has a token by
  // now.
  await openDrawing();
  expect([isDraftOffered(), ids()]).toEqual([true, []]);
  discardDraft();
  expect(saveState.get().target).toBe("file");
  await show(null);
  drawing.drafts = [];

  const openBytes = vi.fn(async (..._: Parameters<PageActions["openBytes"]>) => null);
  setPageActions({ openBytes } as Partial<PageActions> as PageActions);
  await durable.putFile({ id: "pages 1", name: "plan.pdf", size: 1, at: 5 }, new Uint8Array([7]));
  const changedPages = { file: "pages 1", pages: [0], of: "former", count: 1 };
  await storage.keep("plan.pdf|9|former", { ...former, changedPages });
  // The key is now the file's own, not the former one, so that new drafts don't mix with those of
  // the changed pages. The copy goes to `openBytes` instead.
  expect(await draftKeyForOpening("plan.pdf", file)).toBe(draftKey("plan.pdf", [file]));
  await vi.waitFor(() => expect(openBytes.mock.lastCall?.[0]).toEqual(new Uint8Array([7])));
  expect((await listKeptFiles()).map(({ id }) => id)).toEqual(["pages 1"]); // until it is saved
  expect([...(await storage.keys("plan.pdf|"))]).toEqual(["plan.pdf|8|stranger"]);
  // Neither of these is under `KEY`, so `afterEach` would leave them for the next tests.
  await storage.drop("plan.pdf|8|stranger");
  await durable.deleteFile("pages 1");
});

// With `of` null nobody can tell whether the pages belong to the picked file. `open` isn't called
// and the draft leaves the file's key, but the copy has to survive: it is listed as a new drawing,
// to be opened by itself.
test("changed pages that don't tell of which file open in a tab of their own when one is picked", async () => {
  const durable = await draftStorage().durable;
  const changedPages = { file: "pages 2", pages: [0], of: null, count: 1 };
  await durable.putFile({ id: "pages 2", name: "plan.pdf", size: 1, at: 5 }, new Uint8Array([7]));
  await draftStorage().keep(KEY, { name: "plan.pdf", xfdf: "<xfdf/>", at: 5, seq: 1, changedPages });
  const open = vi.fn();
  expect(await openWithChangedPages(new Uint8Array([1]), KEY, false, open)).toBeNull();
  expect([open.mock.calls, (await draftStorage().read(KEY)).draft]).toEqual([[], null]);
  expect(await listKeptFiles()).toMatchObject([{ id: "pages 2", isNew: true }]);
  await durable.deleteFile("pages 2");
});

test("changed pages are copied at once, those that follow quickly together, and a full disk is told", async () => {
  await openDrawing();
  const durable = await draftStorage().durable;
  const put = vi.spyOn(durable, "putFile");
  // Each turn gives the drawing new bytes, as an edit of its pages does, and lets 20 ms pass.
  const turn = async (byte: number) => {
    drawing.bytes = new Uint8Array([byte, byte]);
    noteChange(drawing);
    await vi.advanceTimersByTimeAsync(20);
  };
  await turn(1);
  await vi.advanceTimersByTimeAsync(1);
  expect([put.mock.calls.length, state().kind]).toEqual([1, "saved"]);
  // Three turns take 60 ms, too short for a copy of each. The count stays at 1 with the state
  // "pending", and the rest brings one more copy for all three.
  for (const byte of [2, 3, 4]) await turn(byte);
  expect([put.mock.calls.length, state().kind]).toEqual([1, "pending"]);
  await rest();
  expect([put.mock.calls.length, state().kind]).toEqual([2, "saved"]);

  put.mockRejectedValueOnce(new Error("the disk is full"));
  await turn(5);
  await rest();
  const message = "its changed pages are kept nowhere else (the disk is full)";
  expect(state()).toEqual({ kind: "error", message, isOnlyHere: true });
  // Nothing changes in these ten seconds, so the recovery comes from a retry. One file is listed,
  // as a newer copy takes the place of the one before.
  await vi.advanceTimersByTimeAsync(10_000); // there is room again
  expect([state().kind, (await durable.listFiles()).length]).toEqual(["saved", 1]);
  await dropDrafts(drawing);
  expect(await durable.listFiles()).toEqual([]);
});

// There is no file to fall back on, so the copy holds the whole drawing and is listed as new.
// Opened again, its drafts are laid over without a question, it counts as unsaved, and `disk` is
// null. A save ends the need for the copy.
test("a drawing that was made here is kept until it is saved", async () => {
  drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await show(drawing);
  noteNewDrawing(drawing, null);
  draw("a");
  await rest();
  await rest();
  const [{ id, name, isNew }, ...others] = await listKeptFiles();
  expect([name, isNew, others, state().kind]).toEqual(["plan.pdf", true, [], "saved"]);

  const { pageIds, bytes } = drawing;
  await show(null);
  // The id from the list leads back to the copy, and `openNewAgain` hands over the key under which
  // its drafts lie. Without that key "a" would not come back.
  drawing = await openNewAgain({ id, guard: null }, async (key) =>
    makeDrawing({ name, bytes: bytes!.slice(), pageIds, drafts: [{ key, pageIds }] }),
  );
  await show(drawing);
  await openDrawing();
  expect([ids(), isUnsaved(drawing), isDraftOffered(), drawing.disk]).toEqual([["a"], true, false, null]);
  await runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([1])]);
    return { ok: true };
  });
  await rest();
  expect(await listKeptFiles()).toEqual([]);
});

// The combined drawing is plain in memory, but its pages come from a protected file. The kept copy
// therefore has to ask for a password again, and the guard carries the name of the file whose
// password it is.
test("a new drawing that holds pages of a protected file is kept under that file's password", async () => {
  const opened = decryptWithPassword(protectWithPasswords(plainFile(SITE_PLAN), { openPassword: "a" }), "a");
  // Narrows the result, so that `bytes` and `lock` can be read below, and stops the test early
  // with the status if the sample didn't unlock.
  if (opened.status !== "unlocked") throw new Error(opened.status);
  setCurrentAdapter(fakeAdapter({ lockBytes: async (bytes, lock) => encryptCopy(bytes, lock!) }));
  drawing = makeDrawing({ name: "Combined.pdf", bytes: opened.bytes, pageIds: newPageIds(1) });
  await show(drawing);
  noteNewDrawing(drawing, { name: "contract.pdf", lock: opened.lock });
  await rest();
  await rest();
  const [{ id }] = await listKeptFiles();
  const copy = await (await draftStorage().durable).getFile(id);
  expect(decryptWithPassword(copy!.bytes).status).toBe("password");

  const openBytes = vi.fn(async (..._: Parameters<PageActions["openBytes"]>) => null);
  setPageActions({ openBytes } as Partial<PageActions> as PageActions);
  // Not awaited yet: it waits for the password, which is given two steps further down. Awaiting it
  // here would never end.
  const opening = openKeptFile(id);
  await vi.waitFor(() => expect(pendingPassword()?.name).toBe("contract.pdf"));
  answerPassword("a");
  await opening;
  const [bytes, name, options] = openBytes.mock.lastCall!;
  // The bytes are plain again, the drawing has its own name, and the guard is handed on, so that
  // the next copy can be locked, too.
  expect([decryptWithPassword(bytes).status, name, options?.newCopy?.guard?.name]).toEqual([
    ...["plain", "Combined.pdf", "contract.pdf"],
  ]);
  await dropDrafts(drawing);
  setCurrentAdapter(fakeAdapter());
});

// A single millisecond has to do for 3000 markups, and the draft is still null, so they all are in
// the journal. Reading it back gives 2999 and tells "m7" as gone, so the removal has to count
// after the addition.
test("thousands of markups that change at once are kept at once", async () => {
  await openDrawing();
  const many = Array.from({ length: 3000 }, (_, at) => markup(`m${at}`));
  drawing.store.add(many);
  noteChange(drawing);
  drawing.store.remove("m7");
  noteChange(drawing);
  await vi.advanceTimersByTimeAsync(1);
  const { draft, journal } = await draftStorage().read(KEY);
  const work = readKeptWork({ draft, journal });
  expect([draft, work?.markups.size, [...(work?.gone ?? [])]]).toEqual([null, 2999, ["m7"]]);
  expect(work?.markups.get("m8")).toEqual(drawing.store.get("m8"));
});

// A slow write is followed by a long rest, during which ten changes 33 ms apart start no further
// write. A gap of 100 ms counts as a pause and ends that rest early, which the second call shows.
test("thousands of markups that change again are kept as soon as the person pauses", async () => {
  await openDrawing();
  const append = vi.spyOn(draftStorage(), "appendJournal");
  append.mockImplementation(() => new Promise((done) => setTimeout(done, 1000))); // a long rest follows
  const change = () => {
    drawing.store.put(Array.from({ length: 3000 }, (_, at) => markup(`m${at}`)));
    noteChange(drawing);
  };
  change();
  await vi.advanceTimersByTimeAsync(1000);
  for (let repeat = 0; repeat < 10; repeat++) {
    change();
    await vi.advanceTimersByTimeAsync(33);
  }
  expect(append).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(100);
  expect(append).toHaveBeenCalledTimes(2);
});

test("what goes with its page while thousands of markups change isn't told as deleted", async () => {
  await openDrawing();
  const many = Array.from({ length: 3000 }, (_, at) => markup(`m${at}`));
  drawing.store.add(many);
  drawing.store.put(many.map((one) => ({ ...one, opacity: 0.5 }))); // kept after a rest
  // "m1" leaves the store as an import and leaves `heldIds`, as when its page goes. It must not be
  // in `gone`, or the drafts would delete it from a file that still has the page. "m2" is deleted
  // by the person and has to be there.
  drawing.store.remove(["m1"], { origin: "import" });
  drawing.heldIds.delete("m1");
  drawing.store.remove("m2");
  noteChange(drawing);
  await vi.advanceTimersByTimeAsync(1);
  const work = readKeptWork(await draftStorage().read(KEY));
  expect([[...(work?.gone ?? [])], work?.markups.get("m3")?.opacity]).toEqual([["m2"], 0.5]);
});

// As long as the lock doesn't allow copies, nothing is written and the state says that this tab
// alone has the pages: a plain copy would undo the protection. Once it does, the stored bytes are
// those that `lockBytes` gave, [7, 7], and not the drawing's [2].
test("changed pages of a protected drawing are kept encrypted alone", async () => {
  await openDrawing();
  const lock = { mayLockCopies: false };
  const lockBytes = vi.fn(async () => new Uint8Array([7, 7]));
  setCurrentAdapter(fakeAdapter({ lockBytes }));
  Object.assign(drawing, { bytes: new Uint8Array([1]), lock });
  draw("a");
  await rest();
  const durable = await draftStorage().durable;
  const none = { kind: "error", message: "its changed pages are kept nowhere else", isOnlyHere: true };
  expect([state(), await durable.listFiles()]).toEqual([none, []]);

  lock.mayLockCopies = true;
  drawing.bytes = new Uint8Array([2]);
  noteChange(drawing);
  await rest();
  await rest();
  const [{ id }] = await durable.listFiles();
  expect([(await durable.getFile(id))?.bytes, lockBytes.mock.lastCall]).toEqual([
    new Uint8Array([7, 7]),
    [new Uint8Array([2]), lock],
  ]);
  await dropDrafts(drawing);
  setCurrentAdapter(fakeAdapter());
});

// The file has 9 bytes and the edit adds 12, and only those 12 are kept. To open it again, the
// picked file and the kept tail are joined, which works for the same file alone: for a shorter one
// of the same name the result is null.
test("of a drawing that is read by ranges only what page edits put behind its file is kept", async () => {
  const pageIds = newPageIds(1);
  const file = new Blob(["%PDF file"]);
  drawing = makeDrawing({ name: "plan.pdf", file, token: "t", pageIds, drafts: [{ key: KEY, pageIds }] });
  await show(drawing);
  await openDrawing();
  drawing.file = withAppendedBytes(file, new TextEncoder().encode(" and an edit"));
  noteChange(drawing);
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: drawing.id } });
  // Taken as a promise and awaited after the clock has moved, since work that waits for a fake
  // timer would otherwise stand still.
  const finished = keepAllDrafts(); // as when the person logs out right then
  await vi.advanceTimersByTimeAsync(1);
  await finished;
  const durable = await draftStorage().durable;
  expect((await durable.listFiles()).map(({ size }) => size)).toEqual([12]);

  const open = async (content: BlobLike | Uint8Array, key: string) => {
    if (content instanceof Uint8Array) throw new Error("not the file");
    return makeDrawing({ name: "plan.pdf", file: content, pageIds, drafts: [{ key, pageIds }] });
  };
  const back = (await openWithChangedPages<BlobLike>(file, KEY, true, open))!;
  expect(new TextDecoder().decode(await readByteRange(back.file!, 0, 99))).toBe("%PDF file and an edit");
  expect(await openWithChangedPages<BlobLike>(new Blob(["%PDF"]), KEY, true, open)).toBeNull(); // it was replaced
  await dropDrafts(drawing);
});

// The words in the preview are what the redaction is to remove, so neither the draft nor the
// journal may hold them, while the marks and their kind remain. Run for a single mark and for a
// hundred, as the journal can hold changes singly or in a batch.
test.each([1, 100])("the words that %d marks for redaction were made for never reach the disk", async (count) => {
  await openDrawing();
  const appended = vi.spyOn(await draftStorage().durable, "appendJournal");
  const quads = [quadFromRect({ x1: 0, y1: 0, x2: 9, y2: 9 })];
  const data = { [REDACT_KEYS.kind]: "search", [REDACT_KEYS.preview]: "Secret" };
  drawing.store.add(Array.from({ length: count }, () => createAnnotation("redact", { page: 0, quads, data })));
  noteChange(drawing);
  await rest();
  const { draft } = await draftStorage().read(KEY);
  expect(draft?.xfdf.match(/<redact/g)).toHaveLength(count);
  expect(JSON.stringify([draft, appended.mock.calls])).not.toContain("Secret");
  expect(JSON.stringify(appended.mock.calls)).toContain("search");
  appended.mockRestore();
});

// The redaction takes "mark" and "over" out of the store, but the file on disk still has what lies
// under them. The draft therefore keeps the mark and lists both ids as `unredacted`, while
// "beside", which the person deleted, is in `gone`.
test("a redaction that was never saved leaves its marks with the file", async () => {
  await openDrawing();
  const quads = [quadFromRect({ x1: 0, y1: 0, x2: 9, y2: 9 })];
  const data = { [REDACT_KEYS.preview]: "Secret" };
  const mark = createAnnotation("redact", { page: 0, quads, data }, { idGenerator: () => "mark" });
  for (const added of [mark, markup("over"), markup("beside")]) drawing.store.add(added);
  keepRedactionMarks(drawing, [mark], new Set(["mark", "over"]));
  drawing.store.remove(["mark", "over"], { origin: "import" });
  drawing.store.remove("beside");
  draw("new");
  await rest();
  const { draft } = await draftStorage().read(KEY);
  expect([draft?.xfdf.match(/name="\w+"/g), draft?.gone, draft?.unredacted]).toEqual([
    ['name="mark"', 'name="new"'],
    ["beside"],
    ["mark", "over"],
  ]);
  expect(draft?.xfdf).not.toContain("Secret");

  // Its pages come back as they were redacted. The file still isn't, which its own drafts go on telling.
  const durable = await draftStorage().durable;
  const contents = async () => Promise.all((await durable.listFiles()).map(({ id }) => durable.getFile(id)));
  drawing.bytes = new Uint8Array([8]);
  noteChange(drawing);
  await rest();
  await rest();
  expect((await contents()).map((copy) => copy?.bytes)).toEqual([new Uint8Array([8])]);
  const back = await openWithChangedPages(new Uint8Array(1), KEY, true, async (bytes, key) => {
    const { pageIds } = drawing;
    return makeDrawing({ name: "plan.pdf", bytes, pageIds, drafts: [{ key, pageIds }] });
  });
  // The first draft place is the file's and goes on telling of the redaction. The second is that
  // of the copy, whose pages are redacted already, so it has nothing to tell.
  expect(back?.drafts.map(({ redacted }) => redacted && [redacted.marks.map(({ id }) => id), redacted.ids])).toEqual([
    [["mark"], new Set(["mark", "over"])],
    undefined,
  ]);
  // A further redaction makes the kept copy out of date: it would still hold what has just been
  // removed, so it has to go at once.
  await forgetChangedPages(drawing); // another redaction
  expect(await contents()).toEqual([]);

  await runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([1])]);
    return { ok: true };
  });
  expect(drawing.drafts.map(({ redacted }) => redacted)).toEqual([undefined]);
});

// The old sheet is 200 by 100. The new one is 100 by 200 with a turn of 90 degrees and looks the
// same. A point (x, y) of the old sheet lies at (100 - y, x) on the new one, so the box 0,0,9,9
// becomes 91,0,100,9. "new" was drawn on the turned sheet and must not be moved, though both come
// back together.
test("drafts come back where they belong after another program has turned the sheet, also after another crash", async () => {
  const plan = (page: string) => {
    const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>");
    file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>").object(3, `<< /Type /Page /Parent 2 0 R ${page} >>`);
    return file.table([...file.offsets.keys()], "/Size 4 /Root 1 0 R").bytes();
  };
  const open = async (bytes: Uint8Array) => {
    // Leaves the former drawing without a save, as a crash does, and opens the bytes with the same
    // page ids and the same key, so that the drafts find their pages.
    await show(null);
    const { pageIds } = drawing;
    const disk = { bytes, plain: bytes, from: bytes };
    drawing = makeDrawing({ name: "plan.pdf", bytes, disk, token: "t", pageIds, drafts: [{ key, pageIds }] });
    await show(drawing);
    await openDrawing();
  };
  const [former, present] = [plan("/MediaBox [0 0 200 100]"), plan("/MediaBox [0 0 100 200] /Rotate 90")];
  const key = draftKey("plan.pdf", [former]);
  doubtDrafts(key);
  await open(former);
  draw("old");
  await rest();
  await open(present);
  draw("new");
  // Too short for a whole draft: when the next crash comes, "new" is in the journal and "old" in
  // the draft of the former sheet.
  await vi.advanceTimersByTimeAsync(1);
  await open(present);
  await restoreDraft();
  const boxes = drawing.store.all().map((one) => [one.id, "box" in one && Object.values(one.box).join()]);
  expect(boxes).toEqual([
    ["old", "91,0,100,9"],
    ["new", "0,0,9,9"],
  ]);
  await dropDrafts(drawing);
});

// The markup comes back but the scales fail. The older draft is then the one place that has the
// scales, so it must not be replaced by a draft without them, even after a rest. A second try with
// an adapter that takes them ends the question.
test("scales that can't be restored stay in the older draft", async () => {
  const scales = makeElement("quorvel-page-scales", [], ['[{"page":1}]']);
  await draftStorage().keep(KEY, { name: "plan.pdf", at: 5, xfdf: writeXfdf([markup("old")], { other: [scales] }) });
  await openDrawing();
  setCurrentAdapter(fakeAdapter({ importXfdf: () => Promise.reject(new Error("torn")) }));
  await restoreDraft();
  await rest();
  expect([ids(), appStore.get().dirty, state()]).toEqual([["old"], true, { kind: "error", message: "torn" }]);
  expect((await kept()).draft).toBe('name="old"');
  setCurrentAdapter(fakeAdapter());
  await restoreDraft();
  expect([isDraftOffered(), state().kind]).toEqual([false, "saved"]);
});

// Words in an open field are no markup, so they come from `typedOn` when the draft is written. The
// hook is unset before the drawing is opened again, so that what `bringBack` receives can come
// only from storage.
test("words in the text field over a page come back with the drafts", async () => {
  const typed = { page: 0, text: "half a sen", instead: null } as TypedPageText;
  pageTextHooks.typedOn = () => typed;
  await openDrawing();
  noteChange(drawing);
  await rest();
  pageTextHooks.typedOn = undefined;
  const again = makeDrawing({
    name: "plan.pdf",
    bytes: new Uint8Array(1),
    pageIds: drawing.pageIds,
    drafts: drawing.drafts,
  });
  await show(null);
  drawing = again;
  await show(drawing);
  await openDrawing();
  const back: TypedPageText[] = [];
  pageTextHooks.bringBack = (_, words) => back.push(words);
  await restoreDraft();
  pageTextHooks.bringBack = undefined;
  expect([back, appStore.get().dirty]).toEqual([[typed], true]);
});

// The findings are kept with the draft and handed to the drawing that is opened next. After
// `keepRedactionMarks` the file counts as not redacted, and findings about a redaction it doesn't
// have would mislead, so the second opening adds no call.
test("what a redaction check still had to say comes back, but not over a file that isn't redacted", async () => {
  const left = [
    { kind: "info", page: 0 },
    { kind: "content", page: 1 },
  ];
  const told = vi.fn();
  Object.assign(redactionCheckHooks, { leftIn: () => left, bringBack: told });
  const { pageIds } = drawing;
  const openAgain = async () => {
    noteChange(drawing);
    await rest();
    await show(null);
    drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds, drafts: [{ key: KEY, pageIds }] });
    await show(drawing);
    await openDrawing();
  };
  await openDrawing();
  await openAgain();
  // `drawing` is the new one by now: the findings belong to what was opened again, not to the
  // drawing they were made on.
  expect(told.mock.calls).toEqual([[drawing, left]]);
  keepRedactionMarks(drawing, [], new Set(["mark"]));
  await openAgain();
  Object.assign(redactionCheckHooks, { leftIn: undefined, bringBack: undefined });
  expect(told).toHaveBeenCalledTimes(1);
});

// With a token the older draft is laid over unasked. It can't be written anew, but it still lies
// in storage, so the state stays "saved" with its old time. Only with "new" is there something
// that this tab alone has.
test("on a full disk drafts that came back are still there, and only what follows isn't", async () => {
  await draftStorage().keep(KEY, { name: "plan.pdf", at: 5, xfdf: writeXfdf([markup("old")]) });
  vi.spyOn(draftStorage(), "keep").mockRejectedValue(new Error("the disk is full"));
  drawing.token = "t" as FileToken;
  await openDrawing();
  await rest();
  expect([ids(), state(), keeperOf(drawing).isOnlyHere]).toEqual([["old"], { kind: "saved", at: 5 }, false]);
  drawing.token = null;
  draw("new");
  await rest();
  expect([state().kind, keeperOf(drawing).isOnlyHere]).toEqual(["error", true]);
});

// The person discards while "new" waits beside the older draft. From then on a whole draft may be
// written, so the journal is empty and "old" is gone from storage, while the store keeps what was
// drawn.
test("a draft that is discarded makes room for the next", async () => {
  await draftStorage().keep(KEY, { name: "plan.pdf", at: 5, xfdf: writeXfdf([markup("old")]) });
  await openDrawing();
  draw("new");
  discardDraft();
  await rest();
  expect([ids(), await kept()]).toEqual([["new"], { draft: 'name="new"', journal: [] }]);
});

// Follows one drawing through a journal that fails, a draft that fails once, and one that fails
// for good. Each time the person has to read that the work is in this tab only, and the warning
// has to end when any place takes it: the journal, a retry of the draft, or the library.
test("what could not be kept is told, and tried again", async () => {
  const storage = draftStorage();
  await storage.keep(KEY, { name: "plan.pdf", at: 5, xfdf: writeXfdf([markup("old")]) });
  await openDrawing();
  const full = () => new Promise<void>((_, fail) => setTimeout(fail, 1600, new Error("the disk is full")));
  const append = vi.spyOn(storage, "appendJournal").mockImplementation(full); // it fails while somebody waits for it
  const told = new Set<string>();
  const off = saveState.subscribe(() => told.add(state().kind));
  draw("a");
  // Time for two failures of 1600 ms in a row. The set of states told meanwhile must not hold
  // "saved", which the person would believe.
  await vi.advanceTimersByTimeAsync(3300);
  off();
  const onlyHere = { kind: "error", message: "the disk is full", isOnlyHere: true };
  expect([state(), told.has("saved")]).toEqual([onlyHere, false]);
  expect(appStore.get().toast?.text).toBe(
    "plan.pdf can't be kept: the disk is full. Only this tab has your last changes: make room, or download them before you close it.",
  );
  append.mockRestore();
  draw("b");
  await rest();
  // Sorted, as what matters is that both are there: "a" failed before and must be kept along with
  // "b".
  expect([state().kind, (await kept()).journal.sort()]).toEqual(["saved", ["a", "b"]]);

  await restoreDraft();
  const keep = vi.spyOn(storage, "keep").mockRejectedValueOnce(new Error("the disk is full"));
  draw("c");
  await rest();
  expect(state()).toEqual(onlyHere);
  // No change is made here, so the keeper has to try again by itself.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state().kind).toBe("saved"); // there was room again
  keep.mockRejectedValue(new Error("the disk is full"));
  draw("d");
  await rest();
  expect(state()).toEqual(onlyHere);

  const saveBack = vi.fn(async () => {});
  Object.assign(libraryHooks, { fromLibrary: () => true, saveBack });
  // The drafts still fail at this point. The error ends because the library takes the drawing, and
  // refreshing the target is enough to start that save.
  refreshSaveTarget();
  await rest();
  expect([state().kind, saveBack.mock.calls.length]).toEqual(["saved", 1]);
});

// Both the draft and the copy of the file fail at first, so there is an error, a toast and a note
// on why the drawing isn't with its draft. When both work again, all three have to go, and one
// copy is listed. A note that stayed would send the person looking for a file that is there.
test("once there is room again the warning ends, and the file is kept beside its draft, too", async () => {
  await openDrawing();
  const disk = new Uint8Array([1]);
  Object.assign(drawing, { disk: { bytes: disk, plain: disk, from: drawing.bytes } });
  const full = new Error("the disk is full");
  const keep = vi.spyOn(draftStorage(), "keep").mockRejectedValue(full);
  const putFile = vi.spyOn(await draftStorage().durable, "putFile").mockRejectedValue(full);
  const told = async () => [state().kind, appStore.get().toast?.kind, (await listKeptFiles()).length];
  draw("a");
  await rest();
  expect([await told(), saveState.get().keepNote]).toEqual([["error", "error", 0], expect.any(String)]);
  keep.mockRestore();
  putFile.mockRestore();
  draw("b");
  await rest();
  expect([await told(), saveState.get().keepNote]).toEqual([["saved", undefined, 1], null]);
  await dropDrafts(drawing);
});

// A turn that ends only through `end` keeps others waiting while the pages change and the time for
// saving passes. The drawing joins the library before the turn ends. The save must then follow by
// itself, and just once.
test("a drawing of the library whose pages change is saved there, though it isn't in front meanwhile", async () => {
  await openDrawing();
  const saveBack = vi.fn(async (saved: Drawing) => {
    await runSave(saved, async () => ({ ok: true }));
  });
  Object.assign(libraryHooks, { fromLibrary: () => false, saveBack });
  let end = () => {};
  const turn = inTurn(
    () =>
      new Promise<void>((done) => {
        end = done;
      }),
  );
  drawing.bytes = new Uint8Array([2, 2]);
  noteChange(drawing);
  await rest();
  libraryHooks.fromLibrary = () => true;
  end();
  await turn;
  await rest();
  expect([saveBack.mock.calls.length, isUnsaved(drawing)]).toEqual([1, false]);
});

test("a drawing of the library saves itself there, with its draft until then", async () => {
  await openDrawing();
  libraryHooks.fromLibrary = () => true;
  let write = () => {};
  // Holds the first save between its announcement and its end, so that the state "saving" and the
  // draft can be seen together. The promise stays resolved afterwards, so the save that follows
  // isn't held.
  const written = new Promise<void>((done) => {
    write = done;
  });
  libraryHooks.saveBack = async (saved) => {
    await runSave(saved, async (_, announce) => {
      await announce([new Uint8Array([1])]);
      await written;
      return { ok: true };
    });
  };
  refreshSaveTarget();
  draw("a");
  await rest();
  expect([state().kind, (await kept()).draft]).toEqual(["saving", 'name="a"']);
  // Drafts don't hold changed pages: they are saved as soon as this save has ended.
  noteChange(drawing);
  // A tenth of a second, before and after the save ends, is far less than a rest. So the change
  // noted during the save is written right after it, and not after another pause.
  await vi.advanceTimersByTimeAsync(100);
  write();
  await vi.advanceTimersByTimeAsync(100);
  expect([isUnsaved(drawing), state().kind, saveState.get().target]).toEqual([false, "saved", "library"]);
  expect(await kept()).toEqual({ draft: null, journal: [] });
});

// An open field holds the library save back, but not the draft, which touches nothing the person
// types in. The draft must not be written again and again during a long wait either. The end of
// typing brings exactly one save.
test("a drawing of the library doesn't save itself while that would end what somebody types", async () => {
  await openDrawing();
  const saveBack = vi.fn(async () => {});
  Object.assign(libraryHooks, { fromLibrary: () => true, saveBack });
  refreshSaveTarget();
  const stopTyping = keepWhenTypingEnds(() => {}, "ends");
  draw("a");
  await rest();
  expect([saveBack.mock.calls.length, (await kept()).draft]).toEqual([0, 'name="a"']);
  const write = vi.spyOn(draftStorage(), "keep");
  await vi.advanceTimersByTimeAsync(60_000); // a field can stay open for long
  expect(write).not.toHaveBeenCalled();
  stopTyping();
  await rest();
  expect(saveBack).toHaveBeenCalledOnce();
});

test("drafts of a file in the library are found whatever its drawing was called, and aren't for equal copies of it", async () => {
  const file = new TextEncoder().encode("%PDF saved as plan (2).pdf %%EOF");
  const key = draftKey("plan.pdf", [file]);
  drawing.drafts = [{ key, pageIds: drawing.pageIds }];
  libraryHooks.fileOf = () => "2";
  await openDrawing();
  draw("a");
  await rest();
  drawing.drafts = []; // the page has ended
  libraryHooks.hasFile = async () => true;
  expect(await draftKeyForOpening("plan.pdf", file, { home: "1" })).toBe(`${key}@1`);
  expect(await draftKeyForOpening("plan (2).pdf", file, { home: "2" })).toBe(key);
  // Neither this hook nor the key below is covered by `afterEach`.
  libraryHooks.hasFile = undefined;
  await draftStorage().drop(key);
});

// "Saved" meant the draft as long as the target was the browser. For the library the same drawing
// is unsaved, so the state turns to "pending" on the switch, and the save follows without another
// change.
test("what only a draft has isn't told as saved to the library, and follows there", async () => {
  await openDrawing();
  draw("a");
  await rest();
  expect(state().kind).toBe("saved");
  libraryHooks.fromLibrary = () => true;
  libraryHooks.saveBack = async (saved) => void (await runSave(saved, async () => ({ ok: true })));
  refreshSaveTarget();
  expect([isUnsaved(drawing), state().kind]).toEqual([true, "pending"]);
  await rest();
  expect([isUnsaved(drawing), state().kind]).toEqual([false, "saved"]);
});

// This save announces nothing, so `disk` still stands for the old content. "a" counts as saved and
// its draft goes, but a draft with "b" alone would lie over a file without "a". The next draft
// therefore holds both, and comes within 100 ms instead of after a rest.
test("once a save went elsewhere, the drafts hold what it saved from the next change on", async () => {
  await openDrawing();
  const disk = new Uint8Array([1]);
  Object.assign(drawing, { disk: { bytes: disk, plain: disk, from: drawing.bytes } });
  draw("a");
  expect(await runSave(drawing, async () => ({ ok: true }))).toBe(true);
  await rest();
  expect(await kept()).toEqual({ draft: null, journal: [] });
  draw("b");
  await vi.advanceTimersByTimeAsync(100); // long before the person rests
  expect(await kept()).toEqual({ draft: 'name="a" name="b"', journal: [] });

  await runSave(drawing, async () => {
    draw("c");
    return { ok: true };
  });
  await rest();
  expect((await listKeptFiles()).map(({ size }) => size)).toEqual([1]); // "c" isn't saved, and lies over this copy
  await dropDrafts(drawing);
});

// "b" comes after the announcement, so it isn't in the saved bytes but belongs on top of them. The
// copy has to be the announced file of 3 bytes and not the former one of 1 byte.
test("what is drawn while a save writes a new file has a copy of that file to lie over", async () => {
  await openDrawing();
  const disk = new Uint8Array([1]);
  Object.assign(drawing, { disk: { bytes: disk, plain: disk, from: drawing.bytes } });
  draw("a");
  await rest();
  await runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([1, 2, 3])]);
    draw("b");
    return { ok: true };
  });
  await rest();
  expect((await listKeptFiles()).map(({ size }) => size)).toEqual([3]);
  await dropDrafts(drawing);
});

// Three ends of a save that isn't one: an error in the answer, a rejected promise, and null for a
// person who gave up. Each gives false and leaves the drawing dirty and `writing` free for the
// next save. After null no error stays shown, since nothing went wrong.
test("a save that fails is told as one, and the drawing stays unsaved", async () => {
  await openDrawing();
  draw("a");
  expect(await runSave(drawing, async () => ({ ok: false, error: "The disk is full." }))).toBe(false);
  expect(saveState.get().file).toEqual({ kind: "error", message: "The disk is full." });
  expect(await runSave(drawing, () => Promise.reject(new Error("torn")))).toBe(false);
  expect(await runSave(drawing, async () => null)).toBe(false);
  expect([saveState.get().file.kind, appStore.get().dirty, drawing.writing]).toEqual(["none", true, null]);
  await rest();
  expect((await kept()).draft).toBe('name="a"');
  await runSave(drawing, async () => ({ ok: false, error: "The disk is full." }));
  expect(appStore.get().toast?.text).toBe("The disk is full.");
  await runSave(drawing, async () => ({ ok: true }));
  // A save that works takes away the toast of the one that failed before.
  expect(appStore.get().toast).toBeNull();
  draw("b");
  await show(null);
  expect(await runSave(drawing, async () => ({ ok: true }))).toBe(false);
  // The last save gave false because the drawing was no longer in front. Noting it as saved leaves
  // no unsaved work behind.
  noteSaved(drawing, drawing.changes);
});

test("drafts for a file that was never written, or is no more, don't come back", async () => {
  const placesOf = async () => [...(await draftStorage().keys("plan.pdf|"))];
  await openDrawing();
  drawing.token = "plan" as FileToken;
  draw("a");
  await runSave(drawing, async (_, announce) => {
    // The announcement may make a place for drafts on the new content. As the file wasn't written,
    // `KEY` must be the only place left after the next change.
    await announce([new Uint8Array([1, 2])], drawing.token); // then the person chooses not to replace it
    return null;
  });
  draw("b");
  await rest();
  expect(await placesOf()).toEqual([KEY]);

  draw("gone");
  // Four older places are left. One belongs to this token and holds "gone", which was in this
  // drawing and was removed, so the save settles it. One belongs to another token. Two belong to
  // this token but hold a markup or form answers that this drawing never had, and dropping those
  // would lose work.
  const leave = (key: string, id: string) =>
    draftStorage().keep(key, { name: "plan.pdf", at: 5, seq: 1, xfdf: writeXfdf([markup(id)]) });
  for (const key of ["plan.pdf|9|former@plan", "plan.pdf|9|former@other"]) await leave(key, "gone");
  await leave("plan.pdf|9|unseen@plan", "never restored");
  // A draft with answers to form fields and no markups. Looking at its markups alone would find
  // nothing unseen in it and let it go.
  const answers = makeElement(
    TYPED_VALUES,
    [],
    [typedValuesText(new Map([["holder", { value: "Ann", display: "Ann" }]]))],
  );
  const formOnly = { name: "plan.pdf", at: 5, seq: 1, xfdf: writeXfdf([], { other: [answers] }) };
  await draftStorage().keep("plan.pdf|9|unseen form@plan", formOnly);
  drawing.store.remove(["gone"]);
  await runSave(drawing, async (_, announce) => {
    await announce([new Uint8Array([1, 2, 3])], drawing.token);
    return { ok: true };
  });
  await rest();
  const others = ["plan.pdf|9|former@other", "plan.pdf|9|unseen form@plan", "plan.pdf|9|unseen@plan"];
  expect((await placesOf()).toSorted()).toEqual(others);
  for (const key of others) await draftStorage().drop(key);
});

// The second save waits for the first to end, even through a rest. It collects the markups when
// its own turn comes and not when it is asked for, so it has both, and the drawing isn't dirty
// after it.
test("a drawing is saved once at a time", async () => {
  await openDrawing();
  draw("a");
  const steps: string[] = [];
  let endFirst = () => {};
  const first = runSave(drawing, async ({ markups }) => {
    steps.push(`first has ${markups.length}`);
    await new Promise<void>((end) => {
      endFirst = end;
    });
    steps.push("first ends");
    return { ok: true };
  });
  await vi.waitFor(() => expect(steps).toHaveLength(1));
  draw("b");
  const second = runSave(drawing, async ({ markups }) => {
    steps.push(`second has ${markups.length}`);
    return { ok: true };
  });
  await rest();
  expect(steps).toEqual(["first has 1"]);
  endFirst();
  expect([await first, await second, appStore.get().dirty]).toEqual([true, true, false]);
  expect(steps).toEqual(["first has 1", "first ends", "second has 2"]);
});

// Keeping a draft is part of the announcement, but its failure must not stop the write. The
// drawing is still dirty after that, because "b" was drawn during the save.
test("drafts that can't be kept hold no save up", async () => {
  await openDrawing();
  draw("a");
  const keep = vi.spyOn(draftStorage(), "keep").mockRejectedValue(new Error("the disk is full"));
  const write = vi.fn();
  const isSaved = await runSave(drawing, async (_, announce) => {
    draw("b");
    await announce([new Uint8Array([1])]);
    write();
    return { ok: true };
  });
  expect([isSaved, write.mock.calls.length, appStore.get().dirty]).toEqual([true, 1, true]);

  // One that fails after the save has all of it leaves the drawing saved.
  keep.mockImplementation(() => new Promise((_, fail) => setTimeout(fail, 1000, new Error("the disk is full"))));
  // The write of the draft fails 1000 ms after it begins. At this point it has begun and not
  // failed yet, so the save below overtakes it, and the late failure has to be ignored: the state
  // ends as "idle".
  await vi.advanceTimersByTimeAsync(1600);
  expect(state().kind).toBe("saving");
  await runSave(drawing, async () => ({ ok: true }));
  await rest();
  expect(state()).toEqual({ kind: "idle" });
});

test("the badge tells in a word how safe the drawing is", () => {
  const at = new Date(2026, 0, 5, 9, 7).getTime();
  // Formed with the same call as in the badge, so the expected texts hold in whatever language the
  // computer writes its times.
  const time = new Date(at).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });
  const saved = { kind: "saved", at } as const;
  const error = { kind: "error", message: "it is full" } as const;
  const none = { kind: "none" } as const;
  // `later` is the time in ms between the keeping and the look at the badge. 59,000 gives "59 s
  // ago"; 90 * 60,000 is 90 min and gives "2 h ago", as 1.5 is rounded up. The inputs and the
  // expected lines below are in the same order.
  const shown = (target: SaveTarget, progress: KeepingProgress, options = {}, later = 0) => {
    const { text, title, tone } = saveBadge(progress, target, at + later, { dirty: true, file: none, ...options });
    return `${tone}: ${text}: ${title}`;
  };
  const named = { name: "plan.pdf", saveKey: "Ctrl+S" };
  expect([
    shown("none", saved),
    shown("file", saved, named),
    shown("file", error, named),
    shown("file", saved, { ...named, file: error }),
    shown("file", { kind: "idle" }, { ...named, dirty: false, file: saved }),
    shown("browser", { kind: "idle" }, { file: saved }),
    shown("browser", saved, {}, 59_000),
    shown("library", saved, {}, 90 * 60_000),
    shown("library", saved, { isInProject: true }),
    shown("browser", { ...error, message: "it is full." }),
    shown("session", saved, { live: { status: "open", pending: 1, unshared: 0 } }),
    shown("session", saved, { live: { status: "open", pending: 3, unshared: 1 } }),
    shown("session", saved, { live: { status: "open", pending: 1, unshared: 1 } }),
    shown("session", saved, { live: { status: "offline", pending: 2, unshared: 0 } }),
  ]).toEqual([
    "off: : ",
    `draft: Draft kept ${time}: Not in plan.pdf yet. A draft of your markups was kept on this computer at ${time}; it comes back if the app closes. Save (Ctrl+S) writes them into the PDF.`,
    "warn: Not saved: Not in plan.pdf yet, and the draft could not be kept: it is full. Save (Ctrl+S) to write the markups into the PDF.",
    "warn: Not saved: plan.pdf was not saved: it is full",
    `ok: Saved ${time}: Saved in plan.pdf on this computer at ${time}`,
    `ok: Saved ${time}: Nothing changed since it was saved at ${time}`,
    `draft: Draft kept ${time}: A draft of your markups is kept in this browser (59 s ago). Save keeps the drawing in My documents and downloads the markups.`,
    `ok: Saved ${time}: Saved to My documents, 2 h ago`,
    `ok: Saved ${time}: Saved to the project, just now`,
    "warn: Not saved: Not saved: it is full. Changes are kept and saved again on the next change.",
    "busy: Syncing...: Sending 1 change to the session",
    "busy: Syncing...: Sending 2 changes to the session",
    "warn: Not all shared: The session did not take 1 change, so nobody else sees it. Save a copy to keep what is on your sheets.",
    "warn: Offline, 2 changes waiting: No connection to the session. 2 changes kept in this tab are sent when the connection is back. Keep this tab open until then.",
  ]);
});
