import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { resourceOf } from "../content/rewriting/contentParts";
import { applyCuts, type Cut } from "../content/rewriting/cuts";
import { rewriteContent } from "../content/rewriting/rewriteContent";
import { contentOps, type RawContentOp } from "../content/streams/contentOps";
import { removeStructureTexts } from "./structureTexts";

const PAINTING = new Set("f F f* B B* b b* S s sh Do BI".split(" "));
const SHOWING = new Set(["Tj", "TJ", "'", '"']);
const TEXTS = ["ActualText", "Alt", "E"].map((key) => PDFName.of(key));

/**
 * Marked content can repeat in words what it shows, and so can the structure of the document. Removes these words where
 * nothing is drawn any more that they could stand for.
 */
export function removeTextsOfNothing(document: PDFDocument): void {
  const [unused, used] = [new Set<PDFDict>(), new Set<PDFDict>()];
  const { changed } = rewriteContent(document, (text, { resources }) => {
    if (!/\bBDC\b/.test(text)) return null;
    const cuts: Cut[] = [];
    for (const { operation, isEmpty } of closedMarks(text)) {
      const { op, operands, start, end } = operation;
      if (op !== "BDC" || operands[0] === "/OC") continue;
      const named = document.context.lookup(resourceOf(resources, "Properties", operands[1]));
      if (named instanceof PDFDict) (isEmpty ? unused : used).add(named);
      if (isEmpty) cuts.push({ start, end, text: `${operands[0]} BMC` });
    }
    return applyCuts(
      text,
      cuts.sort((a, b) => a.start - b.start),
    );
  });
  for (const properties of unused) if (!used.has(properties)) for (const key of TEXTS) properties.delete(key);
  removeStructureTexts(
    document,
    changed.filter((part) => part.kind === "page"),
  );
}

interface ClosedMark {
  readonly operation: RawContentOp;
  isEmpty: boolean;
}

function* closedMarks(text: string): Generator<ClosedMark, void> {
  const open: ClosedMark[] = [];
  for (const operation of contentOps(text)) {
    if (operation.op === "BDC" || operation.op === "BMC") open.push({ operation, isEmpty: true });
    else if (operation.op === "EMC") {
      const mark = open.pop();
      if (mark) yield mark;
    } else if (draws(operation)) for (let at = open.length - 1; open[at]?.isEmpty; at--) open[at].isEmpty = false;
  }
}

/** Gaps without letters are left where texts were taken out. */
function draws({ op, operands }: RawContentOp): boolean {
  return PAINTING.has(op) || (SHOWING.has(op) && /[(<]/.test(operands.at(-1) ?? ""));
}
