import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { Emitter } from "@quorvel/core/events/emitter";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { handleAt } from "../editing/edit-handles/editHandles";
import type { EditHandle } from "../editing/edit-handles/handleKinds";
import { DrawingTool } from "./base/drawingTool";
import type { MarkupShift, Tool, ToolContext, ToolEmitter, ToolEvents } from "./base/tool";
import { setOwnSettingsHook, setToolOptions, type ToolOptions, toolOptions } from "./defaults/toolOptions";
import { InkTool } from "./ink-select-pan/inkTool";
import { PanTool } from "./ink-select-pan/panTool";
import { PathTool } from "./point-by-point/pathTool";
import { axisDistance } from "./pointerDrag";
import { handleContextFor, selectionItems, shiftItems, withPreviews } from "./selectionOverlay";

export interface ToolManagerOptions extends Partial<ToolOptions> {
  /** Milliseconds; a press held longer is no tap. */
  readonly tapMs?: number;
  /** The pen draws and a finger moves the page. */
  readonly stylusMode?: boolean;
}

interface Press {
  readonly tool: Tool | null;
  readonly pointerId: number;
  readonly time: number;
  readonly viewer: Point;
  moved: boolean;
}

interface Pan {
  readonly tool: PanTool;
  readonly pointerId: number;
  /** The active tool stays active and has its cursor back afterwards. */
  readonly isTemporary: boolean;
  readonly byTouch: boolean;
}

const NO_IDS: ReadonlySet<string> = new Set();

/** Holds the tools of one open drawing, keeps one of them active, and hands it the viewer's input. */
export class ToolManager {
  readonly events: ToolEmitter = new Emitter<ToolEvents>();
  readonly #context: ToolContext;
  readonly #tapMs: number;
  readonly #tools = new Map<string, Tool>();
  #active: Tool | null = null;
  #stylusMode: boolean;

  readonly #down = new Map<number, ViewerPointer["pointerKind"]>();
  /** Fingers that touched beside the pen: nothing listens to them until they are lifted. */
  readonly #ignored = new Set<number>();
  #press: Press | null = null;
  #penId: number | null = null;
  /** From the second pointer down until the last one is up no tool gets any input. */
  #isMultiTouch = false;
  #pan: Pan | null = null;
  #ownPanTool: PanTool | null = null;

  constructor(context: ToolContext, { tapMs = 400, stylusMode = false, ...options }: ToolManagerOptions = {}) {
    this.#context = context;
    this.#tapMs = tapMs;
    this.#stylusMode = stylusMode;
    setToolOptions(this.events, options);
  }

  // Tools

  /** Returns the function that takes the tool out again. */
  register(tool: Tool): () => void {
    const { name } = tool;
    if (this.#tools.has(name)) throw new Error(`a tool named "${name}" is already registered`);
    this.#tools.set(name, tool);
    const stopFollowing = "settings" in tool ? this.#followSettings(tool) : null;
    return () => {
      if (this.#tools.get(name) !== tool) return;
      stopFollowing?.();
      this.#tools.delete(name);
      if (this.#pan?.tool === tool) this.#endPan();
      if (this.#active === tool) this.#switchTo(null);
    };
  }

  /** Keeps the tool's scale among those that the drawing uses. */
  #followSettings(tool: Tool): () => void {
    const { scales } = this.#context;
    let hasScale = false;
    const follow = () => {
      const scale = tool.settings?.scale ?? null;
      if (scale || hasScale) scales.set(tool.name, scale);
      hasScale = scale !== null;
    };
    setOwnSettingsHook(tool, follow);
    follow();
    return () => {
      setOwnSettingsHook(tool, null);
      if (hasScale) scales.remove(tool.name);
    };
  }

  get(name: string): Tool | null {
    return this.#tools.get(name) ?? null;
  }

  /** In the order of registration. */
  get tools(): Tool[] {
    return [...this.#tools.values()];
  }

  get active(): Tool | null {
    return this.#active;
  }

  /** Changes to another tool, or asks first where that would throw away a half-drawn path. */
  activate(name: string): void {
    const tool = this.#tools.get(name);
    if (!tool) throw new Error(`unknown tool "${name}"`);
    const previous = this.#active;
    if (tool === previous) return;
    const points = previous instanceof PathTool ? previous.fixedPoints.length : 0;
    const { confirmDiscard } = toolOptions(this.events);
    if (points === 0 || !confirmDiscard) {
      this.#switchTo(tool);
      return;
    }
    confirmDiscard(points, () => {
      // By the time of the answer either tool may have been replaced.
      const wanted = this.#tools.get(name);
      if (wanted && this.#active === previous) this.#switchTo(wanted);
    });
  }

  #switchTo(tool: Tool | null): void {
    const previous = this.#active;
    const hadHandles = Boolean(previous?.editsSelection);
    this.#endPan();
    previous?.deactivate();
    this.#press = null;
    this.#active = tool;
    tool?.activate(this.#context, this.events);
    if (Boolean(tool?.editsSelection) !== hadHandles) this.#redrawSelection();
    this.events.emit("tool-changed", { tool, previous });
  }

  /** Handles are only there with a tool that can edit with them. */
  #redrawSelection(): void {
    const pages = new Set(this.#context.selection.annotations.map(({ page }) => page));
    for (const page of pages) this.#context.requestRedraw(page);
  }

  get stylusMode(): boolean {
    return this.#stylusMode;
  }

  setStylusMode(value: boolean): void {
    this.#stylusMode = value;
  }

  get panning(): boolean {
    return this.#pan !== null;
  }

  /** Whether the viewer may scroll when a drag reaches its edge. */
  get autoScrollAllowed(): boolean {
    return !this.#isMultiTouch && !this.panning && this.#active?.autoScroll !== false;
  }

  // Input

  handlePointer(pointer: ViewerPointer): void {
    const { phase } = pointer;
    if (phase === "down") this.#pointerDown(pointer);
    else if (phase === "move") this.#pointerMove(pointer);
    else if (phase === "up") this.#pointerUp(pointer);
    else this.#pointerCancel(pointer);
  }

  handleDoubleClick(pointer: ViewerPointer): void {
    if (!this.#isMultiTouch && !this.panning) this.#active?.doubleClick?.(pointer);
  }

  handleContextMenu(pointer: ViewerPointer): void {
    if (!this.#isMultiTouch && !this.panning) this.#active?.contextMenu?.(pointer);
  }

  /** True when the key was used. */
  handleKey(key: ViewerKey): boolean {
    return this.#active?.keyDown?.(key) ?? false;
  }

  /** Who undoes something in the middle of a drawing means its last point. True when there was one. */
  undoPoint(): boolean {
    return this.#active instanceof DrawingTool && this.#active.undoPoint();
  }

  #pointerDown(pointer: ViewerPointer): void {
    const { pointerId, pointerKind, button } = pointer;
    if (this.#stylusMode && pointerKind === "touch" && this.#penId !== null) {
      this.#ignored.add(pointerId);
      return;
    }
    if (this.#stylusMode && pointerKind === "pen") this.#ignoreFingers();
    this.#down.set(pointerId, pointerKind);
    if (this.#down.size > 1) {
      this.#beginMultiTouch();
      return;
    }
    this.#isMultiTouch = false;
    if (button === 1) this.#startPan(pointer, false);
    else if (button === 0) this.#primaryDown(pointer);
  }

  /** The hand that rests on the screen while the pen draws. */
  #ignoreFingers(): void {
    for (const [id, kind] of this.#down) {
      if (kind !== "touch") continue;
      this.#down.delete(id);
      this.#ignored.add(id);
    }
    if (this.#pan?.byTouch) this.#endPan();
    if (this.#down.size === 0) this.#isMultiTouch = false;
  }

  #beginMultiTouch(): void {
    if (this.#isMultiTouch) return;
    this.#isMultiTouch = true;
    this.#endPress();
  }

  /** Ends what the pointer was doing that is down, as if it had never come. */
  #endPress(): void {
    const press = this.#press;
    this.#press = null;
    const tool = this.#active;
    if (this.#pan) this.#endPan();
    else if (!press || !tool) return;
    else if (tool.takeBackPress) tool.takeBackPress();
    else tool.cancel();
  }

  #primaryDown(pointer: ViewerPointer): void {
    const { pointerId, pointerKind, time, viewer } = pointer;
    const tool = this.#active;
    if (this.#stylusMode && pointerKind === "touch" && !(tool instanceof PanTool)) {
      if (tool instanceof InkTool) tool.completePending();
      this.#startPan(pointer, true);
      return;
    }
    if (this.#stylusMode && pointerKind === "pen") this.#penId = pointerId;
    this.#press = { tool, pointerId, time, viewer, moved: false };
    tool?.pointerDown(pointer);
  }

  #pointerMove(pointer: ViewerPointer): void {
    const { pointerId, viewer } = pointer;
    if (this.#isMultiTouch || this.#ignored.has(pointerId)) return;
    if (this.#pan) {
      // A pen may hover over the page that a finger moves.
      if (this.#pan.pointerId === pointerId) this.#pan.tool.pointerMove(pointer);
      return;
    }
    const press = this.#press;
    if (press?.pointerId === pointerId && axisDistance(press.viewer, viewer) >= this.#tapPixels) press.moved = true;
    this.#active?.pointerMove(pointer);
  }

  #pointerUp(pointer: ViewerPointer): void {
    if (!this.#lift(pointer)) return;
    if (this.#isMultiTouch) {
      if (this.#down.size === 0) this.#isMultiTouch = false;
      return;
    }
    if (this.#pan) {
      this.#pan.tool.pointerUp(pointer);
      this.#endPan();
      return;
    }
    const press = this.#press;
    this.#press = null;
    // The button that is let go last needn't be the one that was pressed first.
    if (!press && pointer.button !== 0) return;
    this.#active?.pointerUp(pointer);
    if (press && press.tool === this.#active && this.#isTap(press, pointer)) press.tool?.tap?.(pointer);
  }

  #pointerCancel(pointer: ViewerPointer): void {
    if (!this.#lift(pointer)) return;
    this.#endPress();
    if (this.#down.size === 0) this.#isMultiTouch = false;
  }

  /** Forgets a pointer; false when it was an ignored one. */
  #lift({ pointerId }: ViewerPointer): boolean {
    if (this.#ignored.delete(pointerId)) return false;
    if (this.#penId === pointerId) this.#penId = null;
    this.#down.delete(pointerId);
    return true;
  }

  #isTap({ pointerId, time, viewer, moved }: Press, release: ViewerPointer): boolean {
    const isQuick = release.time - time < this.#tapMs;
    return (
      !moved && pointerId === release.pointerId && isQuick && axisDistance(viewer, release.viewer) < this.#tapPixels
    );
  }

  get #tapPixels(): number {
    return toolOptions(this.events).tapPixels;
  }

  // Panning

  #startPan(pointer: ViewerPointer, byTouch: boolean): void {
    const isTemporary = !(this.#active instanceof PanTool);
    const tool = this.#panTool();
    if (isTemporary) tool.activate(this.#context, this.events);
    this.#pan = { tool, pointerId: pointer.pointerId, isTemporary, byTouch };
    tool.pointerDown(pointer);
  }

  #panTool(): PanTool {
    if (this.#active instanceof PanTool) return this.#active;
    const registered = this.tools.find((tool) => tool instanceof PanTool);
    if (registered) return registered;
    this.#ownPanTool ??= new PanTool({ name: "pan (middle button)" });
    return this.#ownPanTool;
  }

  #endPan(): void {
    const pan = this.#pan;
    this.#pan = null;
    if (!pan?.isTemporary) {
      pan?.tool.cancel();
      return;
    }
    pan.tool.deactivate();
    this.#active?.restoreCursor?.();
  }

  // What the pages show

  /** The active tool's drawing over a page, and the outlines and handles of the markups that it can edit there. */
  overlay(page: number, unitsPerPixel: number): DrawingItem[] {
    const tool = this.#active;
    if (!tool) return [];
    const drawn = tool.overlay(page, unitsPerPixel);
    if (this.shift) return [...shiftItems(this.shift, page, unitsPerPixel), ...drawn];
    const selected = tool.editsSelection
      ? selectionItems(this.#context, { index: page, unitsPerPixel }, this.#previews)
      : [];
    return [...selected, ...drawn];
  }

  /** The edit handle under the pointer that a press would take hold of. */
  handleAt({ page, pdf, view }: ViewerPointer): EditHandle | null {
    if (!this.#active?.editsSelection || page === null || !pdf || !view) return null;
    const shown = handleContextFor(this.#context, { index: page, unitsPerPixel: 1 / view.zoom });
    return shown && handleAt(this.#context.selection.annotations, pdf, shown);
  }

  get #previews(): readonly Annotation[] {
    return this.#active?.previews ?? [];
  }

  /** The markups that a running edit moves as one. */
  get shift(): MarkupShift | null {
    return this.#active?.shift ?? null;
  }

  get previewIds(): ReadonlySet<string> {
    const previews = this.#previews;
    return previews.length === 0 ? NO_IDS : new Set(previews.map(({ id }) => id));
  }

  /** A page's markups as they are to be drawn while an edit is under way. */
  shownOn(page: number, markups: readonly Annotation[]): readonly Annotation[] {
    return withPreviews(page, markups, this.#previews);
  }
}
