import { isCount } from "@quorvel/core/isCount";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** What is kept of searched files, so that those that stay as they are needn't be read again. */
export const SAVED_LIMITS = {
  files: 2000,
  pagesPerFile: 5000,
  /** Of the whole text, and of all pages together. */
  chars: 24_000_000,
  name: 400,
} as const;

/** By these a file is taken for the one that was read before. */
export interface FileFacts {
  /** Where it lies within the added folder, with "/"; its name if it was added by itself. */
  readonly name: string;
  /** In bytes. */
  readonly size: number;
  /** In milliseconds. */
  readonly lastModified: number;
}

/** The same for the same file, as long as it stays as it is. */
export function fileKey({ name, size, lastModified }: FileFacts): string {
  return [name, size, lastModified].join("|");
}

export function isSameFile(a: FileFacts, b: FileFacts): boolean {
  return fileKey(a) === fileKey(b);
}

/** Whether the path stays within its folder. */
export function isPathWithin(path: unknown): path is string {
  if (typeof path !== "string" || path.length > SAVED_LIMITS.name) return false;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
  if (/[\\\u0000-\u001f]/.test(path)) return false;
  return path.split("/").every((part) => part !== "" && part !== "." && part !== "..");
}

interface SavedPages<Entry> {
  /** Null for a faulty entry. */
  readonly read: (
    entry: { readonly [key: string]: unknown },
    facts: FileFacts,
    pages: readonly unknown[],
  ) => Entry | null;
  /** In characters. */
  readonly length: (entry: Entry) => number;
}

/** The saved entries by name, in their order. One fault, and nothing of the text is believed: null. */
export function readSavedFiles<Entry>(
  text: string | null,
  { read, length }: SavedPages<Entry>,
): Map<string, Entry> | null {
  if (!text || text.length > SAVED_LIMITS.chars) return null;
  const saved = parseJson(text);
  if (!isPlainObject(saved) || saved.version !== 1) return null;
  const { files } = saved;
  if (!Array.isArray(files) || files.length > SAVED_LIMITS.files) return null;
  const entries = new Map<string, Entry>();
  let chars = 0;
  for (const file of files) {
    if (!isPlainObject(file)) return null;
    const { name, size, lastModified, pages } = file;
    if (!isPathWithin(name) || entries.has(name) || !isCount(size) || !isCount(lastModified)) return null;
    if (!Array.isArray(pages) || pages.length > SAVED_LIMITS.pagesPerFile) return null;
    const entry = read(file, { name, size, lastModified }, pages);
    if (!entry) return null;
    chars += length(entry);
    if (chars > SAVED_LIMITS.chars) return null;
    entries.set(name, entry);
  }
  return entries;
}
