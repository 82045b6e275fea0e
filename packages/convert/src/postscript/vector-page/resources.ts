/*
 * Resolves the names that a page's or form's content uses for fonts, XObjects, colour spaces and
 * graphics states, and gives them back ready for the PostScript writer. Names are looked up
 * through the ResourceScope of that page or form, while finished fonts and pictures go into two
 * maps that a page shares with its forms. What is unknown or has no PostScript counterpart here
 * ends in refuseVector, but a graphics state only gets a yes or no.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { colourConverterOf } from "@quorvel/editing/content/pictures/samples/sampleColourSpaces";
import type { DictOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import type { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { lookupEntry, resourceKey } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFArray, PDFDict, PDFName, PDFNumber, type PDFObject, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { VectorFaces, VectorFont } from "../fonts/vectorFaces";
import { vectorFont } from "../fonts/vectorFont";
import { inlineImageStream, type PsImage, readPsImage } from "../images";
import { refuseVector } from "../vectorLimits";
import type { ColourFamily } from "./drawingState";

export type DrawnObject =
  { readonly kind: "form"; readonly stream: PDFStream } | { readonly kind: "image"; readonly image: PsImage };

/** Entries of a graphics state that change nothing as long as nothing is transparent, or only how exactly it is drawn. */
const HARMLESS_ENTRIES: ReadonlySet<string> = new Set(["Type", "AIS", "OP", "op", "OPM", "SA", "TK", "FL", "RI", "SM"]);
const PLAIN_BLENDING: readonly (string | undefined)[] = ["Normal", "Compatible"];

/** What a page's content names, in the form in which it is drawn. Refuses what can't be. */
export class VectorResources {
  constructor(
    private readonly scope: ResourceScope,
    private readonly faces: VectorFaces,
    private readonly fonts = new Map<PDFDict, VectorFont>(),
    private readonly images = new Map<PDFStream, PsImage>(),
  ) {}

  /**
   * Passes both maps on, so a font used by the page and its forms stays one VectorFont.
   * GlyphDrawing numbers fonts by object, and a second one for the same dictionary would have its
   * glyphs written again.
   */
  child(form: PDFStream): VectorResources {
    return new VectorResources(this.scope.child(form), this.faces, this.fonts, this.images);
  }

  font(name: string): VectorFont {
    const dict = this.scope.fontDict(name);
    if (!dict) refuseVector(`an unknown font ${name}`);
    const font = this.fonts.get(dict) ?? vectorFont(this.scope.document, dict, this.scope.fonts.get(dict), this.faces);
    this.fonts.set(dict, font);
    return font;
  }

  xobject(name: string): DrawnObject {
    const stream = this.scope.xobject(name);
    const subtype = stream && nameEntry(stream.dict, "Subtype");
    if (!stream || (subtype !== "Form" && subtype !== "Image")) refuseVector("an unknown XObject");
    if (subtype === "Form") {
      if (stream.dict.has(PDFName.of("OC"))) refuseVector("a layer (optional content) XObject");
      return { kind: "form", stream };
    }
    const image = this.images.get(stream) ?? this.#image(stream);
    this.images.set(stream, image);
    return { kind: "image", image };
  }

  inlineImage(entries: DictOperand, data: Uint8Array): PsImage {
    return this.#image(inlineImageStream(this.scope.document, entries, data));
  }

  #image(stream: PDFStream): PsImage {
    // A picture may name a colour space that only the resources define, so the lookup goes along
    // as a function.
    return readPsImage(this.scope.document, stream, (name) => this.#colourSpace(name));
  }

  colourFamily(name: string): ColourFamily {
    // A name that no scope defines is taken for the space itself, as with DeviceRGB.
    const converter = colourConverterOf(this.scope.document, this.#colourSpace(name) ?? PDFName.of(name));
    // Tints have no member in ColourFamily and so no colour operator. They are refused like spaces
    // without a converter.
    return converter && converter.kind !== "tint" ? converter.kind : refuseVector(`colour space ${name}`);
  }

  #colourSpace(name: string): PDFObject | undefined {
    // The nearest scope wins: a form's own space hides one of the same name further out, and what
    // the form lacks is sought in its parents.
    for (let scope: ResourceScope | null = this.scope; scope; scope = scope.parent) {
      const spaces = lookupEntry(scope.dict, "ColorSpace");
      const found = spaces instanceof PDFDict ? spaces.lookup(resourceKey(name)) : undefined;
      if (found) return found;
    }
    return undefined;
  }

  /** Whether a graphics state leaves everything as opaque as it is, and changes nothing else. */
  isPlainState(name: string): boolean {
    const state = this.scope.extGState(name);
    // An unknown state counts as not plain, one without entries as plain.
    return state?.keys().every((key) => isPlainEntry(key.decodeText(), state.lookup(key))) ?? false;
  }
}

/**
 * Works as a list of what is allowed: a key that no line here knows, such as Font, makes the whole
 * state not plain.
 */
function isPlainEntry(key: string, value: PDFObject | undefined): boolean {
  if (HARMLESS_ENTRIES.has(key)) return true;
  if (key === "CA" || key === "ca") return value instanceof PDFNumber && value.asNumber() === 1;
  // A blend mode may be an array of choices, of which the first decides: [/Normal /Multiply]
  // passes, [/Multiply /Normal] doesn't.
  const name = (value instanceof PDFArray ? value.lookup(0) : value) as PDFObject | undefined;
  const text = name instanceof PDFName ? name.decodeText() : undefined;
  if (key === "BM") return PLAIN_BLENDING.includes(text);
  return key === "SMask" && text === "None";
}
