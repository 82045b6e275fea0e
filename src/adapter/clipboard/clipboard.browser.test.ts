/*
 * Runs the clipboard code in a real browser, first its helpers alone and then a whole adapter with
 * a sample plan open. The tests on a drawing send made-up copy and paste events through the page
 * and read the outcome from the selection, the markup store and the toast. Stores and session
 * hooks are shared by the tests, so what the setup doesn't reset has to be put back by the test
 * that changed it.
 */
import { appStore } from "@app/state/app-store/appStore";
import { noteCopied } from "@app/state/copyText";
import { inTurn } from "@app/state/drawing/turns";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { MarkupOf } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale } from "@quorvel/measure/scales/scale";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Adapter } from "../engine/adapter";
import { makeAdapter } from "../engine/makeAdapter";
import { startEngine } from "../engine/startUp";
import { cleanPastedText, MARKUPS_TYPE, pictureInHtml } from "./clipboardData";
import { pictureSize, readPastedPicture } from "./pastedPictures";

/**
 * Gives a real encoded file of the wanted size; what is painted on it doesn't matter.
 */
async function pictureOf(width: number, height: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")?.fillRect(0, 0, 1, 1);
  return canvas.convertToBlob({ type });
}

test("pasted text is cleaned and cut", () => {
  // The first line break goes as an empty line, but the indent before "a" stays. The tab becomes
  // four spaces that are trimmed at the line's end, and the two lone carriage returns become two
  // line feeds, which leaves an empty line in the middle.
  expect(cleanPastedText("\r\n  a\u200b\u202e \t\r\rb\u0007 \n\n")).toBe("  a\n\nb");
  expect(cleanPastedText(" \n\t")).toBeNull();
  expect(cleanPastedText(Array(250).fill("x").join("\n"))?.split("\n")).toHaveLength(200);
  // Characters are counted as code points. Each of these takes two code units, so a cut by
  // `length` would leave 2000 of them.
  expect(cleanPastedText("😀".repeat(5000))).toBe("😀".repeat(4000));
});

test("the head of a picture tells its size", async () => {
  for (const type of ["image/png", "image/jpeg", "image/webp"]) {
    const bytes = new Uint8Array(await (await pictureOf(37, 21, type)).arrayBuffer());
    expect(pictureSize(bytes)).toEqual({ width: 37, height: 21 });
    // Three bytes are too few for a size, and must give null instead of a read past the end.
    expect(pictureSize(bytes.slice(0, 3))).toBeNull();
  }
  // Written by hand, since a canvas encodes no GIF. The low byte comes first: 4 + 1 * 256 = 260.
  expect(pictureSize(Uint8Array.from([71, 73, 70, 56, 57, 97, 4, 1, 3, 0]))).toEqual({ width: 260, height: 3 });
});

test("pictures are kept as they are, made smaller, or refused", async () => {
  const small = await pictureOf(100, 80, "image/jpeg");
  expect(await readPastedPicture(small)).toMatchObject({
    ok: true,
    picture: { mimeType: "image/jpeg", pixelWidth: 100 },
  });
  // The longer side goes from 6000 to 4096 pixels, and the other by the same factor from 3000 to
  // 2048.
  const large = await readPastedPicture(await pictureOf(6000, 3000, "image/png"));
  expect(large).toMatchObject({ ok: true, picture: { pixelWidth: 4096, pixelHeight: 2048 } });
  const head = new Uint8Array(await (await pictureOf(9, 9, "image/png")).arrayBuffer());
  // The width of a PNG is at byte 16, high byte first. The file still holds 9 by 9 pixels, so the
  // refusal below shows that the head is judged before anything is decoded.
  new DataView(head.buffer).setUint32(16, 20_000);
  expect(await readPastedPicture(new Blob([head]))).toEqual({ ok: false, reason: "That image is too large to paste." });
  expect(await readPastedPicture(new Blob(["no picture"]))).toMatchObject({ reason: "That image could not be read." });
});

test("web content is a picture only when it holds nothing else", () => {
  const image = '<img src="data:image/png;base64,AAAA">';
  // A wrapping element does no harm, and the four base64 letters make three bytes. Text beside the
  // picture, a second picture or an address on the web each rule it out.
  expect(pictureInHtml(`<p>${image}</p>`)).toMatchObject({ type: "image/png", size: 3 });
  const others = [`${image}and text`, image + image, '<img src="https://example.org/a.png">', ""];
  expect(others.map(pictureInHtml)).toEqual([null, null, null, null]);
});

describe("on a drawing", () => {
  let adapter: Adapter;
  let host: HTMLElement;
  let uninstall: () => void;
  beforeEach(async () => {
    const plan = new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
    host = document.createElement("div");
    // The width counts: the stamp test expects a third of these 900 pixels.
    host.style.cssText = "width:900px;height:700px;position:relative";
    document.body.append(host);
    appStore.reset();
    adapter = makeAdapter();
    await startEngine(adapter);
    adapter.mount(host);
    uninstall = adapter.installClipboard();
    await inTurn((turn) => adapter.open(plan, "plan.pdf", turn));
    // Lets the reading in the background come to rest, so that a test starts from a drawing that
    // no longer changes by itself.
    await adapter.settleBackgroundWork("reading");
  });
  afterEach(async () => {
    // The listeners sit on the document and the window, not on the host. Left in place, they would
    // answer the events of the next test too.
    uninstall();
    await inTurn((turn) => adapter.close(turn));
    host.remove();
  });

  // Sent from the body, which is no text field, so the event bubbles to the listeners on the
  // document and counts as meant for the sheet. The returned data shows what a copy has written.
  function fire(name: "copy" | "paste", data = new DataTransfer()): DataTransfer {
    document.body.dispatchEvent(new ClipboardEvent(name, { clipboardData: data, bubbles: true, cancelable: true }));
    return data;
  }

  const textData = (text: string) => {
    const data = new DataTransfer();
    data.setData("text/plain", text);
    return data;
  };

  test("markups that were copied last are pasted, whatever else is on the clipboard", () => {
    const { store, selection } = adapter.requireMarkupEngine();
    const before = store.size;
    store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }));
    selection.set(["a"]);
    // The entry holds the number of copied markups, not the markups themselves.
    expect(fire("copy").getData(MARKUPS_TYPE)).toBe("1");
    fire("paste", textData("older text"));
    expect(selection.annotations).toMatchObject([{ type: "square" }]);
    // One square was added and one pasted; the older text made no markup.
    expect(store.size).toBe(before + 2);
    // Leaving the window ends the priority of copied markups, as something newer may be copied
    // elsewhere. Without this the text below would lose to the square.
    window.dispatchEvent(new Event("blur"));
    fire("paste", textData("newer text"));
    expect(selection.annotations).toMatchObject([{ type: "freetext", contents: "newer text" }]);
  });

  test("what was copied after markups in this window is pasted in their place", () => {
    const { store, selection } = adapter.requireMarkupEngine();
    const square = createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });
    store.add(square);
    const field = host.appendChild(document.createElement("input"));
    const copyInField = () => field.dispatchEvent(new ClipboardEvent("copy", { bubbles: true, cancelable: true }));
    // Two ways to copy something else: a copy event inside a field, and a copy made by the app's
    // own code. Markups are copied anew in each round, so each way has to end their priority by
    // itself.
    for (const copyElse of [copyInField, noteCopied]) {
      selection.set(["a"]);
      fire("copy");
      copyElse();
      fire("paste", textData("a room's name"));
      expect(selection.annotations).toMatchObject([{ type: "freetext", contents: "a room's name" }]);
    }
  });

  test("markups are pasted where the menu was opened, also on a turned sheet", () => {
    const { store, selection } = adapter.requireMarkupEngine();
    store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 20, y2: 10 }, rotation: 0 }));
    selection.set(["a"]);
    fire("copy");
    // Turned between copying and pasting, so a position computed for the unturned sheet would miss
    // the point.
    adapter.rotate(90);
    adapter.pasteFromClipboard({ page: 1, point: { x: 200, y: 300 }, atPointer: true });
    const [{ page, rect }] = selection.annotations;
    // The middle of the pasted markup lands on the point, and on the page that was asked for
    // instead of the one it came from.
    expect([page, rectCentre(rect)]).toEqual([1, { x: expect.closeTo(200), y: expect.closeTo(300) }]);
  });

  test("who pastes onto a hidden layer is told", () => {
    const { store, selection } = adapter.requireMarkupEngine();
    store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }));
    selection.set(["a"]);
    fire("copy");
    const layers = appStore.get().layers.map((layer) => ({ ...layer, visible: false })); // as in another drawing
    appStore.set({ layers });
    const pastes = [() => fire("paste"), () => adapter.pasteText("door")];
    for (const paste of pastes) {
      // Emptied before each paste, or the second way would pass with the message of the first.
      appStore.set({ toast: null });
      paste();
      expect(appStore.get().toast?.text).toContain("is hidden, and what you draw on it, too.");
    }
  });

  test("the middle button, which moves the page, is kept from pasting there, but not in fields", () => {
    const isKept = (name: string, button: number) => {
      const element = host.appendChild(document.createElement(name));
      // `dispatchEvent` returns false when a listener prevented the default, hence the negation.
      return !element.dispatchEvent(new MouseEvent("mouseup", { button, bubbles: true, cancelable: true }));
    };
    expect([isKept("div", 1), isKept("input", 1), isKept("div", 0)]).toEqual([true, false, false]);
  });

  test("copied measurements keep their scale, and the person is asked where another one holds", () => {
    const { store, selection } = adapter.requireMarkupEngine();
    const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: { display: "decimal", places: 2 } } as const;
    const line = { start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, startEnding: "None", endEnding: "None" } as const;
    const measure = { kind: "distance" as const, label: "", settings };
    store.add(createAnnotation("line", { id: "a", page: 0, ...line, leader: null, caption: null, measure }));
    // Sets the scale of the page, then copies and pastes the same line, which was measured at 1 to
    // 100.
    const offerAt = (ratio: number) => {
      adapter.setPageScale(1, customScale(1, "mm", ratio, "mm"));
      selection.set(["a"]);
      fire("copy");
      fire("paste");
      return measureStore.get().rescaleOffer;
    };
    // At 1 to 100 there is nothing to ask. At 1 to 50 the measurements differ from the page, and
    // by then there are three of them: the first line and two pastes.
    expect([offerAt(100), offerAt(50)]).toMatchObject([null, { pages: [1], count: 3 }]);
    // The setup resets the app store but not this one, so the open offer would reach later tests.
    measureStore.reset();
  });

  test("a pasted text stands upright on a turned page, and wraps", () => {
    adapter.rotate(90);
    adapter.pasteText("door ".repeat(400));
    const [markup] = adapter.requireMarkupEngine().selection.annotations;
    // The markup takes on the 90 degrees of the view, and its width is fixed so that 2000
    // characters wrap instead of making one long line.
    expect(markup).toMatchObject({ type: "freetext", autoSize: "fixed-width", rotation: 90 });
  });

  test("who pastes a picture while typing learns where it goes", async () => {
    const picture = new File([await pictureOf(9, 9, "image/png")], "photo.png", { type: "image/png" });
    const field = document.createElement("textarea");
    // A field that handles the paste itself. The hint has to appear although the default is
    // already prevented.
    field.addEventListener("paste", (event) => event.preventDefault());
    host.append(field);
    const pasteThere = (clipboardData: DataTransfer) => {
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      return appStore.get().toast?.text;
    };
    // Text and a picture together, as spreadsheets copy cells: the field can use the text, so no
    // hint is due.
    const cells = textData("Door 12");
    cells.items.add(picture);
    expect(pasteThere(cells)).toBeUndefined();
    const photo = new DataTransfer();
    photo.items.add(picture);
    expect(pasteThere(photo)).toBe("Pictures go on the sheet: click it, then paste.");
  });

  test("a picture becomes a stamp, and is told of when it can't", async () => {
    const data = new DataTransfer();
    data.items.add(new File([await pictureOf(60, 40, "image/png")], "a.png", { type: "image/png" }));
    fire("paste", data);
    const { selection } = adapter.requireMarkupEngine();
    // The picture is read and placed after the event has returned, so the stamp has to be waited
    // for.
    await vi.waitFor(() => expect(selection.annotations).toMatchObject([{ type: "stamp", image: { pixelWidth: 60 } }]));
    await adapter.placeImageAsStamp(await pictureOf(4000, 3000, "image/png"));
    const [{ page, box }] = selection.annotations as MarkupOf<"stamp">[];
    const [left, right] = [box.x1, box.x2].map((x) => adapter.pdfToClient(page, x, box.y1)!.x);
    expect(right - left).toBeCloseTo(300, 0); // a third of the view
    // Pretends that a live session is open, in which pictures are kept to 1280 pixels. One of
    // exactly that width passes without a message; the one of 4000 is made smaller and the person
    // is told.
    liveSessionHooks.savingOf = () => ({ status: "open", pending: 0, unshared: 0 });
    appStore.set({ toast: null });
    await adapter.placeImageAsStamp(await pictureOf(1280, 960, "image/jpeg"));
    expect(appStore.get().toast).toBeNull();
    await adapter.placeImageAsStamp(await pictureOf(4000, 3000, "image/jpeg"));
    // The hook outlives the test, and later ones would still seem to be in a session.
    liveSessionHooks.savingOf = undefined;
    expect(selection.annotations).toMatchObject([{ image: { mimeType: "image/jpeg", pixelWidth: 1280 } }]);
    expect(appStore.get().toast?.text).toContain("1280 pixels at most");
    // The declared type is no proof: the bytes are no PNG, so the error is shown.
    await adapter.placeImageAsStamp(new Blob(["torn"], { type: "image/png" }));
    expect(appStore.get().toast).toMatchObject({ kind: "error", text: "That image could not be read." });
  });
});
