import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectsIntersect } from "@quorvel/core/geometry/rect";
import type { PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { ContentOp } from "../../stream/operations/contentOp";

const MEGABYTE = 1024 * 1024;

/** Of a page and all that it draws with. */
export const MAX_WALKED_OPS = 2_000_000;
const USUAL_FORMS = 200;
/** For walks that must reach everything. */
export const MANY_FORMS = 4096;

const MAX_PATH_BYTES = 64 * MEGABYTE;
const CALLS_PER_LOOK = 128;
const MAX_CACHED_STREAM = MEGABYTE;
const MAX_CACHE_BYTES = 16 * MEGABYTE;

export interface WalkLimits {
  readonly maxForms?: number;
  /** A time as `Date.now` counts it. */
  readonly deadline?: number;
  /** Only what touches it is looked at. */
  readonly region?: Rect;
  /** How many decoded bytes of forms may be read. */
  readonly formBytes?: number;
  /** Whether the first part of a very large form is read. Else such a form stays closed. */
  readonly cutLargeForms?: boolean;
  /** Whether the content of a form is kept for the next time that it is drawn. */
  readonly keepForms?: boolean;
}

interface ReadForm {
  readonly ops: readonly ContentOp[];
  readonly bytes: number;
}

/** What one walk through a page's drawing may still do, and what it had to leave out. */
export class WalkBudget {
  opsLeft: number;
  formBytesLeft: number;
  /** The walk stopped early, or read only a part of a form. */
  isCut = false;
  formsOpened = 0;
  formsUnopened = 0;
  /** Paths that were looked at. */
  pathsMade = 0;
  /** What stands behind the parts of the forms that were read. */
  itemsLeft = 0;
  #pathBytes = 0;
  #calls = 0;
  #cachedBytes = 0;
  /** The one that was used last comes last. */
  readonly #cache = new Map<PDFStream, ReadForm>();

  constructor(
    pageOps: number,
    readonly limits: WalkLimits = {},
  ) {
    this.opsLeft = MAX_WALKED_OPS - pageOps;
    this.formBytesLeft = limits.formBytes ?? Number.POSITIVE_INFINITY;
  }

  get isSpent(): boolean {
    if (this.#pathBytes > MAX_PATH_BYTES) return true;
    return this.limits.deadline !== undefined && ++this.#calls % CALLS_PER_LOOK === 0 && this.isLate;
  }

  get isLate(): boolean {
    return this.limits.deadline !== undefined && Date.now() > this.limits.deadline;
  }

  get canOpenForm(): boolean {
    return this.formsOpened < (this.limits.maxForms ?? USUAL_FORMS) && this.formBytesLeft > 0;
  }

  takeOps(count: number): boolean {
    if (count > this.opsLeft) return false;
    this.opsLeft -= count;
    return true;
  }

  /** Counts a path with that many points. */
  addPath(points: number): void {
    this.#pathBytes += 200 + 16 * points;
  }

  /** Whether the region, if there is one, touches a box. */
  reaches(bounds: Rect): boolean {
    const { region } = this.limits;
    return !region || !Object.values(bounds).every(Number.isFinite) || rectsIntersect(bounds, region);
  }

  knownForm(stream: PDFStream): readonly ContentOp[] | null {
    const known = this.#cache.get(stream);
    if (!known) return null;
    this.#cache.delete(stream);
    this.#cache.set(stream, known);
    return known.ops;
  }

  keepForm(stream: PDFStream, ops: readonly ContentOp[], bytes: number): void {
    if (!this.limits.keepForms || bytes > MAX_CACHED_STREAM) return;
    for (const [oldest, { bytes: freed }] of this.#cache) {
      if (this.#cachedBytes + bytes <= MAX_CACHE_BYTES) break;
      this.#cache.delete(oldest);
      this.#cachedBytes -= freed;
    }
    this.#cache.set(stream, { ops, bytes });
    this.#cachedBytes += bytes;
  }
}
