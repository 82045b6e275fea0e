import { movedBeside } from "@app/drawings/drafts";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** A new file of these pages of a drawing, with the scales that belong to them. */
export async function partOfDrawing(bytes: Uint8Array, pages: readonly PageIndex[]): Promise<Uint8Array> {
  const [{ extractPages }, { withBeside }] = await Promise.all([
    import("@quorvel/editing/pages/sequence/apply-plan"),
    import("@quorvel/annotations/pdf/writing"),
  ]);
  const part = await extractPages(bytes, pages);
  return withBeside(part, (elements) => movedBeside(elements, (page) => pages.indexOf(page)));
}
