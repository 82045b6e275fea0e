/**
 * The labels that pages show in place of their numbers: "A-101", roman front pages. A file stores them by ranges, each of
 * which holds up to the next one; pages before the first range show their numbers. Pages are counted from 0.
 */

import { dictEntry, dictsEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { withLabelsOfNewPages } from "@quorvel/pdf/files/page-copy/pageLabels";
import { PDFDict, type PDFDocument, PDFName, PDFNumber, textString } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, textEntry } from "../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import {
  type LabelNumbering,
  type LabelRange,
  type LabelStyle,
  labelsByPage,
  labelText,
  normalised,
  type PageLabel,
} from "./labelTexts";
import type { PageMap } from "./pagePlan";

const MAX_TREE_DEPTH = 32;

const STYLE_NAMES: Readonly<Record<LabelStyle, string | null>> = {
  decimal: "D",
  "roman-upper": "R",
  "roman-lower": "r",
  "letters-upper": "A",
  "letters-lower": "a",
  none: null,
};

export function readLabelRanges(document: PDFDocument): LabelRange[] {
  const root = dictEntry(document.catalog, "PageLabels");
  const pageCount = document.getPageCount();
  const ranges = root ? [...storedRanges(root)] : [];
  return normalised(ranges.filter(({ start }) => start >= 0 && start < pageCount));
}

function* storedRanges(node: PDFDict, depth = 0, visited = new Set<PDFDict>()): Generator<LabelRange> {
  if (visited.has(node) || depth > MAX_TREE_DEPTH) return;
  visited.add(node);
  const pairs = arrayEntry(node, "Nums");
  for (let index = 0; pairs && index + 1 < pairs.size(); index += 2) {
    const [key, value] = [pairs.lookup(index), pairs.lookup(index + 1)];
    if (key instanceof PDFNumber && value instanceof PDFDict) {
      yield { start: Math.floor(key.asNumber()), ...numberingOf(value) };
    }
  }
  for (const kid of dictsEntry(node, "Kids")) yield* storedRanges(kid, depth + 1, visited);
}

/** What a label dictionary says. */
export function numberingOf(label: PDFDict): LabelNumbering {
  const name = nameEntry(label, "S");
  const styles = Object.keys(STYLE_NAMES) as LabelStyle[];
  return {
    style: styles.find((style) => name !== null && STYLE_NAMES[style] === name) ?? "none",
    prefix: textEntry(label, "P") ?? "",
    first: Math.max(1, Math.floor(numberEntry(label, "St") ?? 1)),
  };
}

/** Writes the ranges into the document, or takes its labels away when there are none. */
export function writeLabelRanges(document: PDFDocument, ranges: readonly LabelRange[]): void {
  const { catalog, context } = document;
  const pageCount = document.getPageCount();
  const written = normalised(ranges).filter(({ start }) => start >= 0 && start < pageCount);
  if (written.length === 0) {
    catalog.delete(PDFName.of("PageLabels"));
    return;
  }
  // The first range of a file has to start at its first page.
  if (written[0].start > 0) written.unshift({ start: 0, style: "decimal", prefix: "", first: 1 });
  const pairs = written.flatMap(({ start, style, prefix, first }) => [
    start,
    {
      Type: "PageLabel",
      S: STYLE_NAMES[style] ?? undefined,
      P: prefix ? textString(prefix) : undefined,
      St: first === 1 ? undefined : first,
    },
  ]);
  catalog.set(PDFName.of("PageLabels"), context.obj({ Nums: pairs }));
}

export async function writeLabels(bytes: Uint8Array, ranges: readonly LabelRange[]): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  writeLabelRanges(document, ranges);
  return savePdf(document);
}

/** The ranges after the pages `from` to `to` were numbered anew. The pages behind them keep their labels. */
export function setLabelRange(
  ranges: readonly LabelRange[],
  pageCount: number,
  from: number,
  to: number,
  { style, prefix, first }: LabelNumbering,
): LabelRange[] {
  const start = Math.max(0, Math.min(from, to));
  const end = Math.min(pageCount - 1, Math.max(from, to));
  const number = Math.max(1, Math.round(first));
  const labels = labelsByPage(pageCount, ranges).map((label, page) =>
    page >= start && page <= end ? { style, prefix, number: number + page - start } : label,
  );
  return rangesOf(labels);
}

/**
 * The ranges after a change of the page sequence: pages keep their labels, and new ones have those that they `brought`, by
 * their place here. Labels that only say the pages' numbers, as many files have them, are no names to keep.
 */
export function remapLabelRanges(
  ranges: readonly LabelRange[],
  { oldCount, newToOld }: Pick<PageMap, "oldCount" | "newToOld">,
  brought: readonly PageLabel[] = [],
): LabelRange[] {
  const labels = labelsByPage(oldCount, ranges);
  if (!labels.every(isJustNumber)) return rangesOfPages(labels, newToOld, brought);
  return rangesOf(newToOld.map((page, place) => (page === null ? (brought[place] ?? null) : null)));
}

/** Whether a page's label says no more than its number. */
export function isJustNumber(label: PageLabel, page: number): boolean {
  return label === null || isPageNumber(label, page);
}

/** The ranges that give pages the labels that they had, or brought. */
export function rangesOfPages(
  oldLabels: readonly PageLabel[],
  newToOld: readonly (number | null)[],
  brought: readonly PageLabel[] = [],
): LabelRange[] {
  const own = newToOld.map((page, place): PageLabel => {
    return page === null ? (brought[place] ?? null) : (oldLabels[page] ?? pageNumber(page));
  });
  const next = (label: NonNullable<PageLabel>) => ({ ...label, number: label.number + 1 });
  return rangesOf(withLabelsOfNewPages(own, { next, textOf: labelText, numberOf: pageNumber }));
}

function pageNumber(page: number): NonNullable<PageLabel> {
  return { style: "decimal", prefix: "", number: page + 1 };
}

/** Leading pages that show just their numbers need no range. */
function rangesOf(labels: readonly PageLabel[]): LabelRange[] {
  const ranges: LabelRange[] = [];
  let previous: PageLabel = null;
  for (const [page, given] of labels.entries()) {
    const label: PageLabel = given ?? (previous && pageNumber(page));
    if (label && !(previous ? continues(label, previous) : isPageNumber(label, page))) {
      ranges.push({ start: page, style: label.style, prefix: label.prefix, first: label.number });
    }
    previous = label;
  }
  return ranges;
}

function isPageNumber({ style, prefix, number }: NonNullable<PageLabel>, page: number): boolean {
  return style === "decimal" && prefix === "" && number === page + 1;
}

function continues(label: NonNullable<PageLabel>, previous: NonNullable<PageLabel>): boolean {
  const isSameKind = label.style === previous.style && label.prefix === previous.prefix;
  return isSameKind && (label.style === "none" || label.number === previous.number + 1);
}
