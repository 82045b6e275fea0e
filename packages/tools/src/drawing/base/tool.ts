import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Emitter } from "@quorvel/core/events/emitter";
import type { PageGeometry, PageRotation, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { MarkupHistory } from "../../editing/markupHistory";
import type { MarkupSelection } from "../../selection/markupSelection";
import type { SnapHit } from "../../snapping/pageSnapper";
import type { DrawStyle, DrawStylePatch } from "../defaults/drawStyle";

export type ToolSnapHit = Pick<SnapHit, "kind" | "point">;

/** What the tools of one open drawing work with. Pages count from 0. */
export interface ToolContext {
  readonly store: AnnotationStore;
  readonly selection: MarkupSelection;
  readonly history?: MarkupHistory;
  readonly scales: ScaleRegistry;
  readonly snapper?: { snap(page: number, point: Point, radius: number): ToolSnapHit | null };
  readonly pageCount: number;
  page(index: number): PageGeometry | null;
  /** How far the person has turned the view, beyond what the pages are turned. */
  readonly viewerRotation?: PageRotation;
  /** The author of new markups. */
  readonly currentUser: string | null;
  readonly idGenerator: () => string;
  readonly clock: () => number;
  requestRedraw(page: number): void;
  /** Takes a CSS cursor name. */
  setCursor(cursor: string): void;
  scrollBy?(dx: number, dy: number): void;
  /** Told of the copies of these markups, in the same order. */
  copied?(originals: readonly string[], copies: readonly Annotation[]): void;
  /** Told when somebody drags or pushes what is selected, and nothing of it may be moved. */
  notMoved?(): void;

  /** The quads of a text markup once the end of its text range has moved to the point. */
  markupRange?(markup: Annotation, end: "start" | "end", point: Point): readonly Quad[] | null;
  /** Settles when the text of the markup's page is loaded; null when it is. */
  markupRangePending?(markup: Annotation): Promise<unknown> | null;

  /** Null where the direction of a text markup can't be told. */
  textDirection?(markup: Annotation): "ltr" | "rtl" | null;
  /** The measured markup whose label is under the pointer, if it is selected beside others: a label alone moves by itself. */
  labelledAt?(pointer: ViewerPointer): Annotation | null;
  /** The corners of the caption that a measured line shows. */
  drawnCaption?(markup: Annotation, zoom: number): Quad | null;
  /** The outline of the caption that a measured area shows. */
  drawnAreaCaption?(markup: Annotation, zoom: number): readonly Point[] | null;
  allowRotation?(): boolean;
}

/** Markups that move as one, because there are too many to draw each of them anew for every step. */
export interface MovingMarkups {
  /** As they were before. */
  readonly markups: readonly Annotation[];
  readonly ids: ReadonlySet<string>;
  readonly page: number;
  readonly bounds: Rect;
}

export interface MarkupShift {
  /** The same for the whole drag. */
  readonly moving: MovingMarkups;
  readonly by: Point;
}

export interface ToolEvents {
  "draft-started": { readonly tool: Tool; readonly draft: Annotation };
  /** The draft is null when it ends. */
  "draft-changed": { readonly tool: Tool; readonly draft: Annotation | null };
  "snap-changed": { readonly page: number | null; readonly hit: ToolSnapHit | null };
  "annotation-added": { readonly tool: Tool; readonly annotation: Annotation };
  /** A measuring tool found no scale for the page. */
  "scale-required": { readonly tool: Tool; readonly page: number };
  "calibration-measured": {
    readonly tool: Tool;
    readonly page: number;
    readonly start: Point;
    readonly end: Point;
    /** Page units. */
    readonly lengthPoints: number;
  };
  "tool-changed": { readonly tool: Tool | null; readonly previous: Tool | null };
}

/** One per tool manager, shared with its tools. */
export type ToolEmitter = Emitter<ToolEvents>;

/** What a tool manager asks of its tools. `DrawingTool` offers all of it; tools that draw no markups may offer less. */
export interface Tool {
  readonly name: string;
  readonly style: DrawStyle;
  /** The markup that is being drawn. */
  readonly draft: Annotation | null;
  /** True from the first press of a drawing until it is finished or cancelled, also while there is no draft yet. */
  readonly inProgress?: boolean;
  /** Null while the tool isn't active. */
  readonly context: ToolContext | null;
  setStyle(patch: DrawStylePatch): void;
  activate(context: ToolContext, events: ToolEmitter): void;
  deactivate(): void;
  cancel(): void;
  pointerDown(pointer: ViewerPointer): void;
  pointerMove(pointer: ViewerPointer): void;
  pointerUp(pointer: ViewerPointer): void;
  overlay(page: number, unitsPerPixel: number): DrawingItem[];

  /** A short click, told after its `pointerUp`. */
  tap?(pointer: ViewerPointer): void;
  /** The press that is down turned out to be none. What was drawn before it stays; without this, all of it is cancelled. */
  takeBackPress?(): void;
  doubleClick?(pointer: ViewerPointer): void;
  contextMenu?(pointer: ViewerPointer): void;
  /** True when the key was used. */
  keyDown?(key: ViewerKey): boolean;
  restoreCursor?(): void;
  /** The markups as a running edit shows them. */
  readonly previews?: readonly Annotation[];
  /** What a running edit moves as one; there are no previews then. */
  readonly shift?: MarkupShift | null;
  /** The selected markups show outlines and handles under this tool. */
  readonly editsSelection?: boolean;
  /** False keeps the viewer from scrolling when a drag reaches its edge. */
  readonly autoScroll?: boolean;
  /** Settles when the latest release has been dealt with, where that may take a while. */
  readonly whenIdle?: Promise<void>;
  /** The measure settings of a tool that has its own. */
  readonly settings?: MeasureSettings | null;
}
