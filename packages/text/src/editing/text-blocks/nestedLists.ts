/*
 * Turns the sideways offset of list items into two leading blanks per level. Untilted blocks that
 * begin like list items are sorted from the top down and chained into groups by nearness and size,
 * and the leftmost origin in a group counts as level zero. An item close to a whole level moves to
 * that edge and is widened by the same amount, so its right end stays put. Other blocks pass
 * through as they are, and the order of the input is kept.
 */
import type { TextBlock } from "./textBlock";

const ITEM = /^(?:•|\d{1,4}\.|[a-z]\.|[ivxlc]{1,6}\.) \S/;
const LEVEL_INDENT = 1.5;
const MAX_LEVEL = 4;
const LEVEL_ROOM = 0.2;
const SAME_SIZE = 0.05;

/** Gives indented list items the blanks that stand for their levels in the editor. */
export function withListLevels(blocks: readonly TextBlock[]): TextBlock[] {
  const isItem = ({ angle, verticalBox, text }: TextBlock) => angle === 0 && !verticalBox && ITEM.test(text);
  const items = blocks.filter(isItem).sort((a, b) => b.origin.y - a.origin.y);
  const levels = new Map<TextBlock, TextBlock>();
  for (const group of listGroups(items)) {
    const left = Math.min(...group.map(({ origin }) => origin.x));
    for (const block of group) levels.set(block, indented(block, left));
  }
  return blocks.map((block) => levels.get(block) ?? block);
}

function listGroups(items: readonly TextBlock[]): TextBlock[][] {
  const groups: TextBlock[][] = [];
  for (const item of items) {
    // Compares with the lowest item of a group only, which is its last one because the items come
    // sorted from the top.
    const group = groups.find((candidate) => follows(candidate[candidate.length - 1], item));
    if (group) group.push(item);
    else groups.push([item]);
  }
  return groups.filter(({ length }) => length > 1);
}

function follows(upper: TextBlock, lower: TextBlock): boolean {
  const { size, lineSpacing } = upper.style;
  const reach = (upper.lines.length + 1) * size * Math.max(1.2, lineSpacing) * 1.3;
  const isBeside = Math.abs(lower.origin.x - upper.origin.x) <= (MAX_LEVEL + LEVEL_ROOM) * LEVEL_INDENT * size;
  const gap = upper.origin.y - lower.origin.y;
  return isBeside && gap > 0 && gap <= reach && Math.abs(lower.style.size - size) <= SAME_SIZE * size;
}

function indented(block: TextBlock, left: number): TextBlock {
  const { origin, style, lines } = block;
  const indent = origin.x - left;
  const step = LEVEL_INDENT * style.size;
  const level = Math.round(indent / step);
  // At size 10 a step is 15 and the room 2. An indent of 31 is off level 2 by 1 and gets four
  // blanks; one of 20 is off level 1 by 5 and stays.
  if (level < 1 || level > MAX_LEVEL || Math.abs(indent - level * step) > LEVEL_ROOM * style.size) return block;
  const blanks = "  ".repeat(level);
  return {
    ...block,
    text: blanks + block.text,
    lines: [blanks + lines[0], ...lines.slice(1)],
    origin: { ...origin, x: left },
    width: block.width + indent,
  };
}
