/*
 * Collects the places in a document that paint in red, green and blue, together with what stands
 * in the way of converting them, and changes them to inks when there is a converter. Content goes
 * first, because it looks up colour spaces by name and would misread names that already stood for
 * inks. Content that had to stay passes its lists of colour spaces on to `convertSpaces`, which
 * then spares the entries that content relies on. Gradients, pictures and spot fallbacks follow.
 * Without a converter the same steps just report.
 */
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDict, type PDFDocument, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { type ContentPart, pageParts, partLabel, streamParts } from "../../content/rewriting/contentParts";
import { rewriteContent } from "../../content/rewriting/rewriteContent";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import type { InkConverter } from "../colour-profiles/pressProfile";
import { colourClass, inkPalette, isPalette, isRgbPattern } from "./colourClasses";
import { convertContent } from "./contentColours";
import { PictureConverter } from "./pictureColours";
import { convertShading } from "./shadingColours";
import { convertSpotFallbacks } from "./spotFallbacks";

/**
 * `convertSpaces` compares with this very object to recognise a space that became plain inks, so
 * `convertedSpace` must return it and not an equivalent.
 */
const INKS = PDFName.of("DeviceCMYK");

const MAX_CONTENT_BYTES = 256 * 1024 * 1024;

/**
 * Both lists hold labels for people to read. A place can be in both, as a picture that can't be
 * converted is: once by its label, once with the reason.
 */
export interface RgbColours {
  /** The places that paint in red, green and blue, converted or not. */
  readonly rgb: string[];
  /** What can't be converted, with the reason. */
  readonly blocked: string[];
}

/** Finds everything in a document that paints in red, green and blue; a converter turns it into inks. */
export function scanRgbColours(document: PDFDocument, converter: InkConverter | null): RgbColours {
  const parts = [...pageParts(document), ...streamParts(document)];
  const content: RgbColours = { rgb: [], blocked: [] };
  const keptSpaces = convertContents(document, converter, content);
  // The content was read by what the names stood for until now.
  const spaces = convertSpaces(parts, keptSpaces, converter);
  // The spaces lead the result although the content was converted before them.
  const lists = [spaces, content, convertObjects(document, converter), convertSpotFallbacks(document, converter)];
  return { rgb: lists.flatMap(({ rgb }) => rgb), blocked: lists.flatMap(({ blocked }) => blocked) };
}

/** Gives the lists of named colour spaces that some content goes on to use as they are. */
function convertContents(document: PDFDocument, converter: InkConverter | null, found: RgbColours): Set<PDFDict> {
  // Collects the dictionaries themselves, so parts that share one list also share its protection.
  const kept = new Set<PDFDict>();
  const block = (part: ContentPart, reason: string) => {
    found.blocked.push(`${partLabel(part)}: ${reason}`);
    const spaces = part.resources && dictEntry(part.resources, "ColorSpace");
    if (spaces) kept.add(spaces);
  };
  const { unread } = rewriteContent(
    document,
    (text, part) => {
      const colours = convertContent(text, part.resources, converter);
      for (const operator of colours.rgb) found.rgb.push(`${partLabel(part)} ${operator}`);
      for (const reason of colours.blocked) block(part, reason);
      return colours.text;
    },
    MAX_CONTENT_BYTES,
  );
  // These parts never reached the callback above, so the colours they set are unknown and their
  // colour spaces have to be kept as well.
  for (const { part, reason } of unread)
    block(part, reason === "too large" ? "content too large" : "unreadable content");
  return kept;
}

/**
 * In a kept list the entries that would become plain inks stay, because the blocked content still
 * gives three numbers for them. Palettes and grey are replaced even there: an index or a single
 * shade fits the new space as well as the old.
 */
function convertSpaces(
  parts: readonly ContentPart[],
  kept: ReadonlySet<PDFDict>,
  converter: InkConverter | null,
): RgbColours {
  const found: RgbColours = { rgb: [], blocked: [] };
  // Pages often share resources; the set makes sure that a shared list is converted and reported
  // once.
  const lists = new Set(parts.flatMap(({ resources }) => (resources && dictEntry(resources, "ColorSpace")) ?? []));
  for (const spaces of lists) {
    for (const [key, value] of spaces.entries()) {
      const name = key.decodeText();
      const converted = convertedSpace(spaces, name, value, converter);
      if (converted === undefined) continue;
      // Grey is simplified without being reported, as it isn't red, green and blue. DefaultRGB
      // just says how DeviceRGB is to be understood, so it is no place that paints.
      if (name !== "DefaultRGB" && colourClass(spaces.context, value) !== "gray")
        found.rgb.push(`colour space ${name}`);
      if (converted === null) found.blocked.push(`colour space ${name}: an indexed palette that cannot be read`);
      else if (!converter || (kept.has(spaces) && converted === INKS)) continue;
      else if (name === "DefaultRGB") spaces.delete(key);
      else spaces.set(key, converted);
    }
  }
  return found;
}

/** Nothing for a colour space that stays, null for one that can't be converted. */
function convertedSpace(
  { context }: PDFDict,
  name: string,
  value: PDFObject,
  converter: InkConverter | null,
): PDFObject | null | undefined {
  // This and the results below also come without a converter; the caller then takes them as a sign
  // that something was found and stores nothing.
  if (isRgbPattern(context, value)) return context.obj([PDFName.of("Pattern"), INKS]);
  const colours = colourClass(context, value);
  // Grey given by name needs no change; grey written as a list loses its measure.
  if (colours === "gray") return context.lookup(value) instanceof PDFName ? undefined : PDFName.of("DeviceGray");
  if (colours !== "rgb") return undefined;
  // DefaultRGB is going to be deleted, so even a palette there needn't be read.
  return isPalette(context, value) && name !== "DefaultRGB" ? inkPalette(context, value, converter) : INKS;
}

/** Gradients and pictures. */
function convertObjects(document: PDFDocument, converter: InkConverter | null): RgbColours {
  const found: RgbColours = { rgb: [], blocked: [] };
  // The walk reports whether it got through the whole document; if it didn't, gradients may have
  // been missed, which is noted as blocked below.
  const isWhole = forEachDictionary(document, (dict, ref) => {
    if (!dict.has(PDFName.of("ShadingType"))) return;
    if (colourClass(dict.context, dict.get(PDFName.of("ColorSpace"))) !== "rgb") return;
    const label = ref ? `shading ${ref}` : "a shading";
    found.rgb.push(label);
    if (!convertShading(document, dict, converter))
      found.blocked.push(`${label}: a shading this version cannot convert`);
  });
  if (!isWhole) found.blocked.push("the document: too large to be read whole");
  const pictures = new PictureConverter(document, converter);
  // Pictures are looked for among the indirect objects, since `convert` needs the reference to put
  // the new stream in place.
  for (const [ref, object] of document.context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFStream) || nameEntry(object.dict, "Subtype") !== "Image") continue;
    const result = pictures.convert(ref, object);
    if (result === "none") continue;
    found.rgb.push(`image ${ref}`);
    if (typeof result === "object") found.blocked.push(`image ${ref}: ${result.reason}`);
  }
  return found;
}
