import {
  deleteSelection,
  duplicateSelection,
  groupSelection,
  updateSelectedMarkups,
} from "@app/commands/markup-and-view/markups";
import type { MarkupRow } from "@app/model/markupRow";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { commentOnSelection } from "@app/state/noteFocus";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { type CSSProperties, memo, type Ref, useRef } from "react";
import { openSelectionMenu } from "../../sheet/menu-actions/openMenus";

/** Between the "More" button and its menu. */
const MENU_GAP = 4;

interface SelectionBarProps {
  readonly rows: readonly MarkupRow[];
  readonly style: CSSProperties;
  readonly ref: Ref<HTMLDivElement>;
}

/** What is done most often to the selected markups. */
export function SelectionBar({ rows, style, ref }: SelectionBarProps) {
  const { key: keyOf } = useShortcutHints();
  const mayEdit = callEngine("Markup popup", (adapter) => adapter.selectionMayEdit()) ?? false;
  return (
    <div ref={ref} className="pop float-bar" role="toolbar" aria-label="Selected markup" style={style}>
      <BarButton icon="notes" label="Comment" onClick={commentOnSelection} />
      {mayEdit && <EditButtons rows={rows} keyOf={keyOf} />}
    </div>
  );
}

interface EditButtonsProps extends Pick<SelectionBarProps, "rows"> {
  readonly keyOf: (command: string) => string | undefined;
}

/** The bar moves with the sheet, while thousands of rows may be selected. */
const EditButtons = memo(function EditButtons({ rows, keyOf }: EditButtonsProps) {
  const more = useRef<HTMLButtonElement>(null);
  const areAllLocked = rows.every(({ locked }) => locked);
  const isAnyLocked = rows.some(({ locked }) => locked);
  const openMenu = () => {
    const { left, bottom } = more.current!.getBoundingClientRect();
    openSelectionMenu({ x: left, y: bottom + MENU_GAP });
  };
  return (
    <>
      <BarButton icon="palette" label="Style" onClick={() => runCommand("style")} />
      <BarButton
        icon={areAllLocked ? "unlock" : "lock"}
        label={areAllLocked ? "Unlock" : "Lock"}
        onClick={() => updateSelectedMarkups({ locked: !areAllLocked })}
      />
      {isOfSeveralGroups(rows) && <BarButton icon="group" label="Group" onClick={groupSelection} />}
      <BarButton
        icon="copy"
        label="Duplicate"
        shortcut={keyOf("duplicate")}
        disabled={isAnyLocked}
        onClick={duplicateSelection}
      />
      <BarButton
        icon="trash"
        label="Delete"
        shortcut={keyOf("delete")}
        disabled={isAnyLocked}
        onClick={deleteSelection}
      />
      <BarButton ref={more} icon="more" label="More" onClick={openMenu} />
    </>
  );
});

/** A group counts as one markup. */
function isOfSeveralGroups(rows: readonly MarkupRow[]): boolean {
  const [first, ...others] = rows;
  const areSeveral = callEngine("Markup popup", (adapter) => {
    const root = first && adapter.groupRootId(first.id);
    return others.some(({ id }) => adapter.groupRootId(id) !== root);
  });
  return areSeveral ?? false;
}
