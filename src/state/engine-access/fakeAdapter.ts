import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeScale } from "@quorvel/measure/scales/scale";
import { type Drawing, makeDrawing, newPageIds } from "../drawing/drawing";
import { frontDrawing, setFrontDrawing } from "../drawing/front";
import type { SavePicture } from "../drawing/savePicture";
import type { MarkupAdapter } from "./markupAdapter";

const NO_BYTES = new Uint8Array();

function drawingInFront(): Drawing {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("no drawing is open");
  return drawing;
}

function pictureInFront(): SavePicture {
  const drawing = drawingInFront();
  const { token, bytes, file, store, changes } = drawing;
  return { drawing, token, bytes: bytes ?? file ?? NO_BYTES, markups: store.all(), options: {}, changes };
}

const nothing = () => {};
const later = async () => {};
const none = () => null;
const no = () => false;
const zero = () => 0;
const emptyList = () => [];

/**
 * An adapter without an engine, for tests. Drawings open, come to the front and are left; everything else answers as if
 * there were nothing to tell. `overrides` take the place of single operations.
 */
export function fakeAdapter(overrides: Partial<MarkupAdapter> = {}): MarkupAdapter {
  const adapter: MarkupAdapter = {
    mount: nothing,
    unmount: nothing,
    engineHandles: none,
    requireMarkupEngine() {
      throw new Error("Open a drawing first.");
    },
    trackBackgroundWork: nothing,
    hasBackgroundWork: no,
    settleBackgroundWork: later,
    asOneHistoryStep: (change) => change(),
    groupRootId: (id) => id,
    withoutDataKeys: none,
    statusDataKeys: emptyList,
    markupComments: emptyList,
    toolsJustHandledKey: no,

    async showDrawing(drawing, turn) {
      setFrontDrawing(drawing, turn);
    },
    openAhead: later,
    prepareDrawing: async () => nothing,
    dropFirstBytes: nothing,
    async leaveDrawing(turn) {
      setFrontDrawing(null, turn);
    },
    async open(bytes, name, turn, { id, token, seen, page, view, isBehind } = {}) {
      const drawing = makeDrawing({ id, name, bytes, token, seen, page, view, pageIds: newPageIds(1) });
      if (isBehind && frontDrawing()) return drawing;
      await adapter.leaveDrawing(turn);
      await adapter.showDrawing(drawing, turn);
      return drawing;
    },
    openLazyFile: async () => null,
    close: (turn) => adapter.leaveDrawing(turn),
    openFilePreview: async () => ({ pages: [], bytes: async () => NO_BYTES }),
    openPreview: async () => ({ pages: [], bytes: async () => NO_BYTES }),
    documentBytes: () => frontDrawing()?.bytes ?? null,
    documentFile: () => frontDrawing()?.file ?? null,
    readDocumentBytes: async () => frontDrawing()?.bytes ?? null,
    isDocumentBytes: (bytes) => frontDrawing()?.bytes === bytes,
    documentVersion: zero,
    setDocumentBytes(bytes) {
      drawingInFront().bytes = bytes;
    },
    pageBoxes: none,
    readerSpace: none,
    publishForms: nothing,
    setLayout: nothing,
    rotate: nothing,

    takeSavePicture: async () => pictureInFront(),
    savePdfAppend: async () => null,
    savePdfReport: async () => ({ bytes: NO_BYTES, breaks: [] }),
    savePdfParts: async () => ({ parts: [NO_BYTES], breaks: [] }),
    savePdf: async () => NO_BYTES,
    savePlainPdf: async () => NO_BYTES,
    savePlainReport: async () => ({ bytes: NO_BYTES }),
    savedSource: async () => null,
    signedUpdate: async () => null,
    hiddenMarkupCount: zero,
    hiddenMarkupIds: () => new Set(),
    leftOutStaysSigned: no,
    protection: none,
    lockBytes: async (bytes) => bytes,
    lockUpdate: none,
    signedBytes: none,

    importPdfMarkups: async () => 0,
    importXfdf: async () => 0,
    replaceMarkups: async () => 0,
    readXfdfForDocument: (xfdf) => readXfdf(xfdf),
    exportXfdf: () => "",
    exportXfdfInSlices: async () => "",
    xfdfForOthers: async (xfdf) => xfdf,
    elementsBesideMarkups: () => [],

    setLayers: nothing,
    setHiddenMarkups: nothing,
    setPdfLayerVisible: nothing,
    forgetSwitchedLayers: nothing,
    showsHiddenLayers: no,
    layerHiddenMarkups: () => new Set(),
    drawnOnSheet: (id) => frontDrawing()?.store.has(id) ?? false,

    publish: nothing,
    select: nothing,

    annotationStore: () => frontDrawing()?.store ?? null,
    updateMarkups: nothing,
    markupWithEdit: (markup) => markup,
    addReply: nothing,
    deleteReply: nothing,
    toggleReaction: nothing,
    deleteSelected: zero,
    duplicateSelected: zero,
    groupSelected: zero,
    ungroupSelected: no,
    copySelected: zero,
    paste: zero,
    undo: nothing,
    redo: nothing,
    selectionMayEdit: () => true,
    markupDragging: no,
    prepareIncomingMarkup: (markup) => markup,

    editMarkupStyles: nothing,
    turnSelection: zero,
    rotateSelectionAround: zero,

    installClipboard: () => nothing,
    copyMarkups: nothing,
    pasteFromClipboard: nothing,
    pasteByKey: nothing,
    placeImageAsStamp: later,
    pasteText: nothing,

    snapToDrawing: none,
    highlightBox: nothing,
    finishHalfDrawn: nothing,
    isHalfDrawn: no,

    setTool: nothing,
    setSnap: nothing,
    refreshActiveMeasureTool: nothing,
    cancelCalibration: nothing,

    startPlacingSavedTool: no,
    pasteMarkupsFromPdf: emptyList,
    addChestTag: none,
    setChestTagText: none,
    addChestSymbol: emptyList,

    relabel: none,
    draftLabel: (draft) => draft,
    labelWithCurrentUnits: (markup) => markup,

    setPageScale: nothing,
    relabelPrecision: zero,
    relabelUnits: zero,
    rescaleMeasurements: zero,
    settingsFor: () => null,
    scaleIn: () => null,
    settingsForPage: () => ({ scale: makeScale(1, "mm", 1, "mm"), precision: { display: "decimal", places: 2 } }),
    onGroundMap: no,
    refreshGroundLabels: zero,

    placeMatchlineMarkers: zero,
    rebuildMatchlineMarkers: zero,
    renameMatchlineMarkers: nothing,
    endRun: nothing,
    currentTakeoff: none,

    moveMarkupPages: nothing,
    setAsidePages: none,
    canMovePagesInPlace: no,
    remapPagesInPlace: no,
    goTo: nothing,
    goToPoint: nothing,
    setZoom: nothing,
    zoomBy: nothing,
    fit: nothing,
    clientToPdf: none,
    pdfToClient: none,
    pdfSpanClientRect: none,
    edgeScrollDrag: none,
    textInRect: async () => "",

    selectionClientRect: none,
    selectionHandlesClientRects: emptyList,
    noScaleLabelClientRects: emptyList,
    selectedCountSymbol: none,
    selectedMixed: none,
    noteAtClient: none,
    showGuideLine: nothing,
    pickInPreview: nothing,
    search: async () => [],
    showHit: nothing,

    renderPageGray49: async () => null,
    renderThumbnail: later,
    addCountMarks49: zero,
    addCsvNotes58: emptyList,

    ...overrides,
  };
  return adapter;
}
