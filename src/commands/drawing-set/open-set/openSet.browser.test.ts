/*
 * Runs the open set against the real tabs and stores, with only the engine adapter, the dialog and
 * the title block reader replaced. A set is started from files or from a set file, sheets are
 * visited, and the tests compare the tabs, the rows and the last toast. Visits are queued and go
 * on after the call that asked for them, so a test has to wait for the queue before it looks at
 * what is shown. Drawings, tabs and hooks are shared by all tests, and the steps after each one
 * bring them back to an empty state.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { openPdfFile } from "@app/drawings/opening/openFiles";
import { shellOpens } from "@app/drawings/opening/pendingOpens";
import { activate, close, closeToMakeRoom, installTabs } from "@app/drawings/tabs/drawingTabs";
import { countPdfPages } from "@app/model/drawing-set/set-file/countPdfPages";
import { appStore } from "@app/state/app-store/appStore";
import { noteChange, noteSaved } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { desktopHooks, documentHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { reviewHooks } from "@app/state/reviewFolder";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import { removeTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { wait } from "@quorvel/core/events/wait";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { linkTargetBetween } from "../link-review/setLinks";
import { installDrawingSet } from "./installDrawingSet";
import { closeDrawingSet, drawingSetState, isInSet, otherDrawingsOfSet, showDrawingSet } from "./openSet";
import {
  addFilesToOpenSet,
  attachMissingSetFiles,
  editSheetInfo,
  moveSetFile,
  openSetFileWithDrawings,
  removeSetFile,
  startSetFromFiles,
} from "./picking";
import { saveSetFile, saveSetFiles } from "./saveSetFiles";
import { afterOthers, followSetLink, goToSetPage, goToSheet } from "./visiting";

/**
 * Mocks are set up before the imports run, so what they hand out has to be hoisted with them. The
 * answer false means that a person refuses whatever is asked.
 */
const askInDialog = vi.hoisted(() => vi.fn(async () => false));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

/**
 * Gives the same answer for every sheet, so a differing row shows where a typed name or a file's
 * name goes before the title block.
 */
const readBlock = vi.hoisted(() => vi.fn(async () => ({ number: "201-00", title: "Floor plan" })));
vi.mock("@app/adapter/documents/readers/sheetTitleBlock", () => ({ readSheetTitleBlock: readBlock }));

const plain = fakeAdapter();
/** What stands in the corner of each sheet. */
let titleBlock = "";
/** Drawings with as many pages as their bytes say. */
const adapter = fakeAdapter({
  async open(bytes, name, turn, { token } = {}) {
    // Page ids are made anew at each opening. A drawing that was closed and opened again therefore
    // shares no id with its earlier self, and whatever is remembered of its pages can't rest on
    // ids alone.
    const drawing = makeDrawing({
      ...{ name, bytes, token, pageIds: newPageIds(countPdfPages(bytes)) },
      disk: { bytes, plain: bytes, from: bytes },
    });
    drawing.ownMarkups = "read";
    // Goes through the adapter below, not the plain one, so that the app store gets the pages of
    // the new drawing.
    await adapter.showDrawing(drawing, turn);
    return drawing;
  },
  pageBoxes: () => ({ crop: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }) as ReturnType<typeof plain.pageBoxes>,
  textInRect: async () => titleBlock,
  async showDrawing(drawing, turn) {
    await plain.showDrawing(drawing, turn);
    const pages = drawing.pageIds.map((_, index) => ({ number: index + 1, label: `Sheet ${index + 1}` }));
    // Showing a drawing starts at its page 1. Any other page in a test's result was reached by the
    // set's own paging.
    appStore.set({ doc: { phase: "ready", name: drawing.name, error: null, pages: pages as never }, page: 1 });
  },
});

/**
 * Just enough text for the page count to be read. The name within keeps the contents of different
 * drawings apart.
 */
const pdf = (name: string, pages = 1) => new File([`<< /Type /Pages /Count ${pages} >> ${name}`], name);
/**
 * An empty step at the end of the queue: once it has had its turn, the visits asked for earlier
 * are over.
 */
const settled = () => afterOthers(async () => {});
const names = () => viewerStore.get().tabs.tabs.map(({ name, dirty }) => (dirty ? `${name}*` : name));
const toast = () => appStore.get().toast?.text;
/** As they are read of the drawing in front. */
const showLabels = (...labels: string[]) => pagePanelStore.set({ facts: { labels }, factsOf: frontDrawing()!.id });
/** The drawing in front and its page. */
const shown = () => `${frontDrawing()?.name} ${appStore.get().page}`;

async function go(setPage: number): Promise<string> {
  goToSetPage(setPage);
  await settled();
  return shown();
}

let ends: (() => void)[] = [];
// The set's part is installed anew for each test, since it hooks into paging and follows the tabs.
beforeEach(() => {
  setCurrentAdapter(adapter);
  ends = [installTabs(), installDrawingSet()];
});
afterEach(async () => {
  // A visit that is still queued could open another tab during the clean-up, so the queue is
  // emptied first.
  await settled();
  closeDrawingSet();
  for (const { id, drawing } of viewerStore.get().tabs.tabs) {
    // Closing a tab with unsaved changes is another matter than closing a saved one, so each
    // drawing's changes are marked as saved beforehand.
    noteSaved(drawing, drawing.changes);
    await close(id);
  }
  for (const end of ends) end();
  desktopHooks.save = undefined;
  titleBlock = "";
  pagePanelStore.reset();
  appStore.reset();
});

test("goes from sheet to sheet, and on from one drawing into the next", async () => {
  await startSetFromFiles([pdf("a.pdf", 2), pdf("b.pdf"), new File([""], "notes.txt")]);
  expect(toast()).toBe("1 of the files were left out of the set.");
  await settled();
  expect([names(), shown()]).toEqual([["a.pdf"], "a.pdf 1"]);
  // True only says that the set takes care of the step. The next drawing comes in front later, so
  // the page is looked at after the queue has settled.
  expect([await go(2), documentHooks.pageBeyond?.(1)]).toEqual(["a.pdf 2", true]);
  await settled();
  // Past the last sheet the set still answers true, but stays where it is.
  expect([shown(), documentHooks.pageBeyond?.(1)]).toEqual(["b.pdf 1", true]);
  await settled();
  expect(shown()).toBe("b.pdf 1");
  // Sheets are found by name whatever the case: "A P2" leads to the row "a p2".
  expect([goToSheet("A P2"), goToSheet("zzz")]).toEqual([true, false]);
  await settled();
  expect([shown(), toast()]).toEqual(["a.pdf 2", "No sheet is called zzz."]);
  // A link's page counts from 0. A file outside the set is answered with true as well, because the
  // set deals with it by a toast.
  expect([followSetLink("B.pdf", 0), followSetLink("c.pdf", 0)]).toEqual([true, true]);
  await settled();
  expect([shown(), toast()]).toEqual(["b.pdf 1", "c.pdf is not a file of this set."]);
});

test("three drawings stay open, and those with work that their files don't have", async () => {
  await startSetFromFiles("abcdef".split("").map((name) => pdf(`${name}.pdf`)));
  await settled();
  noteChange(frontDrawing()!);
  await go(2);
  const saved = frontDrawing()!;
  noteChange(saved);
  noteSaved(saved, saved.changes); // as a download: the picked file is still the old one
  // With a.pdf and b.pdf held open, there is room for one more. Each of these visits closes the
  // drawing before it, so only f.pdf is left of the last four.
  for (const page of [3, 4, 5, 6]) await go(page);
  expect(names()).toEqual(["a.pdf*", "b.pdf", "f.pdf"]);
  // Beside f.pdf there are five others. c, d and e have no tab any more, but what they held was
  // remembered when they closed.
  expect(otherDrawingsOfSet()).toMatchObject({ known: { length: 5 }, unknown: 0 });
  expect(await go(3)).toBe("c.pdf 1");
});

test("a drawing that people work on together stays open", async () => {
  // a.pdf is in a live session and b.pdf is shared for review. Neither has unsaved changes, so
  // only these hooks can keep them open.
  liveSessionHooks.savingOf = ({ name }) => (name === "a.pdf" ? { status: "open", pending: 0, unshared: 0 } : null);
  reviewHooks.isShared = ({ name }) => name === "b.pdf";
  await startSetFromFiles("abcde".split("").map((name) => pdf(`${name}.pdf`)));
  for (const page of [2, 3, 4, 5]) await go(page);
  expect(names()).toEqual(["a.pdf", "b.pdf", "e.pdf"]);
  // The hooks outlast the test and would hold drawings of the same names open in later ones.
  liveSessionHooks.savingOf = undefined;
  reviewHooks.isShared = undefined;
});

test("markups that were given up with their tab count no more", async () => {
  await startSetFromFiles([pdf("a.pdf"), pdf("b.pdf")]);
  await settled();
  const { id } = frontDrawing()!;
  await go(2);
  expect(otherDrawingsOfSet()).toMatchObject({ known: { length: 1 }, unknown: 0 });
  noteChange(viewerStore.get().tabs.tabs[0]!.drawing);
  // Takes the tab straight out of the list, with its change unsaved. What was known of a.pdf
  // included that change, so it has to be forgotten and the drawing counts as unknown.
  viewerStore.set(({ tabs }) => ({ tabs: removeTab(tabs, id) }));
  expect(otherDrawingsOfSet()).toEqual({ known: [], unknown: 1 });
});

test("a drawing of the set that was opened by other ways belongs to it, and is saved with it", async () => {
  const files = [pdf("a.pdf"), pdf("b.pdf")];
  await startSetFromFiles(files);
  await settled();
  // The ordinary way of opening, without the set. The tab is still recognised as the set's second
  // drawing, because it comes from the same picked file.
  await openPdfFile(files[1]!);
  await settled();
  expect([names(), isInSet()]).toEqual([["a.pdf", "b.pdf"], true]);
  // Closing the set leaves its tabs open, so the change below is made while no set is there. The
  // set started afterwards has to find the changed tab by itself.
  closeDrawingSet();
  noteChange(frontDrawing()!);
  desktopHooks.save = async () => {
    const drawing = frontDrawing()!;
    noteSaved(drawing, drawing.changes);
    return true;
  };
  await startSetFromFiles(files);
  expect([await saveSetFiles(), toast()]).toEqual([1, "Saved 1 file of the set."]);
});

test("a drawing that is open already isn't opened twice", async () => {
  const files = [pdf("a.pdf"), pdf("b.pdf")];
  await startSetFromFiles(files);
  await go(2);
  closeDrawingSet();
  // Without a set, paging past the end is left to others.
  expect(documentHooks.pageBeyond?.(1)).toBe(false);
  await startSetFromFiles(files);
  await settled();
  expect([names(), shown()]).toEqual([["a.pdf", "b.pdf"], "a.pdf 1"]);
});

test("a set file brings back its sheets, and greys those whose drawings are missing", async () => {
  const files = [pdf("a.pdf", 2), pdf("b.pdf"), pdf("c.pdf")];
  await startSetFromFiles(files);
  await settled();
  moveSetFile(0, 1);
  // Stands for a save that changed the file's size. The entry has to take over the 77, or the set
  // file would describe the drawing as it was before.
  frontDrawing()!.seen = { size: 77, digest: "" };
  viewerStore.set({}); // it was saved
  let text = "";
  // The set file leaves as a download here. Its text is caught from the blob, and the click is
  // silenced so that the browser downloads nothing.
  vi.spyOn(URL, "createObjectURL").mockImplementation((blob) => {
    void (blob as Blob).text().then((read) => {
      text = read;
    });
    return "blob:none";
  });
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  saveSetFile();
  vi.restoreAllMocks();
  await vi.waitFor(() => expect(text).toContain('"size": 77'));

  // b.pdf is left out on purpose. a.pdf is found by its name although its entry says 77 bytes and
  // the picked file has another size.
  await openSetFileWithDrawings(new File([text], "Set.qpset"), [files[0]!, files[2]!]);
  await settled();
  expect(drawingSetState().rows.map(({ name, missing }) => (missing ? `(${name})` : name))).toEqual([
    ...["(b)", "a p1", "a p2", "c"],
  ]);
  // The first sheet is b.pdf's, which is missing, so the set opens at the first sheet that has a
  // drawing.
  expect([toast(), shown()]).toEqual([expect.stringMatching(/^1 of the set's files were not picked/), "a.pdf 1"]);
  await go(1);
  expect(toast()).toBe("b.pdf was not picked. Use Find files in the sheet list.");
  attachMissingSetFiles([files[1]!]);
  expect(await go(1)).toBe("b.pdf 1");
  await addFilesToOpenSet([pdf("d.pdf"), new File([""], "e.txt")]);
  // The order is b, a, c, d at this point, so entry 1 is a.pdf with both of its sheets.
  removeSetFile(1);
  expect(drawingSetState().set?.entries.map(({ path }) => path)).toEqual(["b.pdf", "c.pdf", "d.pdf"]);

  // 512 KB are 524288 bytes, and this is one more. The file is refused before it replaces
  // anything: the three sheets of b, c and d stay.
  await openSetFileWithDrawings(new File(["x".repeat(524289)], "Set.qpset"), []);
  expect([toast(), drawingSetState().rows.length]).toEqual(["This set file is too large (over 512 KB).", 3]);
});

test("drawings of several folders are found below the set file, also where two have one name", async () => {
  const below = [
    { path: "Issued/plan.pdf", size: 2 },
    { path: "New/plan.pdf", size: 3 },
    { path: "New/roof.pdf", size: 9 },
  ];
  window.quorvelDesktop = {
    tokenOf: async (_: File, path: string) => path,
    setMembers: { read: async () => null, find: async () => below, open: () => {} },
  } as unknown as QuorvelDesktop;
  // The sizes are 3, 2, 1 and 0. The first plan.pdf gets the one of 3 bytes in New, the second the
  // one of 2 bytes in Issued. roof.pdf is the only one of its name, so it is taken although 9 is
  // not 1.
  const entries = ["plan.pdf", "plan.pdf", "roof.pdf", "gone.pdf"].map((path, index) => ({ path, size: 3 - index }));
  const text = JSON.stringify({ format: "quorvel-set", version: 1, entries });
  await openSetFileWithDrawings(new File([text], "Set.qpset"), []);
  delete window.quorvelDesktop;
  const found = drawingSetState().members.map(({ file }) => file && "path" in file && file.path);
  // The stubbed shell never delivers the first sheet's drawing. Without this word that its opening
  // is over, the queue would go on waiting for it.
  shellOpens.emit("ended", "New/plan.pdf");
  expect(found).toEqual(["New/plan.pdf", "Issued/plan.pdf", "New/roof.pdf", null]);
});

test("a drawing of the same name that is open already isn't taken for the one beside the set file", async () => {
  const bytes = new TextEncoder().encode("/Count 1");
  const open = (token: string) => openBytes(bytes, "a.pdf", { token, isQueued: true });
  await open("issue 1");
  window.quorvelDesktop = {
    // The shell's token tells the two drawings apart where name and bytes are the same. The
    // opening comes by a timer, since the shell answers later and not within the call.
    tokenOf: async () => "issue 2",
    setMembers: { read: async () => new Uint8Array(), open: () => setTimeout(() => open("issue 2")) },
  } as unknown as QuorvelDesktop;
  const text = JSON.stringify({ format: "quorvel-set", version: 1, entries: [{ path: "a.pdf", pages: 1 }] });
  await openSetFileWithDrawings(new File([text], "Set.qpset"), []);
  await settled();
  delete window.quorvelDesktop;
  expect([frontDrawing()?.token, isInSet()]).toEqual(["issue 2", true]);
});

test("each drawing of a set that the shell opens comes at the first try, also when the oldest closes for it", async () => {
  const paths = ["a.pdf", "b.pdf", "c.pdf", "d.pdf", "e.pdf"];
  const open = (path: string) => openBytes(new TextEncoder().encode("/Count 1"), path, { token: path, isQueued: true });
  window.quorvelDesktop = {
    tokenOf: async (_: File, path: string) => path,
    setMembers: { read: async () => new Uint8Array(), open: (_: File, path: string) => setTimeout(() => open(path)) },
  } as unknown as QuorvelDesktop;
  const entries = paths.map((path) => ({ path, pages: 1 }));
  await openSetFileWithDrawings(
    new File([JSON.stringify({ format: "quorvel-set", version: 1, entries })], "Set.qpset"),
    [],
  );
  await settled();
  const seen: string[] = [];
  // Each sheet is asked for once. From the fourth drawing on, the oldest tab has to close while
  // the new one comes in, and the visit must still end at the new one.
  for (const page of [2, 3, 4, 5]) seen.push(await go(page));
  delete window.quorvelDesktop;
  expect([seen, names()]).toEqual([paths.slice(1).map((path) => `${path} 1`), paths.slice(2)]);
});

test("a file that can't be opened keeps no other sheet waiting, and one that is opened anew stays in the set", async () => {
  const open = (path: string) => openBytes(new TextEncoder().encode("/Count 1"), path, { token: path, isQueued: true });
  const answer = (path: string) => {
    // The shell gives up on this file: it reports the end of the opening without any drawing.
    if (path === "moved.pdf") shellOpens.emit("ended", path);
    else void open(path);
  };
  window.quorvelDesktop = {
    tokenOf: async (_: File, path: string) => path,
    hasFile: async (path: string) => !path.startsWith("moved"),
    setMembers: { read: async () => new Uint8Array(), open: (_: File, path: string) => setTimeout(answer, 0, path) },
  } as unknown as QuorvelDesktop;
  const entries = ["a.pdf", "moved.pdf", "c.pdf", "moved 2.pdf"].map((path) => ({ path, pages: 1 }));
  const text = JSON.stringify({ format: "quorvel-set", version: 1, entries });
  await openSetFileWithDrawings(new File([text], "Set.qpset"), []);
  await settled();
  // The visit to moved.pdf leaves a.pdf in front, and the queue goes on to c.pdf.
  expect([await go(2), await go(3)]).toEqual(["a.pdf 1", "c.pdf 1"]);
  // "moved 2.pdf" was never visited. It is missing because the shell says that it has no such
  // file.
  expect(drawingSetState().rows.map(({ missing }) => missing)).toEqual([false, true, false, true]);
  const { id } = frontDrawing()!;
  // Opens c.pdf a second time and then closes the older tab. The set's entry must pass to the
  // newer one, or the drawing in front would no longer belong to the set.
  await open("c.pdf");
  await closeToMakeRoom(id);
  await settled();
  delete window.quorvelDesktop;
  expect([names(), isInSet()]).toEqual([["a.pdf", "c.pdf"], true]);
});

test("a link leads to the first of two drawings of one name, and to no other", async () => {
  await startSetFromFiles([pdf("a.pdf"), pdf("Cover.pdf"), pdf("cover.pdf", 2)]);
  const [a, first, second] = drawingSetState().members.map((member) => ({ member, page: 0 }));
  const cover = { kind: "remote", file: "Cover.pdf", page: 0 };
  // A link names only a file, and the two names differ only in case. It would lead to the first of
  // them, so no target is given for the second.
  expect([linkTargetBetween(a!, first!, null), linkTargetBetween(a!, second!, null)]).toEqual([cover, null]);
  expect([linkTargetBetween(first!, second!, null), linkTargetBetween(second!, first!, null)]).toEqual([null, cover]);
});

test("saves the changed drawings and comes back to where the person went, and stops at the first that isn't saved", async () => {
  await startSetFromFiles([pdf("a.pdf"), pdf("b.pdf"), pdf("c.pdf")]);
  await settled();
  expect([await saveSetFiles(), toast()]).toEqual([0, "No file in the set has unsaved changes."]);
  // Leaves a.pdf and b.pdf changed and c.pdf unchanged in front, which is where the save should
  // come back to.
  for (const page of [1, 2, 3]) {
    await go(page);
    if (page < 3) noteChange(frontDrawing()!);
  }
  const saved: string[] = [];
  desktopHooks.save = async () => {
    const drawing = frontDrawing()!;
    // In the first round a.pdf is saved, and b.pdf is refused while one name is in the list.
    if (drawing.name === "b.pdf" && saved.length === 1) return false;
    // True only in the second round, when the list holds "a.pdf" and "again". It acts as a person
    // who turns to a.pdf during the save, and the set must not take them back to c.pdf afterwards.
    if (saved.length === 2) void activate(viewerStore.get().tabs.tabs[0]!.id);
    saved.push(drawing.name);
    noteSaved(drawing, drawing.changes);
    return true;
  };
  expect([await saveSetFiles(), toast(), shown()]).toEqual([
    ...[1, "b.pdf was not saved, so the set's save stopped there.", "c.pdf 1"],
  ]);
  saved.push("again");
  expect([await saveSetFiles(), toast(), names()]).toEqual([
    ...[1, "Saved 1 file of the set.", ["a.pdf", "b.pdf", "c.pdf"]],
  ]);
  await settled();
  expect(shown()).toBe("a.pdf 1");
});

test("the number in the title block counts more than a page label that is none", async () => {
  titleBlock = "SHEET A-7";
  await startSetFromFiles([pdf("a.pdf", 2)]);
  await settled();
  // "Layout1" doesn't look like a sheet number, so the first sheet takes A-7 from its title block.
  // The second keeps its label A-2, although the same text stands in its corner.
  showLabels("Layout1", "A-2");
  showLabels("Layout1", "A-2"); // read anew
  await vi.waitFor(() => expect(drawingSetState().rows.map(({ number }) => number)).toEqual(["A-7", "A-2"]));
});

test("sheets are called as their title blocks say, and a drawing of one sheet as its file", async () => {
  const backend = { rendererDocument: { getOutline: async () => null } } as unknown as PdfDocument;
  setCurrentAdapter({ ...adapter, engineHandles: () => ({ backend }) as ReturnType<typeof adapter.engineHandles> });
  await startSetFromFiles([pdf("a.pdf", 2), pdf("b.pdf")]);
  await settled();
  const rows = () => drawingSetState().rows.map(({ number, name }) => `${number} ${name}`);
  // An empty number counts as not typed, so the title block may still fill it in. The typed name
  // stays.
  editSheetInfo(drawingSetState().rows[1]!, { number: "", name: "Roof" });
  showLabels("1", "2");
  await vi.waitFor(() => expect(rows()).toEqual(["201-00 Floor plan", "201-00 Roof", " b"]));
  // Labels are read only of the drawing in front, so b.pdf has to be there before its own can
  // arrive.
  await go(3);
  showLabels("1");
  await vi.waitFor(() => expect(rows()[2]).toBe("201-00 b"));
});

test("sheet numbers come from the drawing in front, and go along with its pages", async () => {
  const files = [pdf("a.pdf", 2), pdf("b.pdf")];
  await startSetFromFiles(files);
  await settled();
  showLabels("A-1", "A-2");
  const numbers = () => drawingSetState().rows.map(({ number }) => number);
  await vi.waitFor(() => expect(numbers()).toEqual(["A-1", "A-2", ""]));
  closeDrawingSet();
  await startSetFromFiles(files);
  // No labels are shown again: the numbers are still known from the tab, which stayed open.
  await vi.waitFor(() => expect(numbers()).toEqual(["A-1", "A-2", ""]));
  const drawing = frontDrawing()!;
  // A new page goes first and the two old ones swap places. The numbers follow the page ids, so
  // the rows read none, A-2, A-1, and not A-1, A-2, none.
  drawing.pageIds = [...newPageIds(1), ...drawing.pageIds.toReversed()];
  showLabels("1", "2", "3");
  await vi.waitFor(() => expect(numbers()).toEqual(["", "A-2", "A-1", ""]));
});

test("a drawing never gets the labels of the one that was in front before it", async () => {
  await startSetFromFiles([pdf("a.pdf"), pdf("b.pdf")]);
  await settled();
  showLabels("A-1");
  // Makes the panel store speak up while its labels are still those of a.pdf. They name the
  // drawing they were read of, so b.pdf must not take over A-1.
  const off = onFrontChange(() => pagePanelStore.set({ undo: [] })); // before anybody has read the new one's
  await go(2);
  off();
  await wait(0);
  expect(drawingSetState().rows.map(({ number }) => number)).toEqual(["A-1", ""]);
});

test("a set that people have put in order gives way only when they want that, or have its file", async () => {
  const files = [pdf("a.pdf"), pdf("b.pdf")];
  await startSetFromFiles(files);
  moveSetFile(0, 1);
  expect(unfinishedWorkStore.get().sentences).toEqual(["What you changed in the set is not saved in a set file."]);
  await startSetFromFiles([pdf("c.pdf")]);
  expect([askInDialog.mock.calls.length, drawingSetState().rows.map(({ name }) => name)]).toEqual([1, ["b", "a"]]);
  const saveAs = async () => {
    // Replaces the set by an equal copy in the middle of the save. That is no edit by a person, so
    // the set still counts as saved afterwards.
    showDrawingSet({ ...drawingSetState().set! }); // another sheet was read meanwhile
    return { name: "Set" };
  };
  vi.stubGlobal("quorvelDesktop", { saveAs });
  await saveSetFile();
  vi.unstubAllGlobals();
  expect(unfinishedWorkStore.get().sentences).toEqual([]);
  await startSetFromFiles(files);
  // Still one question in all: the set is in a file now, so the next one takes its place without
  // asking.
  expect([askInDialog.mock.calls.length, drawingSetState().rows.map(({ name }) => name)]).toEqual([1, ["a", "b"]]);
});

test("what people typed for a sheet outlasts the deletion of its page, and the closing of its drawing", async () => {
  await startSetFromFiles([pdf("a.pdf", 2), ...["b", "c", "d", "e"].map((name) => pdf(`${name}.pdf`))]);
  await settled();
  showLabels("1", "2");
  await vi.waitFor(() => expect(drawingSetState().members[0]!.titles).toBe("read"));
  const typed = () =>
    drawingSetState()
      .rows.slice(0, 2)
      .map(({ number, name }) => `${number} ${name}`);
  const [first, second] = drawingSetState().rows;
  // Only the number is new here. The name is handed back as it was and so doesn't count as typed:
  // it goes on following the page's place, as "a p2" shows once the pages are reversed.
  editSheetInfo(first!, { number: "S-1", name: first!.name });
  editSheetInfo(second!, { number: "S-2", name: "Roof" });
  const drawing = frontDrawing()!;
  const { pageIds } = drawing;
  const movePages = async (to: readonly string[]) => {
    drawing.pageIds = to;
    showLabels(...to.map((_, index) => String(index + 1)));
    await wait(0);
  };
  // Deletes the first page. Its typed number has no row for now, but must be kept for when the
  // page returns.
  await movePages([pageIds[1]!]);
  expect(drawingSetState().rows.slice(0, 2)).toMatchObject([{ name: "Roof" }, { entry: 1 }]);
  await movePages(pageIds);
  expect(typed()).toEqual(["S-1 a p1", "S-2 Roof"]);
  await movePages(pageIds.toReversed());
  expect(typed()).toEqual(["S-2 Roof", "S-1 a p2"]);
  drawing.drafts = [{ key: "a", pageIds }]; // nobody saves it
  // Pages 3 to 6 are the other four drawings, which is enough to close a.pdf. The last visit opens
  // it from its file, with new page ids and in the file's order, and the typed texts have to find
  // their sheets again.
  for (const page of [3, 4, 5, 6, 1]) await go(page);
  showLabels("1", "2");
  await wait(0);
  expect([frontDrawing() === drawing, typed()]).toEqual([false, ["S-1 a p1", "S-2 Roof"]]);
});
