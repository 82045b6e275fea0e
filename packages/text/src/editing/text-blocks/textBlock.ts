import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import type { Ink } from "./inks";

/** The columns that this program wrote a vertical text into. */
export interface VerticalBox {
  /** The upper left corner, as they are read. */
  readonly origin: Point;
  /** In degrees. */
  readonly angle: PageRotation;
  /** How long a column may be; null for one column of any length. */
  readonly height: number | null;
  /** Whose characters the text is set in. */
  readonly region: CjkRegion;
  readonly columns: number;
}

/** What new text in the place of an old one keeps, though no style tells it. */
export interface KeptLook {
  /** The operators that set its colour; null where its style has the whole truth. */
  readonly ink: string | null;
  /** The names of its layers among the page's resources, the outermost first. */
  readonly layers: readonly string[];
  /** The operation that begins the mark by which the document's structure knows it. */
  readonly tag?: string;
  /** The names of the graphics states that make it transparent. */
  readonly states?: readonly string[];
  readonly stretch?: LetterStretch;
  readonly spacing?: LetterSpacing;
  readonly outline?: LetterOutline;
  /** The name of the font that draws most of it. */
  readonly baseFont?: string;
}

/** How letters differ from their usual shape, as factors of their size. */
export interface LetterStretch {
  /** By the text's own scaling. */
  readonly wide: number;
  /** By the matrix, which narrows them as much. */
  readonly tall: number;
}

/** Room beyond what the font has, as shares of the size. */
export interface LetterSpacing {
  /** Behind each letter. */
  readonly letters: number;
  /** Added to each blank. */
  readonly words: number;
}

/** A line round the letters. */
export interface LetterOutline {
  /** The rendering mode: 1 without a filling, 2 with one. */
  readonly mode: number;
  /** As a share of the size. */
  readonly width: number;
  readonly ink: Ink;
}

/** A paragraph of a page as it is edited. Lengths are in page units. */
export interface TextBlock {
  readonly kind: "text";
  readonly id: string;
  readonly page: PageIndex;
  /** Line by line. */
  readonly runs: readonly TextObject[];
  readonly lines: readonly string[];
  /** With line breaks only where each line stands for itself. */
  readonly text: string;
  readonly bounds: Rect;
  /** The left end of the first baseline. */
  readonly origin: Point;
  /** In degrees. */
  readonly angle: number;
  /** How much further in the first line begins than the others. */
  readonly indent?: number;
  /** From the leftmost to the rightmost end of its lines. */
  readonly width: number;
  readonly style: TextStyle;
  /** The lines drawn under and through the text. */
  readonly decorations: readonly Rect[];
  readonly look: KeptLook;
  /** The alignment that was stored with the text. */
  readonly alignStored?: TextStyle["align"];
  readonly verticalBox?: VerticalBox;
}

/** What an edit changes of a block. */
export interface BlockEdit {
  readonly text?: string;
  /** Where lines are to break. */
  readonly width?: number;
  readonly style?: Partial<TextStyle>;
  /** Whether a person picked the alignment in this edit. */
  readonly alignChosen?: boolean;
}

const VERTICAL_FONT = /^QwV/;

/** Whether this program set the text in columns. */
export function isVerticalBlock({ verticalBox, runs }: TextBlock): boolean {
  if (verticalBox) return true;
  return runs.length > 0 && runs.every(({ vertical, fontName }) => vertical === true && VERTICAL_FONT.test(fontName));
}

const QUARTER_TURN = 90;
const LEVEL = 0.57; // degrees

/** Whether a text stands askew. One that is upright on a sheet that is stored turned stands at a quarter turn. */
export function isTilted(angle: number): boolean {
  return Math.abs(angle - QUARTER_TURN * Math.round(angle / QUARTER_TURN)) > LEVEL;
}

/** Null where each line stands for itself, and may grow. */
export function blockWrapWidth({ lines, text, width, style }: TextBlock): number | null {
  return lines.length > 1 && !text.includes("\n") ? Math.max(width, style.size) : null;
}
