import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { PlacedImage, PlacedText } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { checkContentIsWhole } from "../../stream/streamData";
import { findTextOrPicture, type PageState, takePageState, writePageState } from "../page-objects/pageState";
import { editPageContent } from "./editPageContent";
import {
  type ObjectEdit,
  type PathColours,
  pageMove,
  RESTORE,
  type Replacements,
  SAVE,
  withReplacements,
} from "./objectEdit";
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
  return editObjects(state, ids, { kind: "delete" }, (operation, item) =>
    item.kind === "text" ? keepTextAdvance(operation, item) : [],
  );
}

/** Shifts texts, pictures and paths. Of what stands in forms only paths can be moved. */
export function movePageObjects(document: PDFDocument, index: PageIndex, ids: readonly string[], by: Point): void {
  editObjects(takePageState(document, index), ids, { kind: "move", by }, (operation, item) =>
    item.kind === "text"
      ? isolateTextShow(operation, item, { move: by })
      : [SAVE, pageMove(item.ctm, by), operation, RESTORE],
  );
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
): readonly ContentOp[] {
  checkContentIsWhole(state.page);
  const edits: Replacements = new Map();
  for (const id of ids) {
    if (isInnerId(id)) continue;
    const item = findTextOrPicture(state, id);
    edits.set(item.index, replace(state.ops[item.index], item));
  }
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
