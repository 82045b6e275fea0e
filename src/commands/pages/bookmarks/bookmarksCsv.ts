/*
 * Turns the tree of bookmarks into a CSV table. The tree is flattened into rows with their depth,
 * and each column then works out its cell from one row.
 */
import { type CsvColumn, csvTable } from "@quorvel/annotations/measuring/takeoff/csv";
import { flattenOutline } from "@quorvel/editing/pages/navigation/outlines/editing";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";

const MAX_CHARACTERS = 100_000;

interface BookmarkRow {
  readonly item: OutlineItem;
  /** 0 at the top. */
  readonly depth: number;
}

const COLUMNS: readonly CsvColumn<BookmarkRow>[] = [
  ["Title", ({ item }) => cellText(item.title)],
  ["Page", ({ item }) => pageOf(item)],
  ["Level", ({ depth }) => depth + 1],
  ["Action", ({ item }) => actionOf(item)],
  ["File", ({ item }) => cellText(item.remote?.file ?? "")],
  ["Destination", ({ item }) => cellText(destinationOf(item))],
];

/** One line for each bookmark, in reading order. */
export function bookmarksCsv(items: readonly OutlineItem[]): string {
  return csvTable(COLUMNS, flattenOutline(items));
}

function pageOf({ dest, remote }: OutlineItem): number | string {
  const page = dest?.page ?? remote?.page;
  // Page 0 is the first page, so only null and undefined leave the cell empty.
  return page == null ? "" : page + 1;
}

/**
 * The first match decides, and `destinationOf` keeps the same order, so that both cells of a row
 * speak of the same target.
 */
function actionOf({ dest, remote, uri, otherAction, actionKind }: OutlineItem): string {
  if (remote) return "Open file";
  if (dest) return "Go to page";
  if (uri !== null) return "Open link";
  if (!otherAction) return "None";
  return actionKind ? `Action (${actionKind})` : "Action";
}

function destinationOf({ dest, remote, uri, nameUsed }: OutlineItem): string {
  if (remote) return remote.dest ?? "";
  if (dest) return nameUsed?.name ?? dest.fit;
  return uri ?? "";
}

function cellText(text: string): string {
  const line = text.replace(/[\r\n]+/g, " ");
  // Cut by whole characters, so that no surrogate pair is split in two.
  const cut = line.length > MAX_CHARACTERS ? [...line].slice(0, MAX_CHARACTERS).join("") : line;
  // Some programs skip the blanks before a formula.
  return /^\s+[=+\-@]/.test(cut) ? `'${cut}` : cut;
}
