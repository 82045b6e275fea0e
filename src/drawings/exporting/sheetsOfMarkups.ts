import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import { titleBlockNumberKey, titleWordsOf } from "@app/model/sheets/title-blocks/titleBlock";
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { linkedPageOf } from "@quorvel/annotations/model/markupPages";
import {
  attributeOf,
  childElements,
  childNamed,
  localName,
  makeJsonElement,
  parseXml,
  serializeXml,
  textOf,
  withAttribute,
  type XmlElement,
} from "@quorvel/core/guardedXml";
import { linkFromXfdf, linkWithPage } from "@quorvel/core/links/linkRecord";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { movedBeside, type PageWay } from "../drafts/pageWays";
import { drawingBaseName } from "./downloads";

/**
 * Markups that go out as XFDF say on which sheets they stand. Loaded into another issue of the drawing, whose sheets stand in
 * another order, they come to the same sheets.
 */

interface NamedSheet {
  readonly page: PageIndex;
  readonly number: string | null;
  readonly title: string | null;
}

/** Files hold it: never renamed. */
const SHEETS = "quorvel-sheets";
/** Reading the title blocks of more takes longer than a person waits. */
const MOST_SHEETS = 300;
const MAX_NAME = 200;
/** How often a person who waits for the title blocks learns how far that is. */
const TELL_EVERY_MS = 2000;
/** Sheets that a sentence calls by their names. */
const MAX_TOLD = 3;

/** The text with the names of the sheets that it tells of. They are read while it is written. */
export async function withSheetNames(
  writing: Promise<string>,
  drawing: Drawing | null,
  engine: Pick<MarkupAdapter, "engineHandles" | "elementsBesideMarkups">,
): Promise<string> {
  const document = engine.engineHandles()?.backend;
  if (!drawing || !document) return writing;
  const pages = new Set<PageIndex>();
  const note: PageWay = (page) => {
    pages.add(page);
    return page;
  };
  for (const markup of drawing.store.all()) {
    note(markup.page);
    note(linkedPageOf(markup) ?? markup.page);
  }
  movedBeside(engine.elementsBesideMarkups(), note);
  if (pages.size === 0 || pages.size > MOST_SHEETS) return writing;
  const [xfdf, sheets] = await Promise.all([writing, readSheets(document, [...pages])]);
  const end = xfdf.lastIndexOf("</");
  return `${xfdf.slice(0, end)}${serializeXml(makeJsonElement(SHEETS, sheets))}${xfdf.slice(end)}`;
}

async function readSheets(document: PdfDocument, pages: readonly PageIndex[], isTold = false): Promise<NamedSheet[]> {
  const sheets: NamedSheet[] = [];
  let told = Date.now();
  for (const page of pages) {
    if (isTold && Date.now() - told > TELL_EVERY_MS) {
      told = Date.now();
      showToast(`Looking for the sheets of the markups: ${sheets.length} of ${pages.length} read.`);
    }
    const { number = null, title = null } = (await readSheetTitleBlock(document, page)) ?? {};
    sheets.push({ page, number, title });
  }
  return sheets;
}

export interface PlacedXfdf {
  readonly xfdf: string;
  /** What the person has to know about where the markups went; empty when all are where they were made. */
  readonly told: string;
  readonly isWorrying: boolean;
}

/** An XFDF text with its markups on the pages where this drawing has their sheets. */
export async function onTheirSheets(
  xfdf: string,
  document: PdfDocument | undefined,
  drawingName = "",
): Promise<PlacedXfdf> {
  const asItIs = { xfdf, told: "", isWorrying: false };
  if (!document) return asItIs;
  if (!xfdf.includes(`<${SHEETS}`)) {
    return { ...asItIs, told: document.pageCount > 1 ? otherFileText(xfdf, drawingName) : "" };
  }
  const root = parseXml(xfdf, { keepsLayout: true });
  const sheets = toldSheets(root);
  const children = root.children.filter((child) => typeof child === "string" || localName(child.name) !== SHEETS);
  const without = { ...root, children };
  const places = await findSheets(sheets, document);
  const missing = sheets.filter((sheet) => nameKeys(sheet).length > 0 && !places.has(sheet.page));
  const names = missing.slice(0, MAX_TOLD).map(sheetName).join(", ");
  const more = missing.length > MAX_TOLD ? ` and ${missing.length - MAX_TOLD} more` : "";
  if ([...places].every(([from, to]) => from === to)) {
    const told = missing.length > 0 ? `Check where they stand: no sheet here is called ${names}${more}.` : "";
    return { xfdf: serializeXml(without, { declaration: true }), told, isWorrying: missing.length > 0 };
  }
  const { moved, left } = onPages(without, (page) => places.get(page) ?? -1);
  const lost = `${countText(left, "markup")} for sheets that it doesn't have ${left === 1 ? "was" : "were"} left out`;
  return {
    xfdf: serializeXml(moved, { declaration: true }),
    told: `The sheets have other places here: each markup is on its own sheet.${
      left > 0 ? ` ${lost}${names && `: ${names}${more}`}.` : ""
    }`,
    isWorrying: left > 0,
  };
}

/** Other programs name the file alone, in an element of its own. */
function otherFileText(xfdf: string, drawingName: string): string {
  const file = /<f\s/.test(xfdf) ? childNamed(parseXml(xfdf), "f") : null;
  const name = (file && attributeOf(file, "href"))?.split(/[\\/]/).at(-1) ?? "";
  if (!name || drawingBaseName(name).toLowerCase() === drawingBaseName(drawingName).toLowerCase()) return "";
  return `They were made for ${shortenName(name)}, and are on the pages of the same numbers here.`;
}

function toldSheets(root: XmlElement): NamedSheet[] {
  const element = childNamed(root, SHEETS);
  const list = element && parseJson(textOf(element));
  const nameIn = (value: unknown) => (typeof value === "string" ? value.slice(0, MAX_NAME) : null);
  return (Array.isArray(list) ? list.slice(0, MOST_SHEETS) : []).flatMap((entry) => {
    if (!isPlainObject(entry) || !Number.isSafeInteger(entry.page) || Number(entry.page) < 0) return [];
    return [{ page: Number(entry.page), number: nameIn(entry.number), title: nameIn(entry.title) }];
  });
}

/** The surest first: the sheet's number, then its title. */
function nameKeys({ number, title }: NamedSheet): string[] {
  const words = titleWordsOf(title ?? "").join(" ");
  return [...(number ? [`number ${titleBlockNumberKey(number)}`] : []), ...(words ? [`title ${words}`] : [])];
}

function sheetName({ page, number, title }: NamedSheet): string {
  return shortenName([number, title].filter(Boolean).join(" ") || `page ${pageNumberOf(page)}`, 40);
}

/** Where the document has the sheets. One whose name several pages have, none of them in its place, isn't found. */
async function findSheets(
  wanted: readonly NamedSheet[],
  document: PdfDocument,
): Promise<ReadonlyMap<PageIndex, PageIndex>> {
  const { pageCount } = document;
  const inPlace = await readSheets(
    document,
    wanted.map(({ page }) => page).filter((page) => page < pageCount),
  );
  const known = new Map(inPlace.map((sheet) => [sheet.page, sheet]));
  const places = new Map<PageIndex, PageIndex>();
  const isInPlace = (sheet: NamedSheet) => {
    const there = known.get(sheet.page);
    return there !== undefined && nameKeys(sheet)[0] === nameKeys(there)[0];
  };
  for (const sheet of wanted) if (isInPlace(sheet)) places.set(sheet.page, sheet.page);
  if (places.size === wanted.length || pageCount > MOST_SHEETS) return places;

  const others = Array.from({ length: pageCount }, (_, page) => page).filter((page) => !known.has(page));
  const all = [...inPlace, ...(await readSheets(document, others, true))];
  const taken = new Set(places.values());
  for (const sheet of wanted) {
    if (places.has(sheet.page)) continue;
    for (const key of nameKeys(sheet)) {
      const found = all.filter((other) => !taken.has(other.page) && nameKeys(other).includes(key));
      if (found.length !== 1) continue;
      places.set(sheet.page, found[0]!.page);
      taken.add(found[0]!.page);
      break;
    }
  }
  return places;
}

/** `left` counts the markups whose page has no place. */
function onPages(root: XmlElement, way: PageWay): { readonly moved: XmlElement; readonly left: number } {
  let left = 0;
  const placed = (markup: XmlElement): XmlElement[] => {
    const page = attributeOf(markup, "page");
    if (page === null) return [markup];
    const place = way(Number(page));
    const target = linkFromXfdf(markup)?.target;
    const linked = target?.kind === "page" ? way(target.page) : null;
    if (place < 0 || (linked !== null && linked < 0)) {
      left++;
      return [];
    }
    const moved = withAttribute(markup, "page", String(place));
    return [linked === null ? moved : linkWithPage(moved, linked)];
  };
  const children = root.children.map((child) => {
    if (typeof child === "string") return child;
    if (localName(child.name) === "annots") return { ...child, children: childElements(child).flatMap(placed) };
    return movedBeside([child], way)[0]!;
  });
  return { moved: { ...root, children }, left };
}
