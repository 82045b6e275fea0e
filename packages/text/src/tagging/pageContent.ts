import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  ContentInterpreter,
  type ContentItem,
  type PlacedGlyph,
  type PlacedText,
} from "@quorvel/editing/content/stream/interpreter";
import {
  begunLayer,
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { ContentOpReader } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { pageByIndex, pageResources, readPageBytes } from "@quorvel/editing/content/stream/pageContents";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { MAX_CONTENT_OPS } from "@quorvel/editing/pages/content/streams/contentOps";
import { literalStringEnd } from "@quorvel/editing/pages/content/streams/streamTokens";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { resourceKey } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";

/**
 * How content is marked between one boundary of a marked-content sequence and the next. The first stretch begins with the
 * page, every other one with the operation that opens or closes a sequence.
 */
export interface MarkedStretch {
  /** Where that operation stands in the content. */
  readonly start: number;
  readonly end: number;
  /** How many sequences are open. */
  readonly depth: number;
  readonly isArtifact: boolean;
  /** Of the innermost sequence that has one. */
  readonly id: number | null;
  /** Of the sequence that the stretch opens. */
  readonly ownId: number | null;
  /** The name of the layer that shows it, among the properties of the page. */
  readonly layer: string | null;
}

/** Something that a page draws. Its first, own and last operation each lie in a stretch, told by its place in the list. */
interface Placed {
  readonly start: number;
  readonly end: number;
  readonly from: number;
  readonly at: number;
  readonly to: number;
  /** In page space; null for what has no bounds of its own. */
  readonly box: Rect | null;
}

export interface TaggableText extends Placed {
  readonly kind: "text";
  readonly text: string;
  readonly characters: number;
  /** Some of the characters stand for no text. */
  readonly hasUnknown: boolean;
  /** As it is shown. */
  readonly size: number;
}

export interface TaggablePath extends Placed {
  readonly kind: "path";
  /** Paths that only clip are drawn, too, but can't be seen. */
  readonly isSeen: boolean;
}

export interface TaggablePicture extends Placed {
  readonly kind: "picture";
}

export type PageItem = TaggableText | TaggablePath | TaggablePicture;

export interface PageContent {
  readonly page: PageIndex;
  readonly items: readonly PageItem[];
  readonly stretches: readonly MarkedStretch[];
  /** Some of it could not be read, or was left out for its size. */
  readonly isPartial: boolean;
}

export interface ReadingLimits {
  readonly maxBytes: number;
  readonly maxOps: number;
  /** In milliseconds. */
  readonly maxTime: number;
}

const WHOLE_PAGE: ReadingLimits = {
  maxBytes: 64 * 1024 * 1024,
  maxOps: MAX_CONTENT_OPS,
  maxTime: Number.POSITIVE_INFINITY,
};
const OPS_PER_CLOCK = 4096;

/** Takes each thing that a page draws, in its order, with the stretches so far. */
type ItemVisitor = (item: PageItem, stretches: readonly MarkedStretch[]) => void;

/**
 * Reads what a page draws, and how it is marked. Places in the content are those in its streams joined by line feeds, as
 * `rewritePage` hands them out.
 */
export function readPageContent(document: PDFDocument, page: PageIndex): PageContent {
  const items: PageItem[] = [];
  return { page, items, ...followContent(document, page, items) };
}

/** As `readPageContent`, for readers who need each item only once, within limits: a drawing may have millions of them. */
export function visitPageContent(
  document: PDFDocument,
  page: PageIndex,
  visit: ItemVisitor,
  limits = WHOLE_PAGE,
): Pick<PageContent, "stretches" | "isPartial"> {
  const items: PageItem[] = [];
  return followContent(document, page, items, limits, (stretches) => {
    for (const item of items) visit(item, stretches);
    items.length = 0;
  });
}

function followContent(
  document: PDFDocument,
  index: PageIndex,
  items: PageItem[],
  { maxBytes, maxOps, maxTime } = WHOLE_PAGE,
  afterEach?: (stretches: readonly MarkedStretch[]) => void,
): Pick<PageContent, "stretches" | "isPartial"> {
  const deadline = performance.now() + maxTime;
  const page = pageByIndex(document, index);
  const { bytes, isWhole } = readPageBytes(page, maxBytes);
  const operations = new ContentOpReader(bytes);
  const reader = new ContentReader(new ResourceScope(document, pageResources(page)), items);
  let count = 0;
  let isLate = false;
  for (let operation = operations.next(); operation && count < maxOps; operation = operations.next()) {
    isLate = ++count % OPS_PER_CLOCK === 0 && performance.now() > deadline;
    if (isLate) break;
    reader.take({ operation, start: operations.start, end: operations.end });
    afterEach?.(reader.stretches);
  }
  return { stretches: reader.stretches, isPartial: !isWhole || isLate || count >= maxOps };
}

const PATH_OPERATORS = new Set(["m", "l", "c", "v", "y", "re"]);
/** A gap in thousandths of the size that people read as a blank. */
const BLANK_GAP = 180;

/** Where the first operation of an item stands. */
interface Begun {
  readonly start: number;
  readonly from: number;
}

/** An operation with its place in the content. */
interface PlacedOp {
  readonly operation: ContentOp;
  readonly start: number;
  readonly end: number;
}

class ContentReader {
  readonly stretches: MarkedStretch[] = [
    { start: 0, end: 0, depth: 0, isArtifact: false, id: null, ownId: null, layer: null },
  ];
  /** The stretches round the open sequences. */
  readonly #enclosing: MarkedStretch[] = [];
  readonly #interpreter: ContentInterpreter;
  /** The text object that is open, and its items, which end where it does. */
  #textObject: { readonly begun: Begun; readonly first: number } | null = null;
  #path: Begun | null = null;

  constructor(
    scope: ResourceScope,
    private readonly items: PageItem[],
  ) {
    this.#interpreter = new ContentInterpreter(scope);
  }

  take(placed: PlacedOp): void {
    const { op } = placed.operation;
    if (op === "BDC" || op === "BMC") this.#open(placed);
    else if (op === "EMC") this.#close(placed);
    else if (op === "BT") {
      this.#endText(placed.start);
      this.#textObject = { begun: this.#begin(placed), first: this.items.length };
    } else if (op === "ET") this.#endText(placed.end);
    else if (PATH_OPERATORS.has(op)) this.#path ??= this.#begin(placed);
    this.#interpreter.run(placed.operation, 0);
    for (const item of this.#interpreter.items.splice(0)) this.items.push(this.#pageItem(item, placed));
  }

  #pageItem(item: ContentItem, placed: PlacedOp): PageItem {
    if (item.kind === "text") return this.#textItem(item, placed);
    if (item.kind === "path") {
      const begun = this.#path ?? this.#begin(placed);
      this.#path = null;
      return { kind: "path", isSeen: item.paint !== "n", ...this.#placed(begun, placed.end, item.bounds) };
    }
    const box = item.kind === "shading" ? null : item.bounds;
    return { kind: "picture", ...this.#placed(this.#begin(placed), placed.end, box) };
  }

  #textItem({ glyphs, state, tm, ctm }: PlacedText, placed: PlacedOp): TaggableText {
    const begun = this.#textObject?.begun ?? this.#begin(placed);
    const box = glyphs.length > 0 ? rectFromPoints(glyphs.flatMap(({ quad }) => quad)) : null;
    return {
      kind: "text",
      text: textWithBlanks(glyphs, placed.operation.args[0]),
      characters: glyphs.length,
      hasUnknown: glyphs.some(({ unicode }) => unicode === null),
      size: Math.abs(state.size) * scaleOf(tm) * scaleOf(ctm),
      ...this.#placed(begun, placed.end, box),
    };
  }

  #begin({ start }: PlacedOp): Begun {
    return { start, from: this.stretches.length - 1 };
  }

  #placed({ start, from }: Begun, end: number, box: Rect | null): Placed {
    const at = this.stretches.length - 1;
    return { start, end, from, at, to: at, box: box && Object.values(box).every(Number.isFinite) ? box : null };
  }

  #open({ operation, start, end }: PlacedOp): void {
    const outer = this.stretches.at(-1)!;
    const { op, args } = operation;
    const [tag, properties] = args;
    const name = isNameOperand(tag) ? tag.name : null;
    const ownId = op === "BDC" ? contentId(properties) : null;
    this.#enclosing.push(outer);
    this.stretches.push({
      start,
      end,
      depth: this.#enclosing.length,
      isArtifact: outer.isArtifact || name === "Artifact",
      id: ownId ?? outer.id,
      ownId,
      layer: begunLayer(operation) ?? outer.layer,
    });
  }

  #close({ start, end }: PlacedOp): void {
    const outer = this.#enclosing.pop();
    if (outer) this.stretches.push({ ...outer, ownId: null, start, end });
  }

  /** All text of a text object ends with it: nothing can be marked across its border. */
  #endText(end: number): void {
    const open = this.#textObject;
    this.#textObject = null;
    if (!open) return;
    const to = this.stretches.length - 1;
    for (let index = open.first; index < this.items.length; index++) {
      const item = this.items[index];
      if (item.kind === "text") this.items[index] = { ...item, end, to };
    }
  }
}

/** The text of glyphs. Some programs write no blanks but leave room for them, in the numbers between their strings. */
function textWithBlanks(glyphs: readonly PlacedGlyph[], shown: Operand | undefined): string {
  const parts = isArrayOperand(shown) ? shown : [];
  let text = "";
  let next = 0;
  for (const { part, unicode } of glyphs) {
    for (; next < part; next++) {
      const gap = parts[next];
      if (typeof gap === "number" && gap < -BLANK_GAP && text && !text.endsWith(" ")) text += " ";
    }
    text += unicode ?? "";
  }
  return text;
}

/** In thousandths of the size: less room than this is none. */
const TOUCHING_GAP = 150;

/** A text with the next one behind it. `last` is the end of that text: many programs show a word in pieces. */
export function joinedTexts(text: string, last: TaggableText | null, next: TaggableText): string {
  const isParted = text === "" || /\s$/.test(text) || /^\s/.test(next.text);
  return text + (isParted || touches(last?.box ?? null, next) ? "" : " ") + next.text;
}

function touches(last: Rect | null, { box, size }: TaggableText): boolean {
  if (!last || !box || Math.min(last.y2, box.y2) <= Math.max(last.y1, box.y1)) return false;
  return Math.abs(box.x1 - last.x2) * 1000 < TOUCHING_GAP * size;
}

function scaleOf([a, b, c, d]: Matrix): number {
  return Math.sqrt(Math.abs(a * d - b * c));
}

const CONTENT_ID = /\/MCID\s+\+?(\d+)(?![\d.])/;

/** The id that a property list written in the content gives; one that is only named gives none. */
function contentId(properties: Operand | undefined): number | null {
  const id = isDictOperand(properties) ? properties.entries.get("MCID") : null;
  return typeof id === "number" && Number.isInteger(id) && id >= 0 ? id : null;
}

/** An operation that opens a sequence, without the sequence's id. */
export function withoutContentId(operation: string): string {
  return changeOutsideStrings(operation, (part) => part.replace(CONTENT_ID, ""));
}

function changeOutsideStrings(text: string, change: (part: string) => string): string {
  const parts: string[] = [];
  let at = 0;
  for (let open = text.indexOf("("); open >= 0; open = text.indexOf("(", at)) {
    const end = literalStringEnd(text, open);
    parts.push(change(text.slice(at, open)), text.slice(open, end));
    at = end;
  }
  parts.push(change(text.slice(at)));
  return parts.join("");
}

/** The properties of a layer that content names. */
export function layerOf(document: PDFDocument, page: PageIndex, name: string): PDFDict | null {
  const resources = pageResources(pageByIndex(document, page));
  const layer = resources && dictEntry(resources, "Properties")?.lookup(resourceKey(name));
  if (!(layer instanceof PDFDict) || nameEntry(layer, "Type") !== "OCMD")
    return layer instanceof PDFDict ? layer : null;
  const groups = layer.lookup(PDFName.of("OCGs"));
  const first = groups instanceof PDFDict ? groups : arrayEntry(layer, "OCGs")?.lookup(0);
  return first instanceof PDFDict ? first : null;
}
