import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { serializeXml, type XmlElement } from "@quorvel/core/guardedXml";
import { unannotated } from "./written";

/** What a drawing's file brought along, as the drawing took it over. A save leaves alone what is still the same. */
interface AsRead {
  readonly markups: ReadonlyMap<string, Annotation>;
  /** What stood beside the markups; null once there was something else. */
  beside: string | null;
  readonly inFile: FileElements;
}

/** What stands beside the markups of a file. */
export interface FileElements {
  readonly elements: readonly XmlElement[];
  /** The pages by which they count. */
  readonly pageIds: Drawing["pageIds"];
}

const filesRead = new WeakMap<Drawing, AsRead>();
/** Undo brings markups back as they were, but as other records. */
const compared = new WeakMap<Annotation, boolean>();

/** Whether this is known of a drawing: then what is read later came with new pages. */
export function wasRead(drawing: Drawing): boolean {
  return filesRead.has(drawing);
}

/**
 * To be told when the markups of a drawing's own file were read, and those of pages that were put in. Beside them the
 * drawing may have other elements by then than the file.
 */
export function noteAsRead(
  drawing: Drawing,
  markups: readonly Annotation[],
  beside: readonly XmlElement[],
  elements: readonly XmlElement[] = [],
): void {
  const former = filesRead.get(drawing);
  const read = markups.map((markup) => [markup.id, markup] as const);
  if (former) {
    filesRead.set(drawing, { ...former, markups: new Map([...former.markups, ...read]), beside: null });
    return;
  }
  filesRead.set(drawing, {
    markups: new Map(read),
    beside: drawing.changes === 0 ? textOf([...beside, ...unannotated(markups)]) : null,
    inFile: { elements, pageIds: drawing.pageIds },
  });
}

export function elementsAsRead(drawing: Drawing): FileElements | undefined {
  return filesRead.get(drawing)?.inFile;
}

/** The markup as the drawing's file brought it along; undefined for all others. */
export function markupAsRead(drawing: Drawing, id: string): Annotation | undefined {
  return filesRead.get(drawing)?.markups.get(id);
}

/** Pages can have moved since: a markup that only went along is the same. */
export function isAsRead(drawing: Drawing, markup: Annotation): boolean {
  const read = filesRead.get(drawing)?.markups.get(markup.id);
  if (!read || read === markup) return read !== undefined;
  const known = compared.get(markup);
  if (known !== undefined) return known;
  const isSame = writeXfdf([read]) === writeXfdf([{ ...markup, page: read.page }]);
  compared.set(markup, isSame);
  return isSame;
}

/** Whether the file can keep what it has beside its markups. Once a save may have written something else, it can't. */
export function leavesBeside(drawing: Drawing, beside: readonly XmlElement[]): boolean {
  const read = filesRead.get(drawing);
  if (!read || read.beside === textOf(beside)) return read !== undefined;
  read.beside = null;
  return false;
}

function textOf(elements: readonly XmlElement[]): string {
  return elements.map((element) => serializeXml(element)).join("");
}
