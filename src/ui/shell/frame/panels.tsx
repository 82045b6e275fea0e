import { useIsInSession } from "@app/collab/session/client/forPanels";
import { signatureChecking } from "@app/forms/signing-client/checking";
import type { LeftPanel, RightPanel } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useHubStore } from "@app/state/hubStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useStyleTarget } from "@app/ui/panels/style/properties/styleTarget";
import { type Preparation, readFirst, useOnceReady } from "@app/widgets/late-views/later";
import * as slots from "./slots";

type SidePanel = LeftPanel | RightPanel | "list";

/** The others are all in the left panel. */
const VIEWS = {
  ...{ notes: slots.CommentsPanel, list: slots.MarkupListPanel },
  ...{ search: slots.SearchPanel, forms: slots.FieldPanel, quantities: slots.QuantitiesPanel },
  ...{ redaction: slots.RedactionPanel, signatures: slots.SignaturesPanel },
};

/** What panels show out of the drawing's file. */
const READINGS: { readonly [panel in SidePanel]?: Preparation } = {
  bookmarks: readFirst(async () => (await import("@app/commands/pages/bookmarks/outlineStore")).outlineReading),
  attachments: readFirst(async () => (await import("@app/commands/pages/attachments")).carriedFilesReading),
  objects: readFirst(async () => (await import("@app/measure/geo/objectData")).objectDataReading),
  signatures: readFirst(async () => signatureChecking),
};

function neededBy(panel: SidePanel): readonly Preparation[] {
  const view = panel in VIEWS ? VIEWS[panel as keyof typeof VIEWS] : slots.LeftSidePanel;
  const reading = READINGS[panel];
  return reading ? [view, reading] : [view];
}

/** What the person wants on both sides. Only narrow comments can be on the left. */
function useWantedPanels(): { readonly left: LeftPanel | "notes" | null; readonly right: RightPanel | "list" | null } {
  const { left, right, notesWide } = useAppStore(({ panels }) => panels);
  const areCommentsLeft = useViewerStore(({ settings }) => settings.commentsLeft);
  const hasStyle = useStyleTarget();
  if (right === "notes" && areCommentsLeft && !notesWide) return { left: "notes", right: null };
  return {
    left: left === "style" && !hasStyle ? null : left, // there is nothing to style
    right: right === "notes" && notesWide ? "list" : right,
  };
}

/** A panel that gives way to one on the other side stays until that one is ready, too. */
function useShownPanel<Panel extends SidePanel>(wanted: Panel | null, other: SidePanel | null): Panel | null {
  const next = wanted ?? other;
  return useOnceReady(wanted, next ? neededBy(next) : []);
}

export function LeftSlot() {
  const { left, right } = useWantedPanels();
  const panel = useShownPanel(left, right);
  if (panel === null) return null;
  return (
    <div className="beside left">
      {panel === "notes" ? <slots.CommentsPanel side="left" /> : <slots.LeftSidePanel panel={panel} />}
    </div>
  );
}

export function RightSlot() {
  const { left, right } = useWantedPanels();
  const panel = useShownPanel(right, left);
  if (panel === null) return null;
  const View = VIEWS[panel];
  return (
    <div className={panel === "list" ? "beside list" : "beside right"}>
      <View side="right" />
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

const HOME = [slots.HubRoot, readFirst(async () => (await import("@app/collab/hub/shared/homeLists")).homeReading)];

/**
 * The home area, which opens with its lists, and its dialogs. Their place is there as long as the home area is wanted, so
 * that the first one, too, opens at once.
 */
export function HubSlots() {
  const hasDialog = useHubStore(({ dialog }) => dialog !== null);
  const isWanted = useHubStore(({ route }) => route.view !== "viewer");
  const isOpen = useOnceReady(isWanted, isWanted ? HOME : [], false);
  return (
    <>
      {(isOpen || hasDialog) && <slots.HubDialogs />}
      {isOpen && <slots.HubRoot />}
    </>
  );
}
