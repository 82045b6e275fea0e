import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import { titleBlockNumberKey } from "@app/model/sheets/title-blocks/titleBlock";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { withSource } from "./sourcePictures";

/** Reading more takes longer than a person waits. */
const MOST_SHEETS = 300;

/** What was read of the sheets of other files, which are soon closed again: the choice of pages changes, the sheets don't. */
const numbersInSources = new WeakMap<InsertSource["bytes"], Map<PageNumber, string | null>>();

/** How new pages go with those that they replace, by the numbers of their sheets. */
export interface SheetPairs {
  /**
   * As many new pages in the order of the sheets that they replace; what has no partner fills the gaps. Null when the numbers
   * say nothing, or the order that there is already.
   */
  readonly order: readonly PageNumber[] | null;
  /** The replaced pages whose sheet isn't among as many new ones, though others are. */
  readonly gone: readonly PageNumber[];
  /**
   * When there are more or fewer new pages: for each of them the replaced one that shows the same sheet, or null. Null when the
   * numbers say nothing, or what the order says already.
   */
  readonly formerPages: readonly (PageNumber | null)[] | null;
}

const NO_PAIRS: SheetPairs = { order: null, gone: [], formerPages: null };

export async function pairBySheetNumbers(
  pages: readonly PageNumber[],
  source: InsertSource,
  replacements: readonly PageNumber[],
  signal?: AbortSignal,
): Promise<SheetPairs> {
  const isOneForOne = pages.length === replacements.length;
  const backend = engineInFront().engineHandles()?.backend;
  const most = Math.max(pages.length, replacements.length);
  if (!backend || most < 2 || most > MOST_SHEETS) return NO_PAIRS;
  const old = await numbersOf(backend, pages, new Map(), signal);
  const known = numbersInSources.get(source.bytes) ?? new Map<PageNumber, string | null>();
  numbersInSources.set(source.bytes, known);
  const renewed = await withSource(source, (document) => numbersOf(document, replacements, known, signal));
  const isOnlyOne = (side: readonly (string | null)[], number: string) =>
    side.indexOf(number) === side.lastIndexOf(number);
  const partners = old.map((number) => {
    const isSure = number !== null && isOnlyOne(old, number) && isOnlyOne(renewed, number);
    return isSure ? (replacements[renewed.indexOf(number)] ?? null) : null;
  });
  if (partners.every((page) => page === null)) return NO_PAIRS;
  const gone = pages.filter((_, place) => old[place] !== null && !renewed.includes(old[place]!));
  const taken = new Set(partners);
  if (isOneForOne) {
    const free = replacements.filter((page) => !taken.has(page));
    const order = partners.map((page) => page ?? free.shift()!);
    const isSame = order.every((page, place) => page === replacements[place]);
    return { ...NO_PAIRS, order: isSame ? null : order, gone };
  }
  // Sheets without a number, such as covers, keep to their order.
  const unknown = pages.filter((page, place) => partners[place] === null && !gone.includes(page));
  const formerPages = replacements.map((page, place) => {
    if (taken.has(page)) return pages[partners.indexOf(page)]!;
    const isAdded = renewed[place] !== null && !old.includes(renewed[place]!);
    return isAdded ? null : (unknown.shift() ?? null);
  });
  const isSame = formerPages.every((page, place) => page === (pages[place] ?? null));
  return { ...NO_PAIRS, formerPages: isSame ? null : formerPages };
}

async function numbersOf(
  document: PdfDocument,
  pages: readonly PageNumber[],
  known: Map<PageNumber, string | null>,
  signal?: AbortSignal,
): Promise<(string | null)[]> {
  for (const page of pages) {
    if (known.has(page)) continue;
    signal?.throwIfAborted();
    const number = (await readSheetTitleBlock(document, page - 1))?.number;
    known.set(page, number ? titleBlockNumberKey(number) : null);
  }
  return pages.map((page) => known.get(page) ?? null);
}
