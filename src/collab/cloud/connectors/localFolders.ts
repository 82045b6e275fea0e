/*
 * Gives folders of this computer the same interface as the cloud services, in two ways. One
 * connector works on a directory handle and can list, read and write; the other holds files picked
 * once in a browser without such handles and can only list and read. In both, an id is a path with
 * slashes below the chosen folder, without that folder's own name, and null means the folder
 * itself. Permission to write is asked for at the moment of writing, so a folder may be browsed
 * with read access alone.
 */
import type { CloudConnector, CloudEntry } from "./cloudConnector";
import { freeFileName, inOrder, requirePlainName } from "./cloudEntries";

/** Folders of this computer. Ids are paths within the folder that the person chose. */

const MAX_ENTRIES = 5000;

type FolderMode = "read" | "readwrite";

/** Not every browser asks, and those that don't have asked before. */
interface AskingHandle extends FileSystemDirectoryHandle {
  queryPermission?(wanted: { readonly mode: FolderMode }): Promise<PermissionState>;
  requestPermission?(wanted: { readonly mode: FolderMode }): Promise<PermissionState>;
}

export async function mayUseFolder(folder: AskingHandle, mode: FolderMode): Promise<boolean> {
  // A browser without the query counts as having given access, and one that has already granted it
  // is not asked again.
  if (!folder.queryPermission || (await folder.queryPermission({ mode })) === "granted") return true;
  // A request that fails counts as a refusal. Without the method, asked is undefined and the
  // answer is false.
  const asked = folder.requestPermission?.({ mode }).catch(() => "denied"); // browsers ask only after a click
  return (await asked) === "granted";
}

export class LocalFolderConnector implements CloudConnector {
  readonly service = "local";

  constructor(private readonly root: FileSystemDirectoryHandle) {}

  canWriteAt(): boolean {
    return true;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    const segments = segmentsOf(folderId);
    const entries: CloudEntry[] = [];
    for await (const handle of (await this.#folder(segments)).values()) {
      if (handle.name.startsWith(".")) continue;
      // Entries past the limit are left out without an error. Names with a leading dot are skipped
      // before this and don't count towards it.
      if (entries.length === MAX_ENTRIES) break;
      // In "Plans/A", the file "x.pdf" gets the id "Plans/A/x.pdf", which read and list can split
      // again.
      const id = [...segments, handle.name].join("/");
      if (handle.kind === "directory") entries.push({ id, name: handle.name, kind: "folder" });
      else {
        const entry = await entryOf(id, handle as FileSystemFileHandle).catch(() => null); // it is just being deleted
        if (entry) entries.push(entry);
      }
    }
    return inOrder(entries);
  }

  async read(fileId: string): Promise<Uint8Array> {
    const segments = segmentsOf(fileId);
    const name = segments.pop();
    // An empty path, or one of dots and slashes alone, leaves no segment to take as the name.
    if (name === undefined) throw new Error("Not a file.");
    const file = await (await (await this.#folder(segments)).getFileHandle(name)).getFile();
    return new Uint8Array(await file.arrayBuffer());
  }

  async write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry> {
    // The connector may have been made with read access only, so this can bring up a prompt.
    if (!(await mayUseFolder(this.root, "readwrite"))) {
      throw new Error("Permission to write to that folder was not given.");
    }
    const segments = segmentsOf(folderId);
    const folder = await this.#folder(segments);
    // All names count, also those that the list leaves out: a file that is there would be written over.
    const taken: string[] = [];
    for await (const one of folder.keys()) taken.push(one);
    const free = freeFileName(requirePlainName(name), taken);
    // This also opens a file that already exists, so the name has to be free by now.
    const handle = await folder.getFileHandle(free, { create: true });
    try {
      const file = await handle.createWritable();
      await file.write(bytes as Uint8Array<ArrayBuffer>);
      await file.close();
    } catch (error) {
      // Content reaches the file only on close, so a failed write normally leaves the new file
      // empty. Only then is it removed; a file with content in it stays.
      if ((await handle.getFile()).size === 0) await folder.removeEntry(free).catch(() => {});
      throw error;
    }
    return entryOf([...segments, free].join("/"), handle);
  }

  async #folder(segments: readonly string[]): Promise<FileSystemDirectoryHandle> {
    let folder = this.root;
    // Goes down one level at a time and fails if a folder is missing, as none is created. No
    // segments give the root.
    for (const segment of segments) folder = await folder.getDirectoryHandle(segment);
    return folder;
  }
}

async function entryOf(id: string, handle: FileSystemFileHandle): Promise<CloudEntry> {
  const { name, size, lastModified } = await handle.getFile();
  return { id, name, kind: "file", size, modified: new Date(lastModified).toISOString() };
}

function segmentsOf(path: string | null): string[] {
  // Drops empty, "." and ".." segments without resolving them: "a/../b//c" becomes a, b, c. No
  // path can climb out of the chosen folder, and null gives an empty list.
  return (path ?? "").split("/").filter((segment) => !/^\.{0,2}$/.test(segment));
}

/** Files of a folder that the person picked where the browser can't open folders. They last until the page is closed. */
export class PickedFilesConnector implements CloudConnector {
  readonly service = "local";
  readonly #files: ReadonlyMap<string, File>;

  constructor(files: readonly File[]) {
    this.#files = new Map(files.map((file) => [pathInFolder(file), file]));
  }

  canWriteAt(): boolean {
    return false;
  }

  async list(folderId: string | null): Promise<readonly CloudEntry[]> {
    // The slash at the end keeps "Plans" from also matching "Plans 2/a.pdf".
    const start = folderId ? `${folderId}/` : "";
    const entries = new Map<string, CloudEntry>();
    for (const [path, { size, lastModified }] of this.#files) {
      if (!path.startsWith(start)) continue;
      // For the folder "Plans", the path "Plans/A/x.pdf" leaves the name "A" with "x.pdf" below
      // it, so it stands for the folder "Plans/A".
      const [name = "", ...below] = path.slice(start.length).split("/");
      const id = start + name;
      const file = { size, modified: new Date(lastModified).toISOString() };
      // Folders are known only through the files in them. Keying by id turns many files of one
      // subfolder into a single entry, and a folder without files doesn't appear.
      entries.set(id, below.length > 0 ? { id, name, kind: "folder" } : { id, name, kind: "file", ...file });
    }
    return inOrder([...entries.values()]);
  }

  async read(fileId: string): Promise<Uint8Array> {
    const file = this.#files.get(fileId);
    if (!file) throw new Error("That file is no longer in the imported folder.");
    return new Uint8Array(await file.arrayBuffer());
  }

  write(): Promise<CloudEntry> {
    const advice = "Use Chrome or Edge to save back.";
    return Promise.reject(new Error(`This browser can read the folder but not write to it. ${advice}`));
  }
}

function pathInFolder({ webkitRelativePath, name }: File): string {
  // Cuts off the chosen folder: "Site/Plans/a.pdf" becomes "Plans/a.pdf". A file without a
  // relative path goes by its name.
  return webkitRelativePath.split("/").slice(1).join("/") || name;
}
