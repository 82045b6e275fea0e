import { rectsEqual } from "@quorvel/core/geometry/rect";
import { attributeOf, type XmlElement } from "@quorvel/core/guardedXml";
import { type LinkTarget, linkFromXfdf, linkToXfdf } from "@quorvel/core/links/linkRecord";
import {
  PDFArray,
  type PDFDict,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { dictEntry, entryOf, nameEntry } from "../page-measures/readEntries";
import { rectIn, textIn } from "../reading/entryValues";
import { comparableText } from "../reading/writtenState";
import { gotoActionOf } from "./gotoAction";
import { linkAction } from "./linkAnnotation";

/** Other programs round what they write. */
const ROUNDING = 0.01;

/**
 * The element of a link markup with the place and the target that its annotation now has: other programs know of nothing
 * else, and the page that it leads to may have moved. The same element when nothing was changed, or in a way that no markup
 * can tell; the annotation then stays as it is for as long as the markup does.
 */
export function currentLink(element: XmlElement, annotation: PDFDict, pages: readonly PDFRef[]): XmlElement {
  const link = linkFromXfdf(element);
  if (!link) return element;
  const action = dictEntry(annotation, "A");
  const written = linkAction(annotation.context, pages, link.target);
  const isSameTarget = action && written && comparableText(action) === comparableText(written);
  const target = isSameTarget ? link.target : targetOf(annotation, action, pages);
  const rect = rectIn(annotation, "Rect");
  const isMoved = rect !== null && !rectsEqual(rect, link.rect, ROUNDING);
  if (!target || (isSameTarget && !isMoved)) return element;

  const changed = linkToXfdf({ ...link, target, ...(isMoved && { rect, quads: undefined }) });
  const others = element.attributes.filter(({ name }) => name !== "coords" && attributeOf(changed, name) === null);
  return { ...changed, attributes: [...changed.attributes, ...others] };
}

function targetOf(annotation: PDFDict, action: PDFDict | null, pages: readonly PDFRef[]): LinkTarget | null {
  const type = action ? nameEntry(action, "S") : "GoTo";
  if (action && type === "URI") {
    const uri = textIn(action, "URI");
    return uri === null ? null : { kind: "uri", uri };
  }
  if (action && type === "Named") {
    const name = nameEntry(action, "N");
    return name === null ? null : { kind: "named", name };
  }
  const place = action ? entryOf(action, "D") : entryOf(annotation, "Dest");
  if (type !== "GoTo" || !(place instanceof PDFArray)) return null;
  const [page, ...view] = place.asArray();
  const read = gotoActionOf({ D: [pages.indexOf(page as PDFRef), ...view.map(plainValue)] });
  return read.type === "goto" ? { kind: "page", page: read.page, at: read.at ?? null } : null;
}

function plainValue(value: PDFObject): string | number | null {
  if (value instanceof PDFName) return value.decodeText();
  return value instanceof PDFNumber ? value.asNumber() : null;
}
