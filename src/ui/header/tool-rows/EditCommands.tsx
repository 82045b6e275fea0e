/*
 * Draws the editing buttons for the selected markups, and the undo and redo pair that also stands
 * at the right end of other tabs' toolbars. The selected rows are boiled down to a few flags on
 * each render, and these decide which buttons are disabled. Undo and redo depend on the history in
 * the app store instead.
 */
import { updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { CommandButton } from "@app/ui/menus/commands/CommandButton";
import { useSelectedRows } from "@app/ui/panels/style/selectedRows";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useIsReady } from "../useIsReady";

/** What can be done to the selected markups. */
export function EditCommands() {
  const selected = useSelectedRows();
  const isReady = useIsReady();
  const isNone = selected.length === 0;
  const isAnyLocked = selected.some(({ locked }) => locked);
  // `every` is true for an empty list, so without the first test an empty selection would give a
  // pressed Unlock button. One locked and one unlocked row give false: the button says Lock and a
  // click sends `locked: true`.
  const areAllLocked = !isNone && selected.every(({ locked }) => locked);
  const isAnyOthers = selected.some(({ notMine }) => notMine);
  return (
    <>
      <i className="divider" />
      <CommandButton id="duplicate" icon="copy" disabled={isNone || isAnyLocked} />
      <CommandButton id="paste" icon="paste" disabled={!isReady} />
      <CommandButton id="group" icon="group" disabled={selected.length < 2} />
      <CommandButton id="ungroup" icon="ungroup" disabled={isNone} />
      <BarButton
        icon={areAllLocked ? "unlock" : "lock"}
        label={areAllLocked ? "Unlock" : "Lock"}
        pressed={areAllLocked}
        disabled={isNone || isAnyOthers}
        onClick={() => updateSelectedMarkups({ locked: !areAllLocked })}
      />
      <CommandButton id="delete" icon="trash" disabled={isNone || isAnyLocked || isAnyOthers} />
      <i className="divider" />
      <UndoButtons />
    </>
  );
}

export function UndoButtons() {
  const { canUndo, canRedo } = useAppStore(({ history }) => history);
  const isReady = useIsReady();
  return (
    <>
      <CommandButton id="undo" icon="undo" disabled={!isReady || !canUndo} keyless />
      <CommandButton id="redo" icon="redo" disabled={!isReady || !canRedo} keyless />
    </>
  );
}
