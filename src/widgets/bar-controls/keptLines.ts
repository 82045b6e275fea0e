import { keptText } from "@app/model/keptSetting";
import { subscribeAccessibility } from "@app/state/interface-options/interfaceOptions";
import { type RefObject, useLayoutEffect } from "react";

/** What a row of tools was for last, its width and its height. */
const keptRow = keptText("quorvel-markup.wrappedRow", (text) => text ?? "");
/** No row takes more, whatever is stored. */
const MAX_HEIGHT = 200;

/**
 * Keeps the lines that a row of tools once took, for as long as it is for the same and as wide. All that stands below would
 * move else whenever the tools for the selected markup come and go.
 */
export function useKeptLines(tools: RefObject<HTMLElement | null>, rowIsFor: string | undefined): void {
  useLayoutEffect(() => {
    const element = tools.current;
    if (!element || rowIsFor === undefined) return;
    let row = "";
    const startAnew = () => {
      const rowNow = `${rowIsFor} ${element.offsetWidth}`;
      if (rowNow === row) return;
      row = rowNow;
      element.style.minHeight = `${lastHeight(row)}px`;
    };
    startAnew();
    const resized = new ResizeObserver(() => {
      startAnew();
      element.style.minHeight = `${element.offsetHeight}px`;
      keptRow.set(`${row} ${element.offsetHeight}`);
    });
    resized.observe(element);
    // Told of the window's size, too, before anything is laid out for it: so all below gets its new place in one step.
    const unfollow = subscribeAccessibility(startAnew);
    return () => {
      resized.disconnect();
      unfollow();
    };
  }, [tools, rowIsFor]);
}

/** A row that is as it was when the page was left has its lines from the start, though most of its tools come later. */
function lastHeight(row: string): number {
  const stored = keptRow.get();
  const height = stored.startsWith(`${row} `) ? Number(stored.slice(row.length)) : 0;
  return height <= MAX_HEIGHT ? height : 0;
}
