import { newSetFromFiles } from "@app/model/drawing-set/set-file/setEditing";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { KeptSet } from "@quorvel/core/bridge/files";
import { afterEach, expect, test, vi } from "vitest";
import { bringBackSet } from "./keptSet";
import { closeDrawingSet, drawingSetState, SetMember, showDrawingSet } from "./openSet";
import { editSheetInfo, moveSetFile } from "./picking";
import { afterOthers, goToSetPage } from "./visiting";

const FILES = ["a.pdf", "b.pdf", "c.pdf"].map((name) => new File([name], name));

/** The second drawing comes first, and the first one's sheet has a name. */
function openEditedSet(): void {
  const counted = FILES.map(({ name, size }) => ({ name, size, pages: 1 }));
  const members = FILES.map((file) => new SetMember(file));
  showDrawingSet(newSetFromFiles("Tower", counted), members);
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
    tokenOf: async ({ name }: File) => name,
  });
  await bringBackSet();
  openEditedSet();
  await expect.poll(() => keepSet.mock.lastCall?.[1]).toEqual(["b.pdf", "a.pdf", "c.pdf"]);
  const [text, tokens] = keepSet.mock.lastCall!;
  closeDrawingSet();

  kept = { text: text!, files: tokens.map((token) => (token === "c.pdf" ? null : { token, name: token })) };
  await bringBackSet();
  expect([drawingSetState().set?.name, rows()]).toEqual(["Tower", ["b", "Roof", "c?"]]);
  expect(appStore.get().toast?.text).toBe("Your set is back, but these could not be opened again: c.pdf.");
  expect(unfinishedWorkStore.get().sentences).toHaveLength(1);
  goToSetPage(2);
  await vi.waitFor(() => expect(openKnown).toHaveBeenCalledWith("a.pdf"));
  appStore.set({ doc: { ...EMPTY_DOC, phase: "error", name: "a.pdf" } }); // or it would be waited for
});

test("in a browser the set is back after a crash with the drawings that are, and another window leaves it alone", async () => {
  const stored = () => JSON.parse(sessionStorage.getItem("quorvel-markup.set") ?? "null");
  await bringBackSet();
  openEditedSet();
  await expect.poll(stored).toBeTruthy();
  const note = stored();
  closeDrawingSet();
  await expect.poll(stored).toBeNull();

  const bytes = new TextEncoder().encode("a.pdf");
  const drawing = makeDrawing({ name: "a.pdf", bytes, pageIds: ["1"], disk: { bytes, plain: bytes, from: bytes } });
  const tab = { id: drawing.id, name: "a.pdf", dirty: true, drawing };
  viewerStore.set({ tabs: { tabs: [tab], active: tab.id } });
  sessionStorage.setItem("quorvel-markup.set", JSON.stringify(note)); // by a page that is still open
  await bringBackSet();
  expect(drawingSetState().set).toBeNull();
  sessionStorage.setItem("quorvel-markup.set", JSON.stringify({ ...note, page: "gone" }));
  await bringBackSet();
  await afterOthers(() => {});
  expect([rows(), drawingSetState().members[1]!.tabId]).toEqual([["b?", "Roof", "c?"], tab.id]);
  viewerStore.set({ tabs: { tabs: [], active: null } });
});
