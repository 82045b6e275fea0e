import { base64ToBytes } from "@quorvel/core/bytes";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { pictureType } from "@quorvel/core/pictures/pictureHeader";
import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { toUnicodeMap } from "@quorvel/fonts/embedding/faces/faceParts";
import { embedPackedPng } from "@quorvel/pdf/library/packedPng";
import {
  type PDFContext,
  type PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import type { AppearanceResources } from "../../drawing/appearance-stream/appearance";
import type { MarkupPicture } from "../../model/markupRecord";
import { rectNumbers } from "../writtenEntries";

/**
 * The resource dictionary of an appearance stream; null when it needs none. `faceRef` gives the reference under which
 * a face is written once the whole file's texts are drawn.
 */
export async function appearanceResources(
  document: PDFDocument,
  { fonts, blankFonts, embeddedFonts, extGStates, images, forms }: AppearanceResources,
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

  const standardFont = (baseFont: string, entries?: { readonly ToUnicode: PDFRef }) => {
    const font = { Type: "Font", Subtype: "Type1", BaseFont: baseFont, Encoding: "WinAnsiEncoding", ...entries };
    return context.register(context.obj(font));
  };
  add("Font", [
    ...Array.from(fonts, ([name, baseFont]) => [name, standardFont(baseFont)] as const),
    ...Array.from(blankFonts, ([name, baseFont]) => {
      return [name, standardFont(baseFont, { ToUnicode: blankCodes(context) })] as const;
    }),
    ...Array.from(embeddedFonts, ([name, face]) => [name, faceRef(face)] as const),
  ]);
  add(
    "ExtGState",
    Array.from(extGStates, ([name, { opacity, blend }]) => {
      return [name, context.obj({ Type: "ExtGState", CA: opacity, ca: opacity, BM: blend })] as const;
    }),
  );
  const pictures = await Promise.all(
    Array.from(images, async ([name, image]) => [name, await embedPicture(document, image)] as const),
  );
  add("XObject", [
    ...pictures.flatMap(([name, ref]) => (ref ? [[name, ref] as const] : [])),
    ...textForms(context, forms, resources.get(PDFName.of("Font"))),
  ]);
  return resources.keys().length > 0 ? resources : null;
}

function textForms(
  context: PDFContext,
  forms: AppearanceResources["forms"],
  fonts: PDFObject | undefined,
): [name: string, form: PDFRef][] {
  if (forms.size === 0) return [];
  const resources = context.register(context.obj({ Font: fonts }));
  return Array.from(forms, ([name, { bbox, content }]) => {
    const entries = { Type: "XObject", Subtype: "Form", BBox: rectNumbers(bbox), Resources: resources };
    return [name, context.register(context.stream(content, entries))];
  });
}

/** The ToUnicode map of a file by which every code of a font stands for a blank. */
const blankMaps = new WeakMap<PDFContext, PDFRef>();

function blankCodes(context: PDFContext): PDFRef {
  const known = blankMaps.get(context);
  if (known) return known;
  const blanks = Array.from({ length: 256 }, (_, code) => [code, " "] as const);
  const map = context.register(context.flateStream(toUnicodeMap(blanks, 2)));
  blankMaps.set(context, map);
  return map;
}

/** The pictures of a file by their data: the same stamp often stands on many sheets. */
const knownPictures = new WeakMap<PDFContext, Map<string, Promise<PDFRef | null>>>();

function embedPicture(document: PDFDocument, { dataBase64 }: MarkupPicture): Promise<PDFRef | null> {
  const pictures = knownPictures.get(document.context) ?? new Map<string, Promise<PDFRef | null>>();
  knownPictures.set(document.context, pictures);
  const embedded = pictures.get(dataBase64) ?? embedNewPicture(document, dataBase64);
  pictures.set(dataBase64, embedded);
  return embedded;
}

/** As the window shows it: by what the file itself is, and upright where it is a photo that was stored lying. */
async function embedNewPicture(document: PDFDocument, dataBase64: string): Promise<PDFRef | null> {
  try {
    const { context } = document;
    const bytes = base64ToBytes(dataBase64);
    const isPng = pictureType(bytes) === "png";
    const packed = isPng ? await embedPackedPng(context, bytes) : null;
    if (packed) return packed;
    const image = await (isPng ? document.embedPng(bytes) : document.embedJpg(bytes));
    // Now, since the library would fail the whole save for a picture that it can't embed then.
    await image.embed();
    const way = uprightWay(bytes);
    if (way === IDENTITY_MATRIX) return image.ref;
    const Resources = { XObject: { Picture: image.ref } };
    const entries = { Type: "XObject", Subtype: "Form", BBox: [0, 0, 1, 1], Resources };
    return context.register(context.stream(`${way.join(" ")} cm /Picture Do`, entries));
  } catch {
    return null; // the markup is written without its picture
  }
}
