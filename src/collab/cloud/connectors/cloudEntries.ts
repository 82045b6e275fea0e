import { uniqueName } from "@app/model/uniqueName";
import { byName } from "../../library/store/librarySorting";
import type { CloudEntry } from "./cloudConnector";

/** Folders first, then by name: what every list of a connector ends with. Whatever has no id or no name can't be shown. */
export function inOrder(entries: readonly CloudEntry[]): readonly CloudEntry[] {
  const shown = entries.filter(({ id, name }) => id && name);
  return shown.sort((a, b) => (a.kind === b.kind ? byName(a, b) : a.kind === "folder" ? -1 : 1));
}

/** "plan (2).pdf" when the folder has a "plan.pdf". Unlike the library's own rule it never counts on from a number. */
export function freeFileName(name: string, taken: Iterable<string>): string {
  return uniqueName(name, new Set(Array.from(taken, (one) => one.toLowerCase())));
}

/** For services that take a file's place and name as one path: the name must not lead to another folder. */
export function requirePlainName(name: string): string {
  if (/[\\/]/.test(name) || /^\.{0,2}$/.test(name)) throw new Error(`A file can't be called "${name}" there.`);
  return name;
}

export function pdfBlob(bytes: Uint8Array): Blob {
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "application/pdf" });
}
