import type { SavedTool } from "@app/model/saved-tools/savedTool";
import {
  type ToolStyle,
  textTools,
  toolStyleFor,
  withDefaultEndings,
  withTextFont,
  withToolStyle,
} from "@app/model/saved-tools/toolStyle";
import { saveToolStyles } from "@app/model/saved-tools/toolStyleStorage";
import { isMissingStamp } from "@app/model/stamps/builtInStamps";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { AppState, RibbonTab, SnapModes } from "@app/state/app-store/appState";
import { type AppPatch, appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { ribbonHooks, startTabHooks } from "@app/state/engine-access/hooks/commandHooks";
import { areLentUnits, lendUnits, unitsOf } from "@app/state/labelUnits";
import { applyToolColumns } from "@app/state/panel-stores/columnDefs";
import { markToolSetsHintDone } from "@app/state/panel-stores/toolSetsHint";
import { showLeftPanel } from "@app/state/sidePanels";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { setMarkupLayers } from "../markup-and-view/layers";
import { lendInputs } from "./lentInputs";
import { isToolOfTab, tabOfTool, toolForTabSwitch } from "./ribbonTabs";
import { lastToolsOfTabs, rememberLastTool, rememberStartTab, storedStartTab } from "./toolMemory";

/** Shows the tab's tools and takes up the one that was used there last. */
export function chooseRibbonTab(tab: RibbonTab): void {
  const { ribbon, tool } = appStore.get();
  const next = toolForTabSwitch(ribbon, tab, tool, lastToolsOfTabs());
  appStore.set({ ribbon: tab, popup: null });
  if (tab !== ribbon && ribbonHooks.pickOwn?.(tab)) return;
  if (next) offerTool(unaskedTool(next));
}

/**
 * Some tools are only for who asks for them: that for stamps opens its panel, which would push the drawing aside, and the
 * eraser would delete what the person clicks to look at.
 */
function unaskedTool(tool: ToolKind): ToolKind {
  return tool === "stamp" || tool === "eraser" ? "select" : tool;
}

/** A stamp says "Approved" or worse: none is placed before the person has picked one. */
function offerStamps(): void {
  chooseTool("select");
  showLeftPanel("stamps");
  announceLive("Pick a stamp in the panel before the drawing.");
}

function lacksStamp(saved?: SavedTool): boolean {
  const subject = saved?.subject ?? subjectForPlain("stamp");
  if (!isMissingStamp(subject)) return !saved && !subject;
  if (saved) showToast("The stamp of this tool is not there any more. Pick another one.", "error");
  return true;
}

/** The tool that was offered last, and how many markups there were. */
let offered: { readonly tool: ToolKind; readonly count: number } | null = null;

/** Takes up a tool that the person will probably want next, without having asked for it. */
export function offerTool(tool: ToolKind): void {
  chooseTool(tool);
  offered = { tool, count: appStore.get().markups.length };
}

/** Nobody has pressed this tool's button or drawn with it yet: who presses it now wants to draw. */
export function isOnlyOffered(tool: ToolKind): boolean {
  return offered?.tool === tool && offered.count === appStore.get().markups.length;
}

/** The subject that the last saved tool brought along, and the stamp that was placed last. */
const lent = { bySavedTool: "", byStamp: "" };

/**
 * The question of the calibration would keep what is drawn with this tool from being finished. Moving the sheet only helps to
 * answer it.
 */
export function endsCalibration(tool: ToolKind): boolean {
  return tool !== "calibrate" && tool !== "pan";
}

/** Takes up a tool, plain or with all that a saved one brings along. */
export function chooseTool(tool: ToolKind, saved?: SavedTool): void {
  const kind = saved?.tool ?? tool;
  if (kind === "stamp" && lacksStamp(saved)) {
    offerStamps();
    return;
  }
  offered = null;
  lendInputs(saved);
  appStore.set(saved ? takeSaved(saved) : takePlain(kind));
  if (endsCalibration(kind)) appStore.set({ calibration: null });
  if (saved) addLayerOf(saved);
  else applyToolColumns(null);

  const { ribbon, panels } = appStore.get();
  const tab = tabOfTool(kind);
  if (tab && !isToolOfTab(ribbon, kind)) appStore.set({ ribbon: tab });
  if (kind !== "stamp") {
    if (panels.left === "stamps") showLeftPanel(null);
  } else if (!saved || panels.left !== "tools") showLeftPanel("stamps");
  applyToolToEngine();
}

type Setting = Pick<AppState, "layer" | "measure">;

/** The layer and the units that a saved tool has brought along, in the place of the person's own. */
let lentSetting: { readonly own: Setting; readonly given: Setting } | null = null;

/** What the person changed since, stays. Units belong to their drawing: another may be in front by now. */
function ownSetting(): Setting {
  const { layer, measure } = appStore.get();
  const { own, given } = lentSetting ?? {};
  const drawing = frontDrawing();
  const ownMeasure = drawing ? unitsOf(drawing) : (own?.measure ?? measure);
  return {
    layer: own && layer === given?.layer ? own.layer : layer,
    measure: areLentUnits(measure) ? ownMeasure : measure,
  };
}

function takePlain(tool: ToolKind): AppPatch {
  const style = toolStyleFor(appStore.get().toolStyles, tool);
  const own = ownSetting();
  lentSetting = null;
  lendUnits(null);
  return { ...own, tool, style, subject: subjectForPlain(tool), activeSavedTool: null };
}

/** A typed subject stays. That of a stamp or of a saved tool would give a wrong name to what others draw. */
function subjectForPlain(tool: ToolKind): string {
  const { tool: last, subject } = appStore.get();
  if (last !== "stamp" && tool === "stamp") return subject || lent.byStamp;
  if (last === "stamp" && tool !== "stamp") {
    lent.byStamp = subject;
    return "";
  }
  return subject === lent.bySavedTool ? "" : subject;
}

function takeSaved(saved: SavedTool): AppPatch {
  const { id, tool, style, subject, layer, measure, columns } = saved;
  applyToolColumns(columns);
  lent.bySavedTool = subject;
  markToolSetsHintDone();
  const own = ownSetting();
  const given = { layer, measure: measure ? { ...measure } : own.measure };
  lendUnits(measure ? given.measure : null);
  lentSetting = { own, given };
  return { ...given, tool, subject, activeSavedTool: id, style: withDefaultEndings(style, tool) };
}

function addLayerOf({ columns, layer }: SavedTool): void {
  const { layers } = appStore.get();
  const isThere = layers.some(({ name }) => name.toLowerCase() === layer.toLowerCase());
  if (columns && layer && !isThere) setMarkupLayers([...layers, { name: layer, visible: true, locked: false }]);
}

/** Changes how the current tool draws, now and from now on. */
export function setToolStyle(change: Partial<ToolStyle>): void {
  const { tool, style, toolStyles } = appStore.get();
  const changed = { ...style, ...change };
  const styles = withToolStyle(toolStyles, tool, changed);
  appStore.set({ style: changed, toolStyles: styles, activeSavedTool: null });
  saveToolStyles(styles);
  applyToolToEngine();
}

/** Gives all tools that write texts the same font. */
export function setTextFont(family: string): void {
  const { tool, style, toolStyles, activeSavedTool } = appStore.get();
  const styles = withTextFont(toolStyles, family);
  if (styles === toolStyles) return;
  const isFollowing = textTools.includes(tool) && activeSavedTool === null;
  appStore.set({ toolStyles: styles, ...(isFollowing && { style: { ...style, fontFamily: family } }) });
  saveToolStyles(styles);
  applyToolToEngine();
}

export function setSnapModes(change: Partial<SnapModes>): void {
  const snap = { ...appStore.get().snap, ...change };
  appStore.set({ snap });
  callEngine("Snapping", (adapter) => adapter.setSnap(snap));
}

/** Shows the tab of last time with its tool. */
export function takeUpLastTool(): void {
  const start = storedStartTab();
  if (!start) return;
  appStore.set({ ribbon: start.tab });
  const tool = unaskedTool(start.tool);
  if (tool !== appStore.get().tool) chooseTool(tool);
}

/** Starts with the tab and the tool of last time, and keeps them in mind. Gives the function that ends that. */
export function installToolMemory(): () => void {
  takeUpLastTool();
  let { tool, ribbon } = appStore.get();
  return appStore.subscribe(() => {
    const now = appStore.get();
    if (now.tool === tool && now.ribbon === ribbon) return;
    ({ tool, ribbon } = now);
    const hasOwn = ribbon === "fillsign" || ribbon === "forms";
    const own = hasOwn ? (startTabHooks.ownInUse?.() ?? null) : false;
    if (own !== null) rememberStartTab(ribbon, tool, own);
    rememberLastTool(ribbon, tool);
  });
}
