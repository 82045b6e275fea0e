import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../../frame/collectGarbage";
import { addressEntry, literalString, nameObject } from "../../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { destinationList } from "../destinations/destination";
import { DestinationNames } from "../destinations/destinationNames";
import type { KeptAction, NameUsed, OutlineItem } from "./outlineItem";
import { readOutlineFrom } from "./readOutline";

export interface OutlineWritingOptions {
  /** Whether bookmarks that were given by name lead to that name again. */
  readonly keepNames?: boolean;
}

/** A written list of bookmarks: its ends, and how many of them show until somebody folds or unfolds one. */
interface WrittenLevel {
  readonly first: PDFRef;
  readonly last: PDFRef;
  readonly shown: number;
}

const [ITALIC, BOLD] = [1, 2];

export async function writeOutline(bytes: Uint8Array, items: readonly OutlineItem[]): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  writeOutlineTo(document, items);
  return savePdf(document);
}

/**
 * Replaces a document's outline. Where that is larger than what is ever read of it, this is refused: the rest would be
 * deleted unseen. Whoever wants that takes the Outlines out of the catalog first.
 */
export function writeOutlineTo(
  document: PDFDocument,
  items: readonly OutlineItem[],
  options: OutlineWritingOptions = {},
): void {
  if (!readOutlineFrom(document).isWhole) {
    const sentence = "This document has more bookmarks than can be changed at once, so they were left as they are.";
    throw new PagesError("range", sentence);
  }
  const { catalog, context } = document;
  if (items.length === 0) {
    catalog.delete(PDFName.of("Outlines"));
  } else {
    const root = context.nextRef();
    const { first, last, shown } = new OutlineWriter(document, options).write(items, root);
    context.assign(root, context.obj({ Type: "Outlines", First: first, Last: last, Count: shown }));
    catalog.set(PDFName.of("Outlines"), root);
  }
  collectGarbage(document);
}

/** Puts bookmarks behind those of a document and leaves these as they are, however many there may be. */
export function appendOutline(document: PDFDocument, items: readonly OutlineItem[]): void {
  if (items.length === 0) return;
  const { catalog, context } = document;
  const present = dictEntry(catalog, "Outlines");
  const stored = catalog.get(PDFName.of("Outlines"));
  const root = present ?? context.obj({ Type: "Outlines" });
  const rootRef = present && stored instanceof PDFRef ? stored : context.register(root);
  const added = new OutlineWriter(document, {}).write(items, rootRef);
  const lastRef = lastItem(root);
  const last = context.lookup(lastRef);
  if (lastRef && last instanceof PDFDict) {
    last.set(PDFName.of("Next"), added.first);
    context.lookup(added.first, PDFDict).set(PDFName.of("Prev"), lastRef);
  } else {
    root.set(PDFName.of("First"), added.first);
  }
  root.set(PDFName.of("Last"), added.last);
  root.set(PDFName.of("Count"), context.obj(Math.max(numberEntry(root, "Count") ?? 0, 0) + added.shown));
  catalog.set(PDFName.of("Outlines"), rootRef);
}

/** The last item that readers come to; what a damaged file names as its last one may be another. */
function lastItem(root: PDFDict): PDFRef | undefined {
  const visited = new Set<PDFObject>();
  let last: PDFRef | undefined;
  let next = root.get(PDFName.of("First"));
  while (next instanceof PDFRef && !visited.has(next)) {
    const item = root.context.lookup(next);
    if (!(item instanceof PDFDict)) break;
    visited.add(next);
    last = next;
    next = item.get(PDFName.of("Next"));
  }
  return last;
}

class OutlineWriter {
  #names: DestinationNames | undefined;

  constructor(
    private readonly document: PDFDocument,
    private readonly options: OutlineWritingOptions,
  ) {}

  /** The list must not be empty. */
  write(items: readonly OutlineItem[], parent: PDFRef): WrittenLevel {
    const { context } = this.document;
    const refs = items.map(() => context.nextRef());
    let shown = items.length;
    for (const [index, item] of items.entries()) {
      const below = item.children.length > 0 ? this.write(item.children, refs[index]) : null;
      if (below && item.open) shown += below.shown;
      const flags = (item.italic ? ITALIC : 0) | (item.bold ? BOLD : 0);
      const entries = {
        Title: textString(item.title),
        Parent: parent,
        Prev: refs[index - 1],
        Next: refs[index + 1],
        ...this.#target(item),
        F: flags || undefined,
        C: item.colour ? [...item.colour] : undefined,
        First: below?.first,
        Last: below?.last,
        Count: below ? (item.open ? below.shown : -below.shown) : undefined,
      };
      context.assign(refs[index], context.obj(entries));
    }
    return { first: refs[0], last: refs[refs.length - 1], shown };
  }

  #target(item: OutlineItem): { readonly Dest?: PDFObject; readonly A?: PDFObject } {
    const { context } = this.document;
    const { dest, uri, nameUsed, otherAction, keptAction, source } = item;
    const former = source ? this.#former(source) : null;
    const action = former?.get(PDFName.of("A"));
    if (dest) {
      const isNamed = nameUsed !== undefined && this.options.keepNames === true;
      const place = isNamed ? this.#name(nameUsed) : (destinationList(this.document, dest) ?? undefined);
      const chain = former && chainedGoTo(former);
      if (chain && place) {
        chain.set(PDFName.of("D"), place);
        return { A: chain };
      }
      return isNamed && nameUsed.viaAction ? { A: context.obj({ S: "GoTo", D: place }) } : { Dest: place };
    }
    if (uri !== null) {
      const isSame = former && action && addressEntry(dictEntry(former, "A") ?? former, "URI") === uri;
      return { A: isSame ? action : context.obj({ S: "URI", URI: literalString(uri) }) };
    }
    if (!otherAction) return {};
    if (keptAction) return { A: this.#keptAction(keptAction) };
    const place = former?.get(PDFName.of("Dest"));
    if (action) return { A: action };
    return place ? { Dest: place } : {};
  }

  #name({ name, asName }: NameUsed): PDFObject {
    this.#names ??= new DestinationNames(this.document);
    return this.#names.keyOf(name, asName);
  }

  /** The item of the document that this one was read from. */
  #former(source: string): PDFDict | null {
    const [, num, gen] = /^(\d+) (\d+) R$/.exec(source) ?? [];
    const item = num && this.document.context.lookup(PDFRef.of(Number(num), Number(gen)));
    return item instanceof PDFDict ? item : null;
  }

  #keptAction(action: KeptAction): PDFObject {
    const { context } = this.document;
    if (action.kind === "Named") return context.obj({ S: "Named", N: nameObject(action.name) });
    return context.obj({
      S: "GoToR",
      F: textString(action.file),
      D: remoteDestination(this.document, action.dest),
      NewWindow: action.newWindow,
    });
  }
}

/** A copy of an action that leads to a page and then does more, such as showing the layers of one trade. */
function chainedGoTo(item: PDFDict): PDFDict | null {
  const action = entryOf(item, "Dest") ? null : dictEntry(item, "A");
  if (!action?.has(PDFName.of("Next")) || nameEntry(action, "S") !== "GoTo") return null;
  const copy = action.clone();
  copy.delete(PDFName.of("SD")); // the same place in the document's structure, which may be another one by now
  return copy;
}

function remoteDestination(
  { context }: PDFDocument,
  dest: Extract<KeptAction, { kind: "GoToR" }>["dest"],
): PDFObject | undefined {
  if (!dest) return undefined;
  if ("name" in dest) return dest.asName ? nameObject(dest.name) : textString(dest.name);
  return context.obj(dest.array.map((element) => (typeof element === "string" ? nameObject(element) : element)));
}
