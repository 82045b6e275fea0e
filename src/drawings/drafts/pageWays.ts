import type { RedactionLeftover } from "@app/state/engine-access/hooks/commandHooks";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { parseViewport, savedViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformRect } from "@quorvel/core/geometry/rect";
import { makeJsonElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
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

export interface SheetWay {
  /** From a place on a sheet to the same place on the one that has replaced it. */
  readonly way: Matrix;
  /** How many times as large the new sheet shows the same. */
  readonly print: number;
}

/** By the page of the old sheet. */
export type SheetWays = ReadonlyMap<PageIndex, SheetWay>;

/** Moves the boxes of viewports with what they lie on, and has all scales measure on a print of another size as before. */
export function besideOnNewSheets(elements: readonly XmlElement[], ways: SheetWays): readonly XmlElement[] {
  return elements.map((element) => {
    const { name } = element;
    const entries = name === "quorvel-viewports" || name === "quorvel-page-scales" ? entriesOf(element) : null;
    const moved = entries?.map((entry) =>
      name === "quorvel-viewports"
        ? viewportOnNewSheet(entry, ways.get(Number(entry.page)))
        : scaleOnNewSheet(entry, ways.get(Number(entry.page) - 1)),
    );
    return moved ? makeJsonElement(name, moved) : element;
  });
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
