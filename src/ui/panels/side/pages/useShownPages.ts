import type { SheetRecord } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useState, useSyncExternalStore } from "react";

export interface ShownPages {
  readonly pages: readonly SheetRecord[];
  /** A name for each page, which moves with it; null before the drawing is there. */
  readonly pageIds: readonly string[] | null;
}

/**
 * The pages of the drawing in front. A change of its pages takes the drawing away for a moment: they stay meanwhile, so
 * that the list keeps its place and its focus.
 */
export function useShownPages(): ShownPages {
  const pages = useAppStore(({ doc }) => doc.pages);
  const pageIds = useSyncExternalStore(onFrontChange, () => frontDrawing()?.pageIds ?? null);
  const isChanging = usePagePanelStore(({ busy }) => busy !== null);
  const [last, setLast] = useState<ShownPages>({ pages, pageIds });
  if (last.pages === pages && last.pageIds === pageIds) return last;
  if (isChanging && (pages.length === 0 || pages.length !== pageIds?.length)) return last;
  const now = { pages, pageIds };
  setLast(now);
  return now;
}
