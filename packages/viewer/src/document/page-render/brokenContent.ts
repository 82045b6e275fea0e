import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { type InflateCompletion, InflateError, inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { inflated, isPlainFlate } from "../../rendering/coarse-pass/inflateAhead";
import { contentStreams } from "../../rendering/coarse-pass/pageStreams";
import type { RendererPage } from "../renderer/rendererLibrary";

/** Content that unpacks to more isn't checked to its end. */
const MAX_CHECKED_BYTES = 67_108_864;

/** An empty block. Some programs end with it, and never write the last one. */
const FLUSHED = [0, 0, 255, 255];

/** Whether what a page draws breaks off. The renderer draws the rest, and says nothing. */
export async function hasBrokenContent(objects: PdfObjects, { ref }: RendererPage): Promise<boolean> {
  const page = ref && objects.dict(objects.get(ref.num));
  if (!page) return false;
  for (const stream of contentStreams(objects, page)) if (await breaksOff(objects, stream)) return true;
  return false;
}

async function breaksOff(objects: PdfObjects, stream: PdfDict): Promise<boolean> {
  const data = isPlainFlate(objects, stream) ? objects.rawStreamData(stream) : null;
  if (!data?.length || (await inflated(data, MAX_CHECKED_BYTES, () => false))) return false;
  // The browser also refuses data that is all there, but has something behind it or a wrong checksum.
  const done: InflateCompletion = { complete: false, end: 0 };
  try {
    inflate(data, MAX_CHECKED_BYTES, done);
    return !done.complete && !FLUSHED.every((byte, index) => data.at(index - FLUSHED.length) === byte);
  } catch (error) {
    return !(error instanceof InflateError && error.isTooLarge);
  }
}
