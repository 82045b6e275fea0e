import type { RendererDocument } from "../renderer/rendererLibrary";
import { placeOfRendererPage, type WidgetDocument } from "./widgetDocument";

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

/** The pages that have fields of the form; null where it has none. */
export async function fieldPages(document: WidgetDocument): Promise<readonly number[] | null> {
  const fields = await document.rendererDocument.getFieldObjects();
  if (!fields) return null;
  const indexes = new Set([...fields.values()].flat().map(({ page }) => page ?? -1));
  const places = [...indexes].map((index) => (index < 0 ? null : placeOfRendererPage(document, index)));
  return places.filter((place) => place !== null).sort((a, b) => a - b);
}

/** The names of the calculated fields, in the order in which they are calculated. */
export async function calculationOrder(document: WidgetDocument): Promise<string[]> {
  if (document.destroyed) throw new Error("document destroyed");
  const ids = (await document.rendererDocument.getCalculationOrderIds()) ?? [];
  if (ids.length === 0) return [];
  const names = await fieldNames(document);
  return [...new Set(ids.flatMap((id) => names.get(id) ?? []))];
}
