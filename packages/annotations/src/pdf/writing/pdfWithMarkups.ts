import { loadPdfAsIs, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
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

/** The file without what was replaced or deleted in it. Null for one that is too damaged to be written anew. */
export async function withoutFormerStates(bytes: Uint8Array): Promise<Uint8Array | null> {
  try {
    const document = await loadPdfAsIs(bytes);
    dropUnreachableObjects(document);
    return await savePdfAsIs(document);
  } catch (error) {
    console.warn("The file can't be written anew, so it would keep its former states:", error);
    return null;
  }
}
