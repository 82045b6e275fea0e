/*
 * Draws one group of measuring tools as a button for its first tool and, if the group has more, a
 * second button that opens a menu of them all. The second button takes on the icon and label of
 * `otherTool` when there is one, and is a plain arrow otherwise. Picking a row hands its id to
 * chooseTool, and the current tool in the app store decides which row is checked.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { ToolButton } from "@app/ui/header/ToolButton";
import { useIsReady } from "@app/ui/header/useIsReady";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import type { ToolGroupButtonProps } from "@app/widgets/bar-controls/ToolGroupRow";
import { Menu } from "@app/widgets/menu/Menu";
import { useRef } from "react";

/** Measuring tools of one kind: the first has a button, and all of them stand in the menu beside it. */
export function MeasureToolButton({ group, firstTool, otherTool }: ToolGroupButtonProps) {
  return (
    <span className="tool-group">
      <ToolButton worded tool={firstTool} />
      {group.tools.length > 1 && <OtherTools group={group} otherTool={otherTool} />}
    </span>
  );
}

function OtherTools({ group, otherTool }: Pick<ToolGroupButtonProps, "group" | "otherTool">) {
  // The group's id keeps the popup names apart: with one shared name, the menus of several groups
  // would open together.
  const popup = `measure-group-${group.id}`;
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen(popup);
  const isReady = useIsReady();
  const current = useAppStore(({ tool }) => tool);
  const { key: keyOf } = useShortcutHints();
  // `otherTool` has to be null when there is none, since `arrow` and `pressed` below compare with
  // null. Its id must be in toolsById.
  const shown = otherTool && toolsById.get(otherTool)!;
  return (
    <>
      <BarButton
        ref={button}
        icon={shown ? shown.icon : "chevronDown"}
        label={shown ? `${group.label}: ${shown.label}` : group.label}
        arrow={shown !== null}
        pressed={shown !== null}
        opens={isOpen}
        disabled={!isReady}
        onClick={() => togglePopup(popup)}
      />
      {isOpen && (
        <Menu
          label={group.label}
          rows={group.tools.map((id) => {
            const { label, icon } = toolsById.get(id)!;
            return { id, label, icon, hint: keyOf(`tool:${id}`), radio: true, checked: id === current };
          })}
          onPick={chooseTool}
          onClose={closePopup}
          anchor={button}
        />
      )}
    </>
  );
}
