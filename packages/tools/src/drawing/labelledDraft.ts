import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import { hideMeasureCaption } from "@quorvel/annotations/measuring/labels/movedLabels";
import { applyLabelFit } from "@quorvel/annotations/measuring/labels/placement/lineFit";
import { type MeasureOverlayOptions, measureOverlayItems } from "@quorvel/annotations/measuring/takeoff/measureOverlay";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Tool } from "./base/tool";

/** What the label of a draft is placed against. */
export type DraftLabelContext = Omit<MeasureOverlayOptions, "unitsPerPixel">;
export type DraftLabelHook = (page: number, unitsPerPixel: number) => DraftLabelContext | null;

const hooks = new WeakMap<Tool, DraftLabelHook>();

/** Tells a tool what lies on the pages, so that its draft's label stands where that of the finished markup will. */
export function setDraftLabelHook(tool: Tool, hook: DraftLabelHook | null): void {
  if (hook) hooks.set(tool, hook);
  else hooks.delete(tool);
}

/** The draft under its label; `ownItems` draw the draft itself where its drawing list doesn't. */
export function labelledDraftItems(
  tool: Tool,
  draft: Annotation,
  unitsPerPixel: number,
  ownItems?: readonly DrawingItem[],
): DrawingItem[] {
  const context = contextOf(tool, draft.page, unitsPerPixel);
  const { ops, labels } = measureOverlayItems([draft], {
    ...context,
    others: context?.others?.filter(({ id }) => id !== draft.id),
    dragOffsets: undefined,
    viewports: undefined,
    unitsPerPixel,
  });
  if (ownItems) return [...ownItems, ...ops];
  const [fitted] = applyLabelFit([hideMeasureCaption(draft) ?? draft], labels);
  return [...markupDrawingList(fitted, { unitsPerPixel }), ...ops];
}

/** Without a context the label keeps clear of nothing, but it is drawn. */
function contextOf(tool: Tool, page: number, unitsPerPixel: number): DraftLabelContext | null {
  try {
    return hooks.get(tool)?.(page, unitsPerPixel) ?? null;
  } catch {
    return null;
  }
}
