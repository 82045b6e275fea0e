import { serializeXml, type XmlElement } from "@quorvel/core/guardedXml";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import type { ViewportEntry } from "../../model/moves-and-reactions/viewportEntries";
import { dictEntry } from "../page-measures/readEntries";
import { readRectilinearMeasure, viewportDictionaries } from "../page-measures/rectilinear";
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

/** Gives a page its viewports, or none, in place of the measured ones that it had; its places on earth stay. */
export function writeViewports(page: PDFDict, viewports: readonly ViewportEntry[]): void {
  const { context } = page;
  const key = PDFName.of("VP");
  const list = page.lookup(key);
  const former = list instanceof PDFArray ? list.asArray() : [];
  const kept = former.filter((entry) => !isMeasured(context.lookup(entry)));
  if (viewports.length === 0 && kept.length === former.length) return;
  page.set(key, context.obj([...kept, ...viewportDictionaries(context, viewports).asArray()]));
}

function isMeasured(viewport: PDFObject | undefined): boolean {
  const measure = viewport instanceof PDFDict ? dictEntry(viewport, "Measure") : null;
  return measure !== null && readRectilinearMeasure(measure) !== null;
}
