/*
 * Reads the named layer configurations of a PDF and writes which layers the file opens with.
 * Stored configurations come out as plain data with layers given by id, and the index found there
 * is what applying one takes. Applying copies the stored entries into the default configuration,
 * D, while choosing layers by id rewrites the states in D directly. Both ways also turn on the
 * view state in the usage of a shown layer, so that it doesn't contradict D. Each call that takes
 * bytes loads its own document, so no state passes from one call to the next.
 */
import { wishOf } from "@quorvel/annotations/pdf/optional-content/automaticStates";
import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, textEntry } from "../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { LayerStates } from "../hidden-information/layerStates";
import { layerGroups } from "./groupLists";
import { LAYER_LIMITS } from "./list-and-import/layerFacts";

/** A named set of which layers a drawing shows. */
export interface LayerConfiguration {
  /** Its place in the file's list. */
  readonly index: number;
  /**
   * The stored name, cut to a fixed length, or "Configuration 2" for the second readable one when
   * it has none.
   */
  readonly name: string;
  readonly creator?: string;
  /**
   * What holds for layers that neither list names. Anything but OFF or Unchanged in the file, or
   * nothing at all, reads as ON.
   */
  readonly baseState: "ON" | "OFF" | "Unchanged";
  /**
   * Layer ids in the order of the drawing's own list. Empty for Unchanged, where the result
   * depends on what was showing before.
   */
  readonly shown: readonly string[];
  readonly locked: readonly string[];
}

/**
 * Bounds reading and applying alike, so an index that was listed is also one that can be applied.
 */
const MAX_CONFIGS = 64;

/**
 * BaseState is a name and the others are lists, which is why applying treats it apart.
 */
const COPIED_KEYS = ["BaseState", "ON", "OFF", "Order", "Locked", "RBGroups", "AS"];

export async function readLayerConfigs(bytes: Uint8Array): Promise<LayerConfiguration[]> {
  const properties = dictEntry((await loadPdf(bytes)).catalog, "OCProperties");
  const stored = properties && arrayEntry(properties, "Configs");
  if (!properties || !stored) return [];
  const layers = idsIn(properties, "OCGs");
  const configurations: LayerConfiguration[] = [];
  // Entries that aren't dictionaries are skipped but still count in the index, so it stays a place
  // in the stored list.
  for (let index = 0; index < Math.min(stored.size(), MAX_CONFIGS); index++) {
    const dict = stored.lookup(index);
    if (!(dict instanceof PDFDict)) continue;
    const baseState = baseStateOf(dict);
    const creator = shortText(dict, "Creator");
    // An empty creator is left out, but an empty name stays: only a missing one gets a number.
    configurations.push({
      index,
      name: shortText(dict, "Name") ?? `Configuration ${configurations.length + 1}`,
      ...(creator && { creator }),
      baseState,
      shown: baseState === "Unchanged" ? [] : shownLayers(dict, layers),
      locked: idsIn(dict, "Locked"),
    });
  }
  return configurations;
}

function baseStateOf(configuration: PDFDict): LayerConfiguration["baseState"] {
  const state = nameEntry(configuration, "BaseState");
  return state === "OFF" || state === "Unchanged" ? state : "ON";
}

/**
 * A layer in both lists counts as shown, because ON is asked first. With base ON, a layer in
 * neither list shows; with base OFF, it doesn't.
 */
function shownLayers(configuration: PDFDict, layers: readonly string[]): string[] {
  const [on, off] = [new Set(idsIn(configuration, "ON")), new Set(idsIn(configuration, "OFF"))];
  const isOff = baseStateOf(configuration) === "OFF";
  return layers.filter((layer) => on.has(layer) || (!isOff && !off.has(layer)));
}

/** A name object isn't a name that people gave. */
function shortText(dict: PDFDict, key: string): string | undefined {
  if (entryOf(dict, key) instanceof PDFName) return undefined;
  return textEntry(dict, key)?.slice(0, LAYER_LIMITS.nameLength);
}

/**
 * The limit applies before anything is filtered out, so entries that aren't references use it up
 * too.
 */
function idsIn(dict: PDFDict, key: string): string[] {
  const entries = arrayEntry(dict, key)?.asArray() ?? [];
  return entries
    .slice(0, LAYER_LIMITS.listEntries)
    .filter((entry) => entry instanceof PDFRef)
    .map(layerIdOf);
}

/** Makes one of the file's configurations the one that it opens with. */
export async function applyLayerConfig(bytes: Uint8Array, index: number): Promise<{ readonly bytes: Uint8Array }> {
  const document = await loadPdf(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  const stored = properties && arrayEntry(properties, "Configs");
  const isPlace = Number.isInteger(index) && index >= 0 && index < Math.min(stored?.size() ?? 0, MAX_CONFIGS);
  const configuration = isPlace ? stored?.lookup(index) : undefined;
  if (!properties || !(configuration instanceof PDFDict)) {
    throw new PagesError("not-found", "There is no such layer configuration");
  }
  const defaults = defaultConfiguration(document, properties);
  for (const key of COPIED_KEYS) {
    const value = entryOf(configuration, key);
    // An entry that the chosen configuration lacks must go from the default too, or a former OFF
    // list would keep hiding layers. Lists are copied, so that adding to or removing from the
    // default's own list leaves the stored one alone.
    if (value === undefined) defaults.delete(PDFName.of(key));
    else if (value instanceof PDFArray) defaults.set(PDFName.of(key), document.context.obj([...value.asArray()]));
    else if (key === "BaseState") defaults.set(PDFName.of(key), PDFName.of(baseStateOf(configuration)));
  }
  // Worked out only now, since the states have to follow from the entries just copied.
  const { hidden } = new LayerStates(document);
  for (const layer of layerGroups(properties))
    if (!hidden.has(layer)) setViewState(document.context.lookup(layer), "ON");
  return { bytes: await savePdf(document) };
}

/** The configuration that a drawing opens with, made when it has none. */
export function defaultConfiguration({ context }: PDFDocument, properties: PDFDict): PDFDict {
  const stored = dictEntry(properties, "D");
  if (stored) return stored;
  const made = context.obj({});
  properties.set(PDFName.of("D"), made);
  return made;
}

/** Shows every layer of a configuration but the hidden ones. */
export function setHiddenLayers(
  configuration: PDFDict,
  layers: readonly PDFRef[],
  isHidden: (layer: PDFRef) => boolean,
): void {
  const { context } = configuration;
  const list = (entries: readonly PDFObject[]) => context.obj([...entries]);
  // Each layer given lands in exactly one of the two lists, so nothing is left to the base state.
  // Order, Locked and AS stay as they were.
  configuration.set(PDFName.of("BaseState"), PDFName.of("ON"));
  configuration.set(PDFName.of("ON"), list(layers.filter((layer) => !isHidden(layer))));
  configuration.set(PDFName.of("OFF"), list(layers.filter(isHidden)));
  for (const layer of layers) setViewState(context.lookup(layer), isHidden(layer) ? "OFF" : "ON");
}

/** Some viewers heed what a layer asks for itself more than the configuration. */
function setViewState(layer: PDFObject | undefined, state: "ON" | "OFF"): void {
  // A layer without a view state of its own doesn't get one.
  if (!(layer instanceof PDFDict) || wishOf(layer, "View") === null) return;
  // Several layers may share one usage.
  const usage = dictEntry(layer, "Usage")!.clone();
  // The view gets its own copy as well, since two usages may point to the same one.
  const view = dictEntry(usage, "View")!.clone();
  view.set(PDFName.of("ViewState"), PDFName.of(state));
  usage.set(PDFName.of("View"), view);
  layer.set(PDFName.of("Usage"), usage);
}

/** Makes exactly these layers hidden in the file, by their ids. The very bytes when they are that already. */
export async function applyLayerVisibility(
  bytes: Uint8Array,
  hidden: ReadonlySet<string>,
): Promise<{ readonly bytes: Uint8Array; readonly changed: boolean }> {
  const document = await loadPdf(bytes);
  const properties = dictEntry(document.catalog, "OCProperties");
  const defaults = properties && dictEntry(properties, "D");
  if (!properties || !defaults) return { bytes, changed: false };
  const layers = layerGroups(properties);
  const { hidden: hiddenNow } = new LayerStates(document);
  // Ids that belong to no layer of the drawing have no effect, as only its own layers are asked
  // about.
  const isHidden = (layer: PDFRef) => hidden.has(layerIdOf(layer));
  const isSettled = layers.every((layer) => {
    if (isHidden(layer)) return hiddenNow.has(layer);
    // A layer that shows now but asks to be hidden isn't settled, and gets its view state
    // rewritten.
    return !hiddenNow.has(layer) && wishOf(document.context.lookup(layer), "View") !== false;
  });
  if (isSettled) return { bytes, changed: false };
  setHiddenLayers(defaults, layers, isHidden);
  return { bytes: await savePdf(document), changed: true };
}
