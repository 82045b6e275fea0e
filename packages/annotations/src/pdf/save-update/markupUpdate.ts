import { type BlobLike, blobByteReader } from "@quorvel/pdf/files/byteRangeSources";
import { MARKUP_FILE_LIMITS, RangedPdfReader, type RangedReaderLimits } from "@quorvel/pdf/files/ranged-reader";
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { type MarkupEntry, markupEntries, OWN_XFDF_KEY, ReplyTargets } from "../reading";
import type { MarkupWriteOptions } from "../writing";
import { updateBytes, updateTarget } from "../writing/fileUpdate";
import { writeMarkupsInto } from "../writing/writeMarkupAnnotations";
import { DocumentChanges } from "./documentChanges";
import { openMarkedPart } from "./markedPart";

export const MARKUP_UPDATE_LIMITS = {
  /** Annotations looked at, on all pages together. */
  maxAnnotReads: 20_000,
  /** Pages that one update rewrites. */
  maxPages: 5000,
  /** Bytes of one update. */
  maxAppend: 67_108_864,
} as const;

export interface MarkupUpdate {
  /** The length that the file must still have when the update is appended to it. */
  readonly baseSize: number;
  /** Empty when nothing has changed. */
  readonly update: Uint8Array;
}

/**
 * What to append to a file for the markups to be in it, made from the few objects that they touch: the file is never read
 * whole. Null when no update can be made, for whatever reason; the caller then writes the whole file, which tells why.
 */
export async function markupUpdateByRange(
  file: BlobLike,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
  limits: Partial<RangedReaderLimits> = MARKUP_FILE_LIMITS,
): Promise<MarkupUpdate | null> {
  try {
    return await makeUpdate(file, markups, options, limits);
  } catch {
    return null;
  }
}

/** Taking over looks and layers, and leaving markups out for good, is the work of the whole-file writer. */
function needsWholeFile(markups: readonly Annotation[], { keepOwn, layerFrom, leftOut }: MarkupWriteOptions): boolean {
  return leftOut === true || markups.some((markup) => keepOwn?.(markup) || layerFrom?.(markup.id));
}

async function makeUpdate(
  file: BlobLike,
  markups: readonly Annotation[],
  options: MarkupWriteOptions,
  limits: Partial<RangedReaderLimits>,
): Promise<MarkupUpdate | null> {
  if (needsWholeFile(markups, options)) return null;
  const reader = await RangedPdfReader.open(blobByteReader(file), limits);
  const target = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !target) return null;
  const measuredPages = new Set(
    [...(options.viewports ?? [])].flatMap(([page, list]) => (list.length > 0 ? [page] : [])),
  );
  const { maxAnnotReads, maxPages, maxAppend } = MARKUP_UPDATE_LIMITS;
  const document = await openMarkedPart(reader, target, { maxAnnotations: maxAnnotReads, measuredPages });
  const entries = markupEntries(document);
  if (holdsForeignMarkup(entries, options)) return null;

  const changes = new DocumentChanges(document);
  await writeMarkupsInto(document, markups, options, entries);
  const { objects, pages, next } = changes.collect(Math.max(1, target.size), (num) => reader.locate(num) === null);
  if (objects.length === 0) return { baseSize: target.fileSize, update: new Uint8Array() };
  const update = updateBytes(target, objects, next);
  return pages > maxPages || update.length > maxAppend ? null : { baseSize: target.fileSize, update };
}

/** Whether the drawing holds markups that another program wrote. Their looks, which they may keep, aren't read here. */
function holdsForeignMarkup(entries: readonly MarkupEntry[], { heldIds }: MarkupWriteOptions): boolean {
  const replies = new ReplyTargets(entries);
  return entries.some((entry) => {
    const { annotation, id, givenId } = replies.reviewedBy(entry) ?? entry;
    const isHeld = !heldIds || heldIds.has(id) || heldIds.has(givenId);
    return isHeld && !annotation.has(PDFName.of(OWN_XFDF_KEY));
  });
}
