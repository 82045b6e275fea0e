/*
 * Puts new text on a page when it has right-to-left characters, with each laid-out line written as
 * a text of its own. The layout is settled before any text is written, so a refusal comes back as
 * null with nothing drawn. Afterwards the joint bounds of the lines are both the result and the
 * area of a link. A caller can ask beforehand which script's face has to be set, because the
 * layout is null when no face draws all of the text.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectUnionAll } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { hasScriptFace } from "@quorvel/editing/content/objects/text-runs/textFaces";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import { rotationOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { hasArabicLetters, hasArabicMarks, hasHebrew, onOneLine } from "../textFaces/characterSets";
import { chooseFace, standardCanShow } from "../textFaces/chooseFace";
import { laidOutBounds, type NewText, textMatrix, textSize } from "../textWriter/layoutText";
import type { WrittenText } from "../textWriter/textWriter";
import { replaceLinks } from "../textWriter/uriLinks";
import { type TextToWrite, writeTexts } from "../textWriter/writeTexts";
import { firstStrongDirection, hasRightToLeftChars } from "./editDirection";
import { shapedText } from "./logicalText";
import { layoutRightToLeft, type RtlLayout } from "./rtlLayout";

export interface NewRightToLeftText extends NewText {
  /** Whether a person picked the alignment. */
  readonly alignChosen?: boolean;
}

/** Writes new text with letters that run right to left; null for any other, and for text that can't be drawn. */
export function addRightToLeftText(
  document: PDFDocument,
  index: PageIndex,
  request: NewRightToLeftText,
): WrittenText | null {
  const { text, origin, width, alignChosen = false } = request;
  if (!hasRightToLeftChars(text) || !Number.isFinite(width)) return null;
  // The first letter decides, so "Room אבג 12" is laid out from left to right. The fallback is for
  // texts where no letter with a direction is found within the scanned length, such as Arabic
  // digits alone.
  const direction = firstStrongDirection(text) ?? "rtl";
  const page = pageByIndex(document, index);
  const style = { ...defaultTextStyle, ...request.style };
  const size = textSize(style);
  // At least one text size wide, so that zero or negative widths still give a usable column.
  const box = { text: "", width: Math.max(width, size), angle: 0 };
  const layout = layoutRightToLeft(document, box, text, style, { direction, keepAlignment: alignChosen });
  if (!layout) return null;
  const place = { origin, angle: request.angle ?? rotationOf(page) };
  // The alignment is stored only when a person picked it; otherwise the field is left out of each
  // text altogether.
  const lines = rtlTexts(layout, style, place, alignChosen ? style.align : undefined);
  writeTexts(document, page, lines);
  const bounds = rectUnionAll(lines.map((line) => line.bounds));
  if (style.link !== null) replaceLinks(document, page, bounds, style.link);
  return { bounds, substituted: false, face: null };
}

/** Where the left end of the first baseline of a layout's box lies. */
export interface BoxPlace {
  readonly origin: Point;
  /** In degrees. */
  readonly angle: number;
}

/** The lines of a layout, each as a text of its own. */
export function rtlTexts(
  { lines, use, size }: RtlLayout,
  style: TextStyle,
  { origin, angle }: BoxPlace,
  storedAlign?: TextStyle["align"],
): TextToWrite[] {
  // All lines share this matrix, so a line's place within the box comes only from its own x and
  // drop.
  const matrix = textMatrix(origin, angle);
  return lines.map(({ drawn, pieces, x, drop, width, extra }) => {
    const line = { text: drawn, width, x, drop, extra };
    const bounds = laidOutBounds([line], size, matrix);
    return {
      style,
      size,
      use,
      substituted: false,
      lines: [line],
      matrix,
      bounds,
      pieces,
      ...(storedAlign && { storedAlign }),
    };
  });
}

/** The script whose face is to be set before the text can be written. */
export function rtlFaceNeeded(
  document: PDFDocument,
  partialStyle: Partial<TextStyle>,
  text: string,
): "arabic" | "hebrew" | null {
  const style = { ...defaultTextStyle, ...partialStyle };
  const shown = onOneLine(text);
  const lacksFace = (drawn: string) => {
    const { use, substituted } = chooseFace(document, style, drawn);
    // A standard face can be chosen without being a substitute and still lack some characters,
    // hence the second check.
    return substituted || (use.kind === "standard" && !standardCanShow(use.face, drawn));
  };
  if (hasArabicLetters(shown) && !hasScriptFace(document, "arabic")) {
    // Marks need the Arabic face in any case, since the layout refuses them without one. Letters
    // are tested in their joined shapes, which are what gets drawn.
    if (hasArabicMarks(shown) || lacksFace(shapedText(shown))) return "arabic";
  }
  // Reached for mixed texts once Arabic needs nothing more, so such a text may need two calls, one
  // for each script.
  return hasHebrew(shown) && !hasScriptFace(document, "hebrew") && lacksFace(shown) ? "hebrew" : null;
}
