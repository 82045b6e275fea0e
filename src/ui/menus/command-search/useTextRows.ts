/*
 * Looks the typed words up in the drawing and offers up to five hits as rows. Each change of the
 * trimmed query starts the pause anew, and the hits are stored together with the query that they
 * answer.
 */
import { quickSearch, searchAndShowHit } from "@app/commands/markup-and-view/search";
import type { TextHit } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { useEffect, useState } from "react";
import { onDrawing } from "../showDrawing";
import type { CommandSearchRow } from "./searchRows";

const TYPING_PAUSE_MS = 180;
const MIN_CHARS = 2;
const MAX_HITS = 5;
const NO_ROWS: readonly CommandSearchRow[] = [];

/** Places in the drawing where the query stands, soon after it was typed; null until then. */
export function useTextRows(typed: string): readonly CommandSearchRow[] | null {
  const isComparing = useIsComparing();
  const isReady = useAppStore(({ doc }) => doc.phase === "ready") && !isComparing;
  const query = typed.trim();
  const isSought = isReady && query.length >= MIN_CHARS;
  const [found, setFound] = useState({ query: "", rows: NO_ROWS });
  useEffect(() => {
    if (!isSought) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      const hits = await quickSearch(query, MAX_HITS);
      if (isWanted) setFound({ query, rows: hits.map((hit) => rowOf(hit, query)) });
    }, TYPING_PAUSE_MS);
    // Clearing the timer stops a search that has not begun; the flag discards the answer of one
    // already under way, which could otherwise replace newer hits.
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [isSought, query]);
  if (!isSought) return NO_ROWS;
  // Hits of an earlier query are held back as null, so a caller can tell a search still running
  // from one that found nothing, which gives an empty list.
  return found.query === query ? found.rows : null;
}

function rowOf(hit: TextHit, query: string): CommandSearchRow {
  return {
    label: contextOf(hit) || hit.text || query,
    path: `Page ${hit.page}`,
    kind: "text",
    run: onDrawing(() => searchAndShowHit(query, hit.index)),
  };
}

function contextOf({ context }: TextHit): string {
  if (!context) return "";
  const { before, match, after, clippedStart, clippedEnd } = context;
  return `${clippedStart ? "..." : ""}${before}${match}${after}${clippedEnd ? "..." : ""}`.trim();
}
