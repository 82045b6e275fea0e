import { navigateHub, openHubDialog } from "@app/adapter/models/hubStore";
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { openPdfUrl } from "@app/drawings/opening/openUrl";
import { hideMarkupsNote } from "@app/model/measuring/rules/leftOutMarkups";
import type { AppState } from "@app/state/app-store/appState";
import { desktopHooks, hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { SESSION_REFUSALS, type SessionAction } from "@app/state/engine-access/sessionPermissions";
import { reachesServers } from "@app/state/reachesServers";
import { setThemeMode } from "@app/state/theme/themeChanges";
import type { RecentFile } from "@quorvel/core/bridge/files";
import type { ShellAction } from "@quorvel/core/bridge/menuCommands";
import type { ThemePrefs } from "@quorvel/core/theme/prefs";
import {
  PAGE_ARRANGEMENTS,
  pageArrangementOf,
  pageTransitionOf,
  withArrangement,
  withTransition,
} from "../../header/app-header/pageArrangement";
import { runCommand } from "../commands/runCommand";
import { COMPARISON_OPEN } from "../reasons";
import { onDrawing } from "../showDrawing";
import { tidySeparators } from "../tidySeparators";
import * as features from "./features";
import { type AppMenu, labelOfName, type MenuBarRow, type MenuEntry } from "./menuEntry";

/** What the menus are made from. */
export interface MenuFacts {
  readonly phase: AppState["doc"]["phase"];
  readonly isComparing: boolean;
  readonly pageCount: number;
  readonly layout: AppState["layout"];
  readonly hasSelection: boolean;
  readonly hasSelectedFields: boolean;
  readonly hidesMarkups: boolean;
  /** What the owner of a live session allows. */
  readonly mayCopy: boolean;
  readonly mayPrint: boolean;
  readonly isSetOpen: boolean;
  readonly theme: Pick<ThemePrefs, "mode" | "active">;
  readonly profiles: ReturnType<typeof features.useProfiles>;
  readonly isProfileChanged: boolean;
  /** Null in a browser. */
  readonly desktop: { readonly dev: boolean; readonly recent: readonly RecentFile[] } | null;
  /** A command's key as shown. */
  readonly keyOf: (command: string) => string | undefined;
}

export type BarDialog = "docProps" | "destinations" | "importTakeoff";

/** What the bar itself does for its menus. */
export interface BarActions {
  readonly openSettings: (tab: string) => void;
  readonly openDialog: (dialog: BarDialog) => void;
  readonly pickXfdf: () => void;
}

const SAMPLE_PLAN = "samples/sample-plan.pdf";

const askShell = (action: ShellAction) => window.quorvelDesktop?.shell(action);

export function appMenus(facts: MenuFacts, bar: BarActions): readonly AppMenu[] {
  const menus = [fileMenu(facts, bar), editMenu(facts, bar), viewMenu(facts, bar), helpMenu(facts)];
  return menus.map(({ label, items }) => ({ label, items: tidyMenu(items) }));
}

/** Without entries that aren't there on this platform, and without separators that then part nothing. */
export function tidyMenu(rows: readonly (MenuBarRow | null | false)[]): readonly MenuBarRow[] {
  const isThere = (row: MenuBarRow | null | false): row is MenuBarRow =>
    row === "separator" || (!!row && row.submenu?.length !== 0);
  return tidySeparators(rows.filter(isThere));
}

type MaybeRow = MenuBarRow | null | false;
interface LooseMenu {
  readonly label: string;
  readonly items: readonly MaybeRow[];
}

type Availability = Pick<MenuEntry, "disabled" | "why">;

/** For what changes a drawing or how it is seen: a comparison lies over that. */
function onSheet({ phase, isComparing }: MenuFacts, isMet = true): Availability {
  return isComparing ? { disabled: true, why: COMPARISON_OPEN } : { disabled: phase !== "ready" || !isMet };
}

/** For what the owner of a live session may forbid. */
function ifAllowed({ phase }: MenuFacts, isAllowed: boolean, action: SessionAction): Availability {
  return isAllowed ? { disabled: phase !== "ready" } : { disabled: true, why: SESSION_REFUSALS[action] };
}

/** An entry that runs the command of its id. */
function command({ keyOf }: MenuFacts, id: string, label: string, more: Partial<MenuEntry> = {}): MenuEntry {
  return { id, label, hint: keyOf(id), run: () => runCommand(id), ...more };
}

function fileMenu(facts: MenuFacts, { openDialog, pickXfdf }: BarActions): LooseMenu {
  const { phase, mayCopy, mayPrint, isSetOpen, desktop } = facts;
  const needsDrawing = { disabled: phase !== "ready" };
  const needsCopying = ifAllowed(facts, mayCopy, "saveCopy");
  const needsSet = { disabled: !isSetOpen };
  const items: MaybeRow[] = [
    command(facts, "open", "&Open..."),
    desktop && { id: "recent", label: "Open &recent", submenu: recentRows(desktop.recent) },
    { id: "openSample", label: "Open the sa&mple plan", run: () => openPdfUrl(SAMPLE_PLAN) },
    { id: "openSet", label: "Open as a s&et...", run: features.openAsSet },
    { id: "openSetFile", label: "Open set &file...", run: features.openSetFilePicker },
    { id: "saveSetFile", label: "Save set file", ...needsSet, run: features.saveSetFile },
    { id: "saveSetMembers", label: "Save the set's changed files", ...needsSet, run: features.saveSetFiles },
    "separator",
    { id: "goTo", label: "Go &to", submenu: homeRows() },
    { id: "workTogether", label: "&Work together", submenu: togetherRows(needsDrawing) },
    "separator",
    command(facts, "save", "&Save", needsCopying),
    desktopHooks.saveAs !== undefined && command(facts, "saveAs", "Save &as...", needsCopying),
    { id: "lightCopy", label: "Make light copy...", ...needsCopying, run: features.openLightCopyDialog },
    "separator",
    { id: "loadXfdf", label: "&Load markups (XFDF)...", ...needsDrawing, run: pickXfdf },
    {
      id: "importTakeoff",
      label: "Import takeoff &quantities (PlanSwift, OST)...",
      ...needsDrawing,
      run: () => openDialog("importTakeoff"),
    },
    { id: "saveXfdf", label: "Save markups (&XFDF)", ...needsCopying, run: saveXfdf },
    !desktop && {
      id: "downloadPdf",
      label: "&Download PDF with markups",
      ...needsCopying,
      run: features.downloadWithMarkups,
    },
    { id: "exportCsv", label: "Export markups as &CSV", ...needsDrawing, run: features.downloadMarkupsCsv },
    {
      id: "exportSummary",
      label: "Export measurement s&ummary",
      ...needsDrawing,
      run: features.downloadMeasurementSummary,
    },
    {
      id: "markupsSummaryPdf",
      label: "Mar&kups summary (PDF)",
      ...needsCopying,
      run: features.downloadMarkupsSummary,
    },
    "separator",
    command(facts, "print", "&Print...", ifAllowed(facts, mayPrint, "print")),
    { id: "docProps", label: "Document propert&ies...", ...needsDrawing, run: () => openDialog("docProps") },
    { id: "destinations", label: "Destinatio&ns...", ...needsDrawing, run: () => openDialog("destinations") },
    { id: "signAndProtect", label: "Si&gn and protect", submenu: protectionRows(onSheet(facts), needsCopying) },
    "separator",
    command(facts, "closeDoc", "&Close drawing", { disabled: phase === "empty" }),
    "separator",
    desktop && command(facts, "exit", "E&xit"),
  ];
  return { label: "&File", items };
}

/** The sections of the home area. Its settings stand beside those of the application, and would be taken for them. */
function homeRows(): readonly MenuBarRow[] {
  return features
    .hubSections()
    .filter(({ view }) => view !== "settings")
    .map(({ view, label }) => ({ id: `home:${view}`, label: `&${label}`, run: () => navigateHub({ view }) }));
}

function togetherRows(needsDrawing: Availability): readonly MenuBarRow[] {
  const hasServer = reachesServers();
  return tidyMenu([
    hasServer && { id: "startSession", label: "&Start session...", run: () => openHubDialog("create-session") },
    hasServer && { id: "joinSession", label: "&Join session...", run: () => openHubDialog("join-session") },
    "separator",
    {
      ...{ id: "together", label: "&Work together on this file", ...needsDrawing },
      run: onDrawing(features.workTogether),
    },
  ]);
}

function protectionRows(needsSheet: Availability, needsCopying: Availability) {
  const { openSecurityDialog, openSign, setDigitalIdsOpen, showRightPanel } = features;
  return tidyMenu([
    { id: "signatures", label: "Si&gnatures", ...needsSheet, run: onDrawing(() => showRightPanel("signatures")) },
    { id: "signDigitally", label: "&Sign digitally...", ...needsCopying, run: () => openSign() },
    { id: "certify", label: "&Certify...", ...needsCopying, run: () => openSign(null, 2) },
    "separator",
    { id: "protect", label: "&Protect...", ...needsCopying, run: () => openSecurityDialog("Protect") },
    { id: "unprotect", label: "&Remove protection...", ...needsCopying, run: () => openSecurityDialog("Unprotect") },
    "separator",
    { id: "digitalIds", label: "&Digital IDs...", run: () => setDigitalIdsOpen(true) },
  ]);
}

/** Asks first whether hidden markups are to go in, once there is somebody to ask. */
function saveXfdf(): unknown {
  return hiddenMarkupHooks.askXfdf ? hiddenMarkupHooks.askXfdf() : features.saveMarkupsAsXfdf(false);
}

/** The first nine are picked by their number. */
function recentRows(files: readonly RecentFile[]): readonly MenuBarRow[] {
  if (files.length === 0) return [{ id: "noRecent", label: "No recent files", disabled: true }];
  return [
    ...files.map(({ key, name, folder }, index) => ({
      id: `recent:${key}`,
      label: `${index < 9 ? `&${index + 1} ` : ""}${labelOfName(name)}`,
      title: `${name} in ${folder}`,
      run: () => window.quorvelDesktop?.openRecent(key),
    })),
    "separator",
    { id: "clearRecent", label: "&Clear recent files", run: () => askShell("clearRecent") },
  ];
}

function editMenu(facts: MenuFacts, { openSettings }: BarActions): LooseMenu {
  const { pageCount, mayCopy, hasSelection, hasSelectedFields } = facts;
  const needsDrawing = onSheet(facts);
  const needsPages = onSheet(facts, pageCount > 1);
  const needsThings = onSheet(facts, hasSelection || hasSelectedFields);
  const items: MaybeRow[] = [
    command(facts, "undo", "&Undo", needsDrawing),
    command(facts, "redo", "&Redo", needsDrawing),
    "separator",
    command(facts, "copy", "&Copy", onSheet(facts, hasSelection)),
    command(facts, "paste", "&Paste", needsDrawing),
    command(facts, "duplicate", "D&uplicate", needsThings),
    command(facts, "delete", "&Delete", needsThings),
    "separator",
    command(facts, "search", "&Find...", needsDrawing),
    {
      id: "snapshot",
      label: "S&napshot a region",
      ...(mayCopy ? needsDrawing : ifAllowed(facts, mayCopy, "saveCopy")),
      run: onDrawing(() => chooseTool("snip")),
    },
    { id: "joinSheets", label: "&Join sheets at matchline", ...needsPages, run: onDrawing(features.startJoinSheets) },
    {
      id: "rebuildMatchlines",
      label: "Re&build matchlines",
      ...needsPages,
      run: onDrawing(features.rebuildMatchlines),
    },
    "separator",
    { id: "settings", label: "Se&ttings...", run: () => openSettings("general") },
  ];
  return { label: "&Edit", items };
}

function viewMenu(facts: MenuFacts, { openSettings }: BarActions): LooseMenu {
  const needsDrawing = onSheet(facts);
  const ofDrawing = (id: string, label: string) => command(facts, id, label, needsDrawing);
  const items: MaybeRow[] = [
    ofDrawing("zoomIn", "Zoom &in"),
    ofDrawing("zoomOut", "Zoom &out"),
    ofDrawing("fitPage", "Fit &page"),
    ofDrawing("fitWidth", "Fit &width"),
    "separator",
    { id: "pageLayout", label: "Page &layout", submenu: layoutRows(facts) },
    {
      id: "rotateView",
      label: "&Rotate view",
      submenu: tidyMenu([
        ofDrawing("rotateCw", "Rotate &clockwise"),
        ofDrawing("rotateCcw", "Rotate co&unterclockwise"),
      ]),
    },
    "separator",
    { id: "theme", label: "&Theme", submenu: themeRows(facts) },
    { id: "colours", label: "Customise &colours...", run: () => openSettings("appearance") },
    { id: "profiles", label: "&Profiles", submenu: profileRows(facts, () => openSettings("profiles")) },
    "separator",
    ofDrawing("prevView", "Previo&us view"),
    ofDrawing("nextView", "Ne&xt view"),
    ofDrawing("autoScroll", "&Automatically scroll"),
    ofDrawing("articles", "A&rticles..."),
    "separator",
    command(facts, "nextTab", "&Next drawing"),
    command(facts, "prevTab", "Pre&vious drawing"),
    "separator",
    command(facts, "fullScreen", "&Full screen"),
    ofDrawing("presentation", "Pr&esentation"),
    ofDrawing("readMode", "Rea&d mode"),
    { ...ofDrawing("hideMarkups", "&Hide markups"), checked: facts.hidesMarkups, title: hideMarkupsNote },
    "separator",
    facts.desktop?.dev === true && command(facts, "reload", "Reload"),
    facts.desktop?.dev === true && command(facts, "devTools", "Developer tools"),
  ];
  return { label: "&View", items };
}

function layoutRows(facts: MenuFacts): readonly MenuBarRow[] {
  const labels = { single: "&Single page", facing: "&Two pages", cover: "&Cover page", grid: "&Fit to screen" };
  const transitions = [
    { id: "continuous", label: "C&ontinuous" },
    { id: "page", label: "&Page by page" },
  ] as const;
  const { layout } = facts;
  return tidyMenu([
    ...PAGE_ARRANGEMENTS.map(({ id }) => ({
      id: `arrangement:${id}`,
      label: labels[id],
      ...onSheet(facts),
      checked: pageArrangementOf(layout) === id,
      run: onDrawing(() => setPageLayout(withArrangement(layout, id))),
    })),
    "separator",
    ...transitions.map(({ id, label }) => ({
      id: `transition:${id}`,
      label,
      ...onSheet(facts),
      checked: pageTransitionOf(layout) === id,
      run: onDrawing(() => setPageLayout(withTransition(layout, id))),
    })),
  ]);
}

function themeRows({ theme }: MenuFacts): readonly MenuBarRow[] {
  const modes = [
    { mode: "light", label: "&Light" },
    { mode: "dark", label: "&Dark" },
    { mode: "grey", label: "Dark (&grey)" },
    { mode: "system", label: "Match &system" },
  ] as const;
  return modes.map(({ mode, label }) => ({
    id: `theme:${mode}`,
    label,
    checked: theme.active === null && theme.mode === mode,
    run: () => setThemeMode(mode),
  }));
}

function profileRows({ profiles, isProfileChanged }: MenuFacts, manage: () => void): readonly MenuBarRow[] {
  const rows = profiles.profiles.map(({ id, name }): MenuBarRow => {
    const isActive = id === profiles.active;
    const label = `${labelOfName(name)}${isActive && isProfileChanged ? " (modified)" : ""}`;
    return { id: `profile:${id}`, label, checked: isActive, run: () => features.switchProfile(id) };
  });
  return [...rows, "separator", { id: "manageProfiles", label: "&Manage profiles...", run: manage }];
}

function helpMenu(facts: MenuFacts): LooseMenu {
  const shellEntry = (id: ShellAction, label: string) => facts.desktop && { id, label, run: () => askShell(id) };
  const items: MaybeRow[] = [
    command(facts, "help", "Help &topics"),
    command(facts, "commandSearch", "&Find a command..."),
    command(facts, "shortcuts", "&Keyboard shortcuts"),
    "separator",
    shellEntry("checkForUpdates", "Check for &updates..."),
    shellEntry("about", "&About Quorvel PDF"),
  ];
  return { label: "&Help", items };
}
