/*
 * Gathers from the bytes of a PDF what is needed to add objects after its end: the offset of the
 * last cross-reference section, a free object number, and the catalogue and first page as text.
 * targetOf opens the objects, follows the page tree with firstPage and writes dictionaries out
 * with entriesOf. Without a root reference, an offset or a page the result is null.
 */
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue, type PdfDict, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";

/** What a forger knows of a signed file. */
export interface Target {
  readonly bytes: Uint8Array;
  readonly length: number;
  /** Where its last cross-reference section starts. */
  readonly lastSection: number;
  /** The first object number that nothing uses. */
  readonly free: number;
  readonly root: PdfRef;
  /** The entries of the catalogue, and of the first page, as texts that end before ">>". */
  readonly catalogue: string;
  readonly page: PdfRef;
  readonly pageEntries: string;
  /** The page's content, where that is one stream. */
  readonly content: PdfRef | null;
  readonly contentEntries: string;
  readonly contentData: string;
}

export function targetOf(bytes: Uint8Array): Target | null {
  const objects = PdfObjects.open(bytes);
  const root = objects.trailer?.entries.get("Root");
  // Latin-1 gives one character for each byte, so the stream's byte offsets can cut this text
  // below.
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("latin1");
  // Without a match Number(undefined) is NaN, which the next line turns into null, as it does an
  // offset of 0.
  const lastSection = Number(/startxref\s+(\d+)\s+%%EOF\s*$/.exec(text.slice(-100))?.[1]);
  if (!isRefValue(root) || !lastSection) return null;
  const catalogue = objects.dict(root)!;
  const page = firstPage(objects, catalogue.entries.get("Pages"));
  if (!page) return null;
  const pageDict = objects.dict(page)!;
  const content = pageDict.entries.get("Contents");
  const stream = isRefValue(content) ? objects.dict(content) : undefined;
  return {
    bytes,
    length: bytes.length,
    lastSection,
    free: Math.max(objects.highestReference(), objects.objectNumbers().at(-1)!.num) + 1,
    root,
    catalogue: entriesOf(catalogue, ["Pages"]),
    page,
    pageEntries: entriesOf(pageDict, ["Contents"]),
    content: stream?.stream && isRefValue(content) ? content : null,
    contentEntries: stream?.stream ? entriesOf(stream, ["Length"]) : "",
    contentData: stream?.stream ? text.slice(stream.stream.start, stream.stream.end) : "",
  };
}

/**
 * Leaves out the named keys and the outer brackets, so a caller can add entries of its own.
 */
function entriesOf(dict: PdfDict, without: readonly string[]): string {
  const kept = [...dict.entries].filter(([key]) => !without.includes(key));
  const text = pdfValueText({ kind: "dict", entries: new Map(kept) });
  return Buffer.from(text, "latin1").toString("latin1").trim().replace(/^<</, "").replace(/>>$/, "");
}

/**
 * Goes depth first and takes the first node without a Kids array as the page, whatever its Type.
 * The depth limit ends a tree that refers to itself.
 */
function firstPage(objects: PdfObjects, node: PdfValue | undefined, depth = 0): PdfRef | null {
  const entries = objects.dict(node)?.entries;
  if (!isRefValue(node) || !entries || depth > 50) return null;
  const kids = objects.array(entries.get("Kids"));
  if (!kids) return node;
  for (const kid of kids) {
    const page = firstPage(objects, kid, depth + 1);
    if (page) return page;
  }
  return null;
}
