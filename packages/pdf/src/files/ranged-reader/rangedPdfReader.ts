import { isCount } from "@quorvel/core/isCount";
import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, type PdfDict, type PdfRef, type PdfValue } from "../../objects/syntax/pdfValue";
import type { ByteRangeReader } from "../byte-ranges/ranges";
import type { ObjectSpan } from "../page-extract/minimalPdf";
import { type MarkupFile, type MarkupFileOptions, markupFile, type PageRange } from "../pageExtract";
import { fetchCalculationOrder, signedByForm } from "./form";
import { ObjectLookup } from "./lookup";
import { pageObjects } from "./objectsOfPage";
import { openRangedState, type RangedOpenOptions } from "./open";
import type { RangedReaderLimits } from "./rangedReaderLimits";
import type { RangedReaderState } from "./rangedReaderState";
import { locate, type ObjectLocation, prefetch, readSpan } from "./spans";

/** Where all pages of a file hang, and how many it says that they are. */
interface PageTrunk {
  readonly catalog: PdfDict;
  readonly kids: readonly PdfValue[];
  readonly count: PdfValue | undefined;
}

/**
 * Reads a PDF that is too large to hold, by byte ranges and within fixed budgets. Once a budget is spent, what is asked
 * for is missing. Callers wait for one operation before they start the next, and catch what the source throws.
 */
export class RangedPdfReader {
  private constructor(private readonly state: RangedReaderState) {}

  /** Null for a file that can't be read by ranges or that the password doesn't open. Never throws. */
  static async open(
    source: ByteRangeReader,
    limits?: Partial<RangedReaderLimits>,
    options?: RangedOpenOptions,
  ): Promise<RangedPdfReader | null> {
    const state = await openRangedState(source, limits, options);
    return state && new RangedPdfReader(state);
  }

  get reads(): number {
    return this.state.reads;
  }

  get fetchedBytes(): number {
    return this.state.fetchedBytes;
  }

  /** The newest one. */
  get trailer(): PdfDict | null {
    return this.state.trailer;
  }

  /** The file is encrypted, and was opened. */
  get encrypted(): boolean {
    return this.state.security !== null;
  }

  /** False when limits or damage kept cross-reference data from being read: an object that isn't found may be there. */
  get isIndexWhole(): boolean {
    return this.state.isIndexWhole;
  }

  /** Some objects stand in object streams. */
  get hasPackedObjects(): boolean {
    for (const entry of this.state.entries.values()) if (entry && "stream" in entry) return true;
    return false;
  }

  /** Where an object stands; null for a number that is free or unknown. */
  locate(num: number): ObjectLocation | null {
    return locate(this.state, num);
  }

  /** An object as stored, when it is no longer than `budget`. */
  span(num: number, budget: number): Promise<ObjectSpan | null> {
    return readSpan(this.state, num, budget);
  }

  /** Reads objects that stand near each other together, ahead of `span`. Gives the bytes fetched. */
  prefetch(numbers: readonly number[], budget: number): Promise<number> {
    return prefetch(this.state, numbers, budget);
  }

  /** Null when it can't be read. */
  async pageTrunk(): Promise<PageTrunk | null> {
    const lookup = new ObjectLookup(this.state);
    const catalog = await lookup.resolve(this.trailer?.entries.get("Root"));
    const trunk = isDictValue(catalog) ? await lookup.resolve(catalog.entries.get("Pages")) : null;
    if (!isDictValue(catalog) || !isDictValue(trunk)) return null;
    const kids = await lookup.resolve(trunk.entries.get("Kids"));
    return { catalog, kids: Array.isArray(kids) ? kids : [], count: await lookup.resolve(trunk.entries.get("Count")) };
  }

  /** How many pages the file says that it has; null when that can't be read. */
  async pageCount(): Promise<number | null> {
    const count = (await this.pageTrunk())?.count;
    return isCount(count) && count > 0 ? count : null;
  }

  /** The full names of the fields that the form calculates, in its order. */
  calculationOrder(): Promise<string[]> {
    return fetchCalculationOrder(this.state);
  }

  /** Whether the file holds a signature; null when that can't be told from its form. */
  signedByForm(): Promise<boolean | null> {
    return signedByForm(this.state);
  }

  /** A reader of these widgets and what they reach, or null. */
  pageObjects(widgets: readonly PdfRef[]): Promise<PdfObjects | null> {
    return pageObjects(this.state, widgets);
  }

  /** A small file of the markups of some pages, or null. */
  markupFile(range: PageRange, options?: MarkupFileOptions): Promise<MarkupFile | null> {
    return markupFile(this.state, range, options);
  }
}
