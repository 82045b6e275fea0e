import {
  dictEntry,
  dictsEntry,
  entryOf,
  isString,
  nameEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFString,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { arrayEntry, bytesString, textEntry } from "../../frame/dictionaryEntries";
import type { ObjectCopier } from "../../frame/objectCopier";
import { LayerStates } from "../../hidden-information/layerStates";
import { layerGroups } from "../../layers/groupLists";

/** What is taken of the layers of one file. */
const OC_CARRY_LIMITS = {
  /** Layers of any one list. */
  groups: 100_000,
  /** Levels of the tree that layers are shown in, and its entries. */
  orderDepth: 64,
  entries: 100_000,
  configs: 64,
  /** Usage entries and sets of layers that exclude each other, of one configuration. */
  as: 64,
  rbGroups: 1000,
  /** Elements of all lists together. */
  listItems: 1_000_000,
} as const;

const MAX_CATEGORIES = 16;
const MAX_NAME_CHARACTERS = 256;
const MAX_LABEL_CHARACTERS = 40;

/** The parts of a split file have the same text here: when they come together again, so do their layers. */
const SPLIT_MARK = PDFName.of("QuorvelSplitFrom");

/** To be called before a file is split. */
export function markLayersToSplit({ catalog }: PDFDocument): void {
  dictEntry(catalog, "OCProperties")?.set(SPLIT_MARK, bytesString(secureRandom(16)));
}

/** Equal for all parts of one split file whose layers nobody has changed; null for other files. */
function splitKey(file: PDFDocument, properties: PDFDict): string | null {
  const mark = entryOf(properties, SPLIT_MARK.decodeText());
  if (!isString(mark)) return null;
  const { hidden } = new LayerStates(file);
  const layers = layerGroups(properties).map((group) => {
    const layer = file.context.lookup(group);
    return [layer instanceof PDFDict && textEntry(layer, "Name"), hidden.has(group)];
  });
  return JSON.stringify([latin1Text(mark.asBytes()), layers]);
}

/** Brings the layers of one file into a document. Gives their number. */
export function carryOptionalContent(
  target: PDFDocument,
  source: PDFDocument,
  copier: ObjectCopier,
  label: string,
): number {
  const layers = new CarriedLayers(target);
  const count = layers.add(source, copier, label);
  layers.write();
  return count;
}

/** The layers of other files, gathered until they are written into a document all at once. */
export class CarriedLayers {
  readonly #groups: PDFObject[] = [];
  /** What goes into the document's own configuration, by key. */
  readonly #lists = {
    Order: [] as PDFObject[],
    ON: [] as PDFObject[],
    OFF: [] as PDFObject[],
    Locked: [] as PDFObject[],
    RBGroups: [] as PDFObject[],
    AS: [] as PDFObject[],
  };
  readonly #configs: PDFDict[] = [];
  readonly #names: ConfigNames;
  /** The copies of the layers of split files. */
  readonly #split = new Map<string, readonly PDFObject[]>();
  #listMode: string | null = null;

  constructor(private readonly target: PDFDocument) {
    const properties = dictEntry(target.catalog, "OCProperties");
    const configs = properties ? [...dictsEntry(properties, "Configs")] : [];
    this.#names = new ConfigNames(configs.map((config) => textEntry(config, "Name") ?? ""));
  }

  /**
   * The copier must be the one that copies the file's pages: they refer to the same layers. After the first file it must not
   * have copied them yet, since layers may be there already, from another part of a split file. Gives the number of new ones.
   */
  add(source: PDFDocument, copier: ObjectCopier, label: string): number {
    const properties = dictEntry(source.catalog, "OCProperties");
    if (!properties) return 0;
    const key = splitKey(source, properties);
    const known = key === null ? undefined : this.#split.get(key);
    if (known) {
      for (const [index, group] of layerGroups(properties).entries()) copier.takeAsCopy(group, known[index]);
      return 0;
    }
    const reader = new LayerReader(this.target, properties, copier);
    const groups = [...reader.groups.values()];
    if (groups.length === 0) return 0;
    if (key !== null && groups.length === layerGroups(properties).length) this.#split.set(key, groups);
    const defaults = dictEntry(properties, "D") ?? source.context.obj({});
    const off = reader.offGroups(defaults);
    const order = reader.order(defaults);
    this.#groups.push(...groups);
    this.#lists.OFF.push(...off);
    this.#lists.ON.push(...groups.filter((group) => !off.has(group)));
    this.#lists.Locked.push(...reader.listed(defaults, "Locked"));
    this.#lists.RBGroups.push(...reader.exclusiveGroups(defaults));
    this.#lists.AS.push(...reader.usages(defaults));
    this.#lists.Order.push(this.target.context.obj([textString(label), ...(order.length > 0 ? order : groups)]));
    const mode = nameEntry(defaults, "ListMode");
    if (mode === "AllPages" || mode === "VisiblePages") this.#listMode ??= mode;
    for (const config of reader.configs()) {
      this.#names.makeUnique(config, label);
      this.#configs.push(config);
    }
    return groups.length;
  }

  write(): void {
    if (this.#groups.length === 0) return;
    const { catalog, context } = this.target;
    const present = dictEntry(catalog, "OCProperties");
    const own = present && arrayEntry(present, "OCGs");
    const properties = own ? present : context.obj({});
    const defaults = (own && dictEntry(properties, "D")) || context.obj({});
    if (!own) catalog.set(PDFName.of("OCProperties"), context.register(properties));
    if (!own && this.#listMode) defaults.set(PDFName.of("ListMode"), PDFName.of(this.#listMode));
    if (own && !arrayEntry(defaults, "Order")) defaults.set(PDFName.of("Order"), context.obj(own.asArray()));
    // Layers are on unless the document says otherwise of those that it doesn't list.
    const isOnListed = nameEntry(defaults, "BaseState") === "OFF";
    for (const [key, values] of Object.entries(this.#lists)) {
      if (key !== "ON" || isOnListed) appendToList(defaults, key, values);
    }
    appendToList(properties, "OCGs", this.#groups);
    appendToList(properties, "Configs", this.#configs);
    if (!dictEntry(properties, "D")) properties.set(PDFName.of("D"), defaults);
  }
}

/** The longer list is a new one: the old one may stand in other places too. */
export function appendToList(dict: PDFDict, key: string, values: readonly PDFObject[]): void {
  if (values.length === 0) return;
  dict.set(PDFName.of(key), dict.context.obj([...(arrayEntry(dict, key)?.asArray() ?? []), ...values]));
}

/** Reads the layers of one file as they are to stand in the target. */
class LayerReader {
  /** The copy of each layer. */
  readonly groups = new Map<PDFObject, PDFObject>();
  #itemsLeft: number = OC_CARRY_LIMITS.listItems;
  #entriesLeft: number = OC_CARRY_LIMITS.entries;

  constructor(
    private readonly target: PDFDocument,
    private readonly properties: PDFDict,
    copier: ObjectCopier,
  ) {
    for (const group of this.#items(properties, "OCGs")) {
      if (group instanceof PDFRef && properties.context.lookup(group) instanceof PDFDict) {
        this.groups.set(group, copier.copy(group));
      }
    }
  }

  #items(dict: PDFDict, key: string, limit: number = OC_CARRY_LIMITS.groups): PDFObject[] {
    return this.#elements(arrayEntry(dict, key), limit);
  }

  #elements(list: PDFArray | null, limit: number): PDFObject[] {
    const count = Math.min(list?.size() ?? 0, limit, this.#itemsLeft);
    this.#itemsLeft -= count;
    return Array.from({ length: count }, (_, index) => list!.get(index));
  }

  #copies(refs: readonly PDFObject[]): PDFObject[] {
    return refs.map((ref) => this.groups.get(ref)).filter((copy) => copy !== undefined);
  }

  listed(config: PDFDict, key: "ON" | "OFF" | "Locked" | "OCGs"): PDFObject[] {
    return this.#copies(this.#items(config, key));
  }

  offGroups(defaults: PDFDict): Set<PDFObject> {
    const off = this.listed(defaults, "OFF");
    if (nameEntry(defaults, "BaseState") !== "OFF") return new Set(off);
    const on = new Set(this.listed(defaults, "ON"));
    return new Set([...off, ...[...this.groups.values()].filter((group) => !on.has(group))]);
  }

  exclusiveGroups(config: PDFDict): PDFArray[] {
    const sets = this.#items(config, "RBGroups", OC_CARRY_LIMITS.rbGroups).map((entry) => {
      const set = config.context.lookup(entry);
      return this.#copies(this.#elements(set instanceof PDFArray ? set : null, OC_CARRY_LIMITS.groups));
    });
    return sets.filter((set) => set.length >= 2).map((set) => this.target.context.obj(set));
  }

  /** Which layers follow the zoom, printing and the like. */
  usages(config: PDFDict): PDFDict[] {
    const usages: PDFDict[] = [];
    for (const entry of this.#items(config, "AS", OC_CARRY_LIMITS.as)) {
      const usage = config.context.lookup(entry);
      const event = usage instanceof PDFDict ? nameEntry(usage, "Event") : null;
      if (!(usage instanceof PDFDict) || event === null) continue;
      const groups = this.listed(usage, "OCGs");
      const categories = this.#items(usage, "Category", MAX_CATEGORIES).filter((name) => name instanceof PDFName);
      if (groups.length === 0) continue;
      usages.push(this.target.context.obj({ Event: event, Category: categories, OCGs: groups }));
    }
    return usages;
  }

  /** The tree in which layers are shown, with its headings. */
  order(config: PDFDict, depth = 1): PDFObject[] {
    return this.#orderOf(arrayEntry(config, "Order"), depth);
  }

  #orderOf(list: PDFArray | null, depth: number): PDFObject[] {
    const order: PDFObject[] = [];
    for (const entry of this.#elements(list, OC_CARRY_LIMITS.entries)) {
      if (this.#entriesLeft === 0) break;
      this.#entriesLeft--;
      const group = this.groups.get(entry);
      const value = this.properties.context.lookup(entry);
      if (group) order.push(group);
      else if (value instanceof PDFString || value instanceof PDFHexString) order.push(value.clone());
      else if (value instanceof PDFArray && depth < OC_CARRY_LIMITS.orderDepth) {
        order.push(this.target.context.obj(this.#orderOf(value, depth + 1)));
      }
    }
    return order;
  }

  configs(): PDFDict[] {
    const configs = this.#items(this.properties, "Configs", OC_CARRY_LIMITS.configs);
    return configs
      .map((entry) => this.properties.context.lookup(entry))
      .filter((config) => config instanceof PDFDict)
      .map((config) => this.#config(config));
  }

  #config(config: PDFDict): PDFDict {
    const copy = this.target.context.obj({});
    for (const key of ["Name", "Creator"]) {
      const text = entryOf(config, key);
      if (text instanceof PDFString || text instanceof PDFHexString) copy.set(PDFName.of(key), text.clone());
    }
    const state = nameEntry(config, "BaseState");
    if (state === "ON" || state === "OFF" || state === "Unchanged")
      copy.set(PDFName.of("BaseState"), PDFName.of(state));
    for (const key of ["ON", "OFF", "Locked"] as const) appendToList(copy, key, this.listed(config, key));
    appendToList(copy, "Order", this.order(config, 0));
    appendToList(copy, "RBGroups", this.exclusiveGroups(config));
    return copy;
  }
}

/** Configurations are chosen by their names, so no two get the same. */
class ConfigNames {
  readonly #used: Set<string>;
  readonly #lastNumbers = new Map<string, number>();

  constructor(used: Iterable<string>) {
    this.#used = new Set(used);
  }

  makeUnique(config: PDFDict, label: string): void {
    const name = textEntry(config, "Name");
    if (!name) return;
    const unique = this.#used.has(name) ? this.#free(name, label) : name;
    this.#used.add(unique);
    if (unique !== name) config.set(PDFName.of("Name"), textString(unique));
  }

  #free(name: string, label: string): string {
    const start = `${name.slice(0, MAX_NAME_CHARACTERS)} (${label.slice(0, MAX_LABEL_CHARACTERS)}`;
    let number = (this.#lastNumbers.get(start) ?? 0) + 1;
    const text = () => (number === 1 ? `${start})` : `${start} ${number})`);
    while (this.#used.has(text())) number++;
    this.#lastNumbers.set(start, number);
    return text();
  }
}
