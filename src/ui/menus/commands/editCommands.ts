/*
 * Builds the table behind editing: undo, the clipboard, deleting, searching, matchlines, settings,
 * Escape and the arc switch. An entry joins its texts and keys with the needs that decide whether
 * it can be used, and a run function that does the work through the stores or the engine. whyNot
 * goes through the needs in the order written and gives the first one unmet as the reason, so
 * "sheet" stands before "selection". runCommand calls run without a menu state, so the entries
 * that take one have to work without it.
 */
import { deleteSelection, duplicateSelection, selectMarkups } from "@app/commands/markup-and-view/markups";
import { redoCommand, undoCommand } from "@app/commands/markup-and-view/undo";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { rebuildMatchlines, startJoinSheets } from "@app/measure/matchlines/joinSheets";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { PastePosition } from "@app/state/engine-access/operations/clipboard";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { showRightPanel } from "@app/state/sidePanels";
import { typeAhead } from "@app/state/typeAhead";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { copySelectedText } from "@app/ui/sheet/menu-actions/copySelectedText";
import { openSettings } from "../menu-bar/barDialogs";
import type { CommandTable } from "./command";

/**
 * The label of arcNext and the toast in toggleArcNext name the same three tools, so a change here
 * has to be made in both texts.
 */
const ARC_TOOLS: readonly ToolKind[] = ["area", "perimeter", "polylength"];

/** What is done to markups, and where they are drawn. */
export const editCommands = {
  undo: {
    menu: "&Undo",
    shortcut: { label: "Undo", group: "Edit", keys: ["Ctrl+Z"] },
    needs: ["sheet"],
    run: () => undoCommand(),
  },
  redo: {
    menu: "&Redo",
    shortcut: { label: "Redo", group: "Edit", keys: ["Ctrl+Shift+Z", "Ctrl+Y"] },
    needs: ["sheet"],
    run: () => redoCommand(),
  },
  copy: {
    menu: "&Copy",
    shortcut: { label: "Copy", group: "Edit", keys: ["Ctrl+C"] },
    needs: ["sheet", "markupsOrText"],
    sheet: { label: "Copy", icon: "copy", key: "copy" },
    // The menu over markups means those, whatever text is selected beside them.
    run: (menu) => (!menu && viewerStore.get().textSelection ? copySelectedText() : copyMarkups()),
  },
  paste: {
    menu: "&Paste",
    shortcut: { label: "Paste", group: "Edit", keys: ["Ctrl+V"] },
    needs: ["sheet"],
    sheet: { label: "Paste", icon: "paste", key: "paste" },
    // Without a menu this passes undefined, and with a menu that lies off the pages it passes
    // null; only a menu over a page gives the paste a position.
    run: (menu) => callEngine("Pasting", (adapter) => adapter.pasteFromClipboard(menu && placeOf(menu))),
  },
  duplicate: {
    menu: "D&uplicate",
    shortcut: { label: "Duplicate", group: "Edit", keys: ["Ctrl+D"] },
    needs: ["sheet", "selection"],
    sheet: { label: "Duplicate", icon: "copy", key: "duplicate" },
    // Designed fields satisfy the "selection" need too. runNow offers the id to
    // formCommandHooks.run first, so this is reached from there only when that hook is absent or
    // declines.
    run: () => duplicateSelection(),
  },
  delete: {
    menu: "&Delete",
    shortcut: { label: "Delete", group: "Edit", keys: ["Delete", "Backspace"] },
    needs: ["sheet", "selection"],
    sheet: { label: "Delete", icon: "trash", key: "delete", danger: true },
    run: () => deleteSelection(),
  },
  search: {
    menu: "&Find...",
    shortcut: { label: "Search text", group: "Edit", keys: ["Ctrl+F"] },
    needs: ["sheet"],
    run: showTextSearch,
  },
  snapshot: { menu: "S&napshot a region", needs: ["copying", "sheet"], run: () => chooseTool("snip") },
  joinSheets: { menu: "&Join sheets at matchline", needs: ["sheet", "severalPages"], run: startJoinSheets },
  rebuildMatchlines: { menu: "Re&build matchlines", needs: ["sheet", "severalPages"], run: rebuildMatchlines },
  settings: { menu: "Se&ttings...", run: () => openSettings("general") },
  escape: {
    shortcut: { label: "Close popup, clear selection", group: "Edit", keys: ["Escape"] },
    needs: ["sheet"],
    run: closeTopmost,
  },
  arcNext: {
    shortcut: { label: "Next edge: arc (Area, Perimeter, Polylength)", group: "Tools", keys: ["B"] },
    run: toggleArcNext,
  },
} satisfies CommandTable;

/**
 * Both halves are needed, since a point means nothing without its page. Page 3 with a point p
 * gives { page: 3, point: p, atPointer: true }; a null page or a missing point gives null.
 */
function placeOf({ page, pdf }: ContextMenuState): PastePosition | null {
  return page !== null && pdf ? { page, point: pdf, atPointer: true } : null;
}

function copyMarkups(): void {
  callEngine("Copying", (adapter) => adapter.copyMarkups());
}

/** The next words take the place of the last ones. */
function showTextSearch(): void {
  const field = '[aria-label="Find text"]';
  showRightPanel("search");
  // The selector depends on the field's aria-label, so a new label there has to be copied here.
  typeAhead(field);
  // Finds nothing if the panel has not rendered its field yet, and then does nothing. With the
  // field already there, its old words are selected.
  document.querySelector<HTMLInputElement>(field)?.select();
}

/** Closes the popup, or lets go of the markups, or lays the tool aside: one thing at a time. */
function closeTopmost(): void {
  // With a popup open and two markups selected, the first Escape closes the popup, the second
  // empties the selection, and the third goes back to the select tool.
  const { popup, selection } = appStore.get();
  if (popup) appStore.set({ popup: null });
  else if (selection.length > 0) selectMarkups([]);
  else chooseTool("select");
}

/** Switches between straight edges and arcs, while a tool draws edges that can be either. */
function toggleArcNext(): void {
  // The table gives arcNext no needs, so whyNot does not hold it back; this test does, and arcNext
  // stays as it was.
  if (!ARC_TOOLS.includes(appStore.get().tool)) {
    showToast("Choose Area, Perimeter or Polylength first.");
    return;
  }
  measureStore.set(({ arcNext }) => ({ arcNext: !arcNext }));
  // Comes after the store has changed, so that a tool that reads arcNext while refreshing finds
  // the new value.
  callEngine("Changing the edge", (adapter) => adapter.refreshActiveMeasureTool());
}
