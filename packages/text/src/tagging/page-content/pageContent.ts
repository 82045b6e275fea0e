import {
  IDENTITY_MATRIX,
  type Matrix,
  multiplyMatrices,
  type Rect,
  rectFromPoints,
  rectUnion,
  transformPoint,
  transformRect,
} from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { boxEntry, matrixEntry } from "@quorvel/editing/pages/content/pictures";
import { resourceOf } from "@quorvel/editing/pages/content/rewriting";
import {
  contentOps,
  contentText,
  decodedStreamBytes,
  MAX_CONTENT_OPS,
  pageContentStreams,
  type RawContentOp,
  stringTokens,
  tokenBytes,
} from "@quorvel/editing/pages/content/streams";
import { literalStringEnd } from "@quorvel/editing/pages/content/streams/tokens";
import { arrayEntry, inheritedEntry, nameEntry } from "@quorvel/editing/pages/frame";
import { PDFDict, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { type FontReading, fontReading } from "./fontTexts";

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

export interface TextItem extends Placed {
  readonly kind: "text";
  readonly text: string;
  readonly characters: number;
  /** Some of the characters stand for no text. */
  readonly hasUnknown: boolean;
  /** As it is shown. */
  readonly size: number;
}

export interface PathItem extends Placed {
  readonly kind: "path";
  /** Paths that only clip are drawn, too, but can't be seen. */
  readonly isSeen: boolean;
}

export interface PictureItem extends Placed {
  readonly kind: "picture";
}

export type PageItem = TextItem | PathItem | PictureItem;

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
  return { page, items, ...followContent(document, page, new ContentReader(pageResources(document, page), items)) };
}

/** The same for readers who need each item only once, within limits: a drawing may have millions of them. */
export function visitPageContent(
  document: PDFDocument,
  page: PageIndex,
  visit: ItemVisitor,
  limits = WHOLE_PAGE,
): Pick<PageContent, "stretches" | "isPartial"> {
  const items: PageItem[] = [];
  const reader = new ContentReader(pageResources(document, page), items);
  return followContent(document, page, reader, limits, () => {
    for (const item of items) visit(item, reader.stretches);
    items.length = 0;
  });
}

function pageResources(document: PDFDocument, page: PageIndex): PDFDict | null {
  const resources = inheritedEntry(document.getPage(page).node, "Resources");
  return resources instanceof PDFDict ? resources : null;
}

function followContent(
  document: PDFDocument,
  page: PageIndex,
  reader: ContentReader,
  { maxBytes, maxOps, maxTime } = WHOLE_PAGE,
  afterEach?: () => void,
): Pick<PageContent, "stretches" | "isPartial"> {
  const deadline = performance.now() + maxTime;
  const { text, isWhole } = joinedContent(document, document.getPage(page).node, maxBytes);
  let count = 0;
  let isLate = false;
  for (const operation of contentOps(text, maxOps)) {
    isLate = ++count % OPS_PER_CLOCK === 0 && performance.now() > deadline;
    if (isLate) break;
    reader.take(operation);
    afterEach?.();
  }
  return { stretches: reader.stretches, isPartial: !isWhole || isLate || count >= maxOps };
}

function joinedContent(document: PDFDocument, page: PDFDict, maxBytes: number) {
  const texts: string[] = [];
  let left = maxBytes;
  let isWhole = true;
  for (const stream of pageContentStreams(document, page.get(PDFName.of("Contents")))) {
    const bytes = decodedStreamBytes(stream, left);
    if (bytes) left -= bytes.length;
    else isWhole = false;
    texts.push(bytes ? contentText(bytes) : "");
  }
  return { text: texts.join("\n"), isWhole };
}

interface State {
  readonly matrix: Matrix;
  readonly font: FontReading | null;
  readonly size: number;
  readonly characterSpacing: number;
  readonly wordSpacing: number;
  readonly scale: number;
  readonly leading: number;
  readonly rise: number;
}

const MAX_SAVED_STATES = 256;
const PAINTING = new Set(["S", "s", "f", "F", "f*", "B", "B*", "b", "b*", "n"]);
/** A gap in thousandths of the size that people read as a blank. */
const BLANK_GAP = 180;
const UNIT_SQUARE: Rect = { x1: 0, y1: 0, x2: 1, y2: 1 };

/** Where the first operation of an item stands. */
interface Begun {
  readonly start: number;
  readonly from: number;
}

class ContentReader {
  readonly stretches: MarkedStretch[] = [
    { start: 0, end: 0, depth: 0, isArtifact: false, id: null, ownId: null, layer: null },
  ];
  /** The stretches round the open sequences. */
  readonly #enclosing: MarkedStretch[] = [];
  #state: State = {
    matrix: IDENTITY_MATRIX,
    font: null,
    size: 0,
    characterSpacing: 0,
    wordSpacing: 0,
    scale: 1,
    leading: 0,
    rise: 0,
  };
  readonly #saved: State[] = [];
  /** States beyond the most that are kept. */
  #unsaved = 0;
  #textMatrix: Matrix = IDENTITY_MATRIX;
  #lineMatrix: Matrix = IDENTITY_MATRIX;
  /** The text object that is open, and its items, which end where it does. */
  #textObject: { readonly begun: Begun; readonly first: number } | null = null;
  #path: { readonly begun: Begun; box: Rect | null } | null = null;

  constructor(
    private readonly resources: PDFDict | null,
    private readonly items: PageItem[],
  ) {}

  take(operation: RawContentOp): void {
    const { op, operands } = operation;
    switch (op) {
      case "BDC":
      case "BMC":
        this.#open(operation);
        break;
      case "EMC":
        this.#close(operation);
        break;
      case "q":
        if (this.#saved.length < MAX_SAVED_STATES) this.#saved.push(this.#state);
        else this.#unsaved++;
        break;
      case "Q":
        if (this.#unsaved > 0) this.#unsaved--;
        else this.#state = this.#saved.pop() ?? this.#state;
        break;
      case "cm":
        this.#set({ matrix: multiplyMatrices(matrixOf(operands), this.#state.matrix) });
        break;
      case "m":
      case "l":
      case "c":
      case "v":
      case "y":
      case "re":
        this.#draw(operation);
        break;
      case "BT":
        this.#endText(operation.start);
        this.#textMatrix = this.#lineMatrix = IDENTITY_MATRIX;
        this.#textObject = { begun: this.#begin(operation), first: this.items.length };
        break;
      case "ET":
        this.#endText(operation.end);
        break;
      case "Do":
        this.#drawObject(operation);
        break;
      case "BI":
        this.#addPicture(operation, transformRect(this.#state.matrix, UNIT_SQUARE));
        break;
      case "sh":
        this.#addPicture(operation, null);
        break;
      default:
        if (PAINTING.has(op)) this.#paint(operation);
        else this.#takeText(operation);
    }
  }

  #takeText(operation: RawContentOp): void {
    const { op, operands } = operation;
    switch (op) {
      case "Tf":
        this.#set({ font: this.#fontOf(operands[0]), size: numberOf(operands[1]) });
        break;
      case "Tc":
        this.#set({ characterSpacing: numberOf(operands[0]) });
        break;
      case "Tw":
        this.#set({ wordSpacing: numberOf(operands[0]) });
        break;
      case "Tz":
        this.#set({ scale: numberOf(operands[0], 100) / 100 });
        break;
      case "TL":
        this.#set({ leading: numberOf(operands[0]) });
        break;
      case "Ts":
        this.#set({ rise: numberOf(operands[0]) });
        break;
      case "Td":
        this.#moveLine(numberOf(operands[0]), numberOf(operands[1]));
        break;
      case "TD":
        this.#set({ leading: -numberOf(operands[1]) });
        this.#moveLine(numberOf(operands[0]), numberOf(operands[1]));
        break;
      case "Tm":
        this.#textMatrix = this.#lineMatrix = matrixOf(operands);
        break;
      case "T*":
        this.#moveLine(0, -this.#state.leading);
        break;
      case '"':
        this.#set({ wordSpacing: numberOf(operands[0]), characterSpacing: numberOf(operands[1]) });
        this.#moveLine(0, -this.#state.leading);
        this.#show(operation);
        break;
      case "'":
        this.#moveLine(0, -this.#state.leading);
        this.#show(operation);
        break;
      case "Tj":
      case "TJ":
        this.#show(operation);
        break;
    }
  }

  #set(change: Partial<State>): void {
    this.#state = { ...this.#state, ...change };
  }

  #begin({ start }: RawContentOp): Begun {
    return { start, from: this.stretches.length - 1 };
  }

  #placed({ start, from }: Begun, end: number, box: Rect | null): Placed {
    const at = this.stretches.length - 1;
    return { start, end, from, at, to: at, box: box && Object.values(box).every(Number.isFinite) ? box : null };
  }

  #open({ op, operands, start, end }: RawContentOp): void {
    const outer = this.stretches.at(-1)!;
    const [tag, properties] = operands;
    const ownId = op === "BDC" ? contentId(properties) : null;
    this.#enclosing.push(outer);
    this.stretches.push({
      start,
      end,
      depth: this.#enclosing.length,
      isArtifact: outer.isArtifact || tag === "/Artifact",
      id: ownId ?? outer.id,
      ownId,
      layer: op === "BDC" && tag === "/OC" && properties?.startsWith("/") ? properties : outer.layer,
    });
  }

  #close({ start, end }: RawContentOp): void {
    const outer = this.#enclosing.pop();
    if (outer) this.stretches.push({ ...outer, ownId: null, start, end });
  }

  #draw(operation: RawContentOp): void {
    const numbers = operation.operands.map((operand) => numberOf(operand));
    this.#path ??= { begun: this.#begin(operation), box: null };
    const [x = 0, y = 0, width = 0, height = 0] = numbers;
    const points = operation.op === "re" ? [x, y, x + width, y, x, y + height, x + width, y + height] : numbers;
    let { box } = this.#path;
    for (let index = 0; index + 1 < points.length; index += 2) {
      const at = transformPoint(this.#state.matrix, { x: points[index], y: points[index + 1] });
      const point = { x1: at.x, y1: at.y, x2: at.x, y2: at.y };
      box = box ? rectUnion(box, point) : point;
    }
    this.#path.box = box;
  }

  #paint({ op, end }: RawContentOp): void {
    const path = this.#path;
    this.#path = null;
    if (path) this.items.push({ kind: "path", isSeen: op !== "n", ...this.#placed(path.begun, end, path.box) });
  }

  #drawObject(operation: RawContentOp): void {
    const object = this.resources?.context.lookup(resourceOf(this.resources, "XObject", operation.operands[0]));
    if (!(object instanceof PDFStream)) return;
    const { matrix } = this.#state;
    if (nameEntry(object.dict, "Subtype") !== "Form") {
      this.#addPicture(operation, transformRect(matrix, UNIT_SQUARE));
      return;
    }
    const box = boxEntry(object.dict, "BBox");
    const place = multiplyMatrices(matrixEntry(object.dict), matrix);
    this.#addPicture(operation, box && transformRect(place, box));
  }

  #addPicture(operation: RawContentOp, box: Rect | null): void {
    this.items.push({ kind: "picture", ...this.#placed(this.#begin(operation), operation.end, box) });
  }

  #fontOf(name: string | undefined): FontReading | null {
    const font = this.resources?.context.lookup(resourceOf(this.resources, "Font", name));
    return font instanceof PDFDict ? fontReading(font) : null;
  }

  #moveLine(x: number, y: number): void {
    this.#lineMatrix = multiplyMatrices([1, 0, 0, 1, x, y], this.#lineMatrix);
    this.#textMatrix = this.#lineMatrix;
  }

  #show(operation: RawContentOp): void {
    const { font, size, matrix, scale, rise } = this.#state;
    const [ascent, descent] = [((font?.ascent ?? 800) * size) / 1000, ((font?.descent ?? -200) * size) / 1000];
    const corners: { x: number; y: number }[] = [];
    let text = "";
    let characters = 0;
    let hasUnknown = false;
    for (const part of shownParts(operation.operands.at(-1) ?? "")) {
      if (typeof part === "number") {
        this.#advance((-part / 1000) * size * scale);
        if (part < -BLANK_GAP && text && !text.endsWith(" ")) text += " ";
        continue;
      }
      const shown = font?.read(part) ?? unreadString(part);
      const before = multiplyMatrices(this.#textMatrix, matrix);
      this.#advance(this.#widthOf(shown));
      const after = multiplyMatrices(this.#textMatrix, matrix);
      for (const place of [before, after]) {
        for (const y of [ascent, descent]) corners.push(transformPoint(place, { x: 0, y: rise + y }));
      }
      text += shown.text;
      characters += shown.characters;
      hasUnknown ||= shown.hasUnknown;
    }
    const begun = this.#textObject?.begun ?? this.#begin(operation);
    const shownSize = Math.abs(size) * scaleOf(this.#textMatrix) * scaleOf(matrix);
    const box = corners.length > 0 ? rectFromPoints(corners) : null;
    const placed = this.#placed(begun, operation.end, box);
    this.items.push({ kind: "text", text, characters, hasUnknown, size: shownSize, ...placed });
  }

  #widthOf({ width, characters, spaces }: { width: number; characters: number; spaces: number }): number {
    const { size, scale, characterSpacing, wordSpacing } = this.#state;
    return ((width / 1000) * size + characters * characterSpacing + spaces * wordSpacing) * scale;
  }

  #advance(width: number): void {
    this.#textMatrix = multiplyMatrices([1, 0, 0, 1, width, 0], this.#textMatrix);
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

/** In thousandths of the size: less room than this is none. */
const TOUCHING_GAP = 150;

/** A text with the next one behind it. `last` is the end of that text: many programs show a word in pieces. */
export function joinedTexts(text: string, last: TextItem | null, next: TextItem): string {
  const isParted = text === "" || /\s$/.test(text) || /^\s/.test(next.text);
  return text + (isParted || touches(last?.box ?? null, next) ? "" : " ") + next.text;
}

function touches(last: Rect | null, { box, size }: TextItem): boolean {
  if (!last || !box || Math.min(last.y2, box.y2) <= Math.max(last.y1, box.y1)) return false;
  return Math.abs(box.x1 - last.x2) * 1000 < TOUCHING_GAP * size;
}

function unreadString({ length }: Uint8Array) {
  return { text: "", characters: length, hasUnknown: length > 0, width: 500 * length, spaces: 0 };
}

function scaleOf([a, b, c, d]: Matrix): number {
  return Math.sqrt(Math.abs(a * d - b * c));
}

function numberOf(operand: string | undefined, fallback = 0): number {
  const number = Number(operand);
  return operand !== undefined && Number.isFinite(number) ? number : fallback;
}

function matrixOf(operands: readonly string[]): Matrix {
  if (operands.length < 6) return IDENTITY_MATRIX;
  const [a, b, c, d, e, f] = operands.map((operand) => numberOf(operand));
  return [a, b, c, d, e, f];
}

/** The strings that an operation shows, and the numbers that move the text between them. */
function* shownParts(operand: string): Generator<Uint8Array | number> {
  let from = 0;
  for (const token of stringTokens(operand)) {
    const start = operand.indexOf(token, from);
    yield* numbersIn(operand.slice(from, start));
    yield tokenBytes(token);
    from = start + token.length;
  }
  yield* numbersIn(operand.slice(from));
}

function* numbersIn(text: string): Generator<number> {
  for (const [number] of text.matchAll(/[-+]?[\d.]+/g)) yield numberOf(number);
}

const CONTENT_ID = /\/MCID\s+\+?(\d+)(?![\d.])/;

/** The id that a property list written in the content gives; one that is only named gives none. */
function contentId(properties: string | undefined): number | null {
  if (!properties?.startsWith("<<")) return null;
  let id: number | null = null;
  changeOutsideStrings(properties, (part) => {
    const [, digits] = CONTENT_ID.exec(part) ?? [];
    if (digits !== undefined) id ??= Number(digits);
    return part;
  });
  return id;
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
  const layer = document.context.lookup(resourceOf(pageResources(document, page), "Properties", name));
  if (!(layer instanceof PDFDict) || nameEntry(layer, "Type") !== "OCMD")
    return layer instanceof PDFDict ? layer : null;
  const groups = layer.lookup(PDFName.of("OCGs"));
  const first = groups instanceof PDFDict ? groups : arrayEntry(layer, "OCGs")?.lookup(0);
  return first instanceof PDFDict ? first : null;
}
