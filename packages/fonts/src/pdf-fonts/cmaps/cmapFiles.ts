import { type CidCMap, MAX_CODE } from "./cidCMap";
import { IDENTITY_CMAPS, isCMapFileName, unicodeFileName } from "./cmapFileNames";
import { parsePackedCMap } from "./packedCMap";

export const CMAP_FILE_LIMITS = Object.freeze({
  /** Registered files kept. */
  files: 32,
  fileBytes: 262_144,
  /** Parsed CMaps kept. */
  parsed: 8,
  /** Files fetched for one document. */
  fetches: 8,
});

const MAX_UNICODE_MAPS = 4;
const MAX_USED_DEPTH = 4;

/** Packed CMaps by name, shared by all documents. In this and the maps below, the oldest entry comes first. */
const files = new Map<string, Uint8Array>();
/** Null for a CMap that failed or is still being parsed, so CMaps that use each other in a circle fail. */
const parsedCMaps = new Map<string, CidCMap | null>();
const unicodeMaps = new Map<string, ReadonlyMap<number, number> | null>();

let identity: ReadonlyMap<number, number> | null = null;

function identityCids(): ReadonlyMap<number, number> {
  identity ??= new Map(Array.from({ length: MAX_CODE + 1 }, (_, code) => [code, code]));
  return identity;
}

/** Makes room for one more entry. */
function dropOldest(entries: Map<string, unknown>, limit: number): void {
  for (const name of entries.keys()) {
    if (entries.size < limit) return;
    entries.delete(name);
  }
}

/** Registers a packed CMap file under its CMap's name; false when it is refused. */
export function addCMapFile(name: string, bytes: Uint8Array): boolean {
  if (!isCMapFileName(name) || IDENTITY_CMAPS.has(name)) return false;
  if (bytes.length === 0 || bytes.length > CMAP_FILE_LIMITS.fileBytes) return false;
  files.delete(name);
  dropOldest(files, CMAP_FILE_LIMITS.files);
  files.set(name, bytes.slice());
  parsedCMaps.clear();
  unicodeMaps.clear();
  return true;
}

/** True for a name that `addCMapFile` may take and that no file stands under yet. */
export function isMissingCMapFile(name: string): boolean {
  return isCMapFileName(name) && !IDENTITY_CMAPS.has(name) && !files.has(name);
}

/** The CMap of a name, out of the registered files. `depth` counts the CMaps that use it. */
export function predefinedCMap(name: string, depth = 0): CidCMap | null {
  if (IDENTITY_CMAPS.has(name)) {
    return { bytes: 2, mixed: false, vertical: name === "Identity-V", cids: identityCids() };
  }
  const known = parsedCMaps.get(name);
  if (known !== undefined) return known;
  const file = files.get(name);
  if (!file || depth > MAX_USED_DEPTH) return null;

  parsedCMaps.set(name, null);
  const cmap = parsePackedCMap(file, (used) => predefinedCMap(used, depth + 1));
  parsedCMaps.delete(name);
  dropOldest(parsedCMaps, CMAP_FILE_LIMITS.parsed);
  parsedCMaps.set(name, cmap);
  return cmap;
}

/** The characters of a collection's CIDs. */
export function orderingUnicodeMap(ordering: string | null): ReadonlyMap<number, number> | null {
  const name = unicodeFileName(ordering);
  const file = name === null ? undefined : files.get(name);
  if (name === null || !file) return null;
  const known = unicodeMaps.get(name);
  if (known !== undefined) return known;

  const characters = new Map<number, number>();
  const isRead = parsePackedCMap(file, undefined, characters) !== null && characters.size > 0;
  dropOldest(unicodeMaps, MAX_UNICODE_MAPS);
  unicodeMaps.set(name, isRead ? characters : null);
  return isRead ? characters : null;
}
