import type { Drawing, FoundLook } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** What a drawing was at one moment. Its records are shared with the drawing, since nobody changes them. */
export interface DrawingMoment extends Pick<Drawing, "bytes" | "file" | "pageIds"> {
  readonly page: PageNumber;
  /** Null where only the bytes changed: then markups stay as they are. */
  readonly contents: DrawingContents | null;
}

/** What lies on the pages. */
export interface DrawingContents {
  readonly markups: readonly Annotation[];
  readonly looks: ReadonlyMap<string, FoundLook>;
  readonly beside: readonly XmlElement[];
}

/** Of a drawing that isn't in front: until it is left, the engine alone knows some of its contents. */
export function stateWithContents({ store, looks, beside, ...drawing }: Drawing): DrawingMoment {
  return { ...stateOfBytes(drawing), contents: { markups: store.all(), looks: new Map(looks), beside } };
}

export function stateOfBytes({
  bytes,
  file,
  pageIds,
  page,
}: Pick<Drawing, "bytes" | "file" | "pageIds" | "page">): DrawingMoment {
  return { bytes, file, pageIds, page, contents: null };
}

export function contentsAsXfdf(contents: DrawingContents | null): string {
  return contents ? writeXfdf(contents.markups, { other: contents.beside }) : "";
}
