import {
  dictValue,
  isDictValue,
  isRefValue,
  nameValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../objects/syntax";
import { ByteSink, type TrailerEntry, type WrittenObject, writeUpdateEnd } from "../security/document-security";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { type BlobLike, withAppendedBytes } from "./byteRangeSources";
import { spanValue } from "./pageExtract";
import type { RangedPdfReader } from "./ranged-reader";

/** How a file ends, and so how it can be continued. */
export interface FileEnd {
  readonly root: PdfRef;
  /** One more than the highest object number that the file says it has used. */
  readonly size: number;
  readonly trailer: PdfDict;
  readonly lastSection: number;
  readonly usesStreams: boolean;
}

/**
 * Lets a file be read as if its page tree had a branch for each page. The renderer reads all pages that hang on the
 * trunk before it shows the first, and in a big file they lie far apart. The pages themselves keep their parent, by which
 * links find their places.
 */
export async function withReachablePages(file: BlobLike, reader: RangedPdfReader, end: FileEnd): Promise<BlobLike> {
  const catalog = await read(reader, end.root);
  const tree = isDictValue(catalog) ? await read(reader, catalog.entries.get("Pages")) : undefined;
  if (!isDictValue(catalog) || !isDictValue(tree)) return file;
  const pages = await read(reader, tree.entries.get("Kids"));
  // As many as the pages in all: none of them is a branch.
  if (!Array.isArray(pages) || pages.length < 2 || tree.entries.get("Count") !== pages.length) return file;

  const sink = new ByteSink();
  const written: WrittenObject[] = [];
  const write = (num: number, gen: number, entries: Iterable<readonly [string, PdfValue]>) => {
    written.push({ num, gen, offset: file.size + sink.length });
    sink.text(`${num} ${gen} obj\n${pdfValueText(dictValue(new Map(entries)))}\nendobj\n`);
  };
  const trunk = end.size;
  const branch = (kids: PdfValue[], count: number): [string, PdfValue][] => [
    ["Type", nameValue("Pages")],
    ["Count", count],
    ["Kids", kids],
  ];
  sink.text("\n");
  write(end.root.num, end.root.gen, new Map(catalog.entries).set("Pages", refValue(trunk)));
  const branches = pages.map((_, index) => refValue(trunk + 1 + index));
  write(trunk, 0, branch(branches, pages.length));
  for (const [index, page] of pages.entries()) {
    write(branches[index].num, 0, [...branch([page], 1), ["Parent", refValue(trunk)]]);
  }
  const carried = ["Info", "ID"].flatMap((key): TrailerEntry[] => {
    const value = end.trailer.entries.get(key);
    return value === undefined ? [] : [[key, value]];
  });
  const next = trunk + 1 + pages.length;
  const trailer: TrailerEntry[] = [["Size", next], ["Root", end.root], ["Prev", end.lastSection], ...carried];
  writeUpdateEnd(sink, written, trailer, end.usesStreams ? { num: next, width: 8 } : null, file.size);
  return withAppendedBytes(file, sink.done());
}

async function read(reader: RangedPdfReader, value: PdfValue | undefined): Promise<PdfValue | undefined> {
  if (!isRefValue(value)) return value;
  const span = await reader.span(value.num, Number.POSITIVE_INFINITY);
  return span ? spanValue(span) : undefined;
}
