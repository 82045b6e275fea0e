import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/types";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageRotation } from "@quorvel/core/geometry";
import { type EditHandle, editHandles, type HandleContext } from "../editing/editHandles";
import { handleItems, selectionOutline } from "../editing/editingOverlays";
import { canEditMarkup } from "../selection/markupSelection";
import type { ToolContext } from "./base";

/** How a page is shown. */
export interface OverlayPage {
  readonly index: number;
  readonly unitsPerPixel: number;
  /** Without one the page stands as its file says. */
  readonly rotation: PageRotation | undefined;
}

function asEdited(markups: readonly Annotation[], previews: readonly Annotation[]): Annotation[] {
  const edited = new Map(previews.map((preview) => [preview.id, preview]));
  return markups.map((markup) => edited.get(markup.id) ?? markup);
}

/** The selected markups of a page as a running edit shows them. */
function selectedOn({ selection }: ToolContext, page: number, previews: readonly Annotation[]): Annotation[] {
  return asEdited(selection.annotations, previews).filter((markup) => markup.page === page);
}

/** Their outlines and edit handles. */
export function selectionItems(
  context: ToolContext,
  page: OverlayPage,
  previews: readonly Annotation[],
): DrawingItem[] {
  const { unitsPerPixel } = page;
  const rights = { user: context.store.currentUser };
  const handles = handleContextFor(context, page);
  return selectedOn(context, page.index, previews).flatMap((markup) => [
    selectionOutline(markup, unitsPerPixel, canEditMarkup(markup, rights)),
    ...(handles ? handleItems(editHandles(markup, handles), unitsPerPixel) : []),
  ]);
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

export function handleContextFor(
  context: ToolContext,
  { index, unitsPerPixel, rotation }: OverlayPage,
): HandleContext | null {
  const page = context.page(index);
  if (!page) return null;
  return {
    zoom: unitsPerPixel > 0 ? 1 / unitsPerPixel : 1,
    viewRotation: rotation ?? page.rotation,
    page,
    textDirection: context.textDirection?.bind(context) ?? null,
    drawnCaption: context.drawnCaption?.bind(context) ?? null,
    drawnAreaCaption: context.drawnAreaCaption?.bind(context) ?? null,
    allowRotation: context.allowRotation?.() ?? true,
    user: context.store.currentUser,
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
