import { selectPageMarkups } from "@app/commands/markup-and-view/markups";
import { handleFormKey } from "@app/forms/handleFormKey";
import { showsDrawing } from "@app/model/hub/routes";
import { matchShortcut } from "@app/model/shortcuts/overrides";
import { canMeanText, editsText, isTextEntryTarget, keyFromEvent } from "@app/model/shortcuts/shortcutKeys";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { hubStore } from "@app/state/hubStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import {
  builtInCommandOf,
  sheetKeyCommands,
  shortcutCommands,
  zoomKeyCommands,
} from "@app/ui/menus/commands/shortcuts";
import { handleViewKey, isFieldsKey } from "@app/ui/menus/commands/viewKeys";
import { copySelectedText } from "@app/ui/sheet/menu-actions/copySelectedText";
import { hintNoTextCopy } from "@app/ui/sheet/noTextHints";
import { isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import { leavesBar } from "@app/widgets/view-aids/drawingPlace";

/** What a key does. The browser does nothing with it then, unless it says otherwise. */
interface KeyAction {
  readonly run: () => unknown;
  readonly leavesDefault?: true;
}

const NOTHING: KeyAction = { run() {} };

/** The keys of the whole window, for what no focused control has taken. */
export function onFrameKey(event: KeyboardEvent): void {
  if (!event.key) return; // from a browser that fills in a form
  if (isMenuLetter(event)) return;
  const isInHub = !showsDrawing(hubStore.get().route);
  if (!isInHub && handleViewKey(event)) return;
  const action = isInHub ? hubActionOf(event) : actionOf(event);
  if (!action) return;
  if (!action.leavesDefault) event.preventDefault();
  action.run();
}

/** A letter looks for a row of the open menu, and chooses no tool behind it. */
function isMenuLetter({ key, ctrlKey, metaKey, altKey, target }: KeyboardEvent): boolean {
  if (key.length > 1 || ctrlKey || metaKey || altKey) return false;
  return target instanceof Element && target.closest('[role="menu"]') !== null;
}

const HOME_COMMANDS: readonly string[] = ["open", "save", "commandSearch", "help", "shortcuts", "exit"];

/** Nobody sees the drawing that the others would change. */
function hubActionOf(event: KeyboardEvent): KeyAction | null {
  if (selectsAllWords(event)) return NOTHING;
  if (isTextEntryTarget(event.target) && canMeanText(event)) return null;
  const match = matchShortcut(shortcutCommands(), viewerStore.get().shortcuts, keyFromEvent(event));
  if (match.kind === "command") {
    if (match.id === "commandSearch" && isModalOpen()) return NOTHING; // its field could get no letters there
    return HOME_COMMANDS.includes(match.id) ? command(match.id) : null;
  }
  if (match.kind === "swallow") return event.ctrlKey || event.metaKey ? NOTHING : null;
  const id = defaultCommandOf(event);
  return id === "open" || id === "save" ? command(id) : null;
}

/** The command that has the key from the start. Shift changes nothing about keys like Delete. */
function defaultCommandOf({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): string | null {
  const isNamed = key.length > 1;
  return builtInCommandOf(keyFromEvent({ key, code, ctrlKey, metaKey, altKey, shiftKey: shiftKey && !isNamed }));
}

function actionOf(event: KeyboardEvent): KeyAction | null {
  const id = defaultCommandOf(event);
  if (id === "open" || id === "save" || id === "saveAs") return command(id);
  const isNeverBrowsers = selectsAllWords(event);
  if (appStore.get().doc.phase !== "ready") return isNeverBrowsers ? NOTHING : null;
  if (id === "search") return viewerStore.get().compare ? { run: findChange } : command(id);
  if (viewerStore.get().compare) return isNeverBrowsers ? NOTHING : null; // nobody sees what the others would change
  // In a field, too, the browser would else enlarge the whole page.
  const isZoom = id !== null && zoomKeyCommands.has(id) && !canMeanText(event);
  if (!isZoom && isFieldsOwn(event, id === "undo" || id === "redo")) return isNeverBrowsers ? NOTHING : null;
  if (leavesBar(event) && !appStore.get().popup) return null;
  if (handleFormKey(event)) return null;
  const hasMod = event.ctrlKey || event.metaKey;
  if (!hasMod && (event.altKey || callEngine("Using a key", (adapter) => adapter.toolsJustHandledKey(event.key)))) {
    return null;
  }
  if (isNeverBrowsers && !event.shiftKey && !event.altKey) {
    return isModalOpen() ? NOTHING : { run: selectPageMarkups };
  }
  return id === null ? null : sheetAction(id, event, hasMod);
}

/** What lies behind a dialog stays as it is. There, too, the browser gets no key with Ctrl but that for pasting. */
function sheetAction(id: string, event: KeyboardEvent, hasMod: boolean): KeyAction | null {
  if ((!hasMod || zoomKeyCommands.has(id)) && isModalOpen()) return null;
  if (sheetKeyCommands.has(id) && isModalOpen()) return id === "paste" ? null : NOTHING;
  switch (id) {
    case "copy":
      return copyAction();
    case "paste":
      return { run: () => callEngine("Pasting", (adapter) => adapter.pasteByKey(event)), leavesDefault: true };
    case "delete":
      return appStore.get().selection.length > 0 ? command(id) : null;
  }
  const leavesDefault = !hasMod && (id === "escape" || zoomKeyCommands.has(id));
  return leavesDefault ? { ...command(id), leavesDefault } : command(id);
}

/** The browser would select all words of the window. */
function selectsAllWords(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "a" && !editsText(event.target);
}

/** The comparison's own search. */
function findChange(): void {
  document.querySelector<HTMLElement>(".compare [aria-label='Find a change']")?.focus();
}

/** What the menus do under the same name. */
function command(id: string): KeyAction {
  return { run: () => runCommand(id) };
}

function copyAction(): KeyAction | null {
  if (getSelection()?.isCollapsed === false) return null; // the browser copies it
  if (viewerStore.get().textSelection) return { run: copySelectedText };
  if (appStore.get().selection.length === 0) return { run: hintNoTextCopy, leavesDefault: true };
  return { run: () => callEngine("Copying", (adapter) => adapter.copyMarkups()) };
}

/** Fields keep their keys. Undo and redo are theirs where they edit a text. */
function isFieldsOwn(event: KeyboardEvent, isUndo: boolean): boolean {
  return isUndo ? editsText(event.target) : isFieldsKey(event);
}
