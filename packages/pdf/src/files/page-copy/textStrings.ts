import { isNameValue, isStringValue, type PdfName, type PdfString, type PdfValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";

export const utf8Encoder = new TextEncoder();

/** Whether a value is a name, and this very one when one is given. */
export function isName(value: PdfValue | undefined, name?: string): value is PdfName {
  return isNameValue(value) && (name === undefined || value.name === name);
}

/** The text of a string that is in UTF-16 behind its mark, or else Latin-1; null for any other value. */
export function pdfStringText(value: PdfValue | undefined): string | null {
  if (!isStringValue(value)) return null;
  const { bytes } = value;
  if (bytes[0] !== 0xfe || bytes[1] !== 0xff) return latin1Text(bytes);
  let text = "";
  for (let i = 2; i + 1 < bytes.length; i += 2) text += String.fromCharCode((bytes[i] << 8) | bytes[i + 1]);
  return text;
}

/** Printable ASCII as it is, any other text in UTF-16 behind its mark. */
export function pdfTextString(text: string): PdfString {
  if (/^[\x20-\x7e]*$/.test(text)) return { kind: "string", bytes: utf8Encoder.encode(text) };
  const bytes = new Uint8Array(2 + 2 * text.length);
  bytes.set([0xfe, 0xff]);
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    bytes.set([unit >> 8, unit & 0xff], 2 + 2 * i);
  }
  return { kind: "string", bytes };
}
