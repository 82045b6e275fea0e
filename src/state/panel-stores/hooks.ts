import type { ColumnStore } from "../../model/columns/columnStore";
import { useStore } from "../useStore";
import { columnDefsStore } from "./columnDefs";
import { type MeasureState, measureStore } from "./measureStore";
import { type PagePanelState, pagePanelStore } from "./pagePanelStore";
import { showsToolSetsHint, toolSetsHintStore } from "./toolSetsHint";

export function useMeasureStore<Value>(selector: (state: MeasureState) => Value): Value {
  return useStore(measureStore, selector);
}

export function usePagePanelStore<Value>(selector: (state: PagePanelState) => Value): Value {
  return useStore(pagePanelStore, selector);
}

export function useColumnDefs(): ColumnStore {
  return useStore(columnDefsStore, ({ defs }) => defs);
}

/** Whether the hint is still to be shown. */
export function useShowsToolSetsHint(): boolean {
  return useStore(toolSetsHintStore, showsToolSetsHint);
}
