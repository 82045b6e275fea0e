import { pagesOfFile } from "@app/drawings/drafts/sheetPlaces";
import { hexText } from "@quorvel/core/hexText";
import { bytesAsBlob, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import type { PageLeaf } from "@quorvel/pdf/files/page-copy/pageTree";
import { isDictValue, isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { shortHash } from "../shortHash";

/** Packed data ends with its checksum. */
const TAIL_BYTES = 16;
/** A page with less content than this may only place a picture or a form: that tells it from others. */
const LITTLE_CONTENT = 2000;
const MOST_PICTURES = 8;

/**
 * Names the pages of a file by what they show: in whichever order they stand there, everybody gives them the same names.
 * Pages that show the same are numbered. Null for a file that can't be read that way.
 */
export function sheetNames(file: Uint8Array | BlobLike): Promise<readonly string[] | null> {
  return namesBy(file, (content, leaf) => content.markOf(leaf));
}

/** As `sheetNames`, by all that stands in the pages' contents: one line of that can move the whole plan. */
export function issueNames(file: Uint8Array | BlobLike): Promise<readonly string[] | null> {
  return namesBy(file, (content, leaf) => content.wholeMarkOf(leaf));
}

async function namesBy(
  file: Uint8Array | BlobLike,
  markOf: (content: PageContent, leaf: PageLeaf) => Promise<string>,
): Promise<readonly string[] | null> {
  const opened = await pagesOfFile(file);
  if (!opened) return null;
  const { source, leaves } = opened;
  const content = new PageContent(source, file instanceof Uint8Array ? bytesAsBlob(file) : file);
  const counts = new Map<string, number>();
  const names: string[] = [];
  for (const leaf of leaves) {
    const hash = shortHash(await markOf(content, leaf));
    const count = (counts.get(hash) ?? 0) + 1;
    counts.set(hash, count);
    names.push(count > 1 ? `${hash}-${count}` : hash);
  }
  return names;
}

interface StreamMark {
  readonly length: number;
  readonly text: string;
}

class PageContent {
  constructor(
    private readonly source: PageCopySource,
    private readonly file: BlobLike,
  ) {}

  async wholeMarkOf(leaf: PageLeaf): Promise<string> {
    const streams = await this.#contents(leaf);
    return [await this.markOf(leaf, streams), ...streams.map(({ text }) => text)].join(" ");
  }

  async #contents({ dict }: PageLeaf): Promise<readonly StreamMark[]> {
    const stored = dict.entries.get("Contents");
    const list = await resolveValue(this.source, stored);
    return this.#streams(Array.isArray(list) ? list : [stored]);
  }

  /** By its longest content: stamps and headers are further ones. */
  async markOf(leaf: PageLeaf, contents?: readonly StreamMark[]): Promise<string> {
    const { dict, inherited } = leaf;
    const streams = contents ?? (await this.#contents(leaf));
    const longest = streams.reduce((a, b) => (b.length > a.length ? b : a), { length: 0, text: "" });
    if (longest.length >= LITTLE_CONTENT) return longest.text;
    const resources = await resolveValue(this.source, dict.entries.get("Resources") ?? inherited.get("Resources"));
    const pictures = isDictValue(resources)
      ? await resolveValue(this.source, resources.entries.get("XObject"))
      : undefined;
    const placed = isDictValue(pictures) ? [...pictures.entries.values()].slice(0, MOST_PICTURES) : [];
    return [longest, ...(await this.#streams(placed))].map(({ text }) => text).join(" ");
  }

  async #streams(values: readonly (PdfValue | undefined)[]): Promise<StreamMark[]> {
    const marks: StreamMark[] = [];
    for (const value of values) {
      const object = isRefValue(value) ? await this.source.get(value.num) : undefined;
      const stream = isDictValue(object?.value) ? object.value.stream : undefined;
      if (!stream) continue;
      const { start, end } = stream;
      const tail = await readByteRange(this.file, Math.max(start, end - TAIL_BYTES), end);
      marks.push({ length: end - start, text: `${end - start}.${hexText(tail)}` });
    }
    return marks;
  }
}
