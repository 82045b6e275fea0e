import { chooseRibbonTab, ribbonTabs } from "@app/commands/tool-choice";
import { toolRegistry } from "@app/model/tool-registry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { viewerStore } from "@app/state/viewer-store";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { chooseTool } from "@app/ui/shell/frame/commands";
import { useShortcutHints } from "@app/widgets/shortcut-hints";
import { runCommand, shortcutCommands } from "../commands";
import type { AppMenu } from "../menu-bar/menuEntry";
import * as features from "./features";
import { menuEntryIds, menuSearchRows, NEEDS_DOCUMENT, NOT_NOW } from "./menuSearchRows";
import { usePageCommands } from "./pageCommands";
import { placeRows } from "./placeRows";
import type { CommandSearchRow } from "./searchRows";
import { useSheetRows } from "./sheetRows";

export type OpenSetting = (tab: string, label: string) => void;

/** Work without a drawing. */
const ANYTIME = ["open", "shortcuts", "nextTab", "prevTab", "fullScreen"];

const FILL_MARKS: readonly { readonly mark: features.FillMark; readonly name: string }[] = [
  { mark: "check", name: "Check" },
  { mark: "cross", name: "Cross" },
  { mark: "dot", name: "Dot" },
  { mark: "date", name: "Date" },
];

/** Everything that the command search knows but the drawing's text. Of two that say the same the first counts. */
export function useSearchRows(menus: readonly AppMenu[], openSetting: OpenSetting): readonly CommandSearchRow[] {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const isComparing = useViewerStore(({ compare }) => compare !== null);
  const { key } = useShortcutHints();
  const pages = usePageCommands();
  const sheetRows = useSheetRows();
  const needsDrawing = isReady ? {} : { disabled: true, why: NEEDS_DOCUMENT };

  const pageRows = [...pages.commands, ...pages.further].map(({ label, run, disabled }): CommandSearchRow => {
    const isOff = pages.off || disabled;
    return {
      label,
      path: "Insert > Pages",
      run,
      ...(isOff && { disabled: isOff, why: isReady ? NOT_NOW : NEEDS_DOCUMENT }),
    };
  });
  const documentRows = features.documentTools.map(({ id, label, open }): CommandSearchRow => {
    const isUsable = isReady || features.toolsWithoutDocument.has(id);
    const state = isBusy ? { disabled: true, why: "Wait for the page work to finish" } : !isUsable && needsDrawing;
    return { label, path: "Document tools", run: open, ...state };
  });
  const inMenus = menuEntryIds(menus);
  const keyRows = shortcutCommands()
    .filter(({ id }) => !id.startsWith("tool:") && !["commandSearch", "escape"].includes(id) && !inMenus.has(id))
    .map(({ id, label, group }): CommandSearchRow => {
      const state = ANYTIME.includes(id) ? {} : needsDrawing;
      return { label, path: group, hint: key(id), run: () => runCommand(id), ...state };
    });
  const toolRows = toolRegistry.map(({ id, label }): CommandSearchRow => {
    return {
      label,
      path: "Tools",
      kind: "tool",
      hint: key(`tool:${id}`),
      run: () => chooseTool(id),
      ...needsDrawing,
    };
  });

  return [
    ...menuSearchRows(menus, isReady),
    ...pageRows,
    ...documentRows,
    ...keyRows,
    ...toolRows,
    ...placeRows.map((row) => ({ ...row, ...needsDrawing })),
    ...sheetRows.map((row) => ({ ...row, ...needsDrawing })),
    { ...FIND_SIMILAR, ...needsDrawing },
    ...features.settingsSearchIndex().map(({ tab, tabLabel, label, keywords }): CommandSearchRow => {
      return { label, path: `Settings > ${tabLabel}`, kind: "setting", keywords, run: () => openSetting(tab, label) };
    }),
    { ...COMPARE, ...(!isComparing && needsDrawing) },
    ...fillRows().map((row) => ({ ...row, ...needsDrawing })),
    ...fieldRows().map((row) => ({ ...row, ...needsDrawing })),
    ...ribbonTabs.map(({ id, label }): CommandSearchRow => {
      const keywords = ["toolbar", "ribbon", "tab", "switch"];
      return { label: `${label} tab`, path: "Toolbar tabs", keywords, run: () => chooseRibbonTab(id) };
    }),
  ];
}

const FIND_SIMILAR: CommandSearchRow = {
  label: "Find similar",
  path: "Tools > Count",
  kind: "tool",
  keywords: ["count", "symbol", "copies", "match", "doors", "template"],
  run() {
    chooseTool("count");
    features.openFindSimilar();
  },
};

const COMPARE: CommandSearchRow = {
  label: "Compare documents",
  path: "Compare",
  keywords: ["diff", "difference", "revision", "issue", "overlay"],
  run: () => viewerStore.set({ dialog: "compare" }),
};

function fillRows(): CommandSearchRow[] {
  return FILL_MARKS.map(({ mark, name }) => ({
    label: `${name} mark`,
    path: "Fill and Sign",
    kind: "tool",
    keywords: ["sign", "fill", "fill and sign", name],
    run() {
      chooseRibbonTab("fillsign");
      features.chooseFillMark(mark);
    },
  }));
}

function fieldRows(): CommandSearchRow[] {
  return features.formFieldKinds.map(({ kind, label }) => ({
    label,
    path: "Forms",
    kind: "tool",
    keywords: ["field", "form", "forms", "add field"],
    run() {
      chooseRibbonTab("forms");
      features.setCreateKind(kind);
    },
  }));
}
