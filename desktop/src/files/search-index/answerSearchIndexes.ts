import { join } from "node:path";
import type { Shell } from "../../startup/shell";
import { indexKey, SavedIndexes } from "./savedIndexes";

/** Keeps the page's two kinds of search index for each folder. The page names the folder by a file that was picked. */
export function answerSearchIndexes({ host, page }: Shell): void {
  const keyOf = async (picked: unknown, relativePath: unknown) =>
    indexKey(await host.pickedPath(picked), relativePath, host.platform);
  for (const kind of ["bates", "catalog"] as const) {
    const indexes = new SavedIndexes(join(host.userData, `${kind}-index`));
    page.answer(`desktop:${kind}-index-load`, async (picked, relativePath) =>
      indexes.load(await keyOf(picked, relativePath)),
    );
    page.answer(`desktop:${kind}-index-save`, async (picked, relativePath, text) =>
      indexes.save(await keyOf(picked, relativePath), text),
    );
  }
}
