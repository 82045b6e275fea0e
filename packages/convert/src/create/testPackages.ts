import { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { strToU8, zipSync } from "fflate";

/** For tests: an Office file of these parts. */
export function testPackage(parts: Readonly<Record<string, string | Uint8Array>>): Uint8Array {
  return zipSync(
    Object.fromEntries(
      Object.entries(parts).map(([name, part]) => [name, typeof part === "string" ? strToU8(part) : part]),
    ),
  );
}

/** By their ids. */
export function relationsPart(targets: Readonly<Record<string, string>>): string {
  const relations = Object.entries(targets).map(([id, target]) => `<Relationship Id="${id}" Target="${target}"/>`);
  return `<Relationships>${relations.join("")}</Relationships>`;
}

/** A PNG that is only as good as its head. */
export function pngHead(width: number, height: number, perMetre?: number): Uint8Array {
  const bytes = new Uint8Array(66);
  const view = new DataView(bytes.buffer);
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, ...strToU8("IHDR")]);
  view.setUint32(16, width);
  view.setUint32(20, height);
  if (perMetre) {
    bytes.set([0, 0, 0, 9, ...strToU8("pHYs")], 33);
    view.setUint32(41, perMetre);
    view.setUint32(45, perMetre);
    bytes[49] = 1;
  }
  return bytes;
}

/** The sizes of a file's pages, in whole points. */
export async function pageSizes(bytes: Uint8Array): Promise<(readonly [width: number, height: number])[]> {
  const document = await PDFDocument.load(bytes, { updateMetadata: false });
  return document.getPages().map((page) => [Math.round(page.getWidth()), Math.round(page.getHeight())]);
}
