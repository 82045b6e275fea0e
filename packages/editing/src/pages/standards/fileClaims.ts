/** Which standards a file says that it keeps to, and how it says so no more. */
import { updateBytes, updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import { joinBytes } from "@quorvel/core/bytes";
import { blobByteReader, bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { FileEnd } from "@quorvel/pdf/files/continuedFile";
import { type ObjectSpan, spanValue, writeMinimalPdf } from "@quorvel/pdf/files/page-extract/minimalPdf";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { loadPdfAsIs, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { isDictValue, isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import { contentBytes } from "../content/streams/streamTokens";
import { textEntry } from "../frame/dictionaryEntries";
import { dropPressKeys } from "./conversion/declaredInfo";
import { infoDict, setPacket } from "./document-properties/documentProperties";
import { declaredPdfA, MAX_XMP_BYTES, packetText, packetValue, withoutProperty } from "./document-properties/xmp";
import { ENGINEERING_CLAIM, PRESS_CLAIM, PRESS_STANDARDS } from "./pdfXStandards";

const ALL_CLAIMS = [
  ...["part", "conformance", "amd", "corr", "rev"].map((name) => `pdfaid:${name}`),
  PRESS_CLAIM,
  "pdfx:GTS_PDFXVersion",
  "pdfx:GTS_PDFXConformance",
  ENGINEERING_CLAIM,
];

export interface FileClaims {
  /** The names of the standards, such as "PDF/A-2b" and "PDF/X-4". */
  readonly standards: readonly string[];
  /** What goes behind the file for it to claim none of them. */
  withdrawal(): Promise<Uint8Array>;
}

/** Null for a file that claims nothing. Only a few objects of it are read, by `reader` if there is one already. */
export async function readClaims(file: BlobLike, reader?: RangedPdfReader | null): Promise<FileClaims | null> {
  const description = await openDescription(file, reader).catch(() => null);
  if (!description) return null;
  const { document, end } = description;
  const standards = standardsOf(document);
  return standards.length > 0 ? { standards, withdrawal: () => withdrawal(document, end) } : null;
}

/** The very bytes of a file that claims nothing. */
export async function withoutClaims(bytes: Uint8Array): Promise<Uint8Array> {
  const claims = await readClaims(bytesAsBlob(bytes));
  return claims ? joinBytes([bytes, await claims.withdrawal()]) : bytes;
}

/** The catalog, the plain entries and the packet, as if they were all of the file. */
async function openDescription(
  file: BlobLike,
  opened?: RangedPdfReader | null,
): Promise<{ document: PDFDocument; end: FileEnd } | null> {
  const reader = opened ?? (await RangedPdfReader.open(blobByteReader(file)));
  const end = reader && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !end) return null;
  const objects = new Map<number, ObjectSpan>();
  const take = async (reference: PdfValue | undefined): Promise<PdfValue | undefined> => {
    const span = isRefValue(reference) ? await reader.span(reference.num, MAX_XMP_BYTES) : null;
    if (!isRefValue(reference) || !span) return undefined;
    objects.set(reference.num, span);
    return spanValue(span);
  };
  const info = end.trailer.entries.get("Info");
  const catalog = await take(end.root);
  const entries = isDictValue(catalog) ? catalog.entries : null;
  const pages = entries?.get("Pages");
  if (!entries || !isRefValue(pages)) return null;
  await take(entries.get("Metadata"));
  await take(info);
  // The object library opens nothing without a page.
  const standIn = (text: string): ObjectSpan => ({ gen: 0, bytes: contentBytes(text), wrapped: false });
  objects.set(pages.num, standIn(`<< /Type /Pages /Kids [${end.size} 0 R] /Count 1 >>`));
  objects.set(end.size, standIn(`<< /Type /Page /Parent ${pages.num} 0 R >>`));
  const told = isRefValue(info) ? ` /Info ${pdfValueText(info)}` : "";
  const trailer = `/Size ${end.size + 1} /Root ${pdfValueText(end.root)}${told}`;
  return { document: await loadPdfAsIs(writeMinimalPdf(objects, trailer)), end };
}

function standardsOf(document: PDFDocument): string[] {
  const archive = declaredPdfA(document);
  const info = infoDict(document);
  const press = (info && textEntry(info, "GTS_PDFXVersion")) || packetValue(document, PRESS_CLAIM);
  return [
    archive && `PDF/A-${archive.part}${archive.conformance.toLowerCase()}`,
    press && (Object.values(PRESS_STANDARDS).find(({ version }) => version === press)?.name ?? press),
    packetValue(document, ENGINEERING_CLAIM),
  ].filter((standard) => typeof standard === "string");
}

/** All else that the file says of itself stays. */
function withdrawal(document: PDFDocument, end: FileEnd): Promise<Uint8Array> {
  const { catalog, context } = document;
  const info = infoDict(document);
  if (info) dropPressKeys(info);
  const packet = packetText(document);
  if (packet !== null) setPacket(document, ALL_CLAIMS.reduce(withoutProperty, packet));
  const objects = [context.trailerInfo.Info, catalog.get(PDFName.of("Metadata"))].flatMap((ref) => {
    const object = ref instanceof PDFRef ? context.lookup(ref) : undefined;
    return ref instanceof PDFRef && object ? [{ num: ref.objectNumber, gen: ref.generationNumber, object }] : [];
  });
  return updateBytes(end, objects, end.size);
}
