/*
 * Removes the named destinations that lead to removed page objects, both from the catalog's
 * `Dests` dictionary and from the name tree under `Names`. The dictionary loses single entries,
 * while the tree is first read into a flat list of pairs and then replaced by one node. Each of
 * the two is written only if a name went.
 */
import { destinationPageNum } from "@quorvel/pdf/files/page-copy/destinations";
import { resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dictValue, isRefValue as isRef } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { EditedObjects } from "./editedObjects";

const MAX_NODES = 10_000;
const MAX_DEPTH = 8;

/** Takes the names of pages that are gone out of a drawing. */
export async function dropDestinations(
  objects: EditedObjects,
  catalog: Map<string, PdfValue>,
  removed: ReadonlySet<number>,
): Promise<void> {
  const isGone = async (stored: PdfValue) => {
    const page = destinationPageNum(await resolveValue(objects, stored), null);
    return page !== null && removed.has(page);
  };
  const old = await objects.entriesOf(catalog.get("Dests"));
  const oldCount = old?.size;
  // Deleting the entry just visited is safe while a Map is iterated: no other entry is skipped.
  for (const [name, destination] of old ?? []) if (await isGone(destination)) old!.delete(name);
  if (old && old.size !== oldCount) objects.setWithin(catalog, "Dests", dictValue(old));

  const names = await objects.entriesOf(catalog.get("Names"));
  const pairs = names && (await namePairs(objects, names.get("Dests")));
  if (!names || !pairs) return;
  const kept: PdfValue[] = [];
  for (const [name, destination] of pairs) if (!(await isGone(destination))) kept.push(name, destination);
  // Each pair fills two places: of 3 pairs with one gone, `kept` holds 4 values, not 6. Equal
  // lengths mean nothing went.
  if (kept.length === 2 * pairs.length) return;
  names.set("Dests", objects.add(dictValue(new Map([["Names", kept]]))));
  objects.setWithin(catalog, "Names", dictValue(names));
}

/** In their order; null for a tree that is too large. */
async function namePairs(
  objects: EditedObjects,
  root: PdfValue | undefined,
): Promise<(readonly [PdfValue, PdfValue])[] | null> {
  const pairs: (readonly [PdfValue, PdfValue])[] = [];
  const seen = new Set<number>();
  let nodes = 0;
  const visit = async (value: PdfValue | undefined, depth: number): Promise<boolean> => {
    // A node met twice means a loop or a shared branch, and the whole tree is given up.
    if (isRef(value) && seen.has(value.num)) return false;
    if (isRef(value)) seen.add(value.num);
    // The root has depth 0, so nine levels pass. On null the caller leaves the tree as it is.
    if (++nodes > MAX_NODES || depth > MAX_DEPTH) return false;
    const node = await objects.entriesOf(value);
    const names = await resolveValue(objects, node?.get("Names"));
    for (let i = 0; Array.isArray(names) && i + 1 < names.length; i += 2) pairs.push([names[i], names[i + 1]]);
    const kids = await resolveValue(objects, node?.get("Kids"));
    for (const kid of Array.isArray(kids) ? kids : []) if (!(await visit(kid, depth + 1))) return false;
    return true;
  };
  return (await visit(root, 0)) ? pairs : null;
}
