/*
 * Turns what is chosen on a page into commands that move, resize, restyle, reorder, recolour or
 * delete it. The choice comes from pageEditStore, as one text or picture or as a set of lines, or
 * the caller hands over the object itself. Restyling, setting a width and deleting a text go
 * through changeText; the rest hands runContentCommand a function that edits the document. The
 * commands resolve to a boolean, and those that read the store give false when nothing fitting is
 * chosen.
 */
import { workOn } from "@app/drawings/tabs/showing";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { addPoints } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type OrderStep, reorderPageObject } from "@quorvel/editing/content/objects/drawingOrder";
import {
  deletePageObjects,
  movePageObjects,
  recolourPageObjects,
} from "@quorvel/editing/content/objects/object-edits/changeObjects";
import type { PathObject, PictureObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { normaliseLink } from "@quorvel/editing/content/objects/text-runs/typedLinks";
import { resizePicture } from "@quorvel/editing/content/pictures/pagePictures";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { moveTextBlock } from "@quorvel/text/editing/blockEdits/blockEdits";
import { findTextObject } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { objectAnchor, runContentCommand } from "../contentCommands";
import { type ChosenPaths, type ContentObject, pageEditStore } from "../redaction-marks/pageEditStore";
import { isScannedText } from "./scannedText";
import { blockChange, changeText, deletion } from "./textChanges";

/** Lets go of the chosen text, picture or lines. */
export function clearChoice(): void {
  pageEditStore.set({ selected: null, path: null });
}

// Texts and pictures

export async function moveObject(page: PageIndex, object: ContentObject, by: Point): Promise<boolean> {
  // The words of a scan are invisible runs over its picture, so moving them would leave the ink
  // behind and put the searchable words in the wrong place.
  if (object.kind === "text" && isScannedText(object)) {
    showToast("The words of a scan can't be moved: they are part of its picture.");
    return false;
  }
  // Shifted by the same distance as the object, because the old anchor may no longer lie on it
  // after the move.
  const reselect = { page, at: addPoints(objectAnchor(object), by) };
  if (object.kind === "text") {
    return runContentCommand("Move text", (document) => moveTextBlock(document, object, by), { reselect });
  }
  return runContentCommand("Move image", (document) => movePageObjects(document, page, [object.id], by), { reselect });
}

export function resizeImage(page: PageIndex, { id }: PictureObject, box: Rect): Promise<boolean> {
  const reselect = { page, at: rectCentre(box) };
  return runContentCommand("Resize image", (document) => resizePicture(document, page, id, box), { reselect });
}

/**
 * On a scan this changes nothing: scanChange refuses a change that has a width.
 */
export function setTextWidth(block: TextBlock, width: number): Promise<boolean> {
  return changeText(blockChange("Text box width", block, { width }));
}

/** Changes how the chosen text looks, also when the person has just left its drawing: a field may have been left with it. */
export async function restyleSelectedText(change: Partial<TextStyle>, label: string): Promise<boolean> {
  // Drawing and choice are both read before the first await, so the change stays with the drawing
  // it was meant for even if another comes to the front while it waits.
  const drawing = frontDrawing();
  const { selected, busy } = pageEditStore.get();
  const object = selected?.object;
  if (!drawing || busy || object?.kind !== "text") return false;
  // Null stands both for a link that can't be read and for a change without a link text, so the
  // next check asks for the type again.
  const link = typeof change.link === "string" ? normaliseLink(change.link) : null;
  if (typeof change.link === "string" && link === null) {
    showToast("Type a web address (https://...) or an e-mail address.", "error");
    return false;
  }
  // The key decides, not its value: { bold: true } passes untouched, while { link: null } keeps
  // its null and so still says something about the link.
  const style = "link" in change ? { ...change, link } : change;
  const restyled = blockChange(label, object, { style, alignChosen: "align" in change });
  // The turn from workOn is handed on as `within`, so that the change runs in the turn already
  // held. No result from workOn counts as not done.
  return (await workOn(drawing, (turn) => changeText(restyled, { within: turn }))) ?? false;
}

const ORDER_LABELS: Readonly<Record<OrderStep, string>> = {
  front: "Bring to front",
  back: "Send to back",
  forward: "Bring forward",
  backward: "Send backward",
};

/** Draws the chosen object earlier or later than what it overlaps. */
export async function arrangeSelected(how: OrderStep): Promise<boolean> {
  const { selected } = pageEditStore.get();
  if (!selected) return false;
  const { page, object } = selected;
  const arrange = (document: PDFDocument) => {
    if (object.kind === "image") return reorderPageObject(document, page, object.id, how);
    // One by one, so that the parts of a text keep their order.
    const runs = how === "front" || how === "forward" ? object.runs : object.runs.toReversed();
    // With runs a, b, c, sending c, then b, then a to the back leaves them as a, b, c again.
    for (const run of runs) {
      // Each move can change where the other runs stand in the page's content, so a run is looked
      // up just before its own move. One that isn't found is skipped.
      const now = findTextObject(document, page, run);
      if (now) reorderPageObject(document, page, now.id, how);
    }
  };
  return runContentCommand(ORDER_LABELS[how], arrange, { reselect: { page, at: objectAnchor(object) } });
}

/**
 * A text needs its own way out: deletion also removes the links on its words or, on a scan, the
 * ink.
 */
export async function deleteSelectedObject(): Promise<boolean> {
  const { selected } = pageEditStore.get();
  if (!selected) return false;
  const { page, object } = selected;
  if (object.kind === "text") return changeText(deletion(object));
  return runContentCommand("Delete from page", (document) => deletePageObjects(document, page, [object.id]));
}

// Drawn lines

export function chosenLines({ object, extra }: ChosenPaths): readonly PathObject[] {
  // The object comes first, then the extras; recolourChosenLines changes that first one alone.
  return [object, ...extra];
}

const idsOf = (lines: readonly PathObject[]) => lines.map(({ id }) => id);

/**
 * All ids go into one call, as an id is tied to a place in the page's content and may not fit once
 * another line is gone.
 */
export async function deleteChosenLines(): Promise<boolean> {
  const { path } = pageEditStore.get();
  if (!path) return false;
  const lines = chosenLines(path);
  const label = lines.length > 1 ? "Delete lines" : "Delete line";
  return runContentCommand(label, (document) => deletePageObjects(document, path.page, idsOf(lines)));
}

export async function moveChosenLines(by: Point): Promise<boolean> {
  const { path } = pageEditStore.get();
  return path ? moveLines(path.page, chosenLines(path), by) : false;
}

/**
 * Takes its lines from the caller and doesn't look at pageEditStore, so they needn't be the chosen
 * ones.
 */
export function moveLines(page: PageIndex, lines: readonly PathObject[], by: Point): Promise<boolean> {
  const label = lines.length > 1 ? "Move lines" : "Move line";
  return runContentCommand(label, (document) => movePageObjects(document, page, idsOf(lines), by));
}

/** Only the first one: several lines are recoloured one by one. */
export async function recolourChosenLines(colour: Colour, which: "fill" | "stroke"): Promise<boolean> {
  const { path } = pageEditStore.get();
  if (!path) return false;
  const label = which === "fill" ? "Fill colour" : "Line colour";
  // The computed key names one colour only: "stroke" gives { stroke: colour } and says nothing of
  // the fill.
  return runContentCommand(label, (document) =>
    recolourPageObjects(document, path.page, [path.object.id], { [which]: colour }),
  );
}
