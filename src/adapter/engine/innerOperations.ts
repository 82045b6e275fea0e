import type { MarkupRow } from "@app/model/markupRow";
import type { RunRef } from "@app/model/measuring/rules/runRef";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { Preview } from "@app/state/engine-access/operations/lifecycle";
import type { ContinueOffer } from "@app/state/panel-stores/measureStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { LabelUnits } from "@quorvel/measure/geometry/labels";
import type { RectilinearMeasure } from "@quorvel/measure/scales/pdfMeasure";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { LabelDisplay } from "@quorvel/tools/drawing/base/draftLabels";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import type { DrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { MarkupEngine, OpenDrawing } from "./openDrawing";
import type { OpenPreview } from "./openPreview";

/**
 * What the modules of the adapter do for each other and for nobody else. A module that has an interface here, and one
 * among the operations of `MarkupAdapter`, gives both from its one function.
 */

export type EnginePartName = "core" | "measure" | "annotations" | "editing" | "tools" | "viewer" | "text" | "forms";

export interface InnerEngineOperations {
  /** Throws `EngineNotReadyError` for the first part that is missing. */
  requireEngine(...parts: readonly EnginePartName[]): void;
  /** Throws "no drawing is open". */
  needDoc(): OpenDrawing;
  /** The drawing's markup engine; throws when it was not started. */
  mk(open: OpenDrawing): MarkupEngine;
}

export interface InnerLifecycleOperations {
  readWhole(open: OpenDrawing): Promise<Uint8Array>;
  /** A file that has the drawing's markups: for a drawing that is read by ranges a small one made of them. */
  markupSource(open: OpenDrawing): Promise<Uint8Array>;
  previewLabels(preview: Preview, labels: readonly string[]): void;
}

/** What is read of a drawing before it is open. */
export interface ReaderOperations {
  /** Lists and shows the markups of a preview as their pages are read. The answer ends that. */
  listPreviewMarkups(preview: OpenPreview, markupCount: number): () => void;
}

export interface InnerLayerOperations {
  /** Starts reading the layers of the PDF. */
  readPdfLayers(backend: PdfDocument): Promise<OptionalContentConfig | null>;
  /** Works out anew what the layers of the PDF hide. */
  applyLayerHidden(open: OpenDrawing, config: OptionalContentConfig | null): void;
  /** Puts copies on the layers of the markups that they were made from, in the same order. */
  carryLayer(open: OpenDrawing, sourceIds: readonly string[], copies: readonly Annotation[]): void;
  hidingLayerName(id: string): { readonly hiddenByLayer?: string };
  /** Keeps hidden and locked markups from the tools. */
  hideLockedLayers(open: OpenDrawing, store: AnnotationStore): void;
  isHiddenOrLocked(markup: Annotation): boolean;
  /** Nothing hides the markup, and its layer isn't locked. */
  interactive(markup: Annotation): boolean;
  shownBy(markup: Annotation): boolean;
  /** The markups to draw on a page, and the same as they look while some of them are being dragged. */
  drawable(page: PageIndex): readonly Annotation[];
  onSheet(page: PageIndex): readonly Annotation[];
}

export interface InnerRowOperations {
  publishPreview(markups: readonly Annotation[]): void;
  /** Follows the store of the drawing in front. */
  onChange(change: StoreChange): void;
}

export interface InnerExchangeOperations {
  /** What the drawing holds beside markups, as it stands now: page scales, viewports, matchlines, columns. */
  otherElements(open: OpenDrawing): readonly XmlElement[];
  /** Puts that back into a drawing that is shown again. */
  restoreOthers(open: OpenDrawing, elements: readonly XmlElement[]): void;
  /** What other programs are told of a markup's measure. */
  labelRecord(markup: Annotation, target: "xfdf" | "pdf"): RectilinearMeasure | null;
  attachOwnLooks(open: OpenDrawing, appearances: readonly KeptAppearance[]): void;
  reattachOwnLooks(open: OpenDrawing): Promise<void>;
  /** The markup as its layer draws it; null for one that is drawn with the labels. */
  displayed(markup: Annotation): Annotation | null;
  /** Those that aren't drawn from the file's own appearances. */
  withoutOwnLooks(markups: readonly Annotation[]): readonly Annotation[];
}

export interface InnerMarkupEngineOperations {
  /** Makes the engine over the drawing's store and connects it. */
  startMarkup(open: OpenDrawing, viewer: PdfViewer): void;
  /** Once, when the viewer is made. */
  wireViewer(viewer: PdfViewer): void;
  /** Prepares snapping on a page when the tool in hand snaps. */
  warmSnap(page: PageIndex): void;
}

export interface InnerToolOperations extends ToolText {
  makeTool(tool: ToolKind): Tool;
  /** The current style as a tool draws with it. */
  engineStyle(tool: ToolKind): DrawStyle;
  registerTool(tool: ToolKind): void;
  /** Selecting and panning, which are always there. */
  registerTools(): void;
  /** True when a snap switch is on. */
  anySnap(): boolean;
}

export interface InnerLabelOperations {
  /** The units of a measuring tool's live figures. */
  toolDisplay(): LabelDisplay & ((worldUnit: LengthUnit) => LabelUnits | null);
  syncToolDisplay(): void;
  /** The rises of a new perimeter, in metres. */
  risesFor(markup: Annotation): readonly number[] | null;
  /** What people type for the tool in hand is in feet, not in metres, whatever the scale where they draw. */
  typesFeet(): boolean;
}

export interface InnerPageScaleOperations {
  /** Measurements that were drawn before the file had told of its scales get those. */
  scaleWaiting(): void;
  /** By the own scale of the saved tool in hand. */
  chestSettings(page: PageIndex): MeasureSettings | null;
  /** Asks whether measurements follow their page, where one of these has brought another scale along. */
  askAboutScale(markups: readonly Annotation[]): void;
}

export interface InnerMatchlineOperations {
  /** Goes to the other sheet when a marker was selected. */
  matchlineMarkerPicked(selectedIds: readonly string[]): void;
  /**
   * For a new length that ends at a matchline: how it could go on. Lines are kept from left to right: `isReversed` tells
   * that this one was drawn the other way.
   */
  matchlineOffer(markup: Annotation, isReversed: boolean): ContinueOffer | null;
  /** The run that a new length is a part of. */
  runTagFor(markup: Annotation): RunRef;
  /** Writes each part's share of its run into the labels. */
  scheduleRunLabels(rows: readonly MarkupRow[]): void;
}

export interface InnerPagePictureOperations {
  markThumbs(pageNumbers: Iterable<PageNumber>): void;
  markAllThumbs(): void;
  cancelThumbMarks(): void;
}

/** What happens to a markup that a tool has just made. */
export interface CreationOperations {
  /** The markup as it is to be stored; null refuses it. */
  beforeAdd(markup: Annotation, tool: Tool): Annotation | null;
  afterAdd(markup: Annotation): void;
  /** True when a free text was opened for typing. */
  editTextAt(pointer: ViewerPointer): boolean;
  /** As `editTextAt`, for the only markup that is selected. */
  editSelectedText(): boolean;
  /** Keeps a text that is being typed. */
  endTextEdit(): void;
  /** A save is about to take the markups: they have all that was typed and drawn so far, and the person goes on. */
  keepInput(): void;
}

export interface InnerOperations
  extends InnerEngineOperations,
    InnerLifecycleOperations,
    ReaderOperations,
    InnerLayerOperations,
    InnerRowOperations,
    InnerExchangeOperations,
    InnerMarkupEngineOperations,
    InnerToolOperations,
    InnerLabelOperations,
    InnerPageScaleOperations,
    InnerMatchlineOperations,
    InnerPagePictureOperations,
    CreationOperations {}
