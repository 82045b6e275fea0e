import { type PDFDict, type PDFDocument, PDFName, textString } from "@quorvel/pdf/library/pdfLibrary";
import { literalString, textEntry } from "../../frame/dictionaryEntries";
import { addInfo, infoDict, setPacket } from "../document-properties/documentProperties";
import { pdfDateText, pdfDateToXmp } from "../document-properties/metadataText";
import { describedBy, xmpElement, xmpList, xmpPacket, xmpTranslated } from "../document-properties/xmp";

const [PRODUCER, CREATED, MODIFIED] = ["Producer", "CreationDate", "ModDate"].map((key) => PDFName.of(key));
const PRESS_KEYS = ["GTS_PDFXVersion", "GTS_PDFXConformance"].map((key) => PDFName.of(key));

/** The entries of a document that is being converted, with its dates in order. */
export function settledInfo(document: PDFDocument, now: Date, needsCreation = false): PDFDict {
  const info = infoDict(document) ?? addInfo(document);
  dropPressKeys(info);
  info.set(PRODUCER, textString("Quorvel"));
  info.set(MODIFIED, literalString(pdfDateText(now)));
  if (!createdDate(info)) {
    if (needsCreation) info.set(CREATED, literalString(pdfDateText(now)));
    else info.delete(CREATED);
  }
  return info;
}

/** What the file said of a press standard, which it may no longer keep to. */
export function dropPressKeys(info: PDFDict): void {
  for (const key of PRESS_KEYS) info.delete(key);
}

/** Null for one that is missing or no date at all. */
function createdDate(info: PDFDict): string | null {
  const date = pdfDateToXmp(textEntry(info, "CreationDate") ?? "");
  return date && Number.isFinite(Date.parse(date)) ? date : null;
}

/** What the packet says besides what the plain entries do. */
export interface PacketClaims {
  /** Whole descriptions before the others and behind them. */
  readonly first?: string;
  readonly last?: string;
  /** Whether colours were already spread under each other for the press. */
  readonly trapped?: boolean;
}

/** Writes the packet anew, saying the same as the plain entries. */
export function writeDeclaredPacket(
  document: PDFDocument,
  info: PDFDict,
  { first = "", last = "", trapped }: PacketClaims,
): void {
  const modified = pdfDateToXmp(textEntry(info, "ModDate") ?? "");
  const descriptions = [
    first,
    describedBy(["dc"], "", [
      xmpElement("dc:format", "application/pdf"),
      xmpTranslated("dc:title", textEntry(info, "Title")),
      xmpList("dc:creator", textEntry(info, "Author")),
      xmpTranslated("dc:description", textEntry(info, "Subject")),
    ]),
    describedBy(["xmp"], "", [
      xmpElement("xmp:CreateDate", createdDate(info)),
      xmpElement("xmp:ModifyDate", modified) + xmpElement("xmp:MetadataDate", modified),
      xmpElement("xmp:CreatorTool", textEntry(info, "Creator")),
    ]),
    describedBy(["pdf"], "", [
      xmpElement("pdf:Producer", textEntry(info, "Producer")),
      xmpElement("pdf:Keywords", textEntry(info, "Keywords")),
      trapped === undefined ? "" : xmpElement("pdf:Trapped", trapped ? "True" : "False"),
    ]),
    last,
  ];
  setPacket(document, xmpPacket(descriptions.filter(Boolean).join("\n")));
}

/** A file that doesn't keep to a standard may not say that it does. */
export function withdrawClaims(document: PDFDocument): void {
  const info = infoDict(document) ?? addInfo(document);
  dropPressKeys(info);
  document.catalog.delete(PDFName.of("OutputIntents"));
  writeDeclaredPacket(document, info, {});
}
