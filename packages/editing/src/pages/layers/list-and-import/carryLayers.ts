/*
 * Moves the layers that an imported page uses into the drawing, along with their shown, locked and
 * mutually exclusive states. The path starts at the page's resources: everything reachable from
 * them is collected, the source file's layer list is filtered by that set, and the remaining
 * layers are copied and renamed. The copies are then added to the drawing's own configuration,
 * which is created first where it is missing. Source layers are matched by their refs throughout,
 * so a map from source ref to copy translates each list of the source file.
 */
import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFCatalog,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPage,
  PDFPageLeaf,
  PDFPageTree,
  PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, textEntry } from "../../frame/dictionaryEntries";
import type { ObjectCopier } from "../../frame/objectCopier";
import { LayerStates } from "../../hidden-information/layerStates";
import { appendToList } from "../../sequence/apply-plan/carriedLayers";
import { layerGroups } from "../groupLists";
import { LAYER_LIMITS } from "./layerFacts";

/** What a drawing says of its layers, and the configuration that it opens with. Makes what is missing. */
export function drawingLayers({ catalog, context }: PDFDocument) {
  // Both dictionaries may be fresh objects here, so they are attached to the catalog below;
  // without that, whatever callers append would be lost on saving.
  const properties = dictEntry(catalog, "OCProperties") ?? context.obj({});
  const defaults = dictEntry(properties, "D") ?? context.obj({});
  if (!dictEntry(catalog, "OCProperties")) catalog.set(PDFName.of("OCProperties"), context.register(properties));
  if (!dictEntry(properties, "D")) properties.set(PDFName.of("D"), defaults);
  // Once there is an order, layers that it leaves out aren't offered to people any more.
  if (!arrayEntry(defaults, "Order")) appendToList(defaults, "Order", layerGroups(properties));
  return { properties, defaults };
}

/**
 * Bounds how many sets are read from the source file, whose size isn't under the drawing's
 * control.
 */
const MAX_EXCLUSIVE_SETS = 1000;

/** Brings the layers that a page uses into the drawing, shown or hidden as in their own file, under a heading. */
export function carryLayers(
  { doc: source, node: page }: PDFPage,
  document: PDFDocument,
  copier: ObjectCopier,
  heading: string,
): void {
  const carried = new Map(usedLayers(source, [page]).map((layer) => [layer, copier.copy(layer)]));
  // Leaves before drawingLayers, so a page without layers doesn't give the drawing an empty layer
  // configuration.
  if (carried.size === 0) return;
  const { context } = document;
  const { properties, defaults } = drawingLayers(document);
  // Translates a source list into copies and drops entries that weren't carried, so no list in the
  // drawing points at a layer left behind.
  const copiesIn = (list: PDFArray | null) =>
    (list?.asArray() ?? []).map((layer) => carried.get(layer)).filter((copy) => copy !== undefined);
  const { hidden } = new LayerStates(source);
  const states = [...carried].map(([layer, copy]) => ({ copy, isHidden: hidden.has(layer as PDFRef) }));
  const layers = states.map(({ copy }) => copy);
  // Must run before the copies join OCGs below; otherwise their own names would count as taken and
  // each would get a number.
  nameApart(context, layerGroups(properties), layers);

  const stored = dictEntry(source.catalog, "OCProperties");
  const sourceDefaults = stored && dictEntry(stored, "D");
  const sets = (sourceDefaults && arrayEntry(sourceDefaults, "RBGroups")?.asArray()) ?? [];
  // A set can be stored directly or behind a ref, hence the lookup; anything but an array gives an
  // empty set, which is dropped below.
  const exclusive = sets.slice(0, MAX_EXCLUSIVE_SETS).map((set) => {
    const members = source.context.lookup(set);
    return copiesIn(members instanceof PDFArray ? members : null);
  });
  // Each copy stands in either ON or OFF, so its state doesn't depend on the drawing's base state.
  // A set with fewer than two copies excludes nothing and is left out. In Order, the leading text
  // makes the nested list a headed group.
  const lists = {
    OFF: states.flatMap(({ copy, isHidden }) => (isHidden ? [copy] : [])),
    ON: states.flatMap(({ copy, isHidden }) => (isHidden ? [] : [copy])),
    Locked: copiesIn(sourceDefaults && arrayEntry(sourceDefaults, "Locked")),
    RBGroups: exclusive.filter(({ length }) => length > 1).map((set) => context.obj(set)),
    Order: [context.obj([textString(heading), ...layers])],
  };
  for (const [key, values] of Object.entries(lists)) appendToList(defaults, key, values);
  appendToList(properties, "OCGs", layers);
}

/** The layers of everything that pages draw with, in the order of the file's list. */
export function usedLayers({ catalog, context }: PDFDocument, pages: readonly PDFPageLeaf[]): PDFObject[] {
  const properties = dictEntry(catalog, "OCProperties");
  const layers = properties ? layerGroups(properties).slice(0, LAYER_LIMITS.orderEntries) : [];
  const reached = reachedFrom(
    context,
    pages.map((page) => entryOf(page, "Resources")),
  );
  // Works because reachedFrom keeps the refs themselves, not just what they resolve to.
  return layers.filter((layer) => reached.has(layer));
}

/** What these lead to, without other pages. */
export function reachedFrom(
  context: PDFDict["context"],
  roots: readonly (PDFObject | null | undefined)[],
): ReadonlySet<PDFObject> {
  // The set also ends cycles, and the explicit stack keeps deeply nested files from exhausting the
  // call stack.
  const reached = new Set<PDFObject>();
  const pending = [...roots];
  while (pending.length > 0) {
    const value = pending.pop();
    if (!value || reached.has(value)) continue;
    reached.add(value);
    for (const part of partsOf(value instanceof PDFRef ? context.lookup(value) : value)) pending.push(part);
  }
  return reached;
}

/** Pages don't come along, nor does what only they lead to. */
function partsOf(object: PDFObject | undefined): PDFObject[] {
  // Must come before the dictionary test, since pages and the catalog are dictionaries too and
  // would lead on to the whole file.
  if (object instanceof PDFPageLeaf || object instanceof PDFPageTree || object instanceof PDFCatalog) return [];
  if (object instanceof PDFArray) return object.asArray();
  // A stream is followed through its dictionary alone; its content isn't parsed.
  const dict = object instanceof PDFStream ? object.dict : object;
  return dict instanceof PDFDict ? dict.values() : [];
}

/** People tell layers by their names. */
function nameApart(context: PDFDict["context"], present: readonly PDFObject[], layers: readonly PDFObject[]): void {
  const nameOf = (layer: PDFObject) => {
    const group = context.lookup(layer);
    return group instanceof PDFDict ? textEntry(group, "Name") : null;
  };
  const taken = new Set(present.map(nameOf));
  const lastNumbers = new Map<string, number>();
  for (const layer of layers) {
    const name = (nameOf(layer) || "Layer").slice(0, LAYER_LIMITS.nameLength);
    // Continues from the last number given to this name rather than from 1. With "Walls" in the
    // drawing and two copies called "Walls", the first becomes "Walls (2)", and the second starts
    // at 2 and becomes "Walls (3)".
    let number = lastNumbers.get(name) ?? 1;
    const numbered = () => (number === 1 ? name : `${name} (${number})`);
    while (taken.has(numbered())) number++;
    lastNumbers.set(name, number);
    taken.add(numbered());
    const group = context.lookup(layer);
    if (group instanceof PDFDict) group.set(PDFName.of("Name"), textString(numbered()));
  }
}
