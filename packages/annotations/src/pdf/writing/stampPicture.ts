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
import type { StampMarkup } from "../../model/markupRecord";
import { UPRIGHT_KEY } from "../ownKeys";
import { dictEntry } from "../page-measures/readEntries";
import { fixedNumbersIn } from "../reading/entryValues";
import type { WrittenAppearance } from "./appearanceWriter";

/** What another program has put on a stamp, in the stamp's place and turned with it; null for a picture without a size. */
export function stampPicture(annotation: PDFDict, stamp: StampMarkup): WrittenAppearance | null {
  const { box, rotation, strokeWidth, rect } = stamp;
  const { context } = annotation;
  const stream = dictEntry(annotation, "AP")?.get(PDFName.of("N"));
  const picture = context.lookup(stream);
  if (!(stream instanceof PDFRef && picture instanceof PDFStream)) return null;
  const { dict } = picture;
  const former = fixedNumbersIn(dict, UPRIGHT_KEY, 6);
  // Viewers fit it into the rect by themselves.
  if (rotation === 0 && !former) return { stream, rect };

  const upright = (former ?? fixedNumbersIn(dict, "Matrix", 6) ?? IDENTITY_MATRIX) as Matrix;
  const bounds = rectFromArray(fixedNumbersIn(dict, "BBox", 4) ?? []);
  const [shown, frame] = [transformRect(upright, bounds), inflateRect(box, strokeWidth / 2)];
  const [x, y] = [rectWidth(frame) / rectWidth(shown), rectHeight(frame) / rectHeight(shown)];
  const matrix = composeMatrices(upright, [x, 0, 0, y, 0, 0], rotationAboutPoint(degToRad(rotation), ORIGIN));
  const turned = transformRect(matrix, bounds);
  if (!Number.isFinite(rectWidth(turned) + rectHeight(turned))) return null;
  const entries = dict.clone();
  entries.set(PDFName.of(UPRIGHT_KEY), context.obj([...upright]));
  entries.set(PDFName.of("Matrix"), context.obj([...matrix]));
  return {
    stream: context.register(PDFRawStream.of(entries, picture.getContents())),
    rect: rectAbout(rectCentre(box), rectWidth(turned), rectHeight(turned)),
  };
}
