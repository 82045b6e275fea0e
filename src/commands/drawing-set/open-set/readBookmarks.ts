import type { SheetBookmark } from "@app/model/drawing-set/set-file/sheetGuesses";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { RendererBookmark, RendererDocument } from "@quorvel/viewer/document/renderer/rendererLibrary";

const MAX_BOOKMARKS = 5000;

/** The bookmarks of an open drawing with their pages, read without the rest of its file, in reading order. */
export async function readBookmarks({ rendererDocument }: PdfDocument): Promise<readonly SheetBookmark[]> {
  const bookmarks: SheetBookmark[] = [];
  const waiting = [...((await rendererDocument.getOutline()) ?? [])].reverse();
  for (let next = waiting.pop(); next && bookmarks.length < MAX_BOOKMARKS; next = waiting.pop()) {
    const page = await pageOf(rendererDocument, next.dest).catch(() => null); // a place that the file lacks
    bookmarks.push({ title: next.title, dest: page === null ? null : { page }, children: [] });
    waiting.push(...next.items.toReversed());
  }
  return bookmarks;
}

async function pageOf(document: RendererDocument, dest: RendererBookmark["dest"]): Promise<PageIndex | null> {
  const place = typeof dest === "string" ? await document.getDestination(dest) : dest;
  const first = place?.[0];
  if (typeof first === "number") return first;
  return first ? document.getPageIndex(first as { num: number; gen: number }) : null;
}
