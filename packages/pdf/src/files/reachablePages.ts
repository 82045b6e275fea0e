import { dictValue, isDictValue, isRefValue, nameValue, type PdfValue, refValue } from "../objects/syntax/pdfValue";
import { ByteSink } from "../security/document-security/byteSink";
import type { WrittenObject } from "../security/document-security/crossReferenceSection";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { withAppendedBytes } from "./byte-ranges/appendedBytes";
import type { BlobLike } from "./byte-ranges/ranges";
import { endUpdate, type FileEnd } from "./continuedFile";
import { spanValue } from "./page-extract/minimalPdf";
import { MAX_PAGES } from "./pageLimit";
import type { RangedPdfReader } from "./ranged-reader/rangedPdfReader";

/**
 * Lets a file be read as if its page tree had a branch for each page. The renderer reads all pages that hang on the
 * trunk before it shows the first, and in a big file they lie far apart. The pages themselves keep their parent, by which
 * links find their places. Null when the file lacks one of them.
 */
export async function withReachablePages(
  file: BlobLike,
  reader: RangedPdfReader,
  end: FileEnd,
): Promise<BlobLike | null> {
  const catalog = await readReferredValue(reader, end.root);
  const tree = isDictValue(catalog) ? await readReferredValue(reader, catalog.entries.get("Pages")) : undefined;
  if (!isDictValue(catalog) || !isDictValue(tree)) return file;
  const pages = await readReferredValue(reader, tree.entries.get("Kids"));
  if (!Array.isArray(pages)) return file;
  if (pages.some((page) => isRefValue(page) && reader.locate(page.num) === null)) return null;
  // As many as the pages in all: none of them is a branch.
  if (pages.length < 2 || tree.entries.get("Count") !== pages.length) return file;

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
  endUpdate(sink, written, end, trunk + 1 + pages.length);
  return withAppendedBytes(file, sink.done());
}

/** Whether a file that isn't read yet says that it has too many pages. A damaged one may be wrong about that. */
export async function tellsTooManyPages(reader: RangedPdfReader): Promise<boolean> {
  const catalog = await readReferredValue(reader, reader.trailer?.entries.get("Root"));
  const tree = isDictValue(catalog) ? await readReferredValue(reader, catalog.entries.get("Pages")) : undefined;
  const count = isDictValue(tree) ? await readReferredValue(reader, tree.entries.get("Count")) : undefined;
  return typeof count === "number" && count > MAX_PAGES;
}

/** Whether several sheets are one page of the file. Of a tree with branches only the trunk is looked at. */
export async function listsPageTwice(reader: RangedPdfReader): Promise<boolean> {
  const catalog = await readReferredValue(reader, reader.trailer?.entries.get("Root"));
  const tree = isDictValue(catalog) ? await readReferredValue(reader, catalog.entries.get("Pages")) : undefined;
  const kids = isDictValue(tree) ? await readReferredValue(reader, tree.entries.get("Kids")) : undefined;
  const numbers = Array.isArray(kids) ? kids.filter(isRefValue).map(({ num }) => num) : [];
  return new Set(numbers).size < numbers.length;
}

/** What a value refers to, or the value itself. */
async function readReferredValue(reader: RangedPdfReader, value: PdfValue | undefined): Promise<PdfValue | undefined> {
  if (!isRefValue(value)) return value;
  const span = await reader.span(value.num, Number.POSITIVE_INFINITY);
  return span ? spanValue(span) : undefined;
}
