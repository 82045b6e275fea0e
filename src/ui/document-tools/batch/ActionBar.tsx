/*
 * Edits the stored list of actions and tells the dialog above it which one is selected. Adding,
 * deleting and importing each build a whole new list and hand it to keep, which stores it, reports
 * whether that worked and moves the selection. The component has no state of its own: list and
 * selection come in as props, and messages go out through onMessage.
 */
import {
  ACTIONS_TOO_LARGE,
  exportActionList,
  importActionList,
} from "@app/commands/document-tools/action-lists/actionFile";
import { actionLists, NOT_STORED, setActionLists } from "@app/commands/document-tools/action-lists/actionLists";
import { ACTION_LIMITS, type BatchAction, newActionId } from "@app/commands/document-tools/action-lists/checkAction";
import { downloadBlob } from "@app/drawings/exporting/downloads";
import { uniqueName } from "@app/model/uniqueName";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";

interface ActionBarProps {
  readonly actions: readonly BatchAction[];
  readonly selected: string | null;
  readonly disabled: boolean;
  readonly onSelect: (id: string | null) => void;
  readonly onMessage: (message: string | null) => void;
}

/** Chooses an action, and makes, deletes, exports and imports them. */
export function ActionBar({ actions, selected, disabled, onSelect, onMessage }: ActionBarProps) {
  // The selection moves even when storing fails, and a successful store clears an older message.
  // An undefined id, as from an empty list, becomes null.
  const keep = (next: readonly BatchAction[], id: string | null | undefined) => {
    onMessage(setActionLists(next) ? null : NOT_STORED);
    onSelect(id ?? null);
  };
  const add = () => {
    if (actions.length >= ACTION_LIMITS.actions) return onMessage(`At most ${ACTION_LIMITS.actions} actions`);
    // Lists are exported and imported by name: of two with the same one would be lost.
    const taken = new Set(actions.map(({ name }) => name.toLowerCase()));
    // The number comes from the length of the list, so with 2 actions the name asked for is
    // "Action 3". That one may exist after a deletion, which is why it passes through uniqueName.
    const action = { id: newActionId(), name: uniqueName(`Action ${actions.length + 1}`, taken), steps: [] };
    keep([...actions, action], action.id);
  };
  const remove = () => {
    const others = actions.filter(({ id }) => id !== selected);
    // The first remaining action is selected next; after the last one is deleted there is none.
    keep(others, others[0]?.id);
  };
  const importFrom = async ([file]: readonly File[]) => {
    // The size is tested before the text is read, so an oversized file is never loaded into
    // memory.
    if (file.size > ACTION_LIMITS.importBytes) return onMessage(ACTIONS_TOO_LARGE);
    const text = await file.text().catch(() => "");
    const imported = importActionList(text, actionLists()); // as they are now
    // An answer with a message leaves list and selection untouched. Otherwise its actions replace
    // the stored list, and the last of them is selected.
    if ("message" in imported) onMessage(imported.message);
    else keep(imported.actions, imported.actions.at(-1)?.id);
  };
  const choices = actions.map(({ id, name }) => ({ value: id, label: name }));
  return (
    <div className="line bottom">
      <span className="fill">
        <Field label="Action">
          <Choice
            label="Action"
            value={selected ?? ""}
            disabled={disabled || actions.length === 0}
            choices={choices.length > 0 ? choices : [{ value: "", label: "No actions yet" }]}
            onChange={(id) => {
              onMessage(null);
              onSelect(id);
            }}
          />
        </Field>
      </span>
      <Button disabled={disabled} onClick={add}>
        New
      </Button>
      <Button disabled={disabled || !selected} onClick={onFirstClick(remove)}>
        Delete action
      </Button>
      <Button
        disabled={disabled || actions.length === 0}
        onClick={() => downloadBlob(exportActionList(actions), "Quorvel actions.json", "application/json", null)}
      >
        Export actions
      </Button>
      <FileButton label="Action list to import" accept="application/json,.json" disabled={disabled} onPick={importFrom}>
        Import actions
      </FileButton>
    </div>
  );
}
