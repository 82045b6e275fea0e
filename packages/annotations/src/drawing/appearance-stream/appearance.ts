import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { MarkupPicture } from "../../model/markupRecord";

/** What a PDF appearance stream is written from; the maps go by resource name. */
export interface Appearance {
  readonly bbox: Rect;
  readonly matrix: Matrix;
  /** One byte a character: to be stored as Latin-1. */
  readonly content: string;
  readonly resources: AppearanceResources;
}

export interface AppearanceResources {
  readonly extGStates: ReadonlyMap<string, TransparencyState>;
  /** The standard fonts, by their BaseFont. */
  readonly fonts: ReadonlyMap<string, string>;
  /** Standard fonts too, whose letters are found and copied as blanks. */
  readonly blankFonts: ReadonlyMap<string, string>;
  readonly images: ReadonlyMap<string, MarkupPicture>;
  readonly embeddedFonts: ReadonlyMap<string, EmbeddedFace>;
  readonly forms: ReadonlyMap<string, TextForm>;
}

/** Text that is drawn as an object of its own, with the fonts of the appearance. */
export interface TextForm {
  readonly bbox: Rect;
  readonly content: string;
}

export interface TransparencyState {
  readonly opacity: number;
  readonly blend: "Normal" | "Multiply";
}

/**
 * The fonts that text is drawn with where the standard ones don't do. The markup writer's
 * `AppearanceFonts` loads them from font files.
 */
export interface AppearanceFaces {
  /** The face that draws a font; null for one that a standard font draws. */
  face(font: FontSpec): EmbeddedFace | null;
  /** The faces to try, in order, for what the font's own face can't draw. */
  fallbacksFor?(font: FontSpec): readonly EmbeddedFace[];
  /** As `fallbacksFor`, for any font, where `fallbacksFor` is missing. */
  readonly fallbacks?: readonly EmbeddedFace[];
  /** A line as it is drawn from left to right: Arabic letters joined, brackets mirrored. */
  drawnLine?(text: string): string;
}
