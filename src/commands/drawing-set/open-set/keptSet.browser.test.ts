/*
 * Checks that an open set outlives the end of the application or of its page, once by the shell's
 * storage and once by the window's session storage. Each test first calls bringBackSet with
 * nothing kept, because that call also starts the noting of later changes. It then edits a set,
 * waits for the delayed note, closes the set and hands the captured note to another bringBackSet.
 * The stores and hooks are shared by the whole application, so the tests put them back at their
 * end.
 */
import { shellOpens } from "@app/drawings/opening/pendingOpens";
import { newSetFromFiles } from "@app/model/drawing-set/set-file/setEditing";
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { KeptSet } from "@quorvel/core/bridge/files";
import { afterEach, expect, test, vi } from "vitest";
import { bringBackSet } from "./keptSet";
import { closeDrawingSet, drawingSetState, followMembers, SetMember, showDrawingSet } from "./openSet";
import { editSheetInfo, moveSetFile } from "./picking";
import { goToSetPage } from "./visiting";

/**
 * Each file holds its own name as its content, so a.pdf has 5 bytes. The drawing that openTab
 * makes of that name has the same size and can be matched with the entry.
 */
const FILES = ["a.pdf", "b.pdf", "c.pdf"].map((name) => new File([name], name));

/** The second drawing comes first, and the first one's sheet has a name. */
function openEditedSet(): void {
  const counted = FILES.map(({ name, size }) => ({ name, size, pages: 1 }));
  const members = FILES.map((file) => new SetMember(file));
  showDrawingSet(newSetFromFiles("Tower", counted), members);
  // Row 0 is a.pdf's sheet only until the move below, which makes the order b, a, c.
  editSheetInfo(drawingSetState().rows[0]!, { number: "A-1", name: "Roof" });
  moveSetFile(0, 1);
}

const rows = () => drawingSetState().rows.map(({ name, missing }) => (missing ? `${name}?` : name));

afterEach(() => {
  closeDrawingSet();
  appStore.reset();
  vi.unstubAllGlobals();
});

test("a set that was open when the application died is back with its order, names and drawings that nobody had opened", async () => {
  setCurrentAdapter(fakeAdapter());
  const keepSet = vi.fn<(text: string | null, files: readonly string[]) => void>();
  const openKnown = vi.fn();
  let kept: KeptSet | null = null;
  vi.stubGlobal("quorvelDesktop", {
    keepSet,
    openKnown,
    keptSet: async () => kept,
    hasFile: async () => true,
    tokenOf: async ({ name }: File) => name,
  });
  // Nothing is kept yet, so this brings nothing back, but from here on changes reach keepSet.
  await bringBackSet();
  openEditedSet();
  await expect.poll(() => keepSet.mock.lastCall?.[1]).toEqual(["b.pdf", "a.pdf", "c.pdf"]);
  // Taken before the set closes, since closing is noted as well and would become the last call.
  const [text, tokens] = keepSet.mock.lastCall!;
  closeDrawingSet();

  // The null stands for a file that the shell can't find again: c.pdf keeps its entry but counts
  // as missing.
  kept = { text: text!, files: tokens.map((token) => (token === "c.pdf" ? null : { token, name: token })) };
  await bringBackSet();
  expect([drawingSetState().set?.name, rows()]).toEqual(["Tower", ["b", "Roof", "c?"]]);
  expect(appStore.get().toast?.text).toBe("Your set is back, but these could not be opened again: c.pdf.");
  expect(unfinishedWorkStore.get().sentences).toHaveLength(1);
  goToSetPage(2);
  await vi.waitFor(() => expect(openKnown).toHaveBeenCalledWith("a.pdf"));
  shellOpens.emit("ended", "a.pdf"); // or it would be waited for
});

/** As it was opened in a browser. */
function openTab(name: string): string {
  const bytes = new TextEncoder().encode(name);
  const drawing = makeDrawing({ name, bytes, pageIds: ["1"], disk: { bytes, plain: bytes, from: bytes } });
  viewerStore.set({ tabs: { tabs: [{ id: drawing.id, name, dirty: true, drawing }], active: drawing.id } });
  return drawing.id;
}

test("in a browser the set is back with unsaved drawings and those in the library, and another window leaves it alone", async () => {
  setCurrentAdapter(fakeAdapter());
  const stored = () => JSON.parse(sessionStorage.getItem("quorvel-markup.set") ?? "null");
  const openFile = vi.fn(async () => false);
  Object.assign(libraryHooks, { openFile, fileOf: ({ name }: Drawing) => (name === "c.pdf" ? "7" : null) });
  const stopFollowing = followMembers();
  await bringBackSet();
  openEditedSet();
  // The second move of openEditedSet leaves c.pdf third, so its member has index 2. Assigning the
  // tab tells no store, which is why the viewer store is set right after it.
  drawingSetState().members[2]!.tabId = openTab("c.pdf");
  viewerStore.set({}); // it is saved
  await expect.poll(() => stored()?.library).toEqual([null, null, { id: "7", name: "c.pdf" }]);
  const note = stored();
  closeDrawingSet();
  await expect.poll(stored).toBeNull();

  const unsaved = openTab("a.pdf");
  // The note still bears this page's own mark. As this page hasn't ended, the set is taken to be
  // in use and stays where it is.
  sessionStorage.setItem("quorvel-markup.set", JSON.stringify(note)); // by a page that is still open
  await bringBackSet();
  expect(drawingSetState().set).toBeNull();
  sessionStorage.setItem("quorvel-markup.set", JSON.stringify({ ...note, page: "gone" }));
  await bringBackSet();
  // b.pdf has neither a tab nor a place in the library. a.pdf is matched with its unsaved tab by
  // name and size, and c.pdf comes from the library as number 7.
  expect([rows(), drawingSetState().members[1]!.tabId]).toEqual([["b?", "Roof", "c"], unsaved]);
  goToSetPage(3);
  await vi.waitFor(() => expect(openFile).toHaveBeenCalledWith("7", "c.pdf"));
  stopFollowing();
  Object.assign(libraryHooks, { openFile: undefined, fileOf: undefined });
  viewerStore.set({ tabs: { tabs: [], active: null } });
});
