/*
 * Runs the installed pointer input in a browser against a small three-page PDF, from raw presses
 * to what ends up in the stores. Each test starts a fresh TestScreen and installs the input, while
 * viewerStore and the marquee are shared by the module, so tests that switch a mode on switch it
 * off again. Most of them go through openRead first, because a press on a page whose text isn't
 * read yet takes another path. Points given to click and drag match the PDF's own page units, with
 * y counted upwards.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { movePages } from "@app/commands/pages/pageOrder";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { textEditState } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { layeredPlan } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { pageLinksOf } from "../links/frontLinks";
import { addLinkFromSelection, removeLink, setLinkTarget } from "../links/linkMarkups";
import { markTextSelection } from "../menu-actions/markSelectedText";
import { installViewInput } from "./installViewInput";
import { setMarquee } from "./marqueeZoom";

const FONT = "/Resources << /Font << /F1 4 0 R >> >>";
/**
 * Td moves are relative to the line before, so the baselines lie at y 200, 176 and 116; the wide
 * last gap keeps "Key" out of the paragraph.
 */
const TEXT = "BT /F1 20 Tf 50 200 Td (Fire doors close) Tj 0 -24 Td (by themselves.) Tj 0 -60 Td (Key) Tj ET";
const link = (rect: string, action: string) => `<< /Type /Annot /Subtype /Link /Rect [${rect}] ${action} >>`;

/** Two lines of text and a word apart; a link over "doors", and one beside the text that leads to the last page. */
const PLAN = testPdf({
  3: testPage(`${FONT} /Contents 5 0 R /Annots [6 0 R 7 0 R]`, "0 0 400 300"),
  4: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  5: testStream(TEXT),
  6: link("92 196 142 218", "/A << /S /URI /URI (https://doors.example/) >>"),
  7: link("300 20 380 60", "/Dest [9 0 R /Fit]"),
  8: testPage("", "0 0 400 300"),
  9: testPage(`/Annots [7 0 R]`, "0 0 400 300"),
});

let screen: TestScreen;
let uninstall: () => void;

beforeEach(async () => {
  screen = await TestScreen.start();
  // The adapter is set before the input is installed, so hooks and subscriptions start with this
  // test's screen.
  setCurrentAdapter(screen.adapter);
  uninstall = installViewInput();
});
afterEach(async () => {
  viewerStore.set({ linkConfirm: null });
  await screen.end();
  uninstall();
});

const handles = () => screen.adapter.engineHandles()!;
/**
 * Reads the committed selection, so a range that is only highlighted during a drag still counts as
 * null.
 */
const selected = () => viewerStore.get().textSelection?.text ?? null;

async function openRead(): Promise<void> {
  await screen.open(PLAN);
  // With the text read, presses are decided at once; the links arrive on their own, so they are
  // waited for separately.
  await handles().text!.get(0);
  await vi.waitFor(() => expect(pageLinksOf(0)).toHaveLength(2));
}

test("a press selects text or follows a link, as it goes on", async () => {
  await openRead();
  screen.click(120, 205);
  expect(viewerStore.get().linkConfirm).toEqual({ uri: "https://doors.example/" });
  viewerStore.set({ linkConfirm: null });
  // The press lands inside the link, which begins at x 92, but the drag passes the 6 pixels that a
  // link press allows, so it selects text and asks nothing.
  screen.drag([94, 205], [150, 205], [204, 205]);
  expect([selected(), viewerStore.get().linkConfirm]).toEqual(["doors close", null]);
  screen.click(340, 40);
  expect([selected(), appStore.get().page, viewerStore.get().linkHover]).toEqual([null, 3, null]);
});

test("text can be selected at once after a layer was hidden", async () => {
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
  await screen.open(layeredPlan(`${FONT} /Contents 5 0 R`, (file) => file.object(4, font).stream(5, "", TEXT)));
  await vi.waitFor(() => expect(appStore.get().pdfLayers).toHaveLength(2));
  await screen.adapter.setPdfLayerVisible(appStore.get().pdfLayers[0]!.id, false);
  // The test never asks for the text itself: it has to become available again by itself after the
  // layer change.
  await vi.waitFor(() => expect(handles().seenText?.peek(0)).toBeTruthy());
});

test("two presses select a word, three its paragraph", async () => {
  await openRead();
  screen.doubleClick(60, 205);
  expect(selected()).toBe("Fire");
  // 600 ms is longer than the 500 ms within which presses count together, so the first of the next
  // three counts as one.
  await new Promise((resolve) => setTimeout(resolve, 600));
  for (let press = 0; press < 3; press++) screen.click(60, 205);
  expect(selected()).toBe("Fire doors close\nby themselves.");
});

test("a press waits for the page's text, and is the tool's where there is none", async () => {
  await screen.open(PLAN);
  const { markup, text } = handles();
  const box = { x1: 200, y1: 80, x2: 230, y2: 100 };
  const [square] = markup!.store.add(createAnnotation("square", { page: 0, box, rotation: 0 }));
  // Dropping the text makes the next press wait for it to be read.
  text!.invalidate();
  screen.drag([190, 70], [240, 110]);
  // Nothing is chosen yet because the press, move and release are still held; once the text is
  // there and none lies under the press, they are replayed to the tool, whose rectangle encloses
  // the square.
  expect(markup!.selection.ids).toEqual([]);
  await vi.waitFor(() => expect(markup!.selection.ids).toEqual([square!.id]));

  text!.invalidate();
  screen.drag([51, 121], [90, 121]);
  expect(selected()).toBeNull();
  await vi.waitFor(() => expect(selected()).toBe("Key"));
  // Beginning a text selection clears the chosen markup, so the square from the step above is no
  // longer selected.
  expect(markup!.selection.ids).toEqual([]);

  text!.invalidate();
  screen.doubleClick(60, 205);
  // The word is selected when the text arrives, provided no other press has come in between.
  await vi.waitFor(() => expect(selected()).toBe("Fire"));
});

test.each([["presentation"], ["readMode"]] as const)(
  "in %s, neither keys nor presses change a markup",
  async (mode) => {
    await openRead();
    const { markup, viewer } = handles();
    const box = { x1: 200, y1: 80, x2: 260, y2: 100 };
    const font = { family: "Arial", size: 12, colour: BLACK };
    const text = {
      kind: "plain",
      contents: "Door",
      font,
      align: "left",
      verticalAlign: "top",
      autoSize: "none",
      callout: null,
    } as const;
    const [added] = markup!.store.add(createAnnotation("freetext", { page: 0, box, rotation: 0, ...text }));
    // The markup is selected beforehand, so that keys and its corner handle would have something
    // to act on.
    markup!.selection.set([added!.id]);
    viewerStore.set({ [mode]: true });
    for (const key of ["ArrowRight", "Enter"]) {
      viewer.element.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    }
    screen.drag([263, 103], [300, 140]); // by the handle at the corner
    screen.doubleClick(230, 90);
    // Switched off before the checks, so a failing one doesn't leave the mode on for later tests.
    viewerStore.set({ [mode]: false });
    // toBe asks for the very same object, so even a replacement with equal values would fail.
    expect(markup!.store.get(added!.id)).toBe(added);
    expect(textEditState().id).toBeNull();
  },
);

test("dragging a box zooms to it, whatever the tool is", async () => {
  await openRead();
  const { viewer } = handles();
  screen.choose("rectangle");
  setMarquee(true);
  const before = viewer.zoom;
  // The box is 40 by 30 on a page of 400 by 300, a tenth each way, so fitting it must enlarge the
  // view well over three times.
  screen.drag([100, 100], [140, 130]);
  expect(viewer.zoom).toBeGreaterThan(before * 3);
  // The rectangle tool is chosen, yet nothing is drawn, because the marquee is asked before the
  // tool is looked at.
  expect(handles().markup!.store.size).toBe(0);
  setMarquee(false);
});

test("a link in the file that was led elsewhere or removed doesn't come back", async () => {
  await openRead();
  screen.drag([51, 121], [90, 121]);
  expect(addLinkFromSelection({ kind: "uri", uri: "https://key.example/" }, "text")).toBe(true);
  expect([selected(), pageLinksOf(0).map(({ source }) => source)]).toEqual([null, ["pdf", "pdf", "markup"]]);

  await screen.open(await screen.adapter.savePdf(), "saved.pdf");
  // Still three after saving and reopening: the added link comes back once, as a markup, and not a
  // second time as one of the file's own.
  await vi.waitFor(() => expect(pageLinksOf(0).map(({ source }) => source)).toEqual(["pdf", "pdf", "markup"]));
  const added = pageLinksOf(0).at(-1)!;
  setLinkTarget(added.id, { kind: "page", page: 1, at: null });
  expect(pageLinksOf(0).slice(2)).toMatchObject([{ id: added.id, target: { kind: "page", page: 1 } }]);
  // The first page goes to the end, so its links are looked for at index 2 from here on.
  expect(await movePages([1], 4)).toBe(true);
  await vi.waitFor(() => expect(pageLinksOf(2).map(({ source }) => source)).toEqual(["pdf", "pdf", "markup"]));
  removeLink(added.id);
  expect(pageLinksOf(2)).toHaveLength(2);
});

test("links follow the pages that they stand on and lead to", async () => {
  await openRead();
  // The middle page goes: old index 2 becomes 1, and the link to the last page must follow. PLAN
  // still has three pages, so the 1 comes from this mapping.
  const removal = { oldToNew: [0, null, 1], newToOld: [0, 2] };
  screen.adapter.moveMarkupPages(removal);
  expect(screen.adapter.remapPagesInPlace(removal, PLAN)).toBe(true);
  await vi.waitFor(() => expect(pageLinksOf(0)[1]?.target).toEqual({ kind: "page", page: 1, at: null }));
});

test("what is offered for selected text stays beside it when the window narrows", async () => {
  await openRead();
  handles().viewer.setZoom(1);
  screen.doubleClick(60, 205);
  const x = () => viewerStore.get().textSelection!.box.x;
  const before = x();
  vi.stubGlobal("innerWidth", innerWidth - 200); // beside a panel the sheet would stay where it is
  screen.host.style.width = "700px";
  // The sheet is expected to shift 100 pixels to the left, and the box with it, to within half a
  // pixel.
  await vi.waitFor(() => expect(x()).toBeCloseTo(before - 100, 0));
  vi.unstubAllGlobals();
});

test("selected text can still be marked when its page's text has made room for that of others", async () => {
  await openRead();
  screen.doubleClick(60, 205);
  // The selection carries its own copy of the page text's reference, so marking works without the
  // cache; the mark starts near x 50, where the first line begins.
  handles().text!.invalidate();
  const id = markTextSelection("highlight");
  expect(handles().markup!.store.get(id!)?.rect.x1).toBeCloseTo(50, 0);
});

test("selected text doesn't pass to the page that takes the place of its own", async () => {
  await openRead();
  screen.doubleClick(60, 205);
  expect(selected()).toBe("Fire");
  // The first page goes and the blank second one takes index 0, so a selection remembered only by
  // its index would now point at the wrong page.
  const removal = { oldToNew: [null, 0, 1], newToOld: [1, 2] };
  screen.adapter.moveMarkupPages(removal);
  expect(screen.adapter.remapPagesInPlace(removal, PLAN)).toBe(true);
  expect(selected()).toBeNull();
});
