/*
 * Lays out the toolbar from the page view controls on the left, through the ribbon, to saving and
 * panel buttons on the right. What it shows follows shared state: whether a comparison is open,
 * whether a session is running and which side panels are up. The panel buttons read that state
 * themselves and write it back through showLeftPanel and showRightPanel, so nothing is handed down
 * to them. During a comparison some controls disappear, while the panel buttons stay but are
 * disabled.
 */
import "./header.css";
import { useIsInSession } from "@app/collab/session/client/forPanels";
import { CompareButton } from "@app/search/compare/view/CompareButton";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { DocumentToolsButton } from "@app/ui/document-tools/menu/DocumentToolsButton";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { COMPARISON_OPEN } from "@app/ui/menus/reasons";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { LibrarySaveButton } from "../save-state/LibrarySaveButton";
import { SaveStateChip } from "../save-state/SaveStateChip";
import { SessionChip } from "../slots";
import { ToolButton } from "../ToolButton";
import { useIsReady } from "../useIsReady";
import { PageLayoutSwitch } from "./PageLayoutSwitch";
import { Ribbon } from "./Ribbon";
import { ViewControlsMenu } from "./ViewControlsMenu";
import { ZoomBox } from "./ZoomBox";

/** The bar under the menus: how the drawing is shown, which tools are at hand, how safe it is, and what stands beside it. */
export function AppHeader() {
  // Takes away the page layout switch and the zoom box, the latter together with its divider so
  // that two don't stand side by side.
  const isComparing = useIsComparing();
  const isInSession = useIsInSession();
  return (
    <section className="header" aria-label="View and toolbars">
      <div className="header-group" role="toolbar" aria-label="View">
        <SidePanelButton />
        <i className="divider" />
        {!isComparing && <PageLayoutSwitch />}
        <ViewControlsMenu />
        <CompareButton />
        <i className="divider" />
        {!isComparing && (
          <>
            <ZoomBox />
            <i className="divider" />
          </>
        )}
        <ToolButton tool="pan" stays />
        <ToolButton tool="select" stays />
      </div>
      <Ribbon />
      <span className="fill" />
      {isInSession && <SessionChip />}
      <SaveStateChip />
      <div className="header-group" role="toolbar" aria-label="Search and comments">
        <LibrarySaveButton />
        <DocumentToolsButton />
        <PanelButtons />
      </div>
    </section>
  );
}

/** A comparison lies over the panels, so their buttons do nothing, and say why. */
const COVERED = { help: COMPARISON_OPEN, pressed: false, disabled: true } as const;

function SidePanelButton() {
  const isComparing = useIsComparing();
  const left = useAppStore(({ panels }) => panels.left);
  // Three left panels count as this button's own. With "layers" open it is pressed and a click
  // closes the panel; with none of the three open, a click brings up the thumbnails.
  const isPressed = left === "thumbnails" || left === "layers" || left === "tools";
  return (
    <BarButton
      icon="panelLeft"
      label="Side panel"
      help="Sheets, bookmarks, files and layers"
      pressed={isPressed}
      onClick={() => showLeftPanel(isPressed ? null : "thumbnails")}
      {...(isComparing && COVERED)}
    />
  );
}

/**
 * In both buttons COVERED is spread last, so during a comparison it overrides their own help,
 * pressed and disabled. Outside one, the spread of false adds nothing. Search also waits until the
 * view is ready, whereas Comments can be opened before that.
 */
function PanelButtons() {
  const isComparing = useIsComparing();
  const right = useAppStore(({ panels }) => panels.right);
  const isReady = useIsReady();
  const { key: keyOf } = useShortcutHints();
  return (
    <>
      <BarButton
        icon="search"
        label="Search"
        help="Search text"
        shortcut={keyOf("search")}
        pressed={right === "search"}
        disabled={!isReady}
        onClick={() => showRightPanel("search", true)}
        {...(isComparing && COVERED)}
      />
      <BarButton
        icon="notes"
        label="Comments"
        help="Comments and measurements"
        pressed={right === "notes"}
        onClick={() => showRightPanel("notes", true)}
        {...(isComparing && COVERED)}
      />
    </>
  );
}
