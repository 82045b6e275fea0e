/*
 * Draws the hits of the text search as one tall list in which just the rows near the view exist as
 * elements. Scrolling and resizing feed one view state, from which the drawn slice is cut; the
 * store's current hit scrolls the list and moves the focus. Clicks and keys change nothing here:
 * they call stepSearchHit, and the new current hit comes back through the store. A hit's index
 * must equal its place in the array, since row positions, keys and the current mark rely on it.
 */
import { stepSearchHit } from "@app/commands/markup-and-view/search";
import type { TextHit } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";

/** Pixels of the list; the style sheet has the same. */
const ROW = 44;
/** Drawn beyond each end of what is in view. */
const SPARE = 10;

/** What was found, in the order of the pages. A letter may be found a hundred thousand times: only rows in view are drawn. */
export function HitList() {
  const hits = useAppStore(({ search }) => search.hits);
  const current = useAppStore(({ search }) => search.current);
  const list = useRef<HTMLDivElement>(null);
  const [view, setView] = useState({ top: 0, height: 0 });

  useLayoutEffect(() => {
    const element = list.current!;
    // The observer also reports once right after observe, which gives the view its first height
    // without a scroll.
    const sizes = new ResizeObserver(() => setView(viewOf(element)));
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  useLayoutEffect(() => {
    const element = list.current!;
    if (current < 0) return;
    const top = current * ROW;
    // Example with a height of 440: row 20 spans 880 to 924, so scrollTop must lie between 484 and
    // 880. The list moves just as far as that needs.
    const highest = top + ROW - element.clientHeight;
    if (top < element.scrollTop) element.scrollTop = top;
    else if (highest > element.scrollTop) element.scrollTop = highest;
    // The keyboard goes on from the row that it has reached.
    if (element.contains(document.activeElement)) {
      element.querySelector<HTMLElement>('[aria-current="true"]')?.focus({ preventScroll: true });
    }
  }, [current]);

  // Scrolled to 880 with a height of 440, this draws rows 10 to 39: the rows 20 to 29 in view and
  // ten more at both ends.
  const first = Math.max(0, Math.floor(view.top / ROW) - SPARE);
  const end = Math.min(hits.length, Math.ceil((view.top + view.height) / ROW) + SPARE);
  const drawn = hits.slice(first, end);
  // The current row may have the focus, which mustn't go with it.
  if (hits[current] && (current < first || current >= end)) drawn.push(hits[current]);
  return (
    <div ref={list} className="body" onScroll={({ currentTarget }) => setView(viewOf(currentTarget))}>
      {hits.length > 0 && (
        <ul aria-label="Search results" style={{ height: hits.length * ROW }}>
          {drawn.map((hit) => (
            <li
              key={hit.index}
              style={{ top: hit.index * ROW }}
              aria-setsize={hits.length}
              aria-posinset={hit.index + 1}
            >
              <HitButton
                hit={hit}
                isCurrent={hit.index === current}
                onChoose={() => stepSearchHit(hit.index - current)}
              />
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function viewOf({ scrollTop, clientHeight }: HTMLElement) {
  return { top: scrollTop, height: clientHeight };
}

function stepByKey(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey } = event;
  const { hits, current } = appStore.get().search;
  // Steps are relative to the current hit: at index 2 of 5 hits, Home gives -2 and End gives 2.
  // Other keys give undefined and are left to the browser.
  const steps = { ArrowDown: 1, ArrowUp: -1, Home: -current, End: hits.length - 1 - current }[key];
  if (ctrlKey || altKey || metaKey || steps === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  stepSearchHit(steps);
}

interface HitButtonProps {
  readonly hit: TextHit;
  readonly isCurrent: boolean;
  readonly onChoose: () => void;
}

/**
 * Just the current row is in the Tab order; the arrow keys go on from there.
 */
function HitButton({ hit: { page, text, context }, isCurrent, onChoose }: HitButtonProps) {
  return (
    <button
      type="button"
      className="list-row"
      aria-current={isCurrent}
      tabIndex={isCurrent ? 0 : -1}
      title={context && `${context.before}${context.match}${context.after}`}
      onClick={onFirstClick(onChoose)}
      onKeyDown={stepByKey}
    >
      <span className="quiet">Page {page}</span>
      <span className="cut">
        {context?.clippedStart && "…"}
        {context?.before}
        <mark>{context ? context.match : text}</mark>
        {context?.after}
        {context?.clippedEnd && "…"}
      </span>
    </button>
  );
}
