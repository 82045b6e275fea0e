import { isStandard, standardCode } from "@quorvel/annotations/drawing/appearance-stream/drawnLetters";
import { numbers } from "@quorvel/annotations/pdf/writtenEntries";
import { hexText } from "@quorvel/core/hexText";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";

/** What a text needs that is drawn with the standard fonts. */
export interface SignatureFont {
  /** Its name in the resources. */
  readonly name: string;
  readonly family: "Helvetica" | "Courier";
  readonly bold?: boolean;
}

export const PLAIN_SIGNATURE_FONT: SignatureFont = { name: "Helv", family: "Helvetica" };
export const BOLD_SIGNATURE_FONT: SignatureFont = { name: "HelvB", family: "Helvetica", bold: true };

export function fontEntry({ family, bold }: SignatureFont) {
  const BaseFont = bold ? `${family}-Bold` : family;
  return { Type: "Font", Subtype: "Type1", BaseFont, Encoding: "WinAnsiEncoding" };
}

/** The text as the standard fonts can show it. */
function shown(text: string): string {
  return [...text].map((char) => (char >= " " && isStandard(char) ? char : "?")).join("");
}

/** In points, for a size of one point. */
export function widthAtSizeOne(text: string, { family, bold }: SignatureFont): number {
  return standardTextWidth(shown(text), { family, bold, size: 1 }, { kern: false });
}

/** The operators that draw a line of text. */
export function standardTextOperators(text: string, font: SignatureFont, size: number, x: number, y: number): string {
  const codes = Uint8Array.from([...shown(text)], (char) => standardCode(char).charCodeAt(0));
  return `BT /${font.name} ${numbers([size])} Tf 1 0 0 1 ${numbers([x, y]).join(" ")} Tm <${hexText(codes)}> Tj ET`;
}

/** The operators of a drawing command with its figures before it. */
export function operators(figures: readonly number[], command: string): string {
  return `${numbers(figures).join(" ")} ${command}`;
}
