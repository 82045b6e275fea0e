import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { KeptView } from "@quorvel/viewer/viewer/pdf-viewer/keptView";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { afterPanels, isSameZoom, restoreView, type ViewBefore, viewNow } from "./restoredView";

/** What leaving read mode brings back. */
interface BeforeReading extends ViewBefore {
  readonly tool: ToolKind;
  readonly savedTool: SavedTool | undefined;
}

let before: BeforeReading | null = null;

/** A calm view of the drawing alone, in which no key changes it. */
export function setReadMode(on: boolean): void {
  const { readMode, presentation } = viewerStore.get();
  const drawing = frontDrawing();
  if (on === readMode || (on && (!drawing || presentation))) return;
  if (on && drawing) {
    const { tool, savedTools, activeSavedTool } = appStore.get();
    before = { ...viewNow(drawing), tool, savedTool: savedTools.find(({ id }) => id === activeSavedTool) };
    chooseTool("select");
  }
  viewerStore.set({ readMode: on });
  announceLive(on ? "Read mode. Escape leaves it." : "Read mode off.");
  document.documentElement.classList.toggle("reading", on);
  if (on || !before) return;
  const started = before;
  before = null;
  chooseTool(started.tool, started.savedTool);
  afterPanels(() => restoreView(started, restoreSize));
}

/** The person stays at the place that was read last. */
function restoreSize(viewer: PdfViewer, before: KeptView): void {
  const { view: now } = viewer;
  if (!now || isSameZoom(now, before)) return;
  viewer.showView({ ...before, page: now.page, point: now.point });
}

/** Cutting, pasting, duplicating, undoing and redoing. */
const EDITING_LETTERS = ["v", "x", "d", "z", "y"];
/** Keys of one character that move the view. */
const VIEW_KEYS = [" ", "+", "=", "-", "0", "9"];

/** Whether a key could change the drawing, or choose a tool. */
export function readModeBlocksKey({
  key,
  ctrlKey,
  metaKey,
  altKey,
}: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey">): boolean {
  if (key === "Delete" || key === "Backspace") return true;
  if (ctrlKey || metaKey) return EDITING_LETTERS.includes(key.toLowerCase());
  return !altKey && [...key].length === 1 && !VIEW_KEYS.includes(key);
}
