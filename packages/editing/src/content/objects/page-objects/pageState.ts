import { joinBytes } from "@quorvel/core/bytes";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { PagesError } from "../../../pages/frame/pagesError";
import { type ContentItem, interpretContent } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { serializeContent } from "../../stream/operations/serializeContent";
import { pageByIndex, pageContentBytes, pageResources, setPageContents } from "../../stream/pageContents";

/** What content says, and what it draws. */
export interface ContentLayer {
  readonly ops: readonly ContentOp[];
  readonly items: readonly ContentItem[];
  readonly scope: ResourceScope;
}

export interface PageState extends ContentLayer {
  readonly page: PDFPageLeaf;
  /** Content behind the part that was read. It is written back as it is. */
  readonly rest?: Uint8Array;
}

export interface ReadOptions {
  /** Read in place of the page's own content. */
  readonly prefix?: Uint8Array;
  readonly rest?: Uint8Array;
}

type PageKey = readonly unknown[];

interface KeptState {
  readonly index: PageIndex;
  readonly key: PageKey;
  readonly state: PageState;
}

const MAX_KEY_ENTRIES = 20_000;
const CONTENTS = PDFName.of("Contents");
const LINE_FEED = Uint8Array.of(10);

/** For each document the page that a caller left to whoever reads it next. */
const keptStates = new WeakMap<PDFDocument, KeptState>();

export function readPageState(document: PDFDocument, index: PageIndex, { prefix, rest }: ReadOptions = {}): PageState {
  const page = pageByIndex(document, index);
  const ops = parseContentStream(prefix ?? pageContentBytes(page));
  const scope = new ResourceScope(document, pageResources(page));
  return { page, ops, items: interpretContent(ops, scope), scope, ...(rest && { rest }) };
}

/** The page as it was left, unless it has changed since; else it is read. */
export function takePageState(document: PDFDocument, index: PageIndex): PageState {
  const kept = keptStates.get(document);
  keptStates.delete(document);
  if (kept?.index !== index) return readPageState(document, index);
  const key = pageContentKey(pageByIndex(document, index));
  return key && isSameList(key, kept.key) ? kept.state : readPageState(document, index);
}

/** As `takePageState`. `leave` keeps what was read for the next call that needs the same page. */
export function readPageToLeave(document: PDFDocument, index: PageIndex, options?: ReadOptions) {
  const key = pageContentKey(pageByIndex(document, index));
  const state = options ? readPageState(document, index, options) : takePageState(document, index);
  const leave = () => {
    if (key) keptStates.set(document, { index, key, state });
  };
  return { state, leave };
}

/**
 * The objects that decide what a page's content is. Every edit puts new ones in their place, so that comparing them tells
 * whether the page has changed. Null for a page with more than is worth comparing.
 */
function pageContentKey(page: PDFPageLeaf): PageKey | null {
  const contents = page.lookup(CONTENTS);
  const key: unknown[] = [page, page.get(CONTENTS), contents];
  if (contents instanceof PDFArray) for (let at = 0; at < contents.size(); at++) key.push(contents.lookup(at));
  const resources = pageResources(page);
  key.push(resources);
  let entries = 0;
  for (const [category] of resources?.entries() ?? []) {
    const values = resources?.lookup(category);
    key.push(category, values);
    if (!(values instanceof PDFDict)) continue;
    for (const [name] of values.entries()) {
      if (++entries > MAX_KEY_ENTRIES) return null;
      key.push(name, values.lookup(name));
    }
  }
  return key;
}

export function writePageState({ page, rest }: PageState, ops: readonly ContentOp[]): void {
  const content = serializeContent(ops);
  setPageContents(page, rest ? joinBytes([content, LINE_FEED, rest]) : content);
}

const itemsByIndex = new WeakMap<readonly ContentItem[], ReadonlyMap<number, ContentItem>>();

/** What the operation at a place draws, if it is of the kind. */
export function itemAt<Kind extends ContentItem["kind"]>(items: readonly ContentItem[], kind: Kind, index: number) {
  const item = knownByIndex(items).get(index);
  return item?.kind === kind ? (item as Extract<ContentItem, { kind: Kind }>) : null;
}

/** The last thing that is painted before an operation. */
export function paintedBefore(items: readonly ContentItem[], index: number): ContentItem | null {
  const known = knownByIndex(items);
  for (let at = index - 1; at >= 0; at--) {
    const item = known.get(at);
    if (item && (item.kind !== "path" || item.paint !== "n")) return item;
  }
  return null;
}

function knownByIndex(items: readonly ContentItem[]): ReadonlyMap<number, ContentItem> {
  const known = itemsByIndex.get(items) ?? new Map(items.map((item) => [item.index, item]));
  itemsByIndex.set(items, known);
  return known;
}

/** What an id of `listPageObjects` names. */
export function findObject<Kind extends "text" | "image">({ items }: PageState, id: string, kind: Kind) {
  const index = /^.(\d+)$/.exec(id);
  const item = index && itemAt(items, kind, Number(index[1]));
  return item ?? refuseStale(`content object ${id}`);
}

export function findTextOrPicture(state: PageState, id: string) {
  return id.startsWith("t") ? findObject(state, id, "text") : findObject(state, id, "image");
}

export function refuseStale(what: string, fault = "is not"): never {
  throw new PagesError("not-found", `${what} ${fault} on this page (the page changed; list it again)`);
}
