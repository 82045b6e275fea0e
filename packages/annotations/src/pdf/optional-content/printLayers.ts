/*
 * Rewrites a PDF so that its layers have fixed states for printing. The state of each listed group
 * is settled first, from the file's own print switches, the viewer's layers and the file's
 * defaults in that order. These states then go into the default configuration, into the groups'
 * usage entries and into the filtering of page annotations, so all three agree. The changes are
 * made in a document loaded from the bytes, and the bytes passed in come back when there is no
 * list of groups.
 */
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFRef,
  savePdfAsIs,
} from "@quorvel/pdf/library/pdfLibrary";
import { dictEntry, nameEntry, shortTextEntry } from "../page-measures/readEntries";
import { automaticLayers, wishOf } from "./automaticStates";
import { isMembershipVisible, type LayerLookup } from "./membership";
import { layerIdOf, layerReadBudget, readOptionalContent } from "./readMembership";

/** A layer as the viewer shows it. */
export interface PrintLayer {
  readonly id: string;
  readonly name: string;
  readonly visible: boolean;
}

const MAX_GROUPS = 10_000;
const MAX_PAGE_ANNOTATIONS = 100_000;

/**
 * The file as it is to be printed: layers that the file switches for paper print as they ask, others as the viewer shows
 * them, and annotations on layers that don't print are gone. The same bytes when the file has no layers.
 */
export async function withPrintLayers(bytes: Uint8Array, layers: readonly PrintLayer[]): Promise<Uint8Array> {
  const document = await loadPdfAsIs(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  const groups = properties?.lookup(PDFName.of("OCGs"));
  if (!properties || !(groups instanceof PDFArray)) return bytes;

  // The default lists are read here, before `setDefaultStates` replaces them.
  const isPrinted = printStates(properties, layers);
  // Keyed by the reference object itself, as are the sets in `printStates`, so both count on the
  // library giving one object per reference.
  const printed = new Map<PDFRef, boolean>();
  for (const ref of firstRefs(groups)) {
    const group = document.context.lookup(ref);
    if (!(group instanceof PDFDict)) continue;
    const state = isPrinted(ref, group);
    printed.set(ref, state);
    // Must follow the question for the state, which may rest on the very wish that is removed
    // here.
    dropOtherWishes(group, state);
  }
  setDefaultStates(properties, printed);
  const states = new Map(Array.from(printed, ([ref, state]) => [layerIdOf(ref), state]));
  dropHiddenAnnotations(document, (id) => states.get(id));
  return savePdfAsIs(document);
}

function firstRefs(list: unknown): PDFRef[] {
  const entries = list instanceof PDFArray ? list.asArray() : [];
  return entries.slice(0, MAX_GROUPS).filter((entry) => entry instanceof PDFRef);
}

function printStates(properties: PDFDict, layers: readonly PrintLayer[]): (ref: PDFRef, group: PDFDict) => boolean {
  const defaults = dictEntry(properties, "D");
  const idsIn = (key: string) => new Set(firstRefs(defaults?.lookup(PDFName.of(key))));
  const [on, off] = [idsIn("ON"), idsIn("OFF")];
  const automatic = defaults ? automaticLayers(defaults, "Print") : new Set();
  const offByDefault = defaults !== null && nameEntry(defaults, "BaseState") === "OFF";
  const byId = new Map(layers.map(({ id, visible }) => [id, visible]));
  const nameCounts = new Map<string, number>();
  for (const { name } of layers) nameCounts.set(name, (nameCounts.get(name) ?? 0) + 1);
  // A name that two layers share can't tell which one is meant, so it is left out and such groups
  // fall to the file's defaults.
  const byName = new Map(
    layers.filter(({ name }) => nameCounts.get(name) === 1).map(({ name, visible }) => [name, visible]),
  );

  // The first source with an answer wins, and false is an answer. A group that is switched for
  // print and asks for OFF stays off even if the viewer shows it.
  return (ref, group) =>
    (automatic.has(ref) ? wishOf(group, "Print") : null) ??
    byId.get(layerIdOf(ref)) ??
    byName.get(shortTextEntry(group, "Name") ?? "") ??
    (offByDefault ? on.has(ref) : !off.has(ref));
}

/** Some readers follow these whatever the file's list of layers says, which tells everything now. */
function dropOtherWishes(group: PDFDict, isPrinted: boolean): void {
  const usage = dictEntry(group, "Usage");
  // A missing wish counts as agreeing. With a printed layer, a wish for OFF is dropped and one for
  // ON stays.
  const others = (["View", "Print"] as const).filter((use) => (wishOf(group, use) ?? isPrinted) !== isPrinted);
  if (!usage || others.length === 0) return;
  // Working on a clone leaves the dictionary as it is for other groups that may refer to it.
  const kept = usage.clone();
  for (const use of others) kept.delete(PDFName.of(use));
  group.set(PDFName.of("Usage"), kept);
}

function setDefaultStates(properties: PDFDict, printed: ReadonlyMap<PDFRef, boolean>): void {
  const { context } = properties;
  const refsOf = (state: boolean) => context.obj([...printed].filter(([, is]) => is === state).map(([ref]) => ref));
  const defaults = dictEntry(properties, "D")?.clone() ?? context.obj({});
  // With ON as the base, groups that didn't get into `printed`, such as those past the limit, are
  // shown.
  defaults.set(PDFName.of("BaseState"), PDFName.of("ON"));
  defaults.set(PDFName.of("ON"), refsOf(true));
  defaults.set(PDFName.of("OFF"), refsOf(false));
  // These automatic switches could otherwise change the states again when a reader prints.
  defaults.delete(PDFName.of("AS"));
  properties.set(PDFName.of("D"), defaults);
}

function dropHiddenAnnotations(document: PDFDocument, lookup: LayerLookup): void {
  // One budget for all pages. Once it is used up, memberships read as null and the remaining
  // annotations stay.
  const budget = layerReadBudget();
  for (const { node } of document.getPages()) {
    const list = node.lookup(PDFName.of("Annots"));
    if (!(list instanceof PDFArray)) continue;
    const kept = list.asArray().filter((entry, index) => {
      // Entries past the limit aren't looked up and are kept.
      const annotation = index < MAX_PAGE_ANNOTATIONS && document.context.lookup(entry);
      const membership = annotation instanceof PDFDict && readOptionalContent(document, annotation, budget);
      return !membership || isMembershipVisible(membership, lookup);
    });
    if (kept.length < list.size()) node.set(PDFName.of("Annots"), document.context.obj(kept));
  }
}
