import { dateLocale } from "@app/model/stamps/dateLocale";
import { appStore } from "@app/state/app-store/appStore";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad, roundTo } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { SIGNATURE_DATA_KEYS } from "@quorvel/forms/fields/dataKeys";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { fitInk, fitInto, type SignatureRole, signatureSize } from "../picture-signatures/drawnSignatures";
import type { FillMark } from "./fillStore";

/** A place on a page, and how the page is turned on the screen: what is put there stands upright. */
export interface FillPlace {
  readonly page: PageIndex;
  readonly at: Point;
  readonly rotation: PageRotation;
}

const MARK_SIZE = 12;
const DATE_SIZE = 11;
/** In page units. */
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

export function placeMark(mark: FillMark, { page, at, rotation }: FillPlace): void {
  const common = { page, colour: BLACK, ...ownFields(`${mark[0].toUpperCase()}${mark.slice(1)} mark`) };
  if (mark === "date") {
    const contents = new Date().toLocaleDateString(dateLocale());
    const [width, height] = [contents.length * DATE_SIZE * 0.6 + 8, DATE_SIZE * 1.2 + 6];
    const box = rectAbout(at, width, height);
    const font = { family: "Helvetica", size: DATE_SIZE, colour: BLACK };
    add(
      createAnnotation("freetext", {
        ...{ ...common, box, rotation, contents, font, strokeWidth: 0 },
        ...{ kind: "typewriter", callout: null, align: "centre", verticalAlign: "middle", autoSize: "none" },
      }),
    );
  } else if (mark === "dot") {
    const box = rectAbout(at, MARK_SIZE / 2, MARK_SIZE / 2);
    add(createAnnotation("circle", { ...common, box, rotation: 0, fillColour: BLACK, strokeWidth: 0 }));
  } else {
    const turned = (point: Point) =>
      rotatePoint({ x: at.x + point.x * MARK_SIZE, y: at.y + point.y * MARK_SIZE }, degToRad(rotation), at);
    const line = { ...common, strokeWidth: 1.6 };
    if (mark === "cross") {
      add(createAnnotation("ink", { ...line, strokes: CROSS.map((ends) => ends.map(turned)), highlighter: false }));
    } else {
      const endings = { startEnding: "None", endEnding: "None" } as const;
      add(createAnnotation("polyline", { ...line, ...endings, points: CHECK.map(turned) }));
    }
  }
}

/** Puts a signature round the place, and selects it, so that it can be moved and sized. */
export function placeSignature(
  role: SignatureRole,
  picture: SignaturePicture,
  { page, at, rotation }: FillPlace,
): void {
  const { width, height } = PICTURE_BOXES[role];
  const isAcross = rotation % 180 !== 0;
  const box = isAcross ? rectAbout(at, height, width) : rectAbout(at, width, height);
  addSignaturePicture(role, picture, { page, box, rotation });
}

export interface PictureBox {
  readonly page: PageIndex;
  readonly box: Rect;
  readonly rotation: PageRotation;
  /** The name of the form field that is signed. */
  readonly field?: string;
}

export function addSignaturePicture(role: SignatureRole, picture: SignaturePicture, place: PictureBox): void {
  const { page, box, rotation, field } = place;
  const own = ownFields(role === "signature" ? "Signature" : "Initials", {
    [SIGNATURE_DATA_KEYS.role]: role,
    ...(field !== undefined && { [SIGNATURE_DATA_KEYS.field]: field }),
  });
  if (picture.kind === "ink") {
    const { strokes, width } = fitInk(picture, box, rotation);
    const colour = parseHexColour(picture.colour) ?? BLACK;
    add(createAnnotation("ink", { page, strokes, colour, strokeWidth: roundTo(width, 2), highlighter: false, ...own }));
    return;
  }
  const { mimeType, dataBase64, pixelWidth, pixelHeight } = picture;
  const { width, height } = signatureSize(picture);
  const isAcross = rotation % 180 !== 0;
  const seen = fitInto(box, isAcross ? { width: height, height: width } : { width, height });
  // A turned markup keeps the box that it had before.
  const upright = isAcross ? rectAbout(rectCentre(seen), seen.y2 - seen.y1, seen.x2 - seen.x1) : seen;
  const image = { mimeType, dataBase64, pixelWidth, pixelHeight };
  add(createAnnotation("stamp", { page, box: upright, rotation, name: "Signature", image, ...own }));
}

/** The markups that stand for the signature of a form field. */
export function signaturesOf(field: string): readonly Annotation[] {
  const markups = currentAdapter().annotationStore()?.all() ?? [];
  return markups.filter(({ data }) => data[SIGNATURE_DATA_KEYS.field] === field);
}

function ownFields(subject: string, data: MarkupData = {}) {
  const { author, layer } = appStore.get();
  const common = { [MARKUP_DATA_KEYS.layer]: layer, [MARKUP_DATA_KEYS.status]: "open" };
  return { subject, author, data: { ...common, ...data } };
}

function add(markup: Annotation): void {
  const { store, selection, history } = currentAdapter().requireMarkupEngine();
  const [added] = store.add(markup, { source: "create" });
  history.flush();
  selection.set(added ? [added.id] : []);
}
