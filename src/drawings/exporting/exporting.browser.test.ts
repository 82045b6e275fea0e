/*
 * Checks saving, downloading and loading of markups by what a person ends up with: the file, the
 * toast and whether the drawing still counts as unsaved. `open` puts a drawing in front whose
 * adapter is a fake with answers that the test picks, then functions such as `saveMarkups` run
 * against it. A browser download ends in a click on a link, which `beforeEach` replaces with
 * reading the link's blob into `downloads`. The store, the hook objects and the front drawing
 * outlive a test, so they are reset around it; session permissions and the desktop stub are taken
 * back by the tests that set them.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { DialogQuestion } from "@app/state/dialogQuestion";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { currentAdapter, setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { hiddenMarkupHooks, libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { setSessionNotice, setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { keepWhenTypingEnds } from "@app/state/textEditing";
import { wait } from "@quorvel/core/events/wait";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { layeredPlan, TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runSave } from "../save-state/runSave";
import { downloadBlob } from "./downloads";
import { downloadWithMarkups } from "./pdfCopies";
import { loadXfdfFile, saveMarkups, saveMarkupsAsXfdf, saveToClose } from "./saveMarkups";
import { downloadMarkupsCsv, downloadMarkupsSummary, downloadMeasurementSummary, summaryHooks } from "./summaries";

/**
 * Vitest moves `vi.mock` above the imports, so a plain const would not be set yet when the factory
 * needs it. The answer is yes, so a download that asks goes on.
 */
const askInDialog = vi.hoisted(() => vi.fn<(question: DialogQuestion) => Promise<boolean>>(async () => true));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

const downloads: [name: string, text: string][] = [];
/**
 * A function, because the toast has to be read from the store after the save, not when the module
 * loads.
 */
const toast = () => appStore.get().toast?.text;
const PDF = new TextEncoder().encode("%PDF");

/** Opens a drawing whose engine answers like this. */
async function open(engine: Partial<MarkupAdapter> = {}, name = "Level 2.PDF"): Promise<Drawing> {
  const adapter = fakeAdapter({
    // The test's own answers are spread after these two and win, so a test overrides just the way
    // of writing that it is about.
    exportXfdf: () => "<xfdf/>",
    exportXfdfInSlices: async () => "<xfdf/>",
    ...engine,
  });
  setCurrentAdapter(adapter);
  const drawing = await inTurn((turn) => adapter.open(PDF, name, turn));
  // The very same array stands for the file on disk, so nothing in the pages differs from it until
  // a test puts another array into `drawing.bytes`.
  drawing.disk = { bytes: PDF, plain: PDF, from: PDF };
  appStore.set(({ doc }) => ({ doc: { ...doc, phase: "ready", name } }));
  // A fresh drawing would have nothing to save. This counts one change, so it starts out unsaved.
  noteChange(drawing);
  return drawing;
}

beforeEach(() => {
  // Emptied in place, since the click replacement below and the tests hold on to this one array.
  downloads.length = 0;
  appStore.set({ toast: null, pdfLayers: [], markups: [] });
  // A `function` rather than an arrow, because the link that was clicked arrives as `this`. No
  // real download starts.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    const request = new XMLHttpRequest(); // the address holds for a moment only
    // The false makes the request synchronous: the entry is in `downloads` before `click` returns,
    // long before the address is revoked.
    request.open("GET", this.href, false);
    // Reads a PDF as text too. Decoding as UTF-8 drops a leading byte order mark, so the one that
    // `keepCsv` writes doesn't show up in the expected lists.
    request.overrideMimeType("text/plain; charset=utf-8");
    request.send();
    downloads.push([this.download, request.responseText]);
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  // Tests assign to these shared objects, and a hook that stayed behind would send the saves of
  // the next test to a library or place that it doesn't know of.
  for (const hooks of [libraryHooks, hiddenMarkupHooks, summaryHooks]) {
    for (const name of Object.keys(hooks)) delete (hooks as Record<string, unknown>)[name];
  }
  await inTurn((turn) => fakeAdapter().leaveDrawing(turn));
});

test("Save downloads the markups, or the whole drawing when its pages have changed", async () => {
  const drawing = await open({ savePdfReport: async () => ({ bytes: PDF, breaks: [] }) });
  await saveMarkups();
  expect([isUnsaved(drawing), toast()]).toEqual([false, "Markups saved as XFDF."]);
  // A copy with equal contents is enough to count as changed pages: the next save writes the whole
  // PDF instead of XFDF.
  drawing.bytes = PDF.slice();
  noteChange(drawing);
  await saveMarkups();
  expect([isUnsaved(drawing), toast()]).toEqual([false, "Drawing saved as a PDF in your downloads."]);
  // The ending is cut off whatever its case, so "Level 2.PDF" gives "Level 2.xfdf" and "Level
  // 2.pdf", not "Level 2.PDF.xfdf".
  expect(downloads).toEqual([
    ["Level 2.xfdf", "<xfdf/>"],
    ["Level 2.pdf", "%PDF"],
  ]);
});

test("a save goes on when the person does, though it takes a while to write the markups", async () => {
  let writing: Promise<unknown> = Promise.resolve();
  const drawing = await open({
    exportXfdfInSlices: () => wait(30).then(() => "<xfdf/>"),
    trackBackgroundWork: (work, kind) => {
      if (kind === "writing") writing = work;
    },
    // Leaving waits for the writing that was tracked above, and the front drawing is cleared after
    // it. The save therefore finishes for a drawing that the person is already walking away from.
    leaveDrawing: async (turn) => {
      await writing;
      setFrontDrawing(null, turn);
    },
  });
  const saving = saveMarkups();
  // Writing takes 30 ms, and `waitFor` looks every 50 ms by default, which could miss the time in
  // which `writing` is set.
  await vi.waitFor(() => expect(drawing.writing).not.toBeNull(), { interval: 1 });
  await inTurn((turn) => currentAdapter().leaveDrawing(turn));
  await saving;
  expect([isUnsaved(drawing), toast()]).toEqual([false, "Markups saved as XFDF."]);
});

test("a drawing without markups or changes isn't downloaded as an empty file", async () => {
  const drawing = await open();
  // Makes the drawing look saved: no change since the last save, and its own markups were read.
  // Without a library that leaves nothing to write, so no file goes out.
  Object.assign(drawing, { savedChanges: drawing.changes, ownMarkups: "read" });
  await saveMarkups();
  libraryHooks.toLibrary = async () => "Saved to My documents.";
  const before = toast();
  await saveMarkups();
  expect([before, toast(), downloads]).toEqual(["There is nothing new to save.", "Saved to My documents.", []]);

  // Null after an error toast means that the library has already told the person why. "There is
  // nothing new to save." must not replace that message.
  libraryHooks.toLibrary = async () => {
    showToast("The disk is full.", "error");
    return null;
  };
  await saveMarkups();
  expect(toast()).toBe("The disk is full.");
});

test("markups without the hidden ones are no save of the drawing", async () => {
  const exportXfdf = vi.fn(() => "<xfdf/>");
  // The count stays 0 until the background work has settled. "2 hidden markups left out" can
  // therefore appear only if the save waits before it counts.
  let read = 0;
  const settleBackgroundWork = async () => {
    read = 2;
  };
  const drawing = await open({ hiddenMarkupCount: () => read, exportXfdf, settleBackgroundWork });
  // With false the hidden markups are left out and the file lacks two of them, so the drawing
  // stays unsaved. The call with true below writes them and clears that.
  await saveMarkupsAsXfdf(false);
  expect([isUnsaved(drawing), toast()]).toEqual([true, "Markups saved as XFDF. 2 hidden markups left out."]);
  expect(exportXfdf).toHaveBeenLastCalledWith("leave-out");
  await saveMarkupsAsXfdf(true);
  expect([isUnsaved(drawing), toast()]).toEqual([false, "Markups saved as XFDF."]);
});

test("what is drawn while the library takes the markups stays unsaved", async () => {
  const drawing = await open();
  libraryHooks.toLibrary = async () => {
    // A change that comes in the middle of the save. What is marked as saved has to be the state
    // from before it, or this change would be lost without a warning.
    noteChange(drawing);
    return null;
  };
  await saveMarkups();
  expect(isUnsaved(drawing)).toBe(true);
  libraryHooks.toLibrary = async () => "Saved to My documents.";
  await saveMarkups();
  expect(toast()).toBe("Saved to My documents. The markups also downloaded as XFDF.");
  // A library that takes nothing and reports no failure leaves the download as the save, so the
  // drawing counts as saved.
  libraryHooks.toLibrary = async () => null;
  await saveMarkups();
  expect([isUnsaved(drawing), toast()]).toEqual([false, "Markups saved as XFDF."]);
});

test("a download is no save of a drawing that the library could not take", async () => {
  const drawing = await open();
  libraryHooks.toLibrary = async () => {
    // This hook returns null as well, but the failure went through `runSave` first. That is the
    // difference to a library that merely passes: the file still downloads, yet the drawing stays
    // unsaved and the toast gives the cause.
    await runSave(drawing, async () => {
      throw new DOMException("", "QuotaExceededError");
    });
    return null;
  };
  await saveMarkups();
  expect([downloads.length, isUnsaved(drawing)]).toEqual([1, true]);
  const cause = "the browser has no room left to keep it";
  expect(toast()).toBe(`Level 2.PDF was not saved: ${cause}. The markups also downloaded as XFDF.`);
});

test("a drawing that lives in an account is saved only there", async () => {
  const drawing = await open();
  const toPlace = vi.fn(async () => "Saved as Level 2.pdf.");
  // `savePlace` names where the drawing lives. A download then doesn't count as its save, and
  // `saveMarkups` leaves `toPlace` alone.
  Object.assign(libraryHooks, { toLibrary: async () => null, savePlace: () => "Box", toPlace });
  await saveMarkups();
  expect([downloads.length, isUnsaved(drawing), toPlace.mock.calls.length]).toEqual([1, true, 0]);
  expect(toast()).toBe("Markups saved as XFDF. Box doesn't have them yet: save the drawing there.");
  // Closing goes to the place itself: `toPlace` runs once and the number of downloads stays at 1.
  await inTurn((turn) => saveToClose(turn));
  expect([downloads.length, toPlace.mock.calls.length, toast()]).toEqual([1, 1, "Saved as Level 2.pdf."]);
});

test("a comment that is being typed is among the markups that the library and the download get", async () => {
  let stored = "";
  await open({ exportXfdf: () => stored });
  libraryHooks.toLibrary = async () => "Saved to My documents.";
  // Plays a comment field that hands over its text when typing ends. `stored` is empty until then,
  // so "typed" in the download shows that the save ended the typing before it exported.
  const stop = keepWhenTypingEnds(() => {
    stored = "typed";
  });
  await saveMarkups();
  stop();
  expect(downloads).toEqual([["Level 2.xfdf", "typed"]]);
});

test("markups go out once those of the file were read, with all that other programs look for", async () => {
  // Both ways to save have to keep the same order: settle the reading, export, then add what other
  // programs need. An export that came too early would give "nothing, for others".
  for (const save of [() => saveMarkupsAsXfdf(true), () => saveMarkups()]) {
    let read = "nothing";
    await open({
      settleBackgroundWork: async () => {
        read = "all";
      },
      exportXfdf: () => read,
      xfdfForOthers: async (xfdf) => `${xfdf}, for others`,
    });
    libraryHooks.toLibrary = async () => "Saved to My documents.";
    await save();
  }
  expect(downloads.map(([, text]) => text)).toEqual(["all, for others", "all, for others"]);
});

test("who saves and goes on to another tab has saved", async () => {
  const drawing = await open({
    async xfdfForOthers(xfdf) {
      // The person leaves the drawing while its XFDF is still being finished.
      await inTurn((turn) => fakeAdapter().leaveDrawing(turn));
      return xfdf;
    },
  });
  const saved: unknown[] = [];
  // `push` returns the new length, so "Saved 1." also shows that the library was asked once. The
  // list keeps which drawing was in front at that moment: still the one being saved.
  libraryHooks.toLibrary = async () => `Saved ${saved.push(frontDrawing())}.`;
  await saveMarkups();
  expect([saved, downloads.length]).toEqual([[drawing], 1]);
  expect(toast()).toBe("Saved 1. The markups also downloaded as XFDF.");
});

test("a session that forbids copies still lets lists out", async () => {
  const drawing = await open();
  setSessionNotice((text) => showToast(text, "error"));
  setSessionPermissions(drawing, { saveCopy: false, print: true, markupAlert: false });
  const types = ["application/pdf", "application/vnd.adobe.xfdf", "application/zip", "text/csv;charset=utf-8"];
  // `downloadBlob` returns false for the three guarded types before it makes a link, and true for
  // the CSV, which is a list and no copy of the drawing.
  expect(types.map((type) => downloadBlob("x", "x", type, drawing))).toEqual([false, false, false, true]);
  await saveMarkups();
  expect([isUnsaved(drawing), toast()]).toEqual([true, "The session owner has not allowed you to save copies."]);
  // `afterEach` doesn't lift permissions, so the test does.
  setSessionPermissions(drawing, null);
});

test("a copy with its markups asks before signatures break or hidden markups can be read", async () => {
  // Nothing breaks a signature here, so there is no question. The two parts join in one blob,
  // which reads as "%PDF%PDF".
  await open({ savePdfParts: async () => ({ parts: [PDF, PDF], breaks: [] }), hiddenMarkupCount: () => 1 });
  await downloadWithMarkups();
  expect(downloads).toEqual([["Level 2 (marked up).pdf", "%PDF%PDF"]]);
  expect(toast()).toBe("PDF downloaded without markups. 1 hidden markup left out.");
  expect(askInDialog).not.toHaveBeenCalled();

  appStore.set({ pdfLayers: [{ id: "7R", name: "Walls", visible: false }] });
  await open({
    savePdfReport: async () => ({ bytes: PDF, breaks: ["Seal"] }),
    hiddenMarkupCount: () => 1,
    // An engine that fails to say whether the left out markups stay in the signed part is taken as
    // a yes to the worse case: the person is asked.
    leftOutStaysSigned: () => {
      throw new Error("no answer");
    },
  });
  await downloadWithMarkups();
  // Only the end of each text is compared. The sentence on the layer has 74 characters and fits
  // into the last 80.
  expect(askInDialog.mock.calls.map(([{ text, title }]) => [text.slice(-80), title])).toEqual([
    [expect.stringMatching(/can still be read from the signed part\.$/), "Download anyway?"],
    [
      expect.stringMatching(/1 layer hidden in the Layers panel will be visible in the downloaded file\.$/),
      "Download anyway?",
    ],
  ]);
  expect(toast()).toBe("PDF downloaded with markups as editable annotations.");
});

/** A signature stands in it, and its two layers are shown. */
const signedPlan = layeredPlan("", (file) => file.object(4, "<< /Type /Sig /ByteRange [0 1 2 3] >>"));

test.each([false, true])("hidden layers change no signed file, locked: %s", async (isLocked) => {
  const signed = signedPlan.slice();
  // The mock is shared by the tests of this file, and questions from earlier ones would be counted
  // here.
  askInDialog.mockClear();
  appStore.set({ pdfLayers: [{ id: "20R", name: "Walls", visible: false }] });
  await open({
    savePdfReport: async () => ({ bytes: signed, breaks: [] }),
    // Spreading false adds nothing, so the first run has no lock. In the second `lockBytes`
    // returns its input, which keeps the result comparable with `signed`.
    savePlainPdf: async () => signed,
    ...(isLocked && { protection: () => ({}) as NonNullable<Drawing["lock"]>, lockBytes: async (bytes) => bytes }),
  });
  await downloadWithMarkups();
  expect(askInDialog.mock.calls.map(([{ text }]) => text)).toEqual([
    "This file is signed, so its layers stay as they are: 1 layer hidden in the Layers panel will be visible in the downloaded file.",
  ]);
  // A signature covers exact bytes, so hiding the layer in the file would break it. The person is
  // told instead, and the file goes out unchanged.
  expect(downloads[0]![1]).toBe(new TextDecoder().decode(signed));
});

test("a copy shows the layers that were switched on, though the file hides them", async () => {
  const file = new TestFile();
  // The file itself switches layer 20 off, while the panel below has "20R" visible. The copy has
  // to follow the panel.
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [20 0 R] /D << /OFF [20 0 R] >> >> >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R >>");
  file.object(20, "<< /Type /OCG /Name (Walls) >>");
  // The highest object number is 20, and /Size is one more than that.
  const plan = file.table([...file.offsets.keys()], "/Size 21 /Root 1 0 R").bytes();
  // The spy still makes the address, but keeps the blob. The text in `downloads` would not do,
  // since decoding can lose bytes of a PDF.
  const saved = vi.spyOn(URL, "createObjectURL");
  appStore.set({ pdfLayers: [{ id: "20R", name: "Walls", visible: true }] });
  await open({
    showsHiddenLayers: () => true,
    savePdfParts: async () => ({ parts: [plan], breaks: [] }),
    savePdfReport: async () => ({ bytes: plan, breaks: [] }),
  });
  await downloadWithMarkups();
  const copy = new Uint8Array(await (saved.mock.lastCall![0] as Blob).arrayBuffer());
  expect(new LayerStates(await loadPdf(copy)).hidden.size).toBe(0);
});

test("lists tell which rows are missing, and nothing when all are there", async () => {
  await open({}, "Plan (revision 12).pdf");
  await downloadMarkupsCsv();
  summaryHooks.zonesCsv = async () => "Zone\r\n";
  await downloadMeasurementSummary();
  // The zones follow the measurements after an empty line. Without a missing part there is no
  // toast at all.
  expect([downloads[1], toast()]).toEqual([
    ["Plan (revision 12) measurement summary.csv", "Subject,Measurement,Scale,Items,Total,Unit\r\n\r\nZone\r\n"],
    undefined,
  ]);
  expect(downloads[0][1]).toContain("Revision");
  vi.spyOn(console, "error").mockImplementation(() => {});
  // One part that fails doesn't stop the list: the rest is saved and the toast names what isn't in
  // it.
  summaryHooks.spaceTotals = () => Promise.reject(new Error("torn"));
  await downloadMeasurementSummary();
  expect(toast()).toBe("Measurement summary saved as CSV without the spaces, which failed.");
});

test("a list waits for the markups that are still being read, and isn't made of another drawing's", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const row = { id: "a", kind: "note", subject: "Fire door", replies: [], statusHistory: [], style: {}, page: 1 };
  const texts = { author: "", created: "", modified: "", status: "open", layer: "", color: "#000000", contents: "" };
  const markups = [{ ...row, ...texts } as unknown as MarkupRow];
  // The row reaches the store only while the export waits, so a list made at once would be empty.
  await open({ settleBackgroundWork: async () => appStore.set({ markups }) });
  await downloadMarkupsCsv();
  expect(downloads[0][1]).toContain("Fire door");
  // Here another drawing comes to the front during the wait. Going on would write its markups
  // under the first one's name, so the export stops and the downloads stay at 1.
  await open({ settleBackgroundWork: async () => void (await open({}, "Other.pdf")) });
  await downloadMarkupsCsv();
  expect([downloads.length, toast()]).toEqual([1, "Exporting markups was stopped: Level 2.PDF is no longer in front."]);
});

test("nobody is told of a file that they chose no place for", async () => {
  await open();
  // Null is what the desktop window gives when the person cancels, here for the summary. The
  // marked up copy gets a place.
  const saveAs = vi.fn(async (_: Uint8Array, name: string) => (name.includes("summary") ? null : { name: "mine.pdf" }));
  vi.stubGlobal("quorvelDesktop", { saveAs });
  await downloadMarkupsSummary();
  expect(toast()).toBeUndefined();
  await downloadWithMarkups();
  expect(toast()).toBe("PDF downloaded without markups.");
  // The bytes are dropped from each call. What remains is the name, the kind, the token, null as
  // the drawing has none, and `lacksHidden`.
  expect(saveAs.mock.calls.map(([, ...asked]) => asked)).toEqual([
    ["Level 2 markups summary.pdf", "pdf", null, false],
    ["Level 2 (marked up).pdf", "pdf", null, false],
  ]);
  vi.unstubAllGlobals();
});

test("markups that were loaded are unsaved", async () => {
  const drawing = await open({ importXfdf: async () => 1 });
  // Saved first, so that being unsaved afterwards can come from the loading alone. The count is 2:
  // one change from `open`, one from the load.
  await saveMarkups();
  await loadXfdfFile(new File(["<xfdf/>"], "notes.xfdf"));
  expect([isUnsaved(frontDrawing()!), drawing.changes, toast()]).toEqual([true, 2, "Loaded 1 markup from notes.xfdf."]);

  const empty = await open({ importXfdf: async () => 0 });
  const { changes } = empty;
  await loadXfdfFile(new File(["<xfdf/>"], "empty.xfdf"));
  expect([empty.changes - changes, toast()]).toEqual([0, "Loaded 0 markups from empty.xfdf."]);

  // Form values are no markups, so the import returns 0 for them. The toast has to find the one
  // value in the drawing's `forms`.
  const importXfdf = async () => {
    frontDrawing()!.forms = new Map([["client", { value: "Holm", display: "Holm" }]]);
    return 0;
  };
  await open({ importXfdf });
  await loadXfdfFile(new File(["<xfdf/>"], "form.xfdf"));
  expect(toast()).toBe("Loaded 0 markups and 1 form value from form.xfdf.");
});

test("who loads markups learns which were lost, and when all of them were", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const importXfdf = vi.fn<MarkupAdapter["importXfdf"]>(async (_, options) => {
    options?.tell?.("1 markup was for pages this PDF does not have.");
    return 2;
  });
  await open({ importXfdf });
  await loadXfdfFile(new File(["<xfdf/>"], "notes.xfdf"));
  expect(toast()).toBe("Loaded 2 markups from notes.xfdf. 1 markup was for pages this PDF does not have.");

  const slow = new File([], "notes.xfdf");
  // Reading this file takes so long that another drawing is in front when its text arrives.
  slow.text = async () => {
    await open({ importXfdf }, "Other.pdf");
    return "<xfdf/>";
  };
  await loadXfdfFile(slow);
  // Both drawings share this mock. One call, from the first load, means that the markups went into
  // neither drawing the second time.
  expect(importXfdf).toHaveBeenCalledOnce();
  expect(toast()).toBe("Loading markups was stopped: Level 2.PDF is no longer in front.");
});
