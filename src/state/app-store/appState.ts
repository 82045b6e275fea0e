import type { MeasureChoice, SavedTool } from "@app/model/saved-tools/savedTool";
import { loadSavedTools } from "@app/model/saved-tools/savedToolStorage";
import { type ToolStyle, type ToolStyles, toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { loadToolStyles } from "@app/model/saved-tools/toolStyleStorage";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { SnapKind } from "@quorvel/tools/snapping/pageGeometryIndex";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";
import { keptAuthor, keptProfile } from "../../model/hub/person";
import { browserStorage } from "../../model/keptSetting";
import type { MarkupRow } from "../../model/markupRow";
import type { ViewportRow } from "../panel-stores/measureStore";

/** What the interface draws the open drawing from. */
export interface AppState {
  readonly engine: { readonly checked: boolean; readonly parts: readonly EnginePart[] };
  readonly doc: DocState;
  readonly page: PageNumber;
  /** 1 is 100 %. */
  readonly zoom: number;
  /** By how many degrees the person has turned the view. */
  readonly viewTurn: number;
  readonly tool: ToolKind;
  /** Of the current tool. */
  readonly style: ToolStyle;
  readonly toolStyles: ToolStyles;
  readonly measure: MeasureChoice;
  /** Given to new markups, like the layer and the author. */
  readonly subject: string;
  readonly layer: string;
  readonly author: string;
  readonly activeSavedTool: string | null;
  readonly snap: SnapModes;
  readonly markups: readonly MarkupRow[];
  /** Those of the drawing's file may still come. */
  readonly areMarkupsAwaited: boolean;
  /** Ids of markups. */
  readonly selection: readonly string[];
  readonly layers: readonly MarkupLayer[];
  readonly pdfLayers: readonly PdfLayer[];
  readonly scales: PageScales;
  /**
   * Those that are still to come, also in place of these: for views alone, since so far the drawing doesn't have them. While
   * they are unknown, no view tells the scale, nor that there is none. Null once all are there.
   */
  readonly comingScales: ComingScales | "unknown" | null;
  /** World to page, of the scales in use whose two sides share a unit. */
  readonly scaleRatios: readonly number[];
  readonly calibration: Calibration | null;
  readonly search: SearchState;
  readonly history: UndoState;
  /** Whether the drawing in front is unsaved: a copy, for views alone, that follows the drawing's count of changes. */
  readonly dirty: boolean;
  readonly savedTools: readonly SavedTool[];
  readonly savedToolsError: string | null;
  readonly formFields: readonly FormFieldRow[];
  readonly ribbon: RibbonTab;
  readonly layout: ViewMode;
  readonly panels: PanelState;
  /** The name of the one popup that is open. */
  readonly popup: string | null;
  readonly snapIndicator: { readonly kind: SnapKind } | null;
  readonly toast: Toast | null;
}

export interface EnginePart {
  readonly name: string;
  readonly ready: boolean;
  readonly detail: string;
}

export type DocPhase = "empty" | "loading" | "preview" | "ready" | "error";

export interface DocState {
  readonly phase: DocPhase;
  readonly name: string;
  /** A sentence, in phase "error" alone. */
  readonly error: string | null;
  readonly pages: readonly SheetRecord[];
  /** Set while a local file is previewed. */
  readonly localPreview?: boolean;
}

/** A page as it is shown: its crop box, turned. */
export interface SheetRecord {
  readonly number: PageNumber;
  readonly width: number;
  readonly height: number;
  readonly label: string;
}

export type SnapModes = { readonly [kind in SnapKind]: boolean };

export interface MarkupLayer {
  readonly name: string;
  readonly visible: boolean;
  readonly locked: boolean;
  /** A person added it to the drawing in front, which keeps it before anything is on it. Files hold this name. */
  readonly made?: boolean;
}

/** A layer of the PDF, or the heading of a group of them. */
export interface PdfLayer {
  readonly id: string;
  readonly name: string;
  readonly visible: boolean;
  readonly locked?: true;
  readonly group?: true;
  readonly depth?: number;
  readonly parent?: string;
}

export interface ComingScales {
  /** The only page that they are known of; null when they are those of all pages. */
  readonly page: PageNumber | null;
  readonly scales: PageScales;
  readonly viewports: readonly ViewportRow[];
}

export interface PageScales {
  readonly [page: PageNumber]: DrawingScale;
}

export interface Calibration {
  readonly page: PageNumber;
  /** Times the page's user unit. */
  readonly lengthPdf: number;
  readonly start: Point;
  readonly end: Point;
}

export interface SearchChoices {
  readonly caseSensitive: boolean;
  readonly wholeWord: boolean;
  readonly wildcard: boolean;
  readonly tag: boolean;
}

export interface SearchState extends SearchChoices {
  readonly open: boolean;
  readonly query: string;
  readonly hits: readonly TextHit[];
  /** -1 without hits. */
  readonly current: number;
  readonly busy: boolean;
  /** How many pages the running search has gone through. */
  readonly pagesSearched: number;
  /** False until the query was looked for in the drawing as it is now: without hits nothing is known yet. */
  readonly isAnswered: boolean;
  readonly error: string | null;
}

/** A hit of the text search as the interface lists it. */
export interface TextHit {
  readonly page: PageNumber;
  /** Its place among all hits, from 0. */
  readonly index: number;
  readonly text: string;
  /** Missing when the page's text could not be read again. */
  readonly context?: HitWords;
}

/** A hit between the words around it. `clipped` tells that there are more of them. */
export interface HitWords {
  readonly before: string;
  readonly match: string;
  readonly after: string;
  readonly clippedStart: boolean;
  readonly clippedEnd: boolean;
}

export interface UndoState {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
}

export interface FormFieldRow {
  readonly name: string;
  readonly type: string;
  readonly value: string;
  readonly page: PageNumber;
  readonly required: boolean;
}

export type RibbonTab =
  "view" | "annotate" | "shapes" | "insert" | "measure" | "redact" | "edit" | "fillsign" | "forms";

export type LeftPanel =
  "thumbnails" | "bookmarks" | "attachments" | "layers" | "objects" | "tools" | "stamps" | "style";
export type RightPanel = "notes" | "search" | "forms" | "quantities" | "redaction" | "signatures";

export interface PanelState {
  readonly left: LeftPanel | null;
  readonly right: RightPanel | null;
  readonly notesWide: boolean;
  readonly scale: boolean;
}

export interface Toast {
  /** Grows with each toast. */
  readonly id: number;
  readonly text: string;
  readonly kind: "info" | "error";
  readonly action?: ToastAction;
}

export interface ToastChoice {
  readonly label: string;
  readonly run: () => void;
  /** For work that goes on, or news that can wait: the message stays until `endOffer`, or until another comes. */
  readonly lasts?: true;
}

export interface ToastMenu {
  readonly label: string;
  readonly items: readonly ToastChoice[];
  /** Stays until one is picked, and comes back after other messages: see `askUntilAnswered`. */
  readonly comesBack?: true;
}

/** A button, or one that opens a menu. */
export type ToastAction = ToastChoice | ToastMenu;

const NO_AUTHOR = "Reviewer";

export const EMPTY_DOC: DocState = Object.freeze({ phase: "empty", name: "", error: null, pages: [] });

/** The record at start, with what the browser keeps for the user. */
export function startState(): AppState {
  const toolStyles = loadToolStyles();
  const saved = loadSavedTools(browserStorage());
  return {
    engine: { checked: false, parts: [] },
    doc: EMPTY_DOC,
    page: 1,
    zoom: 1,
    viewTurn: 0,
    tool: "select",
    style: toolStyleFor(toolStyles, "select"),
    toolStyles,
    measure: { units: "metric", precision: 2 },
    subject: "",
    layer: "Markups",
    author: keptAuthor.get() || keptProfile.get().name.trim() || NO_AUTHOR,
    activeSavedTool: null,
    snap: { endpoint: true, midpoint: true, intersection: true, online: true },
    markups: [],
    areMarkupsAwaited: false,
    selection: [],
    layers: [{ name: "Markups", visible: true, locked: false }],
    pdfLayers: [],
    scales: {},
    comingScales: null,
    scaleRatios: [],
    calibration: null,
    search: {
      ...{ open: false, query: "", caseSensitive: false, wholeWord: false, wildcard: false, tag: false },
      ...{ hits: [], current: -1, busy: false, pagesSearched: 0, isAnswered: false, error: null },
    },
    history: { canUndo: false, canRedo: false },
    dirty: false,
    savedTools: saved.ok ? saved.tools : [],
    savedToolsError: saved.ok ? null : saved.reason,
    formFields: [],
    ribbon: "annotate",
    layout: "continuous",
    panels: { left: null, right: null, notesWide: false, scale: false },
    popup: null,
    snapIndicator: null,
    toast: null,
  };
}
