import { deleteSelection, duplicateSelection, updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { deletePages, rotatePages } from "@app/commands/pages/pageOrder";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { isToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { copyText } from "@app/state/copyText";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { formCommandHooks } from "@app/state/engine-access/hooks/commandHooks";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import type { PastePosition } from "@app/state/engine-access/operations/clipboard";
import { commentOnSelection, renameInPanel } from "@app/state/noteFocus";
import { showLeftPanel } from "@app/state/sidePanels";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { selectedRows } from "@app/ui/panels/style/selectedRows";
import { pageToView } from "@quorvel/core/geometry/page";
import { zoomStep } from "@quorvel/viewer/navigation/zooming";
import { attempt } from "../../menus/attempt";
import * as features from "../../menus/features";
import { copySelectedText } from "./copySelectedText";
import {
  commentOnSelectedText,
  markTextEdit,
  markTextSelection,
  redactSelectedText,
  type TextEditKind,
  type TextMarkupKind,
} from "./markSelectedText";
import { engineHandles } from "./selectedText";

type MenuAction = (menu: ContextMenuState) => unknown;

/** Actions with something behind a colon. */
const families: { readonly [family: string]: (rest: string) => unknown } = {
  tool: (tool) => isToolKind(tool) && chooseTool(tool),
  text: (kind) => markTextSelection(kind as TextMarkupKind),
  textEdit: (kind) => markTextEdit(kind as TextEditKind),
  field: (command) => formCommandHooks.run?.(`field:${command}`),
  stampStatus: (stampStatus) => {
    const { selection } = appStore.get();
    if (selection.length !== 1) return;
    callEngine("Change stamp status", (adapter) => adapter.updateMarkups(selection, { stampStatus }));
  },
};

const actions: { readonly [id: string]: MenuAction } = {
  paste: (menu) => callEngine("Pasting", (adapter) => adapter.pasteFromClipboard(pointOf(menu))),
  zoomHere,
  fitPage: () => callEngine("Fit", (adapter) => adapter.fit("page")),
  rotateCw: () => features.rotateView(90),
  rotatePageCw: (menu) => rotatePages([pageOf(menu)], 90),
  rotatePageCcw: (menu) => rotatePages([pageOf(menu)], -90),
  deletePage: (menu) => deletePages([pageOf(menu)]),
  comment: commentOnSelection,
  rename: () => renameInPanel(appStore.get().selection[0] ?? null),
  style: () => showLeftPanel("style"),
  zoomSelection: () => features.zoomToSelection(),
  copy: () => callEngine("Copying", (adapter) => adapter.copyMarkups()),
  duplicate: () => duplicateSelection(),
  group: () => features.groupSelection(),
  ungroup: () => features.ungroupSelection(),
  delete: () => deleteSelection(),
  lock: lockOrUnlock,
  link: () => features.openLinkDialog("markup"),
  copyText: copySelectedText,
  textLink: () => features.openLinkDialog("text"),
  textComment: commentOnSelectedText,
  textRedact: redactSelectedText,
  followLink({ linkId }) {
    const link = linkOf(linkId);
    if (link) features.followLink(link);
  },
  copyLink({ linkId }) {
    const target = linkOf(linkId)?.target;
    if (target?.kind !== "uri") return;
    return copyText(target.uri, "Address copied.", "The browser would not let the address be copied.");
  },
  editLink: ({ linkId }) => linkId !== null && features.openLinkDialog("edit", linkId),
  removeLink: ({ linkId }) => linkId !== null && features.removeLink(linkId),
};

/** Closes the menu that is open over the sheet and does what was picked in it. */
export function runMenuAction(id: string): void {
  const { menu } = viewerStore.get();
  viewerStore.set({ menu: null });
  if (!menu || !engineHandles()) return;
  const [, family, rest] = /^(\w+):(.*)$/s.exec(id) ?? [];
  attempt("The command", () => {
    if (family && Object.hasOwn(families, family)) families[family]!(rest!);
    else if (!menuHooks.contextAction?.(id, pageOf(menu)) && Object.hasOwn(actions, id)) actions[id]!(menu);
  });
}

/** Where the selected markups are in the window. The menu keeps clear of them. */
export function selectionClientBox() {
  return callEngine("Reading the selection", (adapter) => adapter.selectionClientRect()) ?? null;
}

function pageOf({ page }: ContextMenuState): number {
  return page === null ? appStore.get().page : page + 1;
}

function pointOf({ page, pdf }: ContextMenuState): PastePosition | null {
  return page !== null && pdf ? { page, point: pdf, atPointer: true } : null;
}

function linkOf(linkId: string | null) {
  return linkId === null ? null : features.findLinkById(linkId);
}

function zoomHere({ page, pdf }: ContextMenuState): void {
  const viewer = engineHandles()!.viewer;
  const view = page === null ? null : viewer.pageView(page);
  viewer.setZoom(zoomStep(viewer.zoom, 1), view && pdf ? pageToView(view, pdf) : undefined);
}

function lockOrUnlock(): void {
  const { markups, selection } = appStore.get();
  const areAllLocked = selectedRows(markups, selection).every(({ locked }) => locked);
  updateSelectedMarkups({ locked: !areAllLocked });
}
