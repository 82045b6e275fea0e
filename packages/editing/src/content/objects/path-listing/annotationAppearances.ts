import { OWN_XFDF_KEY } from "@quorvel/annotations/pdf/ownKeys";
import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { PDFArray, PDFDict, PDFName, type PDFPageLeaf, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { appearancePlacement, boxEntry, matrixEntry } from "../../../pages/content/pictures/appearancePlacement";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { interpretContent } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import type { ContentLayer } from "../page-objects/pageState";

/** What another program's annotation draws on the page. */
export interface AnnotationAppearance {
  /** The annotation's place among those of the page. */
  readonly index: number;
  readonly dict: PDFDict;
  readonly stream: PDFStream;
  /** From the appearance's own space to that of the page. */
  readonly ctm: Matrix;
}

export interface AppearanceList {
  readonly appearances: readonly AnnotationAppearance[];
  /** Annotations whose appearance has several states, or can't be placed. */
  readonly unread: number;
}

/** Fields and links are no part of the drawing, and stamps are kept whole. */
const PASSED_KINDS: readonly (string | null)[] = ["Widget", "Popup", "Link", "Stamp"];
/** The flags for hidden ones, and for those that are only printed. */
const NOT_SHOWN = 2 | 32;

export function annotationAppearances(page: PDFPageLeaf): AppearanceList {
  const list = lookupEntry(page, "Annots");
  const appearances: AnnotationAppearance[] = [];
  let unread = 0;
  for (let index = 0; list instanceof PDFArray && index < list.size(); index++) {
    const dict = list.lookup(index);
    if (!(dict instanceof PDFDict) || isPassed(dict)) continue;
    const looks = lookupEntry(dict, "AP");
    const stream = looks instanceof PDFDict ? lookupEntry(looks, "N") : undefined;
    if (!stream) continue;
    const ctm = stream instanceof PDFStream ? appearanceMatrix(dict, stream.dict) : null;
    if (ctm && stream instanceof PDFStream) appearances.push({ index, dict, stream, ctm });
    else unread++;
  }
  return { appearances, unread };
}

function isPassed(annotation: PDFDict): boolean {
  const flags = numberEntry(annotation, "F") ?? 0;
  const isHidden = (flags & NOT_SHOWN) !== 0;
  return (
    isHidden || PASSED_KINDS.includes(nameEntry(annotation, "Subtype")) || annotation.has(PDFName.of(OWN_XFDF_KEY))
  );
}

function appearanceMatrix(annotation: PDFDict, look: PDFDict): Matrix | null {
  const [rect, box, own] = [boxEntry(annotation, "Rect"), boxEntry(look, "BBox"), matrixEntry(look)];
  if (!rect || !box) return null;
  const matrix = multiplyMatrices(own, appearancePlacement(rect, box, own));
  return matrix.every(Number.isFinite) ? matrix : null;
}

export function appearanceLayer(
  page: ResourceScope,
  { stream, ctm }: AnnotationAppearance,
  ops: readonly ContentOp[],
  deadline?: number,
): ContentLayer {
  const scope = page.child(stream);
  return { ops, scope, items: interpretContent(ops, scope, { ctm, deadline }) };
}
