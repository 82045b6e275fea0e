/** Paints a new word onto the scan in place of an old one, and judges whether it shows. */

import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, moveRect, rectHeight, rectIntersection, rectUnion } from "@quorvel/core/geometry/rect";
import type { ScanLook } from "@quorvel/text/scan/letters/typedLetters";
import { paintTypedWord, patchPaperLevel, readsBackAs, ringPaperLevel } from "@quorvel/text/scan/letters/typedLetters";
import { cutPicture, type ScanPatch, scanPatch } from "@quorvel/text/scan/paper/patches";
import { readBackWord } from "@quorvel/text/scan/paper/readBack";
import { type BorderSide, borderSteps, paperThirds } from "@quorvel/text/scan/paper/wordChecks";
import { type ErasedWord, eraseScannedWord, growInkBox, wordPictureAlpha } from "@quorvel/text/scan/paper/wordErasing";
import { extentOf } from "@quorvel/text/scan/pixelMaps";
import type { CoverageMask, PixelBox } from "@quorvel/text/scan/scanPixels";
import type { WordPicture } from "@quorvel/text/scan/word-edits/placeWordPictures";
import type { MeasuredScan } from "./measuredScan";
import { toPage, toPixels } from "./scanArea";
import type { ChangedWord } from "./wordChanges";

/** A word as a mask, and where the mask lies in the picture, in whole pixels. */
export interface DrawnWord {
  readonly mask: CoverageMask;
  readonly x: number;
  readonly y: number;
}

/** A patch that may take the old word's place. */
export interface WordPatch extends ScanPatch {
  readonly erased: ErasedWord;
  /** The new word alone, as large as the patch; null where the old one only goes. */
  readonly letters: CoverageMask | null;
  /** Where the new word's ink lies in the picture. */
  readonly ink: PixelBox | null;
}

/** Round the word's recognised box, in heights of it. */
const RING = 0.22;
const ROOM_RIGHT = 6;
/** For the soft edge of the ink, and for the patch to fade out. */
const FADE = 4;

/** Paper differs by so many grey levels, even without any grain. */
const LEAST_SHADE = 12;

export function paintWord(scan: MeasuredScan, old: ChangedWord, look: ScanLook, drawn: DrawnWord | null): WordPatch {
  const { area, darkLevel, middle, outline } = scan;
  const ink = drawn && drawnInk(drawn);
  const own = toPixels(area, rectFromQuad(old.run.quad));
  const margin = Math.ceil(3 * look.blur) + 1 + FADE;
  const ring = inflateRect(own, Math.max(1, RING * rectHeight(own)));
  const room = ink ? { ...rectUnion(ring, inflateRect(ink, 0, margin)), x1: ring.x1 } : ring;
  const limit = insideBox({ ...room, x2: Math.max(ring.x2, ink ? ink.x2 + ROOM_RIGHT : 0) }, scan);
  const word = growInkBox(area, old.box, limit, darkLevel);
  const wanted = inflateRect(ink ? rectUnion(word, ink) : word, margin);
  const patch = rectIntersection(wanted, limit) ?? limit;
  // Faint lines are no paper to fill the word's place with.
  const paper = Math.max(middle, look.paper - Math.max(LEAST_SHADE, 5 * look.grain));
  const erased = eraseScannedWord(area, { patch, word }, { ink: darkLevel, paper }, look, old.seed);
  const letters = drawn && maskOn(erased, drawn);
  const { width, height, box } = erased;
  const painted = { width, height, rgb: erased.rgb.slice() };
  if (letters) paintTypedWord(painted, letters, look, old.seed, outline > 0);
  return { ...painted, box, erased, letters, ink };
}

/** Whole pixels inside the box, and inside the picture. */
function insideBox({ x1, y1, x2, y2 }: PixelBox, { area }: MeasuredScan): PixelBox {
  return {
    x1: Math.max(0, Math.ceil(x1)),
    y1: Math.max(0, Math.ceil(y1)),
    x2: Math.min(area.width, Math.floor(x2)),
    y2: Math.min(area.height, Math.floor(y2)),
  };
}

const LEAST_INK = 0.1;

/** Null for a mask without ink. */
function drawnInk({ mask, x, y }: DrawnWord): PixelBox | null {
  const { width, height, coverage } = mask;
  const on = Uint8Array.from(coverage, (value) => (value > LEAST_INK ? 1 : 0));
  const extent = extentOf({ width, height, on });
  return extent && moveRect(extent, x, y);
}

function maskOn({ width, height, box }: ScanPatch, { mask, x, y }: DrawnWord): CoverageMask {
  const coverage = new Float32Array(width * height);
  for (let row = 0; row < mask.height; row++) {
    for (let column = 0; column < mask.width; column++) {
      const [toX, toY] = [x + column - box.x1, y + row - box.y1];
      if (toX < 0 || toY < 0 || toX >= width || toY >= height) continue;
      coverage[toY * width + toX] = mask.coverage[row * mask.width + column]!;
    }
  }
  return { width, height, coverage };
}

const RING_PIXELS = 6;
const SAME_PAPER = 3;
const NEW_STEP = 2;

export interface PatchFault {
  readonly reason: string;
  /** What was read in place of the word; null when the paper is at fault, or nothing could be read. */
  readonly read: string | null;
}

/** Why a patch would be noticed, or isn't the word that was typed; null where it is good. */
export async function patchFault(scan: MeasuredScan, word: string, patch: WordPatch): Promise<PatchFault | null> {
  const { area, darkLevel } = scan;
  const ring = ringPaperLevel(area, patch.box, RING_PIXELS, darkLevel);
  if (patch.ink && word !== "") {
    const shown = rectIntersection(patch.box, inflateRect(patch.ink, 2)) ?? patch.box;
    const read = await readBackWord(cutPicture(patch, moveRect(shown, -patch.box.x1, -patch.box.y1)), Math.round(ring));
    if (read === null) return { reason: "the check could not read it", read };
    if (!readsBackAs(word, read)) return { reason: `it reads back as "${read}"`, read };
  }
  const fault = (reason: string) => ({ reason, read: null });
  const off = Math.abs(patchPaperLevel(patch.erased, darkLevel) - ring);
  if (!paperThirds(patch.erased, area, darkLevel).ok) {
    return fault("a third of its paper is more than 3 grey levels off the paper round it");
  }
  const steps = newSteps(scan, patch).map(({ side, step }) => `the paper steps ${step} grey levels at its ${side}`);
  if (steps.length > 0) return fault(`its border shows (${steps.join(", ")})`);
  return off > SAME_PAPER ? fault(`its paper is ${Math.round(off)} grey levels off the paper round it`) : null;
}

/** The sides at which the paper steps, and didn't before: a scan has steps of its own, as grain and beside ink. */
function newSteps({ area, darkLevel }: MeasuredScan, patch: WordPatch): BorderSide[] {
  const before = borderSteps(scanPatch(area, patch.box), area, darkLevel).sides;
  return borderSteps(patch, area, darkLevel).sides.filter(
    ({ ok, step }, index) => !ok && step > before[index]!.step + NEW_STEP,
  );
}

export function wordPicture({ area }: MeasuredScan, old: ChangedWord, patch: WordPatch): WordPicture {
  const { width, height, rgb, box, erased, letters, ink } = patch;
  const rect = toPage(area, box);
  const own = rectFromQuad(old.run.quad);
  const beyond = rect.x2 - own.x2;
  return {
    ...{ id: old.run.id, text: old.word, width, height, rgb, rect },
    alpha: wordPictureAlpha(erased, letters?.coverage ?? null),
    ...(beyond > 0 && { reach: beyond + 0.5 }),
    ...(ink && { length: Math.max(1, toPage(area, ink).x2 - own.x1) }),
  };
}
