/*
 * Turns laid-out text into PDF content operators and draws it over a page. Content goes through
 * drawWithFonts, which first closes what the page left open, then lets a callback build a string
 * with the page's fonts, draws that string and writes the faces last. For a plain text the string
 * grows from the inside out: placed lines, then rules, colour and spacing, then a stored
 * alignment, then the wrappers of inLayers. Blocks are joined without separators, so whatever goes
 * into a wrapper has to end with a line break.
 */
import { mirrorText } from "@quorvel/core/bidi/text-order/mirror";
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { colourOperator } from "@quorvel/editing/content/fonts/standardFaces";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import {
  formatPdfName,
  formatPdfNumber,
  serializeContent,
} from "@quorvel/editing/content/stream/operations/serializeContent";
import { editablePageResources, readPageBytes, setPageContents } from "@quorvel/editing/content/stream/pageContents";
import { withBalancedStates } from "@quorvel/editing/content/stream/savedStates";
import { drawOver } from "@quorvel/editing/pages/output/pageDrawing";
import type { PDFDocument, PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import { PageFonts } from "../paragraphs/pageFonts";
import type { WrappedLine } from "../paragraphs/wrapParagraphs";
import type { VisualPiece } from "../right-to-left/visualLine";
import type { KeptLook } from "../text-blocks/textBlock";
import { measureText } from "../textFaces/faceUse";
import type { LaidOutText } from "./layoutText";

export interface TextToWrite extends LaidOutText {
  /**
   * Without it the text is filled with the colour of its style, isn't stretched and belongs to no
   * layer.
   */
  readonly look?: KeptLook;
  /** Of a single line that runs right to left. */
  readonly pieces?: readonly VisualPiece[];
  /** Is stored with the text. */
  readonly storedAlign?: TextStyle["align"];
}

/**
 * The index in this list is what gets stored as /Q (left 0, centre 1, right 2), so another order
 * would change what stored texts mean.
 */
export const ALIGNMENTS: readonly TextStyle["align"][] = ["left", "centre", "right"];

/** Lines under and through the text, as shares of the size. */
const RULE_THICKNESS = 0.06;
/**
 * Holds for sizes below about 6.7, where the share would give less: size 5 gives 0.3, so 0.4 is
 * used.
 */
const LEAST_THICKNESS = 0.4;
const UNDERLINE_PLACE = -0.14;
const STRIKE_PLACE = 0.26;

/** Draws texts over a page. */
export function writeTexts(document: PDFDocument, page: PDFPageLeaf, texts: readonly TextToWrite[]): void {
  drawWithFonts(document, page, (fonts) => texts.map((text) => textContent(text, fonts)).join(""));
}

/** Draws over a page what was made with fonts of its own. */
export function drawWithFonts(document: PDFDocument, page: PDFPageLeaf, draw: (fonts: PageFonts) => string): void {
  // Has to come before the drawing, as it may replace the whole content of the page.
  closeOpenStates(page);
  const fonts = new PageFonts(document, editablePageResources(page));
  drawOver(document, page, draw(fonts));
  // Comes after draw has run, because only there do the fonts learn which faces and texts are
  // used.
  fonts.writeFaces();
}

/** What a page leaves open would move and scale the text that follows. */
function closeOpenStates(page: PDFPageLeaf): void {
  const { bytes, isWhole } = readPageBytes(page);
  // Content that couldn't be read whole is left alone, since writing it back would lose the rest.
  if (!isWhole) return;
  const ops = parseContentStream(bytes);
  const balanced = withBalancedStates(ops);
  // Compares the operations by identity, so a page that is balanced already isn't serialised
  // again.
  const isBalanced = balanced.length === ops.length && balanced.every((op, index) => op === ops[index]);
  if (!isBalanced) setPageContents(page, serializeContent(balanced));
}

function numbers(...values: readonly number[]): string {
  return values.map(formatPdfNumber).join(" ");
}

function textContent(text: TextToWrite, fonts: PageFonts): string {
  const { style, size, use, spacing, storedAlign, look } = text;
  const { wide } = stretchOf(text);
  const lines = text.lines.map((line) => lineContent(text, line, fonts)).join("\n");
  // Rules are paths, which may not stand between BT and ET. They follow ET but come before Q, so
  // that they are filled with the colour of the text.
  const rules = text.lines.flatMap((line) => [
    ...(style.underline ? [ruleContent(text, line, UNDERLINE_PLACE)] : []),
    ...(style.strike ? [ruleContent(text, line, STRIKE_PLACE)] : []),
  ]);
  // Tz takes percent: a stretch of 1.2 becomes 120 Tz. Letter spacing is a share of the size, so
  // 0.05 at size 12 becomes 0.6 Tc. The q and Q around it all keep both from reaching later
  // content.
  const scaling = wide === 1 ? "" : ` ${formatPdfNumber(100 * wide)} Tz`;
  const apart = spacing?.letters ? ` ${formatPdfNumber(spacing.letters * size)} Tc` : "";
  const drawn = `q BT ${fonts.select(use, size)}${scaling}${apart}${outlineContent(text)} ${look?.ink ?? colourOperator(style.colour)}\n${lines}\nET\n${rules.join("")}Q\n`;
  const stored = storedAlign ? `/Quorvel <</Q ${ALIGNMENTS.indexOf(storedAlign)}>> BDC\n${drawn}EMC\n` : drawn;
  return inLayers(stored, look);
}

function outlineContent({ look, size }: TextToWrite): string {
  // The result begins with a blank because it is appended straight to the operators before it. The
  // width is a share of the size, too: 0.02 at size 20 gives 0.4 w.
  if (!look?.outline) return "";
  const { mode, width, ink } = look.outline;
  return ` ${mode} Tr ${formatPdfNumber(width * size)} w ${ink.operators}`;
}

/** Content that is shown and hidden with the layers that it belongs to, and as transparent as it was. */
export function inLayers(content: string, { layers = [], states = [], tag }: Partial<KeptLook> = {}): string {
  // Graphics states last until the next Q, hence the q and Q of their own, which are left out when
  // there are no states.
  const chosen = states.map((state) => `${formatPdfName(state)} gs\n`).join("");
  const drawn = chosen === "" ? content : `q ${chosen}${content}Q\n`;
  const shown = tag === undefined ? drawn : `${tag}\n${drawn}EMC\n`;
  // Wraps from the last layer to the first, so the first one ends up outermost: layers A and B
  // give A around B around the content. The tag has to open marked content, as an EMC is written
  // for it.
  return layers.reduceRight((inner, layer) => `/OC ${formatPdfName(layer)} BDC\n${inner}EMC\n`, shown);
}

function lineContent(text: TextToWrite, line: WrappedLine, fonts: PageFonts): string {
  const { use, size, pieces } = text;
  if (pieces) {
    const shown = pieces.map((piece) => {
      // A piece has its own Tm, so its place is worked out from the start of the line: the width
      // of the text before it plus the extra of the blanks in there. With "ab cd" and a start of
      // 3, that is the width of "ab " and one extra. The drop counts downwards and is therefore
      // negated.
      const before = line.text.slice(0, piece.start);
      const width = measureText(use, before, size) + (line.extra ?? 0) * blanksIn(before);
      return `${placeContent(text, { x: line.x + width, y: -line.drop })} ${pieceContent(text, piece, fonts)}`;
    });
    return shown.join("\n");
  }
  const place = placeContent(text, { x: line.x, y: -line.drop });
  if (line.extra === undefined) return `${place} ${fonts.show(use, line.text, size)}`;
  // The blank stays at the end of its word, so "a b c" gives "a ", "b " and "c", and the parts
  // together are still the whole line.
  const words = line.text.split(" ").map((word, index, { length }) => (index < length - 1 ? `${word} ` : word));
  return `${place} ${fonts.showSpread(use, words, size, line.extra)}`;
}

const blanksIn = (text: string) => text.split(" ").length - 1;

const stretchOf = ({ look }: TextToWrite) => look?.stretch ?? { wide: 1, tall: 1 };

function placeContent(text: TextToWrite, place: Point): string {
  const { matrix } = text;
  const { x, y } = transformPoint(matrix, place);
  const { wide } = stretchOf(text);
  // Tz widens the glyphs once more, so the horizontal part of the matrix is divided by the same
  // factor: 1.5 with a stretch of 1.5 is written as 1, and 150 Tz brings it back to 1.5. The point
  // itself goes through the undivided matrix.
  return `${numbers(matrix[0] / wide, matrix[1] / wide, matrix[2], matrix[3], x, y)} Tm`;
}

/** Readers copy mirrored signs as they are drawn, so each has the one beside it that was typed. */
function pieceContent({ use, size }: TextToWrite, { text, mirrors }: VisualPiece, fonts: PageFonts): string {
  const shows: string[] = [];
  let at = 0;
  // Shows what lies between the cursor and the end, and moves the cursor there. It writes nothing
  // for an empty stretch and doesn't go back.
  const showTo = (end: number) => {
    if (end > at) shows.push(fonts.show(use, text.slice(at, end), size));
    at = Math.max(at, end);
  };
  for (const mirror of mirrors) {
    // Skips signs that an earlier span has covered, and places beyond the piece.
    if (mirror < at || mirror >= text.length) continue;
    showTo(mirror);
    const rest = text.slice(mirror + 1);
    // When only blanks follow the sign, they go into its span: for "a( " with a mirror at 1, "a"
    // is shown plainly and "( " inside the span. The final showTo then has nothing left to do.
    const end = rest.trim() === "" ? text.length : mirror + 1;
    shows.push(`/Span <</ActualText <FEFF${utf16Hex(mirrorText(text.slice(mirror, end)))}>>> BDC`);
    showTo(end);
    shows.push("EMC");
  }
  showTo(text.length);
  return shows.join(" ");
}

export function utf16Hex(text: string): string {
  // Goes by UTF-16 units, not characters, so a character beyond U+FFFF gives its two surrogates,
  // as UTF-16 needs. "A" becomes 0041. The byte order mark FEFF is left to the callers that need
  // it.
  const units = Array.from({ length: text.length }, (_, index) => text.charCodeAt(index));
  return units.map((unit) => unit.toString(16).toUpperCase().padStart(4, "0")).join("");
}

function ruleContent({ size, matrix }: TextToWrite, { x, width, drop }: WrappedLine, place: number): string {
  if (width === 0) return "";
  // At size 10 with no drop, an underline reaches from -1.4 to -0.8. The corners are transformed
  // one by one, because a matrix that turns or slants the text makes more of this than an upright
  // rectangle.
  const low = place * size - drop;
  const high = low + Math.max(LEAST_THICKNESS, RULE_THICKNESS * size);
  const corners = [
    { x, y: low },
    { x: x + width, y: low },
    { x: x + width, y: high },
    { x, y: high },
  ];
  const steps = corners.map((corner, index) => {
    const point = transformPoint(matrix, corner);
    return `${numbers(point.x, point.y)} ${index === 0 ? "m" : "l"}`;
  });
  return `${steps.join(" ")} h f\n`;
}
