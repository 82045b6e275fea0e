/*
 * Runs scan edits from end to end in a browser: it draws a small scanned page with a hidden text
 * layer, opens it, edits its words as a user would and compares pictures of the page from before
 * and after. The steps share one open document and build on each other: a word replaced, that
 * undone, a word refused for its length, and a whole line deleted. Pictures come from
 * `withPagePictures`, so they show the document as it stands at that moment.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { seededNoise } from "@quorvel/annotations/geometry/paths/randomSource";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPicture } from "@quorvel/editing/content/pictures/pagePictures";
import { savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { type OcrWord, writeOcrTextLayer } from "@quorvel/text/ocr/textLayer";
import { loadScanFaces, scanFaceFont } from "@quorvel/text/scan/letters/scanFaces";
import { scanPatch } from "@quorvel/text/scan/paper/patches";
import { readBackWord } from "@quorvel/text/scan/paper/readBack";
import { expect, test } from "vitest";
import { openContentHandle, pageObjectsFor } from "../contentHandle";
import { openTextEditor } from "../edit-commands/textEditor";
import { commitTextEdit } from "../edit-commands/typedText";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { withPagePictures } from "./scanArea";

/**
 * Pixels a page unit, both for the scan and for the pictures compared: the page of 300 by 100
 * units is 1200 by 400 pixels.
 */
const SCALE = 4;
const [WIDTH, HEIGHT] = [300, 100];
/**
 * Baselines in page units, measured up from the bottom of the page.
 */
const LINES = [
  { text: "The contractor paints", x: 20, y: 70 },
  { text: "Kitchen floor", x: 20, y: 40 },
];
const SIZE = 12;

/** A scan with grain, a little askew, with a rule close under its last line, and its text layer. */
async function scan(): Promise<Uint8Array> {
  await loadScanFaces();
  const canvas = new OffscreenCanvas(WIDTH * SCALE, HEIGHT * SCALE);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#e6e6e6";
  context.fillRect(0, 0, canvas.width, canvas.height);
  // From here on the canvas is drawn on in page units. The paper was filled before this in plain
  // pixels, so the slant leaves no bare corners.
  context.setTransform(SCALE, 0, 0, SCALE, 0, 0);
  context.rotate(degToRad(-0.3));
  context.fillStyle = "#333";
  context.font = scanFaceFont("Roboto", SIZE);
  const words = LINES.flatMap(({ text, x, y }) => {
    context.fillText(text, x, HEIGHT - y);
    return text.split(" ").map((word, index, all): OcrWord => {
      // The words before this one are measured together with the space that follows them, which
      // gives where it starts.
      const start = x + context.measureText(all.slice(0, index).join(" ") + (index > 0 ? " " : "")).width;
      const width = context.measureText(word).width;
      return {
        text: word,
        x: start,
        y: y + start * Math.sin(degToRad(0.3)),
        dx: 1,
        dy: 0,
        width,
        size: SIZE,
        space: true,
        conf: 95,
      };
    });
  });
  // 5 units under the last baseline: an edit of that line has to leave it whole.
  context.fillRect(15, HEIGHT - 35, 150, 0.6);
  const picture = context.getImageData(0, 0, canvas.width, canvas.height);
  const random = seededNoise(5);
  // One level goes to red, green and blue, so the scan stays grey; alpha is left alone. The fixed
  // seed gives the same grain at each run.
  for (let at = 0; at < picture.data.length; at += 4) {
    const level = picture.data[at]! + 12 * (random() - 0.5);
    picture.data.fill(level, at, at + 3);
  }
  context.putImageData(picture, 0, 0);
  const png = await canvas.convertToBlob({ type: "image/png" });
  // With a user unit other than 1, a mistake in the scale of `withPagePictures` would show.
  const document = await loadPdfAsIs(testPdf({ 3: testPage("/UserUnit 2", `0 0 ${WIDTH} ${HEIGHT}`) }));
  const data = new Uint8Array(await png.arrayBuffer());
  await addPicture(document, 0, { type: "png", data }, { x1: 0, y1: 0, x2: WIDTH, y2: HEIGHT });
  writeOcrTextLayer(document, 0, words);
  return savePdf(document);
}

const shown = () => withPagePictures(0, 0, (draw) => draw({ x1: 0, y1: 0, x2: WIDTH, y2: HEIGHT }, SCALE));

async function texts(): Promise<TextBlock[]> {
  await openContentHandle();
  return pageObjectsFor(0)!.filter((object): object is TextBlock => object.kind === "text");
}

/**
 * Hands over the block's whole text with the first match replaced, as the editor would; false
 * means that the edit was refused.
 */
async function change(old: string, word: string): Promise<boolean> {
  const block = (await texts()).find(({ text }) => text.includes(old))!;
  openTextEditor(0, block);
  return commitTextEdit({ text: block.text.replace(old, word), style: block.style });
}

test("a word of a scan is changed in the picture and in the text, and nothing else is", async () => {
  const { end } = await openForCommands(await scan());
  const before = await shown();
  expect(await change("Kitchen", "Bedroom")).toBe(true);
  expect((await texts()).map(({ text }) => text)).toEqual(["The contractor paints", "Bedroom floor"]);

  const after = await shown();
  // Room for the old and the new word. Its lower edge at 35.5 stays just above the rule, which
  // reaches about 35.35 at x 66, so a touched rule counts as a change outside.
  const word = { x1: 18, y1: 35.5, x2: 66, y2: 54 };
  const place = {
    x1: word.x1 * SCALE,
    y1: (HEIGHT - word.y2) * SCALE,
    x2: word.x2 * SCALE,
    y2: (HEIGHT - word.y1) * SCALE,
  };
  const isOutside = (pixel: number) => {
    const [x, y] = [pixel % after.width, Math.floor(pixel / after.width)];
    return x < place.x1 || x >= place.x2 || y < place.y1 || y >= place.y2;
  };
  // Red alone is compared, which is enough for a grey scan.
  const changed = Array.from({ length: after.width * after.height }, (_, pixel) => pixel).filter(
    (pixel) => before.data[4 * pixel] !== after.data[4 * pixel],
  );
  expect([changed.length > 500, changed.filter(isOutside)]).toEqual([true, []]);
  // 230 is the grey of the paper, #e6e6e6.
  expect(await readBackWord(scanPatch(after, place), 230)).toBe("Bedroom");

  await undo();
  expect((await texts()).map(({ text }) => text)).toEqual(["The contractor paints", "Kitchen floor"]);
  expect((await shown()).data).toEqual(before.data);

  // A refused edit leaves the picture as it was and keeps the editor open with what was typed, so
  // the test closes it by hand before the next edit.
  expect(await change("contractor", "extraordinarily-long-name")).toBe(false);
  expect(appStore.get().toast?.text).toContain(
    '"extraordinarily-long-name" is too long for the space of "contractor" on the scan.',
  );
  expect(pageEditStore.get().editing?.text).toBe("The extraordinarily-long-name paints");
  pageEditStore.set({ editing: null });
  expect((await shown()).data).toEqual(before.data);

  // With no new words, the old ones are only erased and their text goes too.
  expect(await change("Kitchen floor", "")).toBe(true);
  expect((await texts()).map(({ text }) => text)).toEqual(["The contractor paints"]);
  expect(pageEditStore.get().selected).toBeNull(); // not the whole scan, which another Delete would take away
  await end();
}, 120_000); // the engine's data are large
