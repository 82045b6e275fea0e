/** A Word document as it is laid out: every run and cell has its final look. Lengths are in points. */

import type { Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import type { FontWish } from "../faces/faceSet";

export interface PageSize {
  readonly width: number;
  readonly height: number;
  /** On all four sides. */
  readonly margin: number;
}

/** Its size is that of the first page. */
export interface WordDocument extends PageSize {
  readonly blocks: readonly WordBlock[];
}

export type WordBlock = WordParagraph | DocumentPicture | WordTable | WordPageBreak;

export interface WordPageBreak {
  readonly kind: "page";
  /** Whether it leaves a page blank that has nothing on it yet. */
  readonly isAlways: boolean;
  /** Of the pages from here on, where a new section begins. */
  readonly size?: PageSize;
}

/** Of lines; those that others would justify stand on the left. */
export type WordAlignment = "left" | "center" | "right";

export interface WordParagraph {
  readonly kind: "p";
  /** 0 for text, 1 to 6 for headings. */
  readonly heading: number;
  readonly fmt: ParaFormat;
  /** Nothing in the document says how far paragraphs stand apart. */
  readonly legacy: boolean;
  readonly runs: readonly WordRun[];
}

export interface DocumentPicture {
  readonly kind: "img";
  readonly bytes: Uint8Array;
  readonly w: number;
  readonly h: number;
  readonly align?: WordAlignment;
}

/** How letters look besides their font. */
export interface Decorations {
  /** A plain line, or the name of another. */
  readonly underline?: boolean | string;
  readonly underlineColor?: Rgb;
  readonly strike?: boolean | "double";
  readonly highlight?: Rgb | null;
  /** Between the letters. */
  readonly spacing?: number;
}

export interface WordRun extends Decorations, FontWish {
  readonly text: string;
  readonly size: number;
  readonly color?: Rgb;
}

export interface ParaFormat {
  readonly before: number;
  readonly after: number;
  /** Lines for `auto`, else points. */
  readonly line: number;
  readonly rule: "auto" | "exact" | "atLeast";
  /** Whether any spacing was set. */
  readonly any: boolean;
  readonly style: string;
  readonly keepNext?: boolean;
  /** Paragraphs of the same style stand without a gap. */
  readonly contextual?: boolean;
  readonly align?: WordAlignment;
  readonly newPage?: boolean;
  readonly font?: string;
  readonly size?: number;
}

export interface WordTable {
  readonly kind: "table";
  readonly rows: readonly (readonly WordCell[])[];
  readonly cols: readonly number[];
  readonly rowH: readonly (RowHeight | null)[];
  readonly ind: number;
  readonly float?: TableFloat;
}

export interface RowHeight {
  readonly height: number;
  readonly exact: boolean;
}

export interface CellParagraph {
  readonly runs: readonly WordRun[];
  readonly fmt: ParaFormat;
}

export interface CellEdge {
  readonly w: number;
  readonly color: Rgb;
  /** Solid without one. */
  readonly style?: "double" | "dashed" | "dotted" | "dotDash";
}

export type CellSide = "top" | "left" | "bottom" | "right";

export interface WordCell extends Readonly<Record<CellSide, CellEdge | null>> {
  readonly paras: readonly CellParagraph[];
  /** The first column of the grid that it covers. */
  readonly col: number;
  readonly span: number;
  /** The first of the cells joined downwards, or one of those below it. */
  readonly vm: "restart" | "cont" | null;
  readonly padL: number;
  readonly padR: number;
  readonly padT: number;
  readonly padB: number;
  readonly fill: Rgb | null;
  readonly valign: "top" | "center" | "bottom";
}

/** A table that text flows around. */
export interface TableFloat {
  readonly x: number;
  readonly xRel: "page" | "margin" | "text";
  readonly xSpec?: (typeof X_SPECS)[number];
  readonly y: number;
  readonly yRel: "page" | "margin" | "text";
  readonly ySpec?: (typeof Y_SPECS)[number];
  readonly gap: { readonly l: number; readonly r: number; readonly t: number; readonly b: number };
}

export const X_SPECS = ["left", "center", "right", "inside", "outside"] as const;
export const Y_SPECS = ["top", "center", "bottom", "inside", "outside", "inline"] as const;
