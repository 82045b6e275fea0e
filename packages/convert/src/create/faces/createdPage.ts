/*
 * Collects the drawing operators of a PDF page as strings and writes them as one compressed
 * content stream at the end. Texts, fills, strokes and pictures are appended in call order, so
 * later ones cover earlier ones. Fonts and images are registered in the page's resources as they
 * are used, and the stream refers to them by the names given there.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { contentNumber, contentNumbers, PageResources, type Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import type { PDFDocument, PDFImage, PDFPage } from "@quorvel/pdf/library/pdfLibrary";
import type { Face } from "./faceSet";

export const BLACK_RGB: Rgb = [0, 0, 0];

interface TextLook {
  readonly size: number;
  readonly colour?: Rgb;
  /** Between the letters, in points. */
  readonly spacing?: number;
}

export interface PageStroke {
  readonly width: number;
  readonly colour: Rgb;
  readonly dash?: readonly number[];
}

type Place = readonly [x: number, y: number];

/** A page of a new PDF, in points from its lower left corner. What was drawn is in it once `finish` was called. */
export class CreatedPage {
  readonly #page: PDFPage;
  readonly #resources: PageResources;
  readonly #content: string[] = [];
  /** What the page's lines look like now. */
  #lastStroke: PageStroke | null = null;

  constructor(document: PDFDocument, width: number, height: number) {
    this.#page = document.addPage([width, height]);
    this.#resources = new PageResources(this.#page.node);
  }

  get isBlank(): boolean {
    return this.#content.length === 0;
  }

  resize(width: number, height: number): void {
    this.#page.setSize(width, height);
  }

  text(text: string, face: Face, x: number, y: number, { size, colour = BLACK_RGB, spacing = 0 }: TextLook): void {
    if (text === "") return;
    const font = `/${this.#resources.font(face.name, face.ref)} ${contentNumber(size)} Tf`;
    const gap = spacing === 0 ? "" : `${contentNumber(spacing)} Tc `;
    const shown = `${gap}${contentNumbers([x, y])} Td ${face.shown(text)} Tj`;
    // `Tc` outlives the text object, so spacing is set back to 0 or the next text would inherit
    // it.
    this.#content.push(`BT ${contentNumbers(colour)} rg ${font} ${shown}${gap && " 0 Tc"} ET`);
  }

  fill({ x1, y1, x2, y2 }: Rect, colour: Rgb): void {
    // `re` takes a corner and a size: a box from (10, 20) to (110, 70) becomes 10 20 100 50.
    this.#content.push(`${contentNumbers(colour)} rg ${contentNumbers([x1, y1, x2 - x1, y2 - y1])} re f`);
  }

  outline({ x1, y1, x2, y2 }: Rect, stroke: PageStroke): void {
    this.#stroke(`${contentNumbers([x1, y1, x2 - x1, y2 - y1])} re`, stroke);
  }

  line(places: readonly Place[], stroke: PageStroke): void {
    this.#stroke(places.map((place, at) => `${contentNumbers(place)} ${at === 0 ? "m" : "l"}`).join(" "), stroke);
  }

  #stroke(path: string, stroke: PageStroke): void {
    // Compared by identity: callers that pass the same object again save the operators, while an
    // equal but new object writes them once more. Pictures can't upset this, as they restore the
    // graphics state with `Q`.
    if (stroke !== this.#lastStroke) {
      const { width, colour, dash = [] } = stroke;
      this.#content.push(`${contentNumbers(colour)} RG ${contentNumber(width)} w [${contentNumbers(dash)}] 0 d`);
      this.#lastStroke = stroke;
    }
    this.#content.push(`${path} S`);
  }

  /** Over a box; mirrored where its width or height is negative. */
  picture(image: PDFImage, x: number, y: number, width: number, height: number): void {
    const name = this.#resources.add("XObject", "Picture", image.ref, true);
    // An image fills the unit square, which the matrix stretches to the box; `q` and `Q` keep that
    // matrix from what follows.
    this.#content.push(`q ${contentNumbers([width, 0, 0, height, x, y])} cm /${name} Do Q`);
  }

  finish(): void {
    const { node } = this.#page;
    // To be called once, after the last drawing: a second call would add the same content again.
    node.addContentStream(node.context.register(node.context.flateStream(this.#content.join("\n"))));
  }
}
