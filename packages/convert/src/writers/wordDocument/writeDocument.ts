/*
 * Turns recorded pages into the parts of a Word package, with paragraphs and tables placed as the
 * texts lay on each page. Pages become sheets of a size Word takes, and their blocks are split
 * into groups of lines that turn into a table, tabbed lines or a plain paragraph. The elements
 * gather in page order and are joined to one body at the end, so a table can still take rows from
 * the next page until then. Margins are shared by the whole document, which is why later pages and
 * indents are measured against them.
 */
import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageReading, RecordedLine, RuleLine } from "../../reading/pageRecord";
import { cellsOf, isTableLine, recordedLineText } from "../../reading/paragraphsAndTables/cells";
import {
  type GroupSpacing,
  type LineGroup,
  paragraphSpacing,
  splitTitles,
  tableParagraphs,
} from "../../reading/paragraphsAndTables/paragraphs";
import { looseTableModel, tableModel } from "../../reading/paragraphsAndTables/tables";
import type { RuledTable } from "../../reading/ruledTables/ruledTables";
import { contentTypes, officePackage, relations, XML_HEAD } from "../officePackage";
import { paragraph, TAB, textRuns, twips, WORD_LINE_BREAK } from "./markup";
import { ruledTableParts } from "./ruledTableParts";
import { asHeaderRow, looseTableParts, type TableParts, tableParts } from "./tables";
import { type WordSheet, wordSheet } from "./wordSheet";

const MAIN = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
const TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml";

/** As low as can be, so that it neither needs a page of its own nor moves what follows. */
const PAGE_BREAK = paragraph('<w:r><w:br w:type="page"/></w:r>', { line: 1 });
/** Keeps two tables apart. */
const SPACER = paragraph("", { line: 1 });

/**
 * Used only when there are no pages, since the closing section needs a size even then.
 */
const EMPTY_SIZE: Size = { width: 595, height: 842 };
/** In points. */
const MAX_MARGIN = 72;
/**
 * Left edges at 120 and 122 count as one column, those at 120 and 123 as two.
 */
const SAME_COLUMN = 2;
/**
 * Smaller gaps above a table get no paragraph of their own; larger ones are cut at the maximum
 * below.
 */
const MIN_TABLE_GAP = 0.5;
const MAX_TABLE_GAP = 1500;
/** In twips. */
const MAX_BEFORE = 1440;
/** A paragraph whose lines take less of the page's width keeps them as they are. */
const NARROW_SHARE = 0.85;

/**
 * Word counts font sizes in half points, so 20 is 10 points. Zero space after and single line
 * height leave the spacing to what each paragraph states itself.
 */
const STYLES = `${XML_HEAD}<w:styles xmlns:w="${MAIN}"><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Arial" w:hAnsi="Arial" w:cs="Arial"/><w:sz w:val="20"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="0" w:line="240" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style></w:styles>`;

/** Writes pages as a Word document whose texts keep their places. */
export function toDocx(pages: readonly PageReading[]): Uint8Array {
  return officePackage([
    contentTypes([
      ["word/document.xml", `${TYPE}.document.main+xml`],
      ["word/styles.xml", `${TYPE}.styles+xml`],
    ]),
    relations("_rels/.rels", [["officeDocument", "word/document.xml"]]),
    ["word/document.xml", new DocumentBody(pages.map(wordSheet)).write()],
    ["word/styles.xml", STYLES],
    relations("word/_rels/document.xml.rels", [["styles", "styles.xml"]]),
  ]);
}

/** A table that has been written, and may go on. */
class WrittenTable {
  /**
   * A copy, so that rows added or changed later don't alter the parts handed in.
   */
  readonly #rows: string[];
  #hasHeader = false;

  constructor(private readonly parts: TableParts) {
    this.#rows = [...parts.rows];
  }

  /** Takes the rows of a table with the same columns; false for another one. */
  goOn({ lefts, headerKey, rows }: TableParts): boolean {
    const { parts } = this;
    // The lengths are compared first, so each column index also exists in the earlier table.
    const isSame =
      lefts.length === parts.lefts.length &&
      lefts.every((left, column) => Math.abs(left - parts.lefts[column]) <= SAME_COLUMN);
    if (!isSame) return false;
    // A key of nothing but bars stands for a blank first row, which is no header: it is kept as a
    // row like the others.
    const repeatsHeader = headerKey === parts.headerKey && headerKey.replaceAll("|", "") !== "";
    // The first row is marked as header only once a later table repeats it, and only once however
    // many pages follow.
    if (repeatsHeader && !this.#hasHeader) {
      this.#rows[0] = asHeaderRow(this.#rows[0]);
      this.#hasHeader = true;
    }
    // A repeated header is left out: a header and one row, continued by the same header and one
    // row, give three rows.
    this.#rows.push(...rows.slice(repeatsHeader ? 1 : 0));
    return true;
  }

  /**
   * Called by the join in `write`, so rows added up to that moment are still included.
   */
  toString(): string {
    return `${this.parts.pre}${this.#rows.join("")}${this.parts.post}`;
  }
}

/**
 * Strings among the elements are finished, while a written table at the end may still grow. The
 * sheets have to be added in order, the first one first, because it sets the top margin that each
 * section and each later page relies on.
 */
class DocumentBody {
  readonly #elements: (string | WrittenTable)[] = [];
  /** A table that ends a page may go on after it, so the break waits. */
  #breakIsPending = false;
  /** Where the text of the first page begins. */
  #top = 0;
  readonly #margin: number;
  readonly #bottom: number;

  constructor(private readonly sheets: readonly WordSheet[]) {
    // Without lines the left edge is infinite, which the cap turns into the largest margin. A
    // first page whose text begins at 40 gives 40, one at 90 gives 72.
    this.#margin = Math.max(0, Math.min(leftOf(sheets[0]?.lines ?? []), MAX_MARGIN));
    // Needs the side margin set first, as it is never larger than that. Text reaching beyond the
    // foot of a page makes the room negative, hence the floor of zero.
    this.#bottom = Math.max(0, Math.min(this.#margin, roomBelow(sheets)));
  }

  write(): string {
    for (const [index, sheet] of this.sheets.entries()) this.#addSheet(sheet, index === 0, this.sheets[index + 1]);
    const last = this.#sectionOf(this.sheets.at(-1) ?? EMPTY_SIZE);
    return `${XML_HEAD}<w:document xmlns:w="${MAIN}"><w:body>${this.#elements.join("")}${last}</w:body></w:document>`;
  }

  /** Pages of one size that follow each other. */
  #sectionOf({ width, height }: Size): string {
    const side = twips(this.#margin);
    // A twip is a twentieth of a point, so ten times the height is half the page: text that begins
    // lower can't push the margin further.
    const top = clamp(twips(this.#top), 0, Math.round(height * 10));
    const turn = width > height ? ' w:orient="landscape"' : "";
    return `<w:sectPr><w:pgSz w:w="${twips(width)}" w:h="${twips(height)}"${turn}/><w:pgMar w:top="${top}" w:right="${side}" w:bottom="${twips(this.#bottom)}" w:left="${side}" w:header="0" w:footer="0" w:gutter="0"/></w:sectPr>`;
  }

  #addSheet(sheet: WordSheet, isFirst: boolean, next: WordSheet | undefined): void {
    // Keyed by the array itself, so a group has to stay the same object until it is looked up
    // below.
    const tables = new Map<LineGroup, RuledTable>();
    const groups = sheet.blocks.flatMap((block): LineGroup[] => {
      if ("lines" in block) return splitTitles(tableParagraphs({ height: sheet.height, lines: block.lines }));
      // Cells come one after another, so their lines are sorted to run from top to bottom as in
      // other groups.
      const lines = block.table.cells.flatMap((cell) => cell.lines).sort((a, b) => a.top - b.top);
      tables.set(lines, block.table);
      return block.title ? [[block.title], lines] : [lines];
    });
    const { top, items } = paragraphSpacing(groups);
    if (isFirst) this.#top = top;
    const pageLeft = Math.min(leftOf(sheet.lines), sheet.width);
    for (const [index, group] of groups.entries()) {
      const spacing = items[index];
      // The top margin is that of the first page. A later page starting at 80, where the first
      // started at 50, gets 30 before its first group; one starting higher gets none.
      const before = index === 0 && !isFirst ? Math.max(0, top - this.#top) : spacing.before;
      this.#addGroup(group, { ...spacing, before }, pageLeft, {
        sheet,
        ruled: tables.get(group),
        isFirst: index === 0,
      });
    }
    // A page without groups adds nothing that would write the waiting break, and would vanish
    // without this.
    if (groups.length === 0) this.#writePendingBreak();
    const endsWithTable = this.#elements.at(-1) instanceof WrittenTable;
    // Compared in twips, as sizes are written, so differences too small to show start no new
    // section.
    const isNextAlike = next && twips(next.width) === twips(sheet.width) && twips(next.height) === twips(sheet.height);
    if (endsWithTable && isNextAlike) this.#breakIsPending = true;
    else {
      // A document can't end with a table.
      if (endsWithTable) this.#elements.push(SPACER);
      // A change of size closes the section in a paragraph of its own, which also starts a new
      // page. The last page's section is left to `write`.
      if (next)
        this.#elements.push(isNextAlike ? PAGE_BREAK : paragraph("", { line: 1, section: this.#sectionOf(sheet) }));
    }
  }

  #writePendingBreak(): void {
    if (this.#breakIsPending) this.#elements.push(PAGE_BREAK);
    this.#breakIsPending = false;
  }

  #addGroup(
    group: LineGroup,
    spacing: GroupSpacing,
    pageLeft: number,
    {
      sheet: { rules, width },
      ruled,
      isFirst,
    }: { readonly sheet: WordSheet; readonly ruled: RuledTable | undefined; readonly isFirst: boolean },
  ): void {
    const table = ruled ? ruledTableParts(ruled, pageLeft) : tableOf(group, rules, { pitch: spacing.line, pageLeft });
    const previous = this.#elements.at(-1);
    // `goOn` comes last because it already adds the rows when it succeeds. Then no break is
    // written, and the rows flow on in the same table.
    if (table && isFirst && this.#breakIsPending && previous instanceof WrittenTable && previous.goOn(table)) {
      this.#breakIsPending = false;
      return;
    }
    this.#writePendingBreak();
    const isTabbed = !table && group.some(isTableLine);
    // Looked up anew, since a break just written already separates the two.
    if (this.#elements.at(-1) instanceof WrittenTable && (table || isTabbed)) this.#elements.push(SPACER);
    if (table) {
      // The space before a table is made by an empty paragraph as high as the gap: 0.3 gives none,
      // 2000 is cut to 1500.
      const gap = Math.min(spacing.before, MAX_TABLE_GAP);
      if (gap >= MIN_TABLE_GAP) this.#elements.push(paragraph("", { line: gap }));
      this.#elements.push(new WrittenTable(table));
    } else if (isTabbed) this.#elements.push(...tabbedLines(group, spacing, pageLeft));
    else this.#elements.push(plainParagraph(group, spacing, pageLeft, width - 2 * this.#margin));
  }
}

function plainParagraph(group: LineGroup, { before, line }: GroupSpacing, pageLeft: number, room: number): string {
  const widest = group.reduce((most, { x, items }) => Math.max(most, rightOf(items) - x), 0);
  // With 400 of room the limit is 340: a paragraph 330 wide keeps its line breaks, one 350 wide is
  // joined by spaces and wrapped by Word.
  const keepsLines = widest < NARROW_SHARE * room;
  const runs = group.map((one, index) => {
    if (index === 0) return textRuns(recordedLineText(one), one);
    return keepsLines
      ? `${WORD_LINE_BREAK}${textRuns(recordedLineText(one), one)}`
      : textRuns(` ${recordedLineText(one)}`, one);
  });
  return paragraph(runs.join(""), { before, mostBefore: MAX_BEFORE, line, indent: group[0].x - pageLeft });
}

function tableOf(
  group: LineGroup,
  rules: readonly RuleLine[] | undefined,
  place: { readonly pitch: number; readonly pageLeft: number },
): TableParts | null {
  // The loose model is tried only when the strict one finds no table; null from both leaves the
  // group to be written as text.
  const strict = tableModel(group);
  if (strict) return tableParts(strict, rules, place);
  const loose = looseTableModel(group, rules);
  return loose && looseTableParts(loose, rules, place);
}

/** Lines of several cells that make no table: tabs keep the cells in their places. */
function tabbedLines(group: LineGroup, { before, line, rowBefore }: GroupSpacing, pageLeft: number): string[] {
  // With the page's left at 20, cells at 20 and 120 give an indent of 0 and a tab stop at 100.
  // `rowBefore` has no entry for the first line, so its index runs one behind.
  return group.map((one, index) => {
    const cells = cellsOf(one);
    return paragraph(cells.map(({ text, items }) => textRuns(text, { ...one, items })).join(TAB), {
      before: index === 0 ? before : rowBefore[index - 1],
      mostBefore: MAX_BEFORE,
      line,
      indent: cells[0].x - pageLeft,
      tabs: cells.slice(1).map(({ x }) => x - pageLeft),
    });
  });
}

/** What is free at the foot of every page: a footer would be moved to a page of its own by a margin that it stands in. */
function roomBelow(sheets: readonly WordSheet[]): number {
  // A line of size 10 at 800 on a page 842 high leaves 32. The fullest page decides for all, and
  // without lines the largest margin remains.
  const free = sheets.flatMap(({ height, lines }) => lines.map(({ top, size }) => height - top - size));
  return free.reduce((least, room) => Math.min(least, room), MAX_MARGIN);
}

/**
 * Infinity when there are no lines, so callers cap the result.
 */
function leftOf(lines: readonly RecordedLine[]): number {
  return lines.reduce((left, { x }) => Math.min(left, x), Number.POSITIVE_INFINITY);
}

function rightOf(items: RecordedLine["items"]): number {
  return items.reduce((right, { x, w }) => Math.max(right, x + w), 0);
}
