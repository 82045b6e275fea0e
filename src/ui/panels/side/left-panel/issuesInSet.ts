import type { SetEntry, SetPage } from "@app/model/drawing-set/set-file/setFile";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Sheets that several files have, as when old issues stay in the set: the words in which the names of those files differ. */
export function issuesInSet(
  rows: readonly SetPage[],
  entries: readonly Pick<SetEntry, "path">[],
): ReadonlyMap<PageNumber, string> {
  const issues = new Map<PageNumber, string>();
  for (const sheets of groupBy(rows, ({ number, name }) => `${number}\n${name}`).values()) {
    if (new Set(sheets.map(({ entry }) => entry)).size < 2) continue;
    const names = differingWords(sheets.map(({ entry }) => entries[entry]?.path ?? ""));
    for (const [index, { setPage }] of sheets.entries()) issues.set(setPage, names[index]!);
  }
  return issues;
}

/** Files of one name, from different folders, have none. */
function differingWords(paths: readonly string[]): string[] {
  if (new Set(paths).size === 1) return paths.map(() => "");
  const words = paths.map((path) => path.replace(/\.pdf$/i, "").split(/(?<=[\s_/\\])/));
  const isShared = (place: number) => words.every((name) => name.length > 1 && name.at(place) === words[0]!.at(place));
  while (isShared(0)) for (const name of words) name.shift();
  while (isShared(-1)) for (const name of words) name.pop();
  return words.map((name) => name.join("").trim());
}
