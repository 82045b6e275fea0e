/*
 * Turns page numbers into a short line for people: neighbours are joined into runs, the first
 * three runs are named by their ends, and ", ..." stands for the rest.
 */
import { countText } from "@app/model/wording";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { runsOf } from "@quorvel/editing/pages/sequence/pageRanges";

const MAX_SHOWN_RUNS = 3;

/** "3 sheets: A-101 to A-103", so that nobody has to guess whether a number was read as a label. */
export function chosenSheetsText(pages: readonly PageNumber[], labels: readonly string[]): string | undefined {
  if (pages.length === 0) return undefined;
  const hasOwnLabel = (page: PageNumber) => {
    const label = labels[page - 1];
    return !!label && labels.indexOf(label) === labels.lastIndexOf(label);
  };
  const nameOf = (page: PageNumber, isLabelled: boolean) => {
    if (!isLabelled) return `page ${page}`;
    const label = labels[page - 1]!;
    // A label that reads as some other number gets its page beside it: page 4 labelled "3" becomes
    // "3 (page 4)".
    const isOtherNumber = /^\d+$/.test(label) && Number(label) !== page;
    return isOtherNumber ? `${label} (page ${page})` : label;
  };
  const runs = runsOf(pages);
  const names = runs.slice(0, MAX_SHOWN_RUNS).map(([first, last]) => {
    // Both ends need a label that no other page has; else both are named by page number.
    const areLabelled = hasOwnLabel(first) && hasOwnLabel(last);
    const ends = first === last ? [first] : [first, last];
    return ends.map((page) => nameOf(page, areLabelled)).join(" to ");
  });
  return `${countText(pages.length, "sheet")}: ${names.join(", ")}${runs.length > names.length ? ", ..." : ""}`;
}
