import type { DrawingTab } from "@app/state/viewer-store";

/**
 * The open tabs of the other drawings of the set that the drawing in front belongs to; null while no set is open. None can
 * be opened.
 */
export const otherTabsOfSet: () => readonly Pick<DrawingTab, "drawing">[] | null = () => null;
