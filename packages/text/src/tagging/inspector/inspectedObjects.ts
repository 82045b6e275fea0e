import type { PageIndex } from "@quorvel/core/pageCounting";

/** What the objects of a tagged document tell about themselves. */
export interface InspectionResult {
  readonly objects: readonly InspectedObject[];
  readonly pieceInfo: readonly PieceInfoRecord[];
  /** Not all of the document was read. */
  readonly truncated: boolean;
}

export interface InspectedObject {
  readonly id: number;
  readonly type: string;
  /** What the type stands for. */
  readonly role: string | null;
  readonly name: string | null;
  readonly alt: string | null;
  readonly actualText: string | null;
  /** -1 when it isn't known. */
  readonly page: PageIndex;
  readonly box: ObjectBox | null;
  readonly properties: readonly InspectedEntry[];
  readonly attributes: readonly { readonly owner: string; readonly entries: readonly InspectedEntry[] }[];
  readonly layer: { readonly name: string; readonly usage: readonly InspectedEntry[] } | null;
}

export interface ObjectBox {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
}

export interface InspectedEntry {
  readonly name: string;
  readonly value: string;
}

/** Data that the program which made the file left in it for itself. */
export interface PieceInfoRecord {
  readonly where: "document" | PageIndex;
  readonly owner: string;
  readonly entries: readonly InspectedEntry[];
}

const MAX_QUERY = 200;

const MOST_FOUND = 200;

/** The objects that hold the text anywhere, or the first ones without a text. */
export function filterInspectedObjects(
  { objects }: Pick<InspectionResult, "objects">,
  query: string,
): readonly InspectedObject[] {
  const wanted = query.trim().toLowerCase().slice(0, MAX_QUERY);
  if (!wanted) return objects.slice(0, MOST_FOUND);
  const found: InspectedObject[] = [];
  for (const object of objects) {
    if (found.length >= MOST_FOUND) break;
    if (textsOf(object).some((text) => text?.toLowerCase().includes(wanted))) found.push(object);
  }
  return found;
}

function textsOf({ name, type, layer, alt, actualText, properties }: InspectedObject): (string | null | undefined)[] {
  return [name, type, layer?.name, alt, actualText, ...properties.flatMap((entry) => [entry.name, entry.value])];
}

/** The smallest object of the page that holds the point. */
export function inspectedObjectAt(
  { objects }: Pick<InspectionResult, "objects">,
  page: PageIndex,
  x: number,
  y: number,
): InspectedObject | null {
  let smallest: InspectedObject | null = null;
  let smallestArea = Number.POSITIVE_INFINITY;
  for (const object of objects) {
    const { box } = object;
    if (object.page !== page || !box || !(x >= box.x0 && x <= box.x1 && y >= box.y0 && y <= box.y1)) continue;
    const area = (box.x1 - box.x0) * (box.y1 - box.y0);
    if (area < smallestArea) [smallest, smallestArea] = [object, area];
  }
  return smallest;
}
