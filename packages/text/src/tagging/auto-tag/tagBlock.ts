import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** Why a file's tags were left as they are. The message is a whole sentence, shown to the user as it stands. */
export class TagsError extends Error {
  override readonly name = "TagsError";
}

/** A piece of content by the id that it is marked with. */
export interface ContentRef {
  readonly page: PageIndex;
  readonly mcid: number;
  /** The drawing that holds it, where that is a form of its own and not the page. */
  readonly form?: PDFRef;
}

export type BlockType = "P" | "H1" | "H2" | "H3" | "L" | "Table" | "Figure";

export interface TableCell {
  readonly header: boolean;
  readonly refs: readonly ContentRef[];
}

/** A paragraph, heading, list, table or figure, in reading order. */
export interface TagBlock {
  readonly type: BlockType;
  /** All of its content. */
  readonly refs: readonly ContentRef[];
  /** Of a list. */
  readonly items?: readonly (readonly ContentRef[])[];
  /** Of a table. */
  readonly rows?: readonly (readonly TableCell[])[];
  /** What a figure shows, in words. */
  readonly alt?: string;
}

const TAG_TEXT_LIMIT = 2000;
/** More than any page has; a table of owners is as long as the highest id. */
const MAX_CONTENT_ID = 49_999;

/** A text as it may stand in tags. */
export function cleanTagText(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: that is what it takes out
  return text.replace(/[\u0000-\u001F\u007F]/g, " ").slice(0, TAG_TEXT_LIMIT);
}

export function isContentId(id: number | null): id is number {
  return id !== null && Number.isInteger(id) && id >= 0 && id <= MAX_CONTENT_ID;
}
