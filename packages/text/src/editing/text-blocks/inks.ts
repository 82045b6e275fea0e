/** The colours of texts, also those of profiles, tints and patterns, which are written back as they were. */

import { makeColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { fillColourOf } from "@quorvel/editing/content/objects/page-objects/objectRecords";
import {
  colourConverterOf,
  type SampleConverter,
  toRgb,
} from "@quorvel/editing/content/pictures/samples/sampleColourSpaces";
import type { FillColour } from "@quorvel/editing/content/stream/interpreter";
import type { NameOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import { formatOperand } from "@quorvel/editing/content/stream/operations/serializeContent";
import type { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { lookupEntry, resourceKey } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFDict } from "@quorvel/pdf/library/pdfLibrary";

export interface Ink {
  /** As near as it can be told; null for a pattern, and for spaces that aren't read. */
  readonly colour: Colour | null;
  /** The operators that set it. */
  readonly operators: string;
}

const SAME_COLOUR = 3;

export function isSameInk(a: Ink, b: Ink): boolean {
  if (!a.colour || !b.colour) return a.operators === b.operators;
  const differences = [a.colour.r - b.colour.r, a.colour.g - b.colour.g, a.colour.b - b.colour.b];
  return differences.every((difference) => Math.abs(difference) <= SAME_COLOUR);
}

export class InkReader {
  readonly #converters = new Map<string, SampleConverter | null>();

  constructor(private readonly scope: ResourceScope) {}

  /** Of lines: their operators are those of the same names in capital letters. */
  lineInkOf(stroke: FillColour): Ink {
    return this.inkOf(stroke, (op) => op.toUpperCase());
  }

  inkOf(item: FillColour, named = (op: string) => op): Ink {
    const { fill, fillOp, fillSpace } = item;
    const setting = `${fill.map(formatOperand).join(" ")} ${named(fillOp)}`;
    if (!fillSpace) return { colour: fillColourOf(item), operators: setting };
    const converter = this.#converterOf(fillSpace);
    const space = `${formatOperand(fillSpace)} ${named("cs")}`;
    const values = fill.filter((value) => typeof value === "number");
    // Content that only chose the space draws with the colour that this begins with.
    const isFirst = fillOp === "sc" && converter !== null && values.length < converter.n;
    const colour = converter ? makeColour(...toRgb(converter, values)) : null;
    return { colour, operators: isFirst ? space : `${space} ${setting}` };
  }

  #converterOf({ name }: NameOperand): SampleConverter | null {
    const known = this.#converters.get(name);
    if (known !== undefined) return known;
    const { document, dict } = this.scope;
    const spaces = lookupEntry(dict, "ColorSpace");
    const stored = spaces instanceof PDFDict ? spaces.lookup(resourceKey(name)) : undefined;
    const converter = colourConverterOf(document, stored ?? resourceKey(name));
    this.#converters.set(name, converter);
    return converter;
  }
}
