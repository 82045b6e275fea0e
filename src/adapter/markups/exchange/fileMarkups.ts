/*
 * Takes the annotations that a PDF holds into the store of the drawing in front. Reading and
 * preparing them spans many awaits in which the person can draw, delete or change drawings, so
 * importPdfMarkups checks again that the same drawing is in front, and held ids are filtered out
 * twice. takeMarkups then applies everything without an await. The state in ownMarkups guards the
 * whole: "read" ends a call at once, while "failed" lets a later one try again. Where wasRead
 * holds, the run is about added pages, and layers, units and other elements of the file are left
 * alone.
 */
import { labelPrecisionOf } from "@app/model/measuring/measurementLabels";
import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { FoundLook } from "@app/state/drawing/drawing";
import type { ExchangeOperations } from "@app/state/engine-access/operations/exchange";
import { measureAsDrawing, unitsOf } from "@app/state/labelUnits";
import { MARKUP_DATA_KEYS, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { withCommentApart } from "@quorvel/annotations/model/operations/labelAndComment";
import { withDecisions } from "@quorvel/annotations/model/reviewData";
import type { PdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdfTree, type XfdfContents } from "@quorvel/annotations/xfdf/documents";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { isLabelUnitChoice } from "@quorvel/measure/geometry/labels";
import { awaitFirstPaint } from "../../documents/lifecycle/awaitFirstPaint";
import { keepGeoMeasures } from "../../documents/lifecycle/geoMeasures";
import { stampOwnLook } from "../../documents/readers/ownLook";
import { noteAsRead, wasRead } from "../../documents/saving/asRead";
import { noteMeasured } from "../../documents/saving/pageViewports";
import { isUnannotated } from "../../documents/saving/written";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { publishInPieces } from "../rows/publishing";
import { addElements, layersIn } from "./drawingElements";
import { preparedMarkups, slicePause } from "./incomingMarkups";
import { onHiddenLayers } from "./joinedLayers";
import { switchLayers } from "./layerStates";
import { addMissingLayers } from "./markupLayerNames";
import { appearancesOf } from "./ownLooks";

/** Reads the markups that a drawing's file brought along. */
export function fileMarkupOperations(adapter: Adapter): Pick<ExchangeOperations, "importPdfMarkups"> {
  const { state } = adapter;
  return {
    async importPdfMarkups() {
      const open = state.doc;
      if (!open?.mk || open.drawing.ownMarkups === "read") return 0;
      const { drawing } = open;
      const isInFront = () => state.doc === open;
      try {
        // The pages appear first; without a viewer there is no paint to wait for.
        if (state.viewer) await awaitFirstPaint(state.viewer);
        if (!isInFront()) return 0;
        const { readPdfAnnotations } = await import("@quorvel/annotations/pdf/reading/readPdfAnnotations");
        const read = await readPdfAnnotations(await adapter.markupSource(open));
        const userUnitOf = (page: number) => userUnit(open, page);
        const contents = read.tree && (await readXfdfTree(read.tree, { userUnitOf }, slicePause()));
        await open.formsRead;
        // An empty list and null differ. A file without markups gives [], which still goes through
        // takeMarkups and ends as "read"; null means that the drawing was left during the
        // preparation, and nothing is taken.
        const markups = contents && isInFront() ? await fileMarkups(adapter, open, contents, read) : [];
        const looks = await foundLooks(markups ?? [], read);
        await yieldToLoop(); // thousands that are taken over at once need a turn of their own
        // When it is shown again they are read again.
        if (!markups || !isInFront()) return 0;
        keepGeoMeasures(drawing, read.geoMeasures);
        takeMarkups(adapter, open, { markups, looks, contents, read });
        await yieldToLoop();
        if (isInFront()) await publishInPieces(adapter, slicePause());
        return markups.length;
      } catch (error) {
        console.error("markups in the PDF could not be read", error);
        // takeMarkups may be through when a later step fails, such as publishing the rows. The
        // markups are in by then, and a message that they can't be read would be wrong.
        if (!isInFront() || drawing.ownMarkups === "read") return 0;
        const areOfNewPages = wasRead(drawing);
        // Markups of the earlier pages were read before, so trouble with new pages must not turn
        // the whole drawing to "failed".
        drawing.ownMarkups = areOfNewPages ? "read" : "failed";
        const place = areOfNewPages ? "on the new pages" : `in ${drawing.name}`;
        showToast(`The markups ${place} can't be read. They stay in the file as they are.`, "error");
        return 0;
      }
    },
  };
}

/**
 * The page counts from zero. Markups can name pages that the PDF lacks: with two pages, page 8
 * gets 1, the default user unit of PDF, instead of a request for its geometry.
 */
export function userUnit({ backend }: Pick<OpenDrawing, "backend">, page: number): number {
  return page < backend.pageCount ? backend.geometry(page).userUnit : 1;
}

/** With the review states that the file tells of them, and stamped where they keep the look that it gives them. */
async function fileMarkups(
  adapter: Adapter,
  { drawing, backend }: OpenDrawing,
  { annotations }: XfdfContents,
  { appearances, printOnly, decisions, foreign }: PdfAnnotations,
): Promise<Annotation[] | null> {
  // Markups with a picture in the file, or that show only in print, keep their look. They are
  // therefore not refitted to their text below, as the file's picture belongs to the file's box.
  const ownLooks = new Set([...appearances.map(({ id }) => id), ...printOnly]);
  // What no page has an annotation for came with the file, and tells of its pages as they were.
  const areOfNewPages = wasRead(drawing);
  // The person may have drawn, or deleted, before.
  const isNew = (markup: Annotation) =>
    !drawing.heldIds.has(markup.id) && markup.page < backend.pageCount && !(areOfNewPages && isUnannotated(markup));
  const prepared = await preparedMarkups(adapter, annotations.filter(isNew), ({ id }) => ownLooks.has(id));
  if (!prepared) return null;
  const { ownLook } = MARKUP_DATA_KEYS;
  const pause = slicePause();
  const markups: Annotation[] = [];
  for (const markup of prepared) {
    await pause();
    const told = decisions.get(markup.id);
    const data = told ? withDecisions(markup.data, told) : markup.data;
    // Without a decision data is the same object as before, and the markup passes on uncopied.
    const decided = data === markup.data ? markup : { ...markup, data };
    const reviewed = withCommentApart(decided, foreign.has(markup.id));
    // Nothing to stamp where the file gives no look, or where the markup already carries the
    // stamp.
    const isStamped = !ownLooks.has(markup.id) || markup.data[ownLook] !== undefined;
    markups.push(isStamped ? reviewed : stampOwnLook(reviewed));
  }
  return markups;
}

interface FileContents {
  readonly markups: readonly Annotation[];
  readonly looks: ReadonlyMap<string, FoundLook>;
  readonly contents: XfdfContents | null;
  readonly read: PdfAnnotations;
}

/** All at once, so that the rows come once and complete. What the person drew meanwhile stays on top. */
function takeMarkups(adapter: Adapter, open: OpenDrawing, { markups, looks, contents, read }: FileContents): void {
  const { drawing } = open;
  const { store } = drawing;
  // Asked a second time: since fileMarkups filtered, finding the looks has paused, and the person
  // may have drawn or deleted in between.
  const isNew = ({ id }: Annotation) => !drawing.heldIds.has(id);
  const added = markups.every(isNew) ? markups : markups.filter(isNew);
  for (const { id } of added) {
    const look = looks.get(id);
    if (look) drawing.looks.set(id, look);
  }
  const drawn = store.all();
  // With new pages only their markups are news: the rest of the file still tells of the pages as they were.
  const areOfNewPages = wasRead(drawing);
  // If the file lists layers, their visibility comes from there. If not, or with new pages,
  // onHiddenLayers sees to it that markups hidden in the file don't show up on a visible layer of
  // the same name.
  const layers = areOfNewPages ? null : layersIn(open, contents?.other ?? []);
  const joined = layers ? null : onHiddenLayers(added, read.hiddenByLayer, { layers: adapter.state.layers, drawn });
  const taken = joined?.markups ?? added;
  open.importHold = true;
  try {
    const hold = { origin: "import", source: "import", keepDates: true } as const;
    // Clearing and putting all back gives the order: with b from the file and mine drawn
    // meanwhile, the store ends as b, mine. In one transaction nobody sees the store empty.
    store.transaction(() => {
      if (drawn.length > 0) store.clear();
      store.put([...taken, ...drawn]);
    }, hold);
  } finally {
    open.importHold = false;
  }
  drawing.ownMarkups = "read";
  const warnings = areOfNewPages ? [] : addElements(open, contents?.other ?? []);
  // Units that the drawing already has win. Those of the markups are stored only where they differ
  // from what unitsOf gives anyway.
  if (!areOfNewPages && !drawing.labelUnits) {
    const units = sharedUnits(added);
    drawing.labelUnits = units && !sameFields(units, unitsOf(drawing)) ? units : null;
    measureAsDrawing();
  }
  if (warnings.length > 0) showToast(warnings.join(" "), "error");
  if (drawing.changes > 0) adapter.scaleWaiting();
  switchLayers(adapter, layers ?? joined?.hidden ?? [], { replace: false });
  // Gets added and not taken: the note is of the markups before onHiddenLayers may have renamed
  // their layer.
  noteAsRead(drawing, added, adapter.otherElements(open), contents?.other);
  // Page scales count from one and viewports from zero, so a scale on page 1 is noted as page 0.
  const scaled = [...open.pageScales.keys()].map((page) => page - 1);
  noteMeasured(drawing, [...scaled, ...(open.mk?.takeoff.viewports.all() ?? []).map(({ page }) => page)]);
  addMissingLayers(adapter, taken);
  // With new pages the looks come from the drawing, which holds those of the earlier pages as well
  // as the ones set above.
  adapter.attachOwnLooks(open, areOfNewPages ? appearancesOf(drawing.looks) : read.appearances);
  if (read.optional.size > 0) {
    // The layer configuration may arrive after a change of drawings, and is then dropped.
    const apply = open.oc.then((config) => adapter.state.doc === open && adapter.applyLayerHidden(open, config));
    apply.catch((error) => console.error("The layers of the markups could not be read:", error));
  }
  const { canUndo = false, canRedo = false } = open.mk?.history.state ?? {};
  appStore.set({ history: { canUndo, canRedo } });
  adapter.state.viewer?.markup.invalidate();
}

/** Former versions kept the units that people chose with the measurements alone. Null unless all of them have the same. */
function sharedUnits(markups: readonly Annotation[]): MeasureChoice | null {
  const { labelUnits, labelUnitsAuto, precision } = MEASURING_KEYS;
  const measured = markups.filter(({ measure, data }) => measure && data[labelUnits] !== undefined);
  // The last measured markup serves as the sample that all others must equal. One in feet among
  // nine in metres gives null, and so does a drawing without measurements.
  const last = measured.at(-1);
  const units = last?.data[labelUnits];
  if (!last || !isLabelUnitChoice(units)) return null;
  const unitsChosen = last.data[labelUnitsAuto] !== true;
  const isShared = ({ data }: Annotation) =>
    data[labelUnits] === units && (data[labelUnitsAuto] !== true) === unitsChosen;
  if (!measured.every(isShared)) return null;
  const places = labelPrecisionOf(last.data[precision], last.measure?.settings, units);
  return { units: unitsChosen ? units : "metric", precision: places, unitsChosen };
}

async function foundLooks(markups: readonly Annotation[], read: PdfAnnotations): Promise<Map<string, FoundLook>> {
  const appearances = new Map(read.appearances.map((appearance) => [appearance.id, appearance]));
  const unseen = new Set(read.printOnly);
  const looks = new Map<string, FoundLook>();
  const pause = slicePause();
  for (const markup of markups) {
    await pause();
    const { id } = markup;
    const appearance = appearances.get(id) ?? null;
    const layers = read.optional.get(id) ?? null;
    // Only markups with something to remember get an entry. One that shows only in print may have
    // neither picture nor layers, and its entry then holds null for both.
    if (appearance || layers || unseen.has(id)) looks.set(id, { markup, appearance, layers, isReplaced: false });
  }
  return looks;
}
