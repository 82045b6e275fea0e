import { isStandard, standardCode } from "@quorvel/annotations/drawing/appearance-stream/drawnLetters";
import { FaceWriter } from "@quorvel/annotations/pdf/faceObjects";
import { numbers } from "@quorvel/annotations/pdf/writtenEntries";
import type { SignatureFontFiles } from "@quorvel/core/bridge/signing";
import { hexText } from "@quorvel/core/hexText";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";

export interface SignatureFont {
  /** Its name in the resources. */
  readonly name: string;
  readonly family: "Helvetica" | "Courier";
  readonly bold?: boolean;
}

export const PLAIN_SIGNATURE_FONT: SignatureFont = { name: "Helv", family: "Helvetica" };
export const BOLD_SIGNATURE_FONT: SignatureFont = { name: "HelvB", family: "Helvetica", bold: true };

/**
 * Writes all texts of one signing. With font files the document holds what it shows, as archives demand, and names keep
 * letters such as "Ł". Without them the standard fonts have to do, whose letters are those of Western Europe.
 */
export class SignaturePen {
  readonly #faces: { readonly plain: EmbeddedFace; readonly bold: EmbeddedFace } | null;
  readonly #writer: FaceWriter;

  constructor(
    readonly document: PDFDocument,
    files?: SignatureFontFiles,
  ) {
    this.#writer = new FaceWriter(document.context);
    this.#faces = files
      ? {
          plain: new EmbeddedFace(readTrueType(files.plain), PLAIN_SIGNATURE_FONT.name),
          bold: new EmbeddedFace(readTrueType(files.bold), BOLD_SIGNATURE_FONT.name),
        }
      : null;
  }

  /** In points, for a size of one point. */
  widthAtSizeOne(text: string, font: SignatureFont): number {
    const face = this.#faceOf(font);
    if (face) return face.width(this.#shown(text, font)) / 1000;
    const { family, bold } = font;
    return standardTextWidth(this.#shown(text, font), { family, bold, size: 1 }, { kern: false });
  }

  /** The operators that draw a line of text. */
  line(text: string, font: SignatureFont, size: number, x: number, y: number): string {
    const face = this.#faceOf(font);
    const shown = this.#shown(text, font);
    const codes =
      face?.encode(shown) ?? hexText(Uint8Array.from([...shown], (char) => standardCode(char).charCodeAt(0)));
    const name = face?.resourceName ?? font.name;
    return `BT /${name} ${numbers([size])} Tf 1 0 0 1 ${numbers([x, y]).join(" ")} Tm <${codes}> Tj ET`;
  }

  /** The font resources of a stream whose lines are written. */
  resources(fonts: readonly SignatureFont[]) {
    if (!this.#faces) return Object.fromEntries(fonts.map((font) => [font.name, standardEntry(font)]));
    const used = Object.values(this.#faces).filter(({ isUsed }) => isUsed);
    return Object.fromEntries(used.map((face) => [face.resourceName, this.#writer.refOf(face)]));
  }

  /** Puts the faces into the document, once all lines are written. */
  finish(): void {
    this.#writer.write();
  }

  #faceOf({ bold }: SignatureFont): EmbeddedFace | null {
    return this.#faces && (bold ? this.#faces.bold : this.#faces.plain);
  }

  #shown(text: string, font: SignatureFont): string {
    const face = this.#faceOf(font);
    const has = (char: string) => (face ? face.hasAll(char) : isStandard(char));
    return [...text.normalize("NFC")].map((char) => (char >= " " && has(char) ? char : "?")).join("");
  }
}

function standardEntry({ family, bold }: SignatureFont) {
  const BaseFont = bold ? `${family}-Bold` : family;
  return { Type: "Font", Subtype: "Type1", BaseFont, Encoding: "WinAnsiEncoding" };
}

/** The operators of a drawing command with its figures before it. */
export function operators(figures: readonly number[], command: string): string {
  return `${numbers(figures).join(" ")} ${command}`;
}
