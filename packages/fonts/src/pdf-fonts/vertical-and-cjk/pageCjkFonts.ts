import { inheritedResources } from "@quorvel/pdf/objects/inheritedResources";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import {
  type CjkRegion,
  cjkRegionOfCMapName,
  cjkRegionOfFontName,
  cjkRegionOfOrdering,
  familyFromFontName,
  withoutSubsetTag,
} from "./cjkRegions";

const MAX_FONTS = 256;
const MAX_FORMS = 64;

/** A CJK font that a PDF file names and doesn't embed. */
export interface CjkFontTraits {
  readonly region: CjkRegion;
  /** The names under which text drawn with the font looks for a face. */
  readonly families: readonly string[];
  readonly vertical: boolean;
}

/** True when a font descriptor names a font program, be it readable or not. */
export function hasEmbeddedFontFile(descriptor: PdfDict | undefined): boolean {
  return ["FontFile", "FontFile2", "FontFile3"].some((key) => descriptor?.entries.has(key));
}

/** Null for a font that is embedded, isn't composite or isn't CJK. */
export function cjkFontTraits(objects: PdfObjects, font: PdfDict): CjkFontTraits | null {
  const descendant = objects.dict(objects.array(font.entries.get("DescendantFonts"))?.[0]);
  const descriptor = objects.dict(descendant?.entries.get("FontDescriptor"));
  if (objects.name(font.entries.get("Subtype")) !== "Type0" || !descendant || hasEmbeddedFontFile(descriptor)) {
    return null;
  }
  const cmapName = encodingName(objects, font.entries.get("Encoding"));
  const ordering = objects.text(objects.dict(descendant.entries.get("CIDSystemInfo"))?.entries.get("Ordering"));
  const fontName = objects.name(font.entries.get("BaseFont"));
  const descendantName = objects.name(descendant.entries.get("BaseFont"));
  const descriptorName = objects.name(descriptor?.entries.get("FontName"));
  const region =
    cjkRegionOfOrdering(ordering) ??
    cjkRegionOfCMapName(cmapName) ??
    cjkRegionOfFontName(fontName ?? descendantName) ??
    cjkRegionOfFontName(descriptorName);
  if (!region) return null;
  const names = [fontName, descendantName, descriptorName].filter((name) => name !== undefined);
  const families = names.flatMap((name) => [familyFromFontName(name), familyFromFontName(withoutSubsetTag(name))]);
  return {
    region,
    families: [...new Set(families)].filter((family) => family !== ""),
    vertical: cmapName?.endsWith("-V") ?? false,
  };
}

function encodingName(objects: PdfObjects, encoding: PdfValue | undefined): string | undefined {
  const program = objects.dict(encoding);
  return (
    objects.name(encoding) ??
    objects.name(program?.entries.get("UseCMap")) ??
    objects.name(program?.entries.get("CMapName"))
  );
}

/** The CJK fonts that a page needs faces for, its form XObjects included. */
export function pageCjkFonts(objects: PdfObjects, page: PdfDict): CjkFontTraits[] {
  const resources = inheritedResources(objects, page);
  const inner = (dict: PdfDict | undefined, key: string) => [
    ...(objects.dict(dict?.entries.get(key))?.entries.values() ?? []),
  ];
  const forms = inner(resources, "XObject")
    .slice(0, MAX_FORMS)
    .map((value) => objects.dict(value))
    .filter((object) => objects.name(object?.entries.get("Subtype")) === "Form")
    .map((form) => objects.dict(form?.entries.get("Resources")));
  return [resources, ...forms]
    .flatMap((dict) => inner(dict, "Font"))
    .slice(0, MAX_FONTS)
    .map((value) => objects.dict(value))
    .map((font) => font && cjkFontTraits(objects, font))
    .filter((traits) => traits != null);
}
