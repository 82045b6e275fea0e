import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { MAX_PAGE_CHARS } from "./batesNumbers";

/** The text of one page. A number may be drawn in one piece or in several, so both ways of joining them are looked through. */
export interface PlainPage {
  /** With a blank between the pieces. */
  readonly spaced: string;
  /** With nothing between them. */
  readonly joined: string;
}

/** The pages that may still be read. */
export interface PageBudget {
  pages: number;
}

export interface FileText {
  readonly pages: readonly PlainPage[];
  /** False when the budget ended first. */
  readonly isWhole: boolean;
}

/** Reads the text of a file, page by page, in the renderer's worker. The file stays as it is. */
export async function readPageTexts(
  source: Uint8Array | BlobLike,
  budget: PageBudget,
  signal?: AbortSignal,
): Promise<FileText> {
  const { openPlainDocument } = await import("@quorvel/viewer/document/opening/plainDocument");
  const { document, close } = await openPlainDocument(source);
  try {
    const pages: PlainPage[] = [];
    while (pages.length < document.numPages && budget.pages > 0) {
      signal?.throwIfAborted();
      budget.pages--;
      const page = await document.getPage(pages.length + 1);
      try {
        pages.push(await pageText(page));
      } finally {
        page.cleanup();
      }
    }
    return { pages, isWhole: pages.length === document.numPages };
  } finally {
    await close();
  }
}

/** Stops reading where the text is long enough: a small file may unfold to a huge one. */
async function pageText(page: RendererPage): Promise<PlainPage> {
  const pieces: string[] = [];
  let length = 0;
  const reader = page.streamTextContent().getReader();
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    for (const item of part.value.items) {
      const piece = "str" in item ? item.str : "";
      pieces.push(piece);
      length += piece.length;
    }
    if (length < MAX_PAGE_CHARS) continue;
    await reader.cancel(new Error("The rest of the page's text is not needed."));
    break;
  }
  return { spaced: pieces.join(" ").slice(0, MAX_PAGE_CHARS), joined: pieces.join("").slice(0, MAX_PAGE_CHARS) };
}
