import { dirname } from "node:path";
import type { Dialogs, FileFilter } from "../desktopHost";
import type { BrowserProcess } from "./browserProcess";
import type { BrowserPage } from "./firstPage";

export interface FileChoiceRules extends Pick<Dialogs, "openFiles" | "chooseFolder"> {
  /** Where the first dialog opens. Later ones open where something was chosen last. */
  firstFolder: () => Promise<string | undefined>;
  failed: (error: Error) => void;
}

/**
 * Shows the system's dialog when a field of the page asks for files. That of the browser takes Enter and a double click
 * for Cancel on Linux.
 */
export async function chooseFiles(
  browser: BrowserProcess,
  { sessionId }: BrowserPage,
  { openFiles, chooseFolder, firstFolder, failed }: FileChoiceRules,
): Promise<void> {
  let lastFolder: string | undefined;
  async function choose(backendNodeId: unknown, multiple: boolean): Promise<void> {
    const field = { backendNodeId };
    const { node } = await browser.send<{ node: { attributes: string[] } }>("DOM.describeNode", field, sessionId);
    const attribute = (name: string) => {
      const at = node.attributes.findIndex((text, index) => index % 2 === 0 && text === name);
      return at < 0 ? null : node.attributes[at + 1]!;
    };
    const title = attribute("aria-label");
    const from = lastFolder ?? (await firstFolder());
    if (attribute("webkitdirectory") !== null) {
      const folder = await chooseFolder({ title: title || "Choose a folder", folder: from });
      // The browser lists what is in it.
      if (!folder) return;
      lastFolder = folder;
      await browser.send("DOM.setFileInputFiles", { ...field, files: [folder] }, sessionId);
      return;
    }
    const filters = filtersFor(attribute("accept") ?? "");
    const files = await openFiles({ title: title || "Choose a file", folder: from, filters, multiple });
    if (files.length === 0) return;
    lastFolder = dirname(files[0]);
    await browser.send("DOM.setFileInputFiles", { ...field, files }, sessionId);
  }

  browser.listen(({ method, params, sessionId: from }) => {
    if (method !== "Page.fileChooserOpened" || from !== sessionId) return;
    choose(params.backendNodeId, params.mode === "selectMultiple").catch(failed);
  });
  await browser.send("Page.setInterceptFileChooserDialog", { enabled: true }, sessionId);
}

const ENDINGS = new Map([
  ["jpeg", ["jpg", "jpeg"]],
  ["plain", ["txt"]],
]);

/** Of what a field accepts: endings, and types that mostly are called like their ending. */
export function filtersFor(accept: string): FileFilter[] {
  const parts = accept.split(",").map((part) => part.trim().toLowerCase());
  const extensions = parts.flatMap((part) => {
    const extension = part.replace(/^(\.|.*\/)/, "");
    return ENDINGS.get(extension) ?? (extension || []);
  });
  const all = { name: "All files", extensions: ["*"] };
  return extensions.length > 0 ? [{ name: "Files that fit", extensions: [...new Set(extensions)] }, all] : [all];
}
