import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
} from "@quorvel/pdf/library/pdfLibrary";
import { type PagePart, resourceOf, rewritePage } from "../content/rewriting";
import { contentOps, forEachDictionary } from "../content/streams";
import { entryOf, numberEntry } from "../frame";

const TEXTS = ["ActualText", "Alt", "E", "T"].map((key) => PDFName.of(key));

/**
 * The structure of a document repeats in words what pages show. Removes these words where all that they stand for was cut
 * out of the pages given.
 */
export function removeStructureTexts(document: PDFDocument, cutPages: readonly PagePart[]): void {
  const marks = new Map<PDFObject, ReadonlySet<number>>(
    cutPages.map((part) => [part.page, marksIn(document, part)] as const),
  );
  if (marks.size === 0) return;
  forEachDictionary(document, (element) => {
    if (!element.has(PDFName.of("S")) || !TEXTS.some((key) => element.has(key))) return;
    const kids = entryOf(element, "K");
    const list = kids instanceof PDFArray ? kids.asArray() : [kids];
    const isGone = (kid: PDFObject | undefined) => {
      const mark = document.context.lookup(kid);
      const isNumber = mark instanceof PDFNumber;
      if (!isNumber && !(mark instanceof PDFDict && !mark.has(PDFName.of("Stm")))) return false;
      const id = isNumber ? mark.asNumber() : numberEntry(mark, "MCID");
      const page = (isNumber ? undefined : entryOf(mark, "Pg")) ?? entryOf(element, "Pg");
      const left = page && marks.get(page);
      return id !== null && left !== undefined && !left.has(id);
    };
    if (list.length > 0 && list.every(isGone)) for (const key of TEXTS) element.delete(key);
  });
}

/** The numbers of the marked content that a page still has. */
function marksIn(document: PDFDocument, part: PagePart): Set<number> {
  const marks = new Set<number>();
  rewritePage(document, part, (text) => {
    for (const { op, operands } of contentOps(text)) {
      if (op !== "BDC" && op !== "DP") continue;
      const [, written] = /\/MCID\s+(\d+)/.exec(operands[1] ?? "") ?? [];
      const named = document.context.lookup(resourceOf(part.resources, "Properties", operands[1]));
      const id = written !== undefined ? Number(written) : named instanceof PDFDict ? numberEntry(named, "MCID") : null;
      if (id !== null) marks.add(id);
    }
    return null;
  });
  return marks;
}
