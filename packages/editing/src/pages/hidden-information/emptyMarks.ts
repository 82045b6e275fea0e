/*
 * Takes away the ActualText, Alt and E entries of marked content that draws nothing any more. One
 * pass over the content turns each such BDC into a plain BMC and sorts the property dictionaries
 * named by marks into those met on an empty mark and those met on one that still draws. The
 * entries are deleted only after that pass, and the changed content is then passed on so that the
 * structure's texts can follow. EmptyForms lets the pass see through a Do to what the form itself
 * draws.
 */
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { resourceOf } from "../content/rewriting/contentParts";
import { applyCuts, type Cut } from "../content/rewriting/cuts";
import { MAX_REWRITTEN_BYTES, rewriteContent } from "../content/rewriting/rewriteContent";
import { closedMarks } from "../content/streams/closedMarks";
import { contentOps, type RawContentOp } from "../content/streams/contentOps";
import { decodedStreamBytes } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { drawnObject } from "./drawnObjects";
import { removeStructureTexts } from "./structureTexts";

const PAINTING = new Set("f F f* B B* b b* S s sh Do BI".split(" "));
const SHOWING = new Set(["Tj", "TJ", "'", '"']);
const TEXTS = ["ActualText", "Alt", "E"].map((key) => PDFName.of(key));

/**
 * Marked content can repeat in words what it shows, and so can the structure of the document. Removes these words where
 * nothing is drawn any more that they could stand for.
 */
export function removeTextsOfNothing(document: PDFDocument): void {
  // Several marks can name the same dictionary, so one can land in both sets. A single mark that
  // still draws keeps the texts for all of them, which can't be known before all content is read.
  const [unused, used] = [new Set<PDFDict>(), new Set<PDFDict>()];
  const forms = new EmptyForms();
  const { changed } = rewriteContent(document, (text, { resources }) => {
    if (!/\bBDC\b/.test(text)) return null;
    const cuts: Cut[] = [];
    const drawsSomething = (operation: RawContentOp) => draws(operation) && !forms.isDrawnBy(operation, resources);
    for (const { operation, isEmpty } of closedMarks(contentOps(text), drawsSomething)) {
      const { op, operands, start, end } = operation;
      // An /OC mark names a layer rather than a text, and as a BMC it would lose that layer.
      if (op !== "BDC" || operands[0] === "/OC") continue;
      const named = document.context.lookup(resourceOf(resources, "Properties", operands[1]));
      if (named instanceof PDFDict) (isEmpty ? unused : used).add(named);
      // "/Span <</ActualText (x)>> BDC" becomes "/Span BMC": the mark still opens, so its EMC
      // keeps a partner.
      if (isEmpty) cuts.push({ start, end, text: `${operands[0]} BMC` });
    }
    return applyCuts(
      text,
      cuts.sort((a, b) => a.start - b.start),
    );
  });
  for (const properties of unused) if (!used.has(properties)) for (const key of TEXTS) properties.delete(key);
  removeStructureTexts(document, changed);
}

/** Gaps without letters are left where texts were taken out. */
function draws({ op, operands }: RawContentOp): boolean {
  // "[-250] TJ" only moves and draws nothing, while "[(a) -250] TJ" has a string and counts as
  // drawing.
  return PAINTING.has(op) || (SHOWING.has(op) && /[(<]/.test(operands.at(-1) ?? ""));
}

/** Forms in which nothing is drawn any more. */
class EmptyForms {
  readonly #known = new Map<PDFStream, boolean>();

  isDrawnBy(operation: RawContentOp, resources: PDFDict | null): boolean {
    if (operation.op !== "Do") return false;
    const form = resources?.context.lookup(drawnObject(operation, resources) ?? undefined);
    return form instanceof PDFStream && nameEntry(form.dict, "Subtype") === "Form" && this.#isEmpty(form, resources);
  }

  #isEmpty(form: PDFStream, outer: PDFDict | null): boolean {
    const known = this.#known.get(form);
    if (known !== undefined) return known;
    // Set before the content is read, so that a form that leads back to itself finds an answer
    // instead of recursing for ever. That inner Do then counts as drawing.
    this.#known.set(form, false); // for a form that draws itself
    // A form whose bytes can't be had counts as drawing, so the texts that stand for it stay.
    const bytes = decodedStreamBytes(form, MAX_REWRITTEN_BYTES);
    const resources = dictEntry(form.dict, "Resources") ?? outer;
    let isEmpty = bytes !== null;
    for (const operation of bytes ? contentOps(contentText(bytes)) : []) {
      if (!draws(operation) || this.isDrawnBy(operation, resources)) continue;
      isEmpty = false;
      break;
    }
    this.#known.set(form, isEmpty);
    return isEmpty;
  }
}
