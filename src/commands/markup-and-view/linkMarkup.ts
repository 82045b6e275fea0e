/*
 * Builds the markup record for a link and the XFDF element inside it. One fresh id goes into both
 * the element and the record, so the two stay matched. The finished record is returned to the
 * caller and nothing here puts it into a drawing.
 */
import { appStore } from "@app/state/app-store/appStore";
import { newId, systemClock, type UnknownMarkup } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { formatPdfDate } from "@quorvel/annotations/xfdf/elements/dates";
import { type LinkRecord, type LinkTarget, linkToXfdf } from "@quorvel/core/links/linkRecord";

/** Links that people add are markups like any other, kept as XFDF elements. */

export type LinkPlace = Pick<LinkRecord, "page" | "rect" | "quads">;

type Attributes = readonly (readonly [name: string, value: string])[];

export function makeLinkMarkup(place: LinkPlace, target: LinkTarget, marks: Attributes = []): UnknownMarkup {
  const { author } = appStore.get();
  const id = newId();
  const element = linkElement({ ...place, id, target }, author, marks);
  // `rect` comes after the spread so that the link's own rectangle wins over whatever
  // `createAnnotation` set.
  return { ...createAnnotation("unknown", { id, page: place.page, author, element }), rect: place.rect };
}

export function linkElement(link: Omit<LinkRecord, "source">, author: string, marks: Attributes = []) {
  return linkToXfdf({ ...link, source: "markup" }, [
    ["title", author],
    ["date", formatPdfDate(systemClock())],
    ...marks,
  ]);
}
