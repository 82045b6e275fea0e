/*
 * Wraps a page source so that objects come out with destinations that point straight at page
 * objects. Names are read once, up front, when the catalog has any, and the page list turns page
 * indexes into references. After that each `get` sends the fetched value through `settled`, which
 * looks into lists, a page's annotations, `Dest` and `GoTo` actions. Changed dictionaries are
 * rebuilt, so the values of the underlying source stay untouched.
 */
import { explicitDestination, type NamedDestinations, readNamedDests } from "@quorvel/pdf/files/page-copy/destinations";
import { type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import type { PageLeaf } from "@quorvel/pdf/files/page-copy/pageTree";
import { isName } from "@quorvel/pdf/files/page-copy/textStrings";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dictValue, isDictValue as isDict, refValue } from "@quorvel/pdf/objects/syntax/pdfValue";

/**
 * Reads a file as if its links and bookmarks gave their pages themselves, not by name or number: copied pages leave the
 * names behind, and get other numbers.
 */
export async function withOwnLinks(
  source: PageCopySource,
  catalog: PdfDict,
  pages: readonly PageLeaf[],
): Promise<PageCopySource> {
  const hasNames = ["Dests", "Names"].some((key) => catalog.entries.has(key));
  const links = new OwnLinks(source, hasNames ? await readNamedDests(source, catalog) : null, pages);
  return {
    get: async (num) => {
      const object = await source.get(num);
      const value = object && (await links.settled(object.value));
      // `settled` hands back the very value it got when nothing had to change, so comparing
      // identity is enough to pass the source's own object on.
      return value === undefined || value === object?.value ? object : { value };
    },
  };
}

class OwnLinks {
  constructor(
    private readonly source: PageCopySource,
    private readonly named: NamedDestinations | null,
    private readonly pages: readonly PageLeaf[],
  ) {}

  async settled(value: PdfValue): Promise<PdfValue> {
    // The annotations of a page may stand in its list itself.
    if (Array.isArray(value)) return value.some(isDict) ? Promise.all(value.map((part) => this.settled(part))) : value;
    if (!isDict(value) || value.stream) return value;
    const { entries } = value;
    const annotations = entries.get("Annots");
    if (Array.isArray(annotations)) {
      // A list of bare references comes back as the same array, and the page stays as it is; those
      // annotations are settled when they are fetched themselves.
      const settled = await this.settled(annotations);
      return settled === annotations ? value : dictValue(new Map(entries).set("Annots", settled));
    }
    const place = this.#placeOf(await resolveValue(this.source, entries.get("Dest")));
    if (place) return dictValue(new Map(entries).set("Dest", place));
    const action = await resolveValue(this.source, entries.get("A"));
    // Other actions can carry a `D` too, but `GoToR` counts the pages of another file, so its
    // numbers must not be looked up here.
    if (!isDict(action) || !isName(action.entries.get("S"), "GoTo")) return value;
    const target = this.#placeOf(await resolveValue(this.source, action.entries.get("D")));
    if (!target) return value;
    return dictValue(new Map(entries).set("A", dictValue(new Map(action.entries).set("D", target))));
  }

  /** Null for a destination that can stay as it is. */
  #placeOf(destination: PdfValue | undefined): PdfValue | null {
    const place = explicitDestination(destination, this.named);
    if (!place) return null;
    // With objects 3, 4 and 5 as pages, `[2 /Fit]` becomes `[5 0 R /Fit]`. An index past the last
    // page finds nothing and falls through.
    const page = typeof place[0] === "number" ? this.pages[place[0]] : undefined;
    if (page) return [refValue(page.num, page.gen), ...place.slice(1)];
    return place === destination ? null : place;
  }
}
