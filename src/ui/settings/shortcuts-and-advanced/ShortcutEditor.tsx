/*
 * Lets a person rebind commands to keys from a table, with search, export, import and reset
 * controls above it. The overrides come from the viewer store, and each change builds a whole new
 * overrides object and passes it to setShortcuts. Local state holds just the command that waits
 * for a key, the note below the table and the filter text. While a command waits, a listener on
 * the window hands presses to readPress, which sorts them into a key to assign, a refusal or a
 * clash. A clash changes nothing until the person confirms it with Replace.
 */
import "./shortcutsAndAdvanced.css";
import { downloadBlob } from "@app/drawings/exporting/downloads";
import {
  assignShortcut,
  type ShortcutOverrides,
  shortcutKeyMap,
  shortcutOwner,
  shortcutRefusal,
} from "@app/model/shortcuts/overrides";
import type { ShortcutCommand } from "@app/model/shortcuts/shortcutCommands";
import {
  readShortcutFile,
  SHORTCUT_FILE_NAME,
  type SkippedShortcut,
  writeShortcutFile,
} from "@app/model/shortcuts/shortcutFile";
import { isMacPlatform, keyFromEvent, shortcutLabel } from "@app/model/shortcuts/shortcutKeys";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { setShortcuts, shortcutCommands } from "@app/ui/menus/commands/shortcuts";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { SearchField } from "@app/widgets/field/choices";
import { Empty, Notice } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import { KeyCaps } from "@app/widgets/status";
import { useEffect, useEffectEvent, useState } from "react";
import { MessageLine, type SettingsMessage, TextFileButton } from "../settingsControls";

/**
 * 64 × 1024. The tooLarge message of the Import button names the same limit as 64 KB, so the two
 * have to change together.
 */
const MAX_FILE_BYTES = 65_536;

const shown = (key: string) => shortcutLabel(key, isMacPlatform());

/** What a press said, or asks. */
type EditorNote =
  | { readonly kind: "error" | "imported"; readonly text: string }
  | {
      /**
       * Carries the key and the command as well as the owner, because `changing` is already null
       * by the time the person presses Replace.
       */
      readonly kind: "clash";
      readonly key: string;
      readonly command: ShortcutCommand;
      readonly owner: ShortcutCommand;
    };

/** Every command with its keys, which people can change. */
export function ShortcutEditor() {
  // The function itself is passed, so React calls it once per mount and the command objects stay
  // the same between renders. The rows depend on that: `command === changing` compares by
  // identity.
  const [commands] = useState(shortcutCommands);
  const overrides = useViewerStore(({ shortcuts }) => shortcuts);
  const [changing, setChanging] = useState<ShortcutCommand | null>(null);
  const [note, setNote] = useState<EditorNote | null>(null);
  const [filter, setFilter] = useState("");
  const keys = shortcutKeyMap(commands, overrides);
  const rows = filterCommands(commands, keys, filter);

  // Serves both a pressed key and a confirmed Replace. It takes the command as an argument since
  // `changing` is set in the first case only.
  const give = (command: ShortcutCommand, key: string) => {
    setShortcuts(assignShortcut(commands, overrides, key, command.id));
  };
  useKeyPresses(changing !== null, (event) => {
    const answer = readPress(event, changing!, commands, overrides);
    // Only a modifier is down so far: the row goes on waiting for the rest of the combination.
    if (answer === null) return;
    if (typeof answer === "string") {
      give(changing!, answer);
      setNote(null);
    } else setNote(answer);
    // A refused key leaves the row waiting, so another can be pressed at once. A clash has to end
    // the wait, or the window listener would take the keys meant for the question.
    if (typeof answer === "string" || answer.kind === "clash") setChanging(null);
  });
  useEscape(changing !== null, () => setChanging(null));

  return (
    <>
      <ShortcutTools
        commands={commands}
        overrides={overrides}
        filter={filter}
        onFilter={setFilter}
        onStart={() => setChanging(null)}
        onNote={setNote}
      />
      <div className="shortcut-list">
        <table className="table" aria-label="Keyboard shortcuts">
          <thead>
            <tr>
              <th scope="col">Group</th>
              <th scope="col">Command</th>
              <th scope="col">Key</th>
              <th scope="col">Default</th>
              <th scope="col">
                <span className="unseen">Reset</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {rows.map((command) => (
              <ShortcutRow
                key={command.id}
                command={command}
                keys={keys.get(command.id) ?? []}
                isChanged={Object.hasOwn(overrides, command.id)}
                isChanging={command === changing}
                onToggle={() => {
                  // A question or message left from an earlier attempt would no longer fit the row
                  // that is now being changed.
                  setNote(null);
                  // A second click on the waiting row stops it. When the focus moves from one row
                  // to another, the blur of the first sets null before the click on the second
                  // sets its command.
                  setChanging(command === changing ? null : command);
                }}
                onLeave={() => setChanging(null)}
                onReset={() => {
                  // Dropping the override would bring the default keys back while another command
                  // holds one of them, so that case asks first and leaves the overrides alone.
                  const clash = takenDefault(command, commands, overrides);
                  setNote(clash);
                  if (!clash) setShortcuts(without(overrides, command.id));
                }}
              />
            ))}
          </tbody>
        </table>
        {rows.length === 0 && <Empty text="No shortcut matches." />}
      </div>
      <div className="shortcut-notes">
        {note?.kind === "clash" && (
          <Question
            text={`${shown(note.key)} is already ${note.owner.label}.`}
            action="Replace"
            onCancel={() => setNote(null)}
            onAction={() => {
              give(note.command, note.key);
              setNote(null);
            }}
          />
        )}
        {note?.kind === "error" && <Notice tone="error" text={note.text} />}
        {note?.kind !== "clash" && <MessageLine message={messageOf(changing !== null, note)} />}
      </div>
    </>
  );
}

function messageOf(isChanging: boolean, note: EditorNote | null): SettingsMessage | null {
  // The prompt wins over an import message while a row waits. Errors have their own Notice, so
  // after a refused key the reason and this prompt stand together.
  if (isChanging) return { text: "Press the new key. Escape cancels, Backspace clears." };
  return note?.kind === "imported" ? { text: note.text } : null;
}

function without(overrides: ShortcutOverrides, id: string): ShortcutOverrides {
  // Copies the rest into a new object, so the one held in the store isn't mutated.
  const { [id]: _, ...others } = overrides;
  return others;
}

/** A key that the command had from the start and that the person has given to another one since. */
function takenDefault(
  command: ShortcutCommand,
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
): EditorNote | null {
  // Only commands with an override are searched. Say A starts with P, was moved to Q, and B was
  // then given P: resetting A finds B here and returns a clash over P.
  const moved = commands.filter(({ id }) => Object.hasOwn(overrides, id));
  // The first default key that is taken decides the question. Null, after all of them were free,
  // lets the reset go ahead.
  for (const key of command.keys) {
    const owner = shortcutOwner(moved, overrides, key, command.id);
    if (owner) return { kind: "clash", key, command, owner };
  }
  return null;
}

/** Takes every key press of the page, Escape aside, before anything else does. */
function useKeyPresses(active: boolean, onPress: (event: KeyboardEvent) => void): void {
  // The effect event sees the command and overrides of the latest render, though the effect
  // depends on `active` alone. The listener therefore isn't taken off and added again on each
  // render.
  const press = useEffectEvent(onPress);
  useEffect(() => {
    if (!active) return;
    const take = (event: KeyboardEvent) => {
      // Keeps the browser from acting on the combination being tried, where it lets a page do so.
      // The next call keeps it from later listeners, such as those that would run the command now
      // bound to it.
      event.preventDefault();
      event.stopImmediatePropagation();
      // Repeats are swallowed but not read. Otherwise holding Enter a little too long on a row's
      // button would start the wait and then be taken as the new key.
      if (!event.repeat) press(event);
    };
    // The capture phase on the window comes before listeners on the elements below it. Removal
    // must pass the same `true`, or the listener would stay.
    window.addEventListener("keydown", take, true);
    return () => window.removeEventListener("keydown", take, true);
  }, [active]);
}

/** The key that a command gets, what to say instead, or null while only a modifier is down. */
function readPress(
  event: KeyboardEvent,
  command: ShortcutCommand,
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
): string | EditorNote | null {
  const key = keyFromEvent(event);
  if (key === "") return null;
  // Tested ahead of refusals and owners, so Backspace clears the command here instead of becoming
  // its key.
  if (key === "Backspace") return "";
  // Refusal is settled before ownership: Replace must not be offered for a key that the command
  // can't have anyway.
  const refusal = shortcutRefusal(key, command.id);
  if (refusal) return { kind: "error", text: `${shown(key)} cannot be used: ${refusal.reason}.` };
  const owner = shortcutOwner(commands, overrides, key, command.id);
  return owner ? { kind: "clash", key, command, owner } : key;
}

/** Those whose name, group and keys hold every word. */
function filterCommands(
  commands: readonly ShortcutCommand[],
  keys: ReadonlyMap<string, readonly string[]>,
  filter: string,
): readonly ShortcutCommand[] {
  // Blank pieces are dropped, so an empty or all-space filter leaves no words, and `every` on an
  // empty list is true: all commands show.
  const words = filter.toLowerCase().split(/\s+/).filter(Boolean);
  return commands.filter((command) => {
    const { id, label, group } = command;
    // Holds the current and the default keys, written as the table shows them, so a command that
    // was moved can still be found by its original key.
    const text = [label, group, ...[...(keys.get(id) ?? []), ...command.keys].map(shown)].join(" ").toLowerCase();
    return words.every((word) => text.includes(word));
  });
}

interface ShortcutRowProps {
  readonly command: ShortcutCommand;
  readonly keys: readonly string[];
  /**
   * True for any override, including one that leaves the command without a key, so Reset is
   * offered then too.
   */
  readonly isChanged: boolean;
  readonly isChanging: boolean;
  readonly onToggle: () => void;
  readonly onLeave: () => void;
  readonly onReset: () => void;
}

/**
 * The blur handler is attached only while this row waits. An idle button that loses the focus thus
 * can't cancel the wait of another row.
 */
function ShortcutRow({ command, keys, isChanged, isChanging, onToggle, onLeave, onReset }: ShortcutRowProps) {
  const { label, group } = command;
  return (
    <tr>
      <td className="quiet">{group}</td>
      <td>{label}</td>
      <td>
        <button
          type="button"
          className="key"
          aria-pressed={isChanging}
          onClick={onToggle}
          onBlur={isChanging ? onLeave : undefined}
        >
          <span className="unseen">{`Change ${label}`}</span> {isChanging ? "Press keys" : <Keys keys={keys} />}
        </button>
      </td>
      <td>
        <Keys keys={command.keys} />
      </td>
      <td>
        {isChanged && (
          <Button kind="link" label={`Reset ${label}`} help="Original key" onClick={onReset}>
            Reset
          </Button>
        )}
      </td>
    </tr>
  );
}

function Keys({ keys }: { readonly keys: readonly string[] }) {
  if (keys.length === 0) return <span className="quiet">None</span>;
  return (
    <span className="keys">
      {keys.map((key) => (
        <KeyCaps key={key} keys={shown(key)} />
      ))}
    </span>
  );
}

interface ShortcutToolsProps {
  readonly commands: readonly ShortcutCommand[];
  readonly overrides: ShortcutOverrides;
  readonly filter: string;
  readonly onFilter: (text: string) => void;
  /**
   * Runs when an import begins and ends any wait for a key, so that the listener doesn't take
   * presses in the meantime.
   */
  readonly onStart: () => void;
  readonly onNote: (note: EditorNote | null) => void;
}

function ShortcutTools({ commands, overrides, filter, onFilter, onStart, onNote }: ShortcutToolsProps) {
  const sayError = (text: string) => onNote({ kind: "error", text });
  const load = (text: string) => {
    const read = readShortcutFile(text, commands);
    // A file that can't be read as a whole stops here, and the present overrides stay as they
    // were.
    if (!read.ok) return sayError(read.reason);
    // The file's overrides replace the present ones and are not merged with them.
    setShortcuts(read.overrides);
    onNote({ kind: "imported", text: importText(Object.keys(read.overrides).length, read.skipped, commands) });
  };
  return (
    <div className="shortcut-tools">
      <SearchField label="Find a shortcut" placeholder="Find a shortcut" value={filter} onChange={onFilter} />
      <Button
        icon="download"
        help="Save your keys to a file"
        onClick={() => {
          onNote(null);
          downloadBlob(writeShortcutFile(overrides, commands), SHORTCUT_FILE_NAME, "application/json", null);
        }}
      >
        Export
      </Button>
      <TextFileButton
        word="Import"
        icon="upload"
        help="Load keys from a file"
        fileLabel="Shortcut file"
        maxBytes={MAX_FILE_BYTES}
        tooLarge="That file is over 64 KB, too big for a shortcut file."
        onStart={() => {
          onNote(null);
          onStart();
        }}
        onText={load}
        onError={sayError}
      />
      <Button
        help="Back to the original keys"
        disabled={Object.keys(overrides).length === 0}
        onClick={() => {
          onNote(null);
          // No overrides at all means default keys throughout, and it also disables this button.
          setShortcuts({});
        }}
      >
        Reset all
      </Button>
    </div>
  );
}

/** How many shortcuts came out of a file, and why the others didn't. */
function importText(loaded: number, skipped: readonly SkippedShortcut[], commands: readonly ShortcutCommand[]): string {
  // With 3 loaded and none skipped the text is "Loaded 3 shortcuts."; with 1 loaded and 2 skipped
  // it starts "Loaded 1 shortcut, skipped 2:" and gives each skipped one its own line.
  const start = `Loaded ${loaded} ${loaded === 1 ? "shortcut" : "shortcuts"}`;
  if (skipped.length === 0) return `${start}.`;
  const lines = skipped.map(({ id, reason }) => {
    // An id from the file that matches no command has no label, so the id itself is shown.
    return `${commands.find((command) => command.id === id)?.label ?? id}: ${reason}`;
  });
  return [`${start}, skipped ${skipped.length}:`, ...lines].join("\n");
}
