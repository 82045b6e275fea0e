import { blobByteReader, bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS, type RangedReaderLimits } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import type { ObjectLocation } from "@quorvel/pdf/files/ranged-reader/spans";
import { highestReference } from "@quorvel/pdf/library/looseReferences";
import { PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { highestReferenceIn } from "@quorvel/pdf/objects/reader/highestReference";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { Annotation } from "../../model/markupRecord";
import { OWN_XFDF_KEY } from "../ownKeys";
import { pause } from "../pauses";
import {
  isMarkupAnnotation,
  type MarkupEntry,
  markupEntries,
  ReplyTargets,
  SETTLED_ELEMENT,
  standInFor,
} from "../reading/markupEntries";
import { updateBytes, updateTarget } from "../writing/fileUpdate";
import { ownEntries, SUBTYPE_OF } from "../writing/markupEntries";
import type { MarkupWriteOptions } from "../writing/markupWriteOptions";
import { hasUnlisted } from "../writing/unlisted";
import { writeMarkupsInto } from "../writing/writeMarkupAnnotations";
import { DocumentChanges } from "./documentChanges";
import { ForeignObjects } from "./foreignObjects";
import { openMarkedPart } from "./markedPart";
import { SettledMarkups } from "./settledMarkups";

const MARKUP_UPDATE_LIMITS = {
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
): Promise<MarkupUpdate | null> {
  if (needsWholeFile(markups, options)) return null;
  return makeUpdate(file, markups, options, { held: null, open: () => openReader(file, MARKUP_FILE_LIMITS) }).catch(
    () => null,
  );
}

/**
 * As `markupUpdateByRange`, for a file in memory, of any size, where markups can also keep the looks and layers that
 * they have. Null also for a file that would go on holding markups that are to be left out. `reader` is one of the same
 * bytes.
 */
export function markupsAsUpdate(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
  reader?: RangedPdfReader | null,
): Promise<Uint8Array | null> {
  const open = async () => reader ?? openHeldFile(bytes);
  const made = makeUpdate(bytesAsBlob(bytes), markups, options, { held: bytes, open });
  return made.then((result) => result?.update ?? null).catch(() => null);
}

/** For a file in memory, of which everything may be read. */
export function openHeldFile(bytes: Uint8Array): Promise<RangedPdfReader | null> {
  return openReader(bytesAsBlob(bytes), NO_LIMITS);
}

function openReader(file: BlobLike, limits: Partial<RangedReaderLimits>): Promise<RangedPdfReader | null> {
  return RangedPdfReader.open(blobByteReader(file), limits);
}

const NO_LIMITS: Partial<RangedReaderLimits> = {
  ...MARKUP_FILE_LIMITS,
  maxBytes: Number.POSITIVE_INFINITY,
  maxReads: Number.POSITIVE_INFINITY,
  maxObjectBytes: Number.POSITIVE_INFINITY,
};

/** Taking over looks and layers, and leaving markups out for good, is the work of the whole-file writer. */
function needsWholeFile(markups: readonly Annotation[], options: MarkupWriteOptions): boolean {
  const { untouched, keepOwn, layerFrom, leftOut } = options;
  return (
    leftOut === true || markups.some((markup) => !untouched?.(markup) && (keepOwn?.(markup) || layerFrom?.(markup.id)))
  );
}

async function makeUpdate(
  file: BlobLike,
  markups: readonly Annotation[],
  options: MarkupWriteOptions,
  { held, open }: { readonly held: Uint8Array | null; readonly open: () => Promise<RangedPdfReader | null> },
): Promise<MarkupUpdate | null> {
  const reader = await open();
  const target = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !target) return null;
  await pause();
  const measuredPages = new Set(options.viewports?.keys());
  const { maxAnnotReads, maxPages, maxAppend } = MARKUP_UPDATE_LIMITS;
  const asRead = refsOf(markups, options);
  const { document, settled, intact } = await openMarkedPart(reader, target, {
    maxAnnotations: held ? Number.POSITIVE_INFINITY : maxAnnotReads,
    measuredPages,
    asRead,
    hiddenByLayer: options.hiddenByLayer,
    foreign: held && new ForeignObjects(held, reader),
    intactId: intactIds(markups, asRead, options, (num) => reader.locate(num)),
    looks: held ? "all" : "others",
    settledMarkups: (pages) => SettledMarkups.of(pages, markups, options, asRead),
  });
  await pause();
  // What was read under their numbers stands in the file beside what its table lists.
  for (const ref of [...settled.keys(), ...intact.keys()]) document.context.delete(ref);
  const changes = new DocumentChanges(document);
  // Only now, so that nothing is ever written in place of an annotation that wasn't read.
  for (const [ref, id] of settled) document.context.assign(ref, standInFor(id, document.context, true));
  for (const [ref, id] of intact) document.context.assign(ref, standInFor(id, document.context, false));
  await pause();
  const entries = withReturned(document, markupEntries(document), markups, asRead);
  if (options.isLater && lacksReadMarkup(entries, markups, options)) return null;
  if (!held && holdsForeignMarkup(entries, markups, options)) return null;
  if (options.leftOut && hasUnlisted(entries, new Set(markups.map(({ id }) => id)))) return null;

  await writeMarkupsInto(document, markups, options, entries);
  const highest = held ? highestReferenceOf(held, reader) : highestReference(document.context);
  const firstFree = Math.max(target.size, highest + 1);
  const { objects, pages, next } = await changes.collect(firstFree, (num) => reader.locate(num) === null);
  if (objects.length === 0) return { baseSize: target.fileSize, update: new Uint8Array() };
  const update = await updateBytes(target, objects, next);
  return !held && (pages > maxPages || update.length > maxAppend) ? null : { baseSize: target.fileSize, update };
}

/** Also of what wasn't read. */
function highestReferenceOf(bytes: Uint8Array, { hasPackedObjects }: RangedPdfReader): number {
  return hasPackedObjects ? PdfObjects.open(bytes).highestReference() : highestReferenceIn(bytes);
}

/**
 * Tells the markups whose annotations stay as another program wrote them. In a later file they may have been changed since,
 * unless they still stand where they were read, and those whose layer is asked for have to be looked into.
 */
function intactIds(
  markups: readonly Annotation[],
  asRead: ReadonlyMap<string, PDFRef>,
  { isLater, readSize = 0, layerFrom }: MarkupWriteOptions,
  locate: (num: number) => ObjectLocation | null,
): (page: number, ref: PDFRef) => string | null {
  const layerSources = new Set(markups.map(({ id }) => layerFrom?.(id)));
  const byRef = new Map<PDFRef, Annotation | null>();
  for (const markup of isLater && readSize === 0 ? [] : markups) {
    const ref = asRead.get(markup.id);
    if (ref) byRef.set(ref, byRef.has(ref) || layerSources.has(markup.id) ? null : markup);
  }
  const isAsRead = ({ objectNumber }: PDFRef) => {
    const place = isLater ? locate(objectNumber) : null;
    return !isLater || (place?.kind === "file" && place.offset < readSize);
  };
  return (page, ref) => {
    const markup = byRef.get(ref);
    return markup?.page === page && isAsRead(ref) ? markup.id : null;
  };
}

/** The objects of the markups that nobody changed, by their ids. */
function refsOf(markups: readonly Annotation[], { untouched, objectOf }: MarkupWriteOptions): Map<string, PDFRef> {
  const refs = new Map<string, PDFRef>();
  for (const markup of objectOf ? markups : []) {
    const [, num, gen = "0"] = (untouched?.(markup) && /^(\d+)R(\d*)$/.exec(objectOf?.(markup.id) ?? "")) || [];
    if (num) refs.set(markup.id, PDFRef.of(Number(num), Number(gen)));
  }
  return refs;
}

/** Adds the annotations that no page lists, because their markups were deleted and have come back since. */
function withReturned(
  document: PDFDocument,
  entries: MarkupEntry[],
  markups: readonly Annotation[],
  asRead: ReadonlyMap<string, PDFRef>,
): MarkupEntry[] {
  if (asRead.size === 0) return entries;
  const listed = new Set(entries.map(({ id }) => id));
  const returned = markups.flatMap(({ id, page }): MarkupEntry[] => {
    const ref = listed.has(id) ? undefined : asRead.get(id);
    const annotation = ref && document.context.lookup(ref);
    const isIntact =
      annotation instanceof PDFDict && isMarkupAnnotation(annotation) && !annotation.has(PDFName.of(OWN_XFDF_KEY));
    return isIntact ? [{ page, ref: ref!, annotation, id, givenId: id, own: null }] : [];
  });
  return [...entries, ...returned];
}

/** Whether a markup that is as it was read isn't like that in the file any more: it was changed or deleted in between. */
function lacksReadMarkup(
  entries: readonly MarkupEntry[],
  markups: readonly Annotation[],
  { untouched }: MarkupWriteOptions,
): boolean {
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const key = PDFName.of(OWN_XFDF_KEY);
  return markups.some((markup) => {
    if (!SUBTYPE_OF[markup.type] || !untouched?.(markup)) return false;
    const entry = byId.get(markup.id);
    if (!entry) return true;
    const isKnown = entry.own === null || entry.own.name === SETTLED_ELEMENT;
    return !isKnown && `${ownEntries(markup)[OWN_XFDF_KEY]}` !== `${entry.annotation.get(key)}`;
  });
}

/**
 * Whether the drawing changed or deleted a markup that another program wrote. Its look, which it may keep, isn't read here.
 */
function holdsForeignMarkup(
  entries: readonly MarkupEntry[],
  markups: readonly Annotation[],
  { heldIds, untouched }: MarkupWriteOptions,
): boolean {
  const replies = new ReplyTargets(entries);
  const staying = new Set(markups.filter((markup) => untouched?.(markup)).map(({ id }) => id));
  return entries.some((entry) => {
    const { annotation, id, givenId } = replies.reviewedBy(entry) ?? entry;
    const isHeld = !heldIds || heldIds.has(id) || heldIds.has(givenId);
    return isHeld && !staying.has(id) && !annotation.has(PDFName.of(OWN_XFDF_KEY));
  });
}
