import {
  dictValue,
  isDictValue,
  isRefValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../../objects/syntax/pdfValue";
import { pointsIntoPages } from "./destinations";
import { newFieldMerge } from "./fieldMerge";
import { type CopiedObject, objectText, ValueCopier } from "./objectCopier";
import { type PageCopySource, resolveValue } from "./pageCopySource";
import { type PageLeaf, pageTreeLeaves } from "./pageTree";

/** What the form of the source gives to all its fields; the last one says that their looks may be old. */
const FORM_DEFAULTS = ["DR", "DA", "Q", "NeedAppearances"];

export interface PageCopyOptions {
  /**
   * Brings form fields along. `usedNames` are the target's top-level ones, and the names taken are added to it. For a target
   * with a form of its own, the fields say themselves what their form said for them.
   */
  readonly fields?: { readonly usedNames: Set<string>; readonly joinForm?: boolean };
  /** Pages of the source that aren't copied, since the target has them: links lead there. */
  readonly there?: ReadonlyMap<number, PdfRef | undefined>;
}

export interface PageCopyResult {
  /** The pages, then what they reach. */
  readonly objects: CopiedObject[];
  /** The new number of each page asked for, in that order. */
  readonly leafNums: number[];
  /** The next free number. */
  readonly next: number;
  /** The new number of everything that the pages reach, by its old one. */
  readonly numbers: ReadonlyMap<number, number>;
  readonly streamBytes: number;
  /** Links that pointed to pages left behind. */
  readonly linksDropped: number;
  readonly fieldTops: number[];
  /** The fields among them that their form calculates, in its order. */
  readonly calculated: PdfRef[];
  /** The defaults of the source's form. */
  readonly acro: Map<string, PdfValue>;
  /** Fields that got a new name. */
  readonly fieldsRenamed: number;
}

/** Copies pages with all they reach, as objects numbered from `firstFree` on below the target's node `parent`. */
export async function copyPages(
  source: PageCopySource,
  catalogNum: number,
  pageIndexes: readonly number[],
  firstFree: number,
  parent: number,
  { fields, there = new Map() }: PageCopyOptions = {},
): Promise<PageCopyResult | null> {
  const catalog = (await source.get(catalogNum))?.value;
  const root = isDictValue(catalog) ? catalog.entries.get("Pages") : undefined;
  if (!isDictValue(catalog) || !isRefValue(root)) return null;
  const { leaves, tree } = await pageTreeLeaves(source, root);
  if (leaves.length === 0 || pageIndexes.some((index) => !leaves[index])) return null;

  const chosen = [...new Set(pageIndexes)].map((index) => leaves[index]);
  const pages = new Map<number, PdfRef>();
  for (const [page, ref] of there) if (ref && leaves[page]) pages.set(leaves[page].num, ref);
  for (const [place, { num }] of chosen.entries()) pages.set(num, refValue(firstFree + place));
  const leftBehind = new Set(leaves.map(({ num }) => num).filter((num) => !pages.has(num)));
  const blocked = new Set([...tree, catalogNum].filter((num) => !pages.has(num)));
  const copier = new ValueCopier(source, firstFree + chosen.length, pages, blocked);
  if (fields) copier.fields = newFieldMerge();

  const objects: CopiedObject[] = [];
  let linksDropped = 0;
  for (const page of chosen) {
    const { entries, dropped } = await entriesToCopy(source, page, leftBehind);
    const annotations = entries.get("Annots");
    for (const entry of Array.isArray(annotations) ? annotations.filter(isRefValue) : []) {
      copier.fields?.onPages.add(entry.num);
    }
    const copy = copier.rewrite(dictValue(entries)) as PdfDict;
    copy.entries.set("Parent", refValue(parent));
    const { num } = pages.get(page.num)!;
    objects.push({ num, text: objectText(num, copy) });
    linksDropped += dropped;
  }
  await copier.drain();

  const fieldTops = copier.fields?.tops ?? [];
  const form = fieldTops.length > 0 ? await resolveValue(source, catalog.entries.get("AcroForm")) : undefined;
  const order = isDictValue(form) ? await resolveValue(source, form.entries.get("CO")) : undefined;
  const calculated = Array.isArray(order)
    ? order.filter(isRefValue).flatMap(({ num }) => copier.fieldOf(num) ?? [])
    : [];
  const acro = new Map<string, PdfValue>();
  for (const key of FORM_DEFAULTS) {
    const value = isDictValue(form) ? form.entries.get(key) : undefined;
    if (value !== undefined) acro.set(key, copier.rewrite(key === "DR" ? await withFonts(source, value) : value));
  }
  await copier.drain();
  const own = new Map([
    ["DA", acro.get("DA")],
    ["Q", acro.get("Q") ?? 0],
  ]);
  const fieldsRenamed = fields ? copier.finishFields(fields.usedNames, fields.joinForm ? own : undefined) : 0;
  return {
    objects: [...objects, ...copier.objects],
    leafNums: pageIndexes.map((index) => pages.get(leaves[index].num)!.num),
    next: copier.next,
    numbers: copier.map,
    streamBytes: copier.streamBytes,
    linksDropped,
    fieldTops,
    calculated,
    acro,
    fieldsRenamed,
  };
}

/** Resources that list their fonts in place, so that others can be added. */
async function withFonts(source: PageCopySource, stored: PdfValue): Promise<PdfValue> {
  const resources = await resolveValue(source, stored);
  const fonts = isDictValue(resources) ? await resolveValue(source, resources.entries.get("Font")) : undefined;
  return isDictValue(resources) && isDictValue(fonts)
    ? dictValue(new Map(resources.entries).set("Font", fonts))
    : stored;
}

/** A page's entries, inherited ones included, without its place in the tree and without links to pages left behind. */
async function entriesToCopy(
  source: PageCopySource,
  { dict, inherited }: PageLeaf,
  leftBehind: ReadonlySet<number>,
): Promise<{ readonly entries: Map<string, PdfValue>; readonly dropped: number }> {
  const entries = new Map([...inherited, ...dict.entries]);
  entries.delete("Parent");
  const annotations = await resolveValue(source, entries.get("Annots"));
  if (!Array.isArray(annotations)) return { entries, dropped: 0 };
  const kept: PdfValue[] = [];
  for (const entry of annotations) {
    const annotation = await resolveValue(source, entry);
    const isLost = isDictValue(annotation) && (await pointsIntoPages(source, annotation, null, leftBehind));
    if (!isLost) kept.push(entry);
  }
  entries.set("Annots", kept);
  return { entries, dropped: annotations.length - kept.length };
}
