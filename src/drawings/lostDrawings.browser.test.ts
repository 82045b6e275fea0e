/*
 * Runs the restoring of lost drawings against the window's real session storage and the draft
 * storage, with a fake engine and a mocked question. The long test is one sequence: it seeds
 * copies, drafts and notes, restores once, then changes tabs and hooks and reads the notes again.
 * Each step builds on the state the last one left, so their order matters. The short test covers a
 * kept copy that belongs to the library.
 */
import { appStore } from "@app/state/app-store/appStore";
import { noteChange } from "@app/state/drawing/changes";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { libraryHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { setPageActions } from "@app/state/engine-access/pageActions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { expect, test, vi } from "vitest";
import { draftStorage } from "./drafts/draftStorage";
import { keepCopyOf, openKeptFile } from "./drafts/keptFiles";
import { bringBackLostDrawings } from "./lostDrawings";
import { openBytes } from "./opening/openBytes";
import { installTabs } from "./tabs/drawingTabs";

/**
 * Hoisted because vi.mock runs before the imports and needs it by then. The answer false means
 * nobody picks files, so no file dialog opens.
 */
const askInDialog = vi.hoisted(() => vi.fn(async (_question: object) => false));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

test("drawings that the page before left unsaved are tabs again", async () => {
  setCurrentAdapter(fakeAdapter());
  const opening = vi.fn(openBytes);
  setPageActions({
    openBytes: opening,
    goTo: () => {},
    downloadBlob: () => true,
    copyOfOpenPdf: () => Promise.reject(),
  });
  installTabs();
  for (const name of ["kept.pdf", "later.pdf"])
    await keepCopyOf(name, new TextEncoder().encode(name), `key of ${name}`);
  // An equal file of the library that another window has open.
  await keepCopyOf("kept.pdf", new TextEncoder().encode("kept.pdf"), "kept.pdf|8|a@7", "7");
  // A draft without a kept copy: the drawing can't be opened, but its markups aren't lost either.
  await draftStorage().keep("gone.pdf|1|a", { name: "gone.pdf", xfdf: "", at: 1 });
  // Bound before the spy replaces the method; otherwise the mock would call itself.
  const keys = draftStorage().keys.bind(draftStorage());
  vi.spyOn(draftStorage(), "keys").mockImplementation((start) =>
    start === "unread.pdf|" ? Promise.reject(new Error("torn")) : keys(start),
  );
  const inLibrary = { name: "in library.pdf", libraryFile: "1" };
  // The note for later.pdf has no draft key, so its tab is found by name alone, which works while
  // just one tab has that name.
  const account = { kind: "account", account: "box", id: "7", folder: null, name: "later.pdf" };
  const cameFrom = vi.fn();
  libraryHooks.cameFrom = cameFrom;
  // Must be stored before the call below, which reads the notes at its start and then overwrites
  // them. Plain strings count as notes with only a name.
  sessionStorage.setItem(
    "quorvel-markup.unsaved",
    JSON.stringify([
      { name: "kept.pdf", draftKey: "key of kept.pdf", isIncomplete: true },
      "gone.pdf",
      "unread.pdf",
      "wiped.pdf",
      { name: "later.pdf", account },
      inLibrary,
    ]),
  );
  let openBefore = 0;
  const openFromLibrary = vi.fn(async () => {
    openBefore = viewerStore.get().tabs.tabs.length;
    return true;
  });
  await bringBackLostDrawings(openFromLibrary);
  expect(openFromLibrary.mock.calls).toEqual([["1", "in library.pdf"]]);
  expect(openBefore).toBe(2); // it was in front, and is so again
  const { tabs } = viewerStore.get().tabs;
  expect(tabs.map(({ name }) => name)).toEqual(["kept.pdf", "later.pdf"]);
  // The draft key picks this copy over the equal one with library id 7.
  expect(opening.mock.calls[0]![2]?.keptCopy?.id).toMatch(/ key of kept.pdf$/);
  expect(cameFrom.mock.calls).toEqual([[tabs[1].drawing, account]]); // it is saved back there
  expect(askInDialog.mock.calls).toMatchObject([[{ text: expect.stringContaining(" gone.pdf and unread.pdf again") }]]);
  expect(appStore.get().toast?.text).toContain("has lost wiped.pdf and its unsaved markups");
  // The message about incomplete changes waits behind the one about wiped.pdf, and shows once that
  // is gone.
  appStore.set({ toast: null });
  expect(appStore.get().toast?.text).toContain("could not keep your last changes to kept.pdf:");

  // The next page asks for those again that only the person can open.
  const awaited = ["gone.pdf", "unread.pdf"].map((name) => ({ name, isAwaited: true }));
  // Others stay noted until their drafts can be laid over them, and are noted again as soon as they are unsaved.
  const noted = () => JSON.parse(sessionStorage.getItem("quorvel-markup.unsaved")!);
  const [kept, later] = [{ name: "kept.pdf" }, { name: "later.pdf" }];
  // Neither tab is dirty: they are noted because their own markups are still unread.
  expect(noted()).toEqual([...awaited, kept, later]);
  viewerStore.set({ tabs: { tabs, active: tabs[0].id } });
  expect(noted()).toEqual([...awaited, later, kept]);
  // This assignment notifies nobody; the store update after it makes the notes be written anew.
  for (const { drawing } of tabs) drawing.ownMarkups = "read";
  viewerStore.set({ menu: null });
  expect(noted()).toEqual(awaited);
  noteChange(tabs[0].drawing);
  expect(noted()).toEqual([...awaited, kept]);
  for (const [status, own] of [["open", []] as const, ["ended", [kept]] as const]) {
    liveSessionHooks.savingOf = () => ({ status, pending: 1, unshared: 0 }); // while it lasts, the session has the markups
    noteChange(tabs[0].drawing);
    expect(noted()).toEqual([...awaited, ...own]);
  }
  liveSessionHooks.savingOf = undefined;
  libraryHooks.fileOf = () => "2";
  viewerStore.set({ menu: null });
  expect(noted()).toEqual([...awaited, { ...kept, libraryFile: "2" }]);

  // A duplicated tab begins with the storage of this one, which is still open.
  await bringBackLostDrawings(openFromLibrary);
  // The page noted by the first call hasn't ended, so nothing is opened: still one library call
  // and two tabs.
  expect([openFromLibrary.mock.calls.length, viewerStore.get().tabs.tabs.length]).toEqual([1, 2]);
  expect(appStore.get().toast?.text).toBe("Still open in another tab, with unsaved markups: kept.pdf.");
});

test("the kept copy of a file of the library opens as that file", async () => {
  const copy = await keepCopyOf("mine.pdf", new Uint8Array(5), "mine.pdf|5|a", "9");
  libraryHooks.openFile = vi.fn(async () => true);
  await openKeptFile((copy as { id: string }).id);
  expect(libraryHooks.openFile).toHaveBeenCalledWith("9", "mine.pdf");
});
