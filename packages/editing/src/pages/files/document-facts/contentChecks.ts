import { entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { interpolationCuts } from "../../content/pictures/smoothedImages";
import type { ContentPart } from "../../content/rewriting/contentParts";
import { contentOps, MAX_CONTENT_OPS } from "../../content/streams/contentOps";
import { decodedStreamBytes, pageContentStreams } from "../../content/streams/storedStreams";
import { contentText } from "../../content/streams/streamTokens";
import type { Findings } from "./checkReport";

/** What is read of all content together: more than the largest sets of drawings have, since a file that isn't read whole fails. */
const MAX_SCANNED_BYTES = 1024 ** 3;
/** Of one stream, which is held in memory. */
const MAX_STREAM_BYTES = 256 * 1024 * 1024;

/** A colour set by inks stands as a "k" by itself, or names its colour space. */
const MAY_HOLD_INKS = /(?<![^\s\])>])[kK](?![^\s[(</%])|CMYK/;

/**
 * Finds the pages, forms and patterns whose content has pictures that are smoothed or, in a file that isn't meant for inks,
 * sets colours by them. What wasn't read is named as well.
 */
export function checkContent(
  document: PDFDocument,
  parts: readonly ContentPart[],
  { hasInks }: { readonly hasInks: boolean },
  findings: Findings,
): void {
  let left = MAX_SCANNED_BYTES;
  for (const part of parts) {
    const label = part.kind === "page" ? `page ${part.index + 1}` : `${part.ref}`;
    for (const stream of streamsOf(document, part)) {
      const bytes = decodedStreamBytes(stream, Math.min(left, MAX_STREAM_BYTES));
      left -= bytes?.length ?? 0;
      const text = bytes && contentText(bytes);
      if (text === null) findings.add("images", `${label} (not read)`);
      else if (interpolationCuts(text).length > 0) findings.add("images", `${label} (inline)`);
      if (hasInks) continue;
      const found = text === null ? "unread" : setsInks(text);
      if (found) findings.add("colour", found === "unread" ? `${label} (not read)` : label);
    }
  }
}

function streamsOf(document: PDFDocument, part: ContentPart): readonly PDFStream[] {
  return part.kind === "page" ? pageContentStreams(document, entryOf(part.page, "Contents")) : [part.stream];
}

function setsInks(text: string): boolean | "unread" {
  if (!MAY_HOLD_INKS.test(text)) return false;
  let operations = 0;
  for (const { op, operands, start, end } of contentOps(text)) {
    operations++;
    if (op === "k" || op === "K") return true;
    if ((op === "cs" || op === "CS") && operands[0] === "/DeviceCMYK") return true;
    if (
      op === "BI" &&
      /\/(?:CS|ColorSpace)\s*\/(?:Device)?CMYK\b/.test(text.slice(start, Math.min(end, start + 600)))
    ) {
      return true;
    }
  }
  return operations >= MAX_CONTENT_OPS && "unread";
}
