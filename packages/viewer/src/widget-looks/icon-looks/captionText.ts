import type { CaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";

const MAX_READ = 480;
const MAX_CHARACTERS = 120;
/** In the place of a character that a font doesn't have. */
const QUESTION_MARK = 63;

/** One line that can be drawn, or null. `keepsAll` is for a font that has more characters than Latin-1. */
export function cleanCaption(text: string | null, keepsAll = false): string | null {
  const line = (text ?? "")
    .slice(0, MAX_READ)
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim();
  const caption = [...line].slice(0, MAX_CHARACTERS).join("");
  return (keepsAll ? caption : withLatin1Only(caption)) || null;
}

/** Question marks for all above U+00FF. The text of markups has a function of this name that writes out fractions too. */
export function withLatin1Only(text: string): string {
  return text.replace(/[\u{100}-\u{10ffff}]/gu, "?");
}

/** The string that shows a caption, in the codes of its font. */
export function captionOperand(caption: string, { embedded }: CaptionFont): string {
  if (!embedded?.codes) return pdfLiteralText(caption);
  const { codes, codeBytes = 1, mixedCodes } = embedded;
  const digits = [...caption].map((character) => {
    const code = codes.get(character.codePointAt(0)!) ?? 0;
    const bytes = mixedCodes ? (code > 255 ? 2 : 1) : codeBytes;
    return code
      .toString(16)
      .toUpperCase()
      .padStart(2 * bytes, "0");
  });
  return `<${digits.join("")}>`;
}

/** A literal string in ASCII, with its brackets. */
export function pdfLiteralText(text: string): string {
  const characters = [...text].map((character) => {
    if (/[\\()]/.test(character)) return `\\${character}`;
    const code = character.codePointAt(0)!;
    if (code >= 32 && code <= 126) return character;
    return `\\${(code > 255 ? QUESTION_MARK : code).toString(8).padStart(3, "0")}`;
  });
  return `(${characters.join("")})`;
}
