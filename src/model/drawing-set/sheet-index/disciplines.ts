import type { PageNumber } from "@quorvel/core/pageCounting";
import { type DisciplinePrefix, sheetLetters } from "../../sheets/sheetNumbers";
import { cleanSetText } from "../set-file/setText";

const MAX_LIST_TEXT = 10000;
const MAX_PREFIXES = 60;
const MAX_NAME = 40;

/** Letters, one separator, the name: "A = Architectural", "FP: Fire protection", "m mechanical". */
const PREFIX_LINE = /^([a-z]{1,3})\s*[=:\-\s]\s*(.*)$/is;

/** The group of sheets that belong to no discipline of the list. */
const UNSORTED = { key: "?", name: "Unsorted" };

export interface Sheet {
  readonly page: PageNumber;
  readonly number: string;
  readonly title: string;
  readonly revision: string;
}

export interface DisciplineGroup {
  /** The discipline's prefix, or "?" for the unsorted sheets. */
  readonly key: string;
  readonly name: string;
  /** Ascending. */
  readonly pages: readonly PageNumber[];
}

/** Reads the list that a person typed, a discipline a line. The first line for a prefix counts. */
export function parseDisciplinePrefixes(text: string): { prefixes: DisciplinePrefix[]; unused: string[] } {
  const prefixes: DisciplinePrefix[] = [];
  const unused: string[] = [];
  for (const line of text.slice(0, MAX_LIST_TEXT).split("\n")) {
    if (line.trim() === "") continue;
    const [, letters = "", rest] = PREFIX_LINE.exec(line.trim()) ?? [];
    const prefix = letters.toUpperCase();
    const name = cleanSetText(rest, MAX_NAME);
    const isKnown = prefixes.some((other) => other.prefix === prefix);
    if (name !== "" && !isKnown && prefixes.length < MAX_PREFIXES) prefixes.push({ prefix, name });
    else unused.push(cleanSetText(line, MAX_NAME));
  }
  return { prefixes, unused };
}

/** The discipline with the longest prefix that the sheet's letters start with. */
export function disciplineOf(
  number: string | null | undefined,
  prefixes: readonly DisciplinePrefix[],
): DisciplinePrefix | null {
  const letters = sheetLetters(number ?? "");
  const matching = prefixes.filter(({ prefix }) => letters !== "" && letters.startsWith(prefix));
  return matching.reduce<DisciplinePrefix | null>(
    (longest, candidate) => (longest && longest.prefix.length >= candidate.prefix.length ? longest : candidate),
    null,
  );
}

/** Groups in the order of the prefixes, the unsorted sheets last. `moves` holds the group that the user chose for a page. */
export function groupByDiscipline(
  sheets: readonly Sheet[],
  prefixes: readonly DisciplinePrefix[],
  moves: ReadonlyMap<PageNumber, string> = new Map(),
): DisciplineGroup[] {
  const groups = [...prefixes.map(({ prefix, name }) => ({ key: prefix, name })), UNSORTED];
  const pages = new Map(groups.map(({ key }) => [key, [] as PageNumber[]]));
  for (const { page, number } of sheets) {
    const chosen = pages.get(moves.get(page) ?? "");
    const own = pages.get(disciplineOf(number, prefixes)?.prefix ?? UNSORTED.key);
    (chosen ?? own)?.push(page);
  }
  return groups
    .map((group) => ({ ...group, pages: (pages.get(group.key) ?? []).sort((a, b) => a - b) }))
    .filter((group) => group.pages.length > 0);
}
