import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DocState } from "./appState";

const labelled = new WeakSet<DocState>();

/** A copy whose pages have these labels, where there is one for their place. */
export function withPageLabels(doc: DocState, labels: readonly (string | null | undefined)[]): DocState {
  const pages = doc.pages.map((page, index) => ({ ...page, label: labels[index] ?? page.label }));
  const copy = { ...doc, pages };
  labelled.add(copy);
  return copy;
}

/** Whether `withPageLabels` made this very record. */
export function hasPageLabels(doc: DocState): boolean {
  return labelled.has(doc);
}

/** What a page calls itself, such as "E-102"; null for one that only has a number. */
export function ownPageLabel({ pages }: Pick<DocState, "pages">, page: PageNumber): string | null {
  const label = pages[page - 1]?.label.trim() ?? "";
  return /^(Sheet )?\d*$/.test(label) ? null : label;
}
