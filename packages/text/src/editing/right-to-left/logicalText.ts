import { shapeArabic } from "@quorvel/fonts/arabic/shaping/shapeArabic";
import type { TextBlock } from "../text-blocks/textBlock";
import { hasArabicLetters } from "../textFaces/characterSets";
import { blockDirection, type Direction, hasRightToLeftChars } from "./editDirection";
import { MAX_LINE_LENGTH, reorderLine, reversibleReorder } from "./visualLine";

const MAX_RUNS = 2000;
const PRESENTATION_FORMS = /[\ufb50-\ufdff\ufe70-\ufefc]/g;

/** Arabic letters without the shapes that they have in their words. */
export function withoutArabicForms(text: string): string {
  return text.replace(PRESENTATION_FORMS, (character) => character.normalize("NFKC"));
}

/** A text in the shapes that draw it, still in the order in which it is read. */
export function shapedText(text: string): string {
  return hasArabicLetters(text) ? shapeArabic(withoutArabicForms(text)) : text;
}

/** A block's text as it is read. Where that can't be found it stays as it is drawn. */
export function logicalBlockText(block: TextBlock): string {
  const { text, lines } = block;
  if (!hasRightToLeftChars(text)) return text;
  const direction = blockDirection(block);
  const read =
    lines.length > 1
      ? joined(lines.map((line) => reversibleReorder(line, direction)))
      : (runsLogicalText(block, direction) ?? reversibleReorder(text, direction));
  return read === null ? text : withoutArabicForms(read);
}

function joined(parts: readonly (string | null)[]): string | null {
  return parts.includes(null) ? null : parts.join(" ");
}

/** The runs of a line stand in the content in the order in which they are read. */
function runsLogicalText({ runs, text }: TextBlock, direction: Direction): string | null {
  if (runs.length < 2 || runs.length > MAX_RUNS || !runs.every(({ id }) => /^t\d+$/.test(id))) return null;
  const inOrder = [...runs].sort((a, b) => Number(a.id.slice(1)) - Number(b.id.slice(1)));
  const words = inOrder.map((run) => run.text.trim()).filter(Boolean);
  const read = joined(words.map((word) => reversibleReorder(word, direction)));
  if (read === null || read.length > MAX_LINE_LENGTH) return null;
  const letters = (line: string) => line.replace(/\s+/g, "");
  return letters(reorderLine(read, direction)) === letters(text) ? read : null;
}

export function isSameText(block: TextBlock, text: string): boolean {
  return text === block.text || (hasRightToLeftChars(block.text) && text === logicalBlockText(block));
}
