import type { PageLeaf } from "@quorvel/pdf/files/page-copy/pageTree";
import { isName } from "@quorvel/pdf/files/page-copy/textStrings";
import {
  isDictValue as isDict,
  isNameValue,
  isRefValue as isRef,
  type PdfDict,
  type PdfValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import type { EditedObjects } from "./editedObjects";

/** What destinations stand under, in pages, bookmarks, annotations, actions and lists of names. */
const LEADING_KEYS: ReadonlySet<string> = new Set([
  ...["Outlines", "First", "Next", "Names", "Dests", "Kids"],
  ...["OpenAction", "Annots", "A", "AA", "Dest", "D"],
]);
/** Their own keys are names, or say what sets an action off. */
const LEADING_WHOLE: ReadonlySet<string> = new Set(["Dests", "AA"]);

/**
 * Some programs write the number of a page into destinations where the page itself belongs. It would be another page's
 * number once pages move, so this writes the pages.
 */
export class NumberedPages {
  readonly #seen = new Set<number>();
  readonly #pending: { readonly num: number; readonly gen: number; readonly isWhole: boolean }[] = [];

  constructor(
    private readonly objects: EditedObjects,
    private readonly pages: readonly PageLeaf[],
  ) {}

  /** Gives the dictionary as it is then; the objects that it leads to are changed in their places. */
  async settle(dictionary: PdfDict): Promise<PdfDict> {
    const settled = this.#dictionary(dictionary, false);
    for (let next = this.#pending.pop(); next; next = this.#pending.pop()) {
      const { num, gen, isWhole } = next;
      const before = (await this.objects.get(num))?.value;
      const value = before && this.#value(before, isWhole);
      if (value && value !== before) this.objects.put({ num, gen, value });
    }
    return settled;
  }

  #value(value: PdfValue, isWhole: boolean): PdfValue {
    if (isRef(value) && !this.#seen.has(value.num)) {
      this.#seen.add(value.num);
      this.#pending.push({ ...value, isWhole });
    }
    if (Array.isArray(value)) return this.#list(value);
    return isDict(value) && !value.stream ? this.#dictionary(value, isWhole) : value;
  }

  #list(list: PdfValue[]): PdfValue[] {
    const [page, view] = list;
    if (isNameValue(view)) {
      const leaf = typeof page === "number" ? this.pages[page] : undefined;
      return leaf ? [refValue(leaf.num, leaf.gen), ...list.slice(1)] : list;
    }
    const parts = list.map((part) => this.#value(part, false));
    return parts.some((part, index) => part !== list[index]) ? parts : list;
  }

  #dictionary(dictionary: PdfDict, isWhole: boolean): PdfDict {
    const entries = new Map(dictionary.entries);
    // The pages of other files only have numbers.
    const leadsOut = ["GoToR", "GoToE"].some((kind) => isName(entries.get("S"), kind));
    let isChanged = false;
    for (const [key, part] of dictionary.entries) {
      if (!(isWhole || LEADING_KEYS.has(key)) || (leadsOut && key === "D")) continue;
      const settled = this.#value(part, LEADING_WHOLE.has(key));
      isChanged ||= settled !== part;
      entries.set(key, settled);
    }
    return isChanged ? { ...dictionary, entries } : dictionary;
  }
}
