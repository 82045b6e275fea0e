import { hasPdfName } from "@app/model/pdfFiles";
import { readFileBytes } from "@app/state/app-store/fileReading";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { hexText } from "@quorvel/core/hexText";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { digest } from "@quorvel/forms/digital/keys/provider/digests";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { type AddedFile, factsOf } from "../added-files/addedFiles";
import type { SkippedFile } from "../added-files/SkippedFiles";
import { isPathWithin, isSameFile } from "../added-files/savedFiles";
import { type BatesIndexEntry, parseBatesIndex, serialiseBatesIndex } from "./batesIndex";
import { BATES_LIMITS, type BatesQuery, findBatesTokens, parseBatesQuery } from "./batesNumbers";
import { FileTextCache } from "./fileTextCache";
import { type FileText, readPageTexts } from "./pageTexts";

export interface BatesHit {
  /** The place in the list of added files; -1 for the open drawing. */
  readonly file: number;
  readonly name: string;
  readonly page: PageNumber;
  /** As it was found, without white space. */
  readonly token: string;
}

export interface BatesSearchResult {
  readonly results: readonly BatesHit[];
  readonly skipped: readonly SkippedFile[];
  readonly filesRead: number;
  readonly pagesRead: number;
  /** A sentence that tells why the search ended before its time. */
  readonly stopped: string | null;
}

export interface OpenDrawingFile {
  /** The file itself when the drawing is too big to be held. */
  readonly bytes: Uint8Array | BlobLike;
  readonly name: string;
  /** Whether it was opened from this file: others may have its name. */
  readonly isFrom: (file: File) => Promise<boolean>;
}

/** Where the text of the files is kept from one day to the next. */
export interface TextStore {
  load(): Promise<string | null>;
  save(text: string): Promise<unknown>;
}

export interface BatesSearchOptions {
  readonly signal?: AbortSignal;
  /** Also reads the files whose names tell of other numbers: a sheet number looks just like one. */
  readonly ignoresNames?: boolean;
}

const STOPPED = {
  files: `Only the first ${BATES_LIMITS.files} files were searched.`,
  size: "Stopped at the size limit for one search.",
  hits: `Stopped after ${BATES_LIMITS.hits} results.`,
} as const;

export const OTHER_NUMBERS = "its numbers do not include this one";
const UNREAD = "could not be read";
const HEAD_BYTES = 4096;

export const fileTextCache = new FileTextCache();

/** Finds the numbers in the open drawing and in the files, which are only read. Fails only when the signal aborts. */
export async function searchBatesNumbers(
  query: BatesQuery,
  current: OpenDrawingFile | null,
  files: readonly AddedFile[],
  onProgress: (name: string) => void,
  index: TextStore | null,
  { signal, ignoresNames = false }: BatesSearchOptions = {},
): Promise<BatesSearchResult> {
  const texts = new FileTexts(index && files.length > 0 ? await loadIndex(index) : null, signal);
  const results: BatesHit[] = [];
  const skipped: SkippedFile[] = [];
  const pause = pauseEvery(12);
  let filesRead = 0;
  let bytesRead = 0;

  /** Tells why the search has to end here. */
  const search = async (file: number, name: string, read: () => Promise<FileText>): Promise<string | null> => {
    try {
      const { pages, isWhole } = await read();
      filesRead++;
      for (const [page, text] of pages.entries()) {
        await pause();
        const found = [text.spaced, text.joined].flatMap((side) => findBatesTokens(side, query));
        const tokens = new Set(found.map((token) => token.text.replace(/\s+/g, "")));
        for (const token of tokens) results.push({ file, name, page: page + 1, token });
      }
      if (!isWhole) return STOPPED.size;
    } catch (error) {
      signal?.throwIfAborted();
      console.warn(`${name} could not be searched:`, error);
      skipped.push({ name, why: UNREAD });
    }
    return results.length >= BATES_LIMITS.hits ? STOPPED.hits : null;
  };

  let stopped: string | null = null;
  if (current) {
    onProgress(current.name);
    stopped = await search(-1, current.name, () => readPageTexts(current.bytes, texts.budget, signal));
  }
  for (const [position, added] of files.entries()) {
    if (stopped) break;
    signal?.throwIfAborted();
    const { name, size } = added.file;
    if (position >= BATES_LIMITS.files) {
      stopped = STOPPED.files;
    } else if (!hasPdfName(name) || (name === current?.name && (await current.isFrom(added.file)))) {
      // The open drawing was searched with all its changes.
    } else if (!ignoresNames && tellsOtherNumbers(name, query)) {
      skipped.push({ name, why: OTHER_NUMBERS });
    } else if (size > BATES_LIMITS.bytesPerFile) {
      skipped.push({ name, why: "too large to search here" });
    } else if (bytesRead + size > BATES_LIMITS.totalBytes || texts.budget.pages <= 0) {
      stopped = STOPPED.size;
    } else {
      bytesRead += size;
      onProgress(name);
      stopped = await search(position, name, () => texts.read(added));
    }
  }
  if (index) await saveIndex(index, texts);
  const pagesRead = BATES_LIMITS.pages - Math.max(0, texts.budget.pages);
  return { results, skipped, filesRead, pagesRead, stopped };
}

/** Files are often named after the numbers in them. */
function tellsOtherNumbers(name: string, { prefix, suffix, from, to }: BatesQuery): boolean {
  const named = parseBatesQuery(name.replace(/\.pdf$/i, ""));
  if (!named) return false;
  return named.prefix !== prefix || named.suffix !== suffix || to < named.from || from > named.to;
}

/** The text of files: from memory, from the index of their folder, or else from the files themselves. */
class FileTexts {
  readonly budget = { pages: BATES_LIMITS.pages as number };
  /** What the index is to hold of the files of this search. */
  readonly fresh = new Map<string, BatesIndexEntry>();
  isIndexChanged = false;

  constructor(
    /** Null when none is kept. */
    readonly saved: ReadonlyMap<string, BatesIndexEntry> | null,
    private readonly signal: AbortSignal | undefined,
  ) {}

  async read(added: AddedFile): Promise<FileText> {
    const facts = factsOf(added);
    const head = this.saved && isPathWithin(facts.name) ? await headDigest(added.file) : null;
    const entry = this.saved?.get(facts.name);
    const isSaved = entry !== undefined && entry.head === head && isSameFile(entry, facts);
    if (isSaved && !fileTextCache.get(facts)) {
      fileTextCache.add(facts, entry.pages);
      fileTextCache.counts.fromDisk++;
    }
    const known = fileTextCache.get(facts);
    const texts = known ? this.#take(known) : await this.#readFile(added.file);
    if (!texts.isWhole) return texts; // the rest would never be found again
    if (!known) fileTextCache.add(facts, texts.pages);
    if (head && fileTextCache.get(facts)) {
      this.fresh.set(facts.name, { ...facts, head, pages: texts.pages });
      if (!known || !isSaved) this.isIndexChanged = true;
    }
    return texts;
  }

  #take(pages: FileText["pages"]): FileText {
    this.budget.pages -= pages.length;
    fileTextCache.counts.fromIndex++;
    return { pages, isWhole: true };
  }

  async #readFile(file: File): Promise<FileText> {
    const texts = await readPageTexts(await readFileBytes(file), this.budget, this.signal);
    fileTextCache.counts.filesRead++;
    return texts;
  }
}

async function headDigest(file: File): Promise<string> {
  return hexText(await digest("SHA-256", new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer())));
}

/** One that can't be read counts as none. */
async function loadIndex(index: TextStore): Promise<ReadonlyMap<string, BatesIndexEntry>> {
  const text = await index.load().catch(() => null);
  return parseBatesIndex(text) ?? new Map();
}

/** Without it the next search only takes longer. */
async function saveIndex(index: TextStore, { saved, fresh, isIndexChanged }: FileTexts): Promise<void> {
  if (!isIndexChanged) return;
  const others = [...(saved?.values() ?? [])].filter(({ name }) => !fresh.has(name));
  await index.save(serialiseBatesIndex([...others, ...fresh.values()])).catch(() => {});
}
