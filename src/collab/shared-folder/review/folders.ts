import { isSideCopyOf, isSideFileOf } from "./sideFileNames";

/** The folder in which several people share a drawing. */
export interface SharedFolder {
  list(): Promise<readonly string[]>;
  /** In bytes. Fails for a file that isn't there. */
  size(name: string): Promise<number>;
  read(name: string): Promise<string>;
  write(name: string, text: string): Promise<void>;
  /** Differs when somebody's markups have changed. Where it is missing, the folder tells of changes itself, or not at all. */
  stamp?(drawing: string): Promise<string>;
  /** Any file of the folder; null for one that isn't there or is larger. */
  readBytes?(name: string, maxBytes: number): Promise<Uint8Array | null>;
}

export const MAX_SIDE_FILES = 50;
const MAX_LISTED = 10_000;

/** The side files of a drawing, with those that a synchronising program set aside at the end. */
export function sideFilesIn(names: readonly string[], drawing: string): string[] {
  const [own, copies] = [isSideFileOf, isSideCopyOf].map((isOne) =>
    names.filter((name) => isOne(drawing, name)).sort(),
  );
  return [...own!, ...copies!];
}

/** A folder that was picked in the browser. */
export function browserFolder(folder: FileSystemDirectoryHandle): SharedFolder {
  const fileOf = async (name: string) => (await folder.getFileHandle(name)).getFile();
  const list = async () => {
    const names: string[] = [];
    for await (const entry of folder.values()) {
      if (entry.kind === "file") names.push(entry.name);
      if (names.length > MAX_LISTED) break;
    }
    return names;
  };
  return {
    list,
    size: async (name) => (await fileOf(name)).size,
    read: async (name) => (await fileOf(name)).text(),
    async write(name, text) {
      const handle = await folder.getFileHandle(name, { create: true });
      const writing = await handle.createWritable(); // the file changes only when it is closed
      await writing.write(text);
      await writing.close();
    },
    async stamp(drawing) {
      const names = sideFilesIn(await list(), drawing);
      const files = await Promise.all(names.map((name) => fileOf(name).catch(() => null)));
      return files.map((file, place) => `${names[place]}:${file?.size}:${file?.lastModified}`).join("|");
    },
    async readBytes(name, maxBytes) {
      if (/[\\/]|\.\./.test(name)) return null;
      try {
        const file = await fileOf(name);
        return file.size > maxBytes ? null : new Uint8Array(await file.arrayBuffer());
      } catch {
        return null; // nothing of that name is at hand
      }
    },
  };
}
