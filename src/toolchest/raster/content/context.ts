import { colourFromPdf } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { dictionaryOf, entryList, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import type { BtxResource } from "../../btx/file/btxToolSet";
import { isOutOfTime, type RasterBudget } from "./budget";
import type { RasterCanvas, Shader, WorkMeter } from "./rasterCanvas";
import type { DrawnImage, InkColour, RasterFont } from "./readParts";
import { readStoredStream, readStoredValue, resourceIdOf, streamContent } from "./streamObject";

/** How much one picture may read and draw. */
const MAX_STREAM = 4_194_304;
const MAX_DECODED = 16_777_216;
const MAX_CONTENT = 16_777_216;
const MAX_OPERATORS = 200_000;
const MAX_PATH_POINTS = 100_000;
const OPERATORS_PER_LOOK = 256;

/** A PDF object that a picture needs, ready to be used. */
export interface StreamObject {
  readonly dictionary: MarkupDictionary;
  /** Null where there is none or it can't be read. */
  readonly body: Uint8Array | null;
}

/** All that belongs to drawing one picture; its caches and counts end with it. */
export class RasterContext {
  pathPoints = 0;
  glyphs = 0;
  masks = 0;
  functions = 0;
  /** Something was drawn that no picture of the tool shows. */
  hasShapes = false;
  readonly fonts = new Map<MarkupDictionary, RasterFont | null>();
  readonly inks = new Map<MarkupDictValue | undefined, InkColour | null>();
  readonly images = new Map<string, DrawnImage | null>();
  readonly meshes = new Map<string, Shader | null>();
  readonly tiles = new Map<string, Shader | null>();
  private operators = 0;
  private contentBytes = 0;
  private decodedBytes = 0;
  private isLate = false;
  private readonly resources: ReadonlyMap<string, Uint8Array>;
  private readonly streams = new Map<string, StreamObject | null>();

  constructor(
    /** Patterns and masks are drawn on others for a while. */
    public canvas: RasterCanvas,
    readonly meter: WorkMeter,
    resources: readonly BtxResource[],
    private readonly budget: RasterBudget | null,
  ) {
    // Of several with one id the first counts.
    this.resources = new Map(resources.toReversed().map(({ id, data }) => [id, data]));
  }

  resource(id: string): Uint8Array | null {
    return this.resources.get(id) ?? null;
  }

  /** The object that a value is or names. */
  object(value: MarkupDictValue | undefined): StreamObject | null {
    const inline = dictionaryOf(value);
    if (inline) return { dictionary: inline, body: null };
    const id = resourceIdOf(value);
    if (id === null) return null;
    const known = this.streams.get(id);
    if (known !== undefined) return known;
    const read = this.readObject(id);
    this.streams.set(id, read);
    return read;
  }

  /** The list that a value is or names; empty for anything else. */
  list(value: MarkupDictValue | undefined): readonly MarkupDictValue[] {
    const id = resourceIdOf(value);
    const bytes = id === null ? null : this.resource(id);
    return entryList(bytes ? readStoredValue(bytes) : value) ?? [];
  }

  private readObject(id: string): StreamObject | null {
    const bytes = this.resource(id);
    const stored = bytes && readStoredStream(bytes);
    if (!stored) return null;
    const body = streamContent(stored, Math.min(MAX_STREAM, MAX_DECODED - this.decodedBytes));
    this.decodedBytes += body?.length ?? 0;
    return { dictionary: stored.dictionary, body };
  }

  get hasRoomForPictures(): boolean {
    return this.decodedBytes <= MAX_DECODED;
  }

  get bytesDecoded(): number {
    return this.decodedBytes;
  }

  addDecoded(bytes: number): void {
    this.decodedBytes += bytes;
  }

  /** False when the picture has run too much already. */
  beginStream(length: number): boolean {
    this.contentBytes += length;
    return this.contentBytes <= MAX_CONTENT;
  }

  /** Called for each operator; false when drawing has to stop. */
  countOperator(): boolean {
    this.operators++;
    if (this.operators % OPERATORS_PER_LOOK === 0 && this.budget) this.isLate ||= isOutOfTime(this.budget);
    return this.operators <= MAX_OPERATORS && !this.isLate;
  }

  get isExhausted(): boolean {
    return this.pathPoints > MAX_PATH_POINTS || this.meter.isSpent || this.contentBytes > MAX_CONTENT;
  }

  /** Draws on another canvas, which costs the same picture. */
  drawOn(canvas: RasterCanvas, draw: () => void): void {
    const { canvas: outer } = this;
    this.canvas = canvas;
    try {
      draw();
    } finally {
      this.canvas = outer;
    }
  }
}

/** The colour of 1, 3 or 4 components; null for any other count. */
export function colourOfComponents(components: readonly number[]): Colour | null {
  return [1, 3, 4].includes(components.length) ? colourFromPdf(components) : null;
}
