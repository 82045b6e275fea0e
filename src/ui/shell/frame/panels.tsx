import { useHubStore } from "@app/adapter/models/hubStore";
import { useIsInSession } from "@app/collab/session/client/forPanels";
import type { RightPanel } from "@app/state/app-store";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useStyleTarget } from "@app/ui/panels/style/properties/styleTarget";
import type { ReactNode } from "react";
import * as slots from "./slots";

/** Where the comments stand. The wide list is always on the right. */
function useCommentsSide(): "left" | "right" {
  const isLeft = useViewerStore(({ settings }) => settings.commentsLeft);
  const isWide = useAppStore(({ panels }) => panels.notesWide);
  return isLeft && !isWide ? "left" : "right";
}

export function LeftSlot() {
  const { left, right } = useAppStore(({ panels }) => panels);
  const holdsComments = useCommentsSide() === "left" && right === "notes";
  const hasStyle = useStyleTarget();
  // The style panel is gone while there is nothing to style.
  const isOpen = left !== null && (left !== "style" || hasStyle);
  if (!holdsComments && !isOpen) return null;
  return (
    <div className="beside left">{holdsComments ? <slots.CommentsPanel side="left" /> : <slots.LeftSidePanel />}</div>
  );
}

/** All but the notes, which have two forms and two sides. */
const RIGHT_PANELS: { readonly [panel in Exclude<RightPanel, "notes">]: () => ReactNode } = {
  search: () => <slots.SearchPanel />,
  forms: () => <slots.FieldPanel />,
  quantities: () => <slots.QuantitiesPanel />,
  redaction: () => <slots.RedactionPanel />,
  signatures: () => <slots.SignaturesPanel />,
};

export function RightSlot() {
  const { right, notesWide } = useAppStore(({ panels }) => panels);
  const side = useCommentsSide();
  if (right === null) return null;
  if (right !== "notes") return <div className="beside right">{RIGHT_PANELS[right]()}</div>;
  if (notesWide) {
    return (
      <div className="beside list">
        <slots.MarkupListPanel />
      </div>
    );
  }
  if (side === "left") return null;
  return (
    <div className="beside right">
      <slots.CommentsPanel side="right" />
    </div>
  );
}

/** The panel of the live session that the person is in. */
export function SessionSlot() {
  const isOpen = useHubStore(({ sessionPanel }) => sessionPanel);
  if (!useIsInSession() || !isOpen) return null;
  return (
    <div className="beside right">
      <slots.SessionDock />
    </div>
  );
}

/**
 * The home area and its dialogs, whose code is fetched when the person first goes there. The dialogs' place is there from
 * then on, so that the first one, too, opens at once.
 */
export function HubSlots() {
  const hasDialog = useHubStore(({ dialog }) => dialog !== null);
  const isOpen = useHubStore(({ route }) => route.view !== "viewer");
  return (
    <>
      {(isOpen || hasDialog) && <slots.HubDialogs />}
      {isOpen && <slots.HubRoot />}
    </>
  );
}
