import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import type { Colour, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { JpegCodec } from "../../pictures/samples/decodedPicture";

/** One mark: what it covers, and how the place looks afterwards. */
export interface RedactionArea {
  /** In page space, normalised. */
  readonly rects: readonly Rect[];
  readonly fill: Colour | null;
  readonly overlayText?: string;
  /** A standard font, Helvetica if absent. */
  readonly face?: string;
  /** The largest size of the text. */
  readonly fontSize?: number;
  readonly textColour?: Colour;
  /** Any value but "left" and "right" centres the lines. */
  readonly align?: string;
  /** Repeats the text until the area is full. */
  readonly repeat?: boolean;
}

export interface RedactionOptions {
  readonly codec?: JpegCodec | null;
  readonly removeAnnotations?: boolean;
  /** Pictures that can't be cut stay whole where the areas cover only a part: what is left of the page would lack them. */
  readonly leavesUncut?: boolean;
  /** Where the fonts come from for texts on the areas whose letters the standard fonts lack. */
  readonly loadFont?: FontFileLoader | null;
  /** Awaited before each page, so that others get a turn. */
  readonly onPage?: (done: number, count: number) => Promise<void>;
}

export interface RedactionCounts {
  readonly page: PageIndex;
  /** Those in forms included. */
  readonly glyphsRemoved: number;
  readonly removedText: string;
  readonly pathsRemoved: number;
  /** Paths of which pieces outside the areas may be left. */
  readonly pathsCut: number;
  readonly imagesRemoved: number;
  readonly imagesCleared: number;
  readonly pixelsCleared: number;
  readonly inlineImagesRemoved: number;
  /** Those that `leavesUncut` kept. */
  readonly imagesLeft: number;
  /** Pictures that lost something here, while other places of the document show them as they were. */
  readonly picturesElsewhere: number;
  readonly formsRewritten: number;
  /** Forms that could not be read, and were dropped for it. */
  readonly formsRemoved: number;
  /** Cells of patterns, and soft masks, that were replaced by a redacted copy. */
  readonly patternsRewritten: number;
  /** Popups included. */
  readonly annotationsRemoved: number;
  /** Of these the places of form fields. */
  readonly fieldsRemoved: number;
  /** Of these the attached files. */
  readonly filesRemoved: number;
  readonly removedGlyphQuads: readonly Quad[];
}
