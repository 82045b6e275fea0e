import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { layoutText, type NewText } from "./layoutText";
import { replaceLinks } from "./uriLinks";
import { type TextToWrite, writeTexts } from "./writeTexts";

export interface WrittenText {
  readonly bounds: Rect;
  /** Whether a standard font took the place of the family that was asked for. */
  readonly substituted: boolean;
  /** That standard font. */
  readonly face: string | null;
}

/** Writes a paragraph over a page, with the link of its style. */
export function addTextToPage(document: PDFDocument, index: PageIndex, request: NewText): WrittenText {
  const page = pageByIndex(document, index);
  return writeText(document, index, layoutText(document, page, request));
}

/** As `addTextToPage`, of a text that is laid out already. */
export function writeText(document: PDFDocument, index: PageIndex, text: TextToWrite): WrittenText {
  const page = pageByIndex(document, index);
  writeTexts(document, page, [text]);
  // Text that leads nowhere may stand on a part of the sheet that does.
  if (text.style.link !== null) replaceLinks(document, page, text.bounds, text.style.link);
  const { bounds, substituted, use } = text;
  return { bounds, substituted, face: substituted && use.kind === "standard" ? use.face : null };
}
