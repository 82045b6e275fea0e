import { matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { FillColour, PlacedText } from "@quorvel/editing/content/stream/interpreter";
import type { InkReader } from "./inks";
import type { LetterOutline, LetterSpacing, LetterStretch } from "./textBlock";

const USUAL_SHAPE = 0.02;

/** Null for letters of their usual shape. `size` is that on the page. */
export function stretchOf({ tm, ctm, state }: PlacedText, size: number): LetterStretch | null {
  if (size <= 0) return null;
  const [a, b] = multiplyMatrices(tm, ctm);
  const across = (Math.hypot(a, b) * Math.abs(state.size)) / size;
  const [wide, tall] = [Math.abs(state.scale), 1 / across];
  if (!Number.isFinite(tall) || wide === 0) return null;
  return Math.abs(wide - 1) > USUAL_SHAPE || Math.abs(tall - 1) > USUAL_SHAPE ? { wide, tall } : null;
}

const LEAST_ROOM = 0.01;
/** How much the blanks of a text may differ: some letters stand closer to a blank than others. */
const EVEN_BLANKS = 0.08;

/** Null for letters and words that stand as their font has them. */
export function spacingOf(main: PlacedText, texts: readonly PlacedText[]): LetterSpacing | null {
  const { charSpacing, size } = main.state;
  const rooms = texts.flatMap(blankRooms);
  const isEven = rooms.length > 0 && Math.max(...rooms) - Math.min(...rooms) <= EVEN_BLANKS;
  const room = isEven ? rooms.reduce((sum, each) => sum + each, 0) / rooms.length : 0;
  const letters = size === 0 ? 0 : charSpacing / size;
  const words = Math.abs(room) < LEAST_ROOM ? 0 : room;
  return letters === 0 && words === 0 ? null : { letters, words };
}

/** What each blank has beyond its own width, by word spacing or by the places of the letters round it. */
function blankRooms({ glyphs, state, tm, ctm }: PlacedText): number[] {
  const { font, size, charSpacing, wordSpacing, scale } = state;
  const [a, b] = multiplyMatrices(tm, ctm);
  const unit = Math.hypot(a, b) * Math.abs(size * scale);
  if (font.vertical || !(unit > 0)) return [];
  const isBlank = (index: number) => glyphs[index]?.isSpace || glyphs[index]?.unicode === " ";
  return glyphs.flatMap(({ isSpace, code }, index) => {
    if (!isBlank(index) || isBlank(index - 1)) return [];
    const [before, after] = [glyphs[index - 1], glyphs[index + 1]];
    if (!before || !after) return isSpace ? [wordSpacing / size] : [];
    return [pointDistance(before.quad[1], after.quad[0]) / unit - font.width(code) - (2 * charSpacing) / size];
  });
}

/** The rendering modes that draw an outline, alone or round the filled letters. */
const OUTLINED: readonly number[] = [1, 2];

/** Null for letters without one. `size` is that on the page. */
export function letterOutlineOf(item: PlacedText, size: number, inks: InkReader): LetterOutline | null {
  const { state, lineWidth, ctm, stroke } = item;
  if (!OUTLINED.includes(state.render) || size <= 0) return null;
  return { mode: state.render, width: (lineWidth * matrixScale(ctm)) / size, ink: inks.lineInkOf(stroke) };
}

/** The colour that a text is seen in: letters that are only outlined have that of their lines. */
export function seenColour(item: PlacedText): FillColour {
  return item.state.render === 1 ? item.stroke : item;
}
