/*
 * Works out which ways of saving batch results this place offers, and opens the sink for the one
 * chosen. The desktop shell goes before the browser's folder picker wherever both are asked about.
 * A zip needs no sink, so the type of openSink leaves it out.
 */
import {
  desktopFolderSink,
  downloadSink,
  pickedFolderSink,
  type ResultSink,
  sweepStaleMarkers,
} from "@app/commands/document-tools/batch-runner/sinks";

export type Delivery = "folder" | "download" | "zip";

interface FolderWindow {
  readonly showDirectoryPicker?: (options: { readonly mode: "readwrite" }) => Promise<FileSystemDirectoryHandle>;
}

const desktop = () => globalThis.window?.quorvelDesktop;
/**
 * Bound to the global object because browsers refuse this method when it is called without its
 * owner. Undefined where there is no picker.
 */
const folderPicker = () => (globalThis as FolderWindow).showDirectoryPicker?.bind(globalThis);

/** The ways in which results can be saved here, the best first. */
export function deliveryChoices(): { readonly value: Delivery; readonly label: string; readonly hint: string }[] {
  const asks = desktop() ? "" : " (this browser asks once)";
  const folder = {
    value: "folder",
    label: "Into a folder, as each file finishes",
    hint: `Each file is saved in the folder you choose as soon as it finishes${asks}. Cancel keeps the finished ones.`,
  } as const;
  const noFolder = folderPicker() ? "" : " (this browser cannot save into a folder)";
  const download = {
    value: "download",
    label: "Download each file as it finishes",
    hint: `Each file is downloaded as soon as it finishes${noFolder}. Cancel keeps the finished ones.`,
  } as const;
  const zip = {
    value: "zip",
    label: "One zip at the end",
    hint: "The files are kept until the end, then offered as one zip.",
  } as const;
  // The desktop gets folder and zip, a browser with a picker gets all three, and one without gets
  // download and zip.
  return [...(desktop() || folderPicker() ? [folder] : []), ...(desktop() ? [] : [download]), zip];
}

export const firstDelivery = (): Delivery => (desktop() ? "folder" : "zip");

/** Null when the person chose no folder, or it can't be written. */
export async function openSink(delivery: Exclude<Delivery, "zip">, actionName: string): Promise<ResultSink | null> {
  if (delivery === "download") return downloadSink;
  try {
    const shell = desktop();
    if (shell) return await desktopFolderSink(shell.folderOut, actionName);
    const folder = await folderPicker()?.({ mode: "readwrite" });
    if (!folder) return null;
    // Awaited before the sink is made, so the sweep is over before a result is written.
    await sweepStaleMarkers(folder);
    return pickedFolderSink(folder);
  } catch {
    return null;
  }
}
