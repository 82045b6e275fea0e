import { type Matchline, parseMatchlines } from "@app/model/measuring/rules/matchlines";
import type { SheetWay } from "@app/model/sheets/sheetWays";
import type { RedactionLeftover } from "@app/state/engine-access/hooks/commandHooks";
import { markupOnNewSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { type Annotation, newId } from "@quorvel/annotations/model/markupRecord";
import { parseViewport, savedViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import { IDENTITY_MATRIX, transformPoint } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import {
  attributeOf,
  childElements,
  makeElement,
  makeJsonElement,
  textOf,
  withAttribute,
  type XmlElement,
} from "@quorvel/core/guardedXml";
import { linkFromXfdf, linkToPlace } from "@quorvel/core/links/linkRecord";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { printedDrawingScale } from "@quorvel/measure/scales/drawingScale";
import { printedScale } from "@quorvel/measure/scales/scale";

/** Where a page of one file stands in another one, both counted from 0; -1 where it isn't there. */
export type PageWay = (page: number) => number;

export function pageWay(from: readonly string[], to: readonly string[]): PageWay {
  if (from === to) return (page) => page;
  const places = new Map(to.map((id, page) => [id, page]));
  return (page) => places.get(from[page]) ?? -1;
}

/** What was found on a page that isn't there is told of the file as a whole. */
export function movedLeftovers(left: readonly RedactionLeftover[], way: PageWay): readonly RedactionLeftover[] {
  return left.map(({ kind, page }) => ({ kind, page: page === 0 ? 0 : way(page - 1) + 1 }));
}

/** What a drawing holds beside its markups as lists of entries, with the members that name pages and their first page. */
const PAGED_ELEMENTS: ReadonlyMap<string, { readonly members: readonly string[]; readonly first: 0 | 1 }> = new Map([
  ["quorvel-page-scales", { members: ["page"], first: 1 }],
  ["quorvel-viewports", { members: ["page"], first: 0 }],
  ["quorvel-matchlines", { members: ["from", "to"], first: 1 }],
]);

type Entry = { readonly [member: string]: unknown };

/** By the page of the old sheet. */
export type SheetWays = ReadonlyMap<PageIndex, SheetWay>;

/** How entries stand on sheets that have taken the place of others. */
const ON_NEW_SHEETS: ReadonlyMap<string, (entry: Entry, ways: SheetWays) => Entry> = new Map([
  ["quorvel-viewports", (entry, ways) => viewportOnNewSheet(entry, ways.get(Number(entry.page)))],
  ["quorvel-page-scales", (entry, ways) => scaleOnNewSheet(entry, ways.get(Number(entry.page) - 1))],
  ["quorvel-matchlines", matchlineOnNewSheets],
]);

/** A markup after sheets have taken the place of others: it, and the place that a link leads to, stay where they showed. */
export function markupOnNewSheets(markup: Annotation, ways: SheetWays): Annotation {
  const sheet = ways.get(markup.page);
  const carried = sheet ? markupOnNewSheet(markup, sheet.way, sheet.print) : markup;
  const target = carried.type === "unknown" ? linkFromXfdf(carried.element)?.target : null;
  if (carried.type !== "unknown" || target?.kind !== "page") return carried;
  const { x = null, y = null } = target.at ?? {};
  const way = ways.get(target.page)?.way;
  if (!way || !target.at || x === null || y === null) return carried;
  return {
    ...carried,
    element: linkToPlace(carried.element, target.page, { ...target.at, ...transformPoint(way, { x, y }) }),
  };
}

/** Moves viewports and matchlines with what they lie on, and has all scales measure on a print of another size as before. */
export function besideOnNewSheets(elements: readonly XmlElement[], ways: SheetWays): readonly XmlElement[] {
  return elements.map((element) => {
    const onNewSheets = ON_NEW_SHEETS.get(element.name);
    const entries = onNewSheets && entriesOf(element);
    return entries
      ? makeJsonElement(
          element.name,
          entries.map((entry) => onNewSheets(entry, ways)),
        )
      : element;
  });
}

function matchlineOnNewSheets(entry: Entry, ways: SheetWays): Entry {
  const [join] = parseMatchlines([entry], Number.POSITIVE_INFINITY);
  if (!join) return entry;
  const onSheet = (line: Matchline, page: PageNumber) => {
    const { way = IDENTITY_MATRIX } = ways.get(page - 1) ?? {};
    return line.map((point) => transformPoint(way, point));
  };
  return { ...entry, fromLine: onSheet(join.fromLine, join.from), toLine: onSheet(join.toLine, join.to) };
}

function viewportOnNewSheet(entry: Entry, sheet: SheetWay | undefined): Entry {
  const viewport = sheet && parseViewport(entry, Number.POSITIVE_INFINITY);
  if (!viewport) return entry;
  const { way, print } = sheet;
  const { box, scale } = viewport;
  return { ...savedViewport({ ...viewport, box: transformRect(way, box), scale: printedScale(scale, print) }) };
}

function scaleOnNewSheet(entry: Entry, sheet: SheetWay | undefined): Entry {
  if (!sheet || sheet.print === 1) return entry;
  const [read] = readPageScales([entry], Number.POSITIVE_INFINITY);
  return read ? { page: read.page, ...printedDrawingScale(read.scale, sheet.print) } : entry;
}

/** Moves what belongs to pages along with them, and drops what belongs to a page that isn't there. */
export function movedBeside(elements: readonly XmlElement[], way: PageWay): XmlElement[] {
  return elements.map((element) => {
    if (element.name === "annots") return { ...element, children: movedMarkups(element, way) };
    const paged = PAGED_ELEMENTS.get(element.name);
    const entries = paged && entriesOf(element);
    if (!entries) return element;
    const { members, first } = paged;
    const moved = entries.map((entry) => {
      const pages = members.map((member) => way(Number(entry[member]) - first));
      const isThere = pages.every((page) => page >= 0);
      return isThere && { ...entry, ...Object.fromEntries(members.map((name, at) => [name, pages[at] + first])) };
    });
    return makeJsonElement(element.name, moved.filter(isPlainObject));
  });
}

/** Of those that PDF has no annotation for, such as marks for redaction, which tell the words under them. */
function movedMarkups(element: XmlElement, way: PageWay): XmlElement[] {
  return childElements(element).flatMap((markup) => {
    const page = way(Number(attributeOf(markup, "page")));
    return page < 0 ? [] : [withAttribute(markup, "page", String(page))];
  });
}

/** What other files have for pages of theirs that join a drawing, under ids that nothing in it has. */
export function broughtBeside(
  files: readonly { readonly elements: readonly XmlElement[]; readonly way: PageWay }[],
): XmlElement[] {
  const moved = files.flatMap(({ elements, way }) => movedBeside(elements, way));
  return Array.from(PAGED_ELEMENTS.keys(), (name) => {
    const entries = moved.flatMap((element) => (element.name === name ? (entriesOf(element) ?? []) : []));
    return makeJsonElement(
      name,
      entries.map((entry) => ("id" in entry ? { ...entry, id: newId() } : entry)),
    );
  });
}

/** As `broughtBeside`, the markups that PDF has no annotation for. */
export function broughtMarkups(files: Parameters<typeof broughtBeside>[0]): XmlElement[] {
  const markups = files.flatMap(({ elements, way }) =>
    elements.flatMap((element) => (element.name === "annots" ? movedMarkups(element, way) : [])),
  );
  const renamed = markups.map((markup) => withAttribute(markup, "name", newId()));
  return renamed.length > 0 ? [makeElement("annots", [], renamed)] : [];
}

/**
 * What the drawing should hold after a draft was laid over it: all that the draft has, and of the drawing's own what lies
 * on pages that the draft tells nothing of. An empty list takes away what was deleted.
 */
export function mergedBeside(
  own: readonly XmlElement[],
  draft: readonly XmlElement[],
  isUntold: (page: number) => boolean,
): XmlElement[] {
  const others = [...draft, ...own.filter(({ name }) => !draft.some((element) => element.name === name))].filter(
    ({ name }) => !PAGED_ELEMENTS.has(name),
  );
  const lists = Array.from(PAGED_ELEMENTS).flatMap(([name, { members, first }]) => {
    const found = [own, draft].map((elements) => elements.find((candidate) => candidate.name === name));
    // A list that nobody had would be news to the file, which a signature may forbid.
    if (!found.some(Boolean)) return [];
    const [ownEntries, kept] = found.map((element) => (element && entriesOf(element)) ?? []);
    const untold = ownEntries.filter((entry) => members.some((member) => isUntold(Number(entry[member]) - first)));
    return [makeJsonElement(name, [...kept, ...untold])];
  });
  return [...lists, ...others];
}

/** Whether both hold the same; a missing list is as good as an empty one. */
export function isSameBeside(a: readonly XmlElement[], b: readonly XmlElement[]): boolean {
  const texts = (elements: readonly XmlElement[]) =>
    elements
      .filter((element) => textOf(element) !== "[]")
      .map((element) => `${element.name} ${textOf(element)}`)
      .sort()
      .join("\n");
  return texts(a) === texts(b);
}

/** Null for an element that holds no list. */
export function entriesOf(element: XmlElement): Entry[] | null {
  const list = parseJson(textOf(element));
  return Array.isArray(list) ? list.filter(isPlainObject) : null;
}
