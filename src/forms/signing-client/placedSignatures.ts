import { builtInStamps, unsignedSealStamp } from "@app/model/stamps/builtInStamps";
import { customStamps } from "@app/model/stamps/customStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { fillDynamicStamp } from "@app/model/stamps/dynamicStamp";
import { frontDrawing } from "@app/state/drawing/front";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { unsignedSealKey } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { SignatureAppearance, SignatureGraphic } from "@quorvel/core/bridge/signing";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { base64ToBytes } from "@quorvel/forms/digital/keys/provider/providerBytes";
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

/** Room for the signer's name and the time under the picture, in page units. */
const ROOM_BELOW = 20;
const SMALLEST = 1;

/** Those of the drawing in front, from back to front. */
export function placedSignatures(markups = frontDrawing()?.store.all() ?? []): readonly PlacedSignature[] {
  return markups.flatMap((markup): PlacedSignature[] => {
    const { id, page, data } = markup;
    const picture = isOwnSignature(markup) ? pictureAppearance(markup) : null;
    if (picture) return [{ id, page, appearance: picture, stamp: false, unsignedSeal: false }];
    const seal = sealAppearance(markup);
    return seal ? [{ id, page, appearance: seal, stamp: true, unsignedSeal: data[unsignedSealKey] === true }] : [];
  });
}

/** Initials don't count, nor do pictures that belong to a form field. */
function isOwnSignature({ data }: Annotation): boolean {
  return data[SIGNATURE_DATA_KEYS.role] === "signature" && !data[SIGNATURE_DATA_KEYS.field];
}

function pictureAppearance(markup: Annotation): SignatureAppearance | null {
  const rect = placeOf(markup);
  const graphic = rect && graphicOf(markup);
  return graphic ? { page: markup.page, rect, graphic } : null;
}

function graphicOf(markup: Annotation): SignatureGraphic | null {
  if (markup.type === "stamp" && markup.image) {
    const { mimeType, dataBase64 } = markup.image;
    return { kind: "image", mimeType, bytes: base64ToBytes(dataBase64) };
  }
  if (markup.type !== "ink") return null;
  const strokes = markup.strokes.filter(({ length }) => length > 0);
  if (strokes.length === 0) return null;
  const points = strokes.map((stroke) => stroke.map(({ x, y }) => ({ x, y })));
  return { kind: "ink", strokes: points, width: markup.strokeWidth, colour: fractions(markup.colour) };
}

/** A stamp as it looks when it is signed at this moment; null for any other markup. */
export function sealAppearance(markup: Annotation, now = new Date()): SignatureAppearance | null {
  const filled = markup.type === "stamp" ? readDynamicStamp(markup.data) : null;
  const rect = filled && placeOf(markup);
  if (!filled || !rect) return null;
  const { template, status, frame, values } = filled;
  const known = [...builtInStamps, unsignedSealStamp, ...customStamps()].find((stamp) => stamp.template === template);
  const { dateFormat, timeFormat } = known ?? {};
  const stamp = { ...unsignedSealStamp, template, status, frame, dateFormat, timeFormat };
  const context = { name: values.name ?? "", now, locale: dateLocale(), page: markup.page + 1 };
  const { lines } = fillDynamicStamp(stamp, context, status);
  const graphic: SignatureGraphic = { kind: "text", lines: [...lines], frame, colour: fractions(markup.colour) };
  return { page: markup.page, rect, graphic, seal: true, time: now.getTime() };
}

function placeOf({ rect }: { readonly rect: Rect }): SignatureAppearance["rect"] | null {
  if (rectWidth(rect) < SMALLEST || rectHeight(rect) < SMALLEST) return null;
  return [rect.x1, Math.max(0, rect.y1 - ROOM_BELOW), rect.x2, rect.y2];
}

function fractions({ r, g, b }: Colour): [number, number, number] {
  return [r / 255, g / 255, b / 255];
}
