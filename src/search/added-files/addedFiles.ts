import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { hasPdfName } from "@app/model/pdfFiles";
import { type FileFacts, fileKey } from "./savedFiles";

/** A file that is searched beside the open drawing. It is only read. */
export interface AddedFile {
  readonly file: File;
  /** Where it lies within the added folder, with "/"; its name if it was added by itself. */
  readonly path: string;
}

/** One more than any search takes, so that it can tell that files were left out. */
const MAX_FROM_FOLDER = 2001;
const MAX_DEPTH = 8;

export function factsOf({ file: { size, lastModified }, path }: AddedFile): FileFacts {
  return { name: path, size, lastModified };
}

/** The list with the new PDFs behind it, each file once. */
export function withAdded(
  list: readonly AddedFile[],
  added: readonly AddedFile[],
  longest: number,
): readonly AddedFile[] {
  const files = new Map<string, AddedFile>();
  for (const item of [...list, ...added]) {
    const key = fileKey(factsOf(item));
    if (hasPdfName(item.file.name) && !files.has(key)) files.set(key, item);
  }
  return [...files.values()].slice(0, longest);
}

type UseFiles = (files: readonly AddedFile[]) => void;

export function pickPdfs(use: UseFiles): void {
  pickFiles({ accept: ".pdf,application/pdf", multiple: true }, (files) => use(files.map(addedFile)));
}

const addedFile = (file: File): AddedFile => ({ file, path: file.webkitRelativePath || file.name });

interface FolderWindow {
  readonly showDirectoryPicker?: (options: { readonly mode: "read" }) => Promise<FileSystemDirectoryHandle>;
}

/** Nothing happens when the person picks none, or the browser refuses to read it. */
export async function pickFolder(use: UseFiles): Promise<void> {
  const picker = (globalThis as FolderWindow).showDirectoryPicker;
  // The desktop's shell has to see the pick, to know the folder.
  if (!picker || window.quorvelDesktop) {
    pickFiles({ accept: ".pdf,application/pdf", isFolder: true }, (files) => use(inOrder(files.map(addedFile))));
    return;
  }
  try {
    use(inOrder(await pdfsInFolder(await picker.call(globalThis, { mode: "read" }))));
  } catch (error) {
    if ((error as Error).name !== "AbortError") console.warn("The folder could not be read:", error);
  }
}

const ORDER = new Intl.Collator("en", { numeric: true });

/** Browsers give the files of a folder in any order. */
function inOrder(files: readonly AddedFile[]): readonly AddedFile[] {
  return files.toSorted((a, b) => ORDER.compare(a.path, b.path));
}

/** The PDFs of a folder and of those in it. */
export async function pdfsInFolder(folder: FileSystemDirectoryHandle): Promise<AddedFile[]> {
  const found: AddedFile[] = [];
  const walk = async (from: FileSystemDirectoryHandle, path: string, depth: number) => {
    for await (const entry of from.values()) {
      if (found.length >= MAX_FROM_FOLDER) return;
      if (!isPlainName(entry.name)) continue;
      const entryPath = `${path}/${entry.name}`;
      if (entry.kind === "directory") {
        if (depth < MAX_DEPTH) await walk(entry as FileSystemDirectoryHandle, entryPath, depth + 1);
      } else if (hasPdfName(entry.name)) {
        found.push({ file: await (entry as FileSystemFileHandle).getFile(), path: entryPath });
      }
    }
  };
  await walk(folder, folder.name.replace(/[\\/]/g, "_"), 0);
  return found;
}

function isPlainName(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
  return name !== "" && name !== "." && name !== ".." && !/[\\/\u0000-\u001f]/.test(name);
}
