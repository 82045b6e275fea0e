/*
 * Replaces image objects of a PDF with smaller streams under the same reference, so whatever
 * points to a picture needs no change. Each picture passes cheap checks first, is then decoded to
 * plain 8-bit pixels and handed to recompress, which gives new bytes or a reason. The outcome is a
 * bare reason, a kept reason or new bytes, and that shape decides whether the picture's bytes
 * count in the report. One PictureWork and one PictureReport serve the whole run, inline pictures
 * included, so budgets and totals carry on from picture to picture. Listing the pictures uses the
 * same search but changes nothing.
 */
import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { Size } from "@quorvel/core/geometry/geometry";
import { type PDFDocument, PDFName, type PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../../frame/collectGarbage";
import { keepEntries } from "../rewriting/rewriteContent";
import { filtersOf } from "../streams/storedStreams";
import { DrawnPictures } from "./drawnPictures";
import { optimiseInlineImages } from "./inlineImages";
import { countJpegScans, decodeJpeg, MAX_PIXELS } from "./jpeg";
import { LARGE_PIXELS, readReduced } from "./largePictures";
import { unpackRows } from "./packedPixels";
import {
  componentsOf,
  decodeParameters,
  jpegTransform,
  MAX_SCAN_PIXELS,
  maskReason,
  type PictureFacts,
  pictureFacts,
  type Reason,
  sizeReason,
} from "./pictureFacts";
import { type DownsampleOptions, type ImageDetail, type ImageResult, PictureReport } from "./pictureReport";
import { drawnDpi, isTooFine, PictureWork, type Recompressed, recompress, reducedSize } from "./recompression";
import { type Pixels, resized } from "./resizePixels";

/**
 * scanImages ends its list here, while optimiseImages still counts each further picture and
 * reports it as skipped.
 */
const MAX_IMAGES = 4000;

export interface ScannedImage {
  /** Its object, "12 0". */
  readonly id: string;
  /** In pixels; 0 when missing. */
  readonly width: number;
  readonly height: number;
  /** As it is stored. */
  readonly bytes: number;
  /** 3 for colours, 1 for grey, 0 for anything else. */
  readonly comps: 0 | 1 | 3;
  readonly filter: "JPEG" | "Flate" | "other";
  /** The lowest at which it is drawn. */
  readonly dpi?: number;
}

/** The pictures of a document, which is only read. */
export function scanImages(document: PDFDocument): ScannedImage[] {
  const drawn = new DrawnPictures(document);
  return pictureObjects(document)
    .slice(0, MAX_IMAGES)
    .map(([ref, stream]) => {
      const { dict } = stream;
      const [width, height] = [numberEntry(dict, "Width") ?? 0, numberEntry(dict, "Height") ?? 0];
      const dpi = drawnDpi(width, height, drawn.drawsOf(ref));
      const [filter, ...others] = filtersOf(dict);
      // A chain of filters counts as "other" even if one of them is DCTDecode, because the stored
      // bytes are then not a plain JPEG.
      const kind = others.length > 0 ? "" : filter;
      return {
        id: idOf(ref),
        width,
        height,
        bytes: stream.getContentsSize(),
        comps: componentsOf(dict, dict.get(PDFName.of("ColorSpace"))) ?? 0,
        filter: kind === "DCTDecode" ? "JPEG" : kind === "FlateDecode" ? "Flate" : "other",
        ...(Number.isFinite(dpi) && { dpi }),
      };
    });
}

function pictureObjects({ context }: PDFDocument): [PDFRef, PDFStream][] {
  return context.enumerateIndirectObjects().filter((entry): entry is [PDFRef, PDFStream] => {
    return entry[1] instanceof PDFStream && nameEntry(entry[1].dict, "Subtype") === "Image";
  });
}

const idOf = ({ objectNumber, generationNumber }: PDFRef) => `${objectNumber} ${generationNumber}`;

/** Makes the pictures of a document smaller where they are finer than anybody sees, or badly packed. */
export async function optimiseImages(document: PDFDocument, options: DownsampleOptions = {}): Promise<ImageResult> {
  const work = new PictureWork(options);
  const report = new PictureReport();
  const drawn = new DrawnPictures(document);
  const noteDone = async () => {
    options.onProgress?.(report.images, report.images);
    await yieldToLoop();
  };
  // The search returns a new array, so assigning objects within the loop does not disturb the
  // walk.
  for (const [ref, stream] of pictureObjects(document)) {
    report.images++;
    const outcome = report.images > MAX_IMAGES ? "more than the image limit" : optimised(stream, ref, drawn, work);
    const isChanged = typeof outcome === "object" && "bytes" in outcome;
    if (isChanged) document.context.assign(ref, newStream(document, stream, outcome));
    // The variable still holds the former stream, so the size before is that of the old bytes even
    // when the reference now leads to the new ones.
    const [detail, wasDecoded] = detailOf(ref, stream, drawn, outcome);
    report.add(detail, wasDecoded);
    await noteDone();
  }
  if (options.inline && (await optimiseInlineImages(document, work, report, noteDone))) collectGarbage(document);
  return report.result(options.details === true);
}

/** Why a picture that was decoded stays as it is. */
interface KeptPicture {
  readonly kept: Reason;
}

type Outcome = Recompressed | KeptPicture | Reason;

/**
 * Goes from cheap checks to costly ones. The decode budget is taken only after the other limits
 * have passed, so a picture turned away earlier uses none of it.
 */
function optimised(stream: PDFStream, ref: PDFRef, drawn: DrawnPictures, work: PictureWork): Outcome {
  const { dict } = stream;
  const storedLength = stream.getContentsSize();
  // Also ensures that both sides are whole and above zero, which pictureFacts takes for granted
  // when it reads them.
  const badSize = sizeReason(numberEntry(dict, "Width"), numberEntry(dict, "Height"), MAX_SCAN_PIXELS);
  if (badSize) return badSize;
  if (storedLength < work.minBytes) return "already small";
  if (work.isOutOfTime) return "time limit reached";
  const facts = maskReason(dict) ?? pictureFacts(dict);
  if (typeof facts === "string") return facts;
  const { width, height, comps, bits, kind, palette } = facts;
  const draws = drawn.drawsOf(ref);
  if (draws.length === 0) return "not drawn directly by a page";
  const dpi = drawnDpi(width, height, draws);
  // Only large pictures that are also too fine are shrunk while they are read; smaller ones are
  // decoded whole and left to recompress.
  const isReduced = width * height > LARGE_PIXELS && isTooFine(dpi, work);
  const size = isReduced ? reducedSize(facts, dpi, work) : facts;
  // Tests the size after the reduction, so a scan above MAX_PIXELS can still pass if it is shrunk
  // on reading.
  if (size.width * size.height > MAX_PIXELS) return "larger than the pixel limit";
  // A colour picture of 600 by 400 with 8 bits takes 600 * 400 * 3 * 8 / 8 = 720,000 bytes. With a
  // palette, comps stands for the colours that the numbers expand to.
  if (!work.takeBytes((size.width * size.height * comps * bits) / 8)) return "decode budget used up";
  // Returned as kept although nothing was decoded, so its stored length enters both byte totals.
  if (kind === "JPEG" && comps === 1 && !isTooFine(dpi, work)) return { kept: "grey JPEG kept" };
  const pixels = isReduced ? decodedSmaller(stream, facts, size, work) : decoded(stream, facts);
  if (typeof pixels === "string") return { kept: pixels };
  const isOddlyStored = bits === 16 || palette !== null;
  const result = recompress(pixels, { dpi, storedLength, isOddlyStored, isReduced }, work);
  return typeof result === "string" ? { kept: result } : result;
}

/**
 * Tries the reader that works in rows first. If that fails for a JPEG while time is left, the
 * picture is decoded whole and then resized, provided that its full size is within MAX_PIXELS.
 */
function decodedSmaller(stream: PDFStream, facts: PictureFacts, size: Size, work: PictureWork): Pixels | Reason {
  const isOutOfTime = () => work.isOutOfTime;
  const pixels = readReduced(stream, facts, size, (rows) => plainRows(rows, facts), isOutOfTime);
  if (typeof pixels !== "string" || facts.kind !== "JPEG" || work.isOutOfTime) return pixels;
  if (facts.width * facts.height > MAX_PIXELS) {
    // Several scans explain why the rows could not be read one by one, so the size is named as the
    // reason; otherwise the reader's own reason stands.
    return countJpegScans(stream.getContents()) > 1 ? "larger than the pixel limit" : pixels;
  }
  // One whose colours are stored one after the other can only be read whole.
  const whole = decoded(stream, facts);
  return typeof whole === "string" ? whole : resized(whole, size.width, size.height);
}

function decoded(stream: PDFStream, facts: PictureFacts): Pixels | Reason {
  const { width, height, comps, kind } = facts;
  if (kind === "JPEG") {
    const picture = decodeJpeg(stream.getContents(), jpegTransform(stream.dict));
    // A JPEG that could not be decoded gives undefined here, which differs from the width too. The
    // size must match the dictionary, since the resolution was worked out from that.
    if (picture?.width !== width || picture.height !== height) return "JPEG not readable here";
    return plainRows(picture, facts);
  }
  const stored = facts.palette ? 1 : comps;
  // Bytes, not bits: 1 for a palette number, 3 for 8-bit colours, 6 for 16-bit colours.
  const pixelBytes = (stored * facts.bits) / 8;
  const parameters = decodeParameters(stream.dict);
  const predictor = (parameters && numberEntry(parameters, "Predictor")) ?? 1;
  const rows = unpackRows(stream.getContents(), predictor, width * pixelBytes, pixelBytes, height);
  if (typeof rows === "string") return rows;
  return plainRows({ data: rows, width, height, comps: stored }, facts);
}

/** Colours or greys of 8 bits, of rows as they were stored. */
function plainRows(rows: Pixels, facts: PictureFacts): Pixels {
  const { bits, kind, palette, comps } = facts;
  // PDF stores the high byte of a 16-bit sample first, so the even positions hold the 8 bits to
  // keep: 77, 3, 77, 9 becomes 77, 77. No palette is lost by returning here, as pictureFacts
  // refuses one with 16 bits.
  if (bits === 16) return { ...rows, data: rows.data.filter((_, index) => index % 2 === 0) };
  const isGreyWanted = kind === "JPEG" && rows.comps === 3 && (palette !== null || comps === 1);
  return withPalette(isGreyWanted ? greyOf(rows) : rows, facts);
}

/** Decoders give grey pictures three equal colours. */
function greyOf({ data, width, height }: Pixels): Pixels {
  return { data: data.filter((_, index) => index % 3 === 0), width, height, comps: 1 };
}

/** Colours in place of their numbers; a number without a colour gives black. */
function withPalette(pixels: Pixels, { palette, comps }: PictureFacts): Pixels {
  if (!palette) return pixels;
  // Needs one byte per pixel. With three components, number 1 takes colours 3 to 5 of the palette,
  // and the result is three times as long.
  const data = new Uint8Array(pixels.data.length * comps);
  pixels.data.forEach((entry, index) => {
    for (let comp = 0; comp < comps; comp++) data[index * comps + comp] = palette.colours[entry * comps + comp] ?? 0;
  });
  return { ...pixels, data, comps };
}

function newStream(document: PDFDocument, former: PDFStream, picture: Recompressed): PDFStream {
  const stream = document.context.stream(picture.bytes);
  keepEntries(former, stream);
  // The cast holds because only a picture that passed pictureFacts can be recompressed, and its
  // dictionary has not been changed since.
  const facts = pictureFacts(former.dict) as PictureFacts;
  const entries = {
    Width: document.context.obj(picture.width),
    Height: document.context.obj(picture.height),
    BitsPerComponent: document.context.obj(8),
    Filter: PDFName.of(picture.kind === "JPEG" ? "DCTDecode" : "FlateDecode"),
    ...(facts.palette && { ColorSpace: facts.palette.base }),
  };
  // Must come after keepEntries, so that size, depth and filter describe the new bytes. A palette
  // gives way to its base colour space, because the pixels are now colours and no longer numbers.
  for (const [key, value] of Object.entries(entries)) stream.dict.set(PDFName.of(key), value);
  return stream;
}

/**
 * Works for pictures of each outcome, also those with missing sizes or unknown colours: sizes fall
 * back to 0, and colour and kind are left out. The flag returned with the detail is false only for
 * a bare reason.
 */
function detailOf(ref: PDFRef, stream: PDFStream, drawn: DrawnPictures, outcome: Outcome): [ImageDetail, boolean] {
  const { dict } = stream;
  const [width, height] = [numberEntry(dict, "Width") ?? 0, numberEntry(dict, "Height") ?? 0];
  const at = drawn.drawsOf(ref)[0]?.at;
  const before = stream.getContentsSize();
  const facts = pictureFacts(dict);
  const known = typeof facts === "string" ? {} : colourAndKind(facts);
  const base = { id: idOf(ref), ...(at && { at }), width, height, before, ...known };
  const skipped = { ...base, newWidth: width, newHeight: height, after: before, status: "skipped" } as const;
  if (typeof outcome === "string") return [{ ...skipped, reason: outcome }, false];
  if ("kept" in outcome) return [{ ...skipped, reason: outcome.kept }, true];
  const { kind, psnr } = outcome;
  const changed = { newWidth: outcome.width, newHeight: outcome.height, after: outcome.bytes.length, kind };
  return [{ ...base, ...changed, status: "changed", ...(psnr !== undefined && { psnr }) }, true];
}

function colourAndKind({ comps, kind }: PictureFacts): Pick<ImageDetail, "colour" | "kind"> {
  return { colour: comps === 1 ? "grey" : "colour", kind };
}
