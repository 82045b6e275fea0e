import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { clipboardOperations } from "../clipboard/clipboardOperations";
import { lifecycleOperations } from "../documents/lifecycle/lifecycleOperations";
import { readerOperations } from "../documents/readers/readerOperations";
import { savingOperations } from "../documents/saving/savingOperations";
import { markupEngineOperations } from "../markup-engine/markupEngineOperations";
import { creationOperations } from "../markups/creation/creationOperations";
import { exchangeOperations } from "../markups/exchange/exchangeOperations";
import { editOperations } from "../markups/markupEdits";
import { layerOperations } from "../markups/markupLayers";
import { rowOperations } from "../markups/rows/rowOperations";
import { styleOperations } from "../markups/styles/styleOperations";
import { labelOperations } from "../measuring/labels/labelOperations";
import { matchlineOperations } from "../measuring/matchlines/matchlineOperations";
import { pageScaleOperations } from "../measuring/page-scales/pageScaleOperations";
import { takeoffOperations } from "../measuring/tool-controller/takeoffOperations";
import { toolOperations } from "../tools/drawing-tools/toolOperations";
import { placingOperations } from "../tools/eraser-and-placing/placingOperations";
import { tagOperations } from "../tools/thumbnails-and-tags/tagOperations";
import { pagePictureOperations } from "../view/page-pictures/pagePictureOperations";
import { pagingOperations } from "../view/paging/pagingOperations";
import { selectionAndSearchOperations } from "../view/selection-and-search/selectionAndSearchOperations";
import type { Adapter } from "./adapter";
import { engineOperations } from "./engineOperations";
import type { InnerOperations } from "./innerOperations";
import { startingState } from "./startingState";
import { startEngine } from "./startUp";

/** Joins the modules of the adapter. Each reaches the others through the adapter that it is given here. */
export function makeAdapter(): Adapter {
  const adapter = { state: startingState() } as Adapter;
  const operations: MarkupAdapter & InnerOperations = {
    ...engineOperations(adapter),
    ...lifecycleOperations(adapter),
    ...savingOperations(adapter),
    ...exchangeOperations(adapter),
    ...layerOperations(adapter),
    ...rowOperations(adapter),
    ...editOperations(adapter),
    ...styleOperations(adapter),
    ...clipboardOperations(adapter),
    ...markupEngineOperations(adapter),
    ...toolOperations(adapter),
    ...placingOperations(adapter),
    ...tagOperations(adapter),
    ...labelOperations(adapter),
    ...pageScaleOperations(adapter),
    ...matchlineOperations(adapter),
    ...takeoffOperations(adapter),
    ...pagingOperations(adapter),
    ...selectionAndSearchOperations(adapter),
    ...pagePictureOperations(adapter),
    ...creationOperations(adapter),
    ...readerOperations(adapter),
  };
  return Object.assign(adapter, operations);
}

const markupAdapter = makeAdapter();

/** The page's one adapter. */
export function getMarkupAdapter(): MarkupAdapter {
  return markupAdapter;
}

/** The start-up of the adapter, called once by that of the page. */
export function checkEnginePackages(): Promise<void> {
  return startEngine(markupAdapter);
}
