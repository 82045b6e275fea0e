/*
 * Recompresses the pictures that are written into page content between `BI` and `EI`. The text of
 * a page is walked once with its matrix; each picture is read from its text, decoded, and encoded
 * anew for the size at which it is drawn, and the new texts are then put in together. A step that
 * can't go on answers with a reason, a string in place of its result, which goes into the report
 * while the picture stays as written. Limits hold for a page here, and beyond it through the work
 * and the report that the pages share.
 */
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { pageParts } from "../rewriting/contentParts";
import { applyCuts, type Cut } from "../rewriting/cuts";
import { rewritePage } from "../rewriting/rewriteContent";
import { contentOps } from "../streams/contentOps";
import { contentBytes, contentText } from "../streams/streamTokens";
import { drawOf, type ImageDraw, PictureMatrixFollower } from "./drawnPictures";
import { decodeJpeg } from "./jpeg";
import { unpackRows } from "./packedPixels";
import { colourReason, kindOf, type PictureKind, type Reason, sizeReason } from "./pictureFacts";
import type { ImageDetail, PictureReport } from "./pictureReport";
import { drawnDpi, type PictureWork, type Recompressed, recompress } from "./recompression";
import type { Pixels } from "./resizePixels";

const MAX_PAGE_IMAGES = 200;
/**
 * Held against the count in the report, which goes on from page to page.
 */
const MAX_IMAGES = 4000;
const MAX_IMAGE_BYTES = 16 * 1024 * 1024;
/**
 * Counts decoded bytes, not stored ones.
 */
const MAX_PAGE_BYTES = 96 * 1024 * 1024;

/** Does for the pictures written into the content of pages what is done for those of their own. Answers whether any changed. */
export async function optimiseInlineImages(
  document: PDFDocument,
  work: PictureWork,
  report: PictureReport,
  noteDone: () => Promise<void>,
): Promise<boolean> {
  const infos = pageInfoOf(document);
  let isAnyChanged = false;
  for (const part of pageParts(document)) {
    // Pages that are already rewritten stay so when time runs out.
    if (work.isOutOfTime) break;
    const page = new InlinePage(work, report, (matrix) => drawOf(matrix, infos[part.index]));
    const result = rewritePage(document, part, (text) => page.rewrite(text));
    // Only a plain true counts as a change, not just any answer that is truthy.
    if (result === true) isAnyChanged = true;
    if (page.images > 0) await noteDone();
  }
  return isAnyChanged;
}

/** An inline image as it is written. */
interface InlineImage {
  readonly width: number;
  readonly height: number;
  readonly comps: 1 | 3;
  readonly kind: PictureKind | "none";
  readonly predictor: number;
  readonly data: Uint8Array;
}

class InlinePage {
  images = 0;
  #bytesLeft = MAX_PAGE_BYTES;

  constructor(
    private readonly work: PictureWork,
    private readonly report: PictureReport,
    private readonly drawOf: (matrix: PictureMatrixFollower["matrix"]) => ImageDraw,
  ) {}

  rewrite(text: string): string | null {
    // A quick test that spares most work on pages without inline pictures. It may also hit within
    // a string; the operations below decide.
    if (!/(?:^|\s)BI\s/.test(text)) return null;
    const matrices = new PictureMatrixFollower();
    const cuts: Cut[] = [];
    for (const operation of contentOps(text)) {
      // Comes before the test for `BI`, so that the matrix is up to date when a picture is
      // reached.
      matrices.follow(operation);
      if (operation.op !== "BI") continue;
      const { start, end } = operation;
      const written = this.#optimise(text.slice(start, end), matrices.matrix);
      // Positions are those of the old text, so nothing is replaced until all cuts are known.
      if (written !== null) cuts.push({ start, end, text: written });
    }
    return applyCuts(text, cuts);
  }

  #optimise(written: string, matrix: PictureMatrixFollower["matrix"]): string | null {
    this.images++;
    this.report.images++;
    const draw = this.drawOf(matrix);
    // Both counts are already raised for this picture, so the 200th of a page is still handled and
    // the 201st is not.
    const isOverLimit = this.images > MAX_PAGE_IMAGES || this.report.images > MAX_IMAGES;
    const image = isOverLimit ? "more than the image limit" : readImage(written, this.work);
    const base = { id: "inline", inline: true, ...(draw.at && { at: draw.at }) } as const;
    if (typeof image === "string") {
      // No size was read, so the sizes are 0, and the length is that of the whole text from `BI`
      // to `EI`.
      const sizes = { width: 0, height: 0, newWidth: 0, newHeight: 0, before: written.length, after: written.length };
      this.report.add({ ...base, ...sizes, status: "skipped", reason: image }, false);
      return null;
    }
    const { width, height, data, comps, kind } = image;
    const known = {
      ...base,
      width,
      height,
      before: data.length,
      colour: comps === 1 ? "grey" : "colour",
      ...(kind !== "none" && { kind }),
    } as const;
    // Reports the picture as unchanged and gives null, so that a caller can return it directly.
    const skip = (reason: Reason, wasDecoded: boolean) => {
      const detail: ImageDetail = {
        ...known,
        newWidth: width,
        newHeight: height,
        after: data.length,
        status: "skipped",
        reason,
      };
      this.report.add(detail, wasDecoded);
      return null;
    };
    // Taken before decoding, by the size that the dictionary promises: 1000 by 800 pixels in
    // colour take 2,400,000 bytes, and 41 such pictures fit into a page.
    if (!this.#takeBytes(width * height * comps)) return skip("decode budget used up", false);
    const result = recompressed(image, drawnDpi(width, height, [draw]), this.work);
    if (typeof result === "string") return skip(result, true);
    const text = writtenImage(result, comps);
    // Other readers look for the end of the picture as we do, and would find one within its data.
    if ([...contentOps(text, 1)][0]?.end !== text.length) return skip("no smaller result", true);
    const { psnr } = result;
    const changed = { newWidth: result.width, newHeight: result.height, after: result.bytes.length, kind: result.kind };
    this.report.add({ ...known, ...changed, status: "changed", ...(psnr !== undefined && { psnr }) }, true);
    return text;
  }

  #takeBytes(bytes: number): boolean {
    // The page is asked first, so the shared budget is not charged for a picture that the page has
    // no room for.
    if (bytes > this.#bytesLeft || !this.work.takeBytes(bytes)) return false;
    this.#bytesLeft -= bytes;
    return true;
  }
}

/** The short names of keys, and those that may stand at a picture that is handled. */
const KEYS: ReadonlyMap<string, string> = new Map([
  ["/W", "/Width"],
  ["/H", "/Height"],
  ["/BPC", "/BitsPerComponent"],
  ["/CS", "/ColorSpace"],
  ["/F", "/Filter"],
  ["/DP", "/DecodeParms"],
  ["/I", "/Interpolate"],
]);
/**
 * Long names only, since short ones are replaced before the check.
 */
const KNOWN_KEYS = new Set(KEYS.values());

/**
 * Without the slash, as `readImage` cuts them out. Names not listed pass through unchanged.
 */
const FILTERS: ReadonlyMap<string, string> = new Map([
  ["DCT", "DCTDecode"],
  ["Fl", "FlateDecode"],
]);

function readImage(written: string, work: PictureWork): InlineImage | Reason {
  if (work.isOutOfTime) return "time limit reached";
  // With `BI` cut off, the first operation is `ID`, and the entries of the dictionary are its
  // operands.
  const [header] = contentOps(written.slice(2), 1);
  // Adds `BI`, the header up to the end of `ID`, and the one whitespace behind it. For `BI /W 8 /H
  // 8 ID ` that is 2 + 13 + 1 = 16, the index of the first data byte.
  const dataStart = 2 + (header?.end ?? 0) + 1;
  const isClosed = written.endsWith("EI") && isWhitespace(written.charCodeAt(written.length - 3));
  if (header?.op !== "ID" || !isClosed || dataStart > written.length - 3) return "inline image not closed properly";
  const entries = new Map<string, string>();
  // Keys and values take turns. A key that comes twice, be it once short and once long, keeps its
  // last value.
  for (let at = 0; at + 1 < header.operands.length; at += 2) {
    const key = header.operands[at];
    entries.set(KEYS.get(key) ?? key, header.operands[at + 1]);
  }
  if ([...entries.keys()].some((key) => !KNOWN_KEYS.has(key))) return "mask or decode array";
  // Null for a missing key, NaN for a value that is no number.
  const numberOf = (key: string) => (entries.has(key) ? Number(entries.get(key)) : null);
  const [width, height] = [numberOf("/Width"), numberOf("/Height")];
  const badSize = sizeReason(width, height);
  if (badSize) return badSize;
  // Leaves out the whitespace before `EI` and `EI` itself, three characters.
  const length = written.length - 3 - dataStart;
  if (length < work.minBytes) return "already small";
  if (length > MAX_IMAGE_BYTES) return "inline image larger than the limit";
  const comps = componentsOf(entries.get("/ColorSpace") ?? "");
  if (typeof comps === "string") return comps;
  // A missing entry is taken as 8.
  if ((numberOf("/BitsPerComponent") ?? 8) !== 8) return "not 8 bits";
  // Gives the bare names of a single filter as well as of an array: `[/Fl]` and `/Fl` both become
  // `Fl`.
  const filters = (entries.get("/Filter") ?? "").match(/[^\s/[\]]+/g) ?? [];
  const kind = filters.length === 0 ? "none" : kindOf(filters.map((name) => FILTERS.get(name) ?? name));
  if (kind !== "none" && kind !== "JPEG" && kind !== "Flate") return kind;
  // 1 stands for no predictor, and is taken when none is written.
  const predictor = Number(/\/Predictor\s+(\d+)/.exec(entries.get("/DecodeParms") ?? "")?.[1] ?? 1);
  const data = contentBytes(written.slice(dataStart, dataStart + length));
  // Relies on `sizeReason` having turned away a missing width or height.
  return { width: width!, height: height!, comps, kind: kind as InlineImage["kind"], predictor, data };
}

function componentsOf(space: string): 1 | 3 | Reason {
  if (space === "/RGB" || space === "/DeviceRGB") return 3;
  if (space === "/G" || space === "/DeviceGray") return 1;
  return colourReason(space.startsWith("[") || space === "/I" || space === "/Indexed");
}

function recompressed(image: InlineImage, dpi: number, work: PictureWork): Recompressed | Reason {
  const pixels = decoded(image);
  if (typeof pixels === "string") return pixels;
  const isPlain = image.kind === "none";
  // Data without any filter count as oddly stored.
  const needs = { dpi, storedLength: image.data.length, isOddlyStored: isPlain, countsOddlyStored: false };
  return recompress(pixels, needs, work);
}

function decoded({ width, height, comps, kind, predictor, data }: InlineImage): Pixels | Reason {
  if (kind === "JPEG") {
    // `decodeJpeg` gives three values for each pixel, which would not fit the one component that
    // is written back.
    if (comps === 1) return "grey JPEG kept";
    const picture = decodeJpeg(data);
    // A picture that is null fails this comparison too, so both cases end in the same reason.
    return picture?.width === width && picture.height === height ? picture : "JPEG not readable here";
  }
  if (kind === "Flate") {
    // With 8 bits for each component, a row is width times components bytes long, and a pixel as
    // many bytes as it has components.
    const rows = unpackRows(data, predictor, width * comps, comps, height);
    return typeof rows === "string" ? rows : { data: rows, width, height, comps };
  }
  // Must fit exactly: 10 by 10 pixels in colour need 300 bytes, and 301 are refused.
  if (data.length !== width * height * comps) return "uncompressed data not the size the dictionary says";
  return { data, width, height, comps };
}

function writtenImage({ bytes, width, height, kind }: Recompressed, comps: 1 | 3): string {
  const [space, filter] = [comps === 3 ? "RGB" : "G", kind === "JPEG" ? "DCT" : "Fl"];
  // No `/DP` is written, so Flate data must come without a predictor. The line break before `EI`
  // is the whitespace that `readImage` asks for and does not count as data.
  return `BI /W ${width} /H ${height} /BPC 8 /CS /${space} /F /${filter} ID ${contentText(bytes)}\nEI`;
}
