import type { PdfObjects } from "../objects/reader/pdfObjects";
import {
  dictValue,
  isDictValue,
  isRefValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../objects/syntax/pdfValue";
import type { CopyItem } from "../security/document-security/fileWriter";
import { unusedNumber, withObjects } from "./lostEnd";
import { pageEntriesBelow } from "./lostPageTree";

/** A small file can lead to one page with thousands of annotations from thousands of places. */
const MOST_COPIES = 50_000;
/** What leads from an annotation to others of its page. */
const NEIGHBOUR_KEYS = ["IRT", "Popup", "Parent"];
/** Tags belong to one place alone. */
const TAG_KEYS = ["StructParents", "StructParent"];

/**
 * Gives each sheet an object of its own where the page tree leads to one page from several places: what is drawn on one of
 * these sheets would stand on all of them. The very bytes where there is none.
 */
export function withOwnPages(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const trunk = objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages");
  if (objects.encrypted || !isRefValue(trunk)) return bytes;
  const copies = new PageCopies(objects);
  const seen = new Set([trunk.num]);
  const pending = [trunk];
  for (let branch = pending.pop(); branch; branch = pending.pop()) {
    const entries = objects.dict(branch)?.entries;
    const kids = objects.array(entries?.get("Kids")) ?? [];
    const branches: PdfRef[] = [];
    const own = kids.map((kid) => {
      const node = isRefValue(kid) ? objects.dict(kid) : undefined;
      if (!isRefValue(kid) || !node) return kid;
      const isKnown = seen.has(kid.num);
      seen.add(kid.num);
      if (!node.entries.has("Kids")) return isKnown ? copies.add(kid, node, branch) : kid;
      if (!isKnown) branches.push(kid); // nobody shows a whole branch again
      return kid;
    });
    // In the order of the sheets: links that lead to the page go on leading to the first.
    for (const kid of branches.reverse()) pending.push(kid);
    if (own.some((kid, index) => kid !== kids[index])) {
      copies.items.push({ num: branch.num, gen: branch.gen, value: dictValue(new Map(entries).set("Kids", own)) });
    }
  }
  return withObjects(bytes, objects, copies.items);
}

class PageCopies {
  readonly items: CopyItem[] = [];
  #free: number | null = null;

  constructor(private readonly objects: PdfObjects) {}

  /** The very page once there are too many. */
  add(page: PdfRef, dict: PdfDict, parent: PdfRef): PdfRef {
    const { objects, items } = this;
    const listed = objects.array(dict.entries.get("Annots")) ?? [];
    if (dict.stream || items.length + listed.length >= MOST_COPIES) return page;
    const copy = this.#newRef();
    const entries = pageEntriesBelow(parent, objects, dict, page);
    for (const key of TAG_KEYS) entries.delete(key);
    if (listed.length > 0) entries.set("Annots", this.#annotations(listed, copy));
    items.push({ num: copy.num, gen: 0, value: dictValue(entries) });
    return copy;
  }

  #annotations(listed: readonly PdfValue[], page: PdfRef): PdfValue[] {
    const { objects } = this;
    // A form field has the same object wherever it is shown.
    const isCopied = (value: PdfValue) => {
      const annotation = objects.dict(value);
      return annotation && !annotation.stream && objects.name(annotation.entries.get("Subtype")) !== "Widget";
    };
    const copies = new Map<number, PdfRef>();
    for (const value of listed) if (isRefValue(value) && isCopied(value)) copies.set(value.num, this.#newRef());
    const copyOf = (value: PdfValue) => {
      const entries = new Map(objects.dict(value)!.entries).set("P", page);
      for (const key of NEIGHBOUR_KEYS) {
        const neighbour = entries.get(key);
        const copy = isRefValue(neighbour) ? copies.get(neighbour.num) : undefined;
        if (copy) entries.set(key, copy);
      }
      for (const key of TAG_KEYS) entries.delete(key);
      return dictValue(entries);
    };
    for (const [num, copy] of copies) this.items.push({ num: copy.num, gen: 0, value: copyOf(objects.get(num)!) });
    return listed.map((value) => {
      if (isRefValue(value)) return copies.get(value.num) ?? value;
      return isDictValue(value) && isCopied(value) ? copyOf(value) : value;
    });
  }

  #newRef(): PdfRef {
    this.#free ??= unusedNumber(this.objects);
    return refValue(this.#free++);
  }
}
