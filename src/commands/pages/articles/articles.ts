import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Article } from "@app/state/engine-access/hooks/interfaceHooks";
import { changeDrawing } from "../command-frame/changeDrawing";
import { articleBuilder } from "./articleBuilder";

/** Writes the article that was put together into the drawing. Tells whether that was done; the person is told why not. */
export async function createArticle(): Promise<boolean> {
  const { title, parts } = articleBuilder.get();
  const isDone = await changeDrawing("New article", async (before, { pageIds }) => {
    const { addArticle } = await import("./articleThreads");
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
  const [bytes, { readArticles }] = await Promise.all([
    engineInFront().readDocumentBytes(),
    import("./articleThreads"),
  ]);
  if (!bytes) throw new Error("no drawing is open");
  return readArticles(bytes);
}
