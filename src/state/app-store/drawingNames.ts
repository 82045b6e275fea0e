const MAX_REMEMBERED = 100;

/** Files that the user picked, by base name in lower case; the newest stands last. */
const picked = new Map<string, File>();

/** Keeps a picked file, so that others may refer to it by name. */
export function rememberFile(file: File): void {
  const name = baseName(file.name);
  picked.delete(name);
  picked.set(name, file);
  const [oldest] = picked.keys();
  if (picked.size > MAX_REMEMBERED) picked.delete(oldest);
}

export function recallFile(name: string): File | null {
  return picked.get(baseName(name)) ?? null;
}

function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1).toLowerCase();
}

/** Null for bad escapes. */
export function safeDecodeUri(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

export function fileNameOfUrl({ pathname }: URL): string {
  const segment = pathname.slice(pathname.lastIndexOf("/") + 1);
  return (safeDecodeUri(segment) ?? segment.replaceAll("%", "")) || "drawing.pdf";
}

/** "Revision 3" for "plan (revision 3).pdf". */
export function revisionOfName(name: string): string | undefined {
  const [, number] = /\(revision (\d{1,6})\)(?:\.pdf)?$/i.exec(name) ?? [];
  return number && `Revision ${number}`;
}
