import { writeFaceObjects } from "@quorvel/annotations/pdf/faceObjects";
import { standardFaceResource } from "@quorvel/editing/content/fonts/standardFaces";
import { formatPdfName, formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import { freeResourceName, ownSubDictionary } from "@quorvel/editing/content/stream/pageContents";
import { type PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { hasArabicMarks } from "../textFaces/characterSets";
import { BLANK_WIDTH, encodeText, type FaceUse, faceRuns, wordsOf } from "../textFaces/faceUse";
import { markedShow } from "./markedShow";

/** The faces that new content of one page uses, by the names under which it selects them. */
export class PageFonts {
  readonly #names = new Map<FaceUse, string>();

  /** The resources must be the page's own: names are added to them. */
  constructor(
    private readonly document: PDFDocument,
    private readonly resources: PDFDict,
  ) {}

  /** For the `Tf` operator. */
  nameOf(use: FaceUse): string {
    const name = this.#names.get(use) ?? this.#register(use);
    this.#names.set(use, name);
    return name;
  }

  #register(use: FaceUse): string {
    if (use.kind === "standard") return standardFaceResource(this.document, this.resources, use.face);
    if (use.kind === "document") return this.#nameOfFont(use.ref, "QwD");
    use.written.ref ??= this.document.context.nextRef();
    return this.#nameOfFont(use.written.ref, "QwH");
  }

  /** Adds a font that is in no document yet. */
  add(prefix: string, font: PDFDict): string {
    return this.#nameOfFont(this.document.context.register(font), prefix);
  }

  #nameOfFont(ref: PDFRef, prefix: string): string {
    const fonts = ownSubDictionary(this.resources, "Font");
    const known = fonts.entries().find(([, font]) => font === ref);
    if (known) return known[0].decodeText();
    const name = freeResourceName(fonts, prefix);
    fonts.set(PDFName.of(name), ref);
    return name;
  }

  /** Operators that show a line where the text stands. Its face is selected already, and is so again afterwards. */
  show(use: FaceUse, text: string, size: number): string {
    const shows = faceRuns(use, text).map((run) => {
      const shown = showInOneFace(run.use, run.text, size);
      return run.use === use ? shown : `${this.select(run.use, size)} ${shown} ${this.select(use, size)}`;
    });
    return shows.join(" ");
  }

  /** As `show`, of words with their blanks, with more room after each of them. */
  showSpread(use: FaceUse, words: readonly string[], size: number, extra: number): string {
    const gap = formatPdfNumber((-extra / size) * 1000);
    const isPlain = words.every((word) => {
      return faceRuns(use, word).length === 1 && wordsOf(use, word).length === 1 && !hasArabicMarks(word);
    });
    if (!isPlain) return words.map((word) => this.show(use, word, size)).join(` [${gap}] TJ `);
    return `[${words.map((word) => `<${encodeText(use, word)}>`).join(` ${gap} `)}] TJ`;
  }

  select(use: FaceUse, size: number): string {
    return `${formatPdfName(this.nameOf(use))} ${formatPdfNumber(size)} Tf`;
  }

  /** To be called when all content is made: embedded faces hold the glyphs that it uses. */
  writeFaces(): void {
    for (const use of this.#names.keys()) {
      if (use.kind !== "face" || !use.written.ref) continue;
      writeFaceObjects(this.document.context, use.face.parts(), use.written.ref);
    }
  }
}

function showInOneFace(use: FaceUse, text: string, size: number): string {
  if (use.kind === "face" && hasArabicMarks(text)) return markedShow(use.face, text, size);
  const words = wordsOf(use, text).map((word) => `<${encodeText(use, word)}>`);
  return words.length === 1 ? `${words[0]} Tj` : `[${words.join(` ${-1000 * BLANK_WIDTH} `)}] TJ`;
}
