import type { Size } from "@quorvel/core/geometry/geometry";

export interface GreyImage extends Size {
  /** One byte for each pixel, row by row from the top left, 0 for black. It may be longer than the picture. */
  readonly data: Uint8Array;
  /** The same, with nothing but what is drawn in the symbol's colour. Left out where that has none. */
  readonly coloured?: Uint8Array;
}

/** Where a copy of the symbol stands, in pixels of the page's picture. */
export interface SymbolMatch {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  /** From 0 to 1. */
  readonly score: number;
  /** Degrees by which the symbol was turned. */
  readonly rotation: number;
  /** The symbol was flipped left to right before it was turned. */
  readonly mirrored?: true;
  /** Left out where the copy has the symbol's size. */
  readonly scale?: number;
  /** Recognised as a door swing, whatever its size. */
  readonly arc?: true;
}

export interface MatchOptions {
  /** Scores below it are no copies. */
  readonly threshold?: number;
  /** In degrees. */
  readonly rotations?: readonly number[];
  /** Also looks for flipped copies. */
  readonly mirror?: boolean;
  readonly scales?: readonly number[];
  readonly maxMatches?: number;
  /** A larger symbol is looked for in smaller pictures. */
  readonly maxTemplatePixels?: number;
  /** How long copies of another size may be looked for. */
  readonly maxMillis?: number;
  /** Whether door swings are recognised by their shape. */
  readonly swingArc?: boolean;
}

/** What a search asks and tells while it runs. */
export interface MatchWatch {
  readonly shouldCancel?: () => boolean;
  /** Takes how much is done, from 0 to 1. */
  readonly onProgress?: (fraction: number) => void;
}

export class MatchCancelled extends Error {
  override readonly name = "MatchCancelled";

  constructor() {
    super("Find similar was cancelled");
  }
}

export function requirePixels({ width, height, data }: GreyImage): void {
  if (data.length < width * height) throw new Error("image data is shorter than width x height");
}
