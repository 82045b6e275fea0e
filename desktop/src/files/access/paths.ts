import { posix, resolve, win32 } from "node:path";

/** A drive with its root, or a share. Devices begin with \\?\ or \\.\ and are neither. */
const WINDOWS_ROOT = /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/?.])/i;

/** No system has a file with a NUL in its path. */
export function isPdfPath(path: string): boolean {
  return /\.pdf$/i.test(path) && !path.includes("\0");
}

/** Whether a path that the page tells of a picked or dropped file may be opened. */
export function isAcceptablePickedPath(path: unknown, platform = process.platform): path is string {
  if (typeof path !== "string" || !isPdfPath(path)) return false;
  return platform === "win32" ? WINDOWS_ROOT.test(path) : path.startsWith("/");
}

/** The drawings that a command line names, after the program itself. A name may begin as a switch does. */
export function pdfPathsFromArgv(argv: readonly string[], workingFolder: string): string[] {
  const named = argv.slice(1).filter(isPdfPath);
  return named.map((path) => resolve(workingFolder, path));
}

/** A file's name as people see it. */
export function displayName(path: string, platform = process.platform): string {
  return (platform === "win32" ? win32 : posix).basename(path);
}
