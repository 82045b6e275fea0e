/** The links of pages while these change their places or their file. */

import { dictEntry, dictsEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameOrText } from "../../frame/dictionaryEntries";
import { DestinationLookup, destinationName, listWithView, storedView } from "./destination";
import { DestinationNames } from "./destinationNames";

/** A destination of another file: that file's page, counted from 0, and its view. */
export interface NamedDestination {
  readonly page: number;
  readonly view: readonly PDFObject[];
}

/** Where the pages and names of another file are now. */
export interface LinkContext {
  /** The new page of a page of that file. */
  pageRef(page: number): PDFRef | undefined;
  named(name: string): NamedDestination | undefined;
  /** The name, as the link is to hold it, that a named destination of that file has here. */
  keepName?(name: string, asName: boolean): PDFObject | undefined;
  /** The new destination of a link to a third file. */
  remote?: RemoteLinkTarget;
}

/** Gives a link to another file its destination in this one, if it has one here. */
export type RemoteLinkTarget = (file: string, destination: PDFObject | undefined) => PDFObject | undefined;

/** Where an annotation or a bookmark holds its destination: as an entry of its own or in its action. */
export interface DestinationPlace {
  readonly holder: PDFDict;
  readonly key: "Dest" | "D";
}

const MAX_ANNOTATIONS = 200_000;
const MAX_STEPS = 8;

/** Null for what leads nowhere, or not within the file. */
export function destinationPlace(item: PDFDict): DestinationPlace | null {
  if (entryOf(item, "Dest")) return { holder: item, key: "Dest" };
  const action = dictEntry(item, "A");
  return action && nameEntry(action, "S") === "GoTo" ? { holder: action, key: "D" } : null;
}

/** The path of a file specification, which may be just a string. */
export function fileSpecificationPath(value: PDFObject | undefined): string | null {
  return value instanceof PDFDict ? nameOrText(entryOf(value, "UF") ?? entryOf(value, "F")) : nameOrText(value);
}

/** The annotations of a page that may lead somewhere: its links, and the buttons of forms. */
function* leadingAnnotations(page: PDFDict): Generator<PDFDict> {
  let examined = 0;
  for (const annotation of dictsEntry(page, "Annots")) {
    if (examined++ >= MAX_ANNOTATIONS) return;
    if (isLink(annotation) || nameEntry(annotation, "Subtype") === "Widget") yield annotation;
  }
}

function isLink(annotation: PDFDict): boolean {
  return nameEntry(annotation, "Subtype") === "Link";
}

/** A button stays where it is, only without what it did. */
function removeLinks(page: PDFDict, isDead: (annotation: PDFDict) => boolean): void {
  for (const annotation of [...leadingAnnotations(page)]) {
    if (!isLink(annotation) && isDead(annotation)) annotation.delete(PDFName.of("A"));
  }
  const list = arrayEntry(page, "Annots");
  for (let index = (list?.size() ?? 0) - 1; list && index >= 0; index--) {
    const annotation = list.lookup(index);
    if (annotation instanceof PDFDict && isLink(annotation) && isDead(annotation)) list.remove(index);
  }
}

/**
 * Gives the named destinations of a file whose pages are about to be copied. It writes numbers for the pages into all its
 * destinations, so that `remapPageLinks` knows in the copies which pages were meant.
 */
export function namedDestinationsOf(document: PDFDocument): Map<string, NamedDestination> {
  const lookup = new DestinationLookup(document);
  for (const { node } of document.getPages()) {
    for (const annotation of leadingAnnotations(node)) {
      const place = destinationPlace(annotation);
      if (place) numberedList(lookup, entryOf(place.holder, place.key));
    }
  }
  const destinations = new Map<string, NamedDestination>();
  // Strings come last: they win over names.
  for (const { name, value } of [...lookup.names.names.current(), ...lookup.names.strings.current().reverse()]) {
    const list = numberedList(lookup, document.context.lookup(value));
    const page = list?.get(0);
    if (list && page instanceof PDFNumber) destinations.set(name, { page: page.asNumber(), view: storedView(list) });
  }
  return destinations;
}

function numberedList(lookup: DestinationLookup, value: PDFObject | undefined): PDFArray | null {
  const list = value instanceof PDFDict ? entryOf(value, "D") : value;
  if (!(list instanceof PDFArray) || list.size() === 0) return null;
  const page = list.get(0);
  if (page instanceof PDFRef) {
    const index = lookup.pageOf(page);
    list.set(0, index === null ? PDFNull : PDFNumber.of(index));
  }
  return list;
}

/** Leads the links of copied pages to where their targets are now, and takes those away whose target didn't come along. */
export function remapPageLinks(document: PDFDocument, pages: Iterable<PDFDict>, context: LinkContext): void {
  const remapper = new LinkRemapper(document, context);
  const [done, dead] = [new Set<PDFDict>(), new Set<PDFDict>()];
  for (const page of pages) {
    for (const annotation of leadingAnnotations(page)) {
      if (done.has(annotation)) continue; // several pages may list the same one
      done.add(annotation);
      if (!remapper.remap(annotation)) dead.add(annotation);
    }
    removeLinks(page, (annotation) => dead.has(annotation));
    for (const [holder, key] of furtherActions(page)) {
      const action = dictEntry(holder, key);
      if (!action || done.has(action)) continue;
      done.add(action);
      if (!remapper.remapAction(action)) holder.delete(PDFName.of(key));
    }
  }
}

/** What happens on its own when a page or a button is used, and what follows a first action. */
function* furtherActions(page: PDFDict): Generator<readonly [holder: PDFDict, key: string]> {
  for (const holder of [page, ...leadingAnnotations(page)]) {
    const [events, first] = [dictEntry(holder, "AA"), dictEntry(holder, "A")];
    for (const key of events?.keys() ?? []) yield [events!, key.decodeText()];
    if (first) yield [first, "Next"];
  }
}

class LinkRemapper {
  constructor(
    private readonly document: PDFDocument,
    private readonly context: LinkContext,
  ) {}

  /** Answers whether the annotation still has a target. */
  remap(annotation: PDFDict): boolean {
    const place = destinationPlace(annotation);
    if (!place) {
      if (this.context.remote) retarget(annotation, this.context.remote);
      return true;
    }
    const destination = this.#destination(entryOf(place.holder, place.key));
    if (!destination) return false;
    if (place.key === "Dest") annotation.set(PDFName.of("Dest"), destination);
    else setAction(annotation, place.holder, destination);
    return true;
  }

  /** As `remap`, for an action that was copied with its page: the pages it names by themselves are right already. */
  remapAction(action: PDFDict): boolean {
    const value = entryOf(action, "D");
    const isRight = value instanceof PDFArray && value.size() > 0 && value.get(0) instanceof PDFRef;
    if (nameEntry(action, "S") !== "GoTo" || isRight) return true;
    const destination = this.#destination(value);
    if (destination) action.set(PDFName.of("D"), destination);
    return destination !== undefined;
  }

  #destination(value: PDFObject | undefined): PDFObject | undefined {
    const name = destinationName(value);
    const kept = name && this.context.keepName?.(name.name, name.asName);
    if (kept) return kept;
    const explicit = this.#explicit(value);
    const page = explicit && this.context.pageRef(explicit.page);
    return page && listWithView(this.document, page, explicit.view);
  }

  #explicit(value: PDFObject | undefined): NamedDestination | undefined {
    let target = value;
    for (let step = 0; step < MAX_STEPS && target instanceof PDFDict; step++) target = entryOf(target, "D");
    const name = destinationName(target);
    if (name) return this.context.named(name.name);
    const page = target instanceof PDFArray && target.size() > 0 ? target.lookup(0) : undefined;
    return page instanceof PDFNumber ? { page: page.asNumber(), view: storedView(target as PDFArray) } : undefined;
  }
}

/** The action becomes one of the annotation's own: others may share it. */
function setAction(annotation: PDFDict, action: PDFDict, destination: PDFObject): void {
  const changed = action.clone();
  changed.set(PDFName.of("D"), destination);
  changed.delete(PDFName.of("SD")); // a place in the structure of the former file
  annotation.set(PDFName.of("A"), changed);
}

/** Leads links to another file into this document, where `target` knows a place for them. Gives their number. */
export function retargetRemoteLinks(page: PDFDict, target: RemoteLinkTarget): number {
  return [...leadingAnnotations(page)].filter((annotation) => retarget(annotation, target)).length;
}

function retarget(annotation: PDFDict, target: RemoteLinkTarget): boolean {
  const action = dictEntry(annotation, "A");
  if (entryOf(annotation, "Dest") || !action || nameEntry(action, "S") !== "GoToR") return false;
  const file = fileSpecificationPath(entryOf(action, "F"));
  const destination = file === null ? undefined : target(file, entryOf(action, "D"));
  if (!destination) return false;
  annotation.set(PDFName.of("A"), annotation.context.obj({ Type: "Action", S: "GoTo", D: destination }));
  return true;
}

/**
 * Takes away the links whose page is gone. Those with a name that the document doesn't know stay. Bookmarks stay, too, but lead
 * nowhere: what names no page leads to the first one in many programs.
 */
export function removeDeadLinks(document: PDFDocument): void {
  const names = new DestinationNames(document);
  const isDead = (value: PDFObject | undefined, depth = 0): boolean => {
    if (depth > MAX_STEPS) return false;
    const name = destinationName(value);
    if (name) return isDead(names.lookup(name.name, name.asName), depth + 1);
    if (value instanceof PDFDict) return isDead(entryOf(value, "D"), depth + 1);
    if (!(value instanceof PDFArray)) return false;
    const page = value.size() > 0 ? value.lookup(0) : undefined;
    return page === undefined || page === PDFNull;
  };
  for (const { node } of document.getPages()) {
    removeLinks(node, (annotation) => {
      const place = destinationPlace(annotation);
      return place !== null && isDead(entryOf(place.holder, place.key));
    });
    for (const [holder, key] of furtherActions(node)) {
      const action = dictEntry(holder, key);
      const isGone = action !== null && nameEntry(action, "S") === "GoTo" && isDead(entryOf(action, "D"));
      if (isGone) holder.delete(PDFName.of(key));
    }
  }
  for (const bookmark of bookmarksOf(document)) {
    const place = destinationPlace(bookmark);
    if (place && isDead(entryOf(place.holder, place.key)))
      bookmark.delete(PDFName.of(place.key === "D" ? "A" : "Dest"));
  }
}

export function* bookmarksOf({ catalog }: PDFDocument): Generator<PDFDict> {
  const visited = new Set<PDFDict>();
  const root = dictEntry(catalog, "Outlines");
  const pending = [root && dictEntry(root, "First")];
  while (pending.length > 0) {
    const item = pending.pop();
    if (!item || visited.has(item)) continue;
    visited.add(item);
    yield item;
    pending.push(dictEntry(item, "Next"), dictEntry(item, "First"));
  }
}
