import { readColumnStoreText, writeColumnStoreText } from "@app/model/custom-columns/columnStore";
import { cleanColumnValues } from "@app/model/custom-columns/columnValues";
import { byOwnId, joinColumnStores } from "@app/model/custom-columns/joinColumns";
import { type HideMode, markupsKept } from "@app/model/measuring/rules/leftOutMarkups";
import { showToast } from "@app/state/app-store/toasts";
import { markupsAsTyped } from "@app/state/drawing/typing";
import type { ExchangeOperations } from "@app/state/engine-access/operations/exchange";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";
import { columnValuesKey, MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readXfdf, writeXfdf, writeXfdfInSlices, type XfdfContents } from "@quorvel/annotations/xfdf/documents";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import {
  addElements,
  COLUMNS,
  drawingElements,
  incompleteMark,
  isIncomplete,
  layersIn,
  ownTextOf,
  putDrawingElements,
} from "./drawingElements";
import { userUnit } from "./fileMarkups";
import { preparedMarkups } from "./incomingMarkups";
import { labelRecord } from "./labelRecord";
import { layersOf, switchLayers, unseenMarkups } from "./layerStates";
import { addMissingLayers } from "./markupLayerNames";

type XfdfOperations = Omit<ExchangeOperations, "importPdfMarkups" | "elementsBesideMarkups">;

const IMPORTED = { origin: "import", source: "import", keepDates: true } as const;
const MAX_SENTENCES = 3;
const SLICE_MS = 12;

/** Markups in and out of XFDF texts. */
export function xfdfOperations(adapter: Adapter): XfdfOperations {
  return {
    readXfdfForDocument: (xfdf, pageIndex) => readFor(adapter.needDoc(), xfdf, pageIndex),

    async importXfdf(xfdf, { replaceElements = false, undoable = false, tell } = {}) {
      const found = await readForDrawing(adapter, xfdf);
      if (!found) return 0;
      const read = replaceElements ? found : { ...found, ...besideOwnColumns(found) };
      const { store, history } = read.open.drawing;
      if (undoable) history?.flush();
      store.put(read.markups, undoable ? { ...IMPORTED, source: LOADED_BY_PERSON } : IMPORTED);
      if (undoable) history?.flush();
      finish(adapter, read, { replace: replaceElements, keepsOwn: !replaceElements, undoable }, tell);
      return read.markups.length;
    },

    async replaceMarkups(xfdf) {
      const read = await readForDrawing(adapter, xfdf);
      if (!read) return 0;
      const { open, elements } = read;
      const { store, ownMarkups } = open.drawing;
      // What a text lacks may be in the file, unread, when it was written or now.
      const isWhole = ownMarkups === "read" && !isIncomplete(elements);
      const markups = read.markups.map((markup) => sameRecord(store.get(markup.id), markup));
      store.transaction(() => {
        if (isWhole) store.clear();
        store.put(markups);
      }, IMPORTED);
      finish(adapter, read, { replace: isWhole });
      return markups.length;
    },

    exportXfdf(hideMode) {
      const { markups, options } = whatToWrite(adapter, hideMode);
      return writeXfdf(markups, options);
    },

    async exportXfdfInSlices() {
      const { markups, options } = whatToWrite(adapter);
      return writeXfdfInSlices(markups, options, pauseEvery(SLICE_MS));
    },
  };
}

function whatToWrite(adapter: Adapter, hideMode?: HideMode | null) {
  adapter.requireEngine("annotations");
  const open = adapter.needDoc();
  const { drawing } = open;
  const { ownMarkups } = drawing;
  const all = markupsAsTyped(drawing);
  const markups = hideMode ? markupsKept(all, hideMode, unseenMarkups(adapter.state)) : all;
  const other = [...drawingElements(open), ...(ownMarkups === "read" ? [] : [incompleteMark()])];
  return { markups, options: { other, measure: (markup: Annotation) => labelRecord(markup, "xfdf") } };
}

interface ReadText {
  readonly open: OpenDrawing;
  readonly markups: readonly Annotation[];
  /** What the text says of the drawing beside its markups. */
  readonly elements: readonly XmlElement[];
  readonly warnings: readonly string[];
  /** How many were for pages that the drawing lacks. */
  readonly strays: number;
}

/** Null when another drawing came to the front meanwhile. */
async function readForDrawing(adapter: Adapter, xfdf: string): Promise<ReadText | null> {
  adapter.requireEngine("annotations");
  const open = adapter.needDoc();
  const warnings: string[] = [];
  const contents = readFor(open, xfdf, undefined, warnings);
  const there = contents.annotations.filter(({ page }) => page < open.backend.pageCount);
  const markups = await preparedMarkups(adapter, there, () => false);
  if (!markups) return null;
  return { open, markups, elements: contents.other, warnings, strays: contents.annotations.length - there.length };
}

function readFor(open: OpenDrawing, xfdf: string, pageIndex?: PageIndex, warnings: string[] = []): XfdfContents {
  return readXfdf(xfdf, {
    userUnitOf: (page) => userUnit(open, pageIndex ?? page),
    onWarning: ({ elementName, message }) => elementName !== "link" && warnings.push(message),
  });
}

function finish(
  adapter: Adapter,
  { open, markups, elements, strays, ...read }: ReadText,
  how: { readonly replace: boolean; readonly keepsOwn?: boolean; readonly undoable?: boolean },
  tell = (sentences: string) => showToast(sentences, "error"),
): void {
  const put = how.keepsOwn ? addElements : putDrawingElements;
  const warnings = [...read.warnings, ...put(open, elements, how)];
  const text = strays === 1 ? "1 markup was" : `${strays} markups were`;
  if (strays > 0) warnings.push(`${text} for pages this PDF does not have.`);
  if (warnings.length > 0) tell(warnings.slice(0, MAX_SENTENCES).join(" "));
  adapter.refreshActiveMeasureTool();
  const layers = layersIn(open, elements) ?? [];
  if (how.replace) switchLayers(adapter, layers, how);
  else {
    // What the person sees stays in sight.
    const incoming = new Set(markups.map(({ id }) => id));
    const seen = layersOf(open.drawing.store.all().filter(({ id }) => !incoming.has(id)));
    const unseen = layers.filter(({ name }) => !seen.has(name));
    switchLayers(adapter, unseen, how);
  }
  addMissingLayers(adapter, markups);
  adapter.publish();
  adapter.state.viewer?.markup.invalidate();
  // Texts can come before the drawing has read its own markups.
  const { looks } = open.drawing;
  const isUnseen = ({ id, data }: Annotation) => data[MARKUP_DATA_KEYS.ownLook] !== undefined && !looks.has(id);
  if (markups.some(isUnseen)) void adapter.reattachOwnLooks(open);
}

/** A markup that says the same stays the same record, and keeps what the drawing knows of it. */
function sameRecord(before: Annotation | undefined, after: Annotation): Annotation {
  return before && writeXfdf([before]) === writeXfdf([after]) ? before : after;
}

interface Coming {
  readonly markups: readonly Annotation[];
  readonly elements: readonly XmlElement[];
}

/** Somebody's markups bring their columns along: those come beside the drawing's own, whose values would be lost. */
function besideOwnColumns({ markups, elements }: Coming): Coming {
  const text = elements.find(({ name }) => name === COLUMNS);
  const others = elements.filter((element) => element !== text);
  const theirs = text && readColumnStoreText(ownTextOf(text));
  if (!theirs) return { markups, elements: others };
  const { store, ownIds } = joinColumnStores(currentColumnDefs(), theirs);
  const joined = writeColumnStoreText(store);
  return {
    markups: ownIds.size === 0 ? markups : markups.map((markup) => withOwnIds(markup, ownIds)),
    elements: joined ? [...others, makeElement(COLUMNS, [], [joined])] : others,
  };
}

function withOwnIds(markup: Annotation, ownIds: ReadonlyMap<string, string>): Annotation {
  const values = cleanColumnValues(markup.data[columnValuesKey]);
  return values ? { ...markup, data: { ...markup.data, [columnValuesKey]: byOwnId(values, ownIds) } } : markup;
}
