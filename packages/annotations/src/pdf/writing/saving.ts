import { savePdf } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { markupUpdateInMemory } from "../save-update/markupUpdate";
import { dropUnreachableObjects } from "./objectGraph";
import type { MarkupWriteOptions } from "./options";
import { writeMarkupAnnotations } from "./writeMarkupAnnotations";

/** The whole file with the markups in it. */
export async function pdfWithMarkups(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<Uint8Array> {
  const document = await writeMarkupAnnotations(bytes, markups, options);
  if (options.leftOut) dropUnreachableObjects(document);
  return savePdf(document);
}

/**
 * What to append to the file for the markups to be in it; empty when nothing has changed. Null when the file can't be
 * updated, or would go on holding markups that are to be left out; writing the whole file then tells why.
 */
export function markupsAsUpdate(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<Uint8Array | null> {
  return markupUpdateInMemory(bytes, markups, options);
}
