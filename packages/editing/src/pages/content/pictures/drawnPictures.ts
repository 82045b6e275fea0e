/*
 * Finds out how large each picture of a document is drawn, and where on its page. For each page a
 * follower reads the content and then the normal appearances of the annotations, and goes down
 * into forms and pattern cells with a matrix that leads from the current space to the page. What
 * it finds gathers in one object shared by the pages, which also remembers what could not be
 * followed to the end. A picture that such content may draw gets no draws at all, rather than too
 * few. The constructor follows all pages, so the object can be asked as soon as it exists.
 */
import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { type PageInfo, pageInfoOf } from "../../sequence/pageGeometry";
import { type PagePart, pageParts, resourceOf } from "../rewriting/contentParts";
import { MAX_REWRITTEN_BYTES } from "../rewriting/rewriteContent";
import { contentOps, type RawContentOp } from "../streams/contentOps";
import { decodedStreamBytes, joinedContent, pageContentStreams } from "../streams/storedStreams";
import { contentText } from "../streams/streamTokens";
import { appearancePlacement, boxEntry, matrixEntry } from "./appearancePlacement";

/** Where a picture lies on its page as the page is shown, in points from the top left corner. */
export interface ImagePlace {
  /** Counted from 1, as people read it. */
  readonly page: number;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** One drawing of a picture, with the lengths of its sides in points. */
export interface ImageDraw {
  readonly w: number;
  readonly h: number;
  /**
   * Left out when a side or a distance is not a finite number.
   */
  readonly at?: ImagePlace;
}

/**
 * A form or cell that already has this many others around it is given up, not followed.
 */
const MAX_NESTING = 6;
/**
 * Forms, pattern cells and appearances that one page may follow, repeated ones counted again.
 */
const MAX_FOLLOWED = 2000;
/** What the content of one page may draw in all, each time that a form is drawn counted. */
const MAX_DRAWN = 500_000;
const MAX_FORM_BYTES = 32 * 1024 * 1024;
const MAX_STATES = 32;

/** What a content stream draws, in its own space. */
interface DrawnObject {
  readonly ref: PDFRef;
  /** Null for the cell of a pattern, which lies in the space of the whole content. */
  readonly matrix: Matrix | null;
}

/** Follows the matrix through a content stream. */
export class PictureMatrixFollower {
  /**
   * Leads from the current space to the one in which the content began.
   */
  matrix: Matrix = IDENTITY_MATRIX;
  readonly #saved: Matrix[] = [];

  /**
   * Must see each operation in its order. A `Q` without a `q` before it keeps the matrix as it is.
   */
  follow({ op, operands }: RawContentOp): void {
    if (op === "q") this.#saved.push(this.matrix);
    else if (op === "Q") this.matrix = this.#saved.pop() ?? this.matrix;
    else if (op === "cm") {
      // The new matrix applies first, then the one so far: after a scaling by 2, a shift by 10
      // takes x = 1 to 11 and then to 22. Anything but six finite numbers changes nothing.
      const numbers = operands.map(Number);
      if (numbers.length === 6 && numbers.every(Number.isFinite)) {
        this.matrix = multiplyMatrices(numbers as unknown as Matrix, this.matrix);
      }
    }
  }
}

/** How large the pages of a document draw its pictures. */
export class DrawnPictures {
  readonly #draws = new Map<PDFRef, ImageDraw[]>();
  /** Pictures that may also be drawn where nobody looked. */
  readonly #unknown = new Set<PDFObject>();
  /**
   * The resources are kept too, because a form without its own takes those of its parent, where
   * the same name may mean another picture.
   */
  readonly #drawn = new Map<PDFRef, { readonly resources: PDFDict; readonly objects: readonly DrawnObject[] }>();

  constructor(private readonly document: PDFDocument) {
    const infos = pageInfoOf(document);
    for (const part of pageParts(document)) new PageFollower(this, document, infos[part.index]).run(part);
  }

  /** Nothing for a picture that no page draws, or may draw in more places than are known. */
  drawsOf(picture: PDFRef): readonly ImageDraw[] {
    // One place that was not followed hides the draws found on all other pages, since a larger
    // drawing may be among those not seen.
    return this.#unknown.has(picture) ? [] : (this.#draws.get(picture) ?? []);
  }

  add(picture: PDFRef, draw: ImageDraw): void {
    const draws = this.#draws.get(picture);
    if (draws) draws.push(draw);
    else this.#draws.set(picture, [draw]);
  }

  /** What a form or a pattern's cell draws, read once. */
  objectsOf(ref: PDFRef, stream: PDFStream, resources: PDFDict): readonly DrawnObject[] {
    const known = this.#drawn.get(ref);
    if (known?.resources === resources) return known.objects;
    const bytes = decodedStreamBytes(stream, MAX_FORM_BYTES);
    // The empty list is remembered as well, so a stream that gives no bytes is not decoded again
    // with the same resources.
    if (!bytes) this.giveUp(resources);
    const objects = bytes ? drawnObjects(contentText(bytes), resources) : [];
    this.#drawn.set(ref, { resources, objects });
    return objects;
  }

  /** Content with these resources is not followed: whatever it may draw is left alone. */
  giveUp(resources: PDFDict | null): void {
    // Marked before its entries are walked, so resources that lead back to themselves come to an
    // end.
    if (!resources || this.#unknown.has(resources)) return;
    this.#unknown.add(resources);
    for (const category of ["XObject", "Pattern"]) {
      for (const value of dictEntry(resources, category)?.values() ?? []) {
        this.#unknown.add(value);
        const object = this.document.context.lookup(value);
        if (object instanceof PDFStream) this.giveUp(dictEntry(object.dict, "Resources"));
      }
    }
  }
}

/**
 * Made anew for each page, so its limits and its set of patterns start afresh.
 */
class PageFollower {
  #left = MAX_FOLLOWED;
  #drawnLeft = MAX_DRAWN;
  readonly #patterns = new Set<string>();

  constructor(
    private readonly pictures: DrawnPictures,
    private readonly document: PDFDocument,
    private readonly info: PageInfo,
  ) {}

  run({ page, resources }: PagePart): void {
    // Without either entry the content can draw no stored picture and is not read. Annotations are
    // looked at all the same, as they bring their own resources.
    if (resources && (resources.has(PDFName.of("XObject")) || resources.has(PDFName.of("Pattern")))) {
      const streams = pageContentStreams(this.document, page.get(PDFName.of("Contents")));
      const text = joinedContent(streams, MAX_REWRITTEN_BYTES);
      if (text === null) this.pictures.giveUp(resources);
      else this.#draw(drawnObjects(text, resources), IDENTITY_MATRIX, [], resources);
    }
    for (const annotation of dictsEntry(page, "Annots")) this.#drawAnnotation(annotation);
  }

  #draw(objects: readonly DrawnObject[], base: Matrix, chain: readonly PDFRef[], resources: PDFDict): void {
    // The whole list is counted before any of it is followed. A page that draws a form of 1,000
    // pictures 500 times has 499,500 left after its own list, and runs out at the 500th form. Once
    // below zero it stays there, so later lists are given up too.
    this.#drawnLeft -= objects.length;
    if (this.#drawnLeft < 0) {
      this.pictures.giveUp(resources);
      return;
    }
    for (const { ref, matrix } of objects) {
      const object = this.document.context.lookup(ref);
      if (!(object instanceof PDFStream)) continue;
      const place = matrix ? multiplyMatrices(matrix, base) : base;
      // Only `Do` comes with a matrix, and what it draws is a picture unless it says that it is a
      // form.
      if (matrix && nameEntry(object.dict, "Subtype") !== "Form") {
        this.pictures.add(ref, drawOf(place, this.info));
        continue;
      }
      // A cell painted again from the same base would add the same draws, so it is followed once.
      // Forms are followed at each drawing.
      const key = `${ref} ${base}`;
      if (!matrix && this.#patterns.has(key)) continue;
      if (!matrix) this.#patterns.add(key);
      this.#follow(ref, object, place, chain, resources);
    }
  }

  #follow(ref: PDFRef, stream: PDFStream, base: Matrix, chain: readonly PDFRef[], parent: PDFDict): void {
    // A form that draws itself, directly or through others, stops here and uses up nothing.
    if (chain.includes(ref)) return;
    const resources = dictEntry(stream.dict, "Resources") ?? parent;
    if (chain.length >= MAX_NESTING || this.#left-- <= 0) {
      this.pictures.giveUp(resources);
      return;
    }
    // The form's own matrix applies before the place where it is drawn.
    const matrix = multiplyMatrices(matrixEntry(stream.dict), base);
    this.#draw(this.pictures.objectsOf(ref, stream, resources), matrix, [...chain, ref], resources);
  }

  #drawAnnotation(annotation: PDFDict): void {
    const looks = dictEntry(annotation, "AP");
    const normal = looks?.get(PDFName.of("N"));
    const states = this.document.context.lookup(normal);
    // The entry is either one appearance or a dictionary with one for each state. States that
    // share a stream are followed once, thanks to the set below.
    const refs = states instanceof PDFDict ? states.values().slice(0, MAX_STATES) : [normal];
    for (const ref of new Set(refs)) {
      const stream = this.document.context.lookup(ref);
      const resources = stream instanceof PDFStream ? dictEntry(stream.dict, "Resources") : null;
      if (!(ref instanceof PDFRef && stream instanceof PDFStream && resources)) continue;
      // Holds only the way from the turned box to the annotation; `#follow` puts the appearance's
      // own matrix in front.
      const base = appearanceMatrix(annotation, stream.dict);
      if (base) this.#follow(ref, stream, base, [], resources);
    }
  }
}

function drawnObjects(text: string, resources: PDFDict): DrawnObject[] {
  const matrices = new PictureMatrixFollower();
  const objects: DrawnObject[] = [];
  const patterns = new Set<PDFRef>();
  for (const operation of contentOps(text)) {
    matrices.follow(operation);
    const { op, operands } = operation;
    if (op === "Do") {
      const ref = resourceOf(resources, "XObject", operands[0]);
      if (ref instanceof PDFRef) objects.push({ ref, matrix: matrices.matrix });
    } else if (op === "scn" || op === "SCN") {
      // The name stands last, behind the colour numbers that an uncoloured pattern takes.
      const ref = resourceOf(resources, "Pattern", operands.at(-1));
      if (!(ref instanceof PDFRef) || patterns.has(ref)) continue;
      patterns.add(ref);
      const pattern = resources.context.lookup(ref);
      // Type 1 is a tiling pattern, which has content of its own; a shading has none to follow.
      if (pattern instanceof PDFStream && numberEntry(pattern.dict, "PatternType") === 1) {
        objects.push({ ref, matrix: null });
      }
    }
  }
  return objects;
}

/**
 * A picture fills this square of its space, whatever its number of pixels.
 */
const UNIT_SQUARE = { x1: 0, y1: 0, x2: 1, y2: 1 };

/** What a picture drawn with this matrix is on paper. */
export function drawOf(matrix: Matrix, info: PageInfo): ImageDraw {
  // The sides are measured along the picture's own axes, so turning it does not change them, while
  // the place is the upright box around it. With [200, 0, 0, 100, 50, 600] on a sheet 842 high
  // that `fromPage` leaves as it is, the sides are 200 and 100, left is 50 and top is 842 - 700 =
  // 142.
  const sheet = readerSpace(info);
  const shown = multiplyMatrices(matrix, sheet.fromPage);
  const [a, b, c, d] = shown;
  const area = transformRect(shown, UNIT_SQUARE);
  const place = { left: area.x1, top: sheet.height - area.y2, width: rectWidth(area), height: rectHeight(area) };
  const isKnown = Object.values(place).every(Number.isFinite);
  return { w: Math.hypot(a, b), h: Math.hypot(c, d), ...(isKnown && { at: { page: info.index + 1, ...place } }) };
}

/** Null for one that shows nothing. */
function appearanceMatrix(annotation: PDFDict, look: PDFDict): Matrix | null {
  const [rect, box] = [boxEntry(annotation, "Rect"), boxEntry(look, "BBox")];
  if (!rect || !box || entryOf(look, "Resources") === undefined) return null;
  const shown = transformRect(matrixEntry(look), box);
  // Without an area on both sides there is nothing to scale from or to.
  const hasArea = [rect, shown].every((area) => rectWidth(area) > 0 && rectHeight(area) > 0);
  return hasArea ? appearancePlacement(rect, box, matrixEntry(look)) : null;
}
