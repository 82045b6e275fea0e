// Runs in the page: what the host calls there by way of the browser.
import type { PickedFile } from "@quorvel/core/bridge/files";
import type { PickedFiles } from "./pickedFiles";

export interface HostTools {
  pickedFile(number: PickedFile): File | null;
  setTitle(title: string): void;
  /** Settles when the host has all that the page has sent so far. */
  allSent(): Promise<void>;
}

/** The name under which the page's window holds them. */
export const HOST_TOOLS = "__quorvelHost";

export function offerHostTools(picked: PickedFiles, allSent: HostTools["allSent"]): void {
  const title = Object.getOwnPropertyDescriptor(Document.prototype, "title")!;
  // The title shows the drawing's state, which the host knows: the page's own changes are ignored.
  Object.defineProperty(document, "title", { get: () => title.get!.call(document), set: () => {} });
  const tools: HostTools = {
    pickedFile: (number) => picked.at(number),
    setTitle: (text) => title.set!.call(document, text),
    allSent,
  };
  Object.defineProperty(window, HOST_TOOLS, { value: Object.freeze(tools) });
}
