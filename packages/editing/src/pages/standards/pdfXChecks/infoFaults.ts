/*
 * Lists what is missing or wrong in a file's document information for a given press standard; an
 * empty list means that it is in order.
 */
import { entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { textEntry } from "../../frame/dictionaryEntries";
import { infoDict } from "../document-properties/documentProperties";
import { PRESS_STANDARDS, type PressPart } from "../pdfXStandards";

/** What is wrong in the plain entries of a file that says to keep to a press standard. */
export function infoFaults(document: PDFDocument, part: PressPart): string[] {
  const info = infoDict(document);
  if (!info) return ["no /Info"];
  const { version, conformance } = PRESS_STANDARDS[part];
  // PDFName.of hands out one shared object per name, so includes can compare by identity. A
  // missing entry or /Unknown matches neither.
  const isTrappedTold = [PDFName.of("True"), PDFName.of("False")].includes(entryOf(info, "Trapped") as PDFName);
  // Conformance is compared only where the standard defines one, which is x1a.
  return [
    textEntry(info, "GTS_PDFXVersion") === version ? "" : `GTS_PDFXVersion is not ${version}`,
    !conformance || textEntry(info, "GTS_PDFXConformance") === conformance
      ? ""
      : `GTS_PDFXConformance is not ${conformance}`,
    textEntry(info, "Title") ? "" : "no Title",
    isTrappedTold ? "" : "/Trapped is not True or False",
  ].filter(Boolean);
}
