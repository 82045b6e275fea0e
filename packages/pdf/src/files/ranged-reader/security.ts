/*
 * Opens a tiny file made of nothing but the trailer's encryption entries, so that PdfObjects can
 * try the password without the rest of the document. The entries are kept next to the handler
 * because openSmallFile repeats them in the trailers it writes.
 */
import { PdfObjects } from "../../objects/reader";
import { isDictValue, isRefValue } from "../../objects/syntax";
import { pdfValueText } from "../../security/document-security/pdfValueText";
import { type ObjectSpan, writeMinimalPdf } from "../page-extract/minimalPdf";
import { readSpan } from "./spans";
import type { RangedReaderState, SmallFileSecurity } from "./state";

/** Null when the password doesn't open the file, or its security can't be read. */
export async function fetchSecurity(state: RangedReaderState, password: string): Promise<SmallFileSecurity | null> {
  const encrypt = state.trailer?.entries.get("Encrypt");
  const id = state.trailer?.entries.get("ID");
  const objects = new Map<number, ObjectSpan>();
  if (isRefValue(encrypt)) {
    const span = await readSpan(state, encrypt.num, state.limits.maxObjectBytes);
    if (!span) return null;
    objects.set(encrypt.num, span);
  } else if (!isDictValue(encrypt)) {
    return null;
  }
  const trailer = `/Encrypt ${pdfValueText(encrypt)}${id === undefined ? "" : ` /ID ${pdfValueText(id)}`}`;
  // Size has to be one above the highest object number: `/Encrypt 12 0 R` gives 13, a dictionary
  // written straight into the trailer gives 1.
  const size = isRefValue(encrypt) ? encrypt.num + 1 : 1;
  const file = PdfObjects.open(writeMinimalPdf(objects, `/Size ${size} ${trailer}`), { password });
  const handler = file.security()?.handler;
  return handler ? { objects, trailer, handler } : null;
}
