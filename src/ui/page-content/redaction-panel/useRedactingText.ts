import { usePagePanelStore } from "@app/state/panel-stores/hooks";

/** What the button that redacts says meanwhile. */
export function useRedactingText(): string {
  const progress = usePagePanelStore((state) => state.progress);
  return progress && progress.total > 1 ? `Redacting ${progress.done + 1} of ${progress.total}` : "Redacting";
}
