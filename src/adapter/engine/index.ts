import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { clipboardOperations } from "../clipboard";
import { lifecycleOperations } from "../documents/lifecycle";
import { readerOperations } from "../documents/readers";
import { savingOperations } from "../documents/saving";
import { markupEngineOperations } from "../markup-engine";
import { creationOperations } from "../markups/creation";
import { exchangeOperations } from "../markups/exchange";
import { editOperations } from "../markups/markupEdits";
import { layerOperations } from "../markups/markupLayers";
import { rowOperations } from "../markups/rows";
import { styleOperations } from "../markups/styles";
import { labelOperations } from "../measuring/labels";
import { matchlineOperations } from "../measuring/matchlines";
import { pageScaleOperations } from "../measuring/page-scales";
import { takeoffOperations } from "../measuring/tool-controller";
import { toolOperations } from "../tools/drawing-tools";
import { placingOperations } from "../tools/eraser-and-placing";
import { tagOperations } from "../tools/thumbnails-and-tags";
import { pagePictureOperations } from "../view/page-pictures";
import { pagingOperations } from "../view/paging";
import { selectionAndSearchOperations } from "../view/selection-and-search";
import type { Adapter } from "./adapter";
import { engineOperations } from "./engineOperations";
import type { InnerOperations } from "./innerOperations";
import { startEngine } from "./startUp";
import { startingState } from "./state";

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
