/*
 * Reads the outline of a drawing into a tree of bookmarks, with each destination resolved to a
 * page. Levels wait in a list instead of being read by recursion, so deep nesting can't exhaust
 * the call stack.
 */
import type { SheetBookmark } from "@app/model/drawing-set/set-file/sheetGuesses";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { RendererBookmark, RendererDocument } from "@quorvel/viewer/document/renderer/rendererLibrary";

const MAX_BOOKMARKS = 5000;

/** The bookmarks of an open drawing with their pages, read without the rest of its file. */
export async function readBookmarks({ rendererDocument }: PdfDocument): Promise<readonly SheetBookmark[]> {
  const outline: SheetBookmark[] = [];
  const waiting = [{ items: (await rendererDocument.getOutline()) ?? [], read: outline }];
  let count = 0;
  for (let level = waiting.pop(); level; level = waiting.pop()) {
    for (const { title, dest, items } of level.items) {
      // Beyond the limit the tree is returned as far as it was read; levels still waiting leave
      // their children empty.
      if (++count > MAX_BOOKMARKS) return outline;
      const children: SheetBookmark[] = [];
      const place = await placeOf(rendererDocument, dest).catch(() => null); // one that the file lacks
      level.read.push({ title, dest: place, children });
      waiting.push({ items, read: children });
    }
  }
  return outline;
}

async function placeOf(document: RendererDocument, dest: RendererBookmark["dest"]): Promise<SheetBookmark["dest"]> {
  // A named destination is looked up first; one that leads nowhere becomes an empty list, and so
  // null.
  const [target, view] = (typeof dest === "string" ? await document.getDestination(dest) : dest) ?? [];
  const { name: fit } = (view ?? {}) as { readonly name?: string };
  if (typeof target === "number") return { page: target, fit };
  return target ? { page: await document.getPageIndex(target as { num: number; gen: number }), fit } : null;
}
