/*
 * Reads and writes what a PDF says of itself. Reading opens the file as it is, even when
 * encrypted, and gathers facts from the header, catalog, pages, fonts and information dictionary.
 * Writing changes the information dictionary first and then derives the XMP packet from it, so
 * that both agree; the old packet is edited where possible and otherwise replaced, with warnings
 * about what was lost. The helpers for the dictionary, the packet and the title preference change
 * the open document in place and leave saving to the caller.
 */
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Size } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { messageOf } from "@quorvel/core/messageOf";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFRef,
  PDFStream,
  loadPdfAsIs as readPdf,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { type FontListEntry, listFonts } from "../../content/fonts/listFonts";
import { decodedStreamBytes } from "../../content/streams/storedStreams";
import { literalString, textEntry } from "../../frame/dictionaryEntries";
import { loadPdf, MAX_INPUT_BYTES, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { setParents } from "../../frame/pageTree";
import { hasSignatureObjects, isSignedPdf } from "../../frame/signatures";
import { type PageInfo, pageInfoOf } from "../../sequence/pageGeometry";
import { encodePdfText, pdfDateText, pdfDateToXmp } from "./metadataText";
import { declaredPdfA, MAX_XMP_BYTES, type PdfAClaim, updateXmp, xmpPdfA } from "./xmp";

/** What a file says of itself. */
export interface DocProps {
  readonly pageCount: number;
  /** Of the first page as it is shown, in points. */
  readonly pageSize: Size | null;
  /**
   * Each page is compared with the first, not with its neighbour, so small differences can't add
   * up unnoticed.
   */
  readonly mixedSizes: boolean;
  /**
   * "unknown" when neither the header nor the catalog gives one.
   */
  readonly pdfVersion: string;
  readonly title?: string;
  readonly author?: string;
  readonly subject?: string;
  readonly keywords?: string;
  readonly producer?: string;
  readonly creator?: string;
  /** ISO dates. */
  readonly created?: string;
  readonly modified?: string;
  /** Whether viewers show the title in place of the file's name. */
  readonly displayDocTitle: boolean;
  /**
   * True for a declared mark, and also for a structure tree without one.
   */
  readonly tagged: boolean;
  /**
   * When true, the texts, dates, fonts and PDF/A claim are left out, and the title preference is
   * still read.
   */
  readonly encrypted: boolean;
  readonly signed: boolean;
  readonly pdfa?: PdfAClaim;
  readonly fonts: readonly FontListEntry[];
  readonly fontsTruncated: boolean;
}

/**
 * All fields are required because a write replaces all of them: an empty text deletes the entry
 * instead of leaving the old one.
 */
export type EditableProps = Required<Pick<DocProps, "title" | "author" | "subject" | "keywords" | "displayDocTitle">>;

/** Characters kept of each text. */
export const MAX_FIELD_CHARS = 4000;
/** Past it nobody reads a packet: a small stream can decode to gigabytes. */
const MAX_DECODED_PACKET = 67_108_864;
/** Of a packet that is too large to be edited, enough to find its claim. */
const PACKET_HEAD_BYTES = 65_536;
/**
 * The header is searched for within this many bytes, so a file with something before it still
 * gives its version.
 */
const HEADER_BYTES = 1024;
/** In points. */
const SIZE_TOLERANCE = 0.5;

export async function readDocProps(bytes: Uint8Array): Promise<DocProps> {
  if (bytes.length > MAX_INPUT_BYTES) throw new PagesError("size", "The PDF is too large to read here.");
  const document = await openToRead(bytes);
  const { catalog, isEncrypted: encrypted } = document;
  const sizes = pageInfoOf(document).map(shownSize);
  // A document without pages gives null here. The comparison below can then assert that it is set,
  // since it runs only for sizes that exist.
  const [first = null] = sizes;
  const differs = (size: Size) =>
    Math.abs(size.width - first!.width) > SIZE_TOLERANCE || Math.abs(size.height - first!.height) > SIZE_TOLERANCE;
  const preferences = dictEntry(catalog, "ViewerPreferences");
  const marks = dictEntry(catalog, "MarkInfo");
  // Strings and streams are still encrypted in a document opened this way, so nothing that depends
  // on their content is read.
  const pdfa = encrypted ? null : declaredPdfA(document);
  const { fonts, truncated } = encrypted ? { fonts: [], truncated: false } : listFonts(document);
  return {
    pageCount: sizes.length,
    pageSize: first,
    mixedSizes: sizes.some(differs),
    pdfVersion: versionOf(bytes, catalog),
    ...(encrypted ? {} : readInfo(infoDict(document))),
    displayDocTitle: preferences !== null && isTrue(preferences, "DisplayDocTitle"),
    tagged: (marks !== null && isTrue(marks, "Marked")) || entryOf(catalog, "StructTreeRoot") !== undefined,
    encrypted,
    signed: isSignedPdf(bytes) || hasSignatureObjects(document),
    ...(pdfa && { pdfa }),
    fonts,
    fontsTruncated: truncated,
  };
}

/** Encrypted files, too: their structure can be read. */
async function openToRead(bytes: Uint8Array): Promise<PDFDocument> {
  try {
    const document = await readPdf(bytes);
    setParents(document);
    return document;
  } catch (error) {
    // The library's message goes into the text for the user, and the original error stays attached
    // as the cause.
    const reason = messageOf(error);
    throw new PagesError("unreadable", `The PDF could not be read: ${reason}`, { cause: error });
  }
}

/** On paper: large sheets may count in units of several points. */
function shownSize({ width, height, userUnit }: PageInfo): Size {
  return { width: roundTo(width * userUnit, 2), height: roundTo(height * userUnit, 2) };
}

/** Of the header, or of the catalog where that names a later one. */
function versionOf(bytes: Uint8Array, catalog: PDFDict): string {
  const header = /%PDF-(\d\.\d)/.exec(latin1Text(bytes.subarray(0, HEADER_BYTES)))?.[1];
  const own = nameEntry(catalog, "Version");
  // Comparing as text is enough because both have one digit on each side of the point. With header
  // 1.4 and catalog 1.7 the catalog wins; with header 1.7 and catalog 1.4 the header stays.
  const isLater = own !== null && /^\d\.\d$/.test(own) && (!header || own > header);
  return isLater ? own : (header ?? "unknown");
}

function isTrue(dict: PDFDict, key: string): boolean {
  return entryOf(dict, key)?.toString() === "true";
}

/** What a document says of itself in plain entries. */
export function infoDict({ context }: PDFDocument): PDFDict | null {
  // The entry may be missing or point to something else. Both give null, and writers then call
  // addInfo, which puts a new dictionary in its place.
  const info = context.lookup(context.trailerInfo.Info);
  return info instanceof PDFDict ? info : null;
}

function readInfo(info: PDFDict | null): Partial<DocProps> {
  if (!info) return {};
  const text = (key: string) => textEntry(info, key) ?? undefined;
  // A missing date and one that can't be parsed both end up undefined, so callers can't tell them
  // apart.
  const date = (key: string) => pdfDateToXmp(text(key) ?? "") ?? undefined;
  return {
    title: text("Title"),
    author: text("Author"),
    subject: text("Subject"),
    keywords: text("Keywords"),
    producer: text("Producer"),
    creator: text("Creator"),
    created: date("CreationDate"),
    modified: date("ModDate"),
  };
}

export interface WrittenProps {
  readonly bytes: Uint8Array;
  /** Whether the XMP packet was written anew. */
  readonly xmpCreated: boolean;
  /** Sentences for the user. */
  readonly warnings: readonly string[];
}

export interface WriteOptions {
  readonly allowSigned?: boolean;
  readonly now?: Date;
}

/** Writes the properties where readers look for them: into the information dictionary, and into the XMP packet. */
export async function writeDocProps(
  bytes: Uint8Array,
  props: EditableProps,
  { allowSigned = false, now = new Date() }: WriteOptions = {},
): Promise<WrittenProps> {
  if (bytes.length > MAX_INPUT_BYTES) throw new PagesError("size", "The PDF is too large to change here.");
  const document = await loadPdf(bytes);
  // This stands before the first change. The bytes and the parsed objects are both searched, and
  // either finding is enough to refuse.
  if (!allowSigned && (isSignedPdf(bytes) || hasSignatureObjects(document))) {
    throw new PagesError("signed", "This drawing is signed: saving new properties invalidates its signatures.");
  }
  const info = infoDict(document) ?? addInfo(document);
  const texts = {
    title: cleanText(props.title),
    author: cleanText(props.author),
    subject: cleanText(props.subject),
    keywords: cleanText(props.keywords),
  };
  setText(info, "Title", texts.title);
  setText(info, "Author", texts.author);
  setText(info, "Subject", texts.subject);
  setText(info, "Keywords", texts.keywords);
  // The program that made the file keeps its credit; the name is filled in only where there was
  // none.
  if (!textEntry(info, "Producer")) setText(info, "Producer", "Quorvel");
  const modified = pdfDateText(now);
  info.set(PDFName.of("ModDate"), literalString(modified));
  setDisplaysTitle(document, props.displayDocTitle);

  // The old packet must be fetched before setPacket replaces it, as both the update and the
  // warnings need its text.
  const old = oldPacket(document);
  // Producer, creator and creation date are read back from the dictionary, after the changes
  // above, so the packet repeats what is stored there. A size that rules out editing is passed
  // along as the reason for a fresh packet.
  const { xml, created, reason } = updateXmp(
    old.text,
    {
      ...texts,
      producer: textEntry(info, "Producer") ?? undefined,
      creatorTool: textEntry(info, "Creator") ?? undefined,
      created: pdfDateToXmp(textEntry(info, "CreationDate") ?? ""),
      modified: pdfDateToXmp(modified)!,
    },
    old.isTooLarge ? "too large" : undefined,
  );
  setPacket(document, xml);
  // Without readable old text nothing is known to be lost, so a file that simply had no packet
  // gives no warning. The claim is looked up in the old text, which for an oversized packet is
  // only its head.
  const warnings = created && old.text !== null ? freshPacketWarnings(reason!, xmpPdfA(old.text)) : [];
  return { bytes: await savePdf(document), xmpCreated: created, warnings };
}

/**
 * Points the trailer at a new empty dictionary. One that was there is no longer reachable through
 * it, so callers look with infoDict first.
 */
export function addInfo({ context }: PDFDocument): PDFDict {
  const info = context.obj({});
  context.trailerInfo.Info = context.register(info);
  return info;
}

/**
 * Tabs and line breaks are kept, while the other control characters below the space, and delete,
 * are removed. XML 1.0 doesn't allow most of them, and these texts also go into the packet.
 */
function cleanText(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: that is what it takes out
  const clean = text.replace(/[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F]/g, "");
  // Cutting comes before trimming, so a space left at the cut is removed too and the result never
  // exceeds the limit.
  return clean.slice(0, MAX_FIELD_CHARS).trim();
}

function setText(info: PDFDict, key: string, text: string): void {
  if (text) info.set(PDFName.of(key), encodePdfText(text));
  else info.delete(PDFName.of(key));
}

/**
 * Switching off deletes the key, since viewers take a missing one as false. Other preferences are
 * untouched, and no dictionary is created just to say no.
 */
export function setDisplaysTitle({ catalog, context }: PDFDocument, displays: boolean): void {
  const key = PDFName.of("DisplayDocTitle");
  const preferences = dictEntry(catalog, "ViewerPreferences");
  if (!displays) preferences?.delete(key);
  else if (preferences) preferences.set(key, context.obj(true));
  else catalog.set(PDFName.of("ViewerPreferences"), context.obj({ DisplayDocTitle: true }));
}

interface OldPacket {
  /** Null when there is none that can be read; only its head when it is too large. */
  readonly text: string | null;
  readonly isTooLarge: boolean;
}

/**
 * Tells three cases apart: no usable stream gives null, a packet of editable size gives its whole
 * text, and a larger one gives its head with the flag set.
 */
function oldPacket({ catalog }: PDFDocument): OldPacket {
  const stream = entryOf(catalog, "Metadata");
  if (!(stream instanceof PDFStream)) return { text: null, isTooLarge: false };
  const decoded = decodedStreamBytes(stream, MAX_DECODED_PACKET);
  const isTooLarge = decoded !== null && decoded.length > MAX_XMP_BYTES;
  const read = isTooLarge ? decoded.subarray(0, PACKET_HEAD_BYTES) : decoded;
  // The decoder replaces malformed bytes instead of throwing, so a head cut in the middle of a
  // character is still readable.
  return { text: read && new TextDecoder().decode(read), isTooLarge };
}

/** In the place of the old one, so that nothing else has to change. */
export function setPacket({ catalog, context }: PDFDocument, xml: string): void {
  const key = PDFName.of("Metadata");
  // The stream is left uncompressed, so programs that scan a file for its packet can find it
  // without parsing the PDF.
  const packet = context.stream(new TextEncoder().encode(xml), { Type: "Metadata", Subtype: "XML" });
  const old = catalog.get(key);
  // Assigning to the existing reference keeps its object number. A missing entry, or one that
  // doesn't lead to a stream, gets a newly registered object instead.
  if (old instanceof PDFRef && context.lookup(old) instanceof PDFStream) context.assign(old, packet);
  else catalog.set(key, context.register(packet));
}

/**
 * The second sentence appears only if the old text made a PDF/A claim. For part 2 and conformance
 * B it reads "PDF/A-2B".
 */
function freshPacketWarnings(reason: string, claim: PdfAClaim | null): string[] {
  return [
    `The old XMP metadata was not edited in place (${reason}); it was written fresh, so other metadata it held is gone.`,
    ...(claim
      ? [
          `The PDF/A-${claim.part}${claim.conformance} claim is kept, but check the file again: ` +
            "extension schemas in the old metadata are gone.",
        ]
      : []),
  ];
}
