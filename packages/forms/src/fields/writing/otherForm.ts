import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { looksSigned } from "../../digital/verification/looksSigned";

/** Whether a file has a second description of its form (XFA) that it loses when the form is filled in. */
export function losesOtherForm(bytes: Uint8Array, objects = PdfObjects.open(bytes)): boolean {
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  return objects.dict(catalog?.entries.get("AcroForm"))?.entries.has("XFA") === true && !looksSigned(bytes);
}
