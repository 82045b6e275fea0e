/** Takes a table from a page: the person drags a box round it, and its rows and columns are found. */

import { dragArea } from "@app/commands/ocr/dragArea";
import { settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { hiddenPdfLayers, withoutLayers } from "@app/drawings/exporting/pdfCopies";
import { formsStore } from "@app/forms/formsStore";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { leanOfLines } from "@quorvel/convert/reading/leaningLines";
import type { Matrix, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { degToRad, normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import {
  moveRect,
  rectArea,
  rectCentre,
  rectCorners,
  rectFromPoints,
  rectHeight,
  rectsOverlap,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { USUAL_FIELD_SIZE } from "@quorvel/forms/fields/fieldFonts";
import { startOcrEngine } from "@quorvel/text/ocr/engine/ocrEngine";
import { ocrMinConfidence } from "@quorvel/text/ocr/engine/pageKind";
import { drawPageForOcr, ocrReadPageAs } from "@quorvel/text/ocr/engine/readPage";
import { prepareScanForOcr, releaseCanvases } from "@quorvel/text/ocr/engine/scanPreparation";
import { openPlainDocument } from "@quorvel/viewer/document/opening/plainDocument";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { type Rules, ruledLinesIn } from "./ruledLines";
import { looksLikeHeader, tableRows } from "./tableCells";
import { detectTableGrid } from "./tableGrid";
import { NO_TABLE, tableStore } from "./tableStore";
import { answersInBox, type TableWord, withoutRules, wordsInBox, wordsOfScan } from "./tableWords";
import { wordsBetweenRules } from "./wordsBetweenRules";

/**
 * Bounds the picture of the box. A box of 2000 by 1500 points gets sqrt(20,000,000 / 3,000,000),
 * about 2.58 pixels a point; one of 500 by 700 could have 7.56 and is held at 4.17 by the limit
 * below.
 */
const MOST_PIXELS = 20_000_000;
/**
 * 300 dots an inch, as a point is 1/72 of an inch.
 */
const MOST_PIXELS_A_POINT = 300 / 72;

/**
 * Belongs to the latest reading. Each reading also keeps its own signal, by which it can tell
 * after an `await` that another has taken its place.
 */
let reading: AbortController | null = null;
/** Whose table is shown. */
let owner: Drawing | null = null;

// Words and grid belong to one drawing, so the table goes when another drawing comes to the front.
onOtherDrawing((drawing) => {
  if (owner && drawing !== owner) closeTable();
});

/**
 * The old table is closed before the drag begins, so giving up the drag leaves none open. Only a
 * finished drag brings a page and a box to read.
 */
export async function startTableSnip(): Promise<void> {
  if (appStore.get().doc.phase !== "ready") return;
  closeTable();
  const snip = await dragArea("Drag a box round the table. Esc to cancel.");
  if (snip && snip !== "replaced") await readTable(snip.page, snip.rect);
}

/**
 * Aborts before the store is reset: a reading that is still waiting then finds its signal aborted
 * and writes nothing over the empty state.
 */
export function closeTable(): void {
  reading?.abort();
  reading = null;
  owner = null;
  tableStore.set(NO_TABLE);
}

/**
 * Fills the store in two steps: first the open dialog with the dragged box, then words, grid and
 * header together. Failures end up in the store's `error` and are not thrown to the caller.
 */
export async function readTable(page: PageIndex, region: Rect): Promise<void> {
  closeTable();
  const current = new AbortController();
  const { signal } = current;
  reading = current;
  tableStore.set({ open: true, busy: true, page, region });
  owner = frontDrawing();
  try {
    if (!owner) throw new TableError("No drawing is open.");
    // Without a form model there are no answers to add, and the page's own text is all that is
    // read.
    const { model } = formsStore.get();
    const { words, rules, box } = await contentOfBox(
      await withoutLayers(await settledBytes(), hiddenPdfLayers()),
      page,
      { region, answers: model ? answersInBox(model, page, region) : [] },
      signal,
    );
    // The table may have been closed, or another reading begun, during the wait. From here to the
    // end nothing is awaited, so one check is enough.
    if (signal.aborted) return;
    if (words.length === 0) throw new TableError("No text was found in the box.");
    const grid = detectTableGrid(words, box, rules);
    // The dragged box gives way to the one that was turned and measured from its own corner, since
    // words and grid are in those coordinates.
    tableStore.set({ region: box, words, grid, header: looksLikeHeader(tableRows(words, grid)) });
  } catch (error) {
    if (signal.aborted) return;
    const reason = messageOf(error);
    // A `TableError` is shown as it stands; the message of any other error is put behind an
    // opening that says what failed.
    tableStore.set({ error: error instanceof TableError ? reason : `The table could not be read: ${reason}` });
  } finally {
    // An aborted reading must leave `busy` alone, as it may by now belong to the reading that
    // followed.
    if (!signal.aborted) tableStore.set({ busy: false });
  }
}

const EVERYWHERE: Rect = {
  ...{ x1: Number.NEGATIVE_INFINITY, y1: Number.NEGATIVE_INFINITY },
  ...{ x2: Number.POSITIVE_INFINITY, y2: Number.POSITIVE_INFINITY },
};

/** Its message is a whole sentence. */
class TableError extends Error {}

/** In points, with y upwards. */
interface BoxContent {
  readonly words: readonly TableWord[];
  readonly rules: Rules;
  readonly box: Rect;
}

/** The part of a page that is read. */
interface TableArea {
  readonly region: Rect;
  readonly answers: ReturnType<typeof answersInBox>;
}

async function contentOfBox(
  bytes: Uint8Array,
  index: PageIndex,
  area: TableArea,
  signal: AbortSignal,
): Promise<BoxContent> {
  const { document, close } = await openPlainDocument(bytes);
  try {
    signal.throwIfAborted();
    // Pages are counted from 0 here and from 1 by `getPage`.
    const page = await document.getPage(index + 1);
    const { items } = await page.getTextContent();
    // The words in the box make up the table; those of the whole page only serve to measure
    // whether its lines lean, for which a small box may hold too few.
    const words = { inBox: wordsInBox(items, area.region), onPage: wordsInBox(items, EVERYWHERE) };
    // The `await` inside the `try` matters: the document has to stay open until the page has been
    // drawn and read.
    return uprightContent(await contentAsSeen(page, area, words, signal));
  } finally {
    await close();
  }
}

/** Placed from the lower left corner of the box as it is seen. */
async function contentAsSeen(
  page: RendererPage,
  { region, answers }: TableArea,
  { inBox, onPage }: Readonly<Record<"inBox" | "onPage", readonly TableWord[]>>,
  signal: AbortSignal,
): Promise<BoxContent> {
  // Takes points of the page to the view, which has its rotation applied and y running downwards.
  const toView = page.getViewport({ scale: 1 }).transform as unknown as Matrix;
  const seen = (rect: Rect) => rectFromPoints(rectCorners(rect).map((corner) => transformPoint(toView, corner)));
  const view = seen(region);
  const [width, height] = [rectWidth(view), rectHeight(view)];
  const scale = Math.min(MOST_PIXELS_A_POINT, Math.sqrt(MOST_PIXELS / rectArea(view)));
  // The matrix moves the upper left corner of the box to the origin, so the canvas holds the box
  // and not the whole page.
  const drawn = await drawPageForOcr(
    page,
    page.getViewport({ scale }),
    { width: width * scale, height: height * scale },
    [1, 0, 0, 1, -view.x1 * scale, -view.y1 * scale],
  );
  const asSeen = (word: TableWord): TableWord => {
    // Turns y round again. In a view from y = 100 to 300, a word from 120 to 130 gets y1 = 300 -
    // 130 = 170 and y2 = 180.
    const { x1, y1, x2, y2 } = seen(word);
    const placed = { x1: x1 - view.x1, x2: x2 - view.x1, y1: view.y2 - y2, y2: view.y2 - y1 };
    // On a page rotated by 90, text at 90 degrees is seen level and gets 0.
    const ang = normaliseDegrees((word.ang ?? 0) - page.rotate);
    return { ...placed, text: word.text, ang, parts: word.parts?.map(asSeen) };
  };
  const known = inBox.map(asSeen);
  const isUnread = known.length === 0;
  // The lines of a scan that lies a little askew run through many rows of pixels, also when its text was read before.
  const isScan = isUnread || lean(onPage.map(asSeen)) !== 0;
  const { canvas, angle } = prepareScanForOcr(drawn, { threshold: false, deskew: isScan });
  try {
    const picture = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
    const lines = ruledLinesIn(picture.data, canvas.width, canvas.height);
    // Pixels from the top become points from the bottom: at 4 pixels a point and a height of 100,
    // row 40 lies at 100 - 10 = 90.
    const rules = { h: lines.h.map((y) => height - y / scale), v: lines.v.map((x) => x / scale) };
    const box = { x1: 0, y1: 0, x2: width, y2: height };
    // The page's rotation is given as the angle because `asSeen` takes it off again, which leaves
    // answers level as seen.
    const answered = answers.map((answer) => inOneLine(asSeen({ ...answer, ang: page.rotate })));
    if (!isScan) {
      const words = await wordsBetweenRules(page, known, rules.v, view);
      return { words: [...words, ...answered], rules, box };
    }
    signal.throwIfAborted();
    // Set only after the check above, so an aborted reading can't mark a newer table as scanned.
    if (isUnread) tableStore.set({ scanned: true });
    const read = isUnread ? (await readScan(page, region, signal)).map(asSeen) : known;
    const middle = rectCentre(box);
    // The rules come from the straightened picture, the words from the leaning page. Each word's
    // centre is turned about the middle of the box by the same angle; its rectangle is moved but
    // not turned, so it keeps its width and height.
    const levelled = [...read, ...answered].map((word) => {
      const centre = rectCentre(word);
      const { x, y } = rotatePoint(centre, degToRad(-angle), middle);
      return { ...word, ...moveRect(word, x - centre.x, y - centre.y) };
    });
    return { words: withoutRules(levelled, rules.v), rules, box };
  } finally {
    releaseCanvases([canvas]);
  }
}

const lean = (words: readonly TableWord[]) =>
  leanOfLines(words.map((word) => ({ x: word.x1, w: rectWidth(word), top: -word.y1, size: rectHeight(word) })));

/** A field can be much higher than what stands in it, and rows are told from the height of their words. */
function inOneLine(word: TableWord): TableWord {
  return { ...word, ...rectAbout(rectCentre(word), rectWidth(word), Math.min(rectHeight(word), USUAL_FIELD_SIZE)) };
}

/**
 * As the tool that reads whole pages does. It takes a ruled table for a drawing, where it passes over a digit that stands
 * alone, so the box is read as text, too.
 */
async function readScan(page: RendererPage, area: Rect, signal: AbortSignal): Promise<TableWord[]> {
  const engine = await startOcrEngine("eng", { signal });
  try {
    signal.throwIfAborted();
    // One call reads the box in both ways; the second result counts as empty if it is missing.
    const [found, asText = []] = await ocrReadPageAs(["auto", "document"], page, engine, area);
    const words = wordsOfScan(found!);
    // The second reading only fills gaps: a word needs enough confidence and may not overlap one
    // of the first reading, or it would stand in its cell twice.
    const sure = wordsOfScan(asText.filter(({ conf }) => conf >= ocrMinConfidence("drawing")));
    return [...words, ...sure.filter((word) => !words.some((known) => rectsOverlap(known, word)))];
  } finally {
    await engine.end();
  }
}

const QUARTERS = [0, 90, 180, 270] as const;
const LEAN = 10;

/** A table that is printed sideways is turned, so that most of its text reads from left to right. */
export function uprightContent({ words, rules, box }: BoxContent): BoxContent {
  // Letters are counted, not words, so a few long texts outweigh many short marks.
  const letters = QUARTERS.map((quarter) =>
    words.reduce((sum, { ang = 0, text }) => sum + (isNear(ang, quarter) ? text.length : 0), 0),
  );
  // `indexOf` takes the first of equals, so a tie between 0 and 90, or a box without words, leaves
  // the table as it is.
  const quarter = QUARTERS[letters.indexOf(Math.max(...letters))]!;
  const turned = (rect: Rect) => rectFromPoints(rectCorners(rect).map((corner) => turnBack(corner, quarter)));
  // Words in the winning direction are replaced by their parts, which can fall into different
  // columns; those in other directions stay whole. The box is turned with them, so its coordinates
  // may become negative.
  return {
    words: words
      .flatMap((word) => (word.parts && isNear(word.ang ?? 0, quarter) ? word.parts : [word]))
      .map(({ text, ang = 0, ...rect }) => ({ text, ang: normaliseDegrees(ang - quarter), ...turned(rect) })),
    rules: quarter === 0 ? rules : turnedRules(rules, quarter),
    box: turned(box),
  };
}

/**
 * Measures the shorter way round: 355 is 355 away from 0 one way and 5 the other, so it counts as
 * near.
 */
function isNear(angle: number, quarter: number): boolean {
  const distance = normaliseDegrees(angle - quarter);
  return Math.min(distance, 360 - distance) <= LEAN;
}

/**
 * Text at 90 degrees runs along (0, 1), which becomes (1, 0), from left to right.
 */
function turnBack({ x, y }: Point, quarter: PageRotation): Point {
  if (quarter === 0) return { x, y };
  if (quarter === 90) return { x: y, y: -x };
  return quarter === 180 ? { x: -x, y: -y } : { x: -y, y: x };
}

/**
 * Has to match `turnBack`. At 90 an upright line at x = 30 becomes a level one at y = -30, and a
 * level one at y = 50 an upright one at x = 50.
 */
function turnedRules({ h, v }: Rules, quarter: PageRotation): Rules {
  const negative = (places: readonly number[]) => places.map((place) => -place);
  if (quarter === 90) return { h: negative(v), v: h };
  return quarter === 180 ? { h: negative(h), v: negative(v) } : { h: v, v: negative(h) };
}
