import { pdfNumber as widgetNumber } from "@quorvel/annotations/drawing/appearance-stream/operators";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import { iconLookForm, refText } from "../icon-looks/iconLookForm";
import { WIDGET_LIMITS } from "../icon-looks/widgetLimits";
import type { AppearanceSwap } from "../widgetLook";
import type { ObjectWriter } from "./objectWriter";

/** The file's next free object number; null when its trailer doesn't tell. */
export function sizeOf(objects: PdfObjects): number | null {
  const size = objects.trailer?.entries.get("Size");
  return typeof size === "number" && Number.isInteger(size) && size >= 1 ? size : null;
}

/** The swaps that can be written: of widgets that the file has, with a look that has room. */
export function usableSwaps(swaps: readonly AppearanceSwap[], size: number): AppearanceSwap[] {
  return swaps
    .slice(0, WIDGET_LIMITS.maxSwaps)
    .filter(({ ref, rect }) => isObjectNumber(ref.num, size) && rectWidth(rect) > 0 && rectHeight(rect) > 0);
}

export function isObjectNumber(num: number, size: number): boolean {
  return Number.isInteger(num) && num > 0 && num < size;
}

/**
 * Writes a widget as a push button with the wanted look, and the look itself where it is new, as the object `free`.
 * Gives the next free number.
 */
export function writeSwap(
  writer: ObjectWriter,
  { ref, rect, rotation, look }: AppearanceSwap,
  free: number,
  { handler = null, page }: { readonly handler?: StandardDecryptor | null; readonly page?: ObjectRef } = {},
): number {
  const isNew = "icon" in look;
  const stream = isNew ? { num: free, gen: 0 } : look.stream;
  if (isNew) writer.object(free, 0, iconLookForm(look.icon, rect, rotation, free, handler));
  writer.object(
    ref.num,
    ref.gen,
    `<< /Type /Annot /Subtype /Widget /FT /Btn /Ff 65536 /F 4${page ? ` /P ${refText(page)}` : ""} ` +
      `/Rect ${rectArray(rect)} /MK << /R ${rotation} >> /AP << /N ${refText(stream)} >> >>`,
  );
  return isNew ? free + 1 : free;
}

export function rectArray({ x1, y1, x2, y2 }: Rect): string {
  return `[${[x1, y1, x2, y2].map(widgetNumber).join(" ")}]`;
}
