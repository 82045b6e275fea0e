import { randomUUID } from "node:crypto";
import { posix, win32 } from "node:path";
import type { RecentFile } from "@quorvel/core/bridge/files";
import { pathKey } from "../../files/access/fileRegistry";
import { displayName } from "../../files/access/paths";

const MAX_RECENT_DRAWINGS = 10;

/** The list with this path first, and once. */
export function pushRecent(
  list: readonly string[],
  path: string,
  limit = MAX_RECENT_DRAWINGS,
  platform = process.platform,
): string[] {
  return [path, ...removeRecent(list, path, platform)].slice(0, limit);
}

export function removeRecent(list: readonly string[], path: string, platform = process.platform): string[] {
  const key = pathKey(path, platform);
  return list.filter((other) => pathKey(other, platform) !== key);
}

/** The paths of any value that was stored. */
export function parseRecent(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.filter((path): path is string => typeof path === "string" && path !== "").slice(0, MAX_RECENT_DRAWINGS);
}

/** The list as the page sees it, and the paths behind its keys, which never reach the page. */
export function recentForPage(
  list: readonly string[],
  platform = process.platform,
): { files: RecentFile[]; paths: Map<string, string> } {
  const { dirname } = platform === "win32" ? win32 : posix;
  const paths = new Map(list.map((path) => [randomUUID(), path]));
  const files = [...paths].map(([key, path]) => {
    const folder = dirname(path);
    return { key, name: displayName(path, platform), folder: displayName(folder, platform) || folder };
  });
  return { files, paths };
}
