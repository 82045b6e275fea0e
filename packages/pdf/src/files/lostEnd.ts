import type { PdfObjects } from "../objects/reader";
import { dictValue, isRefValue, lastIndexOf, latin1Text, type PdfValue } from "../objects/syntax";
import { appendUpdateSection, type CopyItem, pdfValueText, type TrailerEntry } from "../security/document-security";
import { joinBytes } from "../security/standard-handler/bytes";
import { tailStartxref } from "./byteRangeSources";

/** No page tree is deeper, unless it leads back into itself. */
const MAX_DEPTH = 100;

/** Gives a file that breaks off, as downloads do, an end that names its catalogue: the renderer finds none by itself. */
export function withLostEnd(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const { trailer } = objects;
  if (!trailer || lastIndexOf(bytes, "startxref", bytes.length) >= 0) return bytes;
  // Of a locked file the pages may only seem to be lost.
  const branches = objects.encrypted ? [] : branchesWithLosses(objects);
  const written = branches.map(({ num, gen, value }) => `${num} ${gen} obj\n${pdfValueText(value)}\nendobj\n`);
  const end = `\nendobj\n${written.join("")}trailer\n${pdfValueText(trailer)}\nstartxref\n0\n%%EOF\n`;
  return joinBytes([bytes, new TextEncoder().encode(end)]);
}

/** Takes pages that aren't there out of a file with an end: they would be shown blank, and nothing is saved on them. */
export function withoutLostPages(bytes: Uint8Array, objects: PdfObjects): Uint8Array {
  const { trailer } = objects;
  const lastSection = tailStartxref(bytes);
  if (!trailer || lastSection === null || objects.encrypted) return bytes;
  const branches = branchesWithLosses(objects);
  // A page that was too much to be read isn't lost.
  if (branches.length === 0 || !objects.complete) return bytes;
  const carried = [...trailer.entries].filter(([key]) => key === "Root" || key === "Info" || key === "ID");
  const highest = objects.objectNumbers().at(-1)?.num ?? 0;
  const next = Math.max(highest + 1, objects.number(trailer.entries.get("Size")) ?? 0);
  const usesStreams = objects.name(trailer.entries.get("Type")) === "XRef";
  const entries: TrailerEntry[] = [["Size", next], ["Prev", lastSection], ...carried];
  return appendUpdateSection(bytes, branches, entries, usesStreams ? next : null);
}

/** The page tree without the pages that are lost: those behind them wouldn't be shown, and nothing is saved on them. */
function branchesWithLosses(objects: PdfObjects): CopyItem[] {
  const written: CopyItem[] = [];
  /** How many pages are left of each part; none of one that leads back into itself. */
  const counts = new Map<number, number>();
  function countPages(node: PdfValue | undefined, depth = 0): number {
    const entries = objects.dict(node)?.entries;
    if (!isRefValue(node) || !entries || depth > MAX_DEPTH) return 0;
    const known = counts.get(node.num);
    if (known !== undefined) return known;
    counts.set(node.num, 0);
    const kids = objects.array(entries.get("Kids"));
    const left = kids?.filter((kid) => countPages(kid, depth + 1) > 0);
    const count = left ? left.reduce<number>((sum, kid) => sum + countPages(kid, depth + 1), 0) : 1;
    counts.set(node.num, count);
    if (left && (left.length < kids!.length || count !== objects.number(entries.get("Count")))) {
      const value = dictValue(new Map(entries).set("Kids", left).set("Count", count));
      written.push({ num: node.num, gen: node.gen, value });
    }
    return count;
  }
  countPages(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
  return written;
}

/** How an update begins, though it may break off within the first words, or its bytes may never have been filled in. */
const BROKEN_UPDATE = /^\s*(?:\0|\d+\s*$|\d+\s+\d+\s*(?:$|o$|ob$|obj\b))/;

/** Cuts off an update that broke off behind a whole file, as after a loss of power: the file before it is sound. */
export function withoutBrokenUpdate(bytes: Uint8Array): Uint8Array {
  const mark = lastIndexOf(bytes, "%%EOF", bytes.length);
  if (mark < 0) return bytes;
  const sound = bytes.subarray(0, mark + "%%EOF".length);
  const rest = bytes.subarray(sound.length);
  if (!BROKEN_UPDATE.test(latin1Text(rest.subarray(0, 64))) || lastIndexOf(rest, "startxref", rest.length) >= 0) {
    return bytes;
  }
  // Files made for the web have an end near their beginning that stands for nothing.
  return tailStartxref(sound) ? sound : bytes;
}
