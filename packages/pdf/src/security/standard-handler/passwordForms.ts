const MAX_PASSWORD_CHARS = 1024;
const MAX_PASSWORD_BYTES_R4 = 32;
export const MAX_PASSWORD_BYTES_R6 = 127;

/** RFC 3454 table B.1, the characters that count for nothing. */
const MAPPED_TO_NOTHING =
  /[\u{34f}\u{180b}-\u{180d}\u{fe00}-\u{fe0f}\u{ad}\u{1806}\u{200b}-\u{200d}\u{2060}\u{feff}]/gu;
/** RFC 3454 table C.1.2, the spaces that are no plain space. */
const MAPPED_TO_SPACE = /[\u{a0}\u{1680}\u{2000}-\u{200a}\u{202f}\u{205f}\u{3000}]/gu;

/** The mapping and normalisation of SASLprep (RFC 4013), without its checks. */
export function preparePassword(typed: string): string {
  return typed.replace(MAPPED_TO_NOTHING, "").replace(MAPPED_TO_SPACE, " ").normalize("NFKC");
}

/** The bytes that a typed password may stand for, in the order in which they are tried. */
export function passwordForms(typed: string, revision: number): Uint8Array[] {
  const text = typed.slice(0, MAX_PASSWORD_CHARS);
  if (revision <= 4) {
    const length = Math.min(text.length, MAX_PASSWORD_BYTES_R4);
    return [Uint8Array.from({ length }, (_, i) => text.charCodeAt(i))];
  }
  const prepared = preparePassword(text);
  const forms = revision === 5 || prepared === text ? [text] : [prepared, text];
  return forms.map((form) => new TextEncoder().encode(form).slice(0, MAX_PASSWORD_BYTES_R6));
}
