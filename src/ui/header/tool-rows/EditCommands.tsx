import {
  deleteSelection,
  duplicateSelection,
  groupSelection,
  ungroupSelection,
  updateSelectedMarkups,
} from "@app/commands/markup-and-view/markups";
import { redoCommand, undoCommand } from "@app/commands/markup-and-view/undo";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { useSelectedRows } from "@app/ui/panels/style/selectedRows";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useShortcutHints } from "@app/widgets/useShortcutHints";
import { useIsReady } from "../useIsReady";

/** What can be done to the selected markups. */
export function EditCommands() {
  const selected = useSelectedRows();
  const isReady = useIsReady();
  const { key: keyOf } = useShortcutHints();
  const isNone = selected.length === 0;
  const isAnyLocked = selected.some(({ locked }) => locked);
  const areAllLocked = !isNone && selected.every(({ locked }) => locked);
  const isAnyOthers = selected.some(({ notMine }) => notMine);
  return (
    <>
      <i className="divider" />
      <BarButton
        icon="copy"
        label="Duplicate"
        shortcut={keyOf("duplicate")}
        disabled={isNone || isAnyLocked}
        onClick={duplicateSelection}
      />
      <BarButton
        icon="paste"
        label="Paste"
        shortcut={keyOf("paste")}
        disabled={!isReady}
        onClick={() => callEngine("Pasting", (adapter) => adapter.pasteFromClipboard())}
      />
      <BarButton icon="group" label="Group" disabled={selected.length < 2} onClick={groupSelection} />
      <BarButton icon="ungroup" label="Ungroup" disabled={isNone} onClick={ungroupSelection} />
      <BarButton
        icon={areAllLocked ? "unlock" : "lock"}
        label={areAllLocked ? "Unlock" : "Lock"}
        pressed={areAllLocked}
        disabled={isNone || isAnyOthers}
        onClick={() => updateSelectedMarkups({ locked: !areAllLocked })}
      />
      <BarButton
        icon="trash"
        label="Delete"
        shortcut={keyOf("delete")}
        disabled={isNone || isAnyLocked || isAnyOthers}
        onClick={deleteSelection}
      />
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
      <BarButton icon="undo" label="Undo" disabled={!isReady || !canUndo} onClick={undoCommand} />
      <BarButton icon="redo" label="Redo" disabled={!isReady || !canRedo} onClick={redoCommand} />
    </>
  );
}
