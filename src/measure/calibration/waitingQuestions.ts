import { endsCalibration } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { onFrontChange } from "@app/state/drawing/front";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** What somebody was asked about a drawing, with what they had typed by then. */
type Questions = ReturnType<typeof questionsNow>;

function questionsNow() {
  const { calibration } = appStore.get();
  const { pendingViewport, calibrationViewport, knownLength, rescaleOffer } = measureStore.get();
  return { calibration, measuring: { pendingViewport, calibrationViewport, knownLength, rescaleOffer } };
}

/** Lets the questions of measuring wait with their drawing while another one is in front. The answer ends that. */
export function keepMeasureQuestions(): () => void {
  const waiting = new WeakMap<Drawing, { readonly asked: Questions; readonly pageIds: Drawing["pageIds"] }>();
  return onFrontChange(({ drawing, before }) => {
    if (before) waiting.set(before, { asked: questionsNow(), pageIds: before.pageIds });
    const left = drawing && waiting.get(drawing);
    if (!left) return;
    waiting.delete(drawing);
    const pageNow = (page: PageNumber) => drawing.pageIds.indexOf(left.pageIds[page - 1]) + 1;
    const { calibration, measuring } = onPagesNow(left.asked, pageNow);
    appStore.set({ calibration: endsCalibration(appStore.get().tool) ? null : calibration });
    measureStore.set(measuring);
  });
}

/** Its pages may have moved since. `pageNow` gives 0 for one that is gone. */
function onPagesNow({ calibration, measuring }: Questions, pageNow: (page: PageNumber) => PageNumber): Questions {
  const onItsPage = <Asked extends { readonly page: PageNumber }>(asked: Asked | null): Asked | null => {
    const page = asked ? pageNow(asked.page) : 0;
    return asked && page > 0 ? { ...asked, page } : null;
  };
  const { pendingViewport, calibrationViewport, rescaleOffer } = measuring;
  const pages = rescaleOffer?.pages.map(pageNow).filter((page) => page > 0) ?? [];
  return {
    calibration: onItsPage(calibration),
    measuring: {
      ...measuring,
      pendingViewport: onItsPage(pendingViewport),
      calibrationViewport: onItsPage(calibrationViewport),
      rescaleOffer: rescaleOffer && pages.length > 0 ? { ...rescaleOffer, pages } : null,
    },
  };
}
