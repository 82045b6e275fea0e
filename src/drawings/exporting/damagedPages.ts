import { leftOutPagesText, parsePictureRange } from "@quorvel/convert/pictures/pictureOptions";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { hiddenLeftOutText } from "./hiddenMarkups";

/** What a person has to know who gets these pages as pictures or on paper; empty when all are whole. */
export async function damagedPagesText(document: PdfDocument, pages: readonly PageIndex[]): Promise<string> {
  const damaged: PageIndex[] = [];
  for (const page of pages) if (await document.isDamaged(page)) damaged.push(page);
  if (damaged.length === 0) return "";
  const range = formatPageRange(damaged);
  return damaged.length === 1
    ? `Page ${range} is damaged: parts of it are missing.`
    : `Pages ${range} are damaged: parts of them are missing.`;
}

/** What people have to know of pages that were saved as pictures, chosen by what they typed, without so many hidden markups. */
export async function notesOnPages(document: PdfDocument, typed: string, hiddenMarkups: number): Promise<string[]> {
  const { pageCount } = document;
  const pages = parsePictureRange(typed, pageCount) ?? [];
  const damaged = await damagedPagesText(
    document,
    pages.map((page) => page - 1),
  );
  const hidden = hiddenMarkups > 0 ? hiddenLeftOutText(hiddenMarkups) : "";
  return [hidden, leftOutPagesText(typed, pageCount), damaged].filter((note) => note !== "");
}
