import { useEffect, useRef } from "react";
import { useAppStore } from "./app-store/useAppStore";

/**
 * Whether a list is empty only because it is still being read. One that was empty before says so meanwhile: most often it
 * stays true.
 */
export function useIsComing(isRead: boolean, count: number): boolean {
  const wasEmpty = useRef(false);
  useEffect(() => {
    if (isRead) wasEmpty.current = count === 0;
  }, [isRead, count]);
  return !isRead && count === 0 && !wasEmpty.current;
}

/** As `useIsComing`, for a list of markups, which waits for the drawing's own ones. */
export function useAwaitsRows(count: number): boolean {
  const isOpen = useAppStore(({ doc }) => doc.phase !== "empty" && doc.phase !== "error");
  const areAwaited = useAppStore(({ areMarkupsAwaited }) => areMarkupsAwaited);
  const isComing = useIsComing(isOpen && !areAwaited, count);
  return isOpen && isComing;
}
