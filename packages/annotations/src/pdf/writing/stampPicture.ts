/*
 * Lets stamps and notes keep the picture that another program drew for them. Both functions start
 * from the normal appearance of the annotation in the file and give null where it can't serve. A
 * stamp that is turned, or was refitted before, gets a new stream with another matrix around the
 * same drawing, whereas a note's icon keeps its stream and only its rect moves.
 */
import { BLACK, colourFromPdf, toHexColour } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX, rotationAboutPoint } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { ORIGIN } from "@quorvel/core/geometry/point";
import {
  inflateRect,
  rectCentre,
  rectFromArray,
  rectHeight,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { type PDFDict, PDFName, PDFRawStream, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import type { NoteMarkup, StampMarkup } from "../../model/markupRecord";
import { UPRIGHT_KEY } from "../ownKeys";
import { dictEntry, nameEntry } from "../page-measures/readEntries";
import { fixedNumbersIn, numbersIn, rectIn } from "../reading/entryValues";
import { isOthersIcon } from "../reading/keptAppearance";
import type { MarkupEntry } from "../reading/markupEntries";
import type { WrittenAppearance } from "./appearanceWriter";

/** What another program has put on a stamp, in the stamp's place and turned with it; null for a picture without a size. */
export function stampPicture(annotation: PDFDict, stamp: StampMarkup): WrittenAppearance | null {
  const { box, rotation, strokeWidth, rect } = stamp;
  const { context } = annotation;
  const stream = dictEntry(annotation, "AP")?.get(PDFName.of("N"));
  const picture = context.lookup(stream);
  // The result names the stream by reference, so `N` has to be one. A dictionary of states under
  // `N` gives null as well.
  if (!(stream instanceof PDFRef && picture instanceof PDFStream)) return null;
  const { dict } = picture;
  // The matrix from before the first fitting. Starting from it again keeps a second save from
  // adding its turn to the last one, and lets a stamp that is back at 0 degrees be worked out
  // anew.
  const former = fixedNumbersIn(dict, UPRIGHT_KEY, 6);
  // Viewers fit it into the rect by themselves.
  if (rotation === 0 && !former) return { stream, rect };

  const upright = (former ?? fixedNumbersIn(dict, "Matrix", 6) ?? IDENTITY_MATRIX) as Matrix;
  const bounds = rectFromArray(fixedNumbersIn(dict, "BBox", 4) ?? []);
  const [shown, frame] = [transformRect(upright, bounds), inflateRect(box, strokeWidth / 2)];
  // A BBox of 100 by 50 under the identity matrix, in a box of 200 by 100 without a stroke, gives
  // the factors 2 and 2; at 90 degrees it then takes up 100 by 200. A shown width of 0 gives no
  // finite factor, which the check of the turned size catches.
  const [x, y] = [rectWidth(frame) / rectWidth(shown), rectHeight(frame) / rectHeight(shown)];
  // The scaling comes before the turn because it goes along the sides of the unturned box. Any
  // point will do to turn about, since viewers move the transformed BBox into the rect.
  const matrix = composeMatrices(upright, [x, 0, 0, y, 0, 0], rotationAboutPoint(degToRad(rotation), ORIGIN));
  const turned = transformRect(matrix, bounds);
  if (!Number.isFinite(rectWidth(turned) + rectHeight(turned))) return null;
  // Set on a clone, so the stream that the annotation refers to now keeps its own matrix.
  const entries = dict.clone();
  entries.set(PDFName.of(UPRIGHT_KEY), context.obj([...upright]));
  entries.set(PDFName.of("Matrix"), context.obj([...matrix]));
  return {
    stream: context.register(PDFRawStream.of(entries, picture.getContents())),
    rect: rectAbout(rectCentre(box), rectWidth(turned), rectHeight(turned)),
  };
}

/** The one icon that this program draws. */
const DRAWN_ICON = "Comment";

export interface KeptPicture extends Pick<WrittenAppearance, "rect"> {
  /** Null for an icon that other programs draw by its name. */
  readonly stream: PDFRef | null;
}

/** The icon that another program drew for a note, while its colour and its kind of icon are the same, or only named. */
export function noteIcon(entry: MarkupEntry, note: NoteMarkup): KeptPicture | null {
  const { annotation } = entry;
  const stream = dictEntry(annotation, "AP")?.get(PDFName.of("N"));
  const icon = annotation.context.lookup(stream);
  const rect = rectIn(annotation, "Rect");
  const isSameKind = (nameEntry(annotation, "Name") ?? DRAWN_ICON) === note.icon;
  if (note.count || !rect || !isSameKind) return null;
  const { x, y } = note.position;
  // The position is the top left corner: at (100, 700), a rect of 20 by 18 goes from (100, 682) to
  // (120, 700).
  const place = { x1: x, y1: y - rectHeight(rect), x2: x + rectWidth(rect), y2: y };
  // Without an appearance there is only the name to go by. "Comment" gives null, as this program
  // draws that one itself.
  if (!annotation.has(PDFName.of("AP"))) return note.icon === DRAWN_ICON ? null : { stream: null, rect: place };
  if (!(stream instanceof PDFRef && icon instanceof PDFStream && isOthersIcon(entry, icon))) return null;
  const components = numbersIn(annotation, "C");
  const colour = components.length > 0 ? colourFromPdf(components) : BLACK;
  return toHexColour(colour) === toHexColour(note.colour) ? { stream, rect: place } : null;
}
