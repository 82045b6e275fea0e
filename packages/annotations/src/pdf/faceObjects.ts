import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import type { FaceDescriptor, FaceParts, Type3Parts } from "@quorvel/fonts/embedding/faces/faceParts";
import { type PDFContext, type PDFDict, type PDFRef, PDFString } from "@quorvel/pdf/library/pdfLibrary";

/** The embedded fonts that new streams of a file share. Each is written once, when it is known which characters they use. */
export class FaceWriter {
  readonly #refs = new Map<EmbeddedFace, PDFRef>();

  constructor(private readonly context: PDFContext) {}

  readonly refOf = (face: EmbeddedFace): PDFRef => {
    const ref = this.#refs.get(face) ?? this.context.nextRef();
    this.#refs.set(face, ref);
    return ref;
  };

  write(): void {
    for (const [face, ref] of this.#refs) writeFaceObjects(this.context, face.parts(), ref);
  }
}

/** Writes the font of an embedded face into a reserved reference, with the objects that it needs. */
export function writeFaceObjects(context: PDFContext, parts: FaceParts, ref: PDFRef): void {
  context.assign(ref, fontDictionary(context, parts));
}

function fontDictionary(context: PDFContext, parts: FaceParts): PDFDict {
  const { type3 } = parts;
  if (type3 ? type3.procs.size === 0 : parts.widths.length === 0) {
    // Nothing was drawn with the face, but a resource dictionary names it.
    return context.obj({ Type: "Font", Subtype: "Type1", BaseFont: "Helvetica", Encoding: "WinAnsiEncoding" });
  }
  return type3 ? type3Font(context, type3) : compositeFont(context, parts);
}

function compositeFont(context: PDFContext, parts: FaceParts): PDFDict {
  const { baseFont, fontFile, cidToGidMap, widths, toUnicode, descriptor } = parts;
  const file = context.register(context.flateStream(fontFile, { Length1: fontFile.length }));
  const descendant = context.obj({
    Type: "Font",
    Subtype: "CIDFontType2",
    BaseFont: baseFont,
    CIDSystemInfo: { Registry: PDFString.of("Adobe"), Ordering: PDFString.of("Identity"), Supplement: 0 },
    FontDescriptor: context.register(descriptorDictionary(context, baseFont, descriptor, { FontFile2: file })),
    W: widths.map((entry) => (typeof entry === "number" ? entry : [...entry])),
    CIDToGIDMap: context.register(context.flateStream(cidToGidMap)),
  });
  return context.obj({
    Type: "Font",
    Subtype: "Type0",
    BaseFont: baseFont,
    Encoding: "Identity-H",
    DescendantFonts: [context.register(descendant)],
    ToUnicode: context.register(context.flateStream(toUnicode)),
  });
}

/**
 * Readers that lay text out guess the size of a Type 3 font by the width of the glyph named "m", else by that of any
 * glyph. So the code that no face uses gets that name, with the width that they expect.
 */
const SIZE_GLYPH = { code: 32, name: "m", width: 600 } as const;

function type3Font(context: PDFContext, parts: Type3Parts): PDFDict {
  const { fontName, bbox, toUnicode, descriptor } = parts;
  const procedures = Array.from(parts.procs, ([code, content]) => {
    return [`g${code}`, context.register(context.flateStream(content))] as const;
  });
  const firstChar = Math.min(parts.firstChar, SIZE_GLYPH.code);
  const lastChar = Math.max(parts.lastChar, SIZE_GLYPH.code);
  const codes = Array.from({ length: lastChar - firstChar + 1 }, (_, i) => firstChar + i);
  const widthOf = (code: number) => {
    return code === SIZE_GLYPH.code ? SIZE_GLYPH.width : (parts.widths[code - parts.firstChar] ?? 0);
  };
  return context.obj({
    Type: "Font",
    Subtype: "Type3",
    Name: fontName,
    FontBBox: [...bbox],
    FontMatrix: [0.001, 0, 0, 0.001, 0, 0],
    CharProcs: Object.fromEntries(procedures),
    Encoding: { Type: "Encoding", Differences: differences([...parts.procs.keys()]) },
    FirstChar: firstChar,
    LastChar: lastChar,
    Widths: codes.map(widthOf),
    Resources: {},
    FontDescriptor: context.register(descriptorDictionary(context, fontName, descriptor)),
    ToUnicode: context.register(context.flateStream(toUnicode)),
  });
}

/** The glyph names of the codes; a number starts a stretch of codes that follow one another. */
function differences(used: readonly number[]): (number | string)[] {
  const codes = [...used, SIZE_GLYPH.code].sort((a, b) => a - b);
  return codes.flatMap((code, i) => {
    const name = code === SIZE_GLYPH.code ? SIZE_GLYPH.name : `g${code}`;
    return codes[i - 1] === code - 1 ? [name] : [code, name];
  });
}

function descriptorDictionary(
  context: PDFContext,
  fontName: string,
  descriptor: FaceDescriptor,
  file: { readonly FontFile2?: PDFRef } = {},
): PDFDict {
  return context.obj({
    Type: "FontDescriptor",
    FontName: fontName,
    Flags: descriptor.flags,
    FontBBox: [...descriptor.bbox],
    ItalicAngle: descriptor.italicAngle,
    Ascent: descriptor.ascent,
    Descent: descriptor.descent,
    CapHeight: descriptor.capHeight,
    StemV: descriptor.stemV,
    ...file,
  });
}
