import type { Rect } from "@quorvel/core/geometry/geometry";
import type { AttributeValue, XmlElement } from "@quorvel/core/guardedXml";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import type { MarkupEntry } from "./markupEntries";

export type Attributes = readonly (readonly [name: string, value: AttributeValue])[];

/** What the annotations of one file are read with. */
export interface ForeignSource {
  /** The writing program is known to exchange the top and bottom margins of free text. */
  readonly swappingProducer: boolean;
  parentOf(entry: MarkupEntry): MarkupEntry | null;
}

export interface ForeignAnnotation {
  readonly annotation: PDFDict;
  readonly rect: Rect;
  readonly source: ForeignSource;
  /** Its element gets the custom data of the viewer that exchanges margins. */
  readonly hasCustomData: boolean;
}

/** What the element of a kind holds beyond what all have. */
export interface ForeignParts {
  readonly attributes: Attributes;
  readonly children: readonly XmlElement[];
}
