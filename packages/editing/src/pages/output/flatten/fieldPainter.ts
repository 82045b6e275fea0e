import { type FontFileLoader, pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { type PageResources, StandardFont } from "../pageDrawing";
import { EmbeddedTexts } from "./embeddedTexts";
import { arrangeFieldText, type FieldLines, markContent, textContent } from "./fieldDrawing";
import type { FieldLook, FieldText } from "./fieldLooks";
import { OwnFonts } from "./ownFonts";
import { placedNumbers } from "./placementMatrix";

/** Draws fields that have no look of their own. */
export class FieldPainter {
  readonly #letters: StandardFont;
  readonly #own: OwnFonts;
  #embedded: EmbeddedTexts | null = null;
  #signs: StandardFont | undefined;

  private constructor(private readonly document: PDFDocument) {
    this.#letters = new StandardFont(document, "Helvetica");
    this.#own = new OwnFonts(document, dictEntry(document.catalog, "AcroForm"));
  }

  /** `loadFont` is for letters that neither the form's fonts nor the standard ones have: the application's own, unless it is given. */
  static async for(
    document: PDFDocument,
    looks: readonly FieldLook[],
    loadFont: FontFileLoader | null = pdfFontFetcher(),
  ): Promise<FieldPainter> {
    const painter = new FieldPainter(document);
    const texts = looks.flatMap(({ text }) => (text && !painter.#fontFor(text) ? [embeddedLines(text)] : []));
    painter.#embedded = await EmbeddedTexts.for(document, texts, loadFont);
    return painter;
  }

  /** The font that the form gives to the field, or else the usual one; null when neither has all letters. */
  #fontFor({ font, lines }: FieldText) {
    const own = font === null ? null : this.#own.find(font);
    return [own, this.#letters].find(
      (font) => font && lines.every((line) => [...line].every((letter) => font.has(letter))),
    );
  }

  /** Null when no font has the letters of the field's value. */
  async draw({ turn, box, text, mark }: FieldLook, resources: () => PageResources): Promise<string | null> {
    const pieces = [turn ? `${placedNumbers(turn)} cm` : "", box];
    const font = text && this.#fontFor(text);
    if (text && font) {
      const name = resources().font(font === this.#letters ? "QvFlatHelv" : "QvFlatFont", font.ref);
      pieces.push(
        textContent(
          arrangeFieldText(text, (piece, size) => font.width(piece, size)),
          font,
          name,
        ),
      );
    } else if (text) {
      const form = await this.#embedded?.draw(embeddedLines(text), this.#letters);
      if (!form) return null;
      pieces.push(`/${resources().add("XObject", "QvFlat", form, true)} Do`);
    }
    if (mark) {
      this.#signs ??= new StandardFont(this.document, "ZapfDingbats");
      pieces.push(markContent(mark, this.#signs, resources().font("QvFlatZaDb", this.#signs.ref)));
    }
    return `q ${pieces.filter((piece) => piece !== "").join("\n")} Q`;
  }

  finish(): void {
    this.#embedded?.write();
  }
}

function embeddedLines(text: FieldText): FieldLines {
  return arrangeFieldText(text, (piece, size) => textWidth(piece, { family: "Helvetica", size }));
}
