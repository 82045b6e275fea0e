/*
 * Keeps the page's current tool, style and options in the adapter's state and puts the matching
 * engine tool in hand. `setTool` is the main path: it tries to keep or restyle a shape being
 * drawn, and otherwise registers a fresh tool and activates it. Tools are built from state, so
 * state is written before anything is made. A measuring tool whose draft outlived a change is
 * marked with `isToolStale`, since it was made with earlier values.
 */
import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import { isMeasuringTool, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import { toolEventHooks } from "@app/state/engine-access/hooks/adapterHooks";
import type { NewMarkupOptions, ToolOperations } from "@app/state/engine-access/operations/tools";
import { DrawingTool } from "@quorvel/tools/drawing/base/drawingTool";
import { PathTool } from "@quorvel/tools/drawing/point-by-point/pathTool";
import { CalibrationTool } from "@quorvel/tools/drawing/two-point/lineTools";
import { TwoPointTool } from "@quorvel/tools/drawing/two-point/twoPointTool";
import { SNAP_MODES } from "@quorvel/tools/snapping/pageGeometryIndex";
import type { Adapter } from "../../engine/adapter";
import type { InnerToolOperations } from "../../engine/innerOperations";
import { textOfTools } from "../../markup-engine/textUnderMarkups";
import { engineStyleOf } from "./engineStyle";
import { makeTool } from "./makeTool";
import { isSnappingTool, restylesDraft } from "./toolLists";

/** The tool in the person's hand, as the drawing tools of the drawing in front. */
export function toolOperations(adapter: Adapter): ToolOperations & InnerToolOperations {
  const { state } = adapter;

  /** The tool that draws for the current one, while it has a shape in hand. An outline begins without a draft. */
  function drawingTool(): DrawingTool | null {
    // The active engine tool can differ from `toolId`, so the names are compared before its draft
    // counts as the current one.
    const active = state.doc?.mk?.tools.active;
    if (!(active instanceof DrawingTool) || active.name !== state.toolId) return null;
    // A path tool can be in progress while `draft` is still empty, so both are checked.
    return active.draft || (active instanceof PathTool && active.inProgress) ? active : null;
  }

  /** Lets a shape that is being drawn be, and changes what new markups get; false when there is none. */
  function keepDraft(change: () => void): boolean {
    const tool = state.toolId === "viewport" ? null : drawingTool();
    if (!tool) return false;
    change();
    if (isMeasuringTool(state.toolId)) state.isToolStale = true;
    showDraft(tool);
    return true;
  }

  function restyleDraft(style: ToolStyle, options: NewMarkupOptions): boolean {
    const tool = restylesDraft(state.toolId) ? drawingTool() : null;
    if (!tool) return false;
    const before = state.toolStyle;
    // `makeTool` reads the style from state, so the new one must be set first. The tool made here
    // only lends its style and is never registered.
    state.toolStyle = style;
    try {
      tool.restyle(adapter.makeTool(state.toolId).style);
    } catch {
      // Making the tool or restyling may throw; the old style then returns and false tells the
      // caller that no draft was restyled.
      state.toolStyle = before;
      return false;
    }
    // Options are stored only after the restyle succeeded, so a failure leaves them untouched.
    state.toolOptions = options;
    if (isMeasuringTool(state.toolId)) {
      adapter.syncToolDisplay();
      state.isToolStale = true;
    }
    showDraft(tool);
    return true;
  }

  function showDraft({ draft }: DrawingTool): void {
    if (!draft) return;
    state.viewer?.markup.invalidate(draft.page);
    toolEventHooks.draft?.(draft.measure ? adapter.draftLabel(draft) : draft);
  }

  /** The shape that was finished last stays selected only while nothing else is drawn. */
  function forgetFinishedShape(): void {
    const selection = state.doc?.mk?.selection;
    // This must be worked out before `finishedShape` is emptied. A selection of two shapes, or of
    // a different one, is left alone.
    const isAlone = selection?.size === 1 && state.finishedShape !== null && selection.has(state.finishedShape);
    state.finishedShape = null;
    if (isAlone) selection.clear();
  }

  function takeInHand(tool: ToolKind): void {
    const open = adapter.needDoc();
    const { tools } = adapter.mk(open);
    // Registering comes first because activation goes by name and should find the newly made tool.
    adapter.registerTool(tool);
    tools.activate(tool);
    // Only measuring tools are dropped, and deleting the current entry while looping over a Map is
    // allowed.
    for (const [name, unregister] of open.registered) {
      // A half-drawn path stays in hand until the person has agreed to lose it.
      if (name === tool || name === tools.active?.name || !isMeasuringTool(name)) continue;
      unregister();
      open.registered.delete(name);
    }
    state.viewer?.setCursor(cursorOf(tool));
    if (state.viewer) adapter.warmSnap(state.viewer.currentPage);
  }

  return {
    ...textOfTools(() => state.doc?.seenText ?? null),

    setTool(tool, style, options) {
      adapter.requireEngine("tools");
      adapter.needDoc();
      const isSameTool = tool === state.toolId;
      const isSameStyle = sameFields(style, state.toolStyle);
      const takeOptions = () => {
        state.toolOptions = options;
        if (isMeasuringTool(tool)) adapter.syncToolDisplay();
      };
      // With the same tool, an unchanged style needs only new options, while a changed one must
      // reach the draft. Either returns false without a draft, and a fresh tool is then made.
      if (isSameTool && (isSameStyle ? keepDraft(takeOptions) : restyleDraft(style, options))) return;
      if (!isSameTool && tool !== "select" && tool !== "pan") forgetFinishedShape();
      // These go before `takeInHand`, which builds the tool from them.
      state.toolId = tool;
      state.toolStyle = style;
      state.toolOptions = options;
      state.isToolStale = false;
      // The person was asked about a half-drawn path, and comes back to its tool.
      if (!isSameTool && drawingTool()) {
        restyleDraft(style, options);
        return;
      }
      takeInHand(tool);
    },

    setSnap(snap) {
      state.snap = snap;

      // Each switch adds its own flag, so any combination fits in one number.
      const modes =
        (snap.online ? SNAP_MODES.OnLine : 0) |
        (snap.midpoint ? SNAP_MODES.Midpoint : 0) |
        (snap.intersection ? SNAP_MODES.Intersection : 0) |
        (snap.endpoint ? SNAP_MODES.Endpoint : 0);
      // With every switch off nobody asks the snapper.
      if (modes !== 0) state.doc?.mk?.snap.setModes(modes);
    },
    anySnap: () => Object.values(state.snap).includes(true),

    refreshActiveMeasureTool() {
      const { doc, toolId, toolStyle, toolOptions } = state;
      if (!doc?.mk || !isMeasuringTool(toolId) || toolId === "viewport") return;
      // The empty change still marks the tool as stale and redraws the draft, which keeps its
      // shape.
      if (keepDraft(() => {})) return;
      state.isToolStale = false;
      try {
        // Tool and style are unchanged and no draft is in hand, so this falls through to making
        // and activating the tool again.
        adapter.setTool(toolId, toolStyle, toolOptions);
      } catch (error) {
        console.error("The measuring tool could not be made anew:", error);
      }
    },

    cancelCalibration() {
      const active = state.doc?.mk?.tools.active;
      if (active instanceof CalibrationTool) active.cancel();
    },

    makeTool: (tool) => makeTool(adapter, tool),
    engineStyle: (tool) => engineStyleOf(tool, state.toolStyle),

    registerTool(name) {
      const open = state.doc;
      if (!open) return;
      const { tools } = adapter.mk(open);
      const tool = adapter.makeTool(name);
      const { active } = tools;
      // A remade two-point tool inherits `lastDrawn`, which would otherwise be lost with the old
      // instance.
      if (tool instanceof TwoPointTool && active instanceof TwoPointTool && active.name === name) {
        tool.lastDrawn = active.lastDrawn;
      }
      // The old registration ends only once the new tool exists, so if `makeTool` throws, the old
      // one remains.
      open.registered.get(name)?.();
      if (tool instanceof DrawingTool) {
        tool.setCreateOverAnnotations(name !== "select" && name !== "pan" && name !== "eraser");
        // Outside the measure group, drawing tools don't snap; "select" keeps its own setting.
        if (name !== "select" && !isSnappingTool(name)) tool.setSnapEnabled(false);
      }
      open.registered.set(name, tools.register(tool));
    },
    registerTools() {
      adapter.registerTool("select");
      adapter.registerTool("pan");
    },
  };
}

function cursorOf(tool: ToolKind): string {
  if (tool === "pan") return "grab";
  return tool === "select" ? "default" : "crosshair";
}
