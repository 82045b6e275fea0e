/*
 * Puts together the dictionary and stream of a form XObject that shows a look on a widget. The
 * content is drawn upright from the origin, and the form's matrix turns it to the widget's
 * rotation. Encryption comes before the dictionary is written, because the length must be that of
 * the stored bytes. The result lacks the object's own header and end, which are left to the
 * caller.
 */
import { pdfNumber as widgetNumber } from "@quorvel/annotations/drawing/appearance-stream/operators";
import type { Matrix, PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type CaptionFont, usableCaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";
import type { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import type { IconLook } from "../widgetLook";
import { CAPTION_RESOURCE, ICON_RESOURCE, iconLookContent } from "./iconLookContent";

/** Turns a form of a widget's size, drawn upright, into the widget's rotation. */
function rotationFormMatrix(rotation: number, width: number, height: number): Matrix {
  // For 90 degrees a point (x, y) goes to (width - y, x). On a widget of 100 by 20 the upright box
  // is 20 by 100, and its corner (20, 100) lands on (0, 20).
  switch (rotation) {
    case 90:
      return [0, 1, -1, 0, width, 0];
    case 180:
      return [-1, 0, 0, -1, width, height];
    case 270:
      return [0, -1, 1, 0, 0, height];
    default:
      return [1, 0, 0, 1, 0, 0];
  }
}

/**
 * The body of the object `num`: a form XObject that draws a look over a widget. `handler` encrypts it for an encrypted
 * file.
 */
export function iconLookForm(
  look: IconLook,
  rect: Rect,
  rotation: PageRotation,
  num: number,
  handler: StandardDecryptor | null,
): Uint8Array {
  const size = { width: rectWidth(rect), height: rectHeight(rect) };
  // The box has the upright size, with the sides swapped on a quarter turn, while the matrix below
  // needs the unturned `size`.
  const box = rotatedSize(size, rotation);
  const content = new TextEncoder().encode(iconLookContent(look, box.width, box.height));
  // Encrypted for object `num` of generation 0, so the body has to be stored under just that
  // number and generation.
  const data = handler ? handler.encryptStream(num, 0, content) : content;
  const matrix = rotationFormMatrix(rotation, size.width, size.height);
  const font = fontResource(usableCaptionFont(look.captionFont, look.caption));
  const sink = new ByteSink();
  sink.text(
    `<< /Type /XObject /Subtype /Form /BBox [0 0 ${widgetNumber(box.width)} ${widgetNumber(box.height)}] ` +
      `/Matrix [${matrix.map(widgetNumber).join(" ")}] ` +
      `/Resources << /XObject << ${ICON_RESOURCE} ${refText(look.icon)} >> /Font << ${CAPTION_RESOURCE} ${font} >> >> ` +
      `/Length ${data.length} >>\nstream\n`,
  );
  // Added as bytes, since encrypted data need not be valid text.
  sink.bytes(data);
  sink.text("\nendstream");
  return sink.done();
}

export function refText({ num, gen }: ObjectRef): string {
  return `${num} ${gen} R`;
}

function fontResource({ base, embedded }: CaptionFont): string {
  // An embedded font is already an object of the file, so a reference is enough; a standard one is
  // described in place.
  if (embedded) return refText(embedded.ref);
  return `<< /Type /Font /Subtype /Type1 /BaseFont /${base} /Encoding /WinAnsiEncoding >>`;
}
