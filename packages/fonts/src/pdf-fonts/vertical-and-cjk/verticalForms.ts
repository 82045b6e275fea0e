import { BoundedReader } from "./boundedReader";
import { verticalOrientation } from "./orientation";
import { findGsubTable, readSingleSubstitutions, StepCounter, VERTICAL_FORM_LIMITS } from "./substitutions";

/** The glyphs that a font draws in place of others in vertical lines. */
export interface VerticalForms {
  /** The font feature that gives them: "vrt2" has forms for all characters, "vert" none for those that lie rotated. */
  readonly feature: "vrt2" | "vert" | null;
  readonly forms: ReadonlyMap<number, number>;
}

const NO_FORMS: VerticalForms = { feature: null, forms: new Map() };

/** Reads the vertical forms of an OpenType or TrueType font file; none from a font that can't be read. */
export function readVerticalForms(bytes: Uint8Array): VerticalForms {
  try {
    const table = findGsubTable(bytes);
    return table ? readForms(new BoundedReader(bytes.subarray(0, table.end)), table.off) : NO_FORMS;
  } catch {
    return NO_FORMS; // vertical text keeps the horizontal glyphs
  }
}

function readForms(reader: BoundedReader, gsub: number): VerticalForms {
  const indices = featureLookups(reader, gsub + reader.u16(gsub + 6));
  const feature = indices.vrt2 ? "vrt2" : indices.vert ? "vert" : null;
  if (!feature) return NO_FORMS;

  const list = gsub + reader.u16(gsub + 8);
  const count = reader.u16(list);
  const steps = new StepCounter();
  const lookups = [...indices[feature]!]
    .sort((a, b) => a - b)
    .slice(0, VERTICAL_FORM_LIMITS.lookups)
    .filter((index) => index < count)
    .map((index) => readSingleSubstitutions(reader, list + reader.u16(list + 2 + 2 * index), steps));
  return { feature, forms: chained(lookups) };
}

/** The lookups of the vertical features, whichever script and language they are for. */
function featureLookups(reader: BoundedReader, list: number): { vrt2?: Set<number>; vert?: Set<number> } {
  const indices: { vrt2?: Set<number>; vert?: Set<number> } = {};
  const features = Math.min(reader.u16(list), VERTICAL_FORM_LIMITS.features);
  for (let record = list + 2; record < list + 2 + 6 * features; record += 6) {
    const tag = reader.tag(record);
    if (tag !== "vrt2" && tag !== "vert") continue;
    indices[tag] ??= new Set();
    const feature = list + reader.u16(record + 4);
    const count = Math.min(reader.u16(feature + 2), VERTICAL_FORM_LIMITS.lookups);
    for (let i = 0; i < count; i++) indices[tag].add(reader.u16(feature + 4 + 2 * i));
  }
  return indices;
}

/** What becomes of each glyph that passes through all lookups in turn. */
function chained(lookups: readonly ReadonlyMap<number, number>[]): Map<number, number> {
  const forms = new Map<number, number>();
  // From the last lookup to the first, `forms` holds what the lookups behind make of a glyph.
  for (const lookup of lookups.toReversed()) {
    const results = [...lookup].map(([glyph, substitute]) => [glyph, forms.get(substitute) ?? substitute] as const);
    for (const [glyph, form] of results) forms.set(glyph, form);
  }
  for (const [glyph, form] of forms) if (glyph === form) forms.delete(glyph);
  return forms;
}

/** The glyph that draws a character in a vertical line, given the one that draws it in a horizontal line. */
export function verticalGlyph(codePoint: number, glyph: number, { feature, forms }: VerticalForms): number {
  if (feature === null || (feature === "vert" && verticalOrientation(codePoint) === "R")) return glyph;
  return forms.get(glyph) ?? glyph;
}
