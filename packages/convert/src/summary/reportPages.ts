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

export interface ReportFonts {
  readonly regular: PDFFont;
  readonly bold: PDFFont;
}

export async function embedReportFonts(document: PDFDocument): Promise<ReportFonts> {
  return { regular: await document.embedFont("Helvetica"), bold: await document.embedFont("Helvetica-Bold") };
}

/** Measures text as it is drawn: letter by letter, without kerning. */
export function letterWidths(font: PDFFont, size: number): TextWidth {
  const widths = new Map<string, number>();
  return (text) => {
    let sum = 0;
    for (const letter of text) {
      let width = widths.get(letter);
      if (width === undefined) {
        width = font.widthOfTextAtSize(letter, size);
        widths.set(letter, width);
      }
      sum += width;
    }
    return sum;
  };
}

interface TextLook {
  readonly size: number;
  readonly colour: ReportColour;
  readonly bold?: boolean;
}

/** A page that text and rules are written on. They are in it once `finish` was called. */
export class ReportPage {
  readonly #page: PDFPage;
  readonly #fonts: ReportFonts;
  readonly #names: { readonly [font in keyof ReportFonts]: PDFName };
  readonly #content: string[] = [];

  constructor(page: PDFPage, fonts: ReportFonts) {
    this.#page = page;
    this.#fonts = fonts;
    const nameOf = ({ ref }: PDFFont) => page.node.newFontDictionary("F", ref);
    this.#names = { regular: nameOf(fonts.regular), bold: nameOf(fonts.bold) };
  }

  /** The text must be one that the standard fonts have. */
  write(text: string, x: number, y: number, { size, colour, bold }: TextLook): void {
    if (text === "") return;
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
