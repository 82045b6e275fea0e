/*
 * Builds a small standalone PDF whose single page holds the widgets being swapped. The objects
 * that the looks depend on are gathered first, within limits, and swaps whose objects can't be
 * taken are dropped. Copies keep their original numbers, so references between them stay valid,
 * while new objects are numbered from the original file's size upwards.
 */
import { pdfNumber as widgetNumber } from "@quorvel/annotations/drawing/appearance-stream/operators";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { usableCaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import { refText } from "../icon-looks/iconLookForm";
import type { AppearanceSwap } from "../widgetLook";
import { type GatheredObject, ObjectGatherer, SWAP_FILE_LIMITS, type SwapFileLimits } from "./objectGatherer";
import { ObjectWriter } from "./objectWriter";
import { rectArray, sizeOf, usableSwaps, writeSwap } from "./writeSwap";

export type SwapPageGeometry = Pick<PageGeometry, "mediaBox" | "cropBox" | "userUnit">;

/** The comment tells programs that the file is binary. */
const HEADER = new Uint8Array([...new TextEncoder().encode("%PDF-1.7\n%"), 0xc3, 0xa2, 0xc3, 0xa3]);

/** A file of one page with nothing on it but the widgets and the looks wanted for them; null when no widget fits in. */
export function buildSwapFile(
  objects: PdfObjects,
  swaps: readonly AppearanceSwap[],
  geometry: SwapPageGeometry,
  limits: SwapFileLimits = SWAP_FILE_LIMITS,
): Uint8Array | null {
  const size = sizeOf(objects);
  if (size === null) return null;
  const gatherer = new ObjectGatherer(objects, size, limits);
  // The filter also does the collecting, so it has to run before `gatherer.taken` is read.
  const accepted = usableSwaps(swaps, size).filter((swap) => gatherer.take(rootsOf(swap)));
  if (accepted.length === 0) return null;

  const writer = new ObjectWriter(HEADER);
  for (const [num, object] of gatherer.taken) writeCopy(writer, objects, num, object);
  // With a size of 40, the page is 40, the page tree 41, the catalog 42, and the looks start at
  // 43. The numbers are fixed before anything is written because the swaps refer to the page.
  const [page, pages, catalog] = [size, size + 1, size + 2].map((num) => ({ num, gen: 0 }));
  let free = size + 3;
  for (const swap of accepted) free = writeSwap(writer, swap, free, { page });

  const widgets = `[${accepted.map(({ ref }) => refText(ref)).join(" ")}]`;
  writer.object(page.num, 0, pageText(geometry, pages, widgets));
  writer.object(pages.num, 0, `<< /Type /Pages /Kids [${refText(page)}] /Count 1 >>`);
  writer.object(catalog.num, 0, `<< /Type /Catalog /Pages ${refText(pages)} /AcroForm << /Fields ${widgets} >> >>`);
  return writer.finish(`<< /Size ${free} /Root ${refText(catalog)} >>`);
}

/** What a look needs of the original file. */
function rootsOf({ look }: AppearanceSwap): ObjectRef[] {
  if ("stream" in look) return [look.stream];
  const { icon, caption, captionFont } = look.icon;
  const { embedded } = usableCaptionFont(captionFont, caption);
  return embedded ? [icon, embedded.ref] : [icon];
}

/**
 * Stream bytes are copied as stored, with the dictionary's other entries kept to describe them.
 * `Length` is set to the real byte count, on a new map so that the source object stays unchanged.
 * A stream without data is left out, and references to it then read as null.
 */
function writeCopy(writer: ObjectWriter, objects: PdfObjects, num: number, { value, gen }: GatheredObject): void {
  if (!isDictValue(value) || !value.stream) {
    writer.object(num, gen, pdfValueText(value));
    return;
  }
  const data = objects.rawStreamData(value);
  if (!data) return;
  const entries = new Map(value.entries).set("Length", data.length);
  writer.object(num, value.stream.gen, pdfValueText({ kind: "dict", entries }), "\nstream\n", data, "\nendstream");
}

function pageText({ mediaBox, cropBox, userUnit }: SwapPageGeometry, pages: ObjectRef, widgets: string): string {
  // 1 is the default unit and needs no entry; zero, negative and NaN values are left out too.
  const unit = userUnit > 0 && userUnit !== 1 ? ` /UserUnit ${widgetNumber(userUnit)}` : "";
  return (
    `<< /Type /Page /Parent ${refText(pages)} /MediaBox ${rectArray(mediaBox)} /CropBox ${rectArray(cropBox)}${unit} ` +
    `/Resources << >> /Annots ${widgets} >>`
  );
}
