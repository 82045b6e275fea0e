/*
 * Reads and changes the selected markups of an open drawing on behalf of its controls. The
 * functions keep no state of their own: they take the selection, the store, the history and the
 * tool manager from the drawing. Changes of look, deletions and grouping go to the store first and
 * flush the history afterwards.
 */
import { freeTextBoxFor } from "@quorvel/annotations/drawing/free-text-layout";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations";
import type { Colour } from "@quorvel/core/geometry";
import { DraftingTool } from "@quorvel/tools/drawing/base/draftingTool";
import { FreeTextTool } from "@quorvel/tools/drawing/placement";
import { CalloutTool } from "@quorvel/tools/drawing/point-by-point";
import { deleteMarkups } from "@quorvel/tools/editing/markupOperations";
import {
  canEditMarkup,
  groupMarkups,
  groupMembers,
  isGroupMember,
  replaceMarkups,
  ungroupMarkups,
} from "@quorvel/tools/selection/markupSelection";
import type { OpenDrawing } from "./openDrawing";

export interface Look {
  /**
   * For free text and callouts this stands for the colour of the font.
   */
  readonly colour: Colour;
  readonly strokeWidth: number;
}

/** The look of the first selected markup, else that of the next one to be drawn. */
export function currentLook({ selection, manager }: OpenDrawing): Look | null {
  // With nothing selected `markup` is undefined, and the active tool's style counts instead.
  const [markup] = selection.annotations;
  if (markup) return markup.type === "freetext" ? { ...markup, colour: markup.font.colour } : markup;
  const { active } = manager;
  if (!active) return null;
  const writes = active instanceof FreeTextTool || active instanceof CalloutTool;
  return writes ? { ...active.style, colour: active.style.font.colour } : active.style;
}

/** Changes the selected markups, and those that the tool will draw. */
export function changeLook({ selection, manager, store, history }: OpenDrawing, look: Partial<Look>): void {
  // The patch carries the whole font with just its colour replaced, so the font's other settings
  // stay. A look with only a `strokeWidth` passes through unchanged.
  const withFont = <T extends { readonly font: FreeTextMarkup["font"] }>({ font }: T) =>
    look.colour ? { ...look, font: { ...font, colour: look.colour } } : look;
  const { active } = manager;
  // Runs whether or not anything is selected, so the next markup drawn matches the ones just
  // changed.
  if (active instanceof DraftingTool) active.restyle(withFont(active.style));
  // Markups that the current user may not edit keep their look, without a message.
  const markups = selection.annotations.filter((markup) => canEditMarkup(markup, { user: store.currentUser }));
  const changed = markups.map((markup) =>
    updateAnnotation(markup, markup.type === "freetext" ? withFont(markup) : look),
  );
  replaceMarkups(store, { source: "style" }, changed);
  history.flush();
}

export function deleteSelected({ selection, store, history }: OpenDrawing): void {
  deleteMarkups(store, selection.ids);
  history.flush();
}

function isGroupSelected({ selection, store }: OpenDrawing): boolean {
  const [first] = selection.ids;
  return selection.annotations.some(isGroupMember) && groupMembers(store, first).length === selection.size;
}

/** Makes one group of the selected markups, or takes apart the one that they are. */
export function toggleGroup(drawing: OpenDrawing): void {
  const { selection, store, history } = drawing;
  // Kept from before the change, so that the same markups can be selected again at the end.
  const { ids } = selection;
  if (isGroupSelected(drawing)) ungroupMarkups(store, ids);
  else groupMarkups(store, ids[0], ids);
  history.flush();
  selection.set(ids);
}

/** Whether people write the markup's text themselves. */
export function isWritten(markup: Annotation): boolean {
  // A count mark has the type "text" too, but nobody writes into it.
  return markup.type === "freetext" || (markup.type === "text" && !markup.count);
}

/** The selected markup whose text can be written. */
export function selectedText({ selection, store }: OpenDrawing): Annotation | null {
  // Markups without written text don't get in the way: a cloud with its free text, both selected,
  // still gives that one text. Two texts give null.
  const texts = selection.annotations.filter(isWritten);
  return texts.length === 1 && canEditMarkup(texts[0], { user: store.currentUser }) ? texts[0] : null;
}

export function writeText({ store }: OpenDrawing, { id }: Annotation, contents: string): void {
  // The callback works on the store's present markup. The one passed in gives only its id, as its
  // other fields may be out of date.
  store.update(id, (markup) => {
    // Only free text that sizes itself gets a new box. Otherwise the spread of `false` adds
    // nothing and the box stays as it is.
    const follows = markup.type === "freetext" && markup.autoSize === "auto";
    return updateAnnotation(markup, { contents, ...(follows && { box: freeTextBoxFor(markup, contents) }) });
  });
}
