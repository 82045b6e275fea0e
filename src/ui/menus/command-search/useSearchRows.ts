/*
 * Gathers the rows of the command search from the menus, page commands, document tools, shortcuts,
 * drawing tools, panels, places, sheet, settings and forms into one list. Two wrappers decide what
 * can be used now: one turns a row off while documents are compared, the other also while no
 * drawing is ready. A row that is turned off stays in the list with its reason. The order of the
 * list matters, since the ranking keeps the first of two rows with the same path and label.
 */
import { chooseRibbonTab, chooseTool } from "@app/commands/tool-choice/chooseTool";
import { ribbonTabs } from "@app/commands/tool-choice/ribbonTabs";
import { formFieldKinds, setCreateKind } from "@app/forms/design/designStore";
import type { FillMark } from "@app/forms/filling/fillStore";
import { chooseFillMark } from "@app/forms/filling/fillTools";
import { toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { closeCompare } from "@app/search/compare/comparison/closeCompare";
import { openFindSimilar } from "@app/search/symbols/dialog/findSimilarStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { navigateHub } from "@app/state/hubStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useDocumentTools } from "@app/ui/document-tools/menu/useDocumentTools";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { settingsSearchIndex } from "@app/ui/settings/settings-dialog/searchIndex";
import { focusDrawing } from "@app/widgets/view-aids/drawingPlace";
import { commands, isCommandId } from "../commands/commands";
import { useCommandFacts } from "../commands/facts";
import { whyNot } from "../commands/needs";
import { runCommand } from "../commands/runCommand";
import { shortcutCommands } from "../commands/shortcuts";
import { openSettings } from "../menu-bar/barDialogs";
import { type AppMenu, type MenuBarRow, parseAccelerator } from "../menu-bar/menuEntry";
import { COMPARISON_OPEN, NEEDS_DOCUMENT, NOT_NOW, PAGES_BUSY } from "../reasons";
import { onDrawing } from "../showDrawing";
import { usePageCommands } from "./PageCommandsGroup";
import { panelRows, placeRows } from "./placeRows";
import type { CommandSearchRow } from "./searchRows";
import { useSheetRows } from "./sheetRows";

const FILL_MARKS: readonly { readonly mark: FillMark; readonly name: string }[] = [
  { mark: "check", name: "Check" },
  { mark: "cross", name: "Cross" },
  { mark: "dot", name: "Dot" },
  { mark: "date", name: "Date" },
];

/** Everything that the command search knows but the drawing's text. Of two that say the same the first counts. */
export function useSearchRows(menus: readonly AppMenu[]): readonly CommandSearchRow[] {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isComparing = useIsComparing();
  const { key } = useShortcutHints();
  const pages = usePageCommands();
  const whyNoPages = usePagePanelStore(({ busy }) => (busy === null ? NOT_NOW : PAGES_BUSY));
  const sheetRows = useSheetRows();
  const { catalogue, own } = useDocumentTools();
  const facts = useCommandFacts();
  // A row that stays on has its action wrapped, so that it runs by way of the drawing; one that is
  // turned off keeps its bare action.
  const onSheet = (row: CommandSearchRow): CommandSearchRow =>
    isComparing ? { ...row, disabled: true, why: COMPARISON_OPEN } : { ...row, run: onDrawing(row.run) };
  // The missing drawing is looked at first, so its reason wins over that of an open comparison.
  const ofDrawing = (row: CommandSearchRow): CommandSearchRow =>
    isReady ? onSheet(row) : { ...row, disabled: true, why: NEEDS_DOCUMENT };

  const pageRows = [...pages.commands, ...pages.further].map(({ label, run, disabled }): CommandSearchRow => {
    const isOff = pages.off || disabled;
    const row = { label, path: "Insert > Pages", run };
    // A row that its own command turns off never reaches onSheet. Its reason is the missing
    // drawing if there is none, and otherwise whether the pages are busy.
    return isOff ? { ...row, disabled: isOff, why: isReady ? whyNoPages : NEEDS_DOCUMENT } : onSheet(row);
  });
  const documentRows = [...catalogue, ...own].map(({ label, needsDrawing, why, open }): CommandSearchRow => {
    const run = needsDrawing ? onDrawing(open) : open;
    // Spreading `false` adds nothing, so a tool without a reason gets neither `disabled` nor
    // `why`.
    return { label, path: "Document tools", run, ...(why !== null && { disabled: true, why }) };
  });
  const inMenus = menuEntryIds(menus);
  // Tools have rows of their own further down, and whatever the menus list is left to their rows.
  // The search doesn't offer to open itself.
  const keyRows = shortcutCommands()
    .filter(({ id }) => !id.startsWith("tool:") && !["commandSearch", "escape"].includes(id) && !inMenus.has(id))
    .map(({ id, label, group }): CommandSearchRow => {
      const row = ofDrawing({ label, path: group, hint: key(id), run: () => runCommand(id) });
      // The command's own needs are asked only when the row is still on, so a reason already given
      // by ofDrawing is not written over. Ids outside the command table have no needs to ask.
      const why = row.disabled || !isCommandId(id) ? null : whyNot(commands[id], facts);
      return why === null ? row : { ...row, disabled: true, why };
    });
  const toolRows = toolRegistry.map(({ id, label }): CommandSearchRow => {
    const run = () => {
      chooseTool(id);
      focusDrawing(); // the next key may be meant for the tool
    };
    return ofDrawing({ label, path: "Tools", kind: "tool", hint: key(`tool:${id}`), run });
  });

  // The menus come first, so their row is kept where a later one has the same path and label. The
  // ranking sorts stably, so this order also settles which of two equally good matches stands
  // higher.
  return [
    ...menuSearchRows(menus),
    ...pageRows,
    ...documentRows,
    ...keyRows,
    ...toolRows,
    ...panelRows.map(onSheet),
    ...placeRows.map(ofDrawing),
    ...sheetRows.map(ofDrawing),
    ofDrawing(FIND_SIMILAR),
    ...settingsSearchIndex().map(({ tab, tabLabel, label, keywords }): CommandSearchRow => {
      return { label, path: `Settings > ${tabLabel}`, kind: "setting", keywords, run: () => openSettings(tab, label) };
    }),
    HOME_SETTINGS,
    isComparing ? COMPARE : ofDrawing(COMPARE),
    ...fillRows().map(ofDrawing),
    ...fieldRows().map(ofDrawing),
    ...ribbonTabs.map(({ id, label }): CommandSearchRow => {
      const keywords = ["toolbar", "ribbon", "tab", "switch"];
      // These rows go through neither wrapper, so they stay on during a comparison; that is why it
      // is closed before the tab changes.
      const show = () => {
        closeCompare();
        chooseRibbonTab(id);
      };
      return { label: `${label} tab`, path: "Toolbar tabs", keywords, run: onDrawing(show) };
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
    openFindSimilar();
  },
};

/**
 * Used as it stands, without ofDrawing, so it can be picked with no drawing open.
 */
const HOME_SETTINGS: CommandSearchRow = {
  label: "Name and e-mail",
  path: "Home > Settings",
  kind: "setting",
  keywords: [
    "my name",
    "email address",
    "session server",
    "sign in",
    "log in",
    "login",
    "account",
    "status sets",
    "test services",
  ],
  run: () => navigateHub({ view: "settings" }),
};

/**
 * While a comparison is open this row is listed unwrapped, because ofDrawing would turn it off
 * with the rest. At other times it needs a drawing.
 */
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
      chooseFillMark(mark);
    },
  }));
}

function fieldRows(): CommandSearchRow[] {
  return formFieldKinds.map(({ kind, label }) => ({
    label,
    path: "Forms",
    kind: "tool",
    keywords: ["field", "form", "forms", "add field"],
    run() {
      chooseRibbonTab("forms");
      setCreateKind(kind);
    },
  }));
}

/** The entries of the menus, and those of their submenus, as rows of the command search. */
export function menuSearchRows(
  menus: readonly AppMenu[],
  without: readonly string[] = ["commandSearch"],
): CommandSearchRow[] {
  // Calls itself for submenus and lengthens the path on the way: an entry in the submenu "Zoom" of
  // "View" gets the path "View > Zoom". The entry that opens a submenu gives no row itself.
  const rowsOf = (rows: readonly MenuBarRow[], path: string): CommandSearchRow[] =>
    rows.flatMap((row) => {
      // An id in `without` takes its whole submenu along, at whatever depth it stands.
      if (row === "separator" || without.includes(row.id)) return [];
      const { hint, disabled, why, run, submenu } = row;
      const { text } = parseAccelerator(row.label);
      if (submenu) return rowsOf(submenu, `${path} > ${text}`);
      if (!run) return [];
      // Only dots at the very end go: "Make light copy..." becomes "Make light copy". The label is
      // part of the key under which recent rows are stored, so a change to this makes people's
      // stored keys miss.
      return [{ label: text.replace(/\.\.\.$/, ""), path, hint, disabled, why, run }];
    });
  return menus.flatMap(({ label, items }) => rowsOf(items, parseAccelerator(label).text));
}

/** The ids of all entries: no other row has to say the same again. */
function menuEntryIds(menus: readonly AppMenu[]): ReadonlySet<string> {
  // Unlike the rows above, this also counts entries that open a submenu or have nothing to run, so
  // a shortcut command with such an id gets no row either.
  const idsOf = (rows: readonly MenuBarRow[]): string[] =>
    rows.flatMap((row) => (row === "separator" ? [] : [row.id, ...idsOf(row.submenu ?? [])]));
  return new Set(menus.flatMap(({ items }) => idsOf(items)));
}
