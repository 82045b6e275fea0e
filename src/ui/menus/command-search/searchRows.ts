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

/** Every word of the query begins one of these. */
function areFound(query: readonly string[], words: readonly string[]): boolean {
  return query.every((wanted) => words.some((word) => word.startsWith(wanted)));
}

/** How far a row is from the query; null when it doesn't match. */
function distance({ label, path, keywords = [] }: CommandSearchRow, query: readonly string[]): number | null {
  const own = wordsOf(label);
  if (own.join(" ") === query.join(" ")) return -1; // before the longer names that begin so
  if (areFound(query, own)) return own.join(" ").startsWith(query.join(" ")) ? 0 : 1;
  const synonyms = commandSearchSynonyms.get(label.toLowerCase()) ?? [];
  const meant = [...own, ...[...keywords, ...synonyms].flatMap(wordsOf)];
  if (areFound(query, meant)) return 2;
  return areFound(query, [...meant, ...wordsOf(path)]) ? 3 : null;
}

/** The best matches first; what can't be used now comes after its equals. */
export function rankSearchRows(rows: readonly CommandSearchRow[], query: string, limit = 12): CommandSearchRow[] {
  const words = wordsOf(query);
  if (words.length === 0) return [];
  const unique = new Map(rows.toReversed().map((row) => [rowKey(row), row]));
  const ranked = rows
    .filter((row) => unique.get(rowKey(row)) === row)
    .flatMap((row) => {
      const found = distance(row, words);
      return found === null ? [] : [{ row, rank: found * 2 + (row.disabled ? 1 : 0) }];
    });
  return ranked
    .sort((a, b) => a.rank - b.rank)
    .slice(0, limit)
    .map(({ row }) => row);
}

/** What the list shows: what was used lately, then commands, tools, settings and the drawing's text. */
export function groupSearchRows(
  rows: readonly CommandSearchRow[],
  query: string,
  recentKeys: readonly string[],
  textRows: readonly CommandSearchRow[],
  limit = 12,
): SearchGroup[] {
  const words = wordsOf(query);
  const hasQuery = words.length > 0;
  // Enter takes the first row: that is the command whose whole name was typed.
  const isNamed = (row?: CommandSearchRow) =>
    Number(hasQuery && !!row && row.kind !== "text" && distance(row, words) === -1);
  const found = hasQuery ? rankSearchRows(rows, query, limit) : rows;
  const recent = recentKeys
    .flatMap((key) => found.find((row) => rowKey(row) === key) ?? [])
    .slice(0, MAX_RECENT_COMMANDS)
    .sort((a, b) => isNamed(b) - isNamed(a));
  const rest = hasQuery ? found.filter((row) => !recent.includes(row)) : [];
  const ofKind = (kind: string) => rest.filter((row) => (row.kind ?? "command") === kind);
  const groups = [
    { title: "Recent", rows: recent },
    { title: "Commands", rows: ofKind("command") },
    { title: "Tools", rows: ofKind("tool") },
    { title: "Settings", rows: ofKind("setting") },
    { title: "In the drawing", rows: textRows },
  ].filter((group) => group.rows.length > 0);
  return groups.toSorted((a, b) => isNamed(b.rows[0]) - isNamed(a.rows[0]));
}
