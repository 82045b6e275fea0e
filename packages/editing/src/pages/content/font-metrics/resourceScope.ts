import { PDFDict, type PDFDocument, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resourceKey } from "../../frame/resolvedValues";
import { FALLBACK_FONT } from "./fallbackFont";
import { fontFromDict } from "./fontFromDict";
import type { FontInfo } from "./fontInfo";

/** Reads each font once. A font that can't be read is the fallback font from then on. */
export class FontCache {
  readonly #fonts = new Map<PDFDict, FontInfo>();

  constructor(private readonly document: PDFDocument) {}

  get(font: PDFDict | undefined): FontInfo {
    if (!font) return FALLBACK_FONT;
    const known = this.#fonts.get(font) ?? this.#read(font);
    this.#fonts.set(font, known);
    return known;
  }

  #read(font: PDFDict): FontInfo {
    try {
      return fontFromDict(this.document, font);
    } catch {
      return FALLBACK_FONT; // one damaged font doesn't keep a page from being read
    }
  }
}

/** Finds what content names: in its own resources first, then in those of whatever draws it, up to the page. */
export class ResourceScope {
  constructor(
    readonly document: PDFDocument,
    readonly dict: PDFDict | undefined,
    readonly fonts = new FontCache(document),
    readonly parent: ResourceScope | null = null,
  ) {}

  fontDict(name: string): PDFDict | undefined {
    return this.#find("Font", name, isDict);
  }

  /** A picture or a form. */
  xobject(name: string): PDFStream | undefined {
    return this.#find("XObject", name, isStream);
  }

  /** A tiling pattern: shadings are no streams. */
  pattern(name: string): PDFStream | undefined {
    return this.#find("Pattern", name, isStream);
  }

  /** A pattern that is a gradient. */
  shadingPattern(name: string): PDFDict | undefined {
    return this.#find("Pattern", name, isDict);
  }

  /** A gradient; a stream where it holds its own points. */
  shading(name: string): PDFDict | PDFStream | undefined {
    return this.#find("Shading", name, isDictOrStream);
  }

  extGState(name: string): PDFDict | undefined {
    return this.#find("ExtGState", name, isDict);
  }

  /** The scope of a form's own content. */
  child(form: PDFStream): ResourceScope {
    const own = lookupEntry(form.dict, "Resources");
    return new ResourceScope(this.document, isDict(own) ? own : undefined, this.fonts, this);
  }

  #find<Kind extends PDFObject>(
    category: string,
    name: string,
    isKind: (value: PDFObject | undefined) => value is Kind,
  ): Kind | undefined {
    const entries = lookupEntry(this.dict, category);
    const value = isDict(entries) ? entries.lookup(resourceKey(name)) : undefined;
    if (isKind(value)) return value;
    return this.parent ? this.parent.#find(category, name, isKind) : undefined;
  }
}

const isDict = (value: PDFObject | undefined) => value instanceof PDFDict;
const isStream = (value: PDFObject | undefined) => value instanceof PDFStream;
const isDictOrStream = (value: PDFObject | undefined) => value instanceof PDFDict || value instanceof PDFStream;
