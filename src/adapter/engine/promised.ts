/*
 * Fills groups of adapter operations with one shared function, `notBuilt`, so that an adapter can
 * be put together before its modules exist. Each record is typed by what it has to offer: an
 * interface of the app, an inner one from `innerOperations`, or both joined. The compiler
 * therefore reports a required name that is missing or one that is misspelt. The records hold no
 * state and don't refer to one another, so their order is free. Testing whether an operation
 * exists says nothing about whether it works, since the property is there either way.
 */
import type { ClipboardOperations } from "@app/state/engine-access/operations/clipboard";
import type { EditOperations } from "@app/state/engine-access/operations/edits";
import type { ExchangeOperations } from "@app/state/engine-access/operations/exchange";
import type { LabelOperations } from "@app/state/engine-access/operations/labels";
import type { LayerOperations } from "@app/state/engine-access/operations/layers";
import type { MarkupEngineOperations } from "@app/state/engine-access/operations/markupEngine";
import type { MatchlineOperations } from "@app/state/engine-access/operations/matchlines";
import type { PagePictureOperations } from "@app/state/engine-access/operations/pagePictures";
import type { PageScaleOperations } from "@app/state/engine-access/operations/pageScales";
import type { PagingOperations } from "@app/state/engine-access/operations/paging";
import type { RowOperations } from "@app/state/engine-access/operations/rows";
import type { SavedToolShapeOperations } from "@app/state/engine-access/operations/savedToolShapes";
import type { SavingOperations } from "@app/state/engine-access/operations/saving";
import type { SelectionAndSearchOperations } from "@app/state/engine-access/operations/selectionAndSearch";
import type { StyleOperations } from "@app/state/engine-access/operations/styles";
import type { TakeoffOperations } from "@app/state/engine-access/operations/takeoff";
import type { ToolOperations } from "@app/state/engine-access/operations/tools";
import { notBuilt } from "@quorvel/core/notBuilt";
import type {
  CreationOperations,
  InnerExchangeOperations,
  InnerLabelOperations,
  InnerLayerOperations,
  InnerMarkupEngineOperations,
  InnerMatchlineOperations,
  InnerPagePictureOperations,
  InnerPageScaleOperations,
  InnerRowOperations,
  InnerToolOperations,
  ReaderOperations,
} from "./innerOperations";

/**
 * What modules of the adapter will offer: everything type-checks and starts, only a call fails. Whoever builds a module
 * takes its record away here, and puts the module's function in its place in `index.ts`.
 */

export const savingPromises: SavingOperations = {
  takeSavePicture: notBuilt,
  savePdfAppend: notBuilt,
  savePdfReport: notBuilt,
  savePdfParts: notBuilt,
  savePdf: notBuilt,
  savePlainPdf: notBuilt,
  savedSource: notBuilt,
  signedUpdate: notBuilt,
  hiddenMarkupCount: notBuilt,
  hiddenMarkupIds: notBuilt,
  leftOutStaysSigned: notBuilt,
  protection: notBuilt,
  lockBytes: notBuilt,
  lockUpdate: notBuilt,
  signedBytes: notBuilt,
};

/**
 * The joined type demands the operations of both interfaces in one record, so a module that takes
 * over here has to supply the inner ones as well as those of the app.
 */
export const exchangePromises: ExchangeOperations & InnerExchangeOperations = {
  importPdfMarkups: notBuilt,
  importXfdf: notBuilt,
  replaceMarkups: notBuilt,
  readXfdfForDocument: notBuilt,
  exportXfdf: notBuilt,
  otherElements: notBuilt,
  restoreOthers: notBuilt,
  labelRecord: notBuilt,
  attachOwnLooks: notBuilt,
  reattachOwnLooks: notBuilt,
  displayed: notBuilt,
  withoutOwnLooks: notBuilt,
};

/**
 * Operations of both interfaces stand side by side without a mark. Which side an entry belongs to
 * can be seen only in the interfaces, so look there before changing a signature.
 */
export const layerPromises: LayerOperations & InnerLayerOperations = {
  setLayers: notBuilt,
  setHiddenMarkups: notBuilt,
  setPdfLayerVisible: notBuilt,
  layerHiddenMarkups: notBuilt,
  drawnOnSheet: notBuilt,
  readPdfLayers: notBuilt,
  applyLayerHidden: notBuilt,
  carryLayer: notBuilt,
  hidingLayerName: notBuilt,
  hideLockedLayers: notBuilt,
  isHiddenOrLocked: notBuilt,
  interactive: notBuilt,
  shownBy: notBuilt,
  drawable: notBuilt,
  onSheet: notBuilt,
};

/**
 * Handing `onChange` over as a listener succeeds while it comes from here; the failure shows once
 * somebody calls it.
 */
export const rowPromises: RowOperations & InnerRowOperations = {
  publish: notBuilt,
  select: notBuilt,
  publishPreview: notBuilt,
  onChange: notBuilt,
};

/**
 * A helper can't simply be added here: an object literal with a name that `EditOperations` lacks
 * doesn't type-check.
 */
export const editPromises: EditOperations = {
  annotationStore: notBuilt,
  updateMarkups: notBuilt,
  addReply: notBuilt,
  deleteReply: notBuilt,
  toggleReaction: notBuilt,
  deleteSelected: notBuilt,
  duplicateSelected: notBuilt,
  groupSelected: notBuilt,
  ungroupSelected: notBuilt,
  copySelected: notBuilt,
  paste: notBuilt,
  undo: notBuilt,
  redo: notBuilt,
  selectionMayEdit: notBuilt,
  markupDragging: notBuilt,
  prepareIncomingMarkup: notBuilt,
  exportMarkupRecords: notBuilt,
  applyMarkupRecords: notBuilt,
};

/**
 * The written type matters: callers see the parameters and results of `StyleOperations`, not those
 * of `notBuilt`.
 */
export const stylePromises: StyleOperations = {
  editMarkupStyles: notBuilt,
  turnSelection: notBuilt,
  rotateSelectionAround: notBuilt,
};

export const clipboardPromises: ClipboardOperations = {
  installClipboard: notBuilt,
  copyMarkups: notBuilt,
  pasteFromClipboard: notBuilt,
  pasteByKey: notBuilt,
  placeImageAsStamp: notBuilt,
  pasteText: notBuilt,
};

/**
 * Taking away a single required entry leaves the joined type unfulfilled, so a module that is
 * built in steps needs a narrower type here for the rest.
 */
export const markupEnginePromises: MarkupEngineOperations & InnerMarkupEngineOperations = {
  snapToDrawing: notBuilt,
  highlightBox: notBuilt,
  startMarkup: notBuilt,
  wireViewer: notBuilt,
  warmSnap: notBuilt,
};

/**
 * All entries are the same function object: `registerTool === registerTools` holds here, so
 * comparing them tells nothing.
 */
export const toolPromises: ToolOperations & InnerToolOperations = {
  setTool: notBuilt,
  setSnap: notBuilt,
  refreshActiveMeasureTool: notBuilt,
  cancelCalibration: notBuilt,
  makeTool: notBuilt,
  engineStyle: notBuilt,
  registerTool: notBuilt,
  registerTools: notBuilt,
  anySnap: notBuilt,
  quadsBetween: notBuilt,
};

export const savedToolShapePromises: SavedToolShapeOperations = {
  startPlacingSavedTool: notBuilt,
  pasteMarkupsFromPdf: notBuilt,
  addChestTag: notBuilt,
  setChestTagText: notBuilt,
  addChestSymbol: notBuilt,
};

/**
 * No entry answers with an empty label or a default, so a caller can't mistake an operation that
 * isn't built for one that has nothing to show.
 */
export const labelPromises: LabelOperations & InnerLabelOperations = {
  relabel: notBuilt,
  labelWithCurrentUnits: notBuilt,
  draftLabel: notBuilt,
  toolDisplay: notBuilt,
  syncToolDisplay: notBuilt,
  risesFor: notBuilt,
};

/**
 * `settingsForPage` and `settingsFor` are separate entries despite their similar names, and each
 * has to be replaced on its own.
 */
export const pageScalePromises: PageScaleOperations & InnerPageScaleOperations = {
  setPageScale: notBuilt,
  relabelPrecision: notBuilt,
  relabelUnits: notBuilt,
  rescaleMeasurements: notBuilt,
  settingsForPage: notBuilt,
  onGroundMap: notBuilt,
  refreshGroundLabels: notBuilt,
  settingsFor: notBuilt,
  chestSettings: notBuilt,
};

export const matchlinePromises: MatchlineOperations & InnerMatchlineOperations = {
  placeMatchlineMarkers: notBuilt,
  rebuildMatchlineMarkers: notBuilt,
  matchlineMarkerPicked: notBuilt,
  matchlineOffer: notBuilt,
  runTagFor: notBuilt,
  scheduleRunLabels: notBuilt,
};

/**
 * Even a single operation has its own record, so it can go as a whole together with its type
 * import.
 */
export const takeoffPromises: TakeoffOperations = {
  currentTakeoff: notBuilt,
};

/**
 * `TestScreen` asks `pdfToClient` for the place of each mouse event, so while an adapter takes it
 * from here, clicks and drags in tests fail before an event is sent.
 */
export const pagingPromises: PagingOperations = {
  moveMarkupPages: notBuilt,
  setAsidePages: notBuilt,
  remapPagesInPlace: notBuilt,
  goTo: notBuilt,
  goToPoint: notBuilt,
  setZoom: notBuilt,
  zoomBy: notBuilt,
  fit: notBuilt,
  clientToPdf: notBuilt,
  pdfToClient: notBuilt,
  pdfSpanClientRect: notBuilt,
  edgeScrollDrag: notBuilt,
  textInRect: notBuilt,
};

/**
 * This `search` is not the one of an `OpenPreview`, which is a function of that record and can be
 * null.
 */
export const selectionAndSearchPromises: SelectionAndSearchOperations = {
  selectionClientRect: notBuilt,
  selectionHandlesClientRects: notBuilt,
  noScaleLabelClientRects: notBuilt,
  selectedCountSymbol: notBuilt,
  selectedMixed: notBuilt,
  noteAtClient: notBuilt,
  showGuideLine: notBuilt,
  pickInPreview: notBuilt,
  search: notBuilt,
  showHit: notBuilt,
};

/**
 * The digits at the end of some names belong to the interface, so renaming an entry here alone
 * doesn't compile.
 */
export const pagePicturePromises: PagePictureOperations & InnerPagePictureOperations = {
  renderPageGray49: notBuilt,
  renderThumbnail: notBuilt,
  addCountMarks49: notBuilt,
  addCsvNotes58: notBuilt,
  markThumbs: notBuilt,
  markAllThumbs: notBuilt,
  cancelThumbMarks: notBuilt,
};

/**
 * Typed by an inner interface alone, so these signatures are settled in `innerOperations` and not
 * in the app's operations.
 */
export const creationPromises: CreationOperations = {
  beforeAdd: notBuilt,
  afterAdd: notBuilt,
  editTextAt: notBuilt,
  endTextEdit: notBuilt,
};

export const readerPromises: ReaderOperations = {
  listPreviewMarkups: notBuilt,
};
