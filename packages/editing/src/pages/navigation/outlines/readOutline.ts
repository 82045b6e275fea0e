import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFBool,
  type PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { addressEntry, arrayEntry, nameOrText, textEntry } from "../../frame/dictionaryEntries";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { DestinationLookup, destinationName, resolveDest } from "../destinations/destination";
import { destinationPlace, fileSpecificationPath } from "../destinations/remapLinks";
import { type KeptAction, type NameUsed, newOutlineId, type OutlineItem, type RemotePlace } from "./outlineItem";

export interface ReadOutline {
  readonly items: readonly OutlineItem[];
  /** False when the limits stopped the reading: to write these items back would delete the others. */
  readonly isWhole: boolean;
}

export interface OutlineReading {
  /** How many bookmarks are read, and how many levels below the top one. */
  readonly items?: number;
  readonly depth?: number;
  /** Whether to tell the names of destinations, and actions that other files can take over. */
  readonly names?: boolean;
  readonly actions?: boolean;
}

/** For the bookmarks that come in with pages of another file. */
export const OUTLINE_LIMITS = { depth: 32, items: 50_000 } as const;

const MAX_ITEMS = 20_000;
const MAX_DEPTH = 64;

const MAX_SHOWN_CHARACTERS = 260;
const MAX_SHOWN_VIEW_CHARACTERS = 40;
const MAX_KEPT_CHARACTERS = 4096;
const MAX_KEPT_ELEMENTS = 8;

const [ITALIC, BOLD] = [1, 2];

export async function readOutline(bytes: Uint8Array): Promise<ReadOutline> {
  return readOutlineFrom(await loadPdf(bytes));
}

export function readOutlineFrom(document: PDFDocument, options: OutlineReading = {}): ReadOutline {
  const root = dictEntry(document.catalog, "Outlines");
  const reader = new OutlineReader(document, options);
  const items = root ? reader.readBelow(root, 0) : [];
  return { items, isWhole: reader.isWhole };
}

class OutlineReader {
  isWhole = true;
  #left: number;
  readonly #visited = new Set<PDFDict>();
  readonly #lookup: DestinationLookup;

  constructor(
    document: PDFDocument,
    private readonly options: OutlineReading,
  ) {
    this.#left = options.items ?? MAX_ITEMS;
    this.#lookup = new DestinationLookup(document);
  }

  readBelow(parent: PDFDict, depth: number): OutlineItem[] {
    const items: OutlineItem[] = [];
    let [holder, key] = [parent, "First"];
    for (let item = dictEntry(holder, key); item && !this.#visited.has(item); item = dictEntry(holder, key)) {
      if (this.#left === 0 || depth > (this.options.depth ?? MAX_DEPTH)) {
        this.isWhole = false;
        return items;
      }
      this.#left--;
      this.#visited.add(item);
      const ref = holder.get(PDFName.of(key));
      items.push(this.#read(item, ref instanceof PDFRef ? String(ref) : null, depth));
      [holder, key] = [item, "Next"];
    }
    return items;
  }

  #read(item: PDFDict, source: string | null, depth: number): OutlineItem {
    const flags = numberEntry(item, "F") ?? 0;
    return {
      id: newOutlineId(),
      title: (textEntry(item, "Title") ?? "").replace(/[\r\n]+/g, " "),
      ...this.#target(item),
      open: (numberEntry(item, "Count") ?? 0) > 0,
      bold: (flags & BOLD) !== 0,
      italic: (flags & ITALIC) !== 0,
      colour: colourOf(item),
      children: this.readBelow(item, depth + 1),
      source,
    };
  }

  #target(item: PDFDict): Pick<OutlineItem, "dest" | "uri" | "otherAction"> & Partial<OutlineItem> {
    const none = { dest: null, uri: null, otherAction: false };
    const place = destinationPlace(item);
    const value = place && entryOf(place.holder, place.key);
    const dest = resolveDest(this.#lookup, value ?? undefined);
    if (dest) {
      const name = this.options.names ? destinationName(value ?? undefined) : null;
      const nameUsed: NameUsed | null = name && { ...name, ...(place?.key === "D" && { viaAction: true }) };
      return { ...none, dest, ...(nameUsed && { nameUsed }) };
    }
    const action = dictEntry(item, "A");
    const kind = action && nameEntry(action, "S");
    if (!action || kind === "GoTo") return none;
    if (kind === "URI") return { ...none, uri: addressEntry(action, "URI") };
    const remote = kind === "GoToR" ? remotePlace(action) : null;
    const keptAction = this.options.actions ? keptActionOf(action) : null;
    return {
      ...none,
      otherAction: true,
      ...(kind !== null && { actionKind: kind }),
      ...(remote && { remote }),
      ...(keptAction && { keptAction }),
    };
  }
}

function colourOf(item: PDFDict): OutlineItem["colour"] {
  const list = arrayEntry(item, "C")?.asArray() ?? [];
  const numbers = list.map((value) => item.context.lookup(value)).filter((value) => value instanceof PDFNumber);
  const [red, green, blue] = numbers.map((number) => number.asNumber());
  const isColour = list.length === 3 && numbers.length === 3 && (red !== 0 || green !== 0 || blue !== 0);
  return isColour ? [red, green, blue] : null;
}

function remotePlace(action: PDFDict): RemotePlace {
  const file = (fileSpecificationPath(entryOf(action, "F")) ?? "").slice(0, MAX_SHOWN_CHARACTERS);
  const value = entryOf(action, "D");
  const name = destinationName(value);
  if (name) return { file, page: null, dest: name.name.slice(0, MAX_SHOWN_CHARACTERS) };
  if (!(value instanceof PDFArray)) return { file, page: null };
  const [first, second] = [0, 1].map((index) => (index < value.size() ? value.lookup(index) : undefined));
  const page = first instanceof PDFNumber ? first.asNumber() : -1;
  const view = second instanceof PDFName ? nameOrText(second)?.slice(0, MAX_SHOWN_VIEW_CHARACTERS) : undefined;
  return { file, page: Number.isInteger(page) && page >= 0 ? page : null, ...(view !== undefined && { dest: view }) };
}

function keptActionOf(action: PDFDict): KeptAction | null {
  const kind = nameEntry(action, "S");
  if (kind === "Named") {
    const name = nameEntry(action, "N");
    return name !== null && name.length <= MAX_KEPT_CHARACTERS ? { kind, name } : null;
  }
  const file = kind === "GoToR" ? fileSpecificationPath(entryOf(action, "F")) : null;
  if (kind !== "GoToR" || file === null || file.length > MAX_KEPT_CHARACTERS) return null;
  const newWindow = entryOf(action, "NewWindow");
  return {
    kind,
    file,
    dest: keptDestination(action),
    ...(newWindow instanceof PDFBool && { newWindow: newWindow.asBoolean() }),
  };
}

function keptDestination(action: PDFDict): Extract<KeptAction, { kind: "GoToR" }>["dest"] {
  const value = entryOf(action, "D");
  const name = destinationName(value);
  if (name) return name.name.length <= MAX_KEPT_CHARACTERS ? name : null;
  if (!(value instanceof PDFArray)) return null;
  const array = Array.from({ length: Math.min(value.size(), MAX_KEPT_ELEMENTS) }, (_, index) => {
    const element = value.lookup(index);
    if (element instanceof PDFNumber) return element.asNumber();
    return element instanceof PDFName ? nameOrText(element) : null;
  });
  return { array };
}
