import { commandSearchSynonyms } from "./synonyms";

/** One thing that the command search finds. */
export interface CommandSearchRow {
  readonly label: string;
  /** Where it lives: "View > Page layout". With the label it names the row. */
  readonly path: string;
  /** Its key as shown. */
  readonly hint?: string;
  readonly disabled?: boolean;
  /** Why it is disabled. */
  readonly why?: string;
  /** A command without it. */
  readonly kind?: "command" | "tool" | "setting" | "text";
  readonly keywords?: readonly string[];
  readonly run: () => unknown;
}

export interface SearchGroup {
  readonly title: string;
  readonly rows: readonly CommandSearchRow[];
}

const MAX_CHARS = 80;
export const MAX_RECENT_COMMANDS = 5;

export function rowKey({ path, label }: Pick<CommandSearchRow, "path" | "label">): string {
  return `${path} > ${label}`;
}

function wordsOf(text: string): string[] {
  return text
    .toLowerCase()
    .slice(0, MAX_CHARS)
    .split(/[^a-z0-9]+/)
    .filter(Boolean);
}

/** Every word of the query begins one of these. Who types "draw" wants a line, and not to close the drawing. */
function areFound(query: readonly string[], words: readonly string[]): boolean {
  const begins = (word: string, wanted: string) =>
    word.startsWith(wanted) && !(wanted === "draw" && word === "drawing");
  return query.every((wanted) => words.some((word) => begins(word, wanted)));
}

const EXACT = -2;
/** The name but for its signs: "Cloud" for "cloud+". */
const NAMED = -1;

/** How far a row is from what was typed; null when it doesn't match. */
function distance({ label, path, keywords = [] }: CommandSearchRow, typed: string): number | null {
  if (label.toLowerCase() === typed.trim().toLowerCase()) return EXACT;
  const query = wordsOf(typed);
  const own = wordsOf(label);
  if (own.join(" ") === query.join(" ")) return NAMED; // before the longer names that begin so
  if (areFound(query, own)) return own.join(" ").startsWith(query.join(" ")) ? 0 : 1;
  const synonyms = commandSearchSynonyms.get(label.toLowerCase()) ?? [];
  const meant = [...own, ...[...keywords, ...synonyms].flatMap(wordsOf)];
  if (areFound(query, meant)) return 2;
  return areFound(query, [...meant, ...wordsOf(path)]) ? 3 : null;
}

/** People write to the search as they would ask somebody. These words tell no command from another. */
const FILLERS = new Set(
  "how do i can change to a an the my this on of for with is are it in here pdf file plan drawing".split(" "),
);

/** The best matches first; what can't be used now comes after its equals. */
export function rankSearchRows(rows: readonly CommandSearchRow[], query: string, limit = 12): CommandSearchRow[] {
  const words = wordsOf(query);
  if (words.length === 0) return [];
  const unique = new Map(rows.toReversed().map((row) => [rowKey(row), row]));
  const ranked = rows
    .filter((row) => unique.get(rowKey(row)) === row)
    .flatMap((row) => {
      const found = distance(row, query);
      return found === null ? [] : [{ row, rank: found * 2 + (row.disabled ? 1 : 0) }];
    });
  const telling = words.filter((word) => !FILLERS.has(word));
  if (ranked.length === 0 && telling.length < words.length) return rankSearchRows(rows, telling.join(" "), limit);
  return ranked
    .sort((a, b) => a.rank - b.rank)
    .slice(0, limit)
    .map(({ row }) => row);
}

const MOST_FOUND = 12;

/** What the list shows: what was used lately, then commands, tools, settings and the drawing's text. */
export function groupSearchRows(
  rows: readonly CommandSearchRow[],
  query: string,
  recentKeys: readonly string[],
  textRows: readonly CommandSearchRow[],
): SearchGroup[] {
  const hasQuery = wordsOf(query).length > 0;
  // Enter takes the first row: that is the command whose whole name was typed.
  const nearness = (row?: CommandSearchRow) =>
    hasQuery && row && row.kind !== "text" ? Math.min(distance(row, query) ?? 0, 0) : 0;
  const found = hasQuery ? rankSearchRows(rows, query, MOST_FOUND) : rows;
  const recent = recentKeys
    .flatMap((key) => found.find((row) => rowKey(row) === key) ?? [])
    .slice(0, MAX_RECENT_COMMANDS)
    .sort((a, b) => nearness(a) - nearness(b));
  const rest = hasQuery ? found.filter((row) => !recent.includes(row)) : [];
  const ofKind = (kind: string) => rest.filter((row) => (row.kind ?? "command") === kind);
  const groups = [
    { title: "Recent", rows: recent },
    { title: "Commands", rows: ofKind("command") },
    { title: "Tools", rows: ofKind("tool") },
    { title: "Settings", rows: ofKind("setting") },
    { title: "In the drawing", rows: textRows },
  ].filter((group) => group.rows.length > 0);
  return groups.toSorted((a, b) => nearness(a.rows[0]) - nearness(b.rows[0]));
}
