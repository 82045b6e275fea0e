/** Changes words of a scan by drawing the new ones with letters traced from the sheet, or in a typeface like its own. */
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { refineScanLook } from "@quorvel/text/scan/letters/refineLook";
import { loadScanFaces, measureFaceShapes, typedWordMask } from "@quorvel/text/scan/letters/scanFaces";
import { measureScanShape, rankScanFaces } from "@quorvel/text/scan/letters/scanShape";
import { scanStroke } from "@quorvel/text/scan/letters/strokes";
import { misreadLetters } from "@quorvel/text/scan/letters/traced-letters/misreadLetters";
import { measureScanLook, type ScanLook } from "@quorvel/text/scan/letters/typedLetters";
import type { WordPicture } from "@quorvel/text/scan/word-edits/placeWordPictures";
import { freeRoom, inkedWords, type MeasuredScan } from "./measuredScan";
import type { TracedSheet, TracedWord } from "./tracedWords";
import { type ChangedWord, tooLong } from "./wordChanges";
import { type DrawnWord, type PatchFault, paintWord, patchFault, wordPicture } from "./wordPatch";

interface ScanFace {
  readonly id: string;
  /** How much narrower the scan's letters are, from 0.6 to 1. */
  readonly narrowing: number;
}

const TYPEWRITER = "Roboto Mono";

/** A word as it was drawn, and how that was judged. */
interface TypedWordCheck {
  readonly text: string;
  /** Those drawn with the sheet's letters, and those in the typeface beside them; null where all are. */
  readonly letters: Pick<TracedWord, "characters" | "faced"> | null;
  readonly fault: PatchFault | null;
}

/** `sheet`: the letters that could be traced; null to use typefaces alone. */
export async function drawTypedWords(
  scan: MeasuredScan,
  changed: readonly ChangedWord[],
  sheet: TracedSheet | null,
): Promise<WordPicture[]> {
  const boxes = inkedWords(scan.words).map(({ box }) => box);
  const look = refineScanLook(scan.area, boxes, scan.levels, measureScanLook(scan.area, boxes, scan.levels));
  const face = await likestFace(scan, look);
  const pictures: WordPicture[] = [];
  const checks: TypedWordCheck[] = [];
  for (const word of changed) pictures.push(await drawWord(scan, word, face, look, sheet, checks));
  const record = { method: "typed", face, look, checks, placed: pictures.map(({ rect }) => rect) };
  Object.assign(globalThis, { __scanType58: { get: () => record } }); // for a look from the browser's console
  return pictures;
}

async function likestFace({ area, levels, words, outline, family }: MeasuredScan, look: ScanLook): Promise<ScanFace> {
  // A few digits are as wide in any face: only the widths of whole words tell a typewriter's.
  const faces = (await loadScanFaces()).filter((id) => family.family === "Courier" || id !== TYPEWRITER);
  const [first] = faces;
  if (!first) throw new Error("The typefaces for a scan edit could not be loaded, so the word was not changed.");
  const shape = measureScanShape(area, inkedWords(words), levels, outline > 0);
  if (!shape) return { id: first, narrowing: 1 };
  const shapes = measureFaceShapes(
    faces,
    words.map(({ text }) => text),
    shape.height,
    look.blur,
  );
  const id = rankScanFaces(shape, shapes)[0]?.id ?? first;
  const width = shapes.find((candidate) => candidate.id === id)?.shape.width;
  return { id, narrowing: width ? Math.min(1, Math.max(0.6, shape.width / width)) : 1 };
}

const MOST_TRIES = 4;

async function drawWord(
  scan: MeasuredScan,
  old: ChangedWord,
  face: ScanFace,
  look: ScanLook,
  sheet: TracedSheet | null,
  checks: TypedWordCheck[],
): Promise<WordPicture> {
  const { word } = old;
  const avoided = new Set<string>();
  let letters = sheet;
  for (let tried = 0; tried < MOST_TRIES; tried++) {
    const traced = word === "" ? null : (letters?.draw(old, face.id, avoided) ?? null);
    if (!traced) letters = null;
    const drawn = word === "" ? null : (traced?.drawn ?? typeWord(scan, old, face, look));
    const patch = paintWord(scan, old, look, drawn);
    const fault = await patchFault(scan, word, patch);
    checks.push({ text: word, letters: traced && { characters: traced.characters, faced: traced.faced }, fault });
    if (!fault) return wordPicture(scan, old, patch);
    if (!traced || fault.read === null) {
      throw new Error(`"${word || old.text}" was not changed on the scan: ${fault.reason}.`);
    }
    // The sheet's letters are given up one by one, and for the typeface when that doesn't help.
    const misread = misreadLetters(word, fault.read, traced.characters).filter(
      (letter) => !traced.own.includes(letter),
    );
    if (misread.length === 0) letters = null;
    for (const letter of misread) avoided.add(letter);
  }
  throw new Error(`"${word}" could not be drawn on the scan.`);
}

const SIZES = [1, 0.9];
const LEAST_CONDENSING = 0.88;

/** In the typeface, as high as the old word was and where it stood. */
function typeWord(scan: MeasuredScan, old: ChangedWord, { id, narrowing }: ScanFace, look: ScanLook): DrawnWord {
  const { box, word, text } = old;
  const [width, height] = [rectWidth(box), rectHeight(box)];
  const stroke = scanStroke(scan.area, [box], look);
  const condensings = narrowing < 1 ? [LEAST_CONDENSING, LEAST_CONDENSING * narrowing] : [LEAST_CONDENSING];
  for (const leastCondensing of condensings) {
    for (const sizeFactor of SIZES) {
      const options = { reference: text, outline: scan.outline, stroke, sizeFactor, leastCondensing };
      const inPlace = typedWordMask(id, word, { width, height }, options);
      const wider = Math.min(inPlace.need, width + freeRoom(scan, box));
      const { mask, above } = wider > width ? typedWordMask(id, word, { width: wider, height }, options) : inPlace;
      if (mask) return { mask, x: box.x1, y: box.y1 - above };
    }
  }
  throw tooLong(old);
}
