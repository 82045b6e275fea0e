import { hasPdfName } from "../../pdfFiles";
import { cleanSetText } from "./setText";

const MAX_PATH = 260;
const MAX_FILE_NAME = 255;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for.
const CONTROL = /[\u0000-\u001f\u007f]/;
/** A drive ("C:") is the shortest scheme. */
const SCHEME = /^[a-z][a-z0-9+.-]*:/i;

function pathParts(path: string): string[] {
  return path.split(/[/\\]/);
}

export function fileNameOf(path: string): string {
  return pathParts(path).at(-1) ?? "";
}

/** Whether the path stays inside the folder that it is relative to. */
export function isSafeSetPath(value: unknown): value is string {
  if (typeof value !== "string" || value === "" || value.length > MAX_PATH) return false;
  if (CONTROL.test(value) || SCHEME.test(value)) return false;
  return pathParts(value).every((part) => part !== "" && part !== "." && part !== ".." && part === part.trim());
}

/** The form that a link to another file of a set must have. */
export function isSetPdfPath(value: unknown): value is string {
  return isSafeSetPath(value) && !/\\|%[\da-f]{2}/i.test(value) && hasPdfName(value);
}

/** The path by which a link in one drawing reaches another; null outside the first one's folder, which no link leaves. */
export function relativeSetPath(from: string, to: string): string | null {
  if (!isSafeSetPath(from) || !isSafeSetPath(to)) return null;
  const folder = pathParts(from).slice(0, -1);
  const target = pathParts(to);
  if (folder.some((part, index) => part !== target[index])) return null;
  const path = target.slice(folder.length).join("/");
  return isSafeSetPath(path) && hasPdfName(path) ? path : null;
}

/** The index of the entry that a link names, seen from the folder of the entry that holds the link; else -1. */
export function findSetEntryByLink(paths: readonly string[], from: number, target: string): number {
  if (!isSetPdfPath(target)) return -1;
  const folder = pathParts(paths[from] ?? "").slice(0, -1);
  const wanted = [...folder, target].join("/").toLowerCase();
  return paths.findIndex((path) => pathParts(path).join("/").toLowerCase() === wanted);
}

/**
 * The path under which a picked file enters a set. Systems allow names that no safe path may have, such as "Rev: 2.pdf";
 * with such a path the saved set could not be opened again.
 */
export function setPathOfFile(fileName: string): string {
  const name = cleanSetText(fileName, MAX_FILE_NAME).replace(/[/\\]/g, "-");
  return [name, name.replaceAll(":", "-")].find(isSafeSetPath) ?? "file.pdf";
}
