import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { ContentScanner, operatorCode } from "./contentScanner";
import { type ContentObjects, contentStreams, pageForms, storedSize } from "./pageStreams";

/** Lines that cross one another keep the browser busy for half a second when a path has so many of them. */
const MOST_STEPS = 2000;
/** Fewer bytes can't hold as many. */
const LEAST_BYTES = 4096;
const MOST_BYTES = 4 * 1024 * 1024;

const STEPS: ReadonlySet<number> = new Set(["l", "c", "v", "y", "re"].map(operatorCode));
/** They neither add to a path nor end it. */
const WITHIN_PATH: ReadonlySet<number> = new Set(["m", "h"].map(operatorCode));

/** Whether a page draws a path that may take the browser long, or one that can't be looked at. */
export function hasLongPath(objects: ContentObjects, page: PdfDict): boolean {
  return [...contentStreams(objects, page), ...pageForms(objects, page)].some((stream) => {
    if (storedSize(stream) < LEAST_BYTES) return false;
    const content = objects.streamData(stream, MOST_BYTES);
    return !content || holdsLongPath(content);
  });
}

function holdsLongPath(content: Uint8Array): boolean {
  const scanner = new ContentScanner(content);
  let steps = 0;
  for (let code = scanner.next(); code >= 0; code = scanner.next()) {
    if (code === 0) continue;
    scanner.clear();
    if (STEPS.has(code)) steps++;
    else if (!WITHIN_PATH.has(code)) steps = 0;
    if (steps > MOST_STEPS) return true;
  }
  return false;
}
