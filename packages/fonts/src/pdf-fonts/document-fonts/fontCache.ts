import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";

const FONT_CACHE_LIMITS = Object.freeze({
  entries: 512,
  /** The sum of the entries' estimated sizes. */
  bytes: 33_554_432,
  /** Font dictionaries read for one document. */
  parses: 128,
  /** Decoded stream bytes read for one document. */
  readBytes: 50_331_648,
});

/** How long reading one document's fonts may hold up the page, in ms: small programs can be made to take a second. */
const MAX_READ_TIME = 5000;

const MAX_PROGRAM_BYTES = 33_554_432;
const MIN_PROGRAM_BYTES = 1_048_576;
const MAX_EXPANSION = 100;

interface CacheEntry {
  readonly value: unknown;
  /** An estimate in bytes. */
  readonly size: number;
}

/** What was read of one document's fonts, and how much it took. */
interface FontCache {
  /** The one unused for the longest time comes first. */
  readonly entries: Map<string, CacheEntry>;
  bytes: number;
  parses: number;
  readBytes: number;
  /** In ms. */
  readTime: number;
  /** A stream was refused during the load in progress. */
  refused: boolean;
}

const caches = new WeakMap<PdfObjects, FontCache>();

/** The cache of the document whose font is being loaded: what is read meanwhile counts against its limits. */
let loading: FontCache | null = null;

function cacheOf(objects: PdfObjects): FontCache {
  let cache = caches.get(objects);
  if (!cache) {
    cache = { entries: new Map(), bytes: 0, parses: 0, readBytes: 0, readTime: 0, refused: false };
    caches.set(objects, cache);
  }
  return cache;
}

/** Forgets what was read of a document's fonts, and how much it took. */
export function dropDocumentFonts(objects: PdfObjects): void {
  caches.delete(objects);
}

const keyOf = (kind: string, { num, gen }: PdfRef) => `${kind} ${num} ${gen}`;

/** Undefined when nothing is kept under the key. `T` is what its kind of key is always stored with. */
function take<T>(cache: FontCache, key: string): T | undefined {
  const entry = cache.entries.get(key);
  if (!entry) return undefined;
  cache.entries.delete(key);
  cache.entries.set(key, entry);
  return entry.value as T;
}

function store(cache: FontCache, key: string, entry: CacheEntry): void {
  remove(cache, key);
  if (entry.size > FONT_CACHE_LIMITS.bytes) return;
  for (const oldest of cache.entries.keys()) {
    const fits = cache.bytes + entry.size <= FONT_CACHE_LIMITS.bytes;
    if (fits && cache.entries.size < FONT_CACHE_LIMITS.entries) break;
    remove(cache, oldest);
  }
  cache.entries.set(key, entry);
  cache.bytes += entry.size;
}

function remove(cache: FontCache, key: string): void {
  cache.bytes -= cache.entries.get(key)?.size ?? 0;
  cache.entries.delete(key);
}

/** Reads a font once for its document; null, also when it is asked for again, for one that fails or goes too far. */
export function loadFont<T>(
  objects: PdfObjects,
  ref: PdfRef,
  read: () => T | null,
  sizeOf: (font: T | null) => number,
): T | null {
  const cache = cacheOf(objects);
  const key = keyOf("font", ref);
  const known = take<T | null>(cache, key);
  if (known !== undefined) return known;
  const font = loadWithin(cache, read);
  store(cache, key, { value: font, size: sizeOf(font) });
  return font;
}

function loadWithin<T>(cache: FontCache, read: () => T | null): T | null {
  const { parses, readBytes } = FONT_CACHE_LIMITS;
  if (cache.parses >= parses || cache.readBytes >= readBytes || cache.readTime >= MAX_READ_TIME) return null;
  const outer = loading;
  const start = performance.now();
  cache.parses++;
  cache.refused = false;
  loading = cache;
  try {
    const font = read();
    return cache.refused ? null : font;
  } catch {
    return null; // a damaged font counts as none
  } finally {
    cache.readTime += performance.now() - start;
    loading = outer;
    cache.refused = false;
  }
}

/** Keeps what `read` gives for as long as the document whose font is being loaded keeps its fonts. */
export function keptWithFonts<T>(kind: string, ref: PdfRef, read: () => T, sizeOf: (value: T) => number): T {
  const cache = loading;
  if (!cache) return read();
  const key = keyOf(kind, ref);
  const known = take<T>(cache, key);
  if (known !== undefined) return known;
  const value = read();
  if (!cache.refused) store(cache, key, { value, size: sizeOf(value) });
  return value;
}

/**
 * The most decoded bytes to accept for a font program: a quarter above the lengths that it declares, and a hundred
 * times its encoded length.
 */
export function fontReadBudget(encodedLength: number, declaredLengths: readonly (number | undefined)[]): number {
  const known = declaredLengths.filter((length) => length !== undefined && Number.isFinite(length) && length >= 0);
  const sum = known.reduce<number>((total, length) => total + length!, 0);
  const declared = known.length > 0 ? sum + Math.max(65_536, Math.ceil(sum / 4)) : MAX_PROGRAM_BYTES;
  const expanded = Math.max(MIN_PROGRAM_BYTES, MAX_EXPANSION * Math.floor(Math.max(0, encodedLength)));
  return Math.max(0, Math.floor(Math.min(MAX_PROGRAM_BYTES, declared, expanded)));
}

/** The decoded bytes of a stream that belongs to a font, counted against the limits of the document being read. */
export function readFontStream(
  objects: PdfObjects,
  value: PdfValue | undefined,
  asFontProgram = false,
): Uint8Array | null {
  if (loading && loading.readBytes >= FONT_CACHE_LIMITS.readBytes) {
    loading.refused = true;
    return null;
  }
  const bytes = objects.streamData(value, asFontProgram ? programLimit(objects, value) : undefined);
  if (asFontProgram && !bytes && objects.dict(value)?.stream) warnOfUnreadProgram();
  if (loading) loading.readBytes += bytes?.length ?? 0;
  return bytes;
}

function programLimit(objects: PdfObjects, value: PdfValue | undefined): number {
  const dict = objects.dict(value);
  const encodedLength = dict?.stream ? dict.stream.end - dict.stream.start : 0;
  const declared = ["Length1", "Length2", "Length3"].map((key) => objects.number(dict?.entries.get(key)));
  return fontReadBudget(encodedLength, declared);
}

let hasWarned = false;

function warnOfUnreadProgram(): void {
  if (hasWarned) return;
  hasWarned = true;
  console.warn(
    "An embedded font program was not read (larger than its bound, or unreadable); the caption keeps a standard face.",
  );
}
