/*
 * Finds arrays that serve one page as its Annots and have no other use. A first pass turns
 * references round, noting for each array object which reachable objects point to it. A second
 * keeps those whose sole user is a Page with that array under Annots.
 */
import { isDictValue, isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { reachableObjects } from "./revisionValues";
import type { RevisionObjects } from "./signaturesAndChanges";

/** The lists that are objects of their own and that a page uses for its annotations, and nothing else for anything: list to page. */
export function annotationLists(revision: RevisionObjects): ReadonlyMap<number, number> {
  const { objects } = revision;
  const users = new Map<number, number[]>();
  for (const user of reachableObjects(revision)) {
    // A number comes once per mention, so a page that names a list twice counts as two users and
    // the list is dropped.
    for (const num of referencesIn(objects.get(user))) {
      if (!Array.isArray(objects.get(num))) continue;
      const known = users.get(num);
      if (known) known.push(user);
      else users.set(num, [user]);
    }
  }
  const lists = new Map<number, number>();
  for (const [num, [page, ...others]] of users) {
    const value = objects.get(page!);
    if (others.length > 0 || !isDictValue(value) || objects.name(value.entries.get("Type")) !== "Page") continue;
    const list = value.entries.get("Annots");
    if (isRefValue(list) && list.num === num) lists.set(num, page!);
  }
  return lists;
}

function* referencesIn(value: PdfValue | undefined): Generator<number> {
  const pending = [value];
  while (pending.length > 0) {
    const part = pending.pop();
    if (isRefValue(part)) yield part.num;
    else if (Array.isArray(part)) for (const item of part) pending.push(item);
    else if (isDictValue(part)) for (const item of part.entries.values()) pending.push(item);
  }
}
