import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { applyCuts, type Cut } from "../content/rewriting/cuts";
import { rewriteContent } from "../content/rewriting/rewriteContent";
import { contentOps, MAX_CONTENT_OPS } from "../content/streams/contentOps";
import { forEachDictionary } from "../content/streams/dictionaryWalk";
import { collectGarbage, severReferences } from "../frame/collectGarbage";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { removeHiddenLayers } from "../hidden-information/hiddenLayers";
import { removeTextsOf } from "../hidden-information/structureTexts";
import { appendToList } from "../sequence/apply-plan/carriedLayers";
import { layerGroups, unlistGroups } from "./groupLists";
import { defaultConfiguration, setHiddenLayers } from "./layerConfigs";
import { layerRefOf } from "./layerIds";
import { headingOf, LAYER_LIMITS } from "./list-and-import/layerFacts";

/**
 * Moves a layer with its sub-layers, or a group with a heading, by so many places among its neighbours. `target` is a
 * layer id, or "label:2" for the second such group.
 */
export async function moveLayer(
  bytes: Uint8Array,
  target: string,
  delta: number,
): Promise<{ readonly bytes: Uint8Array; readonly moved: boolean }> {
  const document = await loadPdf(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  if (!properties) return { bytes, moved: false };
  const defaults = defaultConfiguration(document, properties);
  const move = () => moveInOrder(document, defaults, target, delta);
  const moved = move() || (completeOrder(document, properties, defaults) && move());
  return { bytes: moved ? await savePdf(document) : bytes, moved };
}

function moveInOrder({ context }: PDFDocument, defaults: PDFDict, target: string, delta: number): boolean {
  const place = findInOrder(orderPlaces(context, defaults), context, target);
  if (!place || delta === 0) return false;
  const units = orderUnits(context, place.list);
  const from = units.findIndex(([first]) => first === place.entry);
  const to = from + delta;
  if (from < 0 || !units[to]) return false;
  [units[from], units[to]] = [units[to], units[from]];
  units.flat().forEach((entry, index) => {
    place.list.set(index, entry);
  });
  return true;
}

/** People see the layers that the order leaves out behind the others. Answers whether there were any to add. */
function completeOrder({ context }: PDFDocument, properties: PDFDict, defaults: PDFDict): boolean {
  const listed = new Set(orderPlaces(context, defaults).map(({ entry }) => entry));
  const missing = layerGroups(properties).filter((layer) => !listed.has(layer));
  appendToList(defaults, "Order", missing);
  return missing.length > 0;
}

interface OrderPlace {
  readonly list: PDFArray;
  readonly entry: PDFObject;
}

/** Everything in the order of the layers as people see it listed: each entry before those of its own list. */
function orderPlaces(context: PDFContext, defaults: PDFDict): OrderPlace[] {
  const places: OrderPlace[] = [];
  const walk = (list: PDFObject | undefined, depth: number): void => {
    if (!(list instanceof PDFArray) || depth > LAYER_LIMITS.orderDepth) return;
    for (const entry of list.asArray()) {
      if (places.length >= LAYER_LIMITS.orderEntries) return;
      places.push({ list, entry });
      walk(context.lookup(entry), depth + 1);
    }
  };
  walk(entryOf(defaults, "Order"), 0);
  return places;
}

function findInOrder(places: readonly OrderPlace[], context: PDFContext, target: string): OrderPlace | undefined {
  const layer = layerRefOf(target);
  if (layer) return places.find(({ entry }) => entry === layer);
  const [, number] = /^label:(\d{1,5})$/.exec(target) ?? [];
  return places.filter(({ entry }) => headingOf(context, entry) !== null)[Number(number) - 1];
}

/** What moves as one: a layer and the lists of its sub-layers behind it, or any other entry. */
function orderUnits(context: PDFContext, list: PDFArray): PDFObject[][] {
  const isLayer = (entry?: PDFObject) => entry instanceof PDFRef && context.lookup(entry) instanceof PDFDict;
  const units: PDFObject[][] = [];
  for (const entry of list.asArray()) {
    const unit = units.at(-1);
    const isSubLayers = context.lookup(entry) instanceof PDFArray && headingOf(context, entry) === null;
    if (unit && isSubLayers && isLayer(unit[0])) unit.push(entry);
    else units.push([entry]);
  }
  return units;
}

/** Folds layers into another one, so that what is drawn in them shows and hides with it. */
export async function mergeLayers(
  bytes: Uint8Array,
  ids: readonly string[],
  targetId: string,
): Promise<{ readonly bytes: Uint8Array; readonly repointed: number }> {
  const target = layerRefOf(targetId);
  if (!target) throw new PagesError("range", "Choose the layer to merge into.");
  const document = await loadPdf(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  if (!properties) throw new PagesError("range", "The drawing has no layers.");
  const layers = new Set<PDFRef | null>(layerGroups(properties));
  if (!layers.has(target)) throw new PagesError("range", "The layer to merge into is not in the drawing.");
  const chosen = ids.slice(0, LAYER_LIMITS.listEntries).map(layerRefOf);
  const merged = new Set(chosen.filter((layer) => layer !== null && layer !== target && layers.has(layer)) as PDFRef[]);
  if (merged.size === 0) throw new PagesError("range", "Choose at least one other layer to merge.");
  unlistGroups(document, properties, merged);
  const repointed = repoint(document, properties, merged, target);
  severReferences(document, merged);
  for (const layer of merged) document.context.delete(layer);
  return { bytes: await savePdf(document), repointed };
}

function repoint(document: PDFDocument, properties: PDFDict, merged: ReadonlySet<PDFObject>, target: PDFRef): number {
  let repointed = 0;
  // The expression of a membership may be nested, or an object of its own.
  const repointList = (value: PDFObject, seen: Set<PDFObject>): void => {
    const list = document.context.lookup(value);
    if (!(list instanceof PDFArray) || seen.has(list)) return;
    seen.add(list);
    for (const [index, entry] of list.asArray().entries()) {
      if (merged.has(entry)) {
        list.set(index, target);
        repointed++;
      } else repointList(entry, seen);
    }
  };
  const isWhole = forEachDictionary(document, (dict) => {
    if (dict === properties) return;
    const isMembership = nameEntry(dict, "Type") === "OCMD";
    for (const [key, value] of dict.entries()) {
      if (merged.has(value)) {
        dict.set(key, target);
        repointed++;
      } else if (isMembership || key === PDFName.of("OCGs")) repointList(value, new Set());
    }
  });
  if (!isWhole) throw new PagesError("size", "The drawing is too large to merge its layers.");
  return repointed;
}

/** Takes the layers out of a file: what the hidden ones show is gone, what the others show is ordinary content. */
export async function flattenLayers(
  bytes: Uint8Array,
  hiddenIds: ReadonlySet<string>,
): Promise<{ readonly bytes: Uint8Array; readonly removed: number }> {
  const document = await loadPdf(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  if (!properties) return { bytes, removed: 0 };
  const defaults = defaultConfiguration(document, properties);
  setHiddenLayers(defaults, layerGroups(properties), (layer) => hiddenIds.has(layerIdOf(layer)));
  // These would show and hide layers by themselves, whatever was chosen.
  defaults.delete(PDFName.of("AS"));
  const removed = flattenLayersIn(document);
  collectGarbage(document);
  return { bytes: await savePdf(document), removed };
}

/**
 * Does so in a document that is being changed, with the layers that are hidden when it opens, and gives the number of these.
 * Garbage is left.
 */
export function flattenLayersIn(document: PDFDocument): number {
  const dead = new Set<PDFRef>();
  const { removed, unread } = removeHiddenLayers(document, dead, true);
  if (unread > 0) {
    throw new PagesError(
      "unreadable",
      "Some content of the hidden layers could not be read, so the layers were left as they are.",
    );
  }
  rewriteContent(document, (text) => (text.includes("/OC") ? withoutLayerMarks(text) : null));
  const isWhole = forEachDictionary(document, (dict) => {
    if (dict.has(PDFName.of("Subtype")) || dict.has(PDFName.of("Rect"))) dict.delete(PDFName.of("OC"));
    const marks = dictEntry(dict, "Properties");
    for (const [name, mark] of marks?.entries() ?? []) if (isLayerMark(document, mark)) marks!.delete(name);
  });
  if (!isWhole) throw new PagesError("size", "The drawing is too large to flatten its layers.");
  document.catalog.delete(PDFName.of("OCProperties"));
  removeTextsOf(document, dead);
  severReferences(document, dead);
  return removed;
}

function isLayerMark({ context }: PDFDocument, value: PDFObject): boolean {
  const mark = context.lookup(value);
  return mark instanceof PDFDict && ["OCG", "OCMD"].includes(nameEntry(mark, "Type") ?? "");
}

/** The drawing between the marks stays. */
function withoutLayerMarks(text: string): string | null {
  const cuts: Cut[] = [];
  const marks: boolean[] = [];
  let operations = 0;
  for (const { op, operands, start, end } of contentOps(text)) {
    operations++;
    const isCut = op === "EMC" ? marks.pop() === true : op === "BDC" && operands[0] === "/OC";
    if (op === "BMC" || op === "BDC") marks.push(isCut);
    if (isCut) cuts.push({ start, end, text: " " });
  }
  return operations < MAX_CONTENT_OPS ? applyCuts(text, cuts) : null;
}
