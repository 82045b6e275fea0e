import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import {
  isDictValue,
  isNameValue,
  isRefValue,
  isStringValue,
  type PdfDict,
  type PdfValue,
} from "../../objects/syntax/pdfValue";
import { ObjectCollector } from "../ranged-reader/collector";
import type { ObjectLookup } from "../ranged-reader/lookup";
import type { RangedReaderState } from "../ranged-reader/rangedReaderState";
import { locate, prefetchReferences } from "../ranged-reader/spans";
import type { ObjectSpan } from "./minimalPdf";

/** Thousands of annotations in memory would keep the page from answering. */
const pause = pauseEvery(12);

const MAX_LABEL_NODES = 512;
const MAX_LABEL_DEPTH = 8;
const MAX_LABEL_KIDS = 256;

/** Stands for an appearance that wasn't fetched. */
export const EMPTY_APPEARANCE = new TextEncoder().encode("<< /Length 0 >>\nstream\n\nendstream");

/** Annotations that may leave it to their appearance to tell their colours. */
export const COLOURED_SUBTYPES: ReadonlySet<string> = new Set([
  ...["Line", "PolyLine", "Ink", "Square", "Circle", "Polygon"],
  ...["Highlight", "Underline", "StrikeOut", "Squiggly", "Caret"],
]);
/** Such appearances are small. */
const MAX_TELLING_BYTES = 65_536;

/** Whether only its appearance tells the colour of an annotation, or what a text box says. */
function isToldByLook({ entries }: PdfDict): boolean {
  const subtype = entries.get("Subtype");
  if (!isNameValue(subtype)) return false;
  if (subtype.name !== "FreeText") return !entries.has("C") && COLOURED_SUBTYPES.has(subtype.name);
  const text = entries.get("Contents") ?? null;
  return text === null || (isStringValue(text) && text.bytes.length === 0);
}

/** Takes the annotations of pages, with what they reach, out of a file. */
export class MarkupCollection {
  /** False once something was left out. */
  isComplete: boolean;
  annotations = 0;
  /** Stand in for appearances, under their numbers. */
  readonly placeholders = new Map<number, ObjectSpan>();
  readonly #state: RangedReaderState;
  readonly #lookup: ObjectLookup;
  readonly #collector: ObjectCollector;
  readonly #taken = new Set<PdfDict>();

  constructor(state: RangedReaderState, lookup: ObjectLookup) {
    const { maxMarkupObjects, maxMarkupBytes } = state.limits;
    this.isComplete = state.isIndexWhole;
    this.#state = state;
    this.#lookup = lookup;
    this.#collector = new ObjectCollector(state, { maxObjects: maxMarkupObjects, maxFetchedBytes: maxMarkupBytes });
  }

  get objects(): ReadonlyMap<number, ObjectSpan> {
    return this.#collector.objects;
  }

  get fetchedBytes(): number {
    return this.#collector.fetchedBytes;
  }

  /** The annotations of a page, as the new page lists them. */
  async takeAnnotations(page: PdfDict): Promise<PdfValue[]> {
    if (this.#collector.isSpent) {
      this.isComplete = false;
      return [];
    }
    const stored = page.entries.get("Annots") ?? null;
    const list = await this.#lookup.resolve(stored);
    if (list === undefined) this.isComplete = false;
    if (!Array.isArray(list)) return [];
    const { maxAnnotsPerPage, maxMarkupBytes } = this.#state.limits;
    const entries = list.slice(0, maxAnnotsPerPage);
    if (entries.length < list.length) this.isComplete = false;
    await prefetchReferences(this.#state, entries, maxMarkupBytes - this.fetchedBytes);

    const taken: PdfValue[] = [];
    for (const entry of entries) {
      if (this.#collector.isFull || this.#collector.isSpent) {
        this.isComplete = false;
        break;
      }
      await pause();
      const annotation = isRefValue(entry) ? await this.#takeObject(entry.num) : await this.#takeDirect(entry);
      if (annotation) taken.push(annotation);
    }
    return taken;
  }

  /** Takes what a value reaches, which is then written as it stands. */
  async takeValue(value: PdfValue, budget: number): Promise<void> {
    if (!(await this.#collector.gather(value, budget))) this.isComplete = false;
  }

  /** Takes the nodes of a page label tree: their Kids aren't followed otherwise. */
  async takePageLabels(root: PdfValue): Promise<void> {
    const { maxMarkupBytes } = this.#state.limits;
    const seen = new Set<number>();
    let nodes = 0;
    let level: readonly PdfValue[] = [root];
    for (let depth = 0; level.length > 0; depth++) {
      const next: PdfValue[] = [];
      for (const value of level) {
        if (isRefValue(value) && seen.has(value.num)) continue;
        if (isRefValue(value)) seen.add(value.num);
        nodes += 1;
        const isWithinBounds = depth <= MAX_LABEL_DEPTH && nodes <= MAX_LABEL_NODES;
        const node = isWithinBounds ? await this.#takeNode(value) : undefined;
        if (!isDictValue(node)) {
          this.isComplete = false;
          continue;
        }
        await this.takeValue(node, maxMarkupBytes);
        const kids = await this.#takeNode(node.entries.get("Kids") ?? null);
        if (!Array.isArray(kids)) continue;
        if (kids.length > MAX_LABEL_KIDS) this.isComplete = false;
        next.push(...kids.slice(0, MAX_LABEL_KIDS));
      }
      level = next;
    }
  }

  /**
   * Gives every annotation taken whose appearance isn't here an empty one, unless that would be very large. Those that tell
   * what the annotation doesn't are fetched.
   */
  async addPlaceholders(): Promise<void> {
    for (const annotation of this.#taken) {
      await pause();
      const appearance = await this.#lookup.resolve(annotation.entries.get("AP"));
      const normal = isDictValue(appearance) ? appearance.entries.get("N") : undefined;
      if (isRefValue(normal) && isToldByLook(annotation)) {
        await this.#collector.gather(normal, MAX_TELLING_BYTES);
      }
      if (!isRefValue(normal) || this.objects.has(normal.num)) continue;
      const place = locate(this.#state, normal.num);
      if (place?.kind !== "file" || place.end - place.offset > this.#state.limits.maxAppearanceBytes) continue;
      this.placeholders.set(normal.num, { gen: place.gen, bytes: EMPTY_APPEARANCE, wrapped: false });
    }
  }

  async #takeObject(num: number): Promise<PdfValue | null> {
    const { maxBytesPerMarkup } = this.#state.limits;
    const isNew = !this.objects.has(num);
    const fetchedBefore = this.fetchedBytes;
    const annotation = await this.#collector.take(num, maxBytesPerMarkup);
    const span = this.objects.get(num);
    if (!span || annotation === undefined) {
      this.isComplete = false;
      return null;
    }
    if (!isDictValue(annotation)) return null;
    this.#taken.add(annotation);
    if (isNew) {
      this.annotations += 1;
      await this.takeValue(annotation, maxBytesPerMarkup - (this.fetchedBytes - fetchedBefore));
    }
    return { kind: "ref", num, gen: span.gen };
  }

  async #takeDirect(annotation: PdfValue): Promise<PdfValue | null> {
    if (!isDictValue(annotation)) return null;
    if (this.#taken.has(annotation)) {
      this.isComplete = false; // pages that share their list would share the markup
      return null;
    }
    this.#taken.add(annotation);
    this.annotations += 1;
    await this.takeValue(annotation, this.#state.limits.maxBytesPerMarkup);
    return annotation;
  }

  #takeNode(value: PdfValue): Promise<PdfValue | undefined> | PdfValue {
    return isRefValue(value) ? this.#collector.take(value.num, this.#state.limits.maxObjectBytes) : value;
  }
}
