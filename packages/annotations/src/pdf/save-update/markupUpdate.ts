import { makeElement, serializeXml } from "@quorvel/core/xml/guardedXml";
import { type BlobLike, blobByteReader, bytesAsBlob } from "@quorvel/pdf/files/byteRangeSources";
import { MARKUP_FILE_LIMITS, RangedPdfReader, type RangedReaderLimits } from "@quorvel/pdf/files/ranged-reader";
import { type PDFContext, type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { OWN_XFDF_KEY } from "../ownKeys";
import { type MarkupEntry, markupEntries, ReplyTargets, SETTLED_ELEMENT } from "../reading";
import type { MarkupWriteOptions } from "../writing";
import { xmlValue } from "../writing/entries";
import { updateBytes, updateTarget } from "../writing/fileUpdate";
import { pause } from "../writing/pauses";
import { hasUnlisted } from "../writing/unlisted";
import { writeMarkupsInto } from "../writing/writeMarkupAnnotations";
import { DocumentChanges } from "./documentChanges";
import { openMarkedPart } from "./markedPart";
import { SettledMarkups } from "./settledMarkups";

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
  if (needsWholeFile(markups, options)) return null;
  return makeUpdate(file, markups, options, { limits, isHeld: false }).catch(() => null);
}

/**
 * The same for a file in memory, of any size, where markups can also keep the looks and layers that they have. Null also
 * for a file that would go on holding markups that are to be left out.
 */
export function markupsAsUpdate(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<Uint8Array | null> {
  const made = makeUpdate(bytesAsBlob(bytes), markups, options, { limits: NO_LIMITS, isHeld: true });
  return made.then((result) => result?.update ?? null).catch(() => null);
}

const NO_LIMITS: Partial<RangedReaderLimits> = {
  ...MARKUP_FILE_LIMITS,
  maxBytes: Number.POSITIVE_INFINITY,
  maxReads: Number.POSITIVE_INFINITY,
  maxObjectBytes: Number.POSITIVE_INFINITY,
};

/** Taking over looks and layers, and leaving markups out for good, is the work of the whole-file writer. */
function needsWholeFile(markups: readonly Annotation[], { keepOwn, layerFrom, leftOut }: MarkupWriteOptions): boolean {
  return leftOut === true || markups.some((markup) => keepOwn?.(markup) || layerFrom?.(markup.id));
}

async function makeUpdate(
  file: BlobLike,
  markups: readonly Annotation[],
  options: MarkupWriteOptions,
  { limits, isHeld }: { readonly limits: Partial<RangedReaderLimits>; readonly isHeld: boolean },
): Promise<MarkupUpdate | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), limits);
  const target = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !target) return null;
  await pause();
  const measuredPages = new Set(
    [...(options.viewports ?? [])].flatMap(([page, list]) => (list.length > 0 ? [page] : [])),
  );
  const { maxAnnotReads, maxPages, maxAppend } = MARKUP_UPDATE_LIMITS;
  const { document, settled } = await openMarkedPart(reader, target, {
    maxAnnotations: isHeld ? Number.POSITIVE_INFINITY : maxAnnotReads,
    measuredPages,
    // Another program's picture goes on with its stamp.
    looks: isHeld ? "all" : markups.some(({ type }) => type === "stamp") ? "stamps" : "none",
    settledMarkups: (pages) => SettledMarkups.of(pages, markups, options),
  });
  await pause();
  const changes = new DocumentChanges(document);
  // Only now, so that nothing is ever written in place of an annotation that wasn't read.
  for (const [ref, id] of settled) document.context.assign(ref, settledAnnotation(document.context, id));
  await pause();
  const entries = markupEntries(document);
  if (!isHeld && holdsForeignMarkup(entries, options)) return null;
  if (options.leftOut && hasUnlisted(entries, new Set(markups.map(({ id }) => id)))) return null;

  await writeMarkupsInto(document, markups, options, entries);
  const { objects, pages, next } = changes.collect(Math.max(1, target.size), (num) => reader.locate(num) === null);
  if (objects.length === 0) return { baseSize: target.fileSize, update: new Uint8Array() };
  const update = await updateBytes(target, objects, next);
  return !isHeld && (pages > maxPages || update.length > maxAppend) ? null : { baseSize: target.fileSize, update };
}

function settledAnnotation(context: PDFContext, id: string): PDFDict {
  return context.obj({ [OWN_XFDF_KEY]: xmlValue(serializeXml(makeElement(SETTLED_ELEMENT, [["name", id]]))) });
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
