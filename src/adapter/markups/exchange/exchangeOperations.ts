import type { ExchangeOperations } from "@app/state/engine-access/operations/exchange";
import type { Adapter } from "../../engine/adapter";
import type { InnerExchangeOperations } from "../../engine/innerOperations";
import { drawingElements, layersIn, putDrawingElements } from "./drawingElements";
import { fileMarkupOperations } from "./fileMarkups";
import { labelRecord } from "./labelRecord";
import { switchLayers } from "./layerStates";
import { addMissingLayers } from "./markupLayerNames";
import { appearancesOf, lookOperations } from "./ownLooks";
import { xfdfOperations } from "./xfdfTexts";

/** Markups in and out of XFDF, those that the file brought along, and how the file draws them. */
export function exchangeOperations(adapter: Adapter): ExchangeOperations & InnerExchangeOperations {
  return {
    ...fileMarkupOperations(adapter),
    ...xfdfOperations(adapter),
    ...lookOperations(adapter),
    otherElements: drawingElements,
    elementsBesideMarkups: () => drawingElements(adapter.needDoc()),
    restoreOthers(open, elements) {
      for (const warning of putDrawingElements(open, elements, { replace: true })) console.warn(warning);
      switchLayers(adapter, layersIn(open, elements) ?? [], { replace: true });
      addMissingLayers(adapter, open.drawing.store.all()); // colleagues' markups also come while it isn't in front
      adapter.attachOwnLooks(open, appearancesOf(open.drawing.looks));
    },
    labelRecord,
  };
}
