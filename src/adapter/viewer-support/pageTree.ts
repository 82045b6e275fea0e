import type { PageIndex } from "@quorvel/core/pageCounting";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import { isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax";

const MAX_DEPTH = 64;
const MAX_PAGES = 1_000_000;
const MAX_USER_UNIT = 75_000;

/** How many pages a file has, and their units, without opening it as a drawing. */
export interface PageUnits {
  readonly pageCount: number;
  /** The user unit is 1 for a page that isn't there. */
  geometry(page: PageIndex): { readonly userUnit: number };
}

/** A file that can't be read has no pages. */
export function walkPageTree(bytes: Uint8Array): PageUnits {
  let units: readonly number[] = [];
  try {
    units = userUnitsOf(PdfObjects.open(bytes));
  } catch {
    // It has no pages then.
  }
  return { pageCount: units.length, geometry: (page) => ({ userUnit: units[page] ?? 1 }) };
}

function userUnitsOf(objects: PdfObjects): number[] {
  const units: number[] = [];
  const seen = new Set<number>();
  const root = objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages");
  const waiting: { readonly node: PdfValue | undefined; readonly depth: number }[] = [{ node: root, depth: 0 }];
  for (let next = waiting.pop(); next && units.length < MAX_PAGES; next = waiting.pop()) {
    const { node, depth } = next;
    if (isRefValue(node)) {
      if (seen.has(node.num)) continue;
      seen.add(node.num);
    }
    const entries = objects.dict(node)?.entries;
    if (!entries) continue;
    const kids = objects.name(entries.get("Type")) === "Page" ? undefined : objects.array(entries.get("Kids"));
    if (!kids) {
      const unit = objects.number(entries.get("UserUnit")) ?? 1;
      units.push(unit > 0 && unit <= MAX_USER_UNIT ? unit : 1);
    } else if (depth < MAX_DEPTH) {
      for (const kid of kids.toReversed()) waiting.push({ node: kid, depth: depth + 1 });
    }
  }
  return units;
}
