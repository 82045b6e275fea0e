import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { addRotations } from "@quorvel/core/geometry/page";
import { moveRect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { editHandles } from "../editing/edit-handles/editHandles";
import type { EditHandle, HandleContext } from "../editing/edit-handles/handleKinds";
import { frameItem, handleItems, joinedOutlines, selectionOutline } from "../editing/editingOverlays";
import { canEditMarkup } from "../selection/markupSelection";
import type { MarkupShift, ToolContext } from "./base/tool";

/** How a page is shown. */
export interface OverlayPage {
  readonly index: number;
  readonly unitsPerPixel: number;
}

/** How a page is turned on the screen. */
export function shownRotation(context: ToolContext, page: number): PageRotation {
  return addRotations(context.page(page)?.rotation, context.viewerRotation);
}

function asEdited(markups: readonly Annotation[], previews: readonly Annotation[]): Annotation[] {
  const edited = new Map(previews.map((preview) => [preview.id, preview]));
  return markups.map((markup) => edited.get(markup.id) ?? markup);
}

/** The selected markups of a page as a running edit shows them. */
function selectedOn({ selection }: ToolContext, page: number, previews: readonly Annotation[]): Annotation[] {
  const { annotations } = selection;
  const shown = previews.length > 0 ? asEdited(annotations, previews) : annotations;
  return shown.filter((markup) => markup.page === page);
}

/** Of so many selected markups each has its own outline and handles. They would cover more. */
export const MOST_WITH_HANDLES = 200;

/** Their outlines and edit handles. */
export function selectionItems(
  context: ToolContext,
  page: OverlayPage,
  previews: readonly Annotation[],
): DrawingItem[] {
  const { unitsPerPixel } = page;
  if (context.selection.size > MOST_WITH_HANDLES) return outlinesOfMany(context, page);
  const rights = context.store.rights;
  const selected = selectedOn(context, page.index, previews);
  const handles = handleContextFor(context, page);
  const view = { unitsPerPixel, viewRotation: shownRotation(context, page.index) };
  return selected.flatMap((markup) => [
    selectionOutline(markup, view, canEditMarkup(markup, rights)),
    ...(handles ? handleItems(editHandles(markup, handles), unitsPerPixel) : []),
  ]);
}

interface KnownOutlines {
  readonly page: number;
  readonly unitsPerPixel: number;
  readonly items: DrawingItem[];
}

/** By the selected markups: each paint asks for them several times. */
const knownOutlines = new WeakMap<readonly Annotation[], KnownOutlines>();

function outlinesOfMany(context: ToolContext, { index: page, unitsPerPixel }: OverlayPage): DrawingItem[] {
  const { selection, store } = context;
  const { annotations } = selection;
  const known = knownOutlines.get(annotations);
  if (known?.page === page && known.unitsPerPixel === unitsPerPixel) return known.items;
  const rights = store.rights;
  const onPage = annotations.filter((markup) => markup.page === page);
  const byRight = groupBy(onPage, (markup) => canEditMarkup(markup, rights));
  const view = { unitsPerPixel, userUnit: context.page(page)?.userUnit };
  const items = Array.from(byRight, ([editable, markups]) => joinedOutlines(markups, view, editable));
  knownOutlines.set(annotations, { page, unitsPerPixel, items });
  return items;
}

/** The edit handles among the `selectionItems`, in their order. */
export function selectionHandles(
  context: ToolContext,
  page: OverlayPage,
  previews: readonly Annotation[],
): EditHandle[] {
  const handles = handleContextFor(context, page);
  if (!handles) return [];
  return selectedOn(context, page.index, previews).flatMap((markup) => editHandles(markup, handles));
}

/** One frame for all that a drag moves as one. */
export function shiftItems({ moving, by }: MarkupShift, page: number, unitsPerPixel: number): DrawingItem[] {
  return moving.page === page ? [frameItem(moveRect(moving.bounds, by.x, by.y), unitsPerPixel)] : [];
}

/** Null where the selected markups have no handles. */
export function handleContextFor(context: ToolContext, { index, unitsPerPixel }: OverlayPage): HandleContext | null {
  const page = context.page(index);
  if (!page || context.selection.size > MOST_WITH_HANDLES) return null;
  return {
    zoom: unitsPerPixel > 0 ? 1 / unitsPerPixel : 1,
    viewRotation: shownRotation(context, index),
    page,
    textDirection: context.textDirection?.bind(context) ?? null,
    drawnCaption: context.drawnCaption?.bind(context) ?? null,
    drawnAreaCaption: context.drawnAreaCaption?.bind(context) ?? null,
    allowRotation: context.allowRotation?.() ?? true,
    ...context.store.rights,
  };
}

/** A page's markups as they are to be drawn while an edit is under way; those that it moves here come last. */
export function withPreviews(
  page: number,
  markups: readonly Annotation[],
  previews: readonly Annotation[],
): readonly Annotation[] {
  if (previews.length === 0) return markups;
  const known = new Set(markups.map(({ id }) => id));
  const arriving = previews.filter(({ id }) => !known.has(id));
  return [...asEdited(markups, previews), ...arriving].filter((markup) => markup.page === page);
}
