import { savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import type { MarkupWriteOptions } from "./markupWriteOptions";
import { dropUnreachableObjects } from "./objectGraph";
import { writeMarkupAnnotations } from "./writeMarkupAnnotations";

/** The whole file with the markups in it. */
export async function pdfWithMarkups(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<Uint8Array> {
  const document = await writeMarkupAnnotations(bytes, markups, options);
  if (options.leftOut) dropUnreachableObjects(document);
  return savePdfAsIs(document);
}
