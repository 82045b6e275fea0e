import { SET_MAX_PAGES } from "./setFileLimits";

const MAX_BYTES = 64 * 1024 * 1024;
/** A dictionary's end, the mark of a page tree node, or its count. */
const TOKENS = />|\/Type\s*\/Pages\b|\/Count\s+(\d+)/g;

/**
 * A quick page count without parsing: the largest count that stands beside a page tree's mark.
 * 0 when there is none to be seen, as in files that keep their page tree compressed.
 */
export function countPdfPages(bytes: Uint8Array): number {
  const text = new TextDecoder("latin1").decode(bytes.subarray(0, MAX_BYTES));
  let largest = 0;
  let count = 0;
  let isPageTree = false;
  for (const [token, digits] of text.matchAll(TOKENS)) {
    if (token === ">") {
      count = 0;
      isPageTree = false;
      continue;
    }
    if (digits === undefined) isPageTree = true;
    else if (Number(digits) <= SET_MAX_PAGES) count = Math.max(count, Number(digits));
    if (isPageTree) largest = Math.max(largest, count);
  }
  return largest;
}
