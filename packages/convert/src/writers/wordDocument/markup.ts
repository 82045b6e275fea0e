import { clamp } from "@quorvel/core/geometry/numbers";
import { escapeXmlText } from "@quorvel/core/guardedXml";
import type { RecordedLine } from "../../reading/pageRecord";

const TWIPS_PER_POINT = 20;
/** The most that the format takes for a length, and for the height of a line. */
const MAX_TWIPS = 316_800;
const MAX_LINE_TWIPS = 31_680;

export const WORD_LINE_BREAK = "<w:r><w:br/></w:r>";
export const TAB = "<w:r><w:tab/></w:r>";

/** Points as the twips of a length that can't be nothing. */
export function lengthTwips(points: number): number {
  return clamp(Math.round(points * TWIPS_PER_POINT), 1, MAX_TWIPS);
}

export function twips(points: number): number {
  return Math.round(points * TWIPS_PER_POINT);
}

/** A text of a line, some of whose words may be bold. The line has the pieces of this text alone. */
export function textRuns(text: string, { bold, italic, size, items }: RecordedLine): string {
  const runs: { end: number; readonly bold: boolean; readonly italic: boolean }[] = [];
  let end = 0;
  for (const piece of items) {
    const letters = piece.text.replace(/\s+/g, "").length;
    if (letters === 0) continue;
    for (let left = letters; left > 0 && end < text.length; end++) if (text[end].trim() !== "") left--;
    const looks = { bold: bold || piece.bold === true, italic: italic || piece.italic === true };
    const last = runs.at(-1);
    if (last?.bold === looks.bold && last.italic === looks.italic) last.end = end;
    else runs.push({ end, ...looks });
  }
  if (runs.length < 2) return textRun(text, { size, ...(runs[0] ?? { bold, italic }) });
  const startOf = (run: number) => runs[run - 1]?.end ?? 0;
  return runs
    .map((looks, run) =>
      textRun(text.slice(startOf(run), run === runs.length - 1 ? undefined : looks.end), { size, ...looks }),
    )
    .join("");
}

function textRun(text: string, { bold, italic, size }: Pick<RecordedLine, "bold" | "italic" | "size">): string {
  const looks = `${bold ? "<w:b/>" : ""}${italic ? "<w:i/>" : ""}<w:sz w:val="${Math.max(2, Math.round(size * 2))}"/>`;
  return `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${escapeXmlText(text)}</w:t></w:r>`;
}

interface ParagraphLook {
  /** Points above it, at most `mostBefore` twips. */
  readonly before?: number;
  readonly mostBefore?: number;
  /** The height of each line in points. */
  readonly line: number;
  readonly indent?: number;
  readonly align?: "center" | "right";
  /** Where its tabs lead, in points. */
  readonly tabs?: readonly number[];
  /** What the pages up to here look like. Those behind it have looks of their own. */
  readonly section?: string;
}

/** A paragraph whose lines are exactly so high. */
export function paragraph(
  content: string,
  { before = 0, mostBefore = MAX_LINE_TWIPS, line, indent = 0, align, tabs = [], section }: ParagraphLook,
): string {
  const above = clamp(twips(before), 0, mostBefore);
  const height = Math.min(lengthTwips(line), MAX_LINE_TWIPS);
  const stops = tabs.map((place) => `<w:tab w:val="left" w:pos="${Math.max(1, twips(place))}"/>`).join("");
  const looks = [
    stops && `<w:tabs>${stops}</w:tabs>`,
    `<w:spacing w:before="${above}" w:after="0" w:line="${height}" w:lineRule="exact"/>`,
    twips(indent) > 0 && `<w:ind w:left="${twips(indent)}"/>`,
    align && `<w:jc w:val="${align}"/>`,
    section,
  ];
  return `<w:p><w:pPr>${looks.filter(Boolean).join("")}</w:pPr>${content}</w:p>`;
}
