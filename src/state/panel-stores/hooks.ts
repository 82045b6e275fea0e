import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useAppStore } from "../app-store/useAppStore";
import { useStore } from "../useStore";
import { columnDefsStore } from "./columnDefs";
import { type MeasureState, measureStore } from "./measureStore";
import { type PagePanelState, pageLabelsOrNumbers, pagePanelStore } from "./pagePanelStore";
import { showsToolSetsHint, toolSetsHintStore } from "./toolSetsHint";

export function useMeasureStore<Value>(selector: (state: MeasureState) => Value): Value {
  return useStore(measureStore, selector);
}

export function usePagePanelStore<Value>(selector: (state: PagePanelState) => Value): Value {
  return useStore(pagePanelStore, selector);
}

/** What the sheets of the drawing in front are called where people type pages. */
export function useSheetLabels(): readonly string[] {
  const count = useAppStore(({ doc }) => doc.pages.length);
  return pageLabelsOrNumbers(
    usePagePanelStore(({ facts }) => facts),
    count,
  );
}

const NO_PAGES: readonly PageNumber[] = [];

/** The pages chosen in the Sheets panel. While it is closed nobody sees the choice, so nothing is done to them. */
export function useChosenPages(): readonly PageNumber[] {
  const isShown = useAppStore(({ panels }) => panels.left === "thumbnails");
  const selected = usePagePanelStore((state) => state.selected);
  return isShown ? selected : NO_PAGES;
}

export function useColumnDefs(): ColumnStore {
  return useStore(columnDefsStore, ({ defs }) => defs);
}

/** Whether the hint is still to be shown. */
export function useShowsToolSetsHint(): boolean {
  return useStore(toolSetsHintStore, showsToolSetsHint);
}
