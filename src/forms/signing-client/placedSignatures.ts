import { builtInStamps, unsignedSealStamp } from "@app/model/stamps/builtInStamps";
import { customStamps } from "@app/model/stamps/customStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { fillDynamicStamp } from "@app/model/stamps/dynamicStamp";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { unsignedSealKey } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { SignatureAppearance, SignatureGraphic } from "@quorvel/core/bridge/signing";
import { base64ToBytes } from "@quorvel/core/bytes";
import type { Colour, PageRotation } from "@quorvel/core/geometry/geometry";
import { nearestQuarter, normaliseRotation, turnPoint, turnRect } from "@quorvel/core/geometry/page";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { SIGNATURE_DATA_KEYS } from "@quorvel/forms/fields/dataKeys";

/** A picture signature or a stamp on the sheet that can become a visible digital signature. */
export interface PlacedSignature {
  /** Of the markup. */
  readonly id: string;
  /** Counted from 0. */
  readonly page: number;
  readonly appearance: SignatureAppearance;
  readonly stamp: boolean;
  /** A stamp that marks the place of a seal. */
  readonly unsignedSeal: boolean;
}

type SheetOf = (page: PageNumber) => ReaderSpace | null;

/** Room for the signer's name and the time under the picture, in points of paper. */
const ROOM_BELOW = 20;
const SMALLEST = 1;

/** From back to front. `sheetOf` tells how a page of their drawing is seen. */
export function placedSignatures(markups: readonly Annotation[], sheetOf: SheetOf): readonly PlacedSignature[] {
  return markups.flatMap((markup): PlacedSignature[] => {
    const { id, page, data } = markup;
    const picture = isOwnSignature(markup) ? pictureAppearance(markup, sheetOf(page + 1)) : null;
    if (picture) return [{ id, page, appearance: picture, stamp: false, unsignedSeal: false }];
    const seal = sealAppearance(markup, sheetOf(page + 1));
    return seal ? [{ id, page, appearance: seal, stamp: true, unsignedSeal: data[unsignedSealKey] === true }] : [];
  });
}

/** Initials don't count, nor do pictures that belong to a form field: see `pictureInField`. */
function isOwnSignature({ data }: Annotation): boolean {
  return data[SIGNATURE_DATA_KEYS.role] === "signature" && !data[SIGNATURE_DATA_KEYS.field];
}

export function isInField({ data }: Annotation, field: string): boolean {
  return data[SIGNATURE_DATA_KEYS.field] === field;
}

/** What the person has drawn into a signature field, and wants to see there once it is signed. */
export function pictureInField(
  markups: readonly Annotation[],
  field: string,
  sheetOf: SheetOf,
): SignatureGraphic | null {
  const pictures = markups.filter((markup) => isInField(markup, field));
  const looks = pictures.map((markup) => pictureAppearance(markup, sheetOf(markup.page + 1)));
  return looks.find((look) => look?.graphic)?.graphic ?? null;
}

function pictureAppearance(markup: Annotation, sheet: ReaderSpace | null): SignatureAppearance | null {
  const place = placeOf(markup, sheet);
  const graphic = place && graphicOf(markup, place.turn);
  return graphic ? { page: markup.page, ...place, graphic } : null;
}

function graphicOf(markup: Annotation, turn: PageRotation): SignatureGraphic | null {
  if (markup.type === "stamp" && markup.image) {
    const { mimeType, dataBase64 } = markup.image;
    return { kind: "image", mimeType, bytes: base64ToBytes(dataBase64) };
  }
  if (markup.type !== "ink") return null;
  const strokes = markup.strokes.filter(({ length }) => length > 0);
  if (strokes.length === 0) return null;
  const upright = normaliseRotation(-turn);
  const points = strokes.map((stroke) => stroke.map((point) => turnPoint(point, upright)));
  return { kind: "ink", strokes: points, width: markup.strokeWidth, colour: fractions(markup.colour) };
}

/** A stamp as it looks when it is signed at this moment; null for any other markup. */
function sealAppearance(markup: Annotation, sheet: ReaderSpace | null): SignatureAppearance | null {
  const now = new Date();
  const filled = markup.type === "stamp" ? readDynamicStamp(markup.data) : null;
  const place = filled && placeOf(markup, sheet);
  if (!filled || !place) return null;
  const { template, status, frame, values } = filled;
  const known = [...builtInStamps, unsignedSealStamp, ...customStamps()].find((stamp) => stamp.template === template);
  const { dateFormat, timeFormat } = known ?? {};
  const stamp = { ...unsignedSealStamp, template, status, frame, dateFormat, timeFormat };
  const context = { name: values.name ?? "", now, locale: dateLocale(), page: markup.page + 1 };
  const { lines } = fillDynamicStamp(stamp, context, status);
  const graphic: SignatureGraphic = { kind: "text", lines: [...lines], frame, colour: fractions(markup.colour) };
  return { page: markup.page, ...place, graphic, seal: true, time: now.getTime() };
}

/**
 * Where the signature goes, and how it is turned: as the picture is, with room for the texts below it. At the edge of the
 * sheet that room is taken above.
 */
function placeOf(
  markup: Annotation,
  sheet: ReaderSpace | null,
): (Pick<SignatureAppearance, "rect" | "turn"> & { turn: PageRotation }) | null {
  const { rect } = markup;
  if (rectWidth(rect) < SMALLEST || rectHeight(rect) < SMALLEST) return null;
  const turn = "rotation" in markup ? nearestQuarter(markup.rotation) : (sheet?.turn ?? 0);
  const own = turnRect(rect, normaliseRotation(-turn));
  const whole = sheet && transformRect(sheet.toPage, { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height });
  const limits = whole ? turnRect(whole, normaliseRotation(-turn)) : own;
  const wished = own.y1 - ROOM_BELOW / (sheet?.userUnit ?? 1);
  const y1 = Math.max(wished, Math.min(own.y1, limits.y1));
  const y2 = Math.max(own.y2, Math.min(own.y2 + y1 - wished, limits.y2));
  const placed = turnRect({ ...own, y1, y2 }, turn);
  return { rect: [placed.x1, placed.y1, placed.x2, placed.y2], turn };
}

function fractions({ r, g, b }: Colour): [number, number, number] {
  return [r / 255, g / 255, b / 255];
}
