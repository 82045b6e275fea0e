import { toolEventHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { Store } from "@app/state/store";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";

/** What the person is drawing this moment, and what they measured last. */
export const draftStore = new Store<{
  readonly draft: Annotation | null;
  /** `tool` is the name that the tool left in the markup. */
  readonly lastAdded: { readonly id: string; readonly tool: string } | null;
}>({ draft: null, lastAdded: null });

/** Follows the tools, for as long as the frame is there. Gives the function that ends it. */
export function followDrafts(): () => void {
  let frame: number | null = null;
  const dropFrame = () => {
    if (frame !== null) cancelAnimationFrame(frame);
    frame = null;
  };
  toolEventHooks.draft = (draft) => {
    dropFrame();
    // A pointer moves more often than anything can be shown.
    if (draft) frame = requestAnimationFrame(() => draftStore.set({ draft }));
    else if (draftStore.get().draft) draftStore.set({ draft: null });
  };
  toolEventHooks.added = ({ id, type, measure, toolName }) => {
    if (measure || type === "text") draftStore.set({ lastAdded: { id, tool: toolName ?? "" } });
  };
  return () => {
    dropFrame();
    toolEventHooks.draft = undefined;
    toolEventHooks.added = undefined;
  };
}
