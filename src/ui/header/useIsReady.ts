import { useAppStore } from "@app/state/app-store/useAppStore";

/** Whether there is a drawing to work with. */
export function useIsReady(): boolean {
  return useAppStore(({ doc }) => doc.phase === "ready");
}
