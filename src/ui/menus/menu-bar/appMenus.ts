/*
 * Builds the File, Edit, View and Help menus as plain data from a snapshot of facts. Row lists mix
 * command ids, separators, ready entries and null or false for what doesn't apply. rowsOf turns
 * the ids into entries, and tidyMenu then drops the gaps. Submenus pass through the same two steps
 * while their parent's rows are being put together, so an empty one is already known when the
 * parent is tidied. Labels, check marks and disabled states hold only for the facts given, so
 * changed facts need a new call.
 */
import { hubSections } from "@app/collab/hub/sections";
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import { navigateHub } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { setThemeMode } from "@app/state/theme/themeChanges";
import type { ProfileBook } from "@app/ui/settings/profiles/profileBook";
import { switchProfile } from "@app/ui/settings/profiles/profileStore";
import type { RecentFile } from "@quorvel/core/bridge/files";
import type { ThemePrefs } from "@quorvel/core/theme/prefs";
import { type CommandId, commands } from "../commands/commands";
import type { CommandFacts } from "../commands/facts";
import { askShell } from "../commands/fileCommands";
import { whyNot } from "../commands/needs";
import {
  PAGE_ARRANGEMENTS,
  pageArrangementOf,
  pageTransitionOf,
  withArrangement,
  withTransition,
} from "../commands/pageArrangement";
import { runCommand } from "../commands/runCommand";
import { onDrawing } from "../showDrawing";
import { tidySeparators } from "../tidySeparators";
import { type AppMenu, labelOfName, type MenuBarRow, type MenuEntry } from "./menuEntry";

/** What the menus are made from. */
export interface MenuFacts extends CommandFacts {
  readonly theme: Pick<ThemePrefs, "mode" | "active">;
  readonly profiles: ProfileBook;
  readonly isProfileChanged: boolean;
  /** Null in a browser. */
  readonly desktop: { readonly dev: boolean; readonly recent: readonly RecentFile[] } | null;
  /** A command's key as shown. */
  readonly keyOf: (command: string) => string | undefined;
}

/** An entry is the command of its id; a row that isn't there on this platform is null or false. */
type Row = CommandId | "separator" | MenuEntry | null | false;

/**
 * The labels carry the letter that opens each menu, marked by "&", which menuOfLetter looks up.
 */
export function appMenus(facts: MenuFacts): readonly AppMenu[] {
  const menu = (label: string, rows: readonly Row[]) => ({ label, items: tidyMenu(rowsOf(rows, facts)) });
  return [
    menu("&File", fileRows(facts)),
    menu("&Edit", EDIT_ROWS),
    menu("&View", viewRows(facts)),
    menu("&Help", helpRows(facts)),
  ];
}

/** Without entries that aren't there on this platform, and without separators that then part nothing. */
function tidyMenu(rows: readonly (MenuBarRow | null | false)[]): readonly MenuBarRow[] {
  // A row without a submenu passes, since undefined !== 0. One whose submenu came out empty is
  // dropped, because it would open onto nothing.
  const isThere = (row: MenuBarRow | null | false): row is MenuBarRow =>
    row === "separator" || (!!row && row.submenu?.length !== 0);
  // Separators come last, since dropping rows is what strands them. Without a server, "Work
  // together" is left with a separator and one entry, so the separator parts nothing.
  return tidySeparators(rows.filter(isThere));
}

/**
 * Only strings other than "separator" are looked up as commands; entries, null and false pass
 * through for tidyMenu to sort out.
 */
function rowsOf(rows: readonly Row[], facts: MenuFacts): (MenuBarRow | null | false)[] {
  return rows.map((row) => (typeof row === "string" && row !== "separator" ? entryOf(row, facts) : row));
}

/**
 * The command must have a menu label: the type lets it be missing, and the assertion below hides
 * that from the compiler.
 */
function entryOf(id: CommandId, facts: MenuFacts): MenuEntry {
  const command = commands[id];
  // Null means that the command can run. Otherwise the reason both disables the row and becomes
  // its tooltip, unless AppMenuRow finds it a plain one.
  const why = whyNot(command, facts);
  return {
    id,
    label: command.menu!,
    hint: facts.keyOf(id),
    title: command.help,
    disabled: why !== null,
    why: why ?? undefined,
    checked: command.isOn?.(facts),
    // The command is named by id and started only on a pick; building the menus runs nothing.
    run: () => runCommand(id),
  };
}

/**
 * Has no run of its own: pickRow opens an entry that has a submenu instead of running it.
 */
function submenu(id: string, label: string, rows: readonly Row[], facts: MenuFacts): MenuEntry {
  return { id, label, submenu: tidyMenu(rowsOf(rows, facts)) };
}

/**
 * In a browser desktop is null, which removes the recent files and "exit" and adds "downloadPdf".
 * "saveAs" depends on its own hook, not on desktop.
 */
function fileRows(facts: MenuFacts): readonly Row[] {
  const { desktop } = facts;
  const hasServer = reachesServers();
  return [
    "open",
    desktop && submenu("recent", "Open &recent", recentRows(desktop.recent), facts),
    ...(["openSample", "openSet", "openSetFile", "saveSetFile", "saveSetMembers"] as const),
    "separator",
    submenu("goTo", "Go &to", homeRows(), facts),
    submenu(
      "workTogether",
      "&Work together",
      [hasServer && "startSession", hasServer && "joinSession", "separator", "together"],
      facts,
    ),
    "separator",
    "save",
    desktopHooks.saveAs !== undefined && "saveAs",
    "lightCopy",
    "separator",
    ...(["loadXfdf", "importTakeoff", "saveXfdf"] as const),
    !desktop && "downloadPdf",
    ...(["exportCsv", "exportSummary", "markupsSummaryPdf"] as const),
    "separator",
    ...(["print", "docProps", "destinations"] as const),
    submenu("signAndProtect", "Si&gn and protect", PROTECTION_ROWS, facts),
    "separator",
    "closeDoc",
    "separator",
    desktop && "exit",
  ];
}

/**
 * Needs no facts, so it is made once; the ids become entries each time submenu is called with it.
 */
const PROTECTION_ROWS: readonly Row[] = [
  ...(["signatures", "signDigitally", "certify"] as const),
  "separator",
  ...(["protect", "unprotect"] as const),
  "separator",
  "digitalIds",
];

/** The sections of the home area. Its settings stand beside those of the application, and would be taken for them. */
function homeRows(): readonly MenuEntry[] {
  // The "&" makes the first letter of each label its key. Where sections share a letter, pressing
  // it moves between them instead of picking one. The "home:" prefix keeps these ids apart from
  // command ids, as rows are keyed and found by id.
  return hubSections()
    .filter(({ view }) => view !== "settings")
    .map(({ view, label }) => ({ id: `home:${view}`, label: `&${label}`, run: () => navigateHub({ view }) }));
}

/** The first nine are picked by their number. */
function recentRows(files: readonly RecentFile[]): readonly Row[] {
  // A disabled row stands in for the empty list, since tidyMenu would drop a submenu without rows
  // and "Open recent" would vanish.
  if (files.length === 0) return [{ id: "noRecent", label: "No recent files", disabled: true }];
  return [
    ...files.map(({ key, name, folder }, index) => ({
      id: `recent:${key}`,
      label: `${index < 9 ? `&${index + 1} ` : ""}${labelOfName(name)}`,
      title: `${name} in ${folder}`,
      // Files are opened by key, so two of the same name in different folders stay distinct. The
      // optional call does nothing where the desktop bridge is absent.
      run: () => window.quorvelDesktop?.openRecent(key),
    })),
    "separator",
    { id: "clearRecent", label: "&Clear recent files", run: () => askShell("clearRecent") },
  ];
}

const EDIT_ROWS: readonly Row[] = [
  ...(["undo", "redo"] as const),
  "separator",
  ...(["copy", "paste", "duplicate", "delete"] as const),
  "separator",
  ...(["search", "snapshot", "joinSheets", "rebuildMatchlines"] as const),
  "separator",
  "settings",
];

function viewRows(facts: MenuFacts): readonly Row[] {
  // Comparing with true makes a missing desktop false rather than undefined, which isn't a valid
  // Row.
  const isDevelopment = facts.desktop?.dev === true;
  return [
    ...(["zoomIn", "zoomOut", "fitPage", "fitWidth"] as const),
    "separator",
    submenu("pageLayout", "Page &layout", layoutRows(facts), facts),
    submenu("rotateView", "&Rotate view", ["rotateCw", "rotateCcw"], facts),
    "separator",
    submenu("theme", "&Theme", themeRows(facts), facts),
    "colours",
    submenu("profiles", "&Profiles", profileRows(facts), facts),
    "separator",
    ...(["prevView", "nextView", "autoScroll", "articles"] as const),
    "separator",
    ...(["nextTab", "prevTab"] as const),
    "separator",
    ...(["fullScreen", "presentation", "readMode", "hideMarkups"] as const),
    "separator",
    isDevelopment && "reload",
    isDevelopment && "devTools",
  ];
}

function layoutRows(facts: MenuFacts): readonly Row[] {
  // Keyed by the ids in PAGE_ARRANGEMENTS: an arrangement added there needs a label here.
  const labels = { single: "&Single page", facing: "&Two pages", cover: "&Cover page", grid: "&Fit to screen" };
  const transitions = [
    { id: "continuous", label: "C&ontinuous" },
    { id: "page", label: "&Page by page" },
  ] as const;
  // The run functions below keep this layout and change one part of it, so rows built from an old
  // layout would bring back its other part when picked.
  const { layout } = facts;
  // These rows aren't commands and so bypass entryOf; their need for a sheet is checked here once
  // and spread into every row.
  const why = whyNot({ needs: ["sheet"] }, facts);
  const reason = { disabled: why !== null, why: why ?? undefined };
  return [
    ...PAGE_ARRANGEMENTS.map(({ id }) => ({
      id: `arrangement:${id}`,
      label: labels[id],
      ...reason,
      checked: pageArrangementOf(layout) === id,
      run: onDrawing(() => setPageLayout(withArrangement(layout, id))),
    })),
    "separator",
    ...transitions.map(({ id, label }) => ({
      id: `transition:${id}`,
      label,
      ...reason,
      checked: pageTransitionOf(layout) === id,
      run: onDrawing(() => setPageLayout(withTransition(layout, id))),
    })),
  ];
}

function themeRows({ theme }: MenuFacts): readonly Row[] {
  const modes = [
    { mode: "light", label: "&Light" },
    { mode: "dark", label: "&Dark" },
    { mode: "grey", label: "Dark (&grey)" },
    { mode: "system", label: "Match &system" },
  ] as const;
  // While theme.active is set, none of the modes is checked. The value is then false rather than
  // undefined, so the rows keep their radio role.
  return modes.map(({ mode, label }) => ({
    id: `theme:${mode}`,
    label,
    checked: theme.active === null && theme.mode === mode,
    run: () => setThemeMode(mode),
  }));
}

function profileRows({ profiles, isProfileChanged }: MenuFacts): readonly Row[] {
  // The name goes through labelOfName because a label is parsed for "&", which a person may have
  // typed in a name.
  const rows = profiles.profiles.map(({ id, name }): MenuEntry => {
    const isActive = id === profiles.active;
    // Only the active profile can be marked: "Site" reads "Site (modified)" once its layout
    // differs, and the other profiles stay plain.
    const label = `${labelOfName(name)}${isActive && isProfileChanged ? " (modified)" : ""}`;
    return { id: `profile:${id}`, label, checked: isActive, run: () => switchProfile(id) };
  });
  // "manageProfiles" is a command id, so the list goes through rowsOf in submenu before it is
  // shown.
  return [...rows, "separator", "manageProfiles"];
}

/**
 * In a browser both last rows are null, and the separator before them is left for tidyMenu.
 */
function helpRows({ desktop }: MenuFacts): readonly Row[] {
  return [
    ...(["help", "commandSearch", "shortcuts"] as const),
    "separator",
    desktop && "checkForUpdates",
    desktop && "about",
  ];
}
