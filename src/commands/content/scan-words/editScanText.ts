/*
 * Rewords or restyles a scanned block of text. It draws the stretch of page that the edit may
 * touch, measures the lettering there, and then goes one of two ways. With a style, the words are
 * set anew in a standard font, in colours and sizes taken from the measurements. Without one, just
 * the changed words are drawn as pictures, copied from the scan or typed, and these are placed on
 * the page once the last of them is done, so a word that can't be drawn stops the edit before any
 * is placed.
 */
import { keptText } from "@app/model/keptSetting";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectArea, rectIntersection, rectUnion } from "@quorvel/core/geometry/rect";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { standardFontName } from "@quorvel/text/editing/textFaces/chooseFace";
import { copiedLettersOn } from "@quorvel/text/scan/letters/letterCutouts";
import { tracedLettersEnabled } from "@quorvel/text/scan/letters/traced-letters/traceLetters";
import { measureScanLook } from "@quorvel/text/scan/letters/typedLetters";
import { type ResolvedStyle, resolveEditStyle } from "@quorvel/text/scan/style/familyGuess";
import { levelRect, levelText } from "@quorvel/text/scan/word-edits/levelText";
import { placeWordPictures } from "@quorvel/text/scan/word-edits/placeWordPictures";
import { planScanWords, replaceScanWords } from "@quorvel/text/scan/word-edits/replaceScanWords";
import { scanEditWords } from "@quorvel/text/scan/word-edits/scanWords";
import type { ScanEditOptions, ScanEditStyle } from "@quorvel/text/scan/word-edits/typedEditPlan";
import { drawCopiedWords } from "./copiedWords";
import { inkedWords, type MeasuredScan, measureScan } from "./measuredScan";
import { toPage, withPagePictures } from "./scanArea";
import { drawLetterBands, type LetterBandArea, nearbyLetterBlocks } from "./sheetLetters";
import { TracedSheet } from "./tracedWords";
import { drawTypedWords } from "./typedWords";
import { changedWords } from "./wordChanges";

/** For trying out other ways to draw new words. */
const readSwitch = (key: string) => keptText(key, (text) => text).get();

const LONGEST_TEXT = 20_000;

/** Changes words of a scanned text in the picture and in what is searched. Throws with a sentence where it can't; the page is as it was then. */
export async function editScanText(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  style: TextStyle | null,
): Promise<void> {
  if (text.length > LONGEST_TEXT) throw new Error("This text is too long for a scan.");
  // Whatever goes wrong while reading ends in the one sentence below; the cause itself is not
  // passed on.
  const found = await readScan(document, block, text, style).catch(() => null);
  if (!found) throw new Error("The scan could not be read here, so the word was not changed.");
  const { scan, bands } = found;
  // Comes before the comparison of words, so a new style takes effect even where the wording is
  // the same.
  if (style) {
    setAnew(document, block, text, scan, style);
    return;
  }
  const changed = changedWords(scan, text);
  if (changed.length === 0) return;
  // Copying goes first if both switches are on. Tracing is an addition to typed words, which do
  // without a sheet when it is off.
  const pictures = copiedLettersOn(readSwitch)
    ? drawCopiedWords(scan, changed, bands)
    : await drawTypedWords(
        scan,
        changed,
        tracedLettersEnabled(readSwitch) ? new TracedSheet(scan, levelText(block), bands) : null,
      );
  placeWordPictures(document, block, pictures);
}

interface ReadScan {
  readonly scan: MeasuredScan;
  readonly bands: readonly LetterBandArea[];
}

const MOST_PIXELS = 2_000_000;
const FINEST_SCALE = 4.2;

async function readScan(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  style: TextStyle | null,
): Promise<ReadScan> {
  const page = pageInfoOf(document)[block.page]!;
  // The crop box is turned by the angle of the block, so that it can be cut with the level area of
  // the edit.
  const sheet = levelRect(page.cropBox, block.angle);
  // An area that doesn't meet the sheet at all falls back to the whole sheet.
  const rect = rectIntersection(areaAround(document, block, text, style), sheet) ?? sheet;
  // Pixels grow with the square of the scale, hence the root. An area of 300 by 200 would allow
  // 5.77 and is held at 4.2; one of 1000 by 800 gets about 1.58.
  const scale = Math.min(FINEST_SCALE, Math.sqrt(MOST_PIXELS / rectArea(rect)));
  // Other blocks are looked up only for the ways that borrow letters; a new style or plain typed
  // words leave the list empty.
  const isWanted = !style && (copiedLettersOn(readSwitch) || tracedLettersEnabled(readSwitch));
  const others = isWanted ? nearbyLetterBlocks(document, block) : [];
  // The bands are drawn at the same scale as the block, so heights of letters from both can be
  // compared.
  return withPagePictures(block.page, block.angle, async (draw) => ({
    scan: measureScan(await draw(rect, scale), levelText(block)),
    bands: await drawLetterBands(draw, others, sheet, scale),
  }));
}

const MOST_NEW_WORDS = 30;
const WORD_ROOM = 1.35;
const SURROUNDINGS = 3.4;

/** All that an edit may touch, and paper round it. */
function areaAround(document: PDFDocument, block: TextBlock, text: string, style: TextStyle | null): Rect {
  // At least 1, as the next line divides by it.
  const size = Math.max(1, block.style.size);
  // Extra width for larger letters: from size 10 to 15 it is 0.5, so an area 200 wide gets 100
  // more on the right. Smaller letters give 0 and don't shrink the area.
  const growth = Math.max(1, (style?.size ?? size) / size) - 1;
  const added = Math.max(0, scanEditWords(text).length - block.runs.length);
  // Four more words at size 10 lower y1 by 54; from thirty on it stays at 405. A shorter text adds
  // nothing.
  const room = Math.min(MOST_NEW_WORDS, added) * WORD_ROOM * size;
  const level = levelText(block).bounds;
  // The planned words may reach past the present block, so their bounds are joined to it.
  const { bounds } = planScanWords(document, block, text).result;
  const { x1, x2, ...rest } = rectUnion({ ...level, y1: level.y1 - room }, bounds);
  return inflateRect({ ...rest, x1, x2: x2 + growth * (x2 - x1) }, SURROUNDINGS * size);
}

const FACE_KEYS = ["family", "bold", "italic"] as const;

/** In a standard font, for a new style. */
function setAnew(document: PDFDocument, block: TextBlock, text: string, scan: MeasuredScan, style: TextStyle): void {
  // The font guessed from the scan goes in beside the recorded style of the block, for what the
  // new style is resolved against.
  const resolved = resolveEditStyle(style, block.style, fontNameOf(scan.family));
  const face = fontNameOf(resolved);
  const isNewFace = FACE_KEYS.some((key) => style[key] !== block.style[key]);
  // A face is named here only if family, bold or italic differs from the block; a new size or
  // colour alone leaves it out.
  const chosen: ScanEditStyle = { ...(isNewFace && { face }), size: resolved.size, colour: resolved.colour };
  const before = scan.words.length;
  const { drawn, removed } = replaceScanWords(document, block, text, { ...measuredOptions(scan, block), face }, chosen);
  // Ten words of which one is removed leave nine, so a text of twelve needs three drawn: 12 - 10 +
  // 1. Fewer means that some found no place.
  if (drawn < scanEditWords(text).length - before + removed) {
    throw new Error("There is not enough room for this text on the scan.");
  }
}

function measuredOptions(scan: MeasuredScan, block: TextBlock): ScanEditOptions {
  const { area, colours, levels, words, lettering, family, outline } = scan;
  const boxes = inkedWords(words).map(({ box }) => box);
  const [r, g, b] = measureScanLook(area, boxes, levels).ink; // there may be other ink round the text
  // Needs a capital and no small letter: "ROOM 12" counts, "12" doesn't. Only then is the measured
  // height of the lettering passed on as the height of capitals.
  const isCapitals = /\p{Lu}/u.test(block.text) && !/\p{Ll}/u.test(block.text);
  // Lengths measured in pixels are divided by the scale to get page units: 42 pixels at scale 4.2
  // are 10. Words without a box are left out of inkBoxes.
  return {
    paper: colours.paper,
    ink: { r, g, b, a: 1 },
    fragments: true,
    scan: area,
    inkBoxes: words.flatMap(({ run, box }) => (box ? [{ id: run.id, rect: toPage(area, box) }] : [])),
    ...(family.outline && { outline: outline / area.scale }),
    ...(isCapitals && lettering && { capHeight: lettering.height / area.scale }),
  };
}

function fontNameOf({ family, bold, italic }: Pick<ResolvedStyle, "family" | "bold" | "italic">): string {
  return standardFontName(family, bold, italic);
}
