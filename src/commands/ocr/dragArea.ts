import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { onFrontChange } from "@app/state/drawing/front";
import { addEscapeStep } from "@app/widgets/popup/escape";
import { pageEditStore, type SnippedArea } from "../content/redaction-marks/pageEditStore";
import { chooseTool } from "../tool-choice/chooseTool";

/** Ends the wait for a box: there is one at a time. */
let giveWay = () => {};

/**
 * Lets the person drag a box on a page, with the tool for snips, and gives them back the tool that they had. Null when they
 * press Escape, take up another tool or go to another drawing; "replaced" when something else asks for a box.
 */
export function dragArea(hint: string): Promise<SnippedArea | "replaced" | null> {
  giveWay();
  const { tool, ribbon } = appStore.get();
  const before = tool === "snip" ? "select" : tool;
  pageEditStore.set({ snip: null });
  chooseTool("snip");
  showToast(hint);
  const toast = appStore.get().toast?.id;
  return new Promise((resolve) => {
    const finish = (area: SnippedArea | "replaced" | null) => {
      for (const stop of stops) stop();
      giveWay = () => {};
      if (appStore.get().toast?.id === toast) appStore.set({ toast: null });
      if (area) pageEditStore.set({ snip: null });
      if (appStore.get().tool === "snip") {
        chooseTool(before);
        appStore.set({ ribbon });
      }
      resolve(area);
    };
    giveWay = () => finish("replaced");
    const stops = [
      addEscapeStep(() => finish(null)),
      onFrontChange(() => finish(null)),
      appStore.subscribe(() => {
        if (appStore.get().tool !== "snip") finish(null);
      }),
      pageEditStore.subscribe(() => {
        const { snip } = pageEditStore.get();
        if (snip) finish(snip);
      }),
    ];
  });
}
