/** What a file says of the press standard that it follows. */
import { type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes } from "../../content/streams";
import { entryOf, textEntry } from "../../frame";
import { infoDict, MAX_XMP_BYTES } from "../document-properties";
import { PRESS_STANDARDS, type PressPart } from "../pdfXStandards";

/** A property of the packet, written as an element or as an attribute; null when it isn't there. */
export function packetValue({ catalog }: PDFDocument, name: string): string | null {
  const packet = entryOf(catalog, "Metadata");
  const bytes = packet instanceof PDFStream ? decodedStreamBytes(packet, MAX_XMP_BYTES) : null;
  const text = bytes ? new TextDecoder().decode(bytes) : "";
  return new RegExp(`${name}\\s*(?:>|=\\s*["'])\\s*([^<"']*)`).exec(text)?.[1].trim() ?? null;
}

/** What is wrong in the plain entries. */
export function infoFaults(document: PDFDocument, part: PressPart): string[] {
  const info = infoDict(document);
  if (!info) return ["no /Info"];
  const { version, conformance } = PRESS_STANDARDS[part];
  const isTrappedTold = [PDFName.of("True"), PDFName.of("False")].includes(entryOf(info, "Trapped") as PDFName);
  return [
    textEntry(info, "GTS_PDFXVersion") === version ? "" : `GTS_PDFXVersion is not ${version}`,
    !conformance || textEntry(info, "GTS_PDFXConformance") === conformance
      ? ""
      : `GTS_PDFXConformance is not ${conformance}`,
    textEntry(info, "Title") ? "" : "no Title",
    isTrappedTold ? "" : "/Trapped is not True or False",
  ].filter(Boolean);
}
