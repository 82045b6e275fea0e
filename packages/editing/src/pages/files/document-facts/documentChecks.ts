/*
 * Looks at what a document says about itself as a whole, in its trailer and catalog, and files
 * each breach under a rule's id in the findings that the caller hands in. One further fact goes
 * back as the result: whether the document is meant for four inks. The checks of objects and
 * content look for ink colours depending on that answer, so this has to run before them.
 */
import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFDict, type PDFDocument, type PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { textEntry } from "../../frame/dictionaryEntries";
import { layerConfigurations } from "../../layers/groupLists";
import { declaredPdfA } from "../../standards/document-properties/xmp";
import { hasTriggers, unlistedLayers } from "./archiveRules";
import type { Findings, PdfAPart } from "./checkReport";

/** Checks what the trailer and the catalog say. Tells whether the document is meant for printing inks. */
export function checkDocument(document: PDFDocument, part: PdfAPart, findings: Findings): { hasInks: boolean } {
  const { catalog, context } = document;
  const id = context.lookup(context.trailerInfo.ID);
  // Two entries are enough, as in [<01> <02>]; what they hold isn't compared.
  if (!(id instanceof PDFArray && id.size() === 2)) findings.add("file-id", "trailer");
  const claim = declaredPdfA(document);
  // The first character of the part is its digit, so "2b" is held against a claimed "2". The
  // letter of the claim isn't compared, it just has to be there.
  if (claim?.part !== part[0] || !claim.conformance) findings.add("metadata", "catalog");
  const colours = intentColours(catalog);
  if (colours === null) findings.add("output-intent", "catalog");
  checkActionsAndForm(catalog, findings);
  checkLayers(document, findings);
  return { hasInks: colours === 4 };
}

/** The components of the colours that the document is meant for; null where it doesn't say. The last one counts. */
function intentColours(catalog: PDFDict): number | null {
  let colours: number | null = null;
  for (const intent of dictsEntry(catalog, "OutputIntents")) {
    const profile = entryOf(intent, "DestOutputProfile");
    if (nameEntry(intent, "S") !== "GTS_PDFA1" || !(profile instanceof PDFStream)) continue;
    // A profile without /N gives 0 and not null: the intent exists, so "output-intent" isn't
    // broken, yet it doesn't allow inks. With /N 3 followed by /N 4 the result is 4.
    colours = numberEntry(profile.dict, "N") ?? 0;
  }
  return colours;
}

function checkActionsAndForm(catalog: PDFDict, findings: Findings): void {
  if (hasTriggers(catalog)) findings.add("actions", "catalog /AA");
  const names = dictEntry(catalog, "Names");
  if (names && entryOf(names, "JavaScript") !== undefined) findings.add("actions", "document JavaScript");
  const form = dictEntry(catalog, "AcroForm");
  // An empty /XFA counts too, since its presence is what is asked. /NeedAppearances below breaks
  // the rule just when it is true.
  if (form && entryOf(form, "XFA") !== undefined) findings.add("forms", "AcroForm /XFA");
  if (form && entryOf(form, "NeedAppearances")?.toString() === "true")
    findings.add("forms", "AcroForm /NeedAppearances");
  if (entryOf(catalog, "NeedsRendering") !== undefined) findings.add("forms", "catalog /NeedsRendering");
}

function checkLayers({ catalog, context }: PDFDocument, findings: Findings): void {
  const properties = dictEntry(catalog, "OCProperties");
  if (!properties) return;
  for (const configuration of layerConfigurations(properties)) {
    // A configuration needs a name, must have no /AS, and may leave no layer unlisted.
    const isSound = textEntry(configuration, "Name") !== null && entryOf(configuration, "AS") === undefined;
    if (isSound && unlistedLayers(properties, configuration).length === 0) continue;
    // A configuration written straight into its parent has no number of its own, so it is named in
    // words.
    const ref: PDFRef | undefined = context.getObjectRef(configuration);
    findings.add("layers", ref ? `${ref}` : "default configuration");
  }
}
