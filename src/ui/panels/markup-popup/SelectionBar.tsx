/*
 * Draws the bar of quick commands for the selected markups. `SelectionBar` takes the changing
 * position and asks the engine whether the selection may be edited; the buttons that change
 * markups are in `EditButtons`, which is memoized and gets only the rows. Some buttons run named
 * commands through `CommandButton`, the others call the markup functions directly.
 */
import { deleteSelection, duplicateSelection, updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import type { MarkupRow } from "@app/model/markupRow";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { CommandButton } from "@app/ui/menus/commands/CommandButton";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { type CSSProperties, memo, type Ref, useRef } from "react";
import { openSelectionMenu } from "../../sheet/menu-actions/openMenus";

/** Between the "More" button and its menu. */
const MENU_GAP = 4;

interface SelectionBarProps {
  /**
   * Should stay the same array while the selection is unchanged, since a new one makes
   * `EditButtons` go through all the rows again.
   */
  readonly rows: readonly MarkupRow[];
  readonly style: CSSProperties;
  readonly ref: Ref<HTMLDivElement>;
}

/** What is done most often to the selected markups. */
export function SelectionBar({ rows, style, ref }: SelectionBarProps) {
  // Without an answer from the engine only the comment button is drawn.
  const mayEdit = callEngine("Markup popup", (adapter) => adapter.selectionMayEdit()) ?? false;
  return (
    <div ref={ref} className="pop float-bar" role="toolbar" aria-label="Selected markup" style={style}>
      <CommandButton id="comment" icon="notes" />
      {mayEdit && <EditButtons rows={rows} />}
    </div>
  );
}

/** The bar moves with the sheet, while thousands of rows may be selected. */
const EditButtons = memo(function EditButtons({ rows }: Pick<SelectionBarProps, "rows">) {
  const more = useRef<HTMLButtonElement>(null);
  const { key: keyOf } = useShortcutHints();
  // With one locked markup out of two, the button reads "Lock" and locks both, while duplicating
  // and deleting are already disabled. It reads "Unlock" only when both are locked.
  const areAllLocked = rows.every(({ locked }) => locked);
  const isAnyLocked = rows.some(({ locked }) => locked);
  const openMenu = () => {
    // Measured at the press, as the bar may have moved since it was rendered.
    const { left, bottom } = more.current!.getBoundingClientRect();
    openSelectionMenu({ x: left, y: bottom + MENU_GAP });
  };
  return (
    <>
      <CommandButton id="style" icon="palette" />
      <BarButton
        icon={areAllLocked ? "unlock" : "lock"}
        label={areAllLocked ? "Unlock" : "Lock"}
        onClick={() => updateSelectedMarkups({ locked: !areAllLocked })}
      />
      {isOfSeveralGroups(rows) && <CommandButton id="group" icon="group" />}
      {/* The commands of these names go to selected fields while a form is being designed. */}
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
    // Comparing each root with the first is enough, and the search stops at the first that
    // differs. Two members of one group give false; adding a markup from outside gives true. For a
    // single row `others` is empty, so the answer is false.
    const root = first && adapter.groupRootId(first.id);
    return others.some(({ id }) => adapter.groupRootId(id) !== root);
  });
  return areSeveral ?? false;
}
