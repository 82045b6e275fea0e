import { rotateView, setPageLayout } from "@app/commands/markup-and-view/view";
import { hideMarkupsNote } from "@app/model/measuring/rules/leftOutMarkups";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useHideAll } from "@app/ui/menus/menu-bar/features";
import { COMPARISON_OPEN } from "@app/ui/menus/reasons";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import { useShortcutHints } from "@app/widgets/useShortcutHints";
import { useRef } from "react";
import { runCommand } from "../../menus/commands/runCommand";
import { toggleFullScreen } from "../../sheet/view-modes/fullScreen";
import { useIsReady } from "../useIsReady";
import {
  PAGE_ARRANGEMENTS,
  PAGE_TRANSITIONS,
  pageArrangementOf,
  pageTransitionOf,
  withArrangement,
  withTransition,
} from "./pageArrangement";

/** Everything about how the drawing is shown, behind one button. */
export function ViewControlsMenu() {
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen("view");
  const isReady = useIsReady();
  return (
    <>
      <BarButton
        ref={button}
        icon="viewControls"
        label="View controls"
        opens={isOpen}
        disabled={!isReady}
        onClick={() => togglePopup("view")}
      />
      {isOpen && <ViewMenu anchor={button} />}
    </>
  );
}

/** All but two change how the drawing is seen, over which a comparison lies. */
function hiddenByComparison(row: MenuRow): MenuRow {
  if (row === "separator" || !("id" in row) || row.id === "compare" || row.id === "fullScreen") return row;
  return { ...row, disabled: true, help: COMPARISON_OPEN };
}

function ViewMenu({ anchor }: { readonly anchor: React.RefObject<HTMLButtonElement | null> }) {
  const layout = useAppStore((state) => state.layout);
  const hidesMarkups = useHideAll();
  const isComparing = useIsComparing();
  const { key: keyOf } = useShortcutHints();
  const transition = pageTransitionOf(layout);
  const arrangement = pageArrangementOf(layout);

  const rows: readonly MenuRow[] = [
    { heading: "Page transition" },
    ...PAGE_TRANSITIONS.map((row) => ({ ...row, radio: true, checked: row.id === transition })),
    "separator",
    { heading: "Rotate" },
    { id: "rotateCw", label: "Rotate clockwise", icon: "rotatePageCw" },
    { id: "rotateCcw", label: "Rotate counterclockwise", icon: "rotatePageCcw" },
    "separator",
    { heading: "Layout" },
    ...PAGE_ARRANGEMENTS.map((row) => ({ ...row, radio: true, checked: row.id === arrangement })),
    { id: "compare", label: "Compare with...", icon: "compare" },
    "separator",
    { id: "prevView", label: "Previous view", icon: "chevronLeft", hint: keyOf("prevView") },
    { id: "nextView", label: "Next view", icon: "chevronRight", hint: keyOf("nextView") },
    { id: "autoScroll", label: "Automatically scroll", icon: "autoScroll", hint: keyOf("autoScroll") },
    "separator",
    { id: "fullScreen", label: "Full screen", icon: "fullScreen" },
    { id: "presentation", label: "Presentation", icon: "presentation", hint: keyOf("presentation") },
    { id: "readMode", label: "Read mode", icon: "readMode", hint: keyOf("readMode") },
    {
      id: "hideMarkups",
      label: hidesMarkups ? "Show markups" : "Hide markups",
      icon: hidesMarkups ? "eyeOff" : "eye",
      help: hideMarkupsNote,
    },
  ];
  const pick = (id: string) => {
    const newTransition = PAGE_TRANSITIONS.find((row) => row.id === id);
    const newArrangement = PAGE_ARRANGEMENTS.find((row) => row.id === id);
    if (newTransition) setPageLayout(withTransition(layout, newTransition.id));
    else if (newArrangement) setPageLayout(withArrangement(layout, newArrangement.id));
    else if (id === "rotateCw") rotateView(90);
    else if (id === "rotateCcw") rotateView(-90);
    else if (id === "compare") viewerStore.set({ dialog: "compare" });
    else if (id === "fullScreen") toggleFullScreen();
    else runCommand(id);
  };
  const shown = isComparing ? rows.map(hiddenByComparison) : rows;
  return <Menu label="View controls" rows={shown} onPick={pick} onClose={closePopup} anchor={anchor} />;
}
