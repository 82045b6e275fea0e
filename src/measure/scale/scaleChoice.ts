import { choosePageScale } from "@app/commands/measuring/measuringChoices";
import { scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { type PageScope, pagesForScope } from "@app/model/measuring/rules/pageScopes";
import { appStore } from "@app/state/app-store/appStore";
import { onOtherDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { dropRescaleOffer, offerRescale } from "./rescaleOffer";

interface ScaleScope {
  readonly applyTo: PageScope;
  readonly range: string;
}

const THIS_PAGE: ScaleScope = { applyTo: "page", range: "" };

/** The pages that the next chosen scale is for. Whoever chose all of one drawing didn't mean those of the next. */
export const scaleScopeStore = new Store(THIS_PAGE);
onOtherDrawing(() => scaleScopeStore.set(THIS_PAGE));

/** A scale for all sheets may be put right at once. On the next sheet, often a detail, the person means that one. */
function forgetScopeWith(page: PageNumber): void {
  const scope = scaleScopeStore.get();
  const stop = appStore.subscribe(() => {
    if (appStore.get().page === page) return;
    stop();
    if (scaleScopeStore.get() === scope) scaleScopeStore.set(THIS_PAGE);
  });
}

/** Gives the scale to the pages that were asked for; null takes it away. False while their range can't be read. */
export function applyScaleChoice(scale: DrawingScale | null): boolean {
  const { page, doc } = appStore.get();
  const { applyTo, range } = scaleScopeStore.get();
  const pages = pagesForScope(applyTo, page, doc.pages.length, range);
  if (!pages) return false;
  choosePageScale(pages, scale);
  // Others see it in the tool row, and on what is measured.
  announceLive(scale ? `Scale ${scaleRatioText(scale, appStore.get().scaleRatios)}` : "No scale");
  if (applyTo !== "page") forgetScopeWith(page);
  if (scale) offerRescale(pages, scale);
  else dropRescaleOffer();
  return true;
}
