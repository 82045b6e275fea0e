import type { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import { isDictValue, isNameValue, isStringValue, type PdfDict, type PdfValue } from "../syntax/pdfValue";

const MAX_DEPTH = 64;

/** The value with its strings decrypted; `num` and `gen` are those of the object that holds it. */
export function decryptValue(crypt: StandardDecryptor, value: PdfValue, num: number, gen: number, depth = 0): PdfValue {
  if (isStringValue(value)) return { kind: "string", bytes: crypt.decryptString(num, gen, value.bytes) };
  if (depth > MAX_DEPTH) return value;
  const member = (inner: PdfValue) => decryptValue(crypt, inner, num, gen, depth + 1);
  if (Array.isArray(value)) return value.map(member);
  if (!isDictValue(value)) return value;
  const keepsContents = isSignatureDict(value);
  const entries = new Map<string, PdfValue>();
  for (const [key, inner] of value.entries) {
    entries.set(key, keepsContents && key === "Contents" ? inner : member(inner));
  }
  return { ...value, entries };
}

/** The Contents of a signature or time stamp are stored in the clear; an annotation with a stray ByteRange is none. */
export function isSignatureDict({ entries }: PdfDict): boolean {
  return Array.isArray(entries.get("ByteRange")) && !entries.has("Subtype") && isNameValue(entries.get("Filter"));
}
