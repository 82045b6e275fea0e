/*
 * Shows one button that opens a menu for page transition, rotation, arrangement, view history and
 * display modes. The menu is mounted only while the popup named "view" is open, and builds its
 * rows from the current layout and the command facts. A pick comes back as an id, which is sorted
 * into a layout change, the compare dialog or a command. During a comparison the finished rows
 * pass through a filter that disables nearly all of them.
 */
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { hideMarkupsNote } from "@app/model/measuring/rules/leftOutMarkups";
import type { IconName } from "@app/model/tool-registry/icons";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { type CommandId, commandLabel, commands } from "@app/ui/menus/commands/commands";
import { useCommandFacts } from "@app/ui/menus/commands/facts";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { COMPARISON_OPEN } from "@app/ui/menus/reasons";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import { useRef } from "react";
import {
  PAGE_ARRANGEMENTS,
  PAGE_TRANSITIONS,
  pageArrangementOf,
  pageTransitionOf,
  withArrangement,
  withTransition,
} from "../../menus/commands/pageArrangement";
import { useIsReady } from "../useIsReady";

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
  // Separators and headings have no id and nothing to disable. The test for "separator" must come
  // first, as the "in" operator throws on a string.
  if (row === "separator" || !("id" in row) || row.id === "compare" || row.id === "fullScreen") return row;
  return { ...row, disabled: true, help: COMPARISON_OPEN };
}

function ViewMenu({ anchor }: { readonly anchor: React.RefObject<HTMLButtonElement | null> }) {
  const { hidesMarkups, isComparing, layout } = useCommandFacts();
  const { key: keyOf } = useShortcutHints();
  // The default applies only where the hint is left out. A row that passes its own hint never has
  // its shortcut looked up.
  const commandRow = (id: CommandId, icon: IconName, hint = keyOf(id)): MenuRow => {
    return { id, label: commandLabel(commands[id]), icon, hint };
  };
  // One layout value holds both choices; each is read out of it separately, so that each group of
  // radio rows has its own mark.
  const transition = pageTransitionOf(layout);
  const arrangement = pageArrangementOf(layout);

  const rows: readonly MenuRow[] = [
    { heading: "Page transition" },
    ...PAGE_TRANSITIONS.map((row) => ({ ...row, radio: true, checked: row.id === transition })),
    "separator",
    { heading: "Rotate" },
    commandRow("rotateCw", "rotatePageCw", ""),
    commandRow("rotateCcw", "rotatePageCcw", ""),
    "separator",
    { heading: "Layout" },
    ...PAGE_ARRANGEMENTS.map((row) => ({ ...row, radio: true, checked: row.id === arrangement })),
    { id: "compare", label: "Compare with...", icon: "compare" },
    "separator",
    commandRow("prevView", "chevronLeft"),
    commandRow("nextView", "chevronRight"),
    commandRow("autoScroll", "autoScroll"),
    "separator",
    commandRow("fullScreen", "fullScreen", ""),
    commandRow("presentation", "presentation"),
    commandRow("readMode", "readMode"),
    {
      id: "hideMarkups",
      label: hidesMarkups ? "Show markups" : "Hide markups",
      icon: hidesMarkups ? "eyeOff" : "eye",
      help: hideMarkupsNote,
    },
  ];
  // Ids of transitions, arrangements and commands share one space, and the first match wins, so an
  // id must not occur in two of the lists. "compare" is in neither list and opens its dialog;
  // "hideMarkups" falls through to runCommand.
  const pick = (id: string) => {
    const newTransition = PAGE_TRANSITIONS.find((row) => row.id === id);
    const newArrangement = PAGE_ARRANGEMENTS.find((row) => row.id === id);
    // Each branch changes its own half of the layout and leaves the other as it was.
    if (newTransition) setPageLayout(withTransition(layout, newTransition.id));
    else if (newArrangement) setPageLayout(withArrangement(layout, newArrangement.id));
    else if (id === "compare") viewerStore.set({ dialog: "compare" });
    else runCommand(id);
  };
  // With a comparison open, the row "rotateCw" comes out disabled with the reason as its help,
  // while "compare" and "fullScreen" pass unchanged.
  const shown = isComparing ? rows.map(hiddenByComparison) : rows;
  return <Menu label="View controls" rows={shown} onPick={pick} onClose={closePopup} anchor={anchor} />;
}
