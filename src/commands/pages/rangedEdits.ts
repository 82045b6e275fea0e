/**
 * Page edits of a drawing that is read by ranges: an update goes behind its file. For any other drawing, and where only the
 * whole file can be changed, the answer says that nothing was done.
 */
import { countText } from "@app/model/wording";
import { joinBytes } from "@quorvel/core/bytes";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { pageCount } from "./command-frame/op";
import { editByAppend, type NewPages } from "./command-frame/reopening";
import type { AppendEdit } from "./ranged/incremental-update/appendEdit";
import type { openPart } from "./ranged/partialEdit";

/**
 * Makes edits one after the other, as one step: each is for the drawing as the one before leaves it. Gives the end of a
 * sentence about what had to be left out; null when nothing was done.
 */
export function appendEdits(
  what: string,
  edits: readonly AppendEdit[],
  moved: Partial<NewPages> = {},
): Promise<string | null> {
  const write = async (file: Parameters<typeof withAppendedBytes>[0]) => {
    const { writePageEditUpdate } = await import("./ranged/incremental-update/pageEditUpdate");
    const updates: Uint8Array[] = [];
    let [bookmarks, links] = [0, 0];
    let edited = file;
    for (const edit of edits) {
      const written = await writePageEditUpdate(edited, edit).catch(notByUpdate);
      if (!written) return null;
      updates.push(written.update);
      edited = withAppendedBytes(edited, written.update);
      bookmarks += written.notes.bookmarksDropped;
      links += written.notes.linksDropped;
    }
    return { update: joinBytes(updates), droppedNote: droppedNote(bookmarks, links) };
  };
  return editByAppend(what, write, moved);
}

/** Changes what the pages and the catalog say of themselves, or the bookmarks. False when nothing was done. */
export async function appendChange(
  what: string,
  change: (document: PDFDocument) => void,
  parts?: Parameters<typeof openPart>[2],
): Promise<boolean> {
  const note = await editByAppend(what, async (file) => {
    const { openPart } = await import("./ranged/partialEdit");
    const part = await openPart(file, pageCount(), parts).catch(notByUpdate);
    return part && { update: await part.change(change), droppedNote: "" };
  });
  return note !== null;
}

function notByUpdate(error: unknown): null {
  console.warn("The drawing has to be changed whole:", error);
  return null;
}

function droppedNote(bookmarks: number, links: number): string {
  const parts = [bookmarks > 0 && countText(bookmarks, "bookmark"), links > 0 && countText(links, "link")];
  const text = parts.filter(Boolean).join(" and ");
  return text && `. ${text} left out (their pages were deleted)`;
}
