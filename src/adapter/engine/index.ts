import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { lifecycleOperations } from "../documents/lifecycle";
import type { Adapter } from "./adapter";
import { engineOperations } from "./engineOperations";
import type { InnerOperations } from "./innerOperations";
import * as promised from "./promised";
import { startEngine } from "./startUp";
import { startingState } from "./state";

/** Joins the modules of the adapter. Each reaches the others through the adapter that it is given here. */
export function makeAdapter(): Adapter {
  const adapter = { state: startingState() } as Adapter;
  const operations: MarkupAdapter & InnerOperations = {
    ...engineOperations(adapter),
    ...lifecycleOperations(adapter),
    ...promised.savingPromises,
    ...promised.exchangePromises,
    ...promised.layerPromises,
    ...promised.rowPromises,
    ...promised.editPromises,
    ...promised.stylePromises,
    ...promised.clipboardPromises,
    ...promised.markupEnginePromises,
    ...promised.toolPromises,
    ...promised.savedToolShapePromises,
    ...promised.labelPromises,
    ...promised.pageScalePromises,
    ...promised.matchlinePromises,
    ...promised.takeoffPromises,
    ...promised.pagingPromises,
    ...promised.selectionAndSearchPromises,
    ...promised.pagePicturePromises,
    ...promised.creationPromises,
    ...promised.readerPromises,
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
