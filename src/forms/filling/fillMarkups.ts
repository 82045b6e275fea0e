/*
 * Turns a clicked place or the box of a form field into a markup for the document in front. Marks
 * are built upright on the reader's sheet and then carried to the page, while signatures get a box
 * on the page and a rotation. Both ways end in `add`, which stores the markup, flushes the history
 * and leaves the new markup selected. A signature for a field carries the field's name in its
 * data, and `signaturesOf` finds it by that name.
 */
import { dateLocale } from "@app/model/stamps/dateLocale";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { fitIntoRect, rectCentre, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { SIGNATURE_DATA_KEYS } from "@quorvel/forms/fields/dataKeys";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { fitInk, type SignatureRole, signatureSize } from "../picture-signatures/drawnSignatures";
import type { FillMark } from "./fillStore";

export interface FillPlace {
  readonly page: PageIndex;
  readonly at: Point;
}

/** All sizes are points of paper. */
const MARK_SIZE = 12;
const DATE_SIZE = 11;
const PICTURE_BOXES: Readonly<Record<SignatureRole, { readonly width: number; readonly height: number }>> = {
  signature: { width: 150, height: 50 },
  initials: { width: 50, height: 40 },
};

/** In mark sizes, from the place that was clicked. */
const CHECK = [
  { x: -0.45, y: -0.05 },
  { x: -0.12, y: -0.4 },
  { x: 0.45, y: 0.45 },
];
/**
 * Two separate strokes, one for each diagonal. At a mark size of 12 each end lies 4.8 points from
 * the centre in both directions.
 */
const CROSS = [
  [
    { x: -0.4, y: -0.4 },
    { x: 0.4, y: 0.4 },
  ],
  [
    { x: -0.4, y: 0.4 },
    { x: 0.4, y: -0.4 },
  ],
];

/** Puts a mark round the place, upright for the reader. */
export function placeMark(mark: FillMark, { page, at }: FillPlace): void {
  // Pages are counted from 0 here but from 1 in `readerSpace`. Without a sheet for the page,
  // nothing is placed.
  const sheet = engineInFront().readerSpace(page + 1);
  if (sheet) add(markupOnSheet(markAt(mark, page, transformPoint(sheet.fromPage, at)), sheet));
}

/**
 * Takes a place on the sheet, not on the page, so none of the shapes has to allow for a turned
 * page. The date becomes text, the dot a filled circle, the cross two ink strokes and the check a
 * line through three points.
 */
function markAt(mark: FillMark, page: PageIndex, at: Point): Annotation {
  const common = { page, colour: BLACK, ...ownFields(`${mark[0].toUpperCase()}${mark.slice(1)} mark`) };
  if (mark === "date") {
    const contents = new Date().toLocaleDateString(dateLocale());
    // The text isn't measured: 0.6 of the font size is taken for each character. A date of ten
    // characters gets a box of 10 × 11 × 0.6 + 8 = 74 by 11 × 1.2 + 6 = 19.2. As `autoSize` is
    // "none", the box doesn't adapt to the text.
    const box = rectAbout(at, contents.length * DATE_SIZE * 0.6 + 8, DATE_SIZE * 1.2 + 6);
    const font = { family: "Helvetica", size: DATE_SIZE, colour: BLACK };
    return createAnnotation("freetext", {
      ...{ ...common, box, rotation: 0, contents, font, strokeWidth: 0 },
      ...{ kind: "typewriter", callout: null, align: "centre", verticalAlign: "middle", autoSize: "none" },
    });
  }
  if (mark === "dot") {
    const box = rectAbout(at, MARK_SIZE / 2, MARK_SIZE / 2);
    return createAnnotation("circle", { ...common, box, rotation: 0, fillColour: BLACK, strokeWidth: 0 });
  }
  // For a click at (100, 200), the first point of the check, (-0.45, -0.05), lands at (94.6,
  // 199.4).
  const placed = ({ x, y }: Point) => ({ x: at.x + x * MARK_SIZE, y: at.y + y * MARK_SIZE });
  const line = { ...common, strokeWidth: 1.6 };
  if (mark === "cross") {
    return createAnnotation("ink", { ...line, strokes: CROSS.map((ends) => ends.map(placed)), highlighter: false });
  }
  const endings = { startEnding: "None", endEnding: "None" } as const;
  return createAnnotation("polyline", { ...line, ...endings, points: CHECK.map(placed) });
}

/** Puts a signature round the place, upright for the reader, and selects it, so that it can be moved and sized. */
export function placeSignature(role: SignatureRole, picture: SignaturePicture, { page, at }: FillPlace): void {
  const sheet = engineInFront().readerSpace(page + 1);
  if (!sheet) return;
  const { width, height } = PICTURE_BOXES[role];
  // The box is measured out on the sheet, where the width runs across for the reader, and only
  // then carried to the page. On a page turned by 90 degrees the 150 by 50 of a signature becomes
  // a tall box.
  const box = transformRect(sheet.toPage, rectAbout(transformPoint(sheet.fromPage, at), width, height));
  addSignaturePicture(role, picture, { page, box, rotation: sheet.turn });
}

/** Puts a signature into a form field. Most signature fields don't say how they are turned: these are upright for the reader. */
export function signInField(
  role: SignatureRole,
  picture: SignaturePicture,
  { page, rect: box, rotation, fieldName: field }: Pick<PageWidget, "page" | "rect" | "rotation" | "fieldName">,
): void {
  // The operator is `||` and not `??` because a rotation of 0 has to fall through as well: a field
  // with 0 on a sheet turned by 90 gets 90.
  const turn = rotation || engineInFront().readerSpace(page + 1)?.turn || 0;
  addSignaturePicture(role, picture, { page, box, rotation: turn, field });
}

export interface PictureBox {
  readonly page: PageIndex;
  readonly box: Rect;
  readonly rotation: PageRotation;
  /** The name of the form field that is signed. */
  readonly field?: string;
}

/**
 * Drawn signatures become ink strokes and the other pictures become a stamp with an image. The box
 * is the space available, and the picture is fitted into it, so its proportions are kept.
 */
export function addSignaturePicture(role: SignatureRole, picture: SignaturePicture, place: PictureBox): void {
  const { page, box, rotation, field } = place;
  const own = ownFields(role === "signature" ? "Signature" : "Initials", {
    [SIGNATURE_DATA_KEYS.role]: role,
    ...(field !== undefined && { [SIGNATURE_DATA_KEYS.field]: field }),
  });
  if (picture.kind === "ink") {
    const { strokes, width } = fitInk(picture, box, rotation);
    // A colour that can't be parsed becomes black, so the signature is still placed.
    const colour = parseHexColour(picture.colour) ?? BLACK;
    const { userUnit = 1 } = engineInFront().readerSpace(page + 1) ?? {};
    // The width is rounded in points of paper and then turned back into units of the page. With a
    // user unit of 2, a width of 0.333 becomes 0.666, then 0.67, and is stored as 0.335.
    const strokeWidth = roundTo(width * userUnit, 2) / userUnit;
    add(createAnnotation("ink", { page, strokes, colour, strokeWidth, highlighter: false, ...own }));
    return;
  }
  const { mimeType, dataBase64, pixelWidth, pixelHeight } = picture;
  const { width, height } = signatureSize(picture);
  // At 90 or 270 degrees the picture's width runs along the height of the box, so both sizes are
  // swapped for the fitting. A picture of 200 by 100 in a box of 50 by 150 is fitted as 100 by 200
  // and covers 50 by 100; `upright` then turns this back into 100 by 50 about the same centre.
  const isAcross = rotation % 180 !== 0;
  const seen = fitIntoRect(box, isAcross ? { width: height, height: width } : { width, height });
  // A turned markup keeps the box that it had before.
  const upright = isAcross ? rectAbout(rectCentre(seen), seen.y2 - seen.y1, seen.x2 - seen.x1) : seen;
  const image = { mimeType, dataBase64, pixelWidth, pixelHeight };
  add(createAnnotation("stamp", { page, box: upright, rotation, name: "Signature", image, ...own }));
}

/** The markups that stand for the signature of a form field. */
export function signaturesOf(field: string): readonly Annotation[] {
  // Without a document in front there are no signatures, and the result is empty.
  const markups = storeInFront()?.all() ?? [];
  return markups.filter(({ data }) => data[SIGNATURE_DATA_KEYS.field] === field);
}

/**
 * The given data is spread last, so it would win over the layer and the status if it used the same
 * keys.
 */
function ownFields(subject: string, data: MarkupData = {}) {
  const { author, layer } = appStore.get();
  const common = { [MARKUP_DATA_KEYS.layer]: layer, [MARKUP_DATA_KEYS.status]: "open" };
  return { subject, author, data: { ...common, ...data } };
}

function add(markup: Annotation): void {
  const { store, selection, history } = engineInFront().requireMarkupEngine();
  // The store answers with a list of what it added. If that is empty, the selection is cleared
  // below instead of keeping an earlier markup selected.
  const [added] = store.add(markup, { source: "create" });
  history.flush();
  selection.set(added ? [added.id] : []);
}
