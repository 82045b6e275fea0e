import { isCount } from "@quorvel/core/isCount";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import {
  dictValue,
  isDictValue,
  isNameValue,
  isRefValue,
  nameValue,
  type PdfDict,
  type PdfValue,
} from "../../objects/syntax/pdfValue";
import { pdfValueText } from "../../security/document-security/pdfValueText";
import { type PageCopySource, resolveValue } from "./pageCopySource";

const MAX_TREE_DEPTH = 8;
const MAX_TREE_NODES = 10_000;
const MAX_RANGES = 50_000;

export interface PageLabelRange {
  /** The index of its first page. */
  readonly start: number;
  /** The entries of the label dictionary. */
  readonly dict: Map<string, PdfValue>;
}

/**
 * The label ranges of a document in page order; null when it has too many to be read, or none that say more than the
 * pages' numbers.
 */
export async function readPageLabels(source: PageCopySource, catalog: PdfDict): Promise<PageLabelRange[] | null> {
  const ranges: PageLabelRange[] = [];
  let nodes = 0;
  /** False once a bound is passed. */
  const visit = async (value: PdfValue | undefined, depth: number): Promise<boolean> => {
    nodes += 1;
    if (depth > MAX_TREE_DEPTH || nodes > MAX_TREE_NODES) return false;
    const node = await resolveValue(source, value);
    if (!isDictValue(node)) return true;
    const pairs = await resolveValue(source, node.entries.get("Nums"));
    for (let i = 0; Array.isArray(pairs) && i + 1 < pairs.length; i += 2) {
      const start = pairs[i];
      const label = await resolveValue(source, pairs[i + 1]);
      if (!isCount(start) || !isDictValue(label)) continue;
      if (ranges.length >= MAX_RANGES) return false;
      ranges.push({ start, dict: label.entries });
    }
    const kids = await resolveValue(source, node.entries.get("Kids"));
    for (const kid of Array.isArray(kids) ? kids.filter(isRefValue) : []) {
      if (!(await visit(kid, depth + 1))) return false;
    }
    return true;
  };
  const isWhole = await visit(catalog.entries.get("PageLabels"), 0);
  return isWhole && !ranges.every(saysJustNumbers) ? ranges.sort((a, b) => a.start - b.start) : null;
}

function saysJustNumbers({ start, dict }: PageLabelRange): boolean {
  const style = dict.get("S");
  return isNameValue(style) && style.name === "D" && !dict.has("P") && (dict.get("St") ?? 1) === start + 1;
}

/** What a page's own label dictionary says. */
export type LabelEntries = readonly (readonly [string, PdfValue])[];

/** The label of a page that shows just its number. */
export function numberLabel(page: number): LabelEntries {
  return [
    ["S", nameValue("D")],
    ["St", page + 1],
  ];
}

/** Null for a page before all ranges. */
export function labelOfPage(ranges: readonly PageLabelRange[], page: number): LabelEntries | null {
  const range = rangeOf(ranges, page);
  if (!range) return null;
  const first = range.dict.get("St");
  const number = (typeof first === "number" && first >= 1 ? Math.floor(first) : 1) + page - range.start;
  const own = ["S", "P"].flatMap((key): LabelEntries => {
    const value = range.dict.get(key);
    return value === undefined ? [] : [[key, value]];
  });
  return [...own, ["St", number]];
}

/** How labels of one kind are counted and read. */
interface LabelCounting<Label> {
  readonly next: (label: Label) => Label;
  readonly textOf: (label: Label) => string;
  /** The label of a page that shows just its number. */
  readonly numberOf: (page: number) => Label;
}

/**
 * The labels of all pages, of which new ones may have none. Such a one goes on from the page before it, unless it would be
 * called what another page is called: then it shows its number.
 */
export function withLabelsOfNewPages<Label>(
  own: readonly (Label | null)[],
  { next, textOf, numberOf }: LabelCounting<Label>,
): Label[] {
  const taken = new Set(own.map((label) => label && textOf(label)));
  let previous: Label | null = null;
  return own.map((given, page) => {
    const following: Label | null = previous && next(previous);
    previous = given ?? (following && !taken.has(textOf(following)) ? following : numberOf(page));
    return previous;
  });
}

/**
 * The text of a label dictionary for pages in a new order, each with the label it had. `order` holds the old index of
 * each page, or for a new page the label that it brings; null stands for one without.
 */
export function copiedPageLabels(
  oldRanges: readonly PageLabelRange[],
  order: readonly (number | LabelEntries | null)[],
): string {
  const own = order.map((page) =>
    typeof page === "number" ? (labelOfPage(oldRanges, page) ?? numberLabel(page)) : page,
  );
  const labels = withLabelsOfNewPages(own, { next: nextLabel, textOf: labelKey, numberOf: numberLabel });
  const ranges = labels.flatMap((label, page) => {
    const goesOn = page > 0 && labelKey(nextLabel(labels[page - 1])) === labelKey(label);
    return goesOn ? [] : `${page} ${pdfValueText(dictValue(new Map(label)))}`;
  });
  return `<< /Nums [${ranges.join(" ")}] >>`;
}

function nextLabel(label: LabelEntries): LabelEntries {
  return label.map(([key, value]) => [key, key === "St" ? Number(value) + 1 : value]);
}

/** The same for labels that read the same: those without a style show no number. */
function labelKey(label: LabelEntries): string {
  const isNumbered = label.some(([key]) => key === "S");
  return pdfValueText(dictValue(new Map(label.filter(([key]) => isNumbered || key !== "St"))));
}

/** The last range that starts at or before a page. */
function rangeOf(ranges: readonly PageLabelRange[], page: number): PageLabelRange | undefined {
  return ranges[firstIndexInSorted(ranges, ({ start }) => start > page) - 1];
}
