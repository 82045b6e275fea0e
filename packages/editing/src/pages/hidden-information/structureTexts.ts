import { entryOf, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
} from "@quorvel/pdf/library/pdfLibrary";
import { type PagePart, resourceOf } from "../content/rewriting/contentParts";
import { rewritePage } from "../content/rewriting/rewriteContent";
import { contentOps } from "../content/streams/contentOps";
import { forEachDictionary } from "../content/streams/dictionaryWalk";

const TEXTS = ["ActualText", "Alt", "E", "T"].map((key) => PDFName.of(key));
const PAGE = PDFName.of("Pg");
const MAX_DEPTH = 64;

/** What an element of the structure stands for: marked content of a page, or an object such as an annotation. */
interface TaggedContent {
  readonly page: PDFObject | undefined;
  readonly id: number | null;
  readonly object: PDFObject | undefined;
}

/**
 * The structure of a document repeats in words what pages show. Removes these words where all that they stand for was cut
 * out of the pages given.
 */
export function removeStructureTexts(document: PDFDocument, cutPages: readonly PagePart[]): void {
  const marks = new Map<PDFObject | undefined, ReadonlySet<number>>(
    cutPages.map((part) => [part.page, marksIn(document, part)] as const),
  );
  if (marks.size === 0) return;
  removeTexts(document, ({ page, id }) => id !== null && marks.get(document.context.lookup(page))?.has(id) === false);
}

/** As `removeStructureTexts`, for what stands for pages and annotations that are about to go. */
export function removeTextsOf(document: PDFDocument, dead: ReadonlySet<PDFObject | undefined>): void {
  if (dead.size === 0 || !document.catalog.has(PDFName.of("StructTreeRoot"))) return;
  removeTexts(document, ({ page, object }) => dead.has(page) || dead.has(object));
}

function removeTexts(document: PDFDocument, isGone: (content: TaggedContent) => boolean): void {
  const known = new Map<PDFDict, boolean>();
  const isLeft = (element: PDFDict, depth: number): boolean => {
    const kids = entryOf(element, "K");
    const list = kids instanceof PDFArray ? kids.asArray() : [kids];
    const left =
      known.get(element) ??
      (depth > MAX_DEPTH || list.length === 0 || !list.every((kid) => isKidGone(element, kid, depth)));
    known.set(element, left);
    return left;
  };
  const isKidGone = (element: PDFDict, kid: PDFObject | undefined, depth: number): boolean => {
    const content = document.context.lookup(kid);
    const page = element.get(PAGE);
    if (content instanceof PDFNumber) return isGone({ page, id: content.asNumber(), object: undefined });
    if (!(content instanceof PDFDict) || content.has(PDFName.of("Stm"))) return false;
    if (content.has(PDFName.of("S"))) return !isLeft(content, depth + 1);
    const object = content.get(PDFName.of("Obj"));
    return isGone({ page: content.get(PAGE) ?? page, id: numberEntry(content, "MCID"), object });
  };
  forEachDictionary(document, (element) => {
    if (!element.has(PDFName.of("S")) || !TEXTS.some((key) => element.has(key))) return;
    if (!isLeft(element, 0)) for (const key of TEXTS) element.delete(key);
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
