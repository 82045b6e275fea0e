import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { setTextMeasurer } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { setImageAreaBudgeting } from "@quorvel/viewer/document/page-render/imageAreas";
import { canvasTextMeasurer } from "@quorvel/viewer/painting/textMeasurer";
import { checkEngineParts } from "./engineParts";

/** Starts the engine, once: from then on commands reach the adapter, and the interface knows which parts are there. */
export async function startEngine(adapter: MarkupAdapter): Promise<void> {
  setCurrentAdapter(adapter);
  if (typeof document !== "undefined") setTextMeasurer(canvasTextMeasurer());
  appStore.set({ engine: { checked: true, parts: checkEngineParts() } });
  setImageAreaBudgeting();
}
