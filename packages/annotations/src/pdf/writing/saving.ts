import { bytesAsBlob } from "@quorvel/pdf/files/byteRangeSources";
import { type PDFDocument, type PDFObject, type PDFRef, savePdf } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import type { Annotation } from "../../model/markupRecord";
import { type MarkupEntry, markupEntries, ReplyTargets } from "../reading";
import { updateBytes, updateTarget } from "./fileUpdate";
import { ContentComparison, dropUnreachableObjects } from "./objectGraph";
import type { MarkupWriteOptions } from "./options";
import { openForMarkups, writeMarkupAnnotations, writeMarkupsInto } from "./writeMarkupAnnotations";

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
 * updated, or would go on holding markups that are to be left out.
 */
export async function markupsAsUpdate(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<Uint8Array | null> {
  const reader = PdfObjects.open(bytes);
  const target = await updateTarget(bytesAsBlob(bytes), reader);
  if (!target) return null;
  const document = await openForMarkups(bytes, reader);
  const entries = markupEntries(document);
  if (options.leftOut && hasUnlisted(entries, new Set(markups.map(({ id }) => id)))) return null;

  const { context } = document;
  // Numbers that the file has freed are not to be used again.
  context.largestObjectNumber = Math.max(context.largestObjectNumber, target.size - 1);
  const isChanged = changesSince(document);
  await writeMarkupsInto(document, markups, options, entries);
  const changed = context.enumerateIndirectObjects().filter(isChanged);
  if (changed.length === 0) return new Uint8Array();
  const next = Math.max(context.largestObjectNumber + 1, target.size);
  const objects = changed.map(([ref, object]) => ({ num: ref.objectNumber, gen: ref.generationNumber, object }));
  return updateBytes(target, objects, next);
}

/** Tells from now on which objects have changed: pages and the catalog in their places, others by being replaced. */
function changesSince(document: PDFDocument): (entry: readonly [PDFRef, PDFObject]) => boolean {
  const { context, catalog } = document;
  const former = new Map(context.enumerateIndirectObjects());
  const dictionaries = [catalog, ...document.getPages().map(({ node }) => node)];
  const copies = new Map<PDFObject, PDFObject>(dictionaries.map((dictionary) => [dictionary, dictionary.clone()]));
  const comparison = new ContentComparison(context);
  return ([ref, object]) => former.get(ref) !== object || !comparison.same(copies.get(object) ?? object, object);
}

/** Whether a file holds the annotation of any markup but these. */
export function hasUnlistedMarkupAnnotations(document: PDFDocument, ids: ReadonlySet<string>): boolean {
  return hasUnlisted(markupEntries(document), ids);
}

function hasUnlisted(entries: readonly MarkupEntry[], ids: ReadonlySet<string>): boolean {
  const replies = new ReplyTargets(entries);
  return entries.some((entry) => {
    const { id, givenId } = replies.reviewedBy(entry) ?? entry;
    return !ids.has(id) && !ids.has(givenId);
  });
}
