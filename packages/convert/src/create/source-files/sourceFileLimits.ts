/** What is read of files that PDFs are made from. Unless something else is said, the rest of a larger one is left out, and told. */

const MIB = 1024 * 1024;

/** A picture that is larger is refused, or left out of a Word document or slide, as are those that are too large together. */
export const SOURCE_PICTURE_LIMITS = { bytes: 64 * MIB, pixels: 100_000_000, documentPixels: 500_000_000 } as const;

export const DOCX_TABLE = { rows: 5000, cols: 100 } as const;
export const DOCX_PICTURES = 500;

/** A workbook with more cells is refused. */
export const SHEET_LIMITS = { cells: 200_000, rows: 20_000, cols: 200, sheets: 50 } as const;
/** Of one sheet. */
export const MERGE_LIMIT = 10_000;
/** Longer number formats count as General. */
export const FORMAT_CODE_MAX = 255;

/** Members of a group count as shapes, too. */
export const SLIDE_LIMITS = { slides: 500, shapes: 2000 } as const;
export const TABLE_LIMITS = { rows: 500, cols: 100 } as const;
export const GROUP_DEPTH = 32;

/** A file with more text, in characters, is refused. The longest novels have a third of it. */
export const MAX_TEXT = 10_000_000;

/** What of a file may be missing in its PDF. */
export type LeftOutKind =
  | "picture"
  | "character"
  | "embedded object"
  | "header"
  | "footer"
  | "footnote"
  | "sheet"
  | "row"
  | "cell"
  | "formula result"
  | "end of a text"
  | "slide"
  | "shape";

/** Is told of each thing that is left out, so that the person hears of it. */
export type NoteLeftOut = (kind: LeftOutKind, count?: number) => void;

export const noteNothing: NoteLeftOut = () => {};

/** Why no PDF was made of a file, as a sentence for the person. */
export class CreateError extends Error {
  override readonly name = "CreateError";
}
