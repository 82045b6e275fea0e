import { groupBy } from "@quorvel/core/groupBy";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { FileReading } from "../fileReading";

/** The bookmarks of the drawing in front, while somebody follows them. */
export const outlineReading = new FileReading<readonly OutlineItem[]>({
  name: "bookmarks",
  read: async (bytes) => {
    const [{ loadPdf }, { readOutlineFrom }] = await Promise.all([
      import("@quorvel/editing/pages/frame/loadAndSavePdf"),
      import("@quorvel/editing/pages/navigation/outlines/readOutline"),
    ]);
    return readOutlineFrom(await loadPdf(bytes), { names: true }).items;
  },
  readPart: async (file, pageCount) => {
    const [{ openPart }, { readOutlineFrom }] = await Promise.all([
      import("../ranged/partialEdit"),
      import("@quorvel/editing/pages/navigation/outlines/readOutline"),
    ]);
    const part = await openPart(file, pageCount, { bookmarks: true });
    return part && readOutlineFrom(part.document, { names: true }).items;
  },
  carry: (before, now) => keepIds(before ?? [], now),
});

export const outlineStore = outlineReading.store;
export const followOutline = outlineReading.follow;

export function readOutlineNow(isAsked = false): Promise<void> {
  return outlineReading.readNow(isAsked);
}

/** Saves bookmarks by the given work, which changes the drawing. */
export async function withOutline(items: readonly OutlineItem[], work: () => Promise<void>): Promise<void> {
  if (!outlineReading.knowsPages) throw new Error("the pages have changed, and the bookmarks are still being read");
  return outlineReading.during(items, work);
}

/**
 * Every reading gives new ids. A bookmark keeps its own, so that it stays selected: it is known by its title, or by its
 * place when it has got another title.
 */
function keepIds(before: readonly OutlineItem[], read: readonly OutlineItem[]): readonly OutlineItem[] {
  const byTitle = groupBy(before.toReversed(), ({ title }) => title);
  const sameTitles = read.map(({ title }) => byTitle.get(title)?.pop());
  const known = new Set(sameTitles);
  return read.map((item, index) => {
    const inPlace = known.has(before[index]) ? undefined : before[index];
    const former = sameTitles[index] ?? inPlace;
    return former ? { ...item, id: former.id, children: keepIds(former.children, item.children) } : item;
  });
}
