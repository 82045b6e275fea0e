import { bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import type { OpOptions } from "@app/commands/pages/command-frame/op";
import { op } from "@app/commands/pages/command-frame/op";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { frontDrawing } from "@app/state/drawing/front";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { typedValuesOf } from "@quorvel/forms/fields/typedValues";
import type { DrawnKind, FieldChange, FormDesigner } from "@quorvel/forms/fields/writing/designFields";
import { formsStore } from "../formsStore";
import { designStore, selectFields } from "./designStore";

/** Each is a step that can be undone, like every change of the drawing's pages. */

async function design(
  label: string,
  change: (designer: FormDesigner) => void,
  options?: Pick<OpOptions, "of">,
): Promise<boolean> {
  const work = async () => {
    const { designForm } = await import("@quorvel/forms/fields/writing/designFields");
    await reopenWith(label, await designForm(await bytesForEdit(), change));
  };
  return op(label, work, options);
}

/** What was typed into a deleted or renamed field may come back with it, so no other field may get its name. */
function takenNames(): Iterable<string> {
  return typedValuesOf(frontDrawing()?.forms).keys();
}

export async function addField(kind: DrawnKind, page: PageIndex, rect: Rect): Promise<void> {
  const [chosen] = designStore.get().selected;
  const isGroup = formsStore.get().model?.field(chosen)?.type === "radio";
  let name = "";
  const isAdded = await design("Add field", (designer) => {
    name = designer.add({ kind, page, rect, taken: takenNames(), ...(isGroup && { group: chosen }) });
  });
  if (isAdded) selectFields([name]);
}

export async function removeFields(): Promise<void> {
  const names = designStore.get().selected;
  if (names.length === 0) return;
  if (await design("Delete field", (designer) => designer.remove(names))) selectFields([]);
}

export async function duplicateFields(): Promise<void> {
  const names = designStore.get().selected;
  let copies: readonly string[] = [];
  if (names.length === 0) return;
  const isDone = await design("Duplicate field", (designer) => {
    copies = designer.duplicate(names, takenNames());
  });
  if (isDone) selectFields(copies);
}

/** What a button of the form does: by the names of the fields, whether each is hidden from now on. */
export async function showOrHideFields(hidden: ReadonlyMap<string, boolean>): Promise<void> {
  const isHiding = [...hidden.values()].includes(true);
  await design(isHiding ? "Hide fields" : "Show fields", (designer) => {
    for (const [name, isHidden] of hidden) designer.setHidden(name, isHidden);
  });
}

/** The boxes of each field's places. */
export async function placeFields(
  rects: ReadonlyMap<string, readonly (Rect | null)[]>,
  of = frontDrawing(),
): Promise<boolean> {
  const place = (designer: FormDesigner) => {
    for (const [name, boxes] of rects) designer.place(name, boxes);
  };
  return design("Move field", place, { of });
}

export async function changeField(name: string, change: FieldChange): Promise<void> {
  let newName = name;
  const isDone = await design("Change field", (designer) => {
    newName = designer.change(name, change, takenNames());
  });
  if (isDone && newName !== name) selectFields([newName]);
}
