/*
 * Runs the library, the tabs and the save code together on one test screen and compares what a
 * drawing holds with what the library keeps. A typical test puts a file into the library, opens
 * it, changes the drawing, the stored file or both, saves, and reads the markup ids and file names
 * back. Shared projects are played by a test server inside the page, which a test can cut off. The
 * screen, the installed watchers and the opened library are shared by the tests, so whatever a
 * test sets beyond open tabs and personal files it has to put back itself.
 */
import { samplePlan, TestScreen } from "@app/adapter/engine/testScreen";
import { openBytes } from "@app/drawings/opening/openBytes";
import { runSave } from "@app/drawings/save-state/runSave";
import { saveState } from "@app/drawings/save-state/saveState";
import { discardDraft, installSaveWatch } from "@app/drawings/save-state/saveWatch";
import { activate, close, installTabs } from "@app/drawings/tabs/drawingTabs";
import type { Project } from "@app/model/hub/project";
import type { AppState, ToastChoice } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { hubStore } from "@app/state/hubStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { geometryBounds } from "@quorvel/annotations/geometry/bounds/markupBounds";
import type { ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeJsonElement } from "@quorvel/core/guardedXml";
import { makeScale } from "@quorvel/measure/scales/scale";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { setProfile, setSessionServer } from "../../hubSettings";
import { createProject, joinProject } from "../../projects/projectModel";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { openLeftFile } from "../offerLibrary";
import { CombinedLibraryBackend } from "../shared-spaces/CombinedLibraryBackend";
import { ProjectSpaceBackend } from "../shared-spaces/ProjectSpaceBackend";
import {
  addSharedProject,
  dropSharedProject,
  isShared,
  projectsApi,
  sharedProjectIds,
} from "../shared-spaces/sharedProjects";
import { letGoOfDeletedFiles } from "./deletedFiles";
import { Library } from "./library";
import { type LibraryItem, markupsKey, PERSONAL } from "./libraryItems";
import { library, localStore, setOpenedLibrary } from "./opened";
import { openFromLibrary } from "./openingDrawings";
import { openLibrary } from "./openLibrary";
import { recordOrigin } from "./origins";
import { followOthersMarkups, takeOthersMarkups } from "./othersMarkups";
import { withSaves } from "./savesBefore";
import { keepInLibrary, saveBack, saveToLibrary } from "./savingDrawings";

/**
 * Both are set once in beforeAll and then shared. A test that needs changed pages builds a new
 * array with one more byte instead of writing into plan, so a length of plan.length + 1 shows
 * which version is at hand.
 */
let screen: TestScreen;
let plan: Uint8Array;

// This runs once, not before each test, so the tabs, the save watch and the hooks stay installed
// from the first test to the last.
beforeAll(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  installTabs();
  installSaveWatch();
  await openLibrary();
  plan = await samplePlan();
});
// Tabs go before files. In the other order, deleting a file under an open drawing would turn that
// drawing into an unsaved one that belongs nowhere, which is what some tests below check on
// purpose.
afterEach(async () => {
  // The front drawing is asked for again after each close, because closing one brings the next to
  // the front. The loop ends when no drawing is left.
  for (let drawing = frontDrawing(); drawing; drawing = frontDrawing()) {
    // Bringing the two counters level makes the drawing count as saved, whatever the test has left
    // undone in it.
    drawing.savedChanges = drawing.changes;
    await close(drawing.id);
  }
  // This empties the top level of the personal space. Files that a test put into a project are not
  // in this list.
  await library().delete((await library().list(PERSONAL, null)).map(({ id }) => id));
});

/**
 * The box is 20 by 20 and starts at x, which is 10 unless given. A test moves a markup by making
 * it again with the same id and another x, so that x1 tells whose version has won.
 */
const square = (id: string, x = 10) =>
  createAnnotation("square", { id, page: 0, box: { x1: x, y1: 10, x2: x + 20, y2: 30 }, rotation: 0 });
/**
 * PLACE is declared below, which works because it is read when add is called and not when it is
 * defined. Adding twice gives a second file with a free name, "plan (2).pdf".
 */
const add = (...ids: string[]) => library().addDrawing(PLACE, plan, writeXfdf(ids.map((id) => square(id))));
const PLACE = { space: PERSONAL, parentId: null, name: "plan.pdf", mime: "application/pdf" };

/**
 * The opening may return before the markups are there. So this also waits for the background
 * reading and until the hub names this very item as open; only then is the front drawing sure to
 * be the one asked for. For a file that is open already it gives the same drawing again.
 */
async function open(item: LibraryItem): Promise<Drawing> {
  await openFromLibrary(item);
  await screen.adapter.settleBackgroundWork("reading");
  await vi.waitFor(() => expect(hubStore.get().open).toMatchObject({ kind: "library", id: item.id }));
  return frontDrawing()!;
}

/**
 * The order is that of the store. Tests that compare without sorting check the order of the
 * markups, too.
 */
const idsOf = ({ store }: Drawing) => store.all().map(({ id }) => id);
/**
 * This reads the text that the library has stored, not the drawing, so it proves that a save has
 * arrived.
 */
const keptIds = async (id: string) => readXfdf((await library().readMarkups(id))!).annotations.map((one) => one.id);
const names = async () => (await library().list(PERSONAL, null)).map(({ name }) => name);

test("a drawing opens with the markups that the library keeps, and is saved back with others", async () => {
  const item = await add("a", "b");
  // A placeholder that the promise below replaces at once, since a promise runs its function while
  // it is being made. The test can then decide when the reading ends.
  let answer = (_: Uint8Array) => {};
  const slowAnswer = new Promise<Uint8Array>((resolve) => {
    answer = resolve;
  });
  // Just the first read gets the slow answer. The second opening reads as usual and overtakes the
  // first, whose late answer must then not open a second tab.
  vi.spyOn(library(), "read").mockReturnValueOnce(slowAnswer);
  const asked = openFromLibrary(item);
  const drawing = await open(item);
  answer(plan);
  await asked;
  expect(viewerStore.get().tabs.tabs).toHaveLength(1);
  expect([idsOf(drawing), isUnsaved(drawing), libraryHooks.savePlace?.()]).toEqual([["a", "b"], false, "the library"]);
  drawing.store.remove(["a"]);
  drawing.store.add(square("c"));
  expect(isUnsaved(drawing)).toBe(true);
  expect(await saveToLibrary()).toBe("Saved to My documents as plan.pdf.");
  expect([isUnsaved(drawing), await keptIds(item.id), await names()]).toEqual([false, ["b", "c"], ["plan.pdf"]]);
  expect(await library().read(item.id)).toEqual(plan);

  // The same file isn't opened twice.
  await openFromLibrary(item);
  // It has to be the same object and not an equal one: a second drawing of the same file would
  // have its own markups and its own saves.
  expect(frontDrawing()).toBe(drawing);
});

test("views know the library's scales before the drawing has them", async () => {
  const scale = { pageValue: 1, pageUnit: "mm", worldValue: 50, worldUnit: "mm", label: "1:50", source: "preset" };
  const other = [makeJsonElement("quorvel-page-scales", [{ page: 1, ...scale }])];
  const item = await library().addDrawing(PLACE, plan, writeXfdf([square("a")], { other }));
  const before: AppState[] = [];
  // The hook is kept before the spy takes its place, so that the real work can still be done from
  // inside the replacement.
  const lay = libraryHooks.layMarkups!;
  vi.spyOn(libraryHooks, "layMarkups").mockImplementationOnce((drawing) => {
    before.push(appStore.get());
    return lay(drawing);
  });
  await open(item);
  // While the markups are still to be laid, the scale of page 1 stands in comingScales and scales
  // is empty. Afterwards it has moved to scales and comingScales is null again.
  expect(before).toMatchObject([{ scales: {}, comingScales: { scales: { 1: scale } } }]);
  expect(appStore.get()).toMatchObject({ scales: { 1: scale }, comingScales: null });
});

test("a drawing belongs to its file before it has the markups, so that a crash leads back there", async () => {
  const item = await add("a");
  const lay = libraryHooks.layMarkups!;
  let goOn = () => {};
  const pause = new Promise<void>((end) => {
    goOn = end;
  });
  // Laying the markups waits until goOn is called. That the next line returns all the same shows
  // that opening doesn't wait for them.
  vi.spyOn(libraryHooks, "layMarkups").mockImplementationOnce((drawing) => pause.then(() => lay(drawing)));
  await openFromLibrary(item);
  // This is the moment in between: the drawing has no markups yet, but fileOf already leads to the
  // library's item.
  expect([idsOf(frontDrawing()!), libraryHooks.fileOf!(frontDrawing()!)]).toEqual([[], item.id]);
  goOn();
  expect(idsOf(await open(item))).toEqual(["a"]);
});

test("changed pages are saved, too, with the markups on them", async () => {
  const item = await add("a");
  const drawing = await open(item);
  const changed = await screen.adapter.savePlainPdf({ incremental: true });
  // Should the written PDF happen to be as long as the plan, one byte is added. Otherwise the
  // comparison of lengths at the end could not tell the new pages from the old ones.
  screen.adapter.setDocumentBytes(changed.length === plan.length ? new Uint8Array([...plan, 10]) : changed);
  noteChange(drawing);
  expect(await saveBack()).toBe("Markups saved to the library.");
  const saved = await library().read(item.id);
  expect([saved.length > plan.length, await keptIds(item.id), isUnsaved(drawing)]).toEqual([true, ["a"], false]);
});

test("a library that won't last leaves the drawing unsaved, and takes no new ones", async () => {
  const drawing = await open(await add("a"));
  hubStore.set({ memoryOnly: true });
  drawing.store.add(square("b"));
  expect(await saveToLibrary()).toMatch("only until the page is closed");
  // saveToLibrary tells the person in words, whereas the hook rejects, so that its caller can't
  // take the drawing for saved.
  await expect(libraryHooks.saveBack!(drawing)).rejects.toThrow("This browser refused local storage");
  expect(isUnsaved(drawing)).toBe(true);
  // Without an origin the drawing counts as a new one. A library that lasts only until the page is
  // closed doesn't take it, and null says that nothing was saved.
  recordOrigin(drawing, null);
  expect(await saveToLibrary()).toBeNull();
  // The store outlives the test and afterEach doesn't touch it, so the tests that follow would
  // find a library that refuses to save.
  hubStore.set({ memoryOnly: false });
});

test("a new drawing becomes a file of the library", async () => {
  const { openBytes } = await import("@app/drawings/opening/openBytes");
  await add("a");
  const drawing = (await openBytes(plan, "plan.pdf"))!;
  expect(hubStore.get().open).toBeNull();
  // saveBack needs a file to go back to and rejects without one. saveToLibrary makes a file
  // instead, and as "plan.pdf" is taken by the item added above, it becomes "plan (2).pdf".
  await expect(saveBack()).rejects.toThrow("This drawing was not opened from the library or an account.");
  drawing.store.add(square("n"));
  expect(await saveToLibrary()).toBe("Saved to My documents as plan (2).pdf.");
  expect([hubStore.get().open, isUnsaved(drawing)]).toMatchObject([{ kind: "library", name: "plan (2).pdf" }, false]);
});

test("a drawing that was saved as a file on the disk no longer saves itself to the library", async () => {
  const item = await add("a");
  const drawing = await open(item);
  // The given function reports a successful save without writing anything. From then on the
  // drawing's target is the file and no longer the library.
  await runSave(drawing, async () => ({ ok: true, token: newId(), name: "copy.pdf" }));
  drawing.store.add(square("b"));
  await keepInLibrary(drawing); // it was on its way already
  // The late library save must change nothing: "b" still counts as unsaved, and the library goes
  // on keeping "a" alone.
  expect([saveState.get().target, libraryHooks.savePlace?.(), isUnsaved(drawing)]).toEqual(["file", null, true]);
  expect([await keptIds(item.id), await names()]).toEqual([["a"], ["plan.pdf"]]);
});

test("a drawing whose file has a name that not every system takes can be saved, too", async () => {
  const { openBytes } = await import("@app/drawings/opening/openBytes");
  const drawing = (await openBytes(plan, 'A-101: "Ground floor".pdf'))!;
  drawing.store.add(square("n"));
  // The colon and both quotation marks each become a hyphen, while spaces and the ending stay:
  // A-101: "Ground floor".pdf turns into A-101- -Ground floor-.pdf.
  expect([await saveToLibrary(), isUnsaved(drawing)]).toEqual([
    "Saved to My documents as A-101- -Ground floor-.pdf.",
    false,
  ]);
});

test("markups that somebody else has saved meanwhile come into the drawing", async () => {
  const item = await add("a", "b");
  const drawing = await open(item);
  // Compared with "a" and "b" as opened, the others have deleted "a", moved "b" to 50 and added
  // "theirs". With "mine" added here, the two sides touch different markups, so everything fits
  // into one file without a copy.
  await library().saveMarkups(item.id, writeXfdf([square("b", 50), square("theirs")]));
  drawing.store.add(square("mine"));
  await saveToLibrary();
  expect((await keptIds(item.id)).sort()).toEqual(["b", "mine", "theirs"]);
  expect([drawing.store.get("b"), await names()]).toMatchObject([{ box: { x1: 50 } }, ["plan.pdf"]]);

  // At the same moment, too.
  const { saveFile } = library();
  // Another save slips in right before the real saveFile runs, after this save has prepared its
  // text. The replacement works once, so a further attempt goes straight to the real method.
  vi.spyOn(library(), "saveFile").mockImplementationOnce(async (...save) => {
    const texts = [...(await keptIds(item.id)), "quicker"].map((id) => drawing.store.get(id) ?? square(id));
    await library().saveMarkups(item.id, writeXfdf(texts));
    // The method was taken off its object before the spy was set, so it has to be given the
    // library as its this.
    return saveFile.apply(library(), save);
  });
  drawing.store.add(square("slower"));
  expect(await saveToLibrary()).toBe("Saved to My documents as plan.pdf.");
  expect((await keptIds(item.id)).sort()).toEqual(["b", "mine", "quicker", "slower", "theirs"]);
});

test("a scale that another window has set comes into the drawing, and a save keeps it", async () => {
  // The scale travels in the same XFDF text as the markups, as a JSON element beside them, so
  // whoever saves markups saves scales with them.
  const scaled = (worldValue: number) => {
    const scale = {
      pageValue: 1,
      pageUnit: "mm",
      worldValue,
      worldUnit: "mm",
      label: `1:${worldValue}`,
      source: "preset",
    };
    return { other: [makeJsonElement("quorvel-page-scales", [{ page: 1, ...scale }])] };
  };
  const item = await library().addDrawing(PLACE, plan, writeXfdf([square("a")], scaled(50)));
  const drawing = await open(item);
  await library().saveMarkups(item.id, writeXfdf([square("a"), square("theirs")], scaled(100)));
  drawing.store.add(square("mine"));
  expect(await saveToLibrary()).toBe("Saved to My documents as plan.pdf.");
  // The order counts here: what the library had comes first, and what was new in this drawing is
  // put on top.
  expect(await keptIds(item.id)).toEqual(["a", "theirs", "mine"]);
  expect([appStore.get().scales[1]?.label, await library().readMarkups(item.id)]).toEqual([
    "1:100",
    expect.stringContaining("1:100"),
  ]);

  // What was measured here by the former scale would be wrong beside theirs.
  await library().saveMarkups(item.id, writeXfdf([square("a")], scaled(200)));
  const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: { display: "decimal", places: 2 } } as const;
  // "room" is an area measured at 1:100, while the stored file now says 1:200. Taking over their
  // scale would leave a wrong area, so this save goes beside the file and not into it.
  drawing.store.add({ ...square("room"), measure: { kind: "area", settings, label: "" } });
  expect(await saveToLibrary()).toMatch("The file was saved elsewhere since you opened it.");
});

test("a file that has a new version gets no copy of the old one from whoever has nothing to save", async () => {
  const item = await add("a");
  const drawing = await open(item);
  await library().replaceFile(item.id, new Uint8Array([...plan, 10]));
  // With nothing unsaved, both ways of saving just tell of the new version. A copy would hold
  // nothing that isn't in the library already. Once "mine" is added there is something to lose,
  // and the copy is made.
  for (const save of [saveToLibrary, saveBack]) expect(await save()).toMatch("The file has a new version");
  expect([await names(), isUnsaved(drawing)]).toEqual([["plan.pdf"], false]);
  drawing.store.add(square("mine"));
  expect(await saveToLibrary()).toMatch("Saved to My documents as plan (2).pdf.");
});

test("pages that another window has changed are offered before anything is drawn on the old ones", async () => {
  const item = await add("a");
  const before = await open(item);
  await library().replaceFile(item.id, new Uint8Array([...plan, 10]));
  await followOthersMarkups(before);
  const { toast } = appStore.get();
  expect(toast?.text).toMatch("plan.pdf was changed elsewhere");
  (toast!.action as ToastChoice).run();
  // The choice in the toast is run without waiting for its end, so the test waits until the old
  // drawing has left the tabs.
  await vi.waitFor(() => expect(viewerStore.get().tabs.tabs.map(({ drawing }) => drawing)).not.toContain(before));
  // One tab and one byte more than the plan: the new version has replaced the old drawing and was
  // not opened beside it.
  expect([viewerStore.get().tabs.tabs.length, frontDrawing()?.bytes?.length]).toEqual([1, plan.length + 1]);
});

test("two people can review the same markup, and both find what the other decided", async () => {
  const item = await add("a");
  const drawing = await open(item);
  const reviewed = (status: ReviewStatus, author: string, date: string) => {
    const markup = drawing.store.get("a")!;
    return { ...markup, data: { "review.status": status, "review.history": [{ status, author, date }] } };
  };
  // Bob's decision of 10:00 is in the library alone, Ann's of 11:00 in the drawing alone. The
  // later one becomes the status, and the history keeps both in the order of their dates.
  await library().saveMarkups(item.id, writeXfdf([reviewed("accepted", "Bob", "2026-05-01T10:00:00.000Z")]));
  drawing.store.put([reviewed("rejected", "Ann", "2026-05-01T11:00:00.000Z")]);
  expect(await saveToLibrary()).toBe("Saved to My documents as plan.pdf.");
  // The drawing and the stored text are both looked at, since a result that reached one side alone
  // would split the two people again.
  for (const { data } of [drawing.store.get("a")!, readXfdf((await library().readMarkups(item.id))!).annotations[0]!]) {
    expect(data).toMatchObject({
      "review.status": "rejected",
      "review.history": [{ author: "Bob" }, { author: "Ann" }],
    });
  }
});

test("a markup that the person changes while others' come in stays theirs, and neither version is lost", async () => {
  const item = await add("a", "b");
  const drawing = await open(item);
  await library().saveMarkups(item.id, writeXfdf([square("a", 50), square("b")]));
  const { importXfdf } = screen.adapter;
  // The import has been started but not yet awaited when the person moves "a" to 90. This hits the
  // gap in which theirs could overwrite what was just drawn.
  vi.spyOn(screen.adapter, "importXfdf").mockImplementationOnce((...given) => {
    const coming = importXfdf(...given);
    drawing.store.put([square("a", 90)]);
    return coming;
  });
  await followOthersMarkups(drawing);
  // The rect begins half a unit outside the box, so a box at 90 gives 89.5. Their version at 50
  // would have given 49.5.
  expect([drawing.store.get("a")?.rect.x1, isUnsaved(drawing)]).toEqual([89.5, true]);
  // Both sides have moved "a" away from 10, one to 50 and the other to 90. Neither may be dropped,
  // so the save makes a second file.
  expect(await saveToLibrary()).toMatch("The file was saved elsewhere since you opened it.");
  expect(await names()).toHaveLength(2);
});

test("what another window saves is here at once, without a save, and told once", async () => {
  const item = await add("a", "b");
  const drawing = await open(item);
  // A channel doesn't hear its own messages, but other channels of the same name do, even within
  // one window. So this one can play the other window.
  const other = new BroadcastChannel("quorvel-library");
  const toasts: (string | undefined)[] = [];
  for (const ids of [
    ["b", "theirs"],
    ["b", "theirs", "next"],
  ]) {
    // The toast is cleared before each round. In the second round it stays null, which is why the
    // second text is undefined: the person is told once.
    appStore.set({ toast: null });
    await library().saveMarkups(item.id, writeXfdf(ids.map((id) => square(id))));
    other.postMessage(null);
    await vi.waitFor(() => expect(idsOf(drawing)).toEqual(ids));
    await takeOthersMarkups(drawing); // until all of it is done
    toasts.push(appStore.get().toast?.text);
  }
  other.close();
  expect(toasts).toEqual(["The markups that others have saved are in your drawing now.", undefined]);
  expect(isUnsaved(drawing)).toBe(false);
});

test("a file that never was saved here takes the markups of everybody who has it open", async () => {
  const first = await open(await add("left", "moved", "gone", "mine gone"));
  // The markups are inside the PDF, and null says that the library has none of its own for this
  // file. What was read from the PDF is then the common state from which both sides' changes are
  // told.
  const item = await library().addDrawing(PLACE, await screen.adapter.savePdf(), null);
  await close(first.id);
  const drawing = await open(item);
  // This is how another window would save: the markups as read from the PDF, without "gone" and
  // with "moved" left out to be added again at 50.
  const brought = readXfdf(screen.adapter.exportXfdf()).annotations.filter(({ id }) => !/^(moved|gone)$/.test(id));
  await library().saveMarkups(item.id, writeXfdf([square("theirs"), ...brought, square("moved", 50)]));
  drawing.store.remove("mine gone");
  drawing.store.add(square("mine"));
  // "mine gone" is still in their text, but it was removed here after the opening and they didn't
  // change it, so it stays removed.
  await saveToLibrary();
  // All have them in the same order: as they were saved, and what is new on top.
  expect([idsOf(drawing), await keptIds(item.id)]).toEqual(Array(2).fill(["theirs", "left", "moved", "mine"]));
  expect([drawing.store.get("moved"), await names()]).toMatchObject([
    { box: { x1: 50 } },
    ["plan (2).pdf", "plan.pdf"],
  ]);
});

test("a slower save that knew nothing of this one takes nothing away", async () => {
  const item = await add("a", "b");
  const drawing = await open(item);
  const before = (await library().readMarkups(item.id))!;
  const [a, b] = readXfdf(before).annotations;
  drawing.store.add(square("mine"));
  drawing.store.put([square("b", 50)]);
  await saveToLibrary();
  // The text names the saves it was built on, here the state before this drawing's save. So the
  // missing "mine" is no deletion, and "b" at its old place is no move back: they simply didn't
  // know.
  await library().saveMarkups(item.id, withSaves(writeXfdf([a!, b!, square("theirs")]), [before]));
  await saveToLibrary();
  expect([(await keptIds(item.id)).sort(), drawing.store.get("b")]).toMatchObject([
    ["a", "b", "mine", "theirs"],
    { box: { x1: 50 } },
  ]);
  // What is deleted by somebody who knew of it goes.
  await library().saveMarkups(item.id, withSaves(writeXfdf([a!]), [await library().readMarkups(item.id)]));
  // This time their text was built on the latest state. Leaving out "b", "mine" and "theirs" is
  // therefore a real deletion, and the drawing, with nothing unsaved, follows down to "a".
  await saveToLibrary();
  expect([idsOf(drawing), await names()]).toEqual([["a"], ["plan.pdf"]]);
});

test("what a slower save has replaced on a server is saved again, with theirs", async () => {
  const address = "http://sessions.example";
  playInPage(new TestSessionServer(), address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  const item = await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf([square("a")]));
  const drawing = await open(item);
  discardDraft(); // of the tests before
  const before = await library().readMarkups(item.id);
  // The spy notes the timers while they still run as usual. It has to be there before the save,
  // because that is when the later look is set up.
  const timers = vi.spyOn(globalThis, "setTimeout");
  drawing.store.add(square("mine"));
  await saveToLibrary();
  const theirs = withSaves(writeXfdf([square("a"), square("theirs")]), [before]);
  // Writing the blob directly goes past saveMarkups, so the stored text is replaced as a whole and
  // "mine" is gone from the server.
  await library().writeBlob(markupsKey(item.id), new TextEncoder().encode(theirs));
  // The looks planned for five seconds later are run at once. They find that "mine" is missing
  // although it was saved, and bring it back together with "theirs".
  for (const [look, ms] of timers.mock.calls) if (ms === 5000) (look as () => void)(); // without the wait
  await vi.waitFor(async () => expect((await keptIds(item.id)).sort()).toEqual(["a", "mine", "theirs"]));
  expect(idsOf(drawing).sort()).toEqual(["a", "mine", "theirs"]);
  timers.mockRestore();
  vi.unstubAllGlobals();
});

test("a server that was away gets the drawing once it answers, though nobody draws on", async () => {
  const server = new TestSessionServer();
  const address = "http://sessions.example";
  playInPage(server, address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  const item = await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf([square("a")]));
  const drawing = await open(item);
  // The pattern matches any text that isn't empty, so no request gets through until cut is null
  // again.
  server.projects.cut = { at: /./, isDone: false };
  drawing.store.add(square("mine"));
  await expect(libraryHooks.saveBack!(drawing)).rejects.toThrow();
  await vi.waitFor(() => expect(saveState.get().state.kind).toBe("error"), 5000);
  server.projects.cut = null;
  // The event alone has to start the next attempt. Nothing is drawn after the failed save, so a
  // change can't be what sets it off.
  dispatchEvent(new Event("online"));
  await vi.waitFor(() => expect(isUnsaved(drawing)).toBe(false), 5000);
  expect(await keptIds(item.id)).toEqual(["a", "mine"]);

  // What people on other computers save comes to whoever only looks at the drawing.
  await library().saveMarkups(item.id, writeXfdf([square("a"), square("mine"), square("theirs")]));
  // This drawing has nothing to save, so the look for others' markups must come from the page
  // being shown again.
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(idsOf(drawing)).toEqual(["a", "mine", "theirs"]));
  vi.unstubAllGlobals();
});

test("whoever may only view a project's file saves a copy of their own", async () => {
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const owner = { email: "ben@site.example", name: "Ben" };
  const made = createProject({ id: "p", name: "Mill Lane", owner, now: new Date(), existingNames: [], takenCodes: [] });
  // Ben owns the project. It is open to join, but whoever joins may just read, and that is how Ann
  // gets in.
  const project: Project = { ...made, access: "open", defaultAccess: "read" };
  hubStore.set({ projects: [joinProject(project, "ann@site.example", "Ann Lee", new Date())] });
  const item = await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf([square("a")]));
  const drawing = await open(item);
  drawing.store.add(square("mine"));
  expect(await saveToLibrary()).toBe("You can only view the file in its project. Saved to My documents as plan.pdf.");
  expect([await keptIds(item.id), isUnsaved(drawing)]).toEqual([["a"], false]);
  // The project was put into the store by hand and is on no server, so it has to be taken out by
  // hand as well.
  hubStore.set({ projects: [] });
});

test("whoever is removed from a project keeps what they had not saved", async () => {
  const server = new TestSessionServer();
  const address = "http://sessions.example";
  playInPage(server, address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  const drawing = await open(await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf([])));
  drawing.store.add(square("mine"));
  // The members are emptied on the server behind this window's back. The window learns of it when
  // the save is refused, and then drops the project from its own list, too.
  server.projects.spaces.get(project.id)!.project = { ...project, members: [] };
  expect(await saveToLibrary()).toBe("You are not in this project. Saved to My documents as plan.pdf.");
  expect([isUnsaved(drawing), hubStore.get().projects]).toEqual([false, []]);
  drawing.store.add(square("more"));
  // The drawing belongs to the personal copy by now. A second file here would mean that it still
  // counted as the project's.
  await saveToLibrary(); // into the same file
  expect(await names()).toEqual(["plan.pdf"]);
  vi.unstubAllGlobals();
});

test("a file that another window has moved to a shared project isn't taken for deleted", async () => {
  const address = "http://sessions.example";
  playInPage(new TestSessionServer(), address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const item = await add("a");
  const drawing = await open(item);
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  const spaces = new ProjectSpaceBackend(projectsApi, sharedProjectIds);
  // A second library over the same local store plays the other window: it sees the same files but
  // isn't the one that this window has open.
  const elsewhere = new Library(new CombinedLibraryBackend(localStore(), spaces, isShared), { newId });
  await elsewhere.move([item.id], project.id, null);
  dropSharedProject(project.id); // this window hasn't heard of it
  // The item is still found, only in another space. So the drawing's origin gets the project's id
  // instead of being cleared, and the drawing stays saved.
  await letGoOfDeletedFiles();
  expect([isUnsaved(drawing), hubStore.get().open]).toMatchObject([false, { id: item.id, space: project.id }]);
  drawing.store.add(square("mine"));
  expect(await saveToLibrary()).toBe("Markups saved to the library.");
  expect([await keptIds(item.id), await names()]).toEqual([["a", "mine"], []]);
  vi.unstubAllGlobals();
});

test("a server that hangs keeps no deleted file from being told, and no save from ending", async () => {
  setSessionServer("http://sessions.example");
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  addSharedProject({ id: "far" } as Project);
  dropSharedProject("far");
  const item = await add("a");
  const drawing = await open(item);
  // The real timer is kept under this name because the replacement below calls it. Otherwise the
  // replacement would end up calling itself.
  const { setTimeout } = window;
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  // Waits are cut to 100 milliseconds at most, so a limit of 5000 is over after 100, while one of
  // 20 stays as it is. Requests never end here, so these limits are what lets the work go on.
  vi.stubGlobal("setTimeout", (work: () => void, ms = 0) => setTimeout(work, Math.min(ms, 100)));
  await library().delete([item.id]);
  await vi.waitFor(() => expect(isUnsaved(drawing)).toBe(true));
  expect(await saveToLibrary()).toBe("Saved to My documents as plan.pdf.");
  vi.unstubAllGlobals();
});

test("a file of a shared project that a crash left unsaved opens again", async () => {
  const address = "http://sessions.example";
  playInPage(new TestSessionServer(), address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  const item = await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf([square("a")]));
  const before = { library: library(), store: localStore() };
  dropSharedProject(project.id);
  const spaces = new ProjectSpaceBackend(projectsApi, sharedProjectIds);
  const backend = new CombinedLibraryBackend(localStore(), spaces, isShared);
  // The new library shares the local store but has heard nothing of the project, just as after a
  // reload.
  setOpenedLibrary({ ...before, library: new Library(backend, { newId }) }); // of the next visit
  expect(await openLeftFile(item.id, "plan.pdf")).toBe(true);
  await vi.waitFor(() => expect(idsOf(frontDrawing()!)).toEqual(["a"]));
  // The tests share the opened library, so the former one has to be back before the next test
  // begins.
  setOpenedLibrary(before);
  vi.unstubAllGlobals();
});

test("what opened from this browser's copy without a network goes into its project, beside what others saved", async () => {
  const server = new TestSessionServer();
  const address = "http://sessions.example";
  playInPage(server, address);
  setSessionServer(address);
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const project = await projectsApi().create("Mill Lane", "Ann Lee");
  addSharedProject(project);
  // One date is a millisecond after the start of 1970, the other the first day of 2100. Whatever
  // is drawn during the test lies between them, so it is newer than the first and older than the
  // second.
  const [before, after] = [1, Date.UTC(2100, 0)];
  const dated = (id: string, modifiedAt: number, x?: number) => ({ ...square(id, x), modifiedAt });
  const theirs = [
    ...[dated("moved here", before), dated("moved there", after, 90), dated("deleted here", before)],
    dated("added there", before),
  ];
  const item = await library().addDrawing({ ...PLACE, space: project.id }, plan, writeXfdf(theirs));
  dropSharedProject(project.id);
  server.projects.cut = { at: /./, isDone: false };

  const drawing = (await openBytes(plan.slice(), "plan.pdf"))!;
  await screen.adapter.settleBackgroundWork("reading");
  drawing.store.put([square("moved here", 50), square("moved there"), square("deleted here"), square("new")]);
  // It was put in first so that its removal is known as a deletion. "added there" was never in
  // this drawing, and its absence must not count as one.
  drawing.store.remove(["deleted here"]);
  // Not awaited, because the server is cut off. The drawing has to belong to the file at once all
  // the same, as the next check shows.
  void libraryHooks.standInFor!(drawing, item.id);
  expect([libraryHooks.fileOf!(drawing), await saveToLibrary()]).toEqual([
    item.id,
    expect.stringMatching(/can't be reached/),
  ]);
  // A server that is merely away is no reason for a personal copy. The change waits for the
  // project's file.
  expect(await names()).toEqual([]);

  server.projects.cut = null;
  dispatchEvent(new Event("online"));
  await vi.waitFor(() => expect(isUnsaved(drawing)).toBe(false), 8000);
  const { annotations } = readXfdf((await library().readMarkups(item.id))!);
  const places = annotations.map((markup) => `${markup.id} ${geometryBounds(markup)!.x1}`);
  // "moved here" is 50 because the drawing's version is newer than theirs, "moved there" is 90
  // because theirs is dated 2100. "deleted here" is gone, and what one side alone had added is
  // kept from both.
  expect(places.sort()).toEqual(["added there 10", "moved here 50", "moved there 90", "new 10"]);
  vi.unstubAllGlobals();
});

test("what can't be brought together is saved beside the other", async () => {
  const item = await add("a");
  const drawing = await open(item);
  await library().replaceFile(item.id, new Uint8Array([...plan, 10]));
  drawing.store.add(square("mine"));
  // Earlier tests have spied on the same method, so their calls are cleared before counting. The
  // real saveFile still does the work.
  const saving = vi.spyOn(library(), "saveFile").mockClear();
  expect(await saveToLibrary()).toBe(
    "The file was saved elsewhere since you opened it. Saved to My documents as plan (2).pdf.",
  );
  expect(saving).toHaveBeenCalledOnce();
  expect([await keptIds(item.id), await names()]).toEqual([["a"], ["plan (2).pdf", "plan.pdf"]]);
  // The drawing now belongs to the copy and takes its name, in the drawing itself and in what the
  // app shows.
  expect([drawing.name, appStore.get().doc.name]).toEqual(["plan (2).pdf", "plan (2).pdf"]);

  // The list is sorted as checked above, so the first item is "plan (2).pdf", the file that the
  // drawing now belongs to.
  const { id } = (await library().list(PERSONAL, null))[0]!;
  await library().delete([id]);
  await vi.waitFor(() => expect([isUnsaved(drawing), libraryHooks.savePlace?.()]).toEqual([true, null]));
  expect(await saveToLibrary()).toMatch("Saved to My documents as ");
  expect(isUnsaved(drawing)).toBe(false);
});

test("a save that fails is told as one, and a drawing that is left early gets its markups later", async () => {
  const item = await add("a");
  const first = await open(item);
  first.store.add(square("b"));
  // It fails on each call until it is restored, so a second attempt can't hide the error.
  const failing = vi.spyOn(library(), "saveFile").mockRejectedValue(new Error("The disk is full."));
  expect(await saveToLibrary()).toBeNull();
  expect([isUnsaved(first), appStore.get().toast?.text]).toEqual([true, expect.stringContaining("The disk is full.")]);
  await expect(libraryHooks.saveBack!(first)).rejects.toThrow("The library doesn't have the last changes.");
  failing.mockRestore();

  const other = await add("x");
  // The helper open isn't used here, because it would wait for the markups. The drawing has to be
  // left while they may still be on their way.
  await openFromLibrary(other);
  const second = frontDrawing()!;
  await activate(first.id);
  await activate(second.id);
  await screen.adapter.settleBackgroundWork("reading");
  await vi.waitFor(() => expect(idsOf(second)).toEqual(["x"]));
});
