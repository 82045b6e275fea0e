/*
 * Builds one drawing in memory and times two readers on those same bytes, the PDF object library
 * and our own, in alternating rounds. Both go from the opened file to the first page and return
 * the texts of its annotations, so one check fits both results. The drawing is built before the
 * first clock starts and counts in neither median.
 */
import { loadPdfAsIs, PDFDict, PDFHexString, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { type CopyItem, rewriteWhole } from "@quorvel/pdf/security/document-security/fileWriter";
import { medianOf, type Result } from "./timing";

const ROUNDS = 5;
const PAGES = 50;
const CONTENT_BYTES = 1_000_000;
const ANNOTATIONS_PER_PAGE = 100;

/** Opening a file and reading its first page's annotations against the PDF object library, by turns; medians in milliseconds. */
export async function run(): Promise<Result> {
  const bytes = drawing();
  const ours: number[] = [];
  const reference: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    reference.push(await timeOf(() => readWithLibrary(bytes)));
    ours.push(await timeOf(() => readAnnotations(bytes)));
  }
  return {
    name: "Open 50 MB and read the first page's annotations",
    ours: medianOf(ours),
    reference: medianOf(reference),
  };
}

function readAnnotations(bytes: Uint8Array): string[] {
  const pdf = PdfObjects.open(bytes);
  // Kids and Annots hold references, so pdf.dict has to follow them here. A missing step gives
  // undefined and ends in an empty list, which timeOf rejects.
  const entryOf = (value: PdfValue | undefined, key: string) => pdf.dict(value)?.entries.get(key);
  const pages = entryOf(pdf.trailer?.entries.get("Root"), "Pages");
  const firstPage = pdf.array(entryOf(pages, "Kids"))?.[0];
  const annotations = pdf.array(entryOf(firstPage, "Annots")) ?? [];
  return annotations.map((annotation) => pdf.text(entryOf(annotation, "Contents")) ?? "");
}

async function readWithLibrary(bytes: Uint8Array): Promise<string[]> {
  const document = await loadPdfAsIs(bytes);
  const annotations = document.getPage(0).node.Annots()?.asArray() ?? [];
  // The typed lookup throws on another kind of string, so this reader depends on rewriteWhole
  // writing Contents in hexadecimal.
  return annotations.map((annotation) =>
    document.context.lookup(annotation, PDFDict).lookup(PDFName.of("Contents"), PDFHexString).decodeText(),
  );
}

async function timeOf(read: () => string[] | Promise<string[]>): Promise<number> {
  const started = performance.now();
  const contents = await read();
  const time = performance.now() - started;
  // Checked after the time is taken, so it adds to neither side. A reader that returns too few
  // texts breaks the run instead of winning it.
  if (contents.length !== ANNOTATIONS_PER_PAGE || contents[7] !== "Remark 7") throw new Error("read wrongly");
  return time;
}

/** Pages of packed content, each with its annotations. */
function drawing(): Uint8Array {
  const items: CopyItem[] = [];
  const add = (entries: Readonly<Record<string, PdfValue>>, data?: Uint8Array): PdfValue => {
    // Numbers start at 1, as object 0 is reserved in a PDF. Arguments are evaluated before the
    // call, so inner objects come first: the first page has annotations 1 to 100, content 101 and
    // is itself 102.
    const num = items.length + 1;
    items.push({ num, gen: 0, value: dictOf(entries), data });
    return { kind: "ref", num, gen: 0 };
  };
  const content = noise(CONTENT_BYTES);
  const kids = Array.from({ length: PAGES }, () => {
    const annotations = Array.from({ length: ANNOTATIONS_PER_PAGE }, (_, index) => {
      const text = new TextEncoder().encode(`Remark ${index}`);
      const rect = [index, index, index + 90, index + 20];
      return add({
        Type: nameOf("Annot"),
        Subtype: nameOf("Square"),
        Rect: rect,
        Contents: { kind: "string", bytes: text },
      });
    });
    const box = [0, 0, 1200, 800];
    return add({ Type: nameOf("Page"), MediaBox: box, Annots: annotations, Contents: add({}, content) });
  });
  const root = add({ Type: nameOf("Catalog"), Pages: add({ Type: nameOf("Pages"), Kids: kids, Count: PAGES }) });
  return rewriteWhole("1.7", items, [["Root", root]], false);
}

function dictOf(entries: Readonly<Record<string, PdfValue>>): PdfDict {
  return { kind: "dict", entries: new Map(Object.entries(entries)) };
}

function nameOf(name: string): PdfValue {
  return { kind: "name", name };
}

/** What compressed data looks like, the same in every run. */
function noise(length: number): Uint8Array {
  let state = 1;
  return Uint8Array.from({ length }, () => {
    // Math.imul keeps the low 32 bits, and the shift makes them unsigned. The top byte is used
    // because the low bits of such a sequence soon repeat. From 1 the state becomes 1,015,568,748,
    // which gives the byte 60.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state >>> 24;
  });
}
