import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectHeight } from "@quorvel/core/geometry/rect";
import {
  encodeForStandardFace,
  standardFaceResource,
  standardFaceTextWidth,
} from "@quorvel/editing/content/fonts/standardFaces";
import { withReplacements } from "@quorvel/editing/content/objects/object-edits/objectEdit";
import { isolateTextShow, keepTextAdvance } from "@quorvel/editing/content/objects/object-edits/textShows";
import {
  findObject,
  type PageState,
  takePageState,
  writePageState,
} from "@quorvel/editing/content/objects/page-objects/pageState";
import { appendPageDrawing } from "@quorvel/editing/content/pictures/pagePictures";
import { type ContentOp, stringOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { checkContentIsWhole, editablePageResources } from "@quorvel/editing/content/stream/pageContents";
import { contentBytes } from "@quorvel/editing/pages/content/streams/streamTokens";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "../../editing/text-blocks/textBlock";
import { isEmptyBox, isFiniteBox } from "../scanPixels";
import { levelText, turnedContent } from "./levelText";
import { addPagePicture, type PlacedPicture, WORD_PICTURE } from "./scanPictures";
import { requireScanText } from "./scanWords";

/** A changed word as it is to look, drawn on the scan's own paper. Its place is that in the level text. */
export interface WordPicture extends PlacedPicture {
  /** Of the text that it replaces. */
  readonly id: string;
  /** Empty where the word only goes. */
  readonly text: string;
  /** By how much it may go on right of the old word, in page units. */
  readonly reach?: number;
  /** How long the new word is on the page. Its text keeps at least the old one's room, or the line would fall apart. */
  readonly length?: number;
}

const MOST_PICTURES = 200;
const MOST_PIXELS = 1_000_000;
const LONGEST_WORD = 200;
/** How far a picture may go beyond its word, in heights of it: tall letters may come in the place of small ones. */
const SLACK = { across: 0.25, down: 0.8 };
const MOST_REACH = 8;

/** Puts pictures over words of a scanned text, and gives how many. What is searched and copied changes with them. */
export function placeWordPictures(document: PDFDocument, block: TextBlock, pictures: readonly WordPicture[]): number {
  requireScanText(block);
  if (pictures.length === 0 || pictures.length > MOST_PICTURES) throw new Error("No words to replace.");
  const level = levelText(block);
  const replaced = new Set<string>();
  for (const picture of pictures) {
    const fault = replaced.has(picture.id) ? NOT_THERE : pictureFault(picture, level);
    if (fault !== null) throw new Error(fault);
    replaced.add(picture.id);
  }
  const state = takePageState(document, block.page);
  checkContentIsWhole(state.page);
  const items = pictures.map(({ id }) => findObject(state, id, "text"));
  const resources = editablePageResources(state.page);
  const replacements = pictures.map((picture, at) => {
    const run = block.runs.find(({ id }) => id === picture.id)!;
    const length = Math.max(picture.length ?? 0, pointDistance(run.quad[0], run.quad[1]));
    return [
      items[at]!.index,
      newWord(document, resources, state, items[at]!, picture.text.trim(), run.text, length),
    ] as const;
  });
  writePageState(state, withReplacements(state.ops, new Map(replacements)));
  const content = pictures.map((picture) => addPagePicture(document, resources, WORD_PICTURE, picture)).join("");
  appendPageDrawing(document, state.page, parseContentStream(contentBytes(turnedContent(content, block.angle))));
  return pictures.length;
}

const NOT_THERE = "A replaced word is not in the block.";

/** Null for a picture that can be placed. */
function pictureFault(picture: WordPicture, { runs }: TextBlock): string | null {
  const { id, rect, reach = 0, width, height, rgb, alpha, text } = picture;
  const run = runs.find((candidate) => candidate.id === id);
  if (!run) return NOT_THERE;
  if (!isFiniteBox(rect) || isEmptyBox(rect)) return "A word picture has no box.";
  const word = rectFromQuad(run.quad);
  const wordHeight = Math.max(1, rectHeight(word));
  const room = inflateRect(word, SLACK.across * wordHeight, SLACK.down * wordHeight);
  const isNear = rect.x1 >= room.x1 && rect.y1 >= room.y1 && rect.x2 <= room.x2 + reach && rect.y2 <= room.y2;
  if (!(reach >= 0 && reach <= MOST_REACH * wordHeight) || !isNear) return "A word picture reaches past its word.";
  if (![width, height].every((side) => Number.isInteger(side) && side >= 1) || width * height > MOST_PIXELS) {
    return "A word picture is too large.";
  }
  if (rgb.length !== 3 * width * height) return "A word picture has the wrong size.";
  if (alpha && alpha.length !== width * height) return "A word picture's mask has the wrong size.";
  return text.length > LONGEST_WORD ? "A word is too long." : null;
}

type TextItem = ReturnType<typeof findObject<"text">>;

const FACE = "Helvetica";

/** The invisible text of a word, in the old one's place, so that the words around it are read in the same order. */
function newWord(
  document: PDFDocument,
  resources: PDFDict,
  { ops }: PageState,
  item: TextItem,
  word: string,
  before: string,
  length: number,
): readonly ContentOp[] {
  const operation = ops[item.index]!;
  if (word === "") return keepTextAdvance(operation, item);
  const { size } = item.state;
  const [a, b] = multiplyMatrices(item.tm, item.ctm);
  const text = word + before.slice(before.trimEnd().length); // a blank tells that another word follows
  const natural = standardFaceTextWidth(FACE, text, size) * Math.hypot(a, b);
  const own = item.state.font.baseFont === FACE ? item.state.font.encode(text) : null;
  const show: ContentOp = { op: "Tj", args: [stringOperand(own ?? encodeForStandardFace(FACE, text).bytes, true)] };
  const font = own ? undefined : { name: standardFaceResource(document, resources, FACE), size };
  const isolated = isolateTextShow(operation, item, { show, font });
  const scaling = { op: "Tz", args: [natural > 0 ? Math.min(1000, Math.max(1, (100 * length) / natural)) : 100] };
  return isolated.flatMap((op) => (op === show ? [scaling, op] : [op]));
}
