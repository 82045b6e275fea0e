/*
 * Finds the resolution at which a document's pictures reach the paper, and lists those below a
 * given minimum. For each page the walk decodes the content, skips it when no picture can be
 * reached, and otherwise follows its operations while tracking the matrix. It descends into forms,
 * tiling patterns, soft masks and the looks of printed annotations, and every picture met ends in
 * the same measurement. Budgets for bytes and operations are shared by the whole run and never
 * refilled, so an instance serves one run. Places where a budget runs out are named as unread.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectIntersection, rectsIntersect, transformRect } from "@quorvel/core/geometry/rect";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { appearancePlacement, boxEntry, matrixEntry } from "../../content/pictures/appearancePlacement";
import { PictureMatrixFollower } from "../../content/pictures/drawnPictures";
import { resourceOf } from "../../content/rewriting/contentParts";
import { contentOps } from "../../content/streams/contentOps";
import { decodedStreamBytes, pageContentStreams } from "../../content/streams/storedStreams";
import { contentText } from "../../content/streams/streamTokens";
import { arrayEntry, inheritedEntry } from "../../frame/dictionaryEntries";
import { inheritedBox } from "../pageBoxes";

const MAX_PAGES = 5000;
/**
 * Shared by all pages and annotations, so a heavy page leaves less for those after it.
 */
const MAX_OPERATIONS = 8_000_000;
/** Of all pages, and of a single one. */
const MAX_ALL_PAGES_BYTES = 1024 ** 3;
const MAX_PAGE_BYTES = 256 * 1024 * 1024;
/** Of forms, which are kept, each time counted that one is drawn. */
const MAX_FORM_BYTES = 256 * 1024 * 1024;
/**
 * Counted in forms within forms: page content is at depth 0, so four nested forms are walked and a
 * fifth is named as unread.
 */
const MAX_NESTING = 4;
const MAX_ANNOTATIONS = 50_000;
/**
 * Applies only to annotations that have several looks and don't say which is current.
 */
const MAX_STATES = 8;
const MAX_UNIT = 75_000;
/**
 * Limits the list of names, not the measuring: the lowest value still takes in later pictures.
 */
export const MAX_NAMED = 8;

/**
 * BI must start the text or follow a space or a closing bracket, and a space must come after it.
 * So "q BI /W" matches and "/BI " doesn't. Words inside a text string can match too, which costs a
 * needless walk but no wrong result, as the walk reads real operations.
 */
const INLINE_PICTURE = /(?<![^\s\])>])BI\s/;
/**
 * The operators whose last operand may name a pattern.
 */
const COLOUR_OPERATORS = ["sc", "scn", "SC", "SCN"];

/**
 * Bits of an annotation's F entry. With F 4 it is printed, with 6 it is hidden as well and
 * skipped.
 */
const [HIDDEN, PRINT] = [2, 4];

export interface Resolutions {
  /** In dots per inch; infinite when no picture was measured. */
  readonly lowest: number;
  /** The pictures below the least resolution, each with its own. */
  readonly tooLow: readonly string[];
  /** What wasn't looked at. */
  readonly unread: readonly string[];
}

/** Where in a page's drawing the walk is. */
interface Spot {
  readonly resources: PDFDict | null;
  /**
   * Leads from the space of the current content to that of the page, in which the visible area is
   * given too.
   */
  readonly matrix: Matrix;
  /** For people. */
  readonly place: string;
  readonly depth: number;
  /** The forms that lead here. */
  readonly chain: readonly PDFStream[];
  /** Null inside patterns, which repeat where nobody follows. */
  readonly visible: Rect | null;
}

/** Measures every picture as it comes out on paper, by walking through what the pages draw. */
export class ResolutionWalk {
  #lowest = Number.POSITIVE_INFINITY;
  readonly #tooLow: string[] = [];
  readonly #unread = new Set<string>();
  #operationsLeft = MAX_OPERATIONS;
  #pageBytesLeft = MAX_ALL_PAGES_BYTES;
  #formBytesLeft = MAX_FORM_BYTES;
  /**
   * Points per unit in multiples of 1/72 inch, set anew for each page before anything on it is
   * measured.
   */
  #unit = 1;
  /**
   * Null marks a form that couldn't be read, so that it isn't tried again; an absent key means not
   * tried yet.
   */
  readonly #texts = new Map<PDFStream, string | null>();
  readonly #reaching = new Map<PDFDict, boolean>();

  constructor(
    private readonly document: PDFDocument,
    private readonly minDpi: number,
  ) {}

  run(): Resolutions {
    const pages = this.document.getPages();
    for (const [index, { node }] of pages.slice(0, MAX_PAGES).entries()) this.#walkPage(node, `page ${index + 1}`);
    if (pages.length > MAX_PAGES) this.#unread.add(`pages from ${MAX_PAGES + 1} on`);
    return { lowest: this.#lowest, tooLow: this.#tooLow, unread: [...this.#unread] };
  }

  #walkPage(page: PDFPageLeaf, place: string): void {
    const unit = numberEntry(page, "UserUnit") ?? 1;
    // A zero, negative or huge unit would spoil the division in the measurement, so it falls back
    // to 1.
    this.#unit = unit > 0 && unit <= MAX_UNIT ? unit : 1;
    const found = inheritedEntry(page, "Resources");
    const spot: Spot = {
      resources: found instanceof PDFDict ? found : null,
      matrix: IDENTITY_MATRIX,
      place,
      depth: 0,
      chain: [],
      visible: visibleArea(page),
    };
    const text = this.#pageText(page);
    if (text === null) this.#unread.add(place);
    else if (this.#holdsPictures(text, spot.resources)) this.#walk(text, spot);
    // Annotations have content streams of their own, so they are looked at even when the page's
    // text can't be read or holds no pictures.
    this.#walkAnnotations(page, spot);
  }

  #walkAnnotations(page: PDFPageLeaf, spot: Spot): void {
    const annotations = arrayEntry(page, "Annots");
    const count = annotations?.size() ?? 0;
    for (let index = 0; annotations && index < Math.min(count, MAX_ANNOTATIONS); index++) {
      // Each annotation costs one operation, so that long lists of empty ones use up the budget as
      // well.
      if (this.#operationsLeft-- <= 0) break;
      const annotation = annotations.lookup(index);
      const flags = annotation instanceof PDFDict ? (numberEntry(annotation, "F") ?? 0) : 0;
      if (!(annotation instanceof PDFDict) || !(flags & PRINT) || flags & HIDDEN) continue;
      const place = `${spot.place}, annotation ${index + 1}`;
      const rect = boxEntry(annotation, "Rect");
      for (const look of rect ? looksOf(annotation) : []) {
        const box = boxEntry(look.dict, "BBox");
        // Maps the look's box onto the annotation's rectangle; the form's own matrix is applied
        // before it in #walkForm.
        const matrix = box ? appearancePlacement(rect!, box, matrixEntry(look.dict)) : IDENTITY_MATRIX;
        // Starting at -1 puts the look itself at depth 0, level with page content, so it may nest
        // as deeply as a page.
        this.#walkForm(look, { ...spot, place, matrix, depth: -1 }, place);
      }
    }
    if (count > MAX_ANNOTATIONS || this.#operationsLeft <= 0) this.#unread.add(spot.place);
  }

  /** Null when it can't be read, or not within what is left to read. */
  #pageText(page: PDFPageLeaf): string | null {
    const texts: string[] = [];
    // The tighter of the two limits holds, and each stream shrinks what is left for the next.
    let left = Math.min(this.#pageBytesLeft, MAX_PAGE_BYTES);
    for (const stream of pageContentStreams(this.document, entryOf(page, "Contents"))) {
      const bytes = decodedStreamBytes(stream, left);
      if (!bytes) return null;
      left -= bytes.length;
      this.#pageBytesLeft -= bytes.length;
      texts.push(contentText(bytes));
    }
    // The line break keeps the last token of one stream from running into the first of the next.
    return texts.join("\n");
  }

  /** Decoded only once, however often it is drawn. */
  #formText(form: PDFStream): string | null {
    let text = this.#texts.get(form);
    if (text === undefined) {
      const bytes = decodedStreamBytes(form, this.#formBytesLeft);
      text = bytes && contentText(bytes);
      this.#texts.set(form, text);
      // Decoding is charged here, and #walkForm charges the length again for every time the form
      // is drawn.
      this.#formBytesLeft -= text?.length ?? 0;
    }
    return text;
  }

  /** Most of what drawings hold are lines and texts: no need to follow them. */
  #holdsPictures(text: string, resources: PDFDict | null): boolean {
    return INLINE_PICTURE.test(text) || (resources !== null && this.#reachesPictures(resources));
  }

  /**
   * Searches through resources and those of the forms within them without reading single
   * operations, and remembers the answer for each dictionary.
   */
  #reachesPictures(start: PDFDict): boolean {
    const known = this.#reaching.get(start);
    if (known !== undefined) return known;
    const seen = new Set([start]);
    // A set can grow while it is looped over: new entries are still visited, and none twice, so
    // forms that refer to each other don't loop forever.
    for (const resources of seen) {
      for (const stream of drawnBy(resources)) {
        // A picture and an unreadable form both give null and count as reaching pictures. The walk
        // then goes there, and can name the unreadable one as unread.
        const text = nameEntry(stream.dict, "Subtype") === "Image" ? null : this.#formText(stream);
        if (text === null || INLINE_PICTURE.test(text)) {
          // Known for the start alone: other dictionaries seen on the way may not lead to this
          // picture.
          this.#reaching.set(start, true);
          return true;
        }
        const own = dictEntry(stream.dict, "Resources");
        if (own) seen.add(own); // the loop goes on to it
      }
    }
    // Nothing reachable from the start held a picture, so the answer holds for every dictionary
    // seen.
    for (const resources of seen) this.#reaching.set(resources, false);
    return false;
  }

  #walk(text: string, spot: Spot): void {
    const matrices = new PictureMatrixFollower();
    matrices.matrix = spot.matrix;
    // Remembers colour operands of this content, so a pattern chosen a thousand times is followed
    // once.
    const patterns = new Set<string | undefined>();
    for (const operation of contentOps(text, this.#operationsLeft)) {
      if (this.#operationsLeft-- <= 0) break;
      matrices.follow(operation);
      const { op, operands, start, end } = operation;
      // A function, so that the matrix is copied into a spot only for operations that need it,
      // with its value at that moment.
      const here = () => ({ ...spot, matrix: matrices.matrix });
      if (op === "Do") this.#draw(operands[0], here());
      else if (op === "BI") this.#measureInline(text.slice(start, end), here());
      else if (op === "gs") this.#followMask(operands[0], here());
      else if (COLOUR_OPERATORS.includes(op) && !patterns.has(operands.at(-1))) {
        patterns.add(operands.at(-1));
        this.#followPattern(operands.at(-1), spot);
      }
    }
    if (this.#operationsLeft <= 0) this.#unread.add(spot.place);
  }

  #lookup(spot: Spot, category: string, name: string | undefined): PDFObject | undefined {
    return this.document.context.lookup(resourceOf(spot.resources, category, name));
  }

  #draw(name: string | undefined, spot: Spot): void {
    const object = this.#lookup(spot, "XObject", name);
    if (!(object instanceof PDFStream)) return;
    const place = `${spot.place}, ${name?.slice(1)}`;
    if (nameEntry(object.dict, "Subtype") !== "Image") this.#walkForm(object, spot, place);
    else this.#measure(numberEntry(object.dict, "Width"), numberEntry(object.dict, "Height"), { ...spot, place });
  }

  /**
   * A mask's form lies in the space in force when the state is set, so it gets the current matrix,
   * unlike a pattern.
   */
  #followMask(name: string | undefined, spot: Spot): void {
    const state = this.#lookup(spot, "ExtGState", name);
    const mask = state instanceof PDFDict ? dictEntry(state, "SMask") : null;
    const form = mask && entryOf(mask, "G");
    if (form instanceof PDFStream) this.#walkForm(form, spot, `${spot.place}, soft mask ${name?.slice(1)}`);
  }

  /** Its cells lie in the space that the whole content lies in. */
  #followPattern(name: string | undefined, spot: Spot): void {
    const pattern = name?.startsWith("/") ? this.#lookup(spot, "Pattern", name) : undefined;
    // Type 1 is the tiling pattern, the kind that has content of its own to walk.
    if (!(pattern instanceof PDFStream) || numberEntry(pattern.dict, "PatternType") !== 1) return;
    this.#walkForm(pattern, { ...spot, visible: null }, `${spot.place}, pattern ${name?.slice(1)}`);
  }

  #walkForm(form: PDFStream, spot: Spot, place: string): void {
    // A form that draws itself, directly or through others, stops here.
    if (spot.chain.includes(form)) return;
    const text = this.#formText(form);
    // A form without resources of its own uses those of the content that draws it.
    const resources = dictEntry(form.dict, "Resources") ?? spot.resources;
    // Stands before the limits, so a form without pictures is left quietly and not named as
    // unread.
    if (text !== null && !this.#holdsPictures(text, resources)) return;
    if (text === null || text.length > this.#formBytesLeft || spot.depth >= MAX_NESTING || this.#operationsLeft <= 0) {
      this.#unread.add(place);
      return;
    }
    this.#formBytesLeft -= text.length;
    this.#walk(text, {
      resources,
      matrix: multiplyMatrices(matrixEntry(form.dict), spot.matrix),
      place,
      depth: spot.depth + 1,
      chain: [...spot.chain, form],
      visible: spot.visible,
    });
  }

  #measureInline(image: string, spot: Spot): void {
    // Without its leading BI the image reads as one operation: the keys and values are the
    // operands and ID is the operator.
    const [header] = contentOps(image.slice(2), 1);
    const operands = header?.op === "ID" ? header.operands : [];
    const sideOf = (...keys: string[]) => {
      // Keys stand at even positions. In "/W 100 /H 50" the key /W is at 0 and its value at 1,
      // giving 100. A value that isn't a number becomes NaN, which #measure turns away.
      const at = operands.findIndex((operand, index) => index % 2 === 0 && keys.includes(operand));
      return at < 0 ? null : Number(operands[at + 1]);
    };
    this.#measure(sideOf("/W", "/Width"), sideOf("/H", "/Height"), { ...spot, place: `${spot.place}, inline image` });
  }

  #measure(width: number | null, height: number | null, { matrix, place, visible }: Spot): void {
    const [a, b, c, d] = matrix;
    // A picture fills the unit square, so these are the lengths of its drawn sides, right for
    // turned pictures too.
    const [across, up] = [Math.hypot(a, b), Math.hypot(c, d)];
    if (!width || !height || !(width > 0 && height > 0 && across > 0 && up > 0)) return;
    if (visible && !rectsIntersect(transformRect(matrix, UNIT_SQUARE), visible)) return;
    // The weaker direction counts. A picture 600 pixels wide drawn 288 points across gives 72 ×
    // 600 / 288 = 150 dpi; with a UserUnit of 2 it comes out twice as large, at 75.
    const dpi = (72 / this.#unit) * Math.min(width / across, height / up);
    this.#lowest = Math.min(this.#lowest, dpi);
    // Programs round where pictures lie: 149.9 is the 150 that was asked for.
    const told = Math.round(dpi);
    if (told < this.minDpi && this.#tooLow.length < MAX_NAMED) this.#tooLow.push(`${place}: ${told} dpi`);
  }
}

const UNIT_SQUARE: Rect = { x1: 0, y1: 0, x2: 1, y2: 1 };

/** The pictures, forms and pattern cells that content with these resources may draw. */
function drawnBy(resources: PDFDict): PDFStream[] {
  const valuesOf = (category: string) => {
    const entries = dictEntry(resources, category);
    return entries?.keys().map((key) => entries.lookup(key)) ?? [];
  };
  const masks = valuesOf("ExtGState").map((state) => {
    const mask = state instanceof PDFDict ? dictEntry(state, "SMask") : null;
    return mask ? entryOf(mask, "G") : undefined;
  });
  // Must cover the same ways of drawing that #walk follows, or content would be skipped as having
  // no pictures.
  const drawn = [...valuesOf("XObject"), ...valuesOf("Pattern"), ...masks];
  return drawn.filter((object) => object instanceof PDFStream);
}

/** What of a page comes out on paper. */
function visibleArea(page: PDFDict): Rect | null {
  const [media, crop] = [inheritedBox(page, "MediaBox"), inheritedBox(page, "CropBox")];
  // Boxes that don't meet leave the crop box alone to count. With neither box the result is null,
  // and no picture is left out for lying outside.
  return (media && crop && rectIntersection(media, crop)) ?? crop ?? media;
}

/** How an annotation looks in its present state, or in all of them while it has none. */
function looksOf(annotation: PDFDict): PDFStream[] {
  const looks = dictEntry(annotation, "AP");
  const normal = looks && entryOf(looks, "N");
  if (normal instanceof PDFStream) return [normal];
  if (!(normal instanceof PDFDict)) return [];
  const state = nameEntry(annotation, "AS");
  // A named state picks one look, and if that look doesn't exist the filter below leaves nothing.
  const keys = state === null ? normal.keys().slice(0, MAX_STATES) : [PDFName.of(state)];
  return keys.map((key) => normal.lookup(key)).filter((look) => look instanceof PDFStream);
}
