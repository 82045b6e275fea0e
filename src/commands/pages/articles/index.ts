import { changeDrawing } from "@app/commands/document-tools/commands/changeDrawing";
import { frontDrawing } from "@app/state/drawing";
import type { Article } from "@app/state/engine-access";
import { sess } from "../command-frame";
import { articleBuilder } from "./articleBuilder";

export { type ArticleBuilderState, articleBuilder, MAX_TITLE_CHARS } from "./articleBuilder";

/** Writes the article that was put together into the drawing. Tells whether that was done; the person is told why not. */
export async function createArticle(): Promise<boolean> {
  const { title, parts } = articleBuilder.get();
  const isDone = await changeDrawing("New article", async (before) => {
    const { addArticle } = await import("./articleThreads");
    const pageIds = frontDrawing()?.pageIds ?? [];
    const placed = parts.map(({ pageId, rect }) => ({ page: pageIds.indexOf(pageId), rect }));
    if (placed.some(({ page }) => page < 0)) throw new Error("a page of the article is no longer in the drawing");
    return { bytes: await addArticle(before, title, placed), result: true };
  });
  if (!isDone) return false;
  articleBuilder.cancel();
  return true;
}

/** The articles of the drawing in front. Fails when its file can't be read. */
export async function articlesInFront(): Promise<readonly Article[]> {
  const [bytes, { readArticles }] = await Promise.all([sess().readDocumentBytes(), import("./articleThreads")]);
  if (!bytes) throw new Error("no drawing is open");
  return readArticles(bytes);
}
