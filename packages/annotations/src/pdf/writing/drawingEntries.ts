import { rectFromArray } from "@quorvel/core/geometry/rect";
import { childElements, elementsInText, serializeXml, type XmlElement } from "@quorvel/core/guardedXml";
import { fromPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { scaleKey } from "@quorvel/measure/scales/scale";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { type ViewportEntry, WHOLE_PAGE } from "../../model/moves-and-reactions/viewportEntries";
import { coversPage } from "../../model/quantities/pdfViewports";
import { numbersEntry, shortTextEntry } from "../page-measures/readEntries";
import { viewportDictionaries, viewportMeasure } from "../page-measures/rectilinear";
import { textIn } from "../reading/entryValues";
import { xmlValue } from "../writtenEntries";

/** Keeps in the file what a drawing holds beside its markups. */
export function writeOtherElements({ catalog }: PDFDocument, elements: readonly XmlElement[]): void {
  const key = PDFName.of(OTHER_XFDF_KEY);
  const text = elements.map((element) => serializeXml(element)).join("");
  if (text) catalog.set(key, xmlValue(text));
  else if (catalog.has(key)) catalog.delete(key);
}

/** Keeps more than the file has already, whatever that is. */
export function addOtherElements({ catalog }: PDFDocument, elements: readonly XmlElement[]): void {
  const text = elements.map((element) => serializeXml(element)).join("");
  catalog.set(PDFName.of(OTHER_XFDF_KEY), xmlValue(`${textIn(catalog, OTHER_XFDF_KEY) ?? ""}${text}`));
}

const COLUMNS = "quorvel-columns";

/**
 * Takes out the markups that PDF has no annotation for, such as marks for redaction, and gives their number. The formulas and
 * rates of the markup list go with them.
 */
export function removeUnannotated(document: PDFDocument): number {
  const elements = elementsInText(textIn(document.catalog, OTHER_XFDF_KEY) ?? "");
  const markups = elements.filter(({ name }) => name === "annots").flatMap(childElements);
  const kept = elements.filter(({ name }) => name !== "annots" && name !== COLUMNS);
  if (kept.length < elements.length) writeOtherElements(document, kept);
  return markups.length;
}

/**
 * Gives a page its viewports, or none, in place of the measured ones that it had; its places on earth stay. One that says
 * the same stays as its program wrote it: that may measure in other units.
 */
export function writeViewports(page: PDFDict, viewports: readonly ViewportEntry[]): void {
  const { context } = page;
  const key = PDFName.of("VP");
  const list = page.lookup(key);
  const former = list instanceof PDFArray ? list.asArray() : [];
  const kept = former.filter((entry) => !isMeasured(context.lookup(entry)));
  if (viewports.length === 0 && kept.length === former.length) return;
  const written = viewportDictionaries(context, viewports).asArray();
  const entries = written.map(
    (entry, index) => former.find((old) => isSame(context.lookup(old), viewports[index])) ?? entry,
  );
  page.set(key, context.obj([...kept, ...entries]));
}

const SAME_PLACE = 0.01;

function isSame(former: PDFObject | undefined, { bbox, name, measure }: ViewportEntry): boolean {
  const old = former instanceof PDFDict ? viewportMeasure(former) : null;
  if (!old || !(former instanceof PDFDict)) return false;
  if (name !== WHOLE_PAGE && (shortTextEntry(former, "Name") ?? "") !== name) return false;
  const corners = numbersEntry(former, "BBox", 4) ?? [];
  const [before, now] = [old, measure].map((one) => fromPdfMeasure(one)?.scale);
  if (!before || !now || scaleKey(before) !== scaleKey(now)) return false;
  if (name === WHOLE_PAGE && coversPage(corners, rectFromArray(bbox))) return true;
  return corners.length === bbox.length && bbox.every((side, at) => Math.abs(side - corners[at]) < SAME_PLACE);
}

function isMeasured(viewport: PDFObject | undefined): boolean {
  return viewport instanceof PDFDict && viewportMeasure(viewport) !== null;
}
