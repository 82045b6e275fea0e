import { toolRegistry } from "@app/model/tool-registry";
import { appStore } from "@app/state/app-store";
import { callEngine, goTo } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import { closeTopmost, findText, handleViewKey } from "@app/ui/menus/commands";
import { isModalOpen } from "@app/widgets/view-aids";
import * as commands from "./commands";

const ZOOM_STEP = 1.25;
const ZOOM_KEYS = ["=", "+", "-", "0"];

/** What a key does. The browser does nothing with it then, unless it says otherwise. */
interface KeyAction {
  readonly run: () => unknown;
  readonly leavesDefault?: true;
}

/** The keys of the whole window, for what no focused control has taken. */
export function onFrameKey(event: KeyboardEvent): void {
  if (handleViewKey(event)) return;
  const action = actionOf(event);
  if (!action) return;
  if (!action.leavesDefault) event.preventDefault();
  action.run();
}

function actionOf(event: KeyboardEvent): KeyAction | null {
  const hasMod = event.ctrlKey || event.metaKey;
  const key = event.key.toLowerCase();
  if (hasMod && key === "o") return { run: commands.openPdfDialog };
  if (appStore.get().doc.phase !== "ready") return null;
  if (hasMod && key === "s") return { run: () => commands.saveMarkups(event.shiftKey) };
  if (hasMod && key === "f") return { run: findText };
  if (isFieldsOwn(event, hasMod && (key === "z" || key === "y"))) return null;
  if (commands.handleFormKey(event)) return null;
  if (hasMod) return modAction(event, key);
  if (event.altKey || callEngine("Using a key", (adapter) => adapter.toolsJustHandledKey(event.key))) return null;
  return isModalOpen() ? null : plainAction(event); // what lies behind a dialog stays as it is
}

function modAction(event: KeyboardEvent, key: string): KeyAction | null {
  switch (key) {
    case "z":
      return { run: event.shiftKey ? commands.redoCommand : commands.undoCommand };
    case "y":
      return { run: commands.redoCommand };
    case "d":
      return { run: commands.duplicateSelection };
    case "a":
      return event.shiftKey || event.altKey || isModalOpen() ? null : { run: commands.selectPageMarkups };
    case "c":
      return copyAction();
    case "v":
      return { run: () => callEngine("Pasting", (adapter) => adapter.pasteByKey(event)), leavesDefault: true };
    case "arrowup":
      return turnPage(-1);
    case "arrowdown":
      return turnPage(1);
  }
  // Without its number lock the keypad's 0 is another key.
  const zoomKey = key === "insert" && event.code === "Numpad0" ? "0" : key;
  if (event.altKey || event.shiftKey || !ZOOM_KEYS.includes(zoomKey) || isModalOpen()) return null;
  return { run: () => zoom(zoomKey) };
}

function plainAction({ key, shiftKey }: KeyboardEvent): KeyAction | null {
  switch (key) {
    case "Delete":
    case "Backspace":
      return appStore.get().selection.length > 0 ? { run: commands.deleteSelection } : null;
    case "Escape":
      return { run: closeTopmost, leavesDefault: true };
    case "PageDown":
      return turnPage(1);
    case "PageUp":
      return turnPage(-1);
    case "9":
      return { run: () => callEngine("Fit", (adapter) => adapter.fit("width")), leavesDefault: true };
  }
  if (ZOOM_KEYS.includes(key)) return { run: () => zoom(key), leavesDefault: true };
  const tool = shiftKey ? undefined : toolRegistry.find((tool) => tool.key && tool.key === key.toUpperCase());
  return tool ? { run: () => commands.chooseTool(tool.id) } : null;
}

function turnPage(by: 1 | -1): KeyAction {
  return { run: () => goTo(appStore.get().page + by) };
}

function zoom(key: string): void {
  if (key === "0") callEngine("Fit", (adapter) => adapter.fit("page"));
  else callEngine("Zoom", (adapter) => adapter.zoomBy(key === "-" ? 1 / ZOOM_STEP : ZOOM_STEP));
}

function copyAction(): KeyAction | null {
  if (getSelection()?.isCollapsed === false) return null; // the browser copies it
  if (viewerStore.get().textSelection) return { run: commands.copySelectedText };
  if (appStore.get().selection.length === 0) return { run: commands.hintNoTextCopy, leavesDefault: true };
  return { run: () => callEngine("Copying", (adapter) => adapter.copyMarkups()) };
}

const ENTRIES = "input, textarea, select";
const TEXTLESS = ["checkbox", "radio", "range", "color", "button", "submit", "reset", "file", "image"];

/** Fields keep their keys. Undo and redo are theirs where they edit a text. */
function isFieldsOwn({ target }: KeyboardEvent, isUndo: boolean): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (target.isContentEditable) return true;
  if (!target.matches(ENTRIES)) return false;
  if (!isUndo || target instanceof HTMLTextAreaElement) return true;
  return target instanceof HTMLInputElement && !TEXTLESS.includes(target.type);
}
