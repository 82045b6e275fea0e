import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import { baseDirectionOf } from "@quorvel/core/bidi/text-order/textDirection";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectWidth } from "@quorvel/core/geometry/rect";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { MarkupFont } from "../../model/markupRecord";
import { mergeFontStyle } from "../../rich-text/styled/runStyle";
import type { TextItem, TextSpan } from "../drawing-lists/drawingList";
import { justifySpacing, lineAlign } from "../free-text-layout/justify";
import { FREE_TEXT_LINE_HEIGHT } from "../free-text-layout/size";
import type { AppearanceFaces } from "./appearance";
import { type BidiPiece, bidiPieces } from "./bidiPieces";
import { typedLettersOf } from "./drawnLetters";
import { type MarkupFaceRun, runWidth, splitByFace } from "./faceRuns";
import { drawnStandardFont } from "./standardFonts";

/** Text that is placed by itself: one font, one direction. Sizes and places are in page units, before the box is turned. */
interface MarkupTextPiece extends Pick<BidiPiece, "text" | "level" | "copied"> {
  readonly font: MarkupFont;
  /** Draws what has no face. */
  readonly standardFont: FontSpec;
  readonly runs: readonly MarkupFaceRun[];
  /** Whether it leans only by being drawn so. */
  readonly isSlanted: boolean;
  /** Whether lines run under or through it: not where its run is blank. */
  readonly isDecorated: boolean;
  readonly width: number;
}

export interface PlacedPiece extends MarkupTextPiece {
  /** Where its baseline begins. */
  readonly at: Point;
  /** What each of its blanks is widened by. */
  readonly wordSpacing: number;
}

export interface PlacedLine {
  readonly at: Point;
  readonly width: number;
  readonly size: number;
  /** In the order of the text. */
  readonly pieces: readonly PlacedPiece[];
}

/** From the bottom of a line's slot up to its baseline, in line sizes. */
const BASELINE = 0.3;

export function layOutText(item: TextItem, fonts: AppearanceFaces | undefined): PlacedLine[] {
  const lines = lineSpansOf(item);
  const sizes = item.lineSizes?.length === lines.length ? item.lineSizes : lines.map(() => item.font.size);
  let bottom = blockTop(
    item,
    sizes.reduce((sum, size) => sum + size * FREE_TEXT_LINE_HEIGHT, 0),
  );
  return lines.map((spans, index) => {
    const size = sizes[index];
    bottom -= size * FREE_TEXT_LINE_HEIGHT;
    const endsParagraph = item.align !== "justify" || (item.paragraphEnds?.[index] ?? true);
    return placeLine(item, spans, fonts, { baseline: bottom + BASELINE * size, size, endsParagraph });
  });
}

function blockTop({ box, verticalAlign }: TextItem, height: number): number {
  if (verticalAlign === "top") return box.y2;
  return verticalAlign === "bottom" ? box.y1 + height : rectCentre(box).y + height / 2;
}

/** The runs of each line; a line without any is one run in the item's font. */
export function lineSpansOf({ text, lineSpans }: TextItem): (readonly TextSpan[])[] {
  return text.split(/\r\n|\r|\n/).map((line, index) => {
    const spans = lineSpans?.[index];
    return spans?.length ? spans : [{ text: line, style: {} }];
  });
}

interface LinePlace {
  readonly baseline: number;
  readonly size: number;
  readonly endsParagraph: boolean;
}

function placeLine(
  { box, align, font }: TextItem,
  wholeSpans: readonly TextSpan[],
  fonts: AppearanceFaces | undefined,
  { baseline, size, endsParagraph }: LinePlace,
): PlacedLine {
  const spans = endsParagraph ? wholeSpans : withIndentApart(wholeSpans);
  const pieces = piecesOf(spans, font, fonts);
  const text = spans.map((span) => span.text).join("");
  const ownWidth = pieces.reduce((sum, piece) => sum + piece.width, 0);
  const wordSpacing = justifySpacing(text, rectWidth(box), ownWidth, endsParagraph);
  const width = wordSpacing > 0 ? rectWidth(box) : ownWidth;

  const side = lineAlign(align, text);
  let x = box.x1;
  if (side === "right") x = box.x2 - width;
  if (side === "centre") x = rectCentre(box).x - width / 2;
  const at = { x, y: baseline };
  const firstWord = pieces.findIndex((piece) => piece.text.trim() !== "");
  const placed: PlacedPiece[] = [];
  for (const index of visualOrder(pieces.map(({ level }) => level))) {
    const piece = pieces[index];
    const blanks = index < firstWord ? 0 : piece.text.split(" ").length - 1;
    const full = piece.width + blanks * wordSpacing;
    placed[index] = { ...piece, at: { x, y: baseline }, width: full, wordSpacing: blanks > 0 ? wordSpacing : 0 };
    x += full;
  }
  return { at, width, size, pieces: placed };
}

/** The blanks in front of a justified line's first word keep their width, so they make a piece of their own. */
function withIndentApart([first, ...others]: readonly TextSpan[]): readonly TextSpan[] {
  const indent = first.text.length - first.text.trimStart().length;
  if (indent === 0 || indent === first.text.length) return [first, ...others];
  const part = (text: string) => ({ text, style: first.style });
  return [part(first.text.slice(0, indent)), part(first.text.slice(indent)), ...others];
}

/** In the order of the text. */
function piecesOf(
  spans: readonly TextSpan[],
  itemFont: MarkupFont,
  fonts: AppearanceFaces | undefined,
): MarkupTextPiece[] {
  const texts = spans.map(({ text }) => text.replace(/\p{Cc}/gu, " "));
  return bidiPieces(texts, baseDirectionOf(texts.join("")) === "rtl").map(({ run, text, level, marked, copied }) => {
    const font = mergeFontStyle(itemFont, spans[run].style);
    const standardFont = drawnStandardFont(font);
    const face = fonts?.face(font) ?? null;
    const typed = fonts?.drawnLine && level % 2 === 1 ? typedLettersOf(text).reverse() : undefined;
    const drawn = fonts?.drawnLine ? fonts.drawnLine(marked) : text;
    const runs = splitByFace(drawn, face, fonts?.fallbacksFor?.(font) ?? fonts?.fallbacks, typed);
    return {
      ...{ text, level, copied, font, standardFont, runs },
      isSlanted: font.italic === true && face?.program.italicAngle === 0,
      isDecorated: texts[run].trim() !== "",
      width: (runs.reduce((sum, part) => sum + runWidth(part, standardFont), 0) * font.size) / 1000,
    };
  });
}
