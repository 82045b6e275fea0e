import { inheritedResources } from "@quorvel/pdf/objects/inheritedResources";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";

/** What is read of a file's objects. */
export type ContentObjects = Pick<
  PdfObjects,
  "array" | "dict" | "name" | "number" | "rawStreamData" | "resolve" | "streamData" | "trailer"
>;

const MAX_STREAMS = 4096;
const DEFAULT_SIZE_LIMIT = 262_144;

/** The streams that make up a page's content, in order. */
export function contentStreams(objects: ContentObjects, page: PdfDict): PdfDict[] {
  const contents = page.entries.get("Contents");
  return streamsOf(objects, objects.array(contents) ?? [contents]);
}

/** The forms that a page's content may draw. */
export function pageForms(objects: ContentObjects, page: PdfDict): PdfDict[] {
  const forms = objects.dict(inheritedResources(objects, page)?.entries.get("XObject"));
  const streams = streamsOf(objects, forms ? [...forms.entries.values()] : []);
  return streams.filter((stream) => isForm(objects, stream));
}

export function isForm(objects: ContentObjects, stream: PdfDict): boolean {
  return objects.name(stream.entries.get("Subtype")) === "Form";
}

function streamsOf(objects: ContentObjects, values: readonly (PdfValue | undefined)[]): PdfDict[] {
  return values.slice(0, MAX_STREAMS).flatMap((value) => {
    const dict = objects.dict(value);
    return dict?.stream ? [dict] : [];
  });
}

export function storedSize({ stream }: PdfDict): number {
  return stream ? stream.end - stream.start : 0;
}

/** How many bytes, as stored, there are to draw on a page. Counting forms ends once the limit is reached. */
export function contentSize(objects: ContentObjects, page: PdfDict, limit = DEFAULT_SIZE_LIMIT): number {
  let size = contentStreams(objects, page).reduce((sum, stream) => sum + storedSize(stream), 0);
  if (size >= limit) return size;
  for (const form of pageForms(objects, page)) {
    size += storedSize(form);
    if (size >= limit) break;
  }
  return size;
}
