/*
 * Joins several files into one by giving combinePdfs two callbacks that share a set of taken ids,
 * a list of elements for each file and one column store. While a file is prepared, what it holds
 * beside its pages is collected; once the start pages are known, all of it is written in one go,
 * or nothing if no file brought anything.
 */
import { broughtBeside, broughtMarkups } from "@app/drawings/drafts/pageWays";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { CombineEntry, CombineOptions, CombineResult } from "@quorvel/editing/pages/files/combineFiles";
import { BroughtColumns } from "./broughtColumns";

/** Makes one file of several, with all that belongs to their pages: markups under ids of their own, and scales. */
export async function joinFiles(
  entries: readonly CombineEntry[],
  options: Pick<CombineOptions, "sink" | "signal" | "onProgress"> = {},
): Promise<CombineResult> {
  const [{ combinePdfs }, { prepareToJoin, writeOtherElements }] = await Promise.all([
    import("@quorvel/editing/pages/files/combineFiles"),
    import("@quorvel/annotations/pdf/writing"),
  ]);
  const takenIds = new Set<string>();
  const files: (readonly XmlElement[])[] = [];
  const columns = new BroughtColumns(EMPTY_COLUMN_STORE);
  return combinePdfs(entries, {
    ...options,
    prepare(file) {
      files.push(prepareToJoin(file, takenIds, { columnIds: columns.add }).beside);
    },
    complete(document, starts) {
      if (files.every((elements) => elements.length === 0)) return;
      // A file that starts at 5 has its page 2 at 7. Elements and starts are paired by index, so
      // files have to be prepared in the order of the starts.
      const moved = files.map((elements, index) => ({ elements, way: (page: number) => starts[index] + page }));
      writeOtherElements(document, [...broughtBeside(moved), ...columns.elements, ...broughtMarkups(moved)]);
    },
  });
}
