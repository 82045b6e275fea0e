import { roundTo } from "@quorvel/core/geometry/numbers";
import { quadsToQuadPoints } from "@quorvel/core/geometry/quad";
import { serializeXml } from "@quorvel/core/guardedXml";
import { type LinkTarget, linkFromXfdf, type PagePlace } from "@quorvel/core/links/linkRecord";
import {
  type PDFArray,
  type PDFContext,
  type PDFDict,
  type PDFDocument,
  PDFHexString,
  type PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { writeXfdfElement } from "../../xfdf/elements/writeElement";
import { OWN_XFDF_KEY } from "../ownKeys";

const PRINT_FLAG = 4;

/** The link annotation of a link markup, not yet registered; null for other markups and for links that lead nowhere. */
export function writeLinkAnnotation(
  { context }: PDFDocument,
  pages: readonly PDFRef[],
  markup: Annotation,
): PDFDict | null {
  if (markup.type !== "unknown" || !pages[markup.page]) return null;
  const element = writeXfdfElement(markup);
  const link = linkFromXfdf(element);
  const action = link && linkAction(context, pages, link.target);
  if (!action) return null;
  const { x1, y1, x2, y2 } = link.rect;
  return context.obj({
    Type: "Annot",
    Subtype: "Link",
    Rect: [x1, y1, x2, y2],
    Border: [0, 0, 0],
    F: PRINT_FLAG,
    A: action,
    NM: textString(link.id),
    H: "I",
    ...(link.quads && { QuadPoints: quadsToQuadPoints(link.quads).map((value) => roundTo(value, 3)) }),
    // The markup as it is, for reading it back unchanged.
    [OWN_XFDF_KEY]: textString(serializeXml(element)),
  });
}

export function linkAction(context: PDFContext, pages: readonly PDFRef[], target: LinkTarget): PDFDict | null {
  switch (target.kind) {
    case "uri":
      return context.obj({ S: "URI", URI: addressString(target.uri) });
    case "named":
      return context.obj({ S: "Named", N: target.name.replace(/[^a-z\d]/gi, "") || "NextPage" });
    case "remote": {
      if (hasOuterBlanks(target.file)) return null;
      const file = textString(target.file);
      const specification = { Type: "Filespec", F: file, UF: file };
      return context.obj({ S: "GoToR", F: specification, D: [target.page, "Fit"], NewWindow: false });
    }
    case "page": {
      const page = pages[target.page];
      return page ? context.obj({ S: "GoTo", D: destination(context, page, target.at) }) : null;
    }
  }
}

/** Systems differ in whether blanks around a folder's or file's name count. The link's reader has checked the rest. */
function hasOuterBlanks(path: string): boolean {
  return path.split("/").some((segment) => segment !== segment.trim());
}

/** Viewers take an address byte by byte, so it must be plain ASCII, unlike a text string. */
function addressString(uri: string): PDFHexString {
  const ascii = uri.replace(/\p{Cs}/gu, "\ufffd").replace(/[^!-~]+/g, encodeURIComponent);
  return PDFHexString.fromBytes(new TextEncoder().encode(ascii));
}

function destination(context: PDFContext, page: PDFRef, at: PagePlace | null): PDFArray {
  if (!at || (at.x === null && at.y === null)) return context.obj([page, "Fit"]);
  const zoom = at.zoom !== null && at.zoom > 0 ? at.zoom : null;
  return context.obj([page, "XYZ", at.x, at.y, zoom]);
}
