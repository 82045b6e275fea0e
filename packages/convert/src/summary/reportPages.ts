import { isStandard } from "@quorvel/annotations/drawing/appearance-stream/drawnLetters";
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { type FormLine, TextForms } from "@quorvel/annotations/pdf/textForms";
import { colourFromPdf } from "@quorvel/core/geometry/colour";
import type { PDFDocument, PDFFont, PDFName, PDFPage } from "@quorvel/pdf/library/pdfLibrary";
import type { TextWidth } from "./reportTexts";

/** Red, green and blue from 0 to 1. */
export type ReportColour = readonly [number, number, number];

export const REPORT_COLOURS = {
  title: [0.05, 0.1, 0.25],
  heading: [0.1, 0.2, 0.4],
  text: [0.1, 0.1, 0.1],
  rowRule: [0.8, 0.83, 0.88],
  leftOut: [0.6, 0.1, 0.1],
  footer: [0.4, 0.45, 0.55],
} as const satisfies { readonly [use: string]: ReportColour };

/** What reports are written with: the standard fonts, and for letters that these lack our own. */
export class ReportFonts {
  private constructor(
    readonly regular: PDFFont,
    readonly bold: PDFFont,
    readonly forms: TextForms | null,
  ) {}

  /** `texts` are those that may have other letters. */
  static async for(
    document: PDFDocument,
    texts: readonly string[] = [],
    loadFont?: FontFileLoader | null,
  ): Promise<ReportFonts> {
    const lines = [...new Set(texts)].flatMap((text) => [lineOf(text, PLAIN), lineOf(text, { ...PLAIN, bold: true })]);
    const forms = await TextForms.for(document, lines, { loadFont });
    return new ReportFonts(await document.embedFont("Helvetica"), await document.embedFont("Helvetica-Bold"), forms);
  }

  /** A text on one line, with a question mark for each character that no font has. */
  drawable(text: string): string {
    const { font } = lineOf(text, PLAIN);
    const isDrawn = (letter: string) =>
      !/\p{Cc}/u.test(letter) && (isStandard(letter) || this.forms?.has(letter, font) === true);
    return Array.from(text.normalize("NFC").replace(/[\r\n\t]+/g, " "), (letter) =>
      isDrawn(letter) ? letter : "?",
    ).join("");
  }

  /** Measures text as it is drawn: letter by letter, without kerning. */
  widths(size: number, bold = false): TextWidth {
    const widths = new Map<string, number>();
    const font = bold ? this.bold : this.regular;
    return (text) => {
      let sum = 0;
      for (const letter of text) {
        let width = widths.get(letter);
        if (width === undefined) {
          const isForeign = this.forms?.isFor(letter);
          const look = { ...PLAIN, size, bold };
          width = isForeign ? this.forms!.width(lineOf(letter, look)) : font.widthOfTextAtSize(letter, size);
          widths.set(letter, width);
        }
        sum += width;
      }
      return sum;
    };
  }

  /** To be called once everything is written. */
  async finish(): Promise<void> {
    await this.forms?.write();
  }
}

interface TextLook {
  readonly size: number;
  readonly colour: ReportColour;
  readonly bold?: boolean;
}

const PLAIN: TextLook = { size: 10, colour: [0, 0, 0] };

function lineOf(text: string, { size, colour, bold = false }: TextLook): FormLine {
  return { text, font: { family: "Helvetica", size, bold, colour: colourFromPdf(colour) } };
}

/** A page that text and rules are written on. They are in it once `finish` was called. */
export class ReportPage {
  readonly #page: PDFPage;
  readonly #fonts: ReportFonts;
  readonly #names: { readonly [font in "regular" | "bold"]: PDFName };
  readonly #content: string[] = [];

  constructor(page: PDFPage, fonts: ReportFonts) {
    this.#page = page;
    this.#fonts = fonts;
    const nameOf = ({ ref }: PDFFont) => page.node.newFontDictionary("F", ref);
    this.#names = { regular: nameOf(fonts.regular), bold: nameOf(fonts.bold) };
  }

  /** The text must be one that the fonts have. */
  write(text: string, x: number, y: number, look: TextLook): void {
    if (text === "") return;
    const { size, colour, bold } = look;
    const { forms } = this.#fonts;
    if (forms?.isFor(text)) {
      const name = this.#page.node.newXObject("T", forms.form(lineOf(text, look)));
      this.#content.push(`q 1 0 0 1 ${rounded(x)} ${rounded(y)} cm ${name} Do Q`);
      return;
    }
    const face = bold ? "bold" : "regular";
    const place = `${this.#names[face]} ${size} Tf ${rounded(x)} ${rounded(y)} Td`;
    this.#content.push(`BT ${colour.join(" ")} rg ${place} ${this.#fonts[face].encodeText(text)} Tj ET`);
  }

  rule(from: number, to: number, y: number, thickness: number, colour: ReportColour): void {
    const [left, right, height] = [from, to, y].map(rounded);
    this.#content.push(`${colour.join(" ")} RG ${thickness} w ${left} ${height} m ${right} ${height} l S`);
  }

  finish(): void {
    const { node } = this.#page;
    node.addContentStream(node.context.register(node.context.flateStream(this.#content.join("\n"))));
  }
}

function rounded(value: number): number {
  return Math.round(value * 100) / 100;
}
