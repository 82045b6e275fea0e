import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { isCount } from "../../objects/reader/crossReferenceRows";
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

/**
 * The text of a label dictionary for pages in a new order, each with the label it had. `order` holds the old index of
 * each page, or null for a page that is new: it is numbered from 1 when no label comes before it, else counted on.
 */
export function copiedPageLabels(ranges: readonly PageLabelRange[], order: readonly (number | null)[]): string {
  const labels: string[] = [];
  const add = (index: number, entries: [string, PdfValue][]) =>
    labels.push(`${index} ${pdfValueText(dictValue(new Map(entries)))}`);
  let last: { readonly page: number; readonly range: PageLabelRange | undefined } | null = null;
  for (const [index, page] of order.entries()) {
    if (page === null) {
      if (labels.length === 0)
        add(index, [
          ["S", nameValue("D")],
          ["St", 1],
        ]);
      last = null;
      continue;
    }
    const range = rangeOf(ranges, page);
    if (last?.page !== page - 1 || last.range !== range) add(index, labelEntries(range, page));
    last = { page, range };
  }
  return `<< /Nums [${labels.join(" ")}] >>`;
}

/** The label that continues a range at one of its pages. */
function labelEntries(range: PageLabelRange | undefined, page: number): [string, PdfValue][] {
  if (!range)
    return [
      ["S", nameValue("D")],
      ["St", page + 1],
    ];
  const first = range.dict.get("St");
  const entries = [...range.dict].filter(([key]) => key === "S" || key === "P");
  return [...entries, ["St", (typeof first === "number" && first >= 1 ? Math.floor(first) : 1) + page - range.start]];
}

/** The last range that starts at or before a page. */
function rangeOf(ranges: readonly PageLabelRange[], page: number): PageLabelRange | undefined {
  return ranges[firstIndexInSorted(ranges, ({ start }) => start > page) - 1];
}
