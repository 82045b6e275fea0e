import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces";
import {
  type PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import type { AppearanceResources } from "../../drawing/appearance-stream";
import type { MarkupPicture } from "../../model/markupRecord";

/**
 * The resource dictionary of an appearance stream; null when it needs none. `faceRef` gives the reference under which
 * a face is written once the whole file's texts are drawn.
 */
export async function appearanceResources(
  document: PDFDocument,
  { fonts, embeddedFonts, extGStates, images, actualTexts }: AppearanceResources,
  faceRef: (face: EmbeddedFace) => PDFRef,
): Promise<PDFDict | null> {
  const { context } = document;
  const resources = context.obj({});
  const add = (category: string, entries: readonly (readonly [name: string, value: PDFObject])[]) => {
    if (entries.length === 0) return;
    const dictionary = context.obj({});
    for (const [name, value] of entries) dictionary.set(PDFName.of(name), value);
    resources.set(PDFName.of(category), dictionary);
  };

  const standardFont = (baseFont: string) =>
    context.register(context.obj({ Type: "Font", Subtype: "Type1", BaseFont: baseFont, Encoding: "WinAnsiEncoding" }));
  add("Font", [
    ...Array.from(fonts, ([name, baseFont]) => [name, standardFont(baseFont)] as const),
    ...Array.from(embeddedFonts, ([name, face]) => [name, faceRef(face)] as const),
  ]);
  add(
    "ExtGState",
    Array.from(extGStates, ([name, { opacity, blend }]) => {
      return [name, context.obj({ Type: "ExtGState", CA: opacity, ca: opacity, BM: blend })] as const;
    }),
  );
  add(
    "Properties",
    Array.from(actualTexts, ([name, digits]) => {
      return [name, context.obj({ ActualText: PDFHexString.of(digits) })] as const;
    }),
  );
  const pictures = await Promise.all(
    Array.from(images, async ([name, image]) => [name, await embedPicture(document, image)] as const),
  );
  add(
    "XObject",
    pictures.flatMap(([name, ref]) => (ref ? [[name, ref] as const] : [])),
  );
  return resources.keys().length > 0 ? resources : null;
}

async function embedPicture(document: PDFDocument, { mimeType, dataBase64 }: MarkupPicture): Promise<PDFRef | null> {
  try {
    const image = await (mimeType === "image/png" ? document.embedPng(dataBase64) : document.embedJpg(dataBase64));
    // Now, since the library would fail the whole save for a picture that it can't embed then.
    await image.embed();
    return image.ref;
  } catch {
    return null; // the markup is written without its picture
  }
}
