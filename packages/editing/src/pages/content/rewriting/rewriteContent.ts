import { type PDFDocument, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes } from "../streams/storedStreams";
import { contentBytes, contentText } from "../streams/streamTokens";
import { type ContentPart, type PagePart, pageParts, partEntries, type StreamPart, streamParts } from "./contentParts";

/** More content than any page has that people can read. */
export const MAX_REWRITTEN_BYTES = 64 * 1024 * 1024;

/** Marks the streams of headers, watermarks and page numbers that were stamped onto a page. */
export const STAMP_MARK = PDFName.of("QuorvelStamp");

/**
 * Gives the new text of a part, or null to leave it as it is. A page that was stamped comes in several texts: each stamp by
 * itself, and what stands between them.
 */
export type ContentEdit = (text: string, part: ContentPart) => string | null;

/** Why a part was never handed to the edit. */
export type UnreadReason = "unreadable" | "too large";

export interface UnreadPart {
  readonly part: ContentPart;
  readonly reason: UnreadReason;
}

export interface RewrittenContent {
  readonly changed: readonly ContentPart[];
  readonly unread: readonly UnreadPart[];
}

/** Runs an edit over everything that draws: first the pages, then the forms, pattern cells and glyphs. */
export function rewriteContent(
  document: PDFDocument,
  edit: ContentEdit,
  maxBytes = MAX_REWRITTEN_BYTES,
): RewrittenContent {
  const changed: ContentPart[] = [];
  const unread: UnreadPart[] = [];
  const note = (part: ContentPart, result: boolean | UnreadReason) => {
    if (typeof result === "string") unread.push({ part, reason: result });
    else if (result) changed.push(part);
  };
  for (const part of pageParts(document)) note(part, rewritePage(document, part, edit, maxBytes));
  for (const part of streamParts(document)) note(part, rewriteStream(document, part, edit, maxBytes));
  return { changed, unread };
}

/** Content that is read and rewritten as one: a stamp, or a run of the page's own streams. */
interface Run {
  readonly entries: PDFObject[];
  readonly texts: string[];
  readonly stamp: PDFStream | null;
}

export function rewritePage(
  document: PDFDocument,
  part: PagePart,
  edit: ContentEdit,
  maxBytes = MAX_REWRITTEN_BYTES,
): boolean | UnreadReason {
  const runs = readRuns(document, part, maxBytes);
  if (typeof runs === "string") return runs;
  let isChanged = false;
  const contents = runs.flatMap(({ entries, texts, stamp }) => {
    const text = texts.join("\n");
    const edited = edit(text, part);
    if (edited === null || edited === text) return entries;
    isChanged = true;
    return [document.context.register(withContent(document, stamp, contentBytes(edited)))];
  });
  if (!isChanged) return false;
  part.page.set(PDFName.of("Contents"), contents.length === 1 ? contents[0] : document.context.obj(contents));
  return true;
}

function readRuns(document: PDFDocument, { page }: PagePart, maxBytes: number): Run[] | UnreadReason {
  const runs: Run[] = [];
  let left = maxBytes;
  for (const entry of partEntries(document, page.get(PDFName.of("Contents")))) {
    const stream = document.context.lookup(entry);
    if (!(stream instanceof PDFStream)) continue;
    const text = readStream(stream, left);
    if (text === "unreadable" || text === "too large") return text;
    left -= text.content.length;
    const stamp = stream.dict.has(STAMP_MARK) ? stream : null;
    const last = runs.at(-1);
    if (last && !last.stamp && !stamp) {
      last.entries.push(entry);
      last.texts.push(text.content);
    } else runs.push({ entries: [entry], texts: [text.content], stamp });
  }
  return runs;
}

function rewriteStream(
  document: PDFDocument,
  part: StreamPart,
  edit: ContentEdit,
  maxBytes: number,
): boolean | UnreadReason {
  const text = readStream(part.stream, maxBytes);
  if (typeof text === "string") return text;
  const edited = edit(text.content, part);
  if (edited === null || edited === text.content) return false;
  document.context.assign(part.ref, withContent(document, part.stream, contentBytes(edited)));
  return true;
}

function readStream(stream: PDFStream, maxBytes: number): { readonly content: string } | UnreadReason {
  const bytes = decodedStreamBytes(stream, maxBytes);
  if (bytes) return { content: contentText(bytes) };
  // What is larger decodes with a higher limit: only a few bytes more are ever asked for.
  return isLarger(stream, maxBytes) ? "too large" : "unreadable";
}

function isLarger(stream: PDFStream, maxBytes: number): boolean {
  return stream.getContentsSize() > maxBytes || decodedStreamBytes(stream, 2 * maxBytes + 1024) !== null;
}

const STORAGE_KEYS = ["Length", "Filter", "DecodeParms", "DL", "F", "FFilter", "FDecodeParms"].map((key) =>
  PDFName.of(key),
);

/** A packed stream of this content with the entries of another that don't tell how its own content was stored. */
export function withContent(document: PDFDocument, former: PDFStream | null, content: Uint8Array): PDFStream {
  const stream = document.context.flateStream(content);
  if (former) keepEntries(former, stream);
  return stream;
}

export function keepEntries(former: PDFStream, stream: PDFStream): void {
  for (const [key, value] of former.dict.entries()) if (!STORAGE_KEYS.includes(key)) stream.dict.set(key, value);
}
