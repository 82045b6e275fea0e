/*
 * Carries the drag of a tool or a whole set from its start to its drop. startDrag keeps what is
 * dragged in the module's `dragged`, and the drop handlers get it from there through take, which
 * also empties it, rather than from the event. While the pointer moves, dragOver and dragLeave set
 * and remove the data-drop mark of the element under it.
 */
import type { DragEvent } from "react";
import { putSetBefore } from "../model/setEdits";
import { chestLists } from "../model/toolChest";
import { putToolBefore } from "../using-tools/toolEdits";

const SET_TYPE = "application/x-quorvel-chest-set";
const TOOL_TYPE = "application/x-quorvel-chest-tool";

/** What is being dragged. Browsers tell what a drag carries only once it ends. */
export type Dragged = { readonly kind: "set"; readonly name: string } | { readonly kind: "tool"; readonly id: string };

let dragged: Dragged | null = null;

export function startDrag(event: DragEvent, what: Dragged): void {
  event.stopPropagation();
  dragged = what;
  const isSet = what.kind === "set";
  event.dataTransfer.setData(isSet ? SET_TYPE : TOOL_TYPE, isSet ? what.name : what.id);
  event.dataTransfer.effectAllowed = "move";
}

export function endDrag(): void {
  dragged = null;
}

/** Marks where it would go, and allows it there. */
export function dragOver(event: DragEvent<HTMLElement>, place: "before" | "after" | "inside"): void {
  // A browser refuses a drop on an element whose dragover isn't cancelled.
  event.preventDefault();
  event.stopPropagation();
  event.currentTarget.dataset.drop = place;
}

export function dragLeave({ currentTarget }: DragEvent<HTMLElement>): void {
  delete currentTarget.dataset.drop;
}

export function draggedKind(): Dragged["kind"] | null {
  return dragged?.kind ?? null;
}

export function isUpperHalf({ currentTarget, clientY }: DragEvent<HTMLElement>): boolean {
  const { top, height } = currentTarget.getBoundingClientRect();
  return clientY < top + height / 2;
}

/** A set goes before this one, a tool to its end. */
export function dropOnSet(event: DragEvent<HTMLElement>, set: string): void {
  const what = take(event);
  if (what?.kind === "set") putSetBefore(what.name, set);
  else if (what) putToolBefore(what.id, set, null);
}

export function dropOnTool(event: DragEvent<HTMLElement>, id: string, set: string): void {
  const isBefore = isUpperHalf(event);
  const what = take(event);
  if (what?.kind !== "tool" || what.id === id) return;
  // The dragged tool is left out, or a drop just above its old place could name the tool itself as
  // the one to go before. With A, B and C left, the lower half of B has place 1 and gives C; the
  // lower half of C has no next one, so null sends the tool to the end.
  const others = chestLists().tools.filter((tool) => tool.set === set && tool.id !== what.id);
  const place = others.findIndex((tool) => tool.id === id);
  putToolBefore(what.id, set, (isBefore ? id : others[place + 1]?.id) ?? null);
}

function take(event: DragEvent<HTMLElement>): Dragged | null {
  event.preventDefault();
  event.stopPropagation();
  dragLeave(event);
  const what = dragged;
  dragged = null;
  return what;
}
