import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import { likelyWay, readSheetPlace, type SheetPlace, type SheetWay, savedPlace } from "@app/model/sheets/sheetWays";
import { titleBlockNumberKey, titleWordsOf } from "@app/model/sheets/title-blocks/titleBlock";
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { askInDialog } from "@app/state/dialogQuestion";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { linkedPageOf } from "@quorvel/annotations/model/markupPages";
import { readXfdfElement } from "@quorvel/annotations/xfdf/documents";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { wait } from "@quorvel/core/events/wait";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import {
  attributeOf,
  childElements,
  childNamed,
  localName,
  makeJsonElement,
  parseXml,
  serializeXml,
  withAttribute,
  type XmlElement,
} from "@quorvel/core/guardedXml";
import { isSameList } from "@quorvel/core/isSameList";
import { linkFromXfdf, linkWithPage } from "@quorvel/core/links/linkRecord";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { besideOnNewSheets, entriesOf, markupOnNewSheets, movedBeside, type PageWay } from "../drafts/pageWays";
import { drawingBaseName } from "./downloads";

/**
 * Markups that go out as XFDF say on which sheets they stand. Loaded into another issue of the drawing, whose sheets stand in
 * another order or are stored in another way, they come to the same places of the same sheets.
 */

interface NamedSheet {
  readonly page: PageIndex;
  readonly number: string | null;
  readonly title: string | null;
  /** How the sheet is stored: another program may turn the next issue of it, or count its places, in another way. */
  readonly place?: SheetPlace;
}

/** Files hold it: never renamed. */
const SHEETS = "quorvel-sheets";
/** Reading the title blocks of more takes longer than a person waits. */
const MOST_SHEETS = 300;
/** So long the names may hold up a save, which people do all the time, and a file that they hand on. */
const MOST_SAVING_MS = 2000;
const MOST_EXPORTING_MS = 10_000;
const MAX_NAME = 200;
/** How often a person who waits for the title blocks learns how far that is. */
const TELL_EVERY_MS = 2000;
/** Sheets that a sentence calls by their names. */
const MAX_TOLD = 3;

interface GoingOut {
  /** The ids of the markups that the text lacks. */
  readonly leftOut?: ReadonlySet<string>;
  /** Whether the person only saves, and doesn't wait until the names of all sheets are read. */
  readonly isSave: boolean;
}

/** The text with the names of the sheets that it tells of, as far as they can be read while it is written and soon after. */
export async function withSheetNames(
  writing: Promise<string>,
  drawing: Drawing | null,
  engine: Pick<MarkupAdapter, "engineHandles" | "elementsBesideMarkups">,
  { leftOut, isSave }: GoingOut,
): Promise<string> {
  const document = engine.engineHandles()?.backend;
  if (!drawing || !document) return writing;
  const { pageIds } = drawing;
  const { pageCount } = document;
  const pages = new Set<PageIndex>();
  /** Their names may be what is to be redacted. */
  const secret = new Set<PageIndex>();
  const note: PageWay = (page) => {
    if (page >= 0 && page < pageCount) pages.add(page); // links and viewports can be for pages that there aren't
    return page;
  };
  for (const markup of drawing.store.all()) {
    if (markup.type === "redact") secret.add(markup.page);
    if (leftOut?.has(markup.id)) continue;
    note(markup.page);
    note(linkedPageOf(markup) ?? markup.page);
  }
  movedBeside(engine.elementsBesideMarkups(), note);
  if (pages.size === 0 || pages.size > MOST_SHEETS) return writing;
  const mostMs = isSave ? MOST_SAVING_MS : MOST_EXPORTING_MS;
  const [xfdf, read] = await Promise.all([writing, sheetsInTime(document, [...pages], mostMs)]);
  if (drawing.pageIds !== pageIds) return xfdf; // the names may be those of other pages
  const sheets = Array.from(pages, (page) => {
    const { place, ...sheet } = read.get(page) ?? { page, number: null, title: null };
    return {
      ...(secret.has(page) ? { page, number: null, title: null } : sheet),
      ...(place && { place: savedPlace(place) }),
    };
  });
  const end = xfdf.lastIndexOf("</");
  return `${xfdf.slice(0, end)}${serializeXml(makeJsonElement(SHEETS, sheets))}${xfdf.slice(end)}`;
}

/**
 * Gives what it has read after that time, and more as it goes on: for the next save, while nobody needs the page and the
 * drawing stays in front.
 */
async function sheetsInTime(
  document: PdfDocument,
  pages: readonly PageIndex[],
  mostMs: number,
): Promise<ReadonlyMap<PageIndex, NamedSheet>> {
  const drawing = frontDrawing();
  const pageIds = drawing?.pageIds;
  const sheets = new Map<PageIndex, NamedSheet>();
  const tell = progressOf(sheets, pages.length);
  let isOver = false;
  const goesOn = async () => {
    if (!isOver) {
      tell();
      return true;
    }
    await idleMoment();
    return frontDrawing() === drawing && drawing?.pageIds === pageIds;
  };
  const reading = readSheets(document, pages, sheets, goesOn).catch((error) =>
    console.error("the names of the sheets could not be read:", error),
  );
  await Promise.race([reading, wait(mostMs)]);
  isOver = true;
  return sheets;
}

/** Adds the sheets that aren't known yet, for as long as it `goesOn`. */
async function readSheets(
  document: PdfDocument,
  pages: readonly PageIndex[],
  known: Map<PageIndex, NamedSheet>,
  goesOn: () => boolean | Promise<boolean>,
): Promise<void> {
  for (const page of pages) {
    if (known.has(page)) continue;
    if (!(await goesOn())) return;
    known.set(page, await readSheet(document, page));
  }
}

/** To be called again and again: now and then it tells how many sheets are read. */
function progressOf(known: ReadonlyMap<PageIndex, NamedSheet>, count: number): () => void {
  let told = Date.now();
  return () => {
    if (Date.now() - told <= TELL_EVERY_MS) return;
    told = Date.now();
    showToast(`Looking for the sheets of the markups: ${known.size} of ${count} read.`);
  };
}

async function readSheet(document: PdfDocument, page: PageIndex): Promise<NamedSheet> {
  const { number = null, title = null } = (await readSheetTitleBlock(document, page)) ?? {};
  const { mediaBox, rotation, userUnit } = document.geometry(page);
  return { page, number, title, place: { mediaBox, rotation, userUnit } };
}

export interface PlacedXfdf {
  readonly xfdf: string;
  /** What the person has to know about where the markups went; empty when all are where they were made. */
  readonly told: string;
  readonly isWorrying: boolean;
}

/**
 * An XFDF text with its markups on the pages where this drawing has their sheets. The person is asked when a sheet isn't surely
 * found.
 */
export async function onTheirSheets(
  xfdf: string,
  document: PdfDocument | undefined,
  drawing: Drawing | null,
): Promise<PlacedXfdf> {
  const asItIs = { xfdf, told: "", isWorrying: false };
  if (!document) return asItIs;
  if (!xfdf.includes(`<${SHEETS}`)) {
    return { ...asItIs, told: document.pageCount > 1 ? otherFileText(xfdf, drawing?.name ?? "") : "" };
  }
  const root = parseXml(xfdf, { keepsLayout: true });
  const sheets = toldSheets(root);
  const children = root.children.filter((child) => typeof child === "string" || localName(child.name) !== SHEETS);
  const without = { ...root, children };
  const pageIds = drawing?.pageIds;
  const { places, unsure } = await findSheets(sheets, document, () => assertInFront(drawing));
  for (const { page } of sheets) await document.readPage(places.get(page) ?? page).catch(() => {}); // tells how it is stored
  assertInFront(drawing);
  const samePlaces = onSamePlaces(without, sheets, document, (page) => page);
  const unsureText = unsure.length > 0 ? `Check where they stand: ${namesText(unsure)} can't be found for sure.` : "";
  const onSamePages = {
    xfdf: serializeXml(samePlaces.root, { declaration: true }),
    told: unsureText || samePlaces.told,
    isWorrying: unsure.length > 0,
  };
  if ([...places].every(([from, to]) => from === to)) return onSamePages;
  const placed = onSamePlaces(without, sheets, document, (page) => places.get(page) ?? -1);
  const { moved, left } = elementsOnPages(placed.root, (page) => places.get(page) ?? -1);
  const nameless = left > 0 ? sheets.filter((sheet) => nameKeys(sheet).length === 0) : [];
  const names = namesText([...unsure, ...nameless]);
  if ((left > 0 || names) && !(await asksToMove(left, names))) return onSamePages;
  if (drawing?.pageIds !== pageIds) throw new Error("the pages were changed meanwhile. Load them again.");
  const lost = `${countText(left, "markup")} for sheets that it doesn't have ${left === 1 ? "was" : "were"} left out`;
  return {
    xfdf: serializeXml(moved, { declaration: true }),
    told: `The sheets have other places here: each markup is on its own sheet.${
      left > 0 ? ` ${lost}${names && `: ${names}`}.` : ""
    }${placed.told && ` ${placed.told}`}`,
    isWorrying: left > 0,
  };
}

/**
 * Has markups and viewports show where they did on sheets that are stored in another way here: turned, with another origin or
 * in another unit. `way` leads to the pages of the document.
 */
function onSamePlaces(
  root: XmlElement,
  sheets: readonly NamedSheet[],
  document: PdfDocument,
  way: PageWay,
): { readonly root: XmlElement; readonly told: string } {
  const ways = new Map<PageIndex, SheetWay>();
  const resized: NamedSheet[] = [];
  for (const sheet of sheets) {
    const page = way(sheet.page);
    if (!sheet.place || page < 0 || page >= document.pageCount) continue;
    const there = likelyWay(sheet.place, document.geometry(page));
    if (there.isGuess) resized.push(sheet);
    if (there.way !== IDENTITY_MATRIX) ways.set(sheet.page, there);
  }
  const have = resized.length === 1 ? "has" : "have";
  const told = resized.length > 0 ? `Check where they lie: ${namesText(resized)} ${have} another size here.` : "";
  if (ways.size === 0) return { root, told };
  const carried = (element: XmlElement) => {
    const markup = readXfdfElement(element);
    const there = markup && markupOnNewSheets(markup, ways);
    return there && there !== markup ? writeXfdfElement(there) : element;
  };
  const children = root.children.map((child) => {
    if (typeof child === "string") return child;
    if (localName(child.name) === "annots") return { ...child, children: childElements(child).map(carried) };
    return besideOnNewSheets([child], ways)[0]!;
  });
  return { root: { ...root, children }, told };
}

function asksToMove(left: number, names: string): Promise<boolean> {
  const unsure = names && ` Not all are found for sure: ${names}.`;
  const lost = left > 0 ? ` ${countText(left, "markup")} would be left out.` : "";
  return askInDialog({
    title: "Put the markups on their sheets?",
    text: `The sheets have other places here than where the markups were made.${unsure}${lost}`,
    action: "On their sheets",
    refusal: "On the same pages",
  });
}

function namesText(sheets: readonly NamedSheet[]): string {
  const names = sheets.slice(0, MAX_TOLD).map(sheetName).join(", ");
  return sheets.length > MAX_TOLD ? `${names} and ${sheets.length - MAX_TOLD} more` : names;
}

/** Other programs name the file alone, in an element of its own. */
function otherFileText(xfdf: string, drawingName: string): string {
  const file = /<f\s/.test(xfdf) ? childNamed(parseXml(xfdf), "f") : null;
  const name = (file && attributeOf(file, "href"))?.split(/[\\/]/).at(-1) ?? "";
  if (!name || drawingBaseName(name).toLowerCase() === drawingBaseName(drawingName).toLowerCase()) return "";
  return `It was made for ${shortenName(name)}: its markups are on the pages of the same numbers here.`;
}

function toldSheets(root: XmlElement): NamedSheet[] {
  const element = childNamed(root, SHEETS);
  const list = (element && entriesOf(element)) ?? [];
  const nameIn = (value: unknown) => (typeof value === "string" ? value.slice(0, MAX_NAME) : null);
  return list.slice(0, MOST_SHEETS).flatMap((entry) => {
    if (!Number.isSafeInteger(entry.page) || Number(entry.page) < 0) return [];
    const place = readSheetPlace(entry.place);
    return [{ page: Number(entry.page), number: nameIn(entry.number), title: nameIn(entry.title), place }];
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

interface FoundSheets {
  readonly places: ReadonlyMap<PageIndex, PageIndex>;
  /** Those with a name that no page has, or several, and those elsewhere of which only the number or the title is the same. */
  readonly unsure: readonly NamedSheet[];
}

/** Where the document has the sheets. `check` fails once nobody waits for them any more. */
async function findSheets(
  wanted: readonly NamedSheet[],
  document: PdfDocument,
  check: () => void,
): Promise<FoundSheets> {
  const { pageCount } = document;
  const named = wanted.filter((sheet) => nameKeys(sheet).length > 0);
  const known = new Map<PageIndex, NamedSheet>();
  const tell = progressOf(known, pageCount);
  const goesOn = () => {
    check();
    tell();
    return true;
  };
  const inPlace = named.map(({ page }) => page).filter((page) => page < pageCount);
  await readSheets(document, inPlace, known, goesOn);
  const isInPlace = (sheet: NamedSheet) => {
    const there = known.get(sheet.page);
    return there !== undefined && isSameList(nameKeys(sheet), nameKeys(there));
  };
  const elsewhere = named.filter((sheet) => !isInPlace(sheet));
  if (elsewhere.length === 0) return { places: new Map(), unsure: [] };
  if (pageCount > MOST_SHEETS) return { places: new Map(), unsure: elsewhere };

  const all = Array.from({ length: pageCount }, (_, page) => page);
  await readSheets(document, all, known, goesOn);
  const places = new Map<PageIndex, PageIndex>();
  const unsure: NamedSheet[] = [];
  for (const sheet of named) {
    const found = placeOf(sheet, [...known.values()]);
    const place = found && ![...places.values()].includes(found.page) ? found.page : null;
    if (place !== null) places.set(sheet.page, place);
    if (!found || place === null || (place !== sheet.page && isCalledOtherwise(sheet, found))) unsure.push(sheet);
  }
  return { places, unsure };
}

/** Whether two sheets that share a number or a title have another title or number. */
function isCalledOtherwise(one: NamedSheet, other: NamedSheet): boolean {
  const [keys, others] = [nameKeys(one), nameKeys(other)];
  return keys.length === others.length && !isSameList(keys, others);
}

/** The only one of the sheets with the same number and title, else with the same number, else with the same title. */
function placeOf(sheet: NamedSheet, sheets: readonly NamedSheet[]): NamedSheet | null {
  const keys = nameKeys(sheet);
  for (const shared of [keys, ...keys.map((key) => [key])]) {
    const found = sheets.filter((other) => shared.every((key) => nameKeys(other).includes(key)));
    if (found.length === 1) return found[0]!;
  }
  return null;
}

/** `left` counts the markups whose page has no place. */
function elementsOnPages(root: XmlElement, way: PageWay): { readonly moved: XmlElement; readonly left: number } {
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
