import { nameEntry, numberEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices, transformPoint, translationMatrix } from "@quorvel/core/geometry/matrix";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { PDFArray, PDFDict, PDFName, PDFNumber, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { FALLBACK_FONT } from "../../pages/content/font-metrics/fallbackFont";
import type { FontInfo } from "../../pages/content/font-metrics/fontInfo";
import type { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { matrixEntry } from "../../pages/content/pictures/appearancePlacement";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import {
  type ContentOp,
  finiteOr,
  isArrayOperand,
  isNameOperand,
  isStringOperand,
  type NameOperand,
  type Operand,
} from "./operations/contentOp";

/** Replaced as a whole when something changes, so that items keep the one they were drawn with. */
export interface TextState {
  readonly font: FontInfo;
  readonly fontDict?: PDFDict;
  /** The font's name among the resources; empty where a graphics state chose it. */
  readonly fontName: string;
  /** The operation that chose the font: it does so again elsewhere in the same content. */
  readonly fontChoice?: ContentOp;
  readonly size: number;
  readonly charSpacing: number;
  readonly wordSpacing: number;
  /** Horizontally, as a factor. */
  readonly scale: number;
  readonly leading: number;
  readonly rise: number;
  /** The rendering mode: 3 is invisible. */
  readonly render: number;
}

/** Texts of this rendering mode and higher ones clip what follows them. */
export const FIRST_CLIPPING_MODE = 4;

/** The colour that is filled with, as the content sets it. */
export interface FillColour {
  readonly fill: readonly Operand[];
  /** The operator that set it. */
  readonly fillOp: string;
  readonly fillSpace: NameOperand | null;
}

/** Replaced as a whole like `TextState`. */
export interface GraphicsState extends FillColour {
  readonly ctm: Matrix;
  readonly lineWidth: number;
  /** The colour of lines, told as if it were filled with. */
  readonly stroke: FillColour;
  readonly text: TextState;
  /** What is filled can't be seen: its opacity is 0. */
  readonly isClear?: boolean;
}

/** In the path's own space, before the matrix. */
export type PathSegment =
  | { readonly op: "M" | "L"; readonly p: Point }
  | { readonly op: "C"; readonly c1: Point; readonly c2: Point; readonly p: Point }
  | { readonly op: "Z" };

export interface PlacedGlyph {
  readonly code: number;
  /** Where its bytes stand in their string. */
  readonly offset: number;
  readonly length: number;
  /** Which element of the operation's array holds the string; 0 where there is no array. */
  readonly part: number;
  readonly unicode: string | null;
  readonly quad: Quad;
  /** What the glyph moves the text by, in text space. */
  readonly advance: number;
  /** A single byte 32, which word spacing widens. */
  readonly isSpace: boolean;
}

/** `index` is everywhere the place of the operation that draws the item. */
export interface PlacedPath {
  readonly kind: "path";
  /** The first operation of the path's construction. */
  readonly start: number;
  readonly index: number;
  readonly clip: "W" | "W*" | null;
  readonly paint: string;
  readonly segments: readonly PathSegment[];
  readonly ctm: Matrix;
  readonly lineWidth: number;
  /** Around all points of the path, without the width of its line. */
  readonly bounds: Rect;
}

export interface PlacedText extends FillColour, Pick<GraphicsState, "lineWidth" | "stroke" | "isClear"> {
  readonly kind: "text";
  readonly index: number;
  readonly glyphs: readonly PlacedGlyph[];
  readonly state: TextState;
  /** The text matrix before the operation, after it, and at the start of the line. */
  readonly tm: Matrix;
  readonly tmAfter: Matrix;
  readonly tlm: Matrix;
  readonly ctm: Matrix;
  /** The "BT" that the text stands behind, -1 without one. */
  readonly bt: number;
}

export interface PlacedImage {
  readonly kind: "image";
  readonly index: number;
  /** Null for an inline image, which has no stream either. */
  readonly name: string | null;
  readonly stream: PDFStream | null;
  readonly ctm: Matrix;
  readonly quad: Quad;
  readonly bounds: Rect;
}

export interface PlacedForm {
  readonly kind: "form";
  readonly index: number;
  readonly name: string;
  readonly stream: PDFStream;
  /** With the form's own matrix: the one to read its content with. */
  readonly ctm: Matrix;
  /** Infinite for a form without a box. */
  readonly bounds: Rect;
  /** What it is drawn with, unless it sets its own. */
  readonly state: GraphicsState;
}

export interface PlacedShading {
  readonly kind: "shading";
  readonly index: number;
  readonly ctm: Matrix;
}

export type ContentItem = PlacedPath | PlacedText | PlacedImage | PlacedForm | PlacedShading;

export interface InterpretOptions {
  /** The matrix that the content starts with. */
  readonly ctm?: Matrix;
  /** For a form, what was set where it is drawn: its texts can do without a font of their own. */
  readonly inherited?: GraphicsState;
  /** The time (as `Date.now` counts it) at which reading stops with what it has. */
  readonly deadline?: number;
}

export interface GlyphRun {
  readonly glyphs: readonly PlacedGlyph[];
  /** The text matrix after them. */
  readonly tm: Matrix;
}

const START_TEXT: TextState = {
  font: FALLBACK_FONT,
  fontName: "",
  size: 0,
  charSpacing: 0,
  wordSpacing: 0,
  scale: 1,
  leading: 0,
  rise: 0,
  render: 0,
};

const EVERYWHERE: Rect = {
  x1: Number.NEGATIVE_INFINITY,
  y1: Number.NEGATIVE_INFINITY,
  x2: Number.POSITIVE_INFINITY,
  y2: Number.POSITIVE_INFINITY,
};

/** How many operations are read between two looks at the clock. */
const OPS_PER_LOOK = 1024;

/** Of a glyph in vertical writing whose font doesn't tell more. */
const VERTICAL_GLYPH = { w1: -1, vx: 0.5, vy: 0.88 };
const VERTICAL_ASCENT = 0.88;
const VERTICAL_DESCENT = -0.12;

/** Tells what content puts on the page, in order. Forms are not entered: see `ResourceScope.child`. */
export function interpretContent(
  ops: readonly ContentOp[],
  scope: ResourceScope,
  { ctm = IDENTITY_MATRIX, inherited, deadline }: InterpretOptions = {},
): ContentItem[] {
  const interpreter = new ContentInterpreter(scope, ctm, inherited);
  for (const [index, op] of ops.entries()) {
    const isLook = deadline !== undefined && index % OPS_PER_LOOK === OPS_PER_LOOK - 1;
    if (isLook && Date.now() > deadline) break;
    interpreter.run(op, index);
  }
  return interpreter.items;
}

const BLACK: FillColour = { fill: [0], fillOp: "g", fillSpace: null };

/** Follows content operation by operation: for content that is too large to be kept as a list. */
export class ContentInterpreter {
  /** What was drawn so far, as far as nobody has taken it away. */
  readonly items: ContentItem[] = [];
  #state: GraphicsState;
  /** Drawings nest deeply: one too few restored would shift all that follows. */
  readonly #saved: GraphicsState[] = [];
  #textMatrix = IDENTITY_MATRIX;
  #lineMatrix = IDENTITY_MATRIX;
  #textObject = -1;
  #segments: PathSegment[] = [];
  #pathStart = -1;
  #clip: PlacedPath["clip"] = null;
  #current = ORIGIN;
  #subpathStart = ORIGIN;

  constructor(
    private readonly scope: ResourceScope,
    ctm: Matrix = IDENTITY_MATRIX,
    inherited: Omit<GraphicsState, "ctm"> = { lineWidth: 1, stroke: BLACK, text: START_TEXT, ...BLACK },
  ) {
    this.#state = { ...inherited, ctm };
  }

  run(operation: ContentOp, index: number): void {
    const { op, args } = operation;
    const number = (at: number, fallback?: number) => finiteOr(args[at], fallback);
    const point = (at: number): Point => ({ x: number(at), y: number(at + 1) });
    switch (op) {
      case "q":
        this.#saved.push(this.#state);
        break;
      case "Q":
        this.#state = this.#saved.pop() ?? this.#state;
        break;
      case "cm":
        if (args.length >= 6) this.#set({ ctm: multiplyMatrices(matrixOf(args), this.#state.ctm) });
        break;
      case "w":
        this.#set({ lineWidth: number(0, 1) });
        break;
      case "gs": {
        const look = this.scope.extGState(nameOf(args[0]) ?? "");
        const lineWidth = look && numberEntry(look, "LW");
        if (typeof lineWidth === "number") this.#set({ lineWidth });
        const opacity = look && numberEntry(look, "ca");
        if (typeof opacity === "number") this.#set({ isClear: opacity === 0 });
        const font = look && lookupEntry(look, "Font");
        if (font instanceof PDFArray) this.#setText({ ...this.#namelessFont(font), fontChoice: operation });
        break;
      }
      case "g":
      case "rg":
      case "k":
      case "sc":
      case "scn":
      case "cs":
        this.#set(colourAfter(this.#state, op, args));
        break;
      case "G":
      case "RG":
      case "K":
      case "SC":
      case "SCN":
      case "CS":
        this.#set({ stroke: colourAfter(this.#state.stroke, op.toLowerCase(), args) });
        break;
      case "m":
        this.#add(index, { op: "M", p: point(0) });
        this.#subpathStart = this.#current;
        break;
      case "l":
        this.#add(index, { op: "L", p: point(0) });
        break;
      case "c":
        this.#add(index, { op: "C", c1: point(0), c2: point(2), p: point(4) });
        break;
      case "v":
        this.#add(index, { op: "C", c1: this.#current, c2: point(0), p: point(2) });
        break;
      case "y":
        this.#add(index, { op: "C", c1: point(0), c2: point(2), p: point(2) });
        break;
      case "h":
        this.#close();
        break;
      case "re":
        this.#addBox(index, point(0), number(2), number(3));
        break;
      case "W":
      case "W*":
        this.#clip = op;
        break;
      case "S":
      case "s":
      case "f":
      case "F":
      case "f*":
      case "B":
      case "B*":
      case "b":
      case "b*":
      case "n":
        this.#paint(op, index);
        break;
      case "BT":
        this.#textMatrix = IDENTITY_MATRIX;
        this.#lineMatrix = IDENTITY_MATRIX;
        this.#textObject = index;
        break;
      case "Tf": {
        const fontName = nameOf(args[0]) ?? "";
        const fontDict = this.scope.fontDict(fontName);
        const font = this.scope.fonts.get(fontDict);
        this.#setText({ fontName, fontDict, font, size: number(1), fontChoice: operation });
        break;
      }
      case "Tc":
        this.#setText({ charSpacing: number(0) });
        break;
      case "Tw":
        this.#setText({ wordSpacing: number(0) });
        break;
      case "TL":
        this.#setText({ leading: number(0) });
        break;
      case "Ts":
        this.#setText({ rise: number(0) });
        break;
      case "Tr":
        this.#setText({ render: number(0) });
        break;
      case "Tz":
        this.#setText({ scale: number(0, 100) / 100 });
        break;
      case "Td":
        this.#moveLine(number(0), number(1));
        break;
      case "TD":
        this.#setText({ leading: -number(1) });
        this.#moveLine(number(0), number(1));
        break;
      case "Tm":
        if (args.length >= 6) {
          this.#lineMatrix = matrixOf(args);
          this.#textMatrix = this.#lineMatrix;
        }
        break;
      case "T*":
        this.#nextLine();
        break;
      case "Tj":
        this.#show(args.slice(0, 1), index);
        break;
      case "TJ":
        this.#show(isArrayOperand(args[0]) ? args[0] : [], index);
        break;
      case "'":
        this.#nextLine();
        this.#show(args.slice(0, 1), index);
        break;
      case '"':
        this.#setText({ wordSpacing: number(0), charSpacing: number(1) });
        this.#nextLine();
        this.#show(args.slice(2, 3), index);
        break;
      case "Do":
        this.#drawObject(nameOf(args[0]) ?? "", index);
        break;
      case "BI":
        this.#addImage(index, null, null);
        break;
      case "sh":
        this.items.push({ kind: "shading", index, ctm: this.#state.ctm });
        break;
    }
  }

  #set(change: Partial<GraphicsState>): void {
    this.#state = { ...this.#state, ...change };
  }

  #setText(change: Partial<TextState>): void {
    this.#set({ text: { ...this.#state.text, ...change } });
  }

  /** A state names its font itself, and not among the resources. */
  #namelessFont(entry: PDFArray): Partial<TextState> {
    const [font, size] = [entry.lookup(0), entry.lookup(1)];
    if (!(font instanceof PDFDict && size instanceof PDFNumber)) return {};
    return { fontName: "", fontDict: font, font: this.scope.fonts.get(font), size: size.asNumber() };
  }

  #add(index: number, segment: Exclude<PathSegment, { op: "Z" }>): void {
    if (this.#pathStart < 0) this.#pathStart = index;
    this.#segments.push(segment);
    this.#current = segment.p;
  }

  #close(): void {
    this.#segments.push({ op: "Z" });
    this.#current = this.#subpathStart;
  }

  #addBox(index: number, corner: Point, width: number, height: number): void {
    const [right, top] = [corner.x + width, corner.y + height];
    this.#add(index, { op: "M", p: corner });
    this.#subpathStart = corner;
    this.#add(index, { op: "L", p: { x: right, y: corner.y } });
    this.#add(index, { op: "L", p: { x: right, y: top } });
    this.#add(index, { op: "L", p: { x: corner.x, y: top } });
    this.#close();
  }

  #paint(paint: string, index: number): void {
    if (this.#pathStart >= 0) {
      const { ctm, lineWidth } = this.#state;
      const segments = this.#segments;
      const bounds = boundsOf(segments, ctm);
      this.items.push({
        kind: "path",
        start: this.#pathStart,
        index,
        clip: this.#clip,
        paint,
        segments,
        ctm,
        lineWidth,
        bounds,
      });
    }
    this.#segments = [];
    this.#pathStart = -1;
    this.#clip = null;
  }

  #moveLine(x: number, y: number): void {
    this.#lineMatrix = multiplyMatrices(translationMatrix(x, y), this.#lineMatrix);
    this.#textMatrix = this.#lineMatrix;
  }

  #nextLine(): void {
    this.#moveLine(0, -this.#state.text.leading);
  }

  #show(parts: readonly Operand[], index: number): void {
    const { ctm, text: state, lineWidth, stroke, fill, fillOp, fillSpace, isClear } = this.#state;
    const tm = this.#textMatrix;
    const glyphs: PlacedGlyph[] = [];
    for (const [part, value] of parts.entries()) {
      if (isStringOperand(value)) {
        const run = layoutGlyphs(value.bytes, part, this.#textMatrix, ctm, state);
        for (const glyph of run.glyphs) glyphs.push(glyph);
        this.#textMatrix = run.tm;
      } else if (typeof value === "number") {
        const move = (-value / 1000) * state.size;
        const step = state.font.vertical ? translationMatrix(0, move) : translationMatrix(move * state.scale, 0);
        this.#textMatrix = multiplyMatrices(step, this.#textMatrix);
      }
    }
    const [tmAfter, tlm, bt] = [this.#textMatrix, this.#lineMatrix, this.#textObject];
    const colours = { fill, fillOp, fillSpace, lineWidth, stroke, ...(isClear && { isClear }) };
    this.items.push({ kind: "text", index, glyphs, state, tm, tmAfter, tlm, ctm, ...colours, bt });
  }

  #drawObject(name: string, index: number): void {
    const stream = this.scope.xobject(name);
    const subtype = stream && nameEntry(stream.dict, "Subtype");
    if (!stream) return;
    if (subtype === "Image") this.#addImage(index, name, stream);
    // Some programs leave out what a form is called.
    const isForm = subtype === "Form" || (subtype === null && stream.dict.has(PDFName.of("BBox")));
    if (!isForm) return;
    const ctm = multiplyMatrices(matrixEntry(stream.dict), this.#state.ctm);
    const box = numbersEntry(stream.dict, "BBox", 4);
    const bounds = box?.length === 4 ? rectFromPoints(cornersThrough(ctm, box)) : EVERYWHERE;
    this.items.push({ kind: "form", index, name, stream, ctm, bounds, state: this.#state });
  }

  #addImage(index: number, name: string | null, stream: PDFStream | null): void {
    const { ctm } = this.#state;
    const quad = cornersThrough(ctm, [0, 0, 1, 1]);
    this.items.push({ kind: "image", index, name, stream, ctm, quad, bounds: rectFromPoints(quad) });
  }
}

/** Places the glyphs of one string. `part` is the string's place in the operation. */
export function layoutGlyphs(bytes: Uint8Array, part: number, start: Matrix, ctm: Matrix, state: TextState): GlyphRun {
  const { font, size, charSpacing, wordSpacing, scale, rise } = state;
  const glyphSpace: Matrix = [size * scale, 0, 0, size, 0, rise];
  const glyphs: PlacedGlyph[] = [];
  let tm = start;
  for (const { code, offset, length } of font.codes(bytes)) {
    const width = font.width(code);
    const isSpace = length === 1 && code === 32;
    const spacing = charSpacing + (isSpace ? wordSpacing : 0);
    const place = multiplyMatrices(multiplyMatrices(glyphSpace, tm), ctm);
    let box = [0, font.descent, width, font.ascent];
    let advance = (width * size + spacing) * scale;
    if (font.vertical) {
      const { w1, vx, vy } = font.verticalMetrics?.(code) ?? VERTICAL_GLYPH;
      box = [-vx, VERTICAL_DESCENT - vy, width - vx, VERTICAL_ASCENT - vy];
      advance = -w1 * size + spacing;
    }
    glyphs.push({
      code,
      offset,
      length,
      part,
      unicode: font.unicode(code) ?? (isSpace ? " " : null),
      quad: cornersThrough(place, box),
      advance,
      isSpace,
    });
    const step = font.vertical ? translationMatrix(0, -advance) : translationMatrix(advance, 0);
    tm = multiplyMatrices(step, tm);
  }
  return { glyphs, tm };
}

function cornersThrough(matrix: Matrix, [x1, y1, x2, y2]: readonly number[]): Quad {
  return [
    transformPoint(matrix, { x: x1, y: y1 }),
    transformPoint(matrix, { x: x2, y: y1 }),
    transformPoint(matrix, { x: x2, y: y2 }),
    transformPoint(matrix, { x: x1, y: y2 }),
  ];
}

function colourAfter({ fillSpace }: FillColour, op: string, args: readonly Operand[]): FillColour {
  if (op === "cs") return { fill: [0], fillOp: "sc", fillSpace: isNameOperand(args[0]) ? args[0] : null };
  return { fill: args, fillOp: op, fillSpace: op.startsWith("sc") ? fillSpace : null };
}

function boundsOf(segments: readonly PathSegment[], ctm: Matrix): Rect {
  const points = segments.flatMap((segment) => {
    if (segment.op === "Z") return [];
    return segment.op === "C" ? [segment.c1, segment.c2, segment.p] : [segment.p];
  });
  return rectFromPoints(points.map((point) => transformPoint(ctm, point)));
}

function nameOf(operand: Operand | undefined): string | null {
  return isNameOperand(operand) ? operand.name : null;
}

/** The matrix that an operation sets. */
export function matrixOf(args: readonly Operand[]): Matrix {
  const [a, b, c, d, e, f] = args.map((value) => finiteOr(value));
  return [a, b, c, d, e, f];
}
