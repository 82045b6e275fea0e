import type { PageIndex } from "@quorvel/core/pageCounting";

/** A tool set as a .btx file holds it. */
export interface BtxToolSet {
  /** The id that the set has in the other program's cloud. */
  readonly id: string | null;
  readonly title: string;
  readonly version: number;
  /** The scale at which its pictures were drawn, as "1:50". */
  readonly baselineScale: string | null;
  readonly doScale: boolean | null;
  readonly items: readonly BtxItem[];
  /** Elements that nobody here reads, as XML texts; they are written back. */
  readonly unknown: readonly string[];
}

/** A markup of a tool, or one that belongs to it. */
export interface BtxChild {
  /** The other program's name for this kind of annotation. */
  readonly type: string;
  /** The annotation's dictionary in PDF syntax, one character for each byte. */
  readonly raw: string;
  readonly x: number;
  readonly y: number;
  readonly index: number;
}

export interface BtxItem extends BtxChild {
  /** Made anew each time the file is read. */
  readonly id: string;
  readonly name: string;
  readonly version: number;
  readonly mode: "drawing" | "properties";
  readonly scale: number | null;
  readonly children: readonly BtxChild[];
  readonly resources: readonly BtxResource[];
  readonly sequence: BtxSequence | null;
  readonly action: BtxAction | null;
  readonly unknown: readonly string[];
}

export interface BtxResource {
  readonly id: string;
  readonly data: Uint8Array;
}

/** The numbering styles by the names that they have in the file. */
export const BTX_NUMBER_STYLES = {
  none: "None",
  number: "Number",
  "roman-lower": "RomanSmall",
  "roman-upper": "RomanBig",
  "letter-lower": "LetterSmall",
  "letter-upper": "LetterBig",
} as const;

export type BtxNumberStyle = keyof typeof BTX_NUMBER_STYLES;

/** How a tool numbers what it places. */
export interface BtxSequence {
  readonly enabled: boolean;
  readonly style: BtxNumberStyle;
  readonly start: number;
  readonly step: number;
  readonly reset: "page" | "document";
  readonly renumber: boolean;
  readonly id: string | null;
  readonly prefix: string;
  readonly suffix: string;
}

export const BTX_FIT_NAMES = ["Fit", "FitB", "FitBH", "FitBV", "FitH", "FitR", "FitV", "XYZ"] as const;
export type BtxFitName = (typeof BTX_FIT_NAMES)[number];

/** Where the markups of a tool lead. */
export type BtxAction = { readonly enabled: boolean; readonly id: string | null } & (
  | { readonly kind: "uri"; readonly uri: string; readonly dms: string | null }
  | {
      readonly kind: "goto-file";
      /** Empty for the drawing itself. */
      readonly path: string;
      readonly relative: boolean;
      readonly page: PageIndex;
      readonly fit: { readonly name: BtxFitName; readonly params: readonly number[] };
    }
  | { readonly kind: "launch"; readonly path: string; readonly relative: boolean }
);

/** What is wrong with a .btx file, or why it takes too much to read. */
export class BtxError extends Error {
  override readonly name = "BtxError";
}
