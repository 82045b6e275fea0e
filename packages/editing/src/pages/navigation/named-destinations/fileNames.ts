const MAX_CHARACTERS = 80;

// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what no file name may hold.
const FORBIDDEN = /[\u0000-\u001f\u007f<>:"/\\|?*]/g;

/** Windows keeps these for devices, whatever follows the first dot. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)\s*(?=\.|$)/i;

export function isDeviceName(name: string): boolean {
  return DEVICE.test(name);
}

/** A name that every file system takes, without an extension. It may be empty. */
export function cleanFileName(text: string): string {
  const name = text
    .normalize("NFC")
    .replace(FORBIDDEN, " ")
    .replace(/\s+/g, " ")
    .replace(/^[. ]+/, "")
    .slice(0, MAX_CHARACTERS)
    .replace(/[. ]+$/, "");
  return isDeviceName(name) ? `_${name}` : name;
}

/** The last part of a path, written with slashes of either kind. */
export function baseName(path: string): string {
  return path.split(/[/\\]/).at(-1) || path;
}
