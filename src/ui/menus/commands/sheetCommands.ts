/*
 * Builds the table for the menus over the sheet: actions on markups, form fields, selected text
 * and a clicked link. The run functions find their target in different places: markup actions use
 * the selection in appStore, field actions go to the form hook, and zooming and link actions read
 * the menu state. That state can be missing, as runCommand passes none; the link actions then do
 * nothing, and zooming goes ahead without a fixed point.
 */
import { groupSelection, ungroupSelection, updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import { appStore } from "@app/state/app-store/appStore";
import { copyText } from "@app/state/copyText";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { formCommandHooks } from "@app/state/engine-access/hooks/commandHooks";
import { commentOnSelection, renameInPanel } from "@app/state/noteFocus";
import { showLeftPanel } from "@app/state/sidePanels";
import { typeAhead } from "@app/state/typeAhead";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import { selectedRows } from "@app/ui/panels/style/selectedRows";
import { followLink } from "@app/ui/sheet/links/following";
import { findLinkById } from "@app/ui/sheet/links/frontLinks";
import { openLinkDialog, removeLink } from "@app/ui/sheet/links/linkMarkups";
import { copySelectedText } from "@app/ui/sheet/menu-actions/copySelectedText";
import { engineHandles } from "@app/ui/sheet/menu-actions/selectedText";
import { pageToView } from "@quorvel/core/geometry/page";
import { zoomStep } from "@quorvel/viewer/navigation/zooming";
import * as texts from "../../sheet/menu-actions/markSelectedText";
import type { CommandTable } from "./command";

/** What only the menus over the sheet offer. What else stands in them is in the other tables. */
export const sheetCommands = {
  zoomHere: { sheet: { label: "Zoom in here", icon: "zoomIn" }, run: zoomHere },

  // Markups
  comment: { sheet: { label: "Comment", icon: "notes" }, run: () => commentOnSelection() },
  style: { sheet: { label: "Style", icon: "palette" }, run: showStyle },
  link: { sheet: { label: "Add link", icon: "link" }, run: () => openLinkDialog("markup") },
  group: { sheet: { label: "Group", icon: "group" }, run: () => groupSelection() },
  ungroup: { sheet: { label: "Ungroup", icon: "ungroup" }, run: () => ungroupSelection() },
  lock: { sheet: { label: "Lock", icon: "lock" }, run: lockOrUnlock },
  rename: { sheet: { label: "Rename", icon: "rename" }, run: renameFirst },
  rotateMarkupCw: { sheet: { label: "Rotate right", icon: "rotateCw" }, run: () => turnSelection(-90) },
  rotateMarkupCcw: { sheet: { label: "Rotate left", icon: "rotateCcw" }, run: () => turnSelection(90) },

  // Fields of a form that is being designed
  "field:properties": { sheet: { label: "Properties", icon: "settings" }, run: ofField("properties") },
  "field:duplicate": { sheet: { label: "Duplicate", icon: "copy", key: "duplicate" }, run: ofField("duplicate") },
  "field:delete": { sheet: { label: "Delete", icon: "trash", key: "delete", danger: true }, run: ofField("delete") },

  // Selected text
  copyText: { sheet: { label: "Copy", icon: "copy", key: "copy" }, run: () => copySelectedText() },
  "text:highlight": {
    sheet: { label: "Highlight", icon: "highlight" },
    run: () => texts.markTextSelection("highlight"),
  },
  "text:underline": {
    sheet: { label: "Underline", icon: "underline" },
    run: () => texts.markTextSelection("underline"),
  },
  "text:squiggly": { sheet: { label: "Squiggly", icon: "squiggly" }, run: () => texts.markTextSelection("squiggly") },
  "text:strikeout": {
    sheet: { label: "Strikeout", icon: "strikeout" },
    run: () => texts.markTextSelection("strikeout"),
  },
  "textEdit:insertText": {
    sheet: { label: "Insert text", icon: "insertText" },
    run: () => texts.markTextEdit("insertText"),
  },
  "textEdit:replaceText": {
    sheet: { label: "Replace text", icon: "replaceText" },
    run: () => texts.markTextEdit("replaceText"),
  },
  textLink: { sheet: { label: "Add link", icon: "link" }, run: () => openLinkDialog("text") },
  textRedact: { sheet: { label: "Mark for redaction", icon: "redact" }, run: () => texts.redactSelectedText() },
  textComment: { sheet: { label: "Comment", icon: "notes" }, run: () => texts.commentOnSelectedText() },

  // The link that was clicked
  followLink: { sheet: { label: "Go to page", icon: "forward" }, run: followClicked },
  copyLink: { sheet: { label: "Copy address", icon: "copy" }, run: copyAddress },
  editLink: {
    sheet: { label: "Edit link", icon: "link" },
    // The loose comparison covers a missing menu as well as a link id that is null or undefined.
    // In those cases run gives false and no dialog opens.
    run: (menu) => menu?.linkId != null && openLinkDialog("edit", menu.linkId),
  },
  removeLink: {
    sheet: { label: "Remove link", icon: "unlink", danger: true },
    run: (menu) => menu?.linkId != null && removeLink(menu.linkId),
  },
} satisfies CommandTable;

/** The keys go on in the panel. */
function showStyle(): void {
  showLeftPanel("style");
  // Finds the heading by the panel's aria-label, so the two have to stay the same.
  typeAhead('.panel[aria-label="Style"] h2');
}

/**
 * Zooms in by one step, around the clicked point if there is one.
 */
function zoomHere(menu?: ContextMenuState): void {
  // Needs a running viewer: without engine handles this line throws.
  const viewer = engineHandles()!.viewer;
  const view = menu?.page == null ? null : viewer.pageView(menu.page);
  // The clicked point is in the page's own coordinates, so pageToView converts it before it can
  // serve as the anchor. If the page has no view or the menu no point, the anchor is undefined and
  // setZoom gets the zoom alone.
  viewer.setZoom(zoomStep(viewer.zoom, 1), view && menu?.pdf ? pageToView(view, menu.pdf) : undefined);
}

/**
 * Makes a mixed selection uniform before it unlocks anything: one locked and one unlocked markup
 * both become locked, and the next call unlocks both.
 */
function lockOrUnlock(): void {
  const { markups, selection } = appStore.get();
  // For an empty list "every" gives true, so the update below would then carry locked: false.
  const areAllLocked = selectedRows(markups, selection).every(({ locked }) => locked);
  updateSelectedMarkups({ locked: !areAllLocked });
}

function renameFirst(): void {
  const [first] = appStore.get().selection;
  // Asks for the root of the first markup's group, so that picking a member renames by the root's
  // id. With nothing selected the engine is not called.
  const id = first === undefined ? undefined : callEngine("Renaming", (adapter) => adapter.groupRootId(first));
  // Catches both an empty selection and a call to the engine that gave no id.
  if (id === undefined) return;
  // Must come before renameInPanel, which needs the narrow list to be showing.
  setNotesWide(false); // names are typed in the narrow list
  renameInPanel(id);
}

/** Anticlockwise, in degrees. */
function turnSelection(angle: number): void {
  // "Rotate right" passes -90, since positive angles turn anticlockwise here. An empty selection
  // does not reach the engine.
  if (appStore.get().selection.length > 0) callEngine("Rotating", (adapter) => adapter.turnSelection(angle));
}

/**
 * Returns the run function and does not act itself. The hook is looked up at each run, so one
 * installed after this table was built is still found, and without one nothing happens.
 */
function ofField(command: "properties" | "duplicate" | "delete") {
  return () => formCommandHooks.run?.(`field:${command}`);
}

/**
 * Looks the link up by id when the command runs, not when the menu opened. Without a clicked link
 * it gives null, which both callers accept.
 */
const linkOf = (menu?: ContextMenuState) => (menu?.linkId == null ? null : findLinkById(menu.linkId));

function followClicked(menu?: ContextMenuState): void {
  const link = linkOf(menu);
  if (link) followLink(link);
}

function copyAddress(menu?: ContextMenuState): unknown {
  const target = linkOf(menu)?.target;
  // Only a link to a web address has something to copy. For a link of another kind, or none, this
  // ends without a message.
  if (target?.kind !== "uri") return;
  // The second text is for success, the third for a browser that refuses the clipboard.
  return copyText(target.uri, "Address copied.", "The browser would not let the address be copied.");
}
