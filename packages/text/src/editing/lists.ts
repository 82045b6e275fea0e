/** Lists in the paragraph editor: plain lines, each with its marker, such as "  a. text". */
import { romanNumber } from "@quorvel/core/romanNumber";

/** A text after a command, with the selection in it. */
export interface ListEdit {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

export type ListKind = "bullet" | "numbered";

export interface ListItem {
  readonly level: number;
  readonly kind: ListKind;
  readonly marker: string;
  readonly body: string;
}

const ITEM = /^( *)(•|\d{1,4}\.|[a-z]\.|[ivxlc]{1,6}\.) (.*)$/s;
const MAX_LEVEL = 4;
const BULLET = "•";
const MAX_ROMAN = 399;
export function parseListItem(line: string): ListItem | null {
  const [, indent, marker, body] = ITEM.exec(line) ?? [];
  if (marker === undefined) return null;
  const level = Math.min(Math.floor(indent.length / 2), MAX_LEVEL);
  return { level, kind: marker === BULLET ? "bullet" : "numbered", marker, body };
}

const newItem = (kind: ListKind, level: number, body: string): ListItem => {
  return { kind, level, marker: kind === "bullet" ? BULLET : "1.", body };
};
const lineStart = ({ level, marker }: ListItem) => `${"  ".repeat(level)}${marker} `;
const lineOf = (item: ListItem) => lineStart(item) + item.body;

/** Where an item's body begins in a line as it stands, however it is indented. */
const bodyColumn = (line: string, { body }: ListItem) => line.length - body.length;

function markerOf(level: number, number: number): string {
  if (level % 3 === 0) return `${number}.`;
  if (level % 3 === 1) return `${String.fromCharCode(97 + ((number - 1) % 26))}.`;
  return `${romanNumber(Math.min(number, MAX_ROMAN)).toLowerCase()}.`;
}

/** What the first list begins with: notes often go on from another column. */
function firstNumberIn(lines: readonly string[]): number {
  const first = lines.map(parseListItem).find((item) => item?.kind === "numbered" && item.level === 0);
  return Number.parseInt(first?.marker ?? "", 10) || 1;
}

/** Numbers the items of every list anew, each level by itself. The first list goes on from where it began. */
function renumbered(lines: readonly string[], before: readonly string[]): string[] {
  let counters: number[] = [];
  let next = firstNumberIn(before);
  return lines.map((line) => {
    const item = parseListItem(line);
    if (!item) {
      counters = [];
      return line;
    }
    const { level, kind } = item;
    counters.length = Math.min(counters.length, level + 1);
    if (kind === "bullet") counters[level] = 0;
    else if (level > 0 || counters[0] !== undefined) counters[level] = (counters[level] ?? 0) + 1;
    else {
      counters[0] = next;
      next = 1;
    }
    return kind === "bullet" ? line : lineOf({ ...item, marker: markerOf(level, counters[level]) });
  });
}

interface TextPlace {
  readonly line: number;
  readonly column: number;
}

function placeOf(lines: readonly string[], offset: number): TextPlace {
  let left = Math.max(0, offset);
  for (const [line, { length }] of lines.entries()) {
    if (left <= length) return { line, column: left };
    left -= length + 1;
  }
  return { line: lines.length - 1, column: lines[lines.length - 1].length };
}

function offsetOf(lines: readonly string[], { line, column }: TextPlace): number {
  return lines.slice(0, line).reduce((offset, { length }) => offset + length + 1, column);
}

/** Starts the next item, or ends the list on an item without text. Null outside of lists. */
export function listEnter(text: string, caret: number): ListEdit | null {
  const lines = text.split("\n");
  const { line, column } = placeOf(lines, caret);
  const item = parseListItem(lines[line]);
  if (!item) return null;
  if (item.body === "") return withoutItem(lines, line);
  const cut = Math.max(column, bodyColumn(lines[line], item));
  const next = lineOf(newItem(item.kind, item.level, lines[line].slice(cut)));
  const split = [...lines.slice(0, line), lines[line].slice(0, cut), next, ...lines.slice(line + 1)];
  return atBodyStart(split, line + 1, lines);
}

/** Ends the list on an item without text. Null anywhere else. */
export function listBackspace(text: string, caret: number): ListEdit | null {
  const lines = text.split("\n");
  const { line, column } = placeOf(lines, caret);
  const isEmptyItem = parseListItem(lines[line])?.body === "" && column === lines[line].length;
  return isEmptyItem ? withoutItem(lines, line) : null;
}

function withoutItem(lines: readonly string[], line: number): ListEdit {
  return atBodyStart([...lines.slice(0, line), "", ...lines.slice(line + 1)], line, lines);
}

function atBodyStart(lines: readonly string[], line: number, before: readonly string[]): ListEdit {
  const numbered = renumbered(lines, before);
  const item = parseListItem(numbered[line]);
  const caret = offsetOf(numbered, { line, column: item ? bodyColumn(numbered[line], item) : 0 });
  return { text: numbered.join("\n"), start: caret, end: caret };
}

/** Makes the selected lines items of a list, or plain lines again when all of them are such items. */
export function toggleList(text: string, start: number, end: number, kind: ListKind | "plain"): ListEdit {
  const selection = selectedLines(text, start, end);
  const isSet = selection.lines.slice(selection.first, selection.last + 1).every((line) => {
    return parseListItem(line)?.kind === kind;
  });
  const wanted = isSet ? "plain" : kind;
  return changeLines(selection, (line, item) => {
    if (wanted === "plain") return item ? item.body : line;
    return lineOf(newItem(wanted, item?.level ?? 0, item ? item.body : line.replace(/^ +/, "")));
  });
}

/** Moves the selected items a level in or out. Null when there are none. */
export function indentList(text: string, start: number, end: number, delta: 1 | -1): ListEdit | null {
  const selection = selectedLines(text, start, end);
  if (!selection.lines.slice(selection.first, selection.last + 1).some(parseListItem)) return null;
  return changeLines(selection, (line, item) => {
    if (!item) return line;
    return lineOf(newItem(item.kind, Math.min(Math.max(item.level + delta, 0), MAX_LEVEL), item.body));
  });
}

interface SelectedLines {
  readonly lines: readonly string[];
  readonly places: readonly [start: TextPlace, end: TextPlace];
  readonly first: number;
  readonly last: number;
}

function selectedLines(text: string, start: number, end: number): SelectedLines {
  const lines = text.split("\n");
  const places = [placeOf(lines, start), placeOf(lines, end)] as const;
  return { lines, places, first: places[0].line, last: places[1].line };
}

function changeLines(
  { lines, places, first, last }: SelectedLines,
  change: (line: string, item: ListItem | null) => string,
): ListEdit {
  const changed = renumbered(
    lines.map((line, index) => (index < first || index > last ? line : change(line, parseListItem(line)))),
    lines,
  );
  const [start, end] = places.map(({ line, column }) => {
    const inBody = Math.max(0, column - bodyStart(lines[line]));
    return offsetOf(changed, { line, column: Math.min(bodyStart(changed[line]) + inBody, changed[line].length) });
  });
  return { text: changed.join("\n"), start, end };
}

function bodyStart(line: string): number {
  const item = parseListItem(line);
  return item ? bodyColumn(line, item) : 0;
}
