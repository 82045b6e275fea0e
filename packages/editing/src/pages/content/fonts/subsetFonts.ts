/*
 * Cuts the embedded TrueType files of composite fonts down to the glyphs whose codes the pages
 * show. FontUsage goes first: it gathers the codes per font while reading the pages' texts, then
 * marks fonts that something else may draw with. Subsetter groups the accepted fonts by the
 * reference of their font file and unites their codes, and only then cuts each file once and
 * renames its fonts. A code must equal its glyph id here, so glyphs keep their ids and page
 * content isn't touched. A font or file that fails a check stays whole, and the reason is counted.
 */
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameObject } from "../../frame/dictionaryEntries";
import { type PagePart, pageParts, streamParts } from "../rewriting/contentParts";
import { MAX_REWRITTEN_BYTES } from "../rewriting/rewriteContent";
import { forEachDictionary } from "../streams/dictionaryWalk";
import { decodedStreamBytes } from "../streams/storedStreams";
import { contentText } from "../streams/streamTokens";
import { readShownTexts } from "./shownTexts";
import { MAX_TRUE_TYPE_BYTES, subsetFontFile } from "./trueTypeFiles";

export interface SubsetResult {
  /** Embedded fonts that were looked at. */
  readonly fonts: number;
  /** Font files that were cut down. */
  readonly subset: number;
  /**
   * Sizes as stored, summed over the files for which a cut version was built, including those
   * where it was thrown away as no smaller.
   */
  readonly bytesBefore: number;
  /**
   * Takes the smaller size for each file, so it can't exceed `bytesBefore`.
   */
  readonly bytesAfter: number;
  /** How often each reason occurred. */
  readonly skipped: Readonly<Record<string, number>>;
}

/** Cuts the letters that no page uses out of the font files of a document, where it is certain which these are. */
export function subsetFonts(document: PDFDocument): SubsetResult {
  return new Subsetter(document).run();
}

/** The fonts that share a font file. */
interface SharedProgram {
  readonly glyphs: Set<number>;
  /**
   * Several descriptors can point to one file, and each of them needs the new name.
   */
  readonly descriptors: Set<PDFDict>;
  /** The fonts and their descendants. */
  readonly fonts: Set<PDFDict>;
  /**
   * Only ever goes from true to false: one font of unknown use keeps the file whole for all that
   * share it.
   */
  isUsable: boolean;
}

const TAG = /^[A-Z]{6}\+/;
const PROGRAM_KEYS = ["FontFile", "FontFile2", "FontFile3"];

class Subsetter {
  #fonts = 0;
  #subset = 0;
  #bytesBefore = 0;
  #bytesAfter = 0;
  readonly #skipped = new Map<string, number>();
  /**
   * Tags without their plus sign. They are gathered from all fonts before the first cut, so a new
   * tag can't repeat one of them.
   */
  readonly #tags = new Set<string>();
  /**
   * Relies on equal references being the same object.
   */
  readonly #programs = new Map<PDFRef, SharedProgram>();
  readonly #usage: FontUsage;

  constructor(private readonly document: PDFDocument) {
    this.#usage = new FontUsage(document);
  }

  run(): SubsetResult {
    for (const [ref, font] of this.document.context.enumerateIndirectObjects()) {
      if (font instanceof PDFDict && nameEntry(font, "Type") === "Font") this.#consider(ref, font);
    }
    // Has to run after the last font was considered, since it needs the full `fonts` sets, and
    // before the loop below reads `isUsable`.
    this.#findOtherSharers();
    for (const [ref, program] of this.#programs) {
      const reason = program.isUsable ? this.#cutDown(ref, program) : "also drawn by a form, markup or field";
      if (reason) this.#skip(reason);
      else this.#subset++;
    }
    return {
      fonts: this.#fonts,
      subset: this.#subset,
      bytesBefore: this.#bytesBefore,
      bytesAfter: this.#bytesAfter,
      skipped: Object.fromEntries(this.#skipped),
    };
  }

  #skip(reason: string): void {
    this.#skipped.set(reason, (this.#skipped.get(reason) ?? 0) + 1);
  }

  #consider(ref: PDFRef, font: PDFDict): void {
    // Comes before the early returns, so that the tags of descendants and of skipped fonts count
    // as taken too.
    const [tag] = TAG.exec(nameEntry(font, "BaseFont") ?? "") ?? [];
    if (tag) this.#tags.add(tag.slice(0, -1));
    const subtype = nameEntry(font, "Subtype");
    // A descendant is handled through its Type0 parent; going on here would count the font twice.
    if (subtype?.startsWith("CIDFontType")) return;
    const descendant = subtype === "Type0" ? arrayEntry(font, "DescendantFonts")?.lookup(0) : font;
    const descriptor = descendant instanceof PDFDict ? dictEntry(descendant, "FontDescriptor") : null;
    // A font without an embedded file is neither counted nor reported as skipped.
    if (!descriptor || !PROGRAM_KEYS.some((key) => entryOf(descriptor, key) instanceof PDFStream)) return;
    this.#fonts++;
    const reason = unsuitable(font, descendant as PDFDict, descriptor);
    if (reason) {
      this.#skip(reason);
      return;
    }
    const file = descriptor.get(PDFName.of("FontFile2")) as PDFRef;
    const program = this.#programs.get(file) ?? {
      glyphs: new Set(),
      descriptors: new Set(),
      fonts: new Set(),
      isUsable: true,
    };
    this.#programs.set(file, program);
    program.descriptors.add(descriptor);
    program.fonts.add(font).add(descendant as PDFDict);
    const codes = this.#usage.codesOf(ref);
    // An empty set is not a refusal: a font that no page shows adds no glyphs, and the file can
    // still be cut.
    if (codes) for (const code of codes) program.glyphs.add(code);
    else program.isUsable = false;
  }

  /** A font that was passed over may need any letter of a file that it shares. */
  #findOtherSharers(): void {
    // Looks for dictionaries that reach a grouped file without belonging to its group, such as a
    // simple TrueType font that was skipped but uses the same FontFile2.
    const isWhole = forEachDictionary(this.document, (dict) => {
      const descriptor = dictEntry(dict, "FontDescriptor");
      const program = this.#programs.get(descriptor?.get(PDFName.of("FontFile2")) as PDFRef);
      if (program && !program.fonts.has(dict)) program.isUsable = false;
    });
    // After an incomplete walk another sharer may have gone unnoticed, so no file is cut.
    if (!isWhole) for (const program of this.#programs.values()) program.isUsable = false;
  }

  /** Gives the reason when the file stays as it is. */
  #cutDown(ref: PDFRef, { glyphs, descriptors, fonts }: SharedProgram): string | null {
    const { context } = this.document;
    const stream = context.lookup(ref) as PDFStream;
    const bytes = decodedStreamBytes(stream, MAX_TRUE_TYPE_BYTES);
    if (!bytes) return "program not readable";
    const subset = subsetFontFile(bytes, glyphs);
    if (!subset) return "program not readable TrueType";
    const packed = context.flateStream(subset, { Length1: subset.length });
    // Compares stored sizes, not decoded ones. With 40000 before and 41000 after, both sums grow
    // by 40000 and the old file stays.
    const [before, after] = [stream.getContentsSize(), packed.getContentsSize()];
    this.#bytesBefore += before;
    this.#bytesAfter += Math.min(before, after);
    if (after >= before) return "no smaller result";
    // The first change to the document; all returns above leave it as it was. Reusing the
    // reference means that no descriptor has to be pointed elsewhere.
    context.assign(ref, packed);
    const tag = subsetTag(subset, this.#tags);
    for (const font of fonts) rename(font, "BaseFont", tag);
    for (const descriptor of descriptors) {
      rename(descriptor, "FontName", tag);
      // The optional CIDSet lists the glyphs that the file holds, which would no longer be true
      // after the cut.
      descriptor.delete(PDFName.of("CIDSet"));
    }
    return null;
  }
}

function rename(dict: PDFDict, key: string, tag: string): void {
  // Drops an old tag first, so "ABCDEF+Name" doesn't end up with two. A dictionary without a name
  // gets "Font".
  const name = (nameEntry(dict, key) ?? "Font").replace(TAG, "");
  dict.set(PDFName.of(key), nameObject(`${tag}+${name}`));
}

/** Why the codes of a text aren't the glyphs of a font file that can be cut down. */
function unsuitable(font: PDFDict, descendant: PDFDict, descriptor: PDFDict): string | null {
  const subtype = nameEntry(font, "Subtype");
  if (subtype === "TrueType") return "simple TrueType (code to glyph goes through encoding and cmap)";
  if (subtype !== "Type0") return "not a TrueType composite font";
  const encoding = nameEntry(font, "Encoding");
  // With an Identity encoding and an Identity map, the two-byte code is the CID and the CID is the
  // glyph id: bytes 1 and 2 mean glyph 258.
  if (encoding !== "Identity-H" && encoding !== "Identity-V") return "encoding other than Identity";
  // The file must be held by reference, because files are grouped and replaced under that
  // reference.
  const isFile =
    descriptor.get(PDFName.of("FontFile2")) instanceof PDFRef && entryOf(descriptor, "FontFile2") instanceof PDFStream;
  if (nameEntry(descendant, "Subtype") !== "CIDFontType2" || !isFile) return "not a TrueType composite font";
  const map = entryOf(descendant, "CIDToGIDMap");
  // A missing map means Identity by default. A map stored as a stream is refused.
  return map === undefined || map === PDFName.of("Identity") ? null : "CID to glyph map other than Identity";
}

/** The codes that pages show in each font, as long as nothing else may show more. */
class FontUsage {
  readonly #codes = new Map<PDFDict, Set<number>>();
  /**
   * Holds the references found in font lists and elsewhere; `codesOf` compares the font's own
   * reference with them.
   */
  readonly #unsafe = new Set<PDFObject>();
  /** The font lists of pages. */
  readonly #pageFonts = new Set<PDFDict>();
  #isAllUnsafe = false;

  constructor(private readonly document: PDFDocument) {
    const parts = pageParts(document);
    // The font lists of all pages must be known before `#findOtherUsers` runs, which tells page
    // use from other use by them.
    for (const { resources } of parts) {
      const fonts = resources && dictEntry(resources, "Font");
      if (fonts) this.#pageFonts.add(fonts);
    }
    // A page that was read only in part may show further codes, so all fonts in its list are
    // distrusted.
    for (const part of parts) if (!this.#readPage(part)) this.#distrust(part.resources);
    this.#findOtherUsers(parts);
  }

  /** Null for a font that may show more than what the pages show. */
  codesOf(font: PDFRef): ReadonlySet<number> | null {
    if (this.#isAllUnsafe || this.#unsafe.has(font)) return null;
    return this.#codes.get(this.document.context.lookup(font, PDFDict)) ?? new Set();
  }

  #distrust(resources: PDFDict | null): void {
    for (const font of (resources && dictEntry(resources, "Font")?.values()) ?? []) this.#unsafe.add(font);
  }

  /** False for a page that couldn't be read to its end. */
  #readPage(page: PagePart): boolean {
    return readShownTexts(this.document, page, (font, bytes) => {
      const codes = this.#codes.get(font) ?? new Set();
      this.#codes.set(font, codes);
      // Codes are two bytes, high byte first: 1 and 65 give 321. An odd last byte is taken as a
      // high byte followed by 0.
      for (let at = 0; at < bytes.length; at += 2) codes.add(256 * bytes[at] + (bytes[at + 1] ?? 0));
    });
  }

  /** Forms, markups and fields, whose texts aren't read. */
  #findOtherUsers(parts: readonly PagePart[]): void {
    const form = dictEntry(this.document.catalog, "AcroForm");
    this.#distrustShared(form && dictEntry(form, "DR"));
    for (const part of streamParts(this.document)) {
      this.#distrustShared(part.resources);
      // It takes the fonts of whatever page draws it.
      if (!dictEntry(part.stream.dict, "Resources") && part.kind !== "glyph" && this.#showsText(part.stream)) {
        this.#isAllUnsafe = true;
      }
    }
    const pageResources = new Set(parts.map(({ resources }) => resources));
    const seen = new Set<PDFObject>();
    const pending = this.document.context.enumerateIndirectObjects().map(([, object]) => object);
    // Goes through every indirect object and what is nested directly in it. References aren't
    // followed, as their targets are in the list already, but each one met outside the page font
    // lists marks its target as used elsewhere.
    for (let object = pending.pop(); object; object = pending.pop()) {
      if (object instanceof PDFRef) {
        this.#unsafe.add(object);
        const target = this.document.context.lookup(object);
        // The list itself is reached from somewhere other than a page's Font entry, so its fonts
        // may be drawn from there.
        if (target instanceof PDFDict && this.#pageFonts.has(target)) this.#isAllUnsafe = true;
        continue;
      }
      if (seen.has(object)) continue;
      seen.add(object);
      if (object instanceof PDFArray) for (const item of object.asArray()) pending.push(item);
      const dict = object instanceof PDFStream ? object.dict : object;
      if (!(dict instanceof PDFDict) || this.#pageFonts.has(dict)) continue;
      for (const [key, value] of dict.entries()) {
        // A page's own way to its fonts is left out; otherwise every font would look as if
        // something else used it.
        if (!(pageResources.has(dict) && key === PDFName.of("Font"))) pending.push(value);
      }
    }
  }

  /**
   * The walk in `#findOtherUsers` doesn't enter page font lists, so a form or field that shares
   * such a list has to be caught here.
   */
  #distrustShared(resources: PDFDict | null): void {
    const fonts = resources && dictEntry(resources, "Font");
    if (fonts && this.#pageFonts.has(fonts)) this.#distrust(resources);
  }

  #showsText(stream: PDFStream): boolean {
    const bytes = decodedStreamBytes(stream, MAX_REWRITTEN_BYTES);
    return !bytes || /\bT[jJf]\b/.test(contentText(bytes));
  }
}

/** Six letters that tell this subset from others of the same font. */
export function subsetTag(bytes: Uint8Array, used: Set<string>): string {
  let hash = 2166136261;
  // `Math.imul` keeps the low 32 bits exact where a plain product would be rounded, and `>>> 0`
  // keeps the value from going negative, which would spoil the remainders below.
  for (const byte of bytes) hash = Math.imul(hash ^ byte, 16777619) >>> 0;
  for (let attempt = 0; ; attempt++) {
    // The first attempt uses the hash itself, so equal bytes get the same tag unless it is taken;
    // later attempts move on from there.
    let rest = (hash + Math.imul(attempt, 2654435761)) >>> 0;
    let tag = "";
    for (let letter = 0; letter < 6; letter++) {
      // Base 26 digits, lowest first: 27 gives "BBAAAA".
      tag += String.fromCharCode(65 + (rest % 26));
      rest = Math.floor(rest / 26);
    }
    if (used.has(tag)) continue;
    // Changes the caller's set, so the next file can't get this tag.
    used.add(tag);
    return tag;
  }
}
