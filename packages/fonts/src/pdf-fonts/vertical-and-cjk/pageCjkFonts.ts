import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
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
const MAX_ANNOTATIONS = 2000;

/** A CJK font that a PDF file names and doesn't embed. */
export interface CjkFontTraits {
  readonly region: CjkRegion;
  /** The names under which text drawn with the font looks for a face. */
  readonly families: readonly string[];
  readonly vertical: boolean;
}

/** True when a font descriptor names a font program, be it readable or not. */
function hasEmbeddedFontFile(descriptor: PdfDict | undefined): boolean {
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

/** The CJK fonts that the content of a page needs faces for, with all that it draws. */
export function pageCjkFonts(objects: PdfObjects, page: PdfDict): CjkFontTraits[] {
  return fontsIn(objects, [inheritedResources(objects, page)]);
}

/** The CJK fonts that the annotations of a page need faces for. Fields may be written with any font of the form. */
export async function annotationCjkFonts(objects: PdfObjects, page: PdfDict): Promise<CjkFontTraits[]> {
  const pause = pauseEvery(12); // thousands of looks are read here for the first time
  const looks: PdfDict[] = [];
  let hasFields = false;
  for (const value of (objects.array(page.entries.get("Annots")) ?? []).slice(0, MAX_ANNOTATIONS)) {
    await pause();
    const annotation = objects.dict(value);
    const normal = inner(objects, inner(objects, annotation, "AP"), "N");
    looks.push(...(normal?.stream ? [normal] : valuesOf(objects, normal)));
    hasFields ||= objects.name(annotation?.entries.get("Subtype")) === "Widget";
  }
  const form = hasFields ? inner(objects, inner(objects, objects.trailer, "Root"), "AcroForm") : undefined;
  return fontsIn(objects, [inner(objects, form, "DR"), ...looks.map((look) => inner(objects, look, "Resources"))]);
}

function inner(objects: PdfObjects, dict: PdfDict | null | undefined, key: string): PdfDict | undefined {
  return objects.dict(dict?.entries.get(key));
}

function valuesOf(objects: PdfObjects, dict: PdfDict | undefined): PdfDict[] {
  return [...(dict?.entries.values() ?? [])].flatMap((value) => objects.dict(value) ?? []);
}

/** Those of resources, and of the forms that lie in them at any depth. */
function fontsIn(objects: PdfObjects, resources: readonly (PdfDict | undefined)[]): CjkFontTraits[] {
  const fonts = new Set<PdfDict>();
  const found = new Set(resources);
  const most = found.size + MAX_FORMS;
  // What is added meanwhile is walked through, too.
  for (const dict of found) {
    for (const font of valuesOf(objects, inner(objects, dict, "Font"))) if (fonts.size < MAX_FONTS) fonts.add(font);
    for (const object of valuesOf(objects, inner(objects, dict, "XObject"))) {
      const isForm = objects.name(object.entries.get("Subtype")) === "Form";
      if (isForm && found.size < most) found.add(inner(objects, object, "Resources"));
    }
  }
  return [...fonts].flatMap((font) => cjkFontTraits(objects, font) ?? []);
}
