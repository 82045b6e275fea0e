import type { RendererDocument } from "../renderer/types";
import type { WidgetDocument } from "./widgetDocument";

/** The full name of the field that each field and widget id belongs to. */
export function fieldNames({ rendererDocument, widgetState }: WidgetDocument): Promise<ReadonlyMap<string, string>> {
  widgetState.fieldNames ??= readFieldNames(rendererDocument);
  return widgetState.fieldNames;
}

async function readFieldNames(document: RendererDocument): Promise<ReadonlyMap<string, string>> {
  const fields = [...((await document.getFieldObjects()) ?? [])];
  const names = new Map<string, string>();
  const add = (id: string | undefined, name: string) => id && !names.has(id) && names.set(id, name);
  for (const [name, objects] of fields) for (const { id } of objects) add(id, name);
  // A field's kids may be fields with longer names of their own, which are known by now.
  for (const [name, objects] of fields) {
    for (const { kidIds } of objects) for (const id of kidIds ?? []) add(id, name);
  }
  return names;
}

/** The names of the calculated fields, in the order in which they are calculated. */
export async function calculationOrder(document: WidgetDocument): Promise<string[]> {
  if (document.destroyed) throw new Error("document destroyed");
  const ids = (await document.rendererDocument.getCalculationOrderIds()) ?? [];
  if (ids.length === 0) return [];
  const names = await fieldNames(document);
  return [...new Set(ids.flatMap((id) => names.get(id) ?? []))];
}
