/** Output intents tell for which screen or press the colours of a file are meant. */
import { type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { literalString } from "../../frame/dictionaryEntries";
import { srgbProfile } from "./srgbProfile";

/** Where the conditions that profiles are made for are registered. */
const REGISTRY = "http://www.color.org";

interface PrintingCondition {
  readonly identifier: string;
  readonly info: string;
  readonly registry: string;
}

/** The printing that the press profile stands for. */
const PDFX_INTENT: PrintingCondition = {
  identifier: "FOGRA39",
  info: "Coated FOGRA39 (ISO 12647-2:2004)",
  registry: REGISTRY,
};

/** The digest of the press profile that comes with the application. Whoever fetches the file compares it. */
export const PDFX_PROFILE_SHA256 = "4b09ab544d41107b77f9ca6f24f343f28670cde53a4d97d608f3c0ef61cb5b29";

const SCREEN: PrintingCondition = {
  identifier: "sRGB IEC61966-2.1",
  info: "sRGB IEC61966-2.1",
  registry: REGISTRY,
};

/** In place of whatever the document was meant for. */
export function writeScreenIntent(document: PDFDocument): void {
  writeIntent(document, "GTS_PDFA1", SCREEN, embedProfile(document, srgbProfile(), 3));
}

/** In place of whatever the document was meant for; without a profile only the name of the condition is told. */
export function writePressIntent(document: PDFDocument, profile: Uint8Array | null): void {
  writeIntent(document, "GTS_PDFX", PDFX_INTENT, profile && embedProfile(document, profile, 4));
}

/** `colours` is how many components the profile's colours have. */
export function embedProfile({ context }: PDFDocument, profile: Uint8Array, colours: number): PDFRef {
  return context.register(context.flateStream(profile, { N: colours }));
}

function writeIntent(
  { catalog, context }: PDFDocument,
  kind: string,
  { identifier, info, registry }: PrintingCondition,
  profile: PDFRef | null,
): void {
  const intent = context.obj({
    Type: "OutputIntent",
    S: kind,
    OutputConditionIdentifier: literalString(identifier),
    Info: literalString(info),
    RegistryName: literalString(registry),
    ...(profile && { DestOutputProfile: profile }),
  });
  catalog.set(PDFName.of("OutputIntents"), context.obj([intent]));
}
