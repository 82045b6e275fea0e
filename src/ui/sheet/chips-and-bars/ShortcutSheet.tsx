/*
 * Shows a read-only dialog of the commands by group, each with the keys in force, followed by a
 * fixed list of keys for drawing. It is open while `dialog` in the viewer store is "shortcuts".
 * The outer component watches only for that, so the command list is built and the overrides are
 * read just while the sheet is open.
 */
import type { ShortcutOverrides } from "@app/model/shortcuts/overrides";
import type { ShortcutCommand } from "@app/model/shortcuts/shortcutCommands";
import { isMacPlatform, shortcutLabel } from "@app/model/shortcuts/shortcutKeys";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { shortcutCommands } from "@app/ui/menus/commands/shortcuts";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { KeyCaps } from "@app/widgets/status";

const close = () => viewerStore.set({ dialog: null });

/** They are always the same. */
const DRAWING_KEYS = [
  ["Go to the drawing", "F6"],
  ["Answer a passing message", "Shift+F6"],
  ["Start, then place each point", "Space"],
  ["Move the cross", "Arrow keys"],
  ["Finish the shape", "Enter"],
  ["Stop", "Escape"],
] as const;

/** All commands with their keys. */
export function ShortcutSheet() {
  const isOpen = useViewerStore(({ dialog }) => dialog === "shortcuts");
  return isOpen ? <OpenShortcutSheet /> : null;
}

function OpenShortcutSheet() {
  const overrides = useViewerStore(({ shortcuts }) => shortcuts);
  // Asked for again on each render. Rows are matched by id and not by object identity, so new
  // objects do no harm.
  const commands = shortcutCommands();
  // A Set keeps the order of first appearance, so groups stand in command order: View, Page, View
  // gives View, Page.
  const groups = [...new Set(commands.map(({ group }) => group))];
  return (
    <DialogShell title="Keyboard shortcuts" onClose={close} outlivesDrawing wide>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <section className="shortcut-sheet" aria-label="Commands and their keys" tabIndex={0}>
        {groups.map((name) => (
          <section key={name}>
            <h3>{name}</h3>
            <dl>
              {commands
                .filter(({ group }) => group === name)
                .map((command) => (
                  <div key={command.id}>
                    <dt>{command.label}</dt>
                    <dd>
                      <Keys keys={shownKeys(command, overrides)} />
                    </dd>
                  </div>
                ))}
            </dl>
          </section>
        ))}
        <section>
          <h3>Drawing by keyboard</h3>
          <dl>
            {DRAWING_KEYS.map(([label, key]) => (
              <div key={label}>
                <dt>{label}</dt>
                <dd>
                  <KeyCaps keys={key} />
                </dd>
              </div>
            ))}
          </dl>
        </section>
      </section>
    </DialogShell>
  );
}

/** The person's own key, none if they took it away, or the default ones. */
export function shownKeys({ id, keys }: ShortcutCommand, overrides: ShortcutOverrides): readonly string[] {
  const own = overrides[id];
  // Compared with undefined and not tested for truth, because an empty override has its own
  // meaning: the key was taken away.
  if (own === undefined) return keys;
  // One override stands in for all the defaults: a command with two default keys and an own key P
  // shows P alone.
  return own === "" ? [] : [own];
}

function Keys({ keys }: { readonly keys: readonly string[] }) {
  if (keys.length === 0) return <span className="quiet">None</span>;
  return keys.map((key) => <KeyCaps key={key} keys={shortcutLabel(key, isMacPlatform())} />);
}
