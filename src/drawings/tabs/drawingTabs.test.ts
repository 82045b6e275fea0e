/*
 * Plays through choosing, opening, closing and saving tabs with fake adapters, while the stores
 * and the queue of turns are the real ones. Much depends on order: a tab is marked at once, but
 * its drawing comes to the front only in its turn, so a check made too early still sees the old
 * one. `names` tells what the tab strip holds and `shown` what is in front, and the two can
 * differ. Stores, hooks and the current adapter outlive a test, so what one leaves behind reaches
 * the next unless it is put back.
 */
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteChange, noteSaved, tabOf } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { desktopHooks, documentHooks, hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { SaveAnswer } from "@app/state/saveQuestion";
import { DEFAULT_VIEWER_SETTINGS } from "@app/state/viewer-store/viewerSettings";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { draftKey } from "../drafts/draftKeys";
import { bytesWithoutHidden, presentBytes } from "../exporting/presentFiles";
import { saveMarkups } from "../exporting/saveMarkups";
import { openPdfFile } from "../opening/openFiles";
import { runSave, type SavedFile } from "../save-state/runSave";
import { activate, close, closeToMakeRoom, cycle, installTabs, openInNewTab } from "./drawingTabs";
import { findTabOf } from "./pickedFile";

/**
 * Vitest moves `vi.mock` above the imports, so the function its factory hands out has to be
 * hoisted as well.
 */
const ask = vi.hoisted(() => vi.fn<(drawingName: string) => Promise<SaveAnswer>>());
vi.mock("@app/state/saveQuestion", () => ({ askToSave: ask }));

const plain = fakeAdapter();
const open = async (name: string) => (await openInNewTab(new Uint8Array(1), name)) as Drawing;
const names = () => viewerStore.get().tabs.tabs.map(({ name, dirty }) => (dirty ? `${name}*` : name));
const shown = () => frontDrawing()?.name;
/**
 * An empty turn queues behind those already asked for, so awaiting it means that they have ended.
 */
const settled = () => inTurn(() => {});
const encode = (text: string) => new TextEncoder().encode(text);

let uninstall = () => {};
beforeAll(() => {
  uninstall = installTabs();
});
afterAll(() => uninstall());
// The plain adapter has to be back before the front drawing is left, as a test may have ended with
// one that fails on purpose. Leaving takes a turn of its own, and only then are the tabs emptied.
beforeEach(async () => {
  ask.mockReset().mockResolvedValue("cancel");
  desktopHooks.save = undefined;
  setCurrentAdapter(plain);
  await inTurn((turn) => plain.leaveDrawing(turn));
  viewerStore.set({ tabs: { tabs: [], active: null }, settings: DEFAULT_VIEWER_SETTINGS });
});

test("presses that follow each other quickly cost one change", async () => {
  await open("a");
  await open("b");
  await open("c");
  cycle(1);
  cycle(1);
  const showDrawing = vi.fn(plain.showDrawing);
  // The presses have only marked tabs so far. The adapter is exchanged before any turn has shown a
  // drawing, so the spy sees what both presses cost.
  setCurrentAdapter(fakeAdapter({ showDrawing }));
  await settled();
  // From c the first press goes round to a and the second on to b. Both turns find b marked, so a
  // is never shown and `showDrawing` runs once.
  expect([shown(), showDrawing.mock.calls.length]).toEqual(["b", 1]);
  expect(await activate("nobody")).toBe(false);
});

test.each([
  ["just after its tab was chosen", ["tab", "save"], "b"],
  ["before the next tab is chosen", ["save", "tab"], "c"],
  ["between two tabs", ["tab", "save", "tab"], "b"],
])("a save %s is that of the drawing whose tab was marked", async (_, steps, saved) => {
  // All three start out unsaved, so the one name without a star at the end is the drawing that was
  // saved.
  for (const name of ["a", "b", "c"]) noteChange(await open(name));
  saveWith({ ok: true });
  const saves: Promise<void>[] = [];
  // Nothing is awaited between the steps, so they compete for turns as quick presses do. With tab,
  // save, tab the mark goes from c to b and on to a, yet the save asked for in between belongs to
  // b.
  for (const step of steps) {
    if (step === "tab") cycle(-1);
    else saves.push(saveMarkups());
  }
  await Promise.all(saves);
  await settled();
  expect(names().filter((name) => !name.endsWith("*"))).toEqual([saved]);
  expect(shown()).toBe(viewerStore.get().tabs.tabs.find(({ id }) => id === viewerStore.get().tabs.active)?.name);
});

test("whoever goes to another drawing while pages are being changed hears why it doesn't come", async () => {
  await open("a");
  await open("b");
  // This turn stays taken until `end` is called, so the change to a has to wait and the message
  // about it is due.
  let end = () => {};
  const inserting = inTurn(
    () =>
      new Promise<void>((resolve) => {
        end = resolve;
      }),
  );
  pagePanelStore.set({ busy: "Insert pages" });
  cycle(1);
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe('This drawing comes when "Insert pages" has ended.'));
  pagePanelStore.set({ busy: null });
  end();
  await inserting;
  await settled();
  expect(shown()).toBe("a");
});

test("the text tool stays behind with the text that was being written, and goes along without one", async () => {
  const first = await open("a");
  const second = await open("b");
  // With no text selected the tool isn't in the middle of anything, so it goes along to the other
  // drawing.
  appStore.set({ tool: "freeText", markups: [{ id: "t", kind: "freeText" } as never], selection: [] });
  await activate(first.id);
  expect(appStore.get().tool).toBe("freeText");
  // Now a text is selected, but the tab chosen is the one already marked. Nobody leaves a drawing,
  // so the tool stays; only going on to the second one puts it away.
  appStore.set({ markups: [{ id: "t", kind: "freeText" } as never], selection: ["t"] });
  await activate(first.id);
  expect(appStore.get().tool).toBe("freeText");
  await activate(second.id);
  expect(appStore.get().tool).toBe("select");
});

test("a tab whose drawing can't be shown keeps it, and a click tries again", async () => {
  const drawing = await open("a");
  noteChange(drawing);
  await open("b");
  setCurrentAdapter(fakeAdapter({ showDrawing: () => Promise.reject(new Error("torn")) }));
  expect(await activate(drawing.id)).toBe(false);
  // The mark stays on the tab that failed. The next click therefore changes no mark, but it still
  // asks for a turn to show the drawing.
  expect([names(), viewerStore.get().tabs.active]).toEqual([["a*", "b"], drawing.id]);
  setCurrentAdapter(plain);
  expect(await activate(drawing.id)).toBe(true);
  expect(shown()).toBe("a");
});

test("closing asks for what is unsaved, and shows the neighbour", async () => {
  const [a, b, c] = [await open("a"), await open("b"), await open("c")];
  await activate(b.id);
  expect(await close(b.id)).toBe(true);
  expect([names(), shown(), ask.mock.calls.length]).toEqual([["a", "c"], "c", 0]);

  noteChange(a);
  expect(await close(a.id)).toBe(false);
  expect(ask).toHaveBeenCalledWith("a");
  viewerStore.set({ settings: { ...DEFAULT_VIEWER_SETTINGS, confirmCloseTab: false } });
  // With the question turned off, changes may stay behind as drafts only if `disk.from` is the
  // very array in `bytes`. With null here the question comes after all, the second of the two
  // counted below; the next line makes them the same array, and the tab closes unasked.
  a.disk = null; // its pages were edited, which drafts don't hold
  expect(await close(a.id)).toBe(false);
  a.disk = { bytes: a.bytes!, plain: a.bytes!, from: a.bytes! };
  expect(await close(a.id)).toBe(true);
  expect([names(), shown()]).toEqual([["c"], "c"]);

  // `c.changes` is read when the timer fires, so the change noted on the next line is counted as
  // saved, too. Closing waits for `writing` before it looks at what is unsaved.
  c.writing = new Promise((done) => setTimeout(() => done(noteSaved(c, c.changes) ?? true), 5));
  noteChange(c);
  expect(await documentHooks.close?.()).toBe(true);
  expect([names(), shown(), appStore.get().doc.phase, ask.mock.calls.length]).toEqual([[], undefined, "empty", 2]);
  // The answer tells whether there was a tab to close, not whether it closed.
  expect(await documentHooks.close?.()).toBe(false);
});

/** Saves as the desktop does, within the turn of whoever closes; `during` happens before the file is written. */
function saveWith(answer: SavedFile | null, during = () => {}) {
  // `within` has to be handed on: the close keeps its turn until the save has ended, so a save
  // that queued for a turn of its own would wait for the close, and the close for it.
  desktopHooks.save = (within) => {
    const write = async () => {
      during();
      return answer;
    };
    return runSave(frontDrawing()!, write, within);
  };
}

test("a tab that makes room takes nothing along that is being opened, and one that the person closes does", async () => {
  for (const [closeTab, left] of [
    [closeToMakeRoom, ["next"]],
    [close, []],
  ] as const) {
    const old = await open("old");
    // A drawing is in front a moment before it has its tab.
    let goOn = () => {};
    const waiting = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    const openSlowly: typeof plain.open = async (...given) => {
      const drawing = await plain.open(...given);
      await waiting;
      return drawing;
    };
    setCurrentAdapter(fakeAdapter({ open: openSlowly }));
    const next = openInNewTab(new Uint8Array(1), "next");
    // Here "next" is in front but has no tab yet, as `openSlowly` holds back the end of its
    // opening. Closing "old" at this moment shows the difference: `close` drops pending opens
    // first, `closeToMakeRoom` doesn't.
    await vi.waitFor(() => expect(shown()).toBe("next"));
    const closed = closeTab(old.id);
    goOn();
    await Promise.all([next, closed]);
    expect(names()).toEqual(left);
    setCurrentAdapter(plain);
    for (const { id } of viewerStore.get().tabs.tabs) await close(id);
  }
});

test("a drawing that is saved first closes only when all of it is saved", async () => {
  const [a, b] = [await open("a"), await open("b")];
  const closeSaving = async (drawing: Drawing) => {
    const isClosed = await close(drawing.id);
    return [isClosed, names().join(" "), shown()];
  };
  ask.mockResolvedValue("save");
  noteChange(a);
  // No answer means nothing was written. The drawing came to the front to be saved and stays
  // there, its star kept.
  saveWith(null);
  expect(await closeSaving(a)).toEqual([false, "a* b", "a"]);
  // The write succeeds, but a change arrives during it. What was saved has moved on while the
  // drawing is still unsaved, and that pair brings the message.
  saveWith({ ok: true }, () => noteChange(a));
  expect(await closeSaving(a)).toEqual([false, "a* b", "a"]);
  expect(appStore.get().toast?.text).toBe("a stays open: it was changed while it was being saved.");

  await activate(b.id);
  saveWith({ ok: true });
  await open("c");
  await activate(b.id);
  // a is still unsaved from the change made during the last write. It comes to the front for its
  // save, and once it is gone b, marked before, returns.
  expect(await closeSaving(a)).toEqual([true, "b c", "b"]);
  noteChange(b);
  expect(await closeSaving(b)).toEqual([true, "c", "c"]);
});

test("while a share hangs, the drawing that is saved there holds up no other", async () => {
  const [a, b] = [await open("a"), await open("b")];
  noteChange(b);
  let answer = (_: boolean) => {};
  b.writing = new Promise<boolean>((resolve) => {
    answer = resolve;
  }).finally(() => {
    b.writing = null;
  });
  const saved = runSave(b, async () => ({ ok: true }));
  const closed = close(b.id);
  // Closing b waits for its write outside any turn, so a can be shown meanwhile. b keeps its tab
  // and its star until the write has ended.
  expect([await activate(a.id), names(), shown()]).toEqual([true, ["a", "b*"], "a"]);
  answer(false);
  // The hanging write fails, but the save queued behind it succeeds, and the tab goes after that.
  expect([await saved, await closed, names()]).toEqual([true, true, ["a"]]);
});

test("a half-drawn shape is finished before its drawing is closed, also behind another one", async () => {
  const drawing = await open("a");
  await open("b");
  let isHalfDrawn = true;
  // A shape can be finished only while its drawing is in front. Closing a from behind b must
  // therefore show a first; otherwise no change would be noted and the tab would close unasked.
  const finishHalfDrawn = () => {
    if (isHalfDrawn && frontDrawing() === drawing) noteChange(drawing);
    isHalfDrawn = frontDrawing() !== drawing;
  };
  setCurrentAdapter(fakeAdapter({ finishHalfDrawn, isHalfDrawn: (asked) => isHalfDrawn && asked === drawing }));
  expect(await close(drawing.id)).toBe(false);
  expect([ask.mock.calls, names()]).toEqual([[["a"]], ["a*", "b"]]);
});

test("closing twice asks once, and what isn't to be saved is given up", async () => {
  const drawing = await open("a");
  noteChange(drawing);
  // The second call gets the promise of the first from `closing`, so one "cancel" answers both.
  expect(await Promise.all([close(drawing.id), close(drawing.id)])).toEqual([false, false]);
  expect(ask).toHaveBeenCalledOnce();
  ask.mockResolvedValue("discard");
  // Discarding doesn't mark the changes as saved: the drawing is still unsaved when its tab is
  // gone.
  expect([await close(drawing.id), isUnsaved(drawing), names()]).toEqual([true, true, []]);
});

test("a text that is still being typed is asked for, too", async () => {
  const drawing = await open("a");
  // Nothing is unsaved when closing first looks; the change comes only as the drawing is left. So
  // closing has to look again afterwards, and after "cancel" the drawing is brought back to the
  // front.
  const leaveDrawing = vi.fn(async (turn) => {
    if (frontDrawing()) noteChange(drawing);
    await plain.leaveDrawing(turn);
  });
  setCurrentAdapter(fakeAdapter({ leaveDrawing }));
  expect(await close(drawing.id)).toBe(false);
  expect([names(), shown()]).toEqual([["a*"], "a"]);
});

test.each([
  ["is a picked file that came back after a crash", "", true],
  ["isn't an equal one of a session or the library", "elsewhere", false],
])("an open drawing %s", async (_, home, isTaken) => {
  const bytes = encode("%PDF %%EOF");
  // The two cases differ in nothing but the home within the draft's key. Name and bytes match the
  // picked file both times, so they alone don't make it the same.
  const drafts = [{ key: draftKey("a.pdf", [bytes], home), pageIds: [] }];
  const disk = { bytes, plain: bytes, from: bytes };
  const tab = tabOf(makeDrawing({ name: "a.pdf", bytes, pageIds: [], disk, drafts }));
  viewerStore.set({ tabs: { tabs: [tab], active: null } });
  expect(await findTabOf(new File([bytes], "a.pdf"))).toBe(isTaken ? tab : null);
});

test("a picked file is taken as it stands in its tab, in front or not", async () => {
  const texts: string[] = [];
  // A new `File` is made at each call, so a tab can't be found by the object, only by what the two
  // have in common.
  const file = (name: string) => new File([name], name, { lastModified: 1 });
  const read = async (picked: File) => new TextDecoder().decode(await presentBytes(picked));
  setCurrentAdapter(
    fakeAdapter({
      savePdfParts: async ({ picture } = {}) => ({
        parts: [encode(`${picture?.drawing.name} as drawn on`)],
        breaks: [],
      }),
    }),
  );
  // In a browser: no save reaches the file.
  for (const name of ["a.pdf", "b.pdf", "c.pdf"]) await openPdfFile(file(name));
  const [a, b] = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
  noteChange(a);
  noteSaved(a, a.changes);
  noteChange(b);
  for (const name of ["a.pdf", "b.pdf", "c.pdf", "d.pdf"]) texts.push(await read(file(name)));
  // a is read from its tab although it counts as saved, b because it is unsaved. c is unchanged
  // and d has no tab, so both are read from the file.
  expect([texts.splice(0), shown()]).toEqual([["a.pdf as drawn on", "b.pdf as drawn on", "c.pdf", "d.pdf"], "c.pdf"]);

  [a.token, b.token] = ["file a", "file b"];
  vi.stubGlobal("window", { quorvelDesktop: { tokenOf: async ({ name }: File) => `file ${name[0]}` } });
  // On the desktop a save does reach the file, so a, being saved, is now read from there; b still
  // has unsaved changes.
  for (const name of ["a.pdf", "b.pdf", "d.pdf"]) texts.push(await read(file(name)));
  // b was saved over a, which is still shown as it was before.
  Object.assign(a, { token: "file b", seen: { size: 1, digest: "" } });
  b.seen = { size: 5, digest: "" };
  // Two tabs now have the token "file b". The picked file is 5 bytes long, as its text is its
  // name, which fits what b has seen and not the 1 of a.
  texts.push(await read(file("b.pdf")));
  vi.unstubAllGlobals();
  expect(texts).toEqual(["a.pdf", "b.pdf as drawn on", "d.pdf", "b.pdf as drawn on"]);
});

test("other people get a picked file without what is hidden in its own tab", async () => {
  const savePdfParts: typeof plain.savePdfParts = async ({ hideMarkups } = {}) => {
    return { parts: [encode(String(hideMarkups))], breaks: [] };
  };
  setCurrentAdapter(fakeAdapter({ savePdfParts }));
  const files = ["a.pdf", "b.pdf"].map((name) => new File([name], name, { lastModified: 1 }));
  for (const file of files) await openPdfFile(file);
  // Browsers give nothing of a file that was saved since it was picked.
  for (const file of files) file.slice = file.arrayBuffer = () => Promise.reject(new Error("changed")) as never;
  // This goes by the drawing in front when it is asked. b.pdf was opened last, so with no change
  // of front it would be false for both files.
  hiddenMarkupHooks.hideMarkups = () => shown() === "a.pdf";
  const modes: string[] = [];
  for (const file of files) modes.push(new TextDecoder().decode(await bytesWithoutHidden(file)));
  delete hiddenMarkupHooks.hideMarkups;
  expect(modes).toEqual(["leave-out-all", "leave-out"]);
});
