import { type PDFDocument, type PDFObject, type PDFRef, savePdf } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { type MarkupEntry, markupEntries, ReplyTargets } from "../reading";
import { lastSectionOf, updateBytes } from "./fileUpdate";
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
  const section = lastSectionOf(bytes);
  if (!section) return null;
  const document = await openForMarkups(bytes);
  const entries = markupEntries(document);
  if (options.leftOut && hasUnlisted(entries, new Set(markups.map(({ id }) => id)))) return null;

  const { context } = document;
  // Numbers that the file has freed are not to be used again.
  context.largestObjectNumber = Math.max(context.largestObjectNumber, section.size - 1);
  const isChanged = changesSince(document);
  await writeMarkupsInto(document, markups, options, entries);
  const changed = context.enumerateIndirectObjects().filter(isChanged);
  return changed.length > 0 ? updateBytes(bytes, section, context, changed) : new Uint8Array();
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
