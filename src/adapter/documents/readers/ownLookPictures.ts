import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, NoteMarkup, StampMarkup } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import { toHexColour } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, invertMatrix, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectArea, rectHeight, rectsEqual, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MarkupAppearance } from "@quorvel/viewer/document/widgets/widgetRecords";
import type { OwnLook } from "@quorvel/viewer/layers/markup-and-highlight/markupSource";
import { boxFrame } from "@quorvel/viewer/painting/canvas";
import type { OwnLookPictures } from "../../engine/ownLookPictures";
import { looksAlike, ownLookStillValid, stampOwnLook } from "./ownLook";

export const OWN_LOOK_LIMITS = {
  /** Markups that have a picture or wait for one. Others are drawn as any markup is. */
  started: 300,
  /** Pixels of all pictures together, and of one that doesn't tell its size. */
  heldPixels: 48_000_000,
  pixelsOfOne: 4_000_000,
} as const;

/** Page units. Thousands that were moved together are told by that alone. */
const MOVED_LEAST = 0.01;
/** Pictures that no paint of the last moment used give way to others. */
const UNUSED_MS = 1000;
const STAMP_KEY = MARKUP_DATA_KEYS.ownLook;
/** Icons of notes are as large however the page is shown. */
const ICON_STEP = 4;
const MIN_STEP = 0.125;
const MAX_STEP = 8;

/** A markup as it was read, with the appearance that its file has for it. */
export interface MarkupWithAppearance {
  readonly markup: Annotation;
  readonly appearance: KeptAppearance;
}

export interface OwnLookSources {
  /** Pictures of appearances of one page, by the annotation's object. What draws nothing is missing. */
  draw(
    page: PageIndex,
    appearances: readonly KeptAppearance[],
    scale: number,
  ): Promise<ReadonlyMap<string, MarkupAppearance>>;
  redraw(page: PageIndex): void;
}

interface Entry {
  appearance: KeptAppearance;
  readonly original: Annotation;
  /** Tells how the original looks. */
  readonly stamp: string;
  /** Whether it looks so; null until somebody asks. Thousands of markups are asked about that nobody has changed. */
  isOriginalAsStamped: boolean | null;
  step: number;
  picture: OwnLook | null;
  pixels: number;
  /** The step that is being drawn. */
  pending: number | null;
  readonly failedSteps: Set<number>;
  hasFailed: boolean;
  usedAt: number;
}

/** Pixels per page unit for a zoom. Pictures aren't drawn anew for each step of it. */
export function scaleStep(zoom: number): number {
  const usable = Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
  return clamp(2 ** Math.ceil(Math.log2(usable) - 1e-9), MIN_STEP, MAX_STEP);
}

/**
 * Draws markups as their file does, for as long as they look as they were read. What a paint of a page asks for is drawn
 * together, since each drawing walks through all that the page holds.
 */
export class OwnLookCache implements OwnLookPictures {
  readonly #entries = new Map<string, Entry>();
  readonly #wanted = new Map<string, Entry[]>();
  #unedited = new WeakMap<Annotation, boolean>();
  /** Those that have a picture or wait for one. */
  readonly #started = new Set<Entry>();
  #isFull = false;
  #isDisposed = false;
  heldPixels = 0;

  constructor(
    looks: readonly MarkupWithAppearance[],
    private readonly sources: OwnLookSources,
  ) {
    for (const look of looks) this.#entries.set(look.markup.id, newEntry(look));
  }

  get size(): number {
    return this.#entries.size;
  }

  unedited(markup: Annotation): boolean {
    const entry = this.#entries.get(markup.id);
    if (!entry) return false;
    if (markup === entry.original) {
      entry.isOriginalAsStamped ??= looksAsStamped(markup, entry);
      return entry.isOriginalAsStamped && markup.page === entry.appearance.page;
    }
    const known = this.#unedited.get(markup);
    if (known !== undefined) return known;
    const isMoved = markup.type !== "freetext" && !rectsEqual(markup.rect, entry.original.rect, MOVED_LEAST);
    const isSame = !isMoved && markup.page === entry.appearance.page && looksAsStamped(markup, entry);
    this.#unedited.set(markup, isSame);
    return isSame;
  }

  drawsOwnLook(markup: Annotation): boolean {
    const entry = this.#usableEntry(markup);
    return entry !== null && (this.#started.has(entry) || this.#hasRoom(entry));
  }

  pictureFor(markup: Annotation, zoom: number, onlyWhenNone = false): OwnLook | null | undefined {
    const entry = this.#usableEntry(markup);
    if (!entry) return undefined;
    const step = markup.type === "text" ? ICON_STEP : scaleStep(zoom);
    const isWanted = !onlyWhenNone || !this.#started.has(entry);
    entry.usedAt = performance.now();
    if (isWanted && entry.step !== step && entry.pending !== step && !entry.failedSteps.has(step)) {
      if (!this.#started.has(entry)) {
        if (!this.#hasRoom(entry)) return undefined;
        this.#started.add(entry);
      }
      entry.pending = step;
      this.#drawSoon(entry, step);
    }
    if (!entry.picture) return this.#started.has(entry) ? null : undefined;
    const move = this.unedited(markup) ? null : moveOf(entry.original, markup);
    return move ? { ...entry.picture, move } : entry.picture;
  }

  remap(appearances: readonly KeptAppearance[]): void {
    const moved = new Map(appearances.map((appearance) => [appearance.id, appearance]));
    this.#unedited = new WeakMap();
    for (const [id, entry] of this.#entries) {
      const appearance = moved.get(id);
      if (appearance) entry.appearance = appearance;
      else {
        this.#giveUp(entry);
        this.#entries.delete(id);
      }
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#entries.clear();
    this.#wanted.clear();
    this.#started.clear();
    this.heldPixels = 0;
  }

  #usableEntry(markup: Annotation): Entry | null {
    const entry = this.#entries.get(markup.id);
    if (this.#isDisposed || !entry || entry.hasFailed) return null;
    return this.unedited(markup) || moveOf(entry.original, markup) ? entry : null;
  }

  /** Nothing but its picture tells what another program has put on a stamp: those always get theirs. */
  #hasRoom({ original }: Entry): boolean {
    if (this.#started.size < OWN_LOOK_LIMITS.started || isPictured(original)) return true;
    this.#dropUnused();
    return this.#started.size < OWN_LOOK_LIMITS.started;
  }

  /** Not for each of the thousands that find no room. */
  #dropUnused(): void {
    if (this.#isFull) return;
    this.#isFull = true;
    setTimeout(() => {
      this.#isFull = false;
    }, UNUSED_MS);
    const now = performance.now();
    for (const entry of this.#started) {
      if (entry.picture && entry.pending === null && now - entry.usedAt > UNUSED_MS) this.#giveUp(entry);
    }
  }

  #giveUp(entry: Entry): void {
    this.#started.delete(entry);
    this.heldPixels -= entry.pixels;
    Object.assign(entry, { step: 0, picture: null, pixels: 0, pending: null });
  }

  /** Once the paint that asks has asked for all. */
  #drawSoon(entry: Entry, step: number): void {
    const { page } = entry.appearance;
    const key = `${page} ${step}`;
    const together = this.#wanted.get(key);
    if (together) {
      together.push(entry);
      return;
    }
    this.#wanted.set(key, [entry]);
    setTimeout(() => {
      const entries = this.#wanted.get(key) ?? [];
      this.#wanted.delete(key);
      if (entries.length > 0) void this.#draw(page, entries, step);
    });
  }

  async #draw(page: PageIndex, entries: readonly Entry[], step: number): Promise<void> {
    let pixels = this.heldPixels;
    const affordable = entries.filter(({ appearance, pixels: replaced }) => {
      const needed = pixelsOf(rectArea(appearance.rect), step) - replaced;
      const fits = pixels + needed <= OWN_LOOK_LIMITS.heldPixels;
      if (fits) pixels += needed;
      return fits;
    });
    const appearances = affordable.map(({ appearance }) => appearance);
    const drawing = appearances.length > 0 ? this.sources.draw(page, appearances, step) : new Map();
    const drawn: ReadonlyMap<string, MarkupAppearance> = await Promise.resolve(drawing).catch(() => new Map());
    if (this.#isDisposed) return;
    for (const entry of entries) this.#take(entry, step, drawn.get(entry.appearance.pdfId));
    this.sources.redraw(page);
  }

  #take(entry: Entry, step: number, drawn: MarkupAppearance | undefined): void {
    if (entry.pending !== step) return;
    entry.pending = null;
    const pixels = drawn ? drawn.width * drawn.height || pixelsOf(rectArea(drawn.rect), step) : 0;
    if (drawn && this.heldPixels - entry.pixels + pixels <= OWN_LOOK_LIMITS.heldPixels) {
      this.heldPixels += pixels - entry.pixels;
      Object.assign(entry, { step, pixels, picture: { image: drawn.canvas, rect: drawn.rect } });
      return;
    }
    entry.failedSteps.add(step);
    if (entry.picture) return;
    entry.hasFailed = true;
    this.#started.delete(entry);
  }
}

function newEntry({ markup, appearance }: MarkupWithAppearance): Entry {
  return {
    appearance,
    original: markup,
    stamp: String(markup.data[STAMP_KEY] ?? stampOwnLook(markup).data[STAMP_KEY]),
    isOriginalAsStamped: null,
    step: 0,
    picture: null,
    pixels: 0,
    pending: null,
    failedSteps: new Set(),
    hasFailed: false,
    usedAt: 0,
  };
}

function pixelsOf(area: number, step: number): number {
  const pixels = area * step ** 2;
  return Number.isFinite(pixels) ? Math.min(pixels, OWN_LOOK_LIMITS.pixelsOfOne) : OWN_LOOK_LIMITS.pixelsOfOne;
}

function looksAsStamped(markup: Annotation, { original, stamp }: Entry): boolean {
  // Thousands may change at once, and to compare one with its original takes less than a new fingerprint.
  if (markup !== original && original.data[STAMP_KEY] === stamp && ownLookStillValid(original)) {
    return looksAlike(markup, original);
  }
  const isStamped = markup.data[STAMP_KEY] === stamp;
  return ownLookStillValid(isStamped ? markup : { ...markup, data: { ...markup.data, [STAMP_KEY]: stamp } });
}

function isPictured(markup: Annotation): markup is StampMarkup {
  return markup.type === "stamp" && !markup.image;
}

/** Stamps and notes take their pictures along. Null for markups that are drawn anew once they have changed. */
function moveOf(from: Annotation, to: Annotation): Matrix | null {
  if (from.type === "text" && to.type === "text") return hasSameIcon(from, to) ? IDENTITY_MATRIX : null;
  if (!isPictured(from) || !isPictured(to) || rectArea(from.box) === 0) return null;
  return multiplyMatrices(invertMatrix(placeOf(from)), placeOf(to));
}

/** What the file keeps its icon by, too. */
function hasSameIcon(from: NoteMarkup, to: NoteMarkup): boolean {
  return !to.count && from.icon === to.icon && toHexColour(from.colour) === toHexColour(to.colour);
}

/** From a square of size one to the box of a stamp. */
function placeOf({ box, rotation }: StampMarkup): Matrix {
  return multiplyMatrices([rectWidth(box), 0, 0, rectHeight(box), 0, 0], boxFrame(box, rotation));
}
