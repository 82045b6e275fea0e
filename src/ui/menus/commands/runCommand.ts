import { closeOpenDrawing } from "@app/drawings/opening/closeDrawing";
import { cycle } from "@app/drawings/tabs/drawingTabs";
import { isToolKind, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { desktopHooks, formCommandHooks, hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { FIRST_IN_DIALOG, typeAhead } from "@app/state/typeAhead";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { copySelectedText } from "@app/ui/sheet/menu-actions/copySelectedText";
import type { ShellAction } from "@quorvel/core/bridge/menuCommands";
import * as frame from "../../shell/frame/frameServices";
import { attempt } from "../attempt";
import * as features from "../features";
import { COMPARISON_OPEN } from "../reasons";
import { showDrawing } from "../showDrawing";
import { shortcutCommands } from "./settings";

type Commands = ReadonlyMap<string, () => unknown>;

const ZOOM_STEP = 1.25;
const ARC_TOOLS: readonly ToolKind[] = ["area", "perimeter", "polylength"];

const askShell = (action: ShellAction) => window.quorvelDesktop?.shell(action);
const openDialog = (dialog: string) => viewerStore.set({ dialog });

/** These work without a drawing, too, and while one gives way to the next. */
const anytime: Commands = new Map<string, () => unknown>([
  ["save", () => frame.saveMarkups()],
  ["saveAs", () => frame.saveMarkups(true)],
  ["shortcuts", openShortcuts],
  ["help", toggleHelp],
  ["commandSearch", openCommandSearch],
  ["open", () => frame.openPdfDialog()],
  ["exit", exit],
  ["reload", () => askShell("reload")],
  ["devTools", () => askShell("devTools")],
  ["arcNext", toggleArcNext],
  ["closeDoc", closeDrawing],
  ["print", openPrintDialog],
  ["nextTab", () => showNeighbour(1)],
  ["prevTab", () => showNeighbour(-1)],
  ["fullScreen", () => features.toggleFullScreen()],
]);

/** These need a drawing that is ready. */
const withDrawing: Commands = new Map<string, () => unknown>([
  ["search", showTextSearch],
  ["undo", () => frame.undoCommand()],
  ["redo", () => frame.redoCommand()],
  ["copy", () => (viewerStore.get().textSelection ? copySelectedText() : copyMarkups())],
  ["paste", () => callEngine("Pasting", (adapter) => adapter.pasteFromClipboard())],
  ["duplicate", () => frame.duplicateSelection()],
  ["delete", () => frame.deleteSelection()],
  ["escape", closeTopmost],
  ["zoomIn", () => callEngine("Zoom", (adapter) => adapter.zoomBy(ZOOM_STEP))],
  ["zoomOut", () => callEngine("Zoom", (adapter) => adapter.zoomBy(1 / ZOOM_STEP))],
  ["fitPage", () => callEngine("Fit", (adapter) => adapter.fit("page"))],
  ["fitWidth", () => callEngine("Fit", (adapter) => adapter.fit("width"))],
  ["prevPage", () => goTo(appStore.get().page - 1)],
  ["nextPage", () => goTo(appStore.get().page + 1)],
  ["firstPage", () => goTo(1)],
  ["lastPage", () => goTo(appStore.get().doc.pages.length)],
  ["rotateCw", () => features.rotateView(90)],
  ["rotateCcw", () => features.rotateView(-90)],
  ["marquee", () => features.setMarquee(!viewerStore.get().marquee)],
  ["zoomSelection", () => features.zoomToSelection()],
  ["presentation", () => features.setPresentation(!viewerStore.get().presentation)],
  ["readMode", () => features.setReadMode(!viewerStore.get().readMode)],
  ["hideMarkups", () => features.setHideAll(!hiddenMarkupHooks.hideMarkups?.())],
  ["prevView", () => features.stepPlaceHistory("back")],
  ["nextView", () => features.stepPlaceHistory("forward")],
  ["autoScroll", () => (features.isAutoScrolling() ? features.stopAutoScroll() : features.startAutoScroll())],
  ["articles", () => openDialog("articles")],
]);

/** From the home area they go back to the drawing. */
function isSeenOnDrawing(id: string): boolean {
  return !anytime.has(id);
}

/** Whether a comparison lies over all that the command would do. */
export function isUnderComparison(id: string): boolean {
  return viewerStore.get().compare !== null && isSeenOnDrawing(id);
}

/** Runs a command of the menus, the command search, the keyboard or the desktop's own menu. Unknown ones do nothing. */
export function runCommand(id: string): void {
  if (isUnderComparison(id)) {
    showToast(`${COMPARISON_OPEN}.`);
    return;
  }
  const tool = id.startsWith("tool:") ? id.slice("tool:".length) : null;
  const isReady = appStore.get().doc.phase === "ready";
  if (isReady && isSeenOnDrawing(id)) showDrawing();
  if (tool !== null) {
    if (isToolKind(tool)) attempt("Choosing a tool", () => frame.chooseTool(tool));
  } else if (anytime.has(id)) {
    attempt(nameOf(id), anytime.get(id)!);
  } else if (isReady && !formCommandHooks.run?.(id) && withDrawing.has(id)) {
    attempt(nameOf(id), withDrawing.get(id)!);
  }
}

/** For those who may not import the menus: the desktop's own menu, for one. */
export function installMenuCommands(): () => void {
  menuHooks.runCommand = runCommand;
  return () => {
    delete menuHooks.runCommand;
  };
}

function nameOf(id: string): string {
  return shortcutCommands().find((command) => command.id === id)?.label ?? "The command";
}

function showNeighbour(steps: 1 | -1): void {
  if (viewerStore.get().tabs.tabs.length > 1) {
    showDrawing();
    cycle(steps);
  } else showToast("No other drawing is open.");
}

/** The shell asks about what is unsaved: a half-drawn shape has to be among it. */
function exit(): void {
  callEngine("Finishing the shape", (adapter) => adapter.finishHalfDrawn());
  askShell("quit");
}

async function closeDrawing(): Promise<void> {
  if (appStore.get().doc.phase !== "empty") await (desktopHooks.closeDrawing ?? closeOpenDrawing)();
}

function openPrintDialog(): void {
  if (appStore.get().doc.phase !== "ready" || sessionRefuses("print")) return;
  pagePanelStore.set({ dialog: { kind: "print", pages: [] }, menu: null });
  typeAhead(FIRST_IN_DIALOG);
}

function openShortcuts(): void {
  openDialog("shortcuts");
  typeAhead(FIRST_IN_DIALOG);
}

function toggleHelp(): void {
  const help = !viewerStore.get().help;
  viewerStore.set({ help, helpField: null });
  if (help) typeAhead('[aria-label="Search help"]');
}

function openCommandSearch(): void {
  openDialog("commands");
  typeAhead(".command-search input");
}

function copyMarkups(): void {
  callEngine("Copying", (adapter) => adapter.copyMarkups());
}

/** Switches between straight edges and arcs, while a tool draws edges that can be either. */
export function toggleArcNext(): void {
  if (!ARC_TOOLS.includes(appStore.get().tool)) {
    showToast("Choose Area, Perimeter or Polylength first.");
    return;
  }
  measureStore.set(({ arcNext }) => ({ arcNext: !arcNext }));
  callEngine("Changing the edge", (adapter) => adapter.refreshActiveMeasureTool());
}

export function showTextSearch(): void {
  frame.showRightPanel("search");
  typeAhead('[aria-label="Find text"]');
}

/** Closes the popup, or lets go of the markups, or lays the tool aside: one thing at a time. */
export function closeTopmost(): void {
  const { popup, selection } = appStore.get();
  if (popup) appStore.set({ popup: null });
  else if (selection.length > 0) frame.selectMarkups([]);
  else frame.chooseTool("select");
}
