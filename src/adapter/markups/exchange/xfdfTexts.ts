/*
 * Carries markups, and what a drawing says beside them, into and out of XFDF texts. Both ways in
 * go through `readForDrawing`, which parses, prepares and sorts out markups for pages that don't
 * exist, then change the store, and end in `finish`, which puts the other elements, shows
 * warnings, switches layers and redraws. Importing adds to the drawing, while replacing can clear
 * it first. The exports share `whatToWrite`, which chooses the markups and the elements that go
 * with them. Reading waits for other work, so it answers null if the drawing in front has changed
 * by then, and nothing is stored.
 */
import { readColumnStoreText, writeColumnStoreText } from "@app/model/custom-columns/columnStore";
import { cleanColumnValues } from "@app/model/custom-columns/columnValues";
import { byOwnId, joinColumnStores } from "@app/model/custom-columns/joinColumns";
import { type HideMode, markupsKept } from "@app/model/measuring/rules/leftOutMarkups";
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { markupsAsTyped } from "@app/state/drawing/typing";
import type { ExchangeOperations } from "@app/state/engine-access/operations/exchange";
import { columnDefsOfDrawing } from "@app/state/panel-stores/columnDefs";
import { columnValuesKey, MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { labelAndComment, withCommentApart } from "@quorvel/annotations/model/operations/labelAndComment";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { withXfdfEdits } from "@quorvel/annotations/pdf/reading/editedXfdf";
import { readXfdf, writeXfdf, writeXfdfInSlices, type XfdfContents } from "@quorvel/annotations/xfdf/documents";
import { xfdfForOthers } from "@quorvel/annotations/xfdf/forOthers";
import { reviewNotes, withNotedDecisions } from "@quorvel/annotations/xfdf/reviewNotes";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { childElements, localName, makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { kindOfMarkup } from "../rows/markupKind";
import { withPictureFromXfdf } from "../stampPictures";
import {
  addElements,
  COLUMNS,
  drawingElements,
  incompleteMark,
  isIncomplete,
  layersIn,
  ownTextOf,
  putDrawingElements,
  withLayersOf,
} from "./drawingElements";
import { userUnit } from "./fileMarkups";
import { preparedMarkups } from "./incomingMarkups";
import { labelRecord } from "./labelRecord";
import { layersOf, switchLayers, unseenMarkups } from "./layerStates";
import { putBack } from "./touchedMarkups";

type XfdfOperations = Omit<ExchangeOperations, "importPdfMarkups" | "elementsBesideMarkups">;

/**
 * `followPerson` passes over changes of this origin, so markups that come in are not taken for the
 * person's own work.
 */
const IMPORTED = { origin: "import", source: "import", keepDates: true } as const;
const MAX_SENTENCES = 3;
/** Markups without a place that are called by their words. */
const MAX_NAMED = 3;
const SLICE_MS = 12;

/** Markups in and out of XFDF texts. */
export function xfdfOperations(adapter: Adapter): XfdfOperations {
  return {
    readXfdfForDocument: (xfdf) => readFor(adapter.needDoc(), xfdf),

    async importXfdf(xfdf, { replaceElements = false, undoable = false, tell } = {}) {
      const found = await readForDrawing(adapter, xfdf, undoable);
      if (!found) return 0;
      // When replacing, the elements are taken as they stand. Otherwise columns are joined with
      // the drawing's own, which can also change the ids in the markups' column values.
      const read = replaceElements ? found : { ...found, ...besideOwnColumns(found) };
      const { store, history } = read.open.drawing;
      // Flushing before and after the put keeps the import apart from the edits around it, as an
      // undo step of its own.
      if (undoable) history?.flush();
      // This has to be counted before the put, while the store still holds the records that are
      // about to be replaced.
      const newer = undoable ? newerHere(store, read.markups) : 0;
      store.put(read.markups, undoable ? { ...IMPORTED, source: LOADED_BY_PERSON } : IMPORTED);
      if (undoable) history?.flush();
      // The notice about newer markups goes first, because `finish` shows no more than three
      // sentences.
      const told = newer > 0 ? { ...read, warnings: [newerText(newer), ...read.warnings] } : read;
      finish(adapter, told, { replace: replaceElements, keepsOwn: !replaceElements, undoable }, tell);
      return countAsListed(read.markups);
    },

    async replaceMarkups(xfdf, touched = new Map()) {
      const read = await readForDrawing(adapter, xfdf);
      if (!read) return 0;
      const { open, elements } = read;
      const { store, ownMarkups } = open.drawing;
      // What a text lacks may be in the file, unread, when it was written or now.
      const isWhole = ownMarkups === "read" && !isIncomplete(elements);
      // Compared before the transaction, since `clear` would leave nothing to compare with.
      const markups = read.markups.map((markup) => sameRecord(store.get(markup.id), markup));
      // The order decides who wins: the person's changes go in last, over the incoming markups,
      // and what they deleted meanwhile is removed again.
      store.transaction(() => {
        if (isWhole) store.clear();
        store.put(markups);
        putBack(store, touched);
      }, IMPORTED);
      finish(adapter, read, { replace: isWhole });
      return markups.length;
    },

    exportXfdf(hideMode, only) {
      const { markups, options } = whatToWrite(adapter, { hideMode, only });
      return writeXfdf(markups, options);
    },

    async xfdfForOthers(xfdf) {
      const open = adapter.needDoc();
      const markups = markupsAsTyped(open.drawing);
      const texts = markups.map((markup) => [markup.id, labelAndComment(markup), markup.contents] as const);
      // Only markups whose label and comment together differ from their plain contents get an
      // entry.
      const words = new Map(texts.flatMap(([id, text, contents]) => (text === contents ? [] : [[id, text] as const])));
      return xfdfForOthers(xfdf, { words, looks: await looksOf(adapter, open, markups) });
    },

    async exportXfdfInSlices() {
      const { markups, options } = whatToWrite(adapter);
      return writeXfdfInSlices(markups, options, pauseEvery(SLICE_MS));
    },
  };
}

/** A file that can't be read any more is no reason to lose what people drew on it: the stamps then have no pictures. */
async function looksOf(adapter: Adapter, open: OpenDrawing, markups: readonly Annotation[]) {
  // Without stamps neither the module is loaded nor the file fetched.
  const stamps = markups.filter((markup) => markup.type === "stamp");
  if (stamps.length === 0) return new Map<string, string>();
  try {
    const { stampLooks } = await import("@quorvel/annotations/pdf/stampLooks");
    return await stampLooks(stamps, await adapter.markupSource(open));
  } catch (error) {
    console.error("the stamps go out without their pictures", error);
    return new Map<string, string>();
  }
}

interface WhatToWrite {
  readonly hideMode?: HideMode | null;
  readonly only?: ReadonlySet<string>;
}

function whatToWrite(adapter: Adapter, { hideMode, only }: WhatToWrite = {}) {
  adapter.requireEngine("annotations");
  const open = adapter.needDoc();
  const { drawing } = open;
  const { ownMarkups } = drawing;
  const all = markupsAsTyped(drawing);
  const kept = hideMode ? markupsKept(all, hideMode, unseenMarkups(adapter.state)) : all;
  const written = only ? kept.filter(({ id }) => only.has(id)) : kept;
  // Review notes are made from the chosen markups alone, so a markup that is left out takes its
  // notes with it.
  const markups = [...written, ...written.flatMap(reviewNotes)];
  const elements = drawingElements(open);
  // This compares `kept`, not `written`: a hide mode that drops markups narrows the elements to
  // the layers of the rest, while `only` by itself leaves them whole.
  const beside = kept.length < all.length ? withLayersOf(kept, elements) : elements;
  // The mark tells a later `replaceMarkups` that the text may lack markups of the file, so that it
  // doesn't clear the store.
  const other = [...beside, ...(ownMarkups === "read" ? [] : [incompleteMark()])];
  return { markups, options: { other, measure: (markup: Annotation) => labelRecord(markup, "xfdf") } };
}

interface ReadText {
  readonly open: OpenDrawing;
  readonly markups: readonly Annotation[];
  /** What the text says of the drawing beside its markups. */
  readonly elements: readonly XmlElement[];
  readonly warnings: readonly string[];
  /** Those for pages that the drawing lacks. */
  readonly strays: readonly Annotation[];
}

/**
 * Null when another drawing came to the front meanwhile. What a person loads may come from another program, which drops what
 * it doesn't know.
 */
async function readForDrawing(adapter: Adapter, xfdf: string, isLoaded = false): Promise<ReadText | null> {
  adapter.requireEngine("annotations");
  const open = adapter.needDoc();
  const warnings: string[] = [];
  const contents = readFor(open, xfdf, warnings);
  const answers = isLoaded && contents.fields ? childElements(contents.fields).length : 0;
  if (answers > 0) warnings.push(`Left out: ${countText(answers, "form value")} of another program.`);
  const { store } = open.drawing;
  const told = withNotedDecisions(contents.annotations, (id) => store.get(id));
  // For a text that a person loads, a markup that the store knows gets the text's edits laid over
  // its record, and a new one has its comment split off. Other texts are taken as they are.
  const found = !isLoaded
    ? told
    : told.map((markup) => {
        const known = store.get(markup.id);
        return known ? withXfdfEdits(known, markup) : withCommentApart(markup);
      });
  // Pages count from 0: in a drawing of 8 pages, 7 is the last that stays and 8 is a stray.
  const there = found.filter(({ page }) => page < open.backend.pageCount);
  const prepared = await preparedMarkups(adapter, there, () => false);
  const markups: Annotation[] = [];
  for (const markup of prepared ?? []) markups.push(await withPictureFromXfdf(open, markup));
  // Checked after the last await, because the person can switch drawings during any of them.
  // Callers then return 0 without touching a store.
  if (!prepared || adapter.state.doc !== open) return null;
  return {
    open,
    markups,
    elements: contents.other,
    warnings,
    strays: found.filter(({ page }) => page >= open.backend.pageCount),
  };
}

/**
 * Warnings are collected in the caller's list, except those about link elements. A caller that
 * passes no list, like `readXfdfForDocument`, gets none of them.
 */
function readFor(open: OpenDrawing, xfdf: string, warnings: string[] = []): XfdfContents {
  return readXfdf(xfdf, {
    userUnitOf: (page) => userUnit(open, page),
    onWarning: ({ elementName, message }) => elementName !== "link" && warnings.push(message),
  });
}

/**
 * Runs after the markups are in the store, since the layer check and the search for missing looks
 * both depend on that.
 */
function finish(
  adapter: Adapter,
  { open, markups, elements, strays, ...read }: ReadText,
  how: { readonly replace: boolean; readonly keepsOwn?: boolean; readonly undoable?: boolean },
  tell = (sentences: string) => showToast(sentences, "error"),
): void {
  const put = how.keepsOwn ? addElements : putDrawingElements;
  const warnings = [...read.warnings, ...put(open, elements, how)];
  const text = strays.length === 1 ? "1 markup was" : `${strays.length} markups were`;
  if (strays.length > 0) warnings.push(`${text} for pages this PDF does not have. ${straysText(strays)}`);
  if (warnings.length > 0) tell(warnings.slice(0, MAX_SENTENCES).join(" "));
  adapter.refreshActiveMeasureTool();
  const layers = layersIn(open, elements) ?? [];
  if (how.replace) switchLayers(adapter, layers, how);
  else {
    // What the person sees stays in sight.
    const incoming = new Set(markups.map(({ id }) => id));
    // The incoming markups are in the store already. If they counted, their own layers would pass
    // as seen and the text could not hide or lock them.
    const seen = layersOf(open.drawing.store.all().filter(({ id }) => !incoming.has(id)));
    // If the text hides "Walls" and the drawing has a markup of its own there, "Walls" keeps its
    // state. A layer that no other markup is on follows the text.
    const unseen = layers.filter(({ name }) => !seen.has(name));
    switchLayers(adapter, unseen, how);
  }
  adapter.publish();
  adapter.state.viewer?.markup.invalidate();
  // Texts can come before the drawing has read its own markups.
  const { looks } = open.drawing;
  // These markups carry the stamp of an own look but have no look record yet, so the file is read
  // again, without waiting for it.
  const isUnseen = ({ id, data }: Annotation) => data[MARKUP_DATA_KEYS.ownLook] !== undefined && !looks.has(id);
  if (markups.some(isUnseen)) void adapter.reattachOwnLooks(open);
}

/** "Page 9: "Door too narrow" by Otto. And 3 more." */
function straysText(strays: readonly Annotation[]): string {
  const named = strays.slice(0, MAX_NAMED).map((markup) => {
    const words = shortenName(markup.contents.trim() || markup.subject || "", 30);
    const name = words ? `"${words}"` : MARKUP_TYPE_NAMES[kindOfMarkup(markup, false)];
    return `Page ${markup.page + 1}: ${name}${markup.author ? ` by ${markup.author}` : ""}.`;
  });
  const more = strays.length - named.length;
  return [...named, ...(more > 0 ? [`And ${more} more.`] : [])].join(" ");
}

/** Answers and the other markers of a count stand in lists with the markup that they belong to. */
function countAsListed(markups: readonly Annotation[]): number {
  const ids = new Set(markups.map(({ id }) => id));
  // An answer whose markup isn't in the same list counts for itself. Of three markups where one
  // answers another, two are counted.
  return markups.filter(({ inReplyTo }) => !inReplyTo || !ids.has(inReplyTo)).length;
}

/** How many of the drawing's markups were changed after those that take their places. XFDF tells whole seconds. */
function newerHere(store: AnnotationStore, markups: readonly Annotation[]): number {
  // Without the rounding, a record changed at 5900 ms would seem newer than its own copy from a
  // text, which says 5000. A missing date counts as 0.
  const secondOf = (markup: Annotation) => Math.floor((markup.modifiedAt ?? 0) / 1000);
  return markups.filter((markup) => {
    const present = store.get(markup.id);
    return present && secondOf(present) > secondOf(markup);
  }).length;
}

function newerText(count: number): string {
  const were =
    count === 1 ? "1 of them took the place of a newer one" : `${count} of them took the places of newer ones`;
  return `${were}: undo brings ${count === 1 ? "it" : "them"} back.`;
}

/** A markup that says the same stays the same record, and keeps what the drawing knows of it. */
function sameRecord(before: Annotation | undefined, after: Annotation): Annotation {
  // Equal means equal as XFDF: a difference that the text doesn't carry leaves the old record in
  // place.
  return before && writeXfdf([before]) === writeXfdf([after]) ? before : after;
}

interface Coming {
  readonly markups: readonly Annotation[];
  readonly elements: readonly XmlElement[];
}

/** Other programs name the file that the markups are from, with its ids. Kept, that would change a signed drawing. */
const ABOUT_THEIR_FILE: ReadonlySet<string> = new Set(["f", "ids"]);

/** Somebody's markups bring their columns along: those come beside the drawing's own, whose values would be lost. */
function besideOwnColumns({ markups, elements }: Coming): Coming {
  const text = elements.find(({ name }) => name === COLUMNS);
  const others = elements.filter((element) => element !== text && !ABOUT_THEIR_FILE.has(localName(element.name)));
  const theirs = text && readColumnStoreText(ownTextOf(text));
  // Without readable columns the markups pass unchanged and the columns element is dropped, but
  // the other elements still come in.
  if (!theirs) return { markups, elements: others };
  const { store, ownIds } = joinColumnStores(columnDefsOfDrawing(), theirs);
  const joined = writeColumnStoreText(store);
  // Markups are only rebuilt when some column has to go by another id here.
  return {
    markups: ownIds.size === 0 ? markups : markups.map((markup) => withOwnIds(markup, ownIds)),
    elements: joined ? [...others, makeElement(COLUMNS, [], [joined])] : others,
  };
}

function withOwnIds(markup: Annotation, ownIds: ReadonlyMap<string, string>): Annotation {
  const values = cleanColumnValues(markup.data[columnValuesKey]);
  // A markup without usable column values is returned as the same object.
  return values ? { ...markup, data: { ...markup.data, [columnValuesKey]: byOwnId(values, ownIds) } } : markup;
}
