import { useHubStore } from "@app/adapter/models/hubStore";
import { useIsInSession } from "@app/collab/session/client/forPanels";
import { signatureChecking } from "@app/forms/signing-client/checking";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useStyleTarget } from "@app/ui/panels/style/properties/styleTarget";
import { type Preparation, soon, useOnceReady } from "./later";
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
  const wanted = holdsComments ? "comments" : isOpen ? "panel" : null;
  const shown = useOnceReady(wanted, wanted && LEFT_VIEWS[wanted]);
  const View = shown && LEFT_VIEWS[shown];
  return (
    View && (
      <div className="beside left">
        <View side="left" />
      </div>
    )
  );
}

const LEFT_VIEWS = { comments: slots.CommentsPanel, panel: slots.LeftSidePanel };

/** The notes have two forms and two sides. */
const RIGHT_VIEWS = {
  ...{ notes: slots.CommentsPanel, list: slots.MarkupListPanel },
  ...{ search: slots.SearchPanel, forms: slots.FieldPanel, quantities: slots.QuantitiesPanel },
  ...{ redaction: slots.RedactionPanel, signatures: slots.SignaturesPanel },
};

const CHECKED_SIGNATURES: Preparation = {
  isReady: () => slots.SignaturesPanel.isReady() && signatureChecking.isReady(),
  prepare: () => Promise.all([slots.SignaturesPanel.prepare(), soon(signatureChecking).prepare()]),
};

export function RightSlot() {
  const { right, notesWide } = useAppStore(({ panels }) => panels);
  const isOnLeft = useCommentsSide() === "left" && right === "notes";
  const wanted = isOnLeft ? null : right === "notes" && notesWide ? "list" : right;
  const needed = wanted === "signatures" ? CHECKED_SIGNATURES : wanted && RIGHT_VIEWS[wanted];
  const shown = useOnceReady(wanted, needed);
  const View = shown && RIGHT_VIEWS[shown];
  return (
    View && (
      <div className={`beside ${shown === "list" ? "list" : "right"}`}>
        <View side="right" />
      </div>
    )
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
