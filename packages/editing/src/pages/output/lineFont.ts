import type { MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { type FormLine, type TextFormOptions, TextForms } from "@quorvel/annotations/pdf/textForms";
import { colourFromPdf } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import type { PDFDocument, PDFRef, StandardFonts } from "@quorvel/pdf/library/pdfLibrary";
import { contentNumbers, type ShownText, StandardFont, textOperators, turn } from "./pageDrawing";

export interface ShownLine extends Omit<ShownText, "font"> {
  /** Gives what the page calls a form. */
  readonly form: (ref: PDFRef) => string;
}

const BLACK = [0, 0, 0] as const;

/** A standard font that draws single lines in any language: our own fonts stand in for the letters that it lacks. */
export class LineFont {
  readonly #font: StandardFont;

  private constructor(
    document: PDFDocument,
    private readonly name: `${StandardFonts}`,
    private readonly forms: TextForms | null,
  ) {
    this.#font = new StandardFont(document, name);
  }

  /** `texts` are all that may be drawn, in whole or in parts. */
  static async for(
    document: PDFDocument,
    name: `${StandardFonts}`,
    texts: readonly string[],
    options?: TextFormOptions,
  ): Promise<LineFont> {
    const lines = texts.map((text) => lineOf(name, { text, size: 10, colour: BLACK }));
    return new LineFont(document, name, await TextForms.for(document, lines, options));
  }

  get ref(): PDFRef {
    return this.#font.ref;
  }

  /** With a question mark for what no font has. Some systems write names with each accent behind its letter. */
  drawable(typed: string): string {
    const text = typed.normalize("NFC");
    const { forms } = this;
    if (!forms?.isFor(text)) return this.#font.drawable(text);
    const { font } = lineOf(this.name, { text, size: 10, colour: BLACK });
    return forms.drawable(text, font);
  }

  width(text: string, size: number): number {
    if (!this.forms?.isFor(text)) return this.#font.width(text, size);
    return this.forms.width(lineOf(this.name, { text, size, colour: BLACK }));
  }

  ascent(size: number): number {
    return this.#font.ascent(size);
  }

  /** The operators that show a line that is `drawable`. */
  shown({ form, ...line }: ShownLine): string {
    if (!this.forms?.isFor(line.text)) return textOperators({ ...line, font: this.#font });
    const { x, y, angle = 0 } = line;
    const place = `${contentNumbers([...turn(angle)], 6)} ${contentNumbers([x, y])}`;
    return `q ${place} cm /${form(this.forms.form(lineOf(this.name, line)))} Do Q`;
  }

  /** To be called once all lines are drawn. */
  async finish(): Promise<void> {
    await this.forms?.write();
  }
}

function lineOf(name: string, { text, size, colour }: Pick<ShownLine, "text" | "size" | "colour">): FormLine {
  return { text, font: fontLike(name, size, colourFromPdf(colour)) };
}

/** What `TextForms` set a line in that is to look like a standard font. */
export function fontLike(name: string, size: number, colour: Colour): MarkupFont {
  const [bold, italic] = [/Bold/, /Oblique|Italic/].map((style) => style.test(name));
  return { family: name.replace(/-.*/, ""), size, colour, bold, italic };
}
