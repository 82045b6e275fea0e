import { hubStore } from "@app/adapter/models/hubStore";
import { showsDrawing } from "@app/model/hub/routes";
import { matchShortcut } from "@app/model/shortcuts/overrides";
import { canMeanText, editsText, isTextEntryTarget, keyFromEvent } from "@app/model/shortcuts/shortcutKeys";
import { toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import { runCommand } from "../../menus/commands/runCommand";
import { shortcutCommands } from "../../menus/commands/settings";
import { handleViewKey } from "../../menus/commands/viewKeys";
import * as commands from "./frameServices";

const ZOOM_COMMANDS: ReadonlyMap<string, string> = new Map([
  ["=", "zoomIn"],
  ["+", "zoomIn"],
  ["-", "zoomOut"],
  ["0", "fitPage"],
]);

/** What a key does. The browser does nothing with it then, unless it says otherwise. */
interface KeyAction {
  readonly run: () => unknown;
  readonly leavesDefault?: true;
}

const NOTHING: KeyAction = { run() {} };

/** The keys of the whole window, for what no focused control has taken. */
export function onFrameKey(event: KeyboardEvent): void {
  const isInHub = !showsDrawing(hubStore.get().route);
  if (!isInHub && handleViewKey(event)) return;
  const action = isInHub ? hubActionOf(event) : actionOf(event);
  if (!action) return;
  if (!action.leavesDefault) event.preventDefault();
  action.run();
}

const HOME_COMMANDS: readonly string[] = ["open", "save", "commandSearch", "help", "shortcuts", "exit"];

/** Nobody sees the drawing that the others would change. */
function hubActionOf(event: KeyboardEvent): KeyAction | null {
  if (selectsAllWords(event)) return NOTHING;
  if (isTextEntryTarget(event.target) && canMeanText(event)) return null;
  const match = matchShortcut(shortcutCommands(), viewerStore.get().shortcuts, keyFromEvent(event));
  if (match.kind === "command") return HOME_COMMANDS.includes(match.id) ? command(match.id) : null;
  if (!event.ctrlKey && !event.metaKey) return null;
  if (match.kind === "swallow") return NOTHING;
  const key = event.key.toLowerCase();
  if (key === "o") return command("open");
  return key === "s" ? command("save") : null;
}

function actionOf(event: KeyboardEvent): KeyAction | null {
  const hasMod = event.ctrlKey || event.metaKey;
  const key = event.key.toLowerCase();
  if (hasMod && key === "o") return command("open");
  if (hasMod && key === "s") return command(event.shiftKey ? "saveAs" : "save");
  const isNeverBrowsers = selectsAllWords(event);
  if (appStore.get().doc.phase !== "ready") return isNeverBrowsers ? NOTHING : null;
  if (hasMod && key === "f") return viewerStore.get().compare ? { run: findChange } : command("search");
  if (viewerStore.get().compare) return isNeverBrowsers ? NOTHING : null; // nobody sees what the others would change
  // In a field, too, the browser would else enlarge the whole page.
  const isZoom = ZOOM_COMMANDS.has(key) && !canMeanText(event);
  if (!isZoom && isFieldsOwn(event, hasMod && (key === "z" || key === "y"))) {
    return isNeverBrowsers ? NOTHING : null;
  }
  if (commands.handleFormKey(event)) return null;
  if (hasMod) return modAction(event, key);
  if (event.altKey || callEngine("Using a key", (adapter) => adapter.toolsJustHandledKey(event.key))) return null;
  return isModalOpen() ? null : plainAction(event); // what lies behind a dialog stays as it is
}

/** The browser would select all words of the window. */
function selectsAllWords(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "a" && !editsText(event.target);
}

/** The comparison's own search. */
function findChange(): void {
  document.querySelector<HTMLElement>(".compare [aria-label='Find a change']")?.focus();
}

function modAction(event: KeyboardEvent, key: string): KeyAction | null {
  switch (key) {
    case "z":
      return command(event.shiftKey ? "redo" : "undo");
    case "y":
      return command("redo");
    case "d":
      return { run: commands.duplicateSelection };
    case "a":
      if (event.shiftKey || event.altKey) return null;
      return isModalOpen() ? NOTHING : { run: commands.selectPageMarkups };
    case "c":
      return copyAction();
    case "v":
      return { run: () => callEngine("Pasting", (adapter) => adapter.pasteByKey(event)), leavesDefault: true };
    case "arrowup":
      return command("prevPage");
    case "arrowdown":
      return command("nextPage");
  }
  // Without its number lock the keypad's 0 is another key.
  const zoomKey = key === "insert" && event.code === "Numpad0" ? "0" : key;
  const zoom = ZOOM_COMMANDS.get(zoomKey);
  return !zoom || event.altKey || event.shiftKey || isModalOpen() ? null : command(zoom);
}

function plainAction({ key, shiftKey }: KeyboardEvent): KeyAction | null {
  switch (key) {
    case "Delete":
    case "Backspace":
      return appStore.get().selection.length > 0 ? { run: commands.deleteSelection } : null;
    case "Escape":
      return { ...command("escape"), leavesDefault: true };
    case "PageDown":
      return command("nextPage");
    case "PageUp":
      return command("prevPage");
    case "9":
      return { ...command("fitWidth"), leavesDefault: true };
  }
  const zoom = ZOOM_COMMANDS.get(key);
  if (zoom) return { ...command(zoom), leavesDefault: true };
  const tool = shiftKey ? undefined : toolRegistry.find((tool) => tool.key && tool.key === key.toUpperCase());
  return tool ? command(`tool:${tool.id}`) : null;
}

/** What the menus do under the same name. */
function command(id: string): KeyAction {
  return { run: () => runCommand(id) };
}

function copyAction(): KeyAction | null {
  if (getSelection()?.isCollapsed === false) return null; // the browser copies it
  if (viewerStore.get().textSelection) return { run: commands.copySelectedText };
  if (appStore.get().selection.length === 0) return { run: commands.hintNoTextCopy, leavesDefault: true };
  return { run: () => callEngine("Copying", (adapter) => adapter.copyMarkups()) };
}

/** Fields keep their keys. Undo and redo are theirs where they edit a text. */
function isFieldsOwn({ target }: KeyboardEvent, isUndo: boolean): boolean {
  return isUndo ? editsText(target) : isTextEntryTarget(target);
}
