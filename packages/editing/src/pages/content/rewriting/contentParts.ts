import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../../frame/dictionaryEntries";

/** Drawing instructions with resources of their own: those of a page, or a stream that pages draw. */
export type ContentPart = PagePart | StreamPart;

export interface PagePart {
  readonly kind: "page";
  /** Counted from 0. */
  readonly index: number;
  readonly page: PDFPageLeaf;
  readonly resources: PDFDict | null;
}

export interface StreamPart {
  /** A form, the cell of a tiling pattern, or a glyph of a font whose glyphs are drawings. */
  readonly kind: "form" | "pattern" | "glyph";
  readonly ref: PDFRef;
  readonly stream: PDFStream;
  /** Its own, else those of a part that may draw it. */
  readonly resources: PDFDict | null;
}

/** "page 3" or "form 12 0 R": how a report names a part. */
export function partLabel(part: ContentPart): string {
  return part.kind === "page" ? `page ${part.index + 1}` : `${part.kind} ${part.ref}`;
}

export function pageParts(document: PDFDocument): PagePart[] {
  return document.getPages().map(({ node }, index) => {
    const resources = inheritedEntry(node, "Resources");
    return { kind: "page", index, page: node, resources: resources instanceof PDFDict ? resources : null };
  });
}

/** The parts that stand in streams of their own, whether or not a page draws them. */
export function streamParts(document: PDFDocument): StreamPart[] {
  const glyphs = glyphResources(document);
  const parts: StreamPart[] = [];
  for (const [ref, stream] of document.context.enumerateIndirectObjects()) {
    if (!(stream instanceof PDFStream)) continue;
    const kind = glyphs.has(ref) ? "glyph" : kindOf(stream.dict);
    if (kind) parts.push({ kind, ref, stream, resources: glyphs.get(ref) ?? dictEntry(stream.dict, "Resources") });
  }
  if (parts.every(({ resources }) => resources)) return parts;
  const drawers = resourcesOfDrawers([...pageParts(document), ...parts]);
  return parts.map((part) => (part.resources ? part : { ...part, resources: drawers.get(part.ref) ?? null }));
}

/** For each form, the resources of a part that may draw it. */
function resourcesOfDrawers(parts: readonly ContentPart[]): Map<PDFObject, PDFDict> {
  const drawers = new Map<PDFObject, PDFDict>();
  for (const { resources } of parts) {
    for (const drawn of (resources && dictEntry(resources, "XObject")?.values()) ?? []) drawers.set(drawn, resources!);
  }
  return drawers;
}

function kindOf(dict: PDFDict): "form" | "pattern" | null {
  const subtype = nameEntry(dict, "Subtype");
  if (subtype === "Form") return "form";
  if (dict.has(PDFName.of("PatternType"))) return "pattern";
  // Some programs leave out what a form is called, and every reader draws it all the same.
  return subtype === null && dict.has(PDFName.of("BBox")) && !dict.has(PDFName.of("ShadingType")) ? "form" : null;
}

/** The glyphs that are drawings, each with the resources of its font. */
function glyphResources({ context }: PDFDocument): Map<PDFRef, PDFDict | null> {
  const glyphs = new Map<PDFRef, PDFDict | null>();
  for (const [, font] of context.enumerateIndirectObjects()) {
    if (!(font instanceof PDFDict) || nameEntry(font, "Subtype") !== "Type3") continue;
    const resources = dictEntry(font, "Resources");
    for (const glyph of dictEntry(font, "CharProcs")?.values() ?? []) glyphs.set(glyph as PDFRef, resources);
  }
  return glyphs;
}

/** What a name in the content stands for, as it is stored. `name` is written with its slash. */
export function resourceOf(
  resources: PDFDict | null,
  category: string,
  name: string | undefined,
): PDFObject | undefined {
  if (!resources || !name?.startsWith("/")) return undefined;
  return dictEntry(resources, category)?.get(PDFName.of(name.slice(1)));
}

/** The elements of a list or the value itself, as they are stored. */
export function partEntries({ context }: PDFDocument, value: PDFObject | undefined): PDFObject[] {
  const list = context.lookup(value);
  if (list instanceof PDFArray) return list.asArray();
  return value ? [value] : [];
}
