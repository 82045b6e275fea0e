import { mkdirSync, rmSync } from "node:fs";
import { copyFile, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { BrowserProcess } from "./browserProcess";

export interface DownloadRules {
  /** Holds downloads until they are whole. */
  folder: string;
  /** Says where a download goes; null drops it. */
  choose: (suggestedName: string) => Promise<string | null>;
  failed: (target: string, error: Error) => void;
}

/** Takes the downloads of the page out of the browser's hands. */
export async function catchDownloads(
  browser: BrowserProcess,
  { folder, choose, failed }: DownloadRules,
): Promise<void> {
  // The window waits for this: on another thread it takes far longer.
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const targets = new Map<string, Promise<string | null>>();

  async function finish(file: string, isWhole: boolean, chosen: Promise<string | null>): Promise<void> {
    const target = await chosen;
    try {
      if (target && !isWhole) throw new Error("The download broke off.");
      if (target) await moveFile(file, target);
    } catch (error) {
      failed(target!, error as Error);
    } finally {
      await rm(file, { force: true });
    }
  }

  browser.listen(({ method, params }) => {
    const guid = String(params.guid);
    if (method === "Browser.downloadWillBegin") targets.set(guid, choose(String(params.suggestedFilename)));
    if (method !== "Browser.downloadProgress" || params.state === "inProgress") return;
    const target = targets.get(guid);
    targets.delete(guid);
    if (target) finish(join(folder, guid), params.state === "completed", target);
  });
  const behaviour = { behavior: "allowAndName", downloadPath: folder, eventsEnabled: true };
  await browser.send("Browser.setDownloadBehavior", behaviour);
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    // The target lies on another disk. What is there already stays until the copy is whole.
    const copy = `${to}.part`;
    await copyFile(from, copy)
      .then(() => rename(copy, to))
      .finally(() => rm(copy, { force: true }));
  }
}
