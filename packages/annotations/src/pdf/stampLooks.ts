// Other programs look for the picture of a stamp in its XFDF element, spelled out as the objects of a PDF.
import type { Size } from "@quorvel/core/geometry/geometry";
import { loadPdfAsIs, PDFDocument, PDFName, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { StampMarkup } from "../model/markupRecord";
import { appearanceFromXml, appearanceXml } from "./appearanceXml";
import { layerIdOf } from "./optional-content/readMembership";
import { keptAppearanceOf } from "./reading/keptAppearance";
import { markupEntries } from "./reading/markupEntries";
import { AppearanceWriter } from "./writing/appearanceWriter";
import { stampPicture } from "./writing/stampPicture";

/** The looks of stamps as XFDF spells them out, by id. The file has those that other programs drew. */
export async function stampLooks(stamps: readonly StampMarkup[], file: Uint8Array): Promise<Map<string, string>> {
  if (stamps.length === 0) return new Map();
  const document = await loadPdfAsIs(file);
  const entries = new Map(markupEntries(document).map((entry) => [entry.id, entry]));
  const writer = new AppearanceWriter(document, null);
  const looks = new Map<string, string>();
  for (const stamp of stamps) {
    const entry = stamp.image ? undefined : entries.get(stamp.id);
    const isDrawnThere = entry !== undefined && keptAppearanceOf(entry, true) !== null;
    const look = (isDrawnThere && stampPicture(entry.annotation, stamp)) || (await writer.write(stamp));
    const text = look && appearanceXml(document.context, look.stream);
    if (text) looks.set(stamp.id, text);
  }
  return looks;
}

/** A file whose one page is as large as the look, which an annotation draws on it; null for a look that can't be read. */
export async function fileWithLook(
  look: string,
  { width, height }: Size,
): Promise<{ readonly bytes: Uint8Array; readonly pdfId: string } | null> {
  const document = await PDFDocument.create({ updateMetadata: false });
  const { context } = document;
  const page = document.addPage([width, height]);
  const stream = appearanceFromXml(context, look);
  if (!stream) return null;
  const Rect = [0, 0, width, height];
  const stamp = context.register(context.obj({ Type: "Annot", Subtype: "Stamp", Rect, F: 4, AP: { N: stream } }));
  page.node.set(PDFName.of("Annots"), context.obj([stamp]));
  return { bytes: await savePdfAsIs(document), pdfId: layerIdOf(stamp) };
}
