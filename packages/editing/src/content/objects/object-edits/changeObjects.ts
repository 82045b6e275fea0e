import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { translationMatrix } from "@quorvel/core/geometry/matrix";
import { moveRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { pageInfoAt } from "../../../pages/sequence/pageGeometry";
import type { PlacedImage, PlacedText } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { checkContentIsWhole } from "../../stream/pageContents";
import { findTextOrPicture, itemAt, type PageState, takePageState, writePageState } from "../page-objects/pageState";
import { dropMarkTexts, editPageContent } from "./editPageContent";
import {
  BehindFrames,
  type CroppedPicture,
  croppedPicture,
  type Framed,
  framesAround,
  isDrawnOver,
  leftFrames,
} from "./frames";
import {
  type ObjectEdit,
  type PathColours,
  pageMove,
  RESTORE,
  type Replacements,
  SAVE,
  withReplacements,
} from "./objectEdit";
import { editPath } from "./pathEdits";
import { stencilGround, withStencilGrounds } from "./stencilGround";
import { isolateTextShow, keepTextAdvance } from "./textShows";

/** Gives the page's new operations. */
export function deletePageObjects(
  document: PDFDocument,
  index: PageIndex,
  ids: readonly string[],
): readonly ContentOp[] {
  return removeObjects(takePageState(document, index), ids);
}

/** As `deletePageObjects`, on a page that was read already. */
export function removeObjects(state: PageState, ids: readonly string[]): readonly ContentOp[] {
  return editObjects(state, withStencilGrounds(state, ids), { kind: "delete" }, (operation, item) =>
    item.kind === "text" ? keepTextAdvance(operation, item) : [],
  );
}

/**
 * Shifts texts, pictures and paths. What would leave a frame that cuts it off is drawn behind that, and a cropped picture stays
 * cropped, unless it would hide what its frame draws over it. Of what stands in forms only paths can be moved, and only within
 * their form.
 */
export function movePageObjects(document: PDFDocument, index: PageIndex, named: readonly string[], by: Point): void {
  const state = takePageState(document, index);
  const ids = withStencilGrounds(state, named);
  const { cropBox: sheet } = pageInfoAt(state.page, index);
  const objects = new Map(ids.map((id) => [id, ownObject(state, id)]));
  const leaving = leftFrames(
    state,
    [...objects.values()].filter((object) => object !== null),
    { by, sheet },
  );
  const cropped = new Map<Framed, CroppedPicture>();
  const pictures = [...objects.values()].filter((object) => object?.kind === "image");
  const around = framesAround(state, new Set(pictures.map((picture) => picture.index)));
  for (const object of pictures) {
    const crop = croppedPicture(state, object, sheet, around);
    if (!crop || crop.frame.start < 0 || stencilGround(state, object.index)) continue;
    const left = leaving.get(object);
    if (!left && isDrawnOver(state, object, crop.frame, moveRect(crop.seen, by.x, by.y))) continue;
    cropped.set(object, crop);
    leaving.set(object, left && left.start < crop.frame.start ? left : crop.frame);
  }
  const edits: Replacements = new Map();
  const behind = new BehindFrames(state.ops, edits);
  // What lay over another one still does.
  for (const [item, frame] of [...leaving].sort(([a], [b]) => a.index - b.index)) {
    behind.draw(item, { frame, change: translationMatrix(by.x, by.y), shows: cropped.get(item)?.shows });
    if (item.kind === "path") editPath(state, item.index, { kind: "delete" }, edits);
    else edits.set(item.index, item.kind === "text" ? keepTextAdvance(state.ops[item.index], item) : []);
  }
  const staying = ids.filter((id) => !leaving.has(objects.get(id)!));
  const move = (operation: ContentOp, item: PlacedText | PlacedImage) =>
    item.kind === "text"
      ? isolateTextShow(operation, item, { move: by })
      : [SAVE, pageMove(item.ctm, by), operation, RESTORE];
  editObjects(state, staying, { kind: "move", by, sheet }, move, edits);
}

const KINDS = { t: "text", i: "image", p: "path" } as const;

/** A text, a picture or a path that the page itself draws. */
function ownObject({ items }: PageState, id: string): Framed | null {
  const [, kind, place] = /^([tip])(\d+)$/.exec(id) ?? [];
  return kind ? itemAt(items, KINDS[kind as keyof typeof KINDS], Number(place)) : null;
}

/** Gives texts and paths of the page itself another colour to be filled with. All else about them stays. */
export function recolourTexts(document: PDFDocument, index: PageIndex, ids: readonly string[], colour: Colour): void {
  const state = takePageState(document, index);
  const [texts, paths] = [ids.filter((id) => id.startsWith("t")), ids.filter((id) => !id.startsWith("t"))];
  const edits: Replacements = new Map();
  for (const id of texts) {
    const item = findTextOrPicture(state, id);
    if (item.kind === "text") edits.set(item.index, isolateTextShow(state.ops[item.index], item, { colour }));
  }
  editObjects(state, paths, { kind: "colour", fill: colour, stroke: colour }, () => [], edits);
}

/** Gives paths other colours for their lines, for their areas, or for both. */
export function recolourPageObjects(
  document: PDFDocument,
  index: PageIndex,
  ids: readonly string[],
  colours: PathColours,
): void {
  const state = takePageState(document, index);
  checkContentIsWhole(state.page);
  writePageState(state, withReplacements(state.ops, editPageContent(state, ids, { kind: "colour", ...colours })));
}

/** `replace` gives what draws a text or a picture of the page itself from now on. */
function editObjects(
  state: PageState,
  ids: readonly string[],
  edit: ObjectEdit,
  replace: (operation: ContentOp, item: PlacedText | PlacedImage) => readonly ContentOp[],
  edits: Replacements = new Map(),
): readonly ContentOp[] {
  checkContentIsWhole(state.page);
  for (const id of ids) {
    if (isInnerId(id)) continue;
    const item = findTextOrPicture(state, id);
    edits.set(item.index, replace(state.ops[item.index], item));
  }
  if (edit.kind === "delete") dropMarkTexts(state, edits);
  const inner = ids.filter(isInnerId);
  const innerEdits = inner.length > 0 ? editPageContent(state, inner, edit) : [];
  const ops = withReplacements(state.ops, new Map([...edits, ...innerEdits]));
  writePageState(state, ops);
  return ops;
}

/** Whether an id names a path, or something that may stand in a form. */
function isInnerId(id: string): boolean {
  return /^[pqfx]/.test(id);
}
