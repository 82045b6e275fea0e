import { dictValue, isRefValue, nameValue, type PdfValue, refValue } from "../objects/syntax/pdfValue";
import { ByteSink } from "../security/document-security/byteSink";
import type { WrittenObject } from "../security/document-security/crossReferenceSection";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { withAppendedBytes } from "./byte-ranges/appendedBytes";
import type { BlobLike } from "./byte-ranges/ranges";
import { endUpdate, type FileEnd } from "./continuedFile";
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
  const tree = await reader.pageTrunk();
  if (!tree) return file;
  const { catalog, kids: pages } = tree;
  if (pages.some((page) => isRefValue(page) && reader.locate(page.num) === null)) return null;
  // As many as the pages in all: none of them is a branch.
  if (pages.length < 2 || tree.count !== pages.length) return file;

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

/** Whether several sheets are one page of the file. Of a tree with branches only the trunk is looked at. */
export async function listsPageTwice(reader: RangedPdfReader): Promise<boolean> {
  const numbers = (await reader.pageTrunk())?.kids.filter(isRefValue).map(({ num }) => num);
  return new Set(numbers).size < (numbers?.length ?? 0);
}
