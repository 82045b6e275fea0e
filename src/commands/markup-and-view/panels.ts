import { appStore } from "@app/state/app-store/appStore";
import type { SurfaceFacts } from "@app/state/floatingSurfaces";
import { commentsGiveWay } from "@app/state/sidePanels";

/** The wide form of the comments takes the place of the right panel. */
export function setNotesWide(notesWide: boolean): void {
  const panels = { ...appStore.get().panels, right: "notes", notesWide } as const;
  appStore.set({ panels: commentsGiveWay(panels, "right") });
}

export type Corner = "top-centre" | "top-left" | "top-right" | "bottom-left" | "bottom-right";

/** Where the prompt of a measurement may stand, the best place first. */
export function promptAnchors({
  calibrating,
  viewportPending,
}: Pick<SurfaceFacts, "calibrating" | "viewportPending">): readonly Corner[] {
  return calibrating && !viewportPending
    ? ["top-right", "top-left", "bottom-right", "bottom-left"]
    : ["top-centre", "top-left", "top-right"];
}
