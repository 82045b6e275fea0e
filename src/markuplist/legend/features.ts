/** What legends ask elsewhere that isn't built yet. Whoever builds it hands it on here. */
import type { DrawingTab } from "@app/state/viewer-store";

// src/commands/drawing-set/open-set

/** The open tabs of the other drawings of the set that the drawing in front belongs to; null while no set is open. */
export const otherTabsOfSet: () => readonly Pick<DrawingTab, "drawing">[] | null = () => null;
