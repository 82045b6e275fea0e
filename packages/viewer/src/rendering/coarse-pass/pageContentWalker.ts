import type { Matrix } from "@quorvel/core/geometry/geometry";
import { isMatrix } from "@quorvel/core/geometry/matrix";
import { inheritedResources } from "@quorvel/pdf/objects/inheritedResources";
import { isRefValue, type PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { RenderContext } from "../../document/renderer/rendererLibrary";
import { CoarsePainter } from "./coarsePainter";
import { ContentScanner, operatorCode } from "./contentScanner";
import { defaultHiddenGroups, type HiddenGroups, isHiddenContent } from "./hiddenGroups";
import type { DecodedStreams } from "./inflateAhead";
import { runPaintingOperator } from "./operators";
import { type ContentObjects, contentStreams, isForm } from "./pageStreams";

/** What one page may take. */
export interface WalkerBudgets {
  /** Of decoded content, forms included. */
  readonly decodedBytes: number;
  readonly operators: number;
  /** Of paths. */
  readonly points: number;
  /** Saved graphics states. */
  readonly qDepth: number;
  /** Forms within forms. */
  readonly formDepth: number;
  /** From the walker's making. */
  readonly timeMs: number;
}

export const DEFAULT_BUDGETS: WalkerBudgets = Object.freeze({
  decodedBytes: 67_108_864,
  operators: 2_000_000,
  points: 4_000_000,
  qDepth: 64,
  formDepth: 8,
  timeMs: 4000,
});

export interface WalkerOptions {
  /** The file's own default when not given. */
  readonly hiddenGroups?: HiddenGroups | null;
  readonly decodedStreams?: DecodedStreams;
  /** In the context's pixels; 1 when not given. */
  readonly thinnestLine?: number;
  /** All lines are drawn through when not given. */
  readonly drawsDashes?: boolean;
  /** What lies partly outside a clip is drawn whole when not given. */
  readonly drawsClips?: boolean;
}

/** How a walk ended: all done, a budget used up, or content that can't be read. */
export type WalkEnd = "done" | "bytes" | "operators" | "points" | "time" | "malformed";

export interface WalkOutcome {
  readonly operators: number;
  /** Paths painted. */
  readonly painted: number;
  readonly end: WalkEnd;
  /** Streams that couldn't be decoded. */
  readonly lost: number;
}

/** The content of the page, or of a form that it draws. */
interface Frame {
  readonly scanner: ContentScanner;
  readonly resources: PdfDict | undefined;
  /** The object numbers of this form and of those that it is drawn in. */
  readonly chain: readonly number[];
  readonly depth: number;
  /** How many states are saved once the frame is over. */
  readonly heightAfter: number;
  /** How many are saved that this content can't restore. */
  readonly floor: number;
  /** Saves beyond the budget: only counted, so that their restores find them. */
  unstoredSaves: number;
  /** Marked content that is open within hidden content, that one included. */
  hiddenDepth: number;
  isInText: boolean;
}

const TOKENS_A_BATCH = 2048;
/** How much a stream may hold that wasn't decoded ahead: the page stands still while it is decoded. */
const MAX_BYTES_AT_ONCE = 8 * 1_048_576;

const SAVE = operatorCode("q");
const RESTORE = operatorCode("Q");
const DRAW_OBJECT = operatorCode("Do");
const BEGIN_TEXT = operatorCode("BT");
const END_TEXT = operatorCode("ET");
const BEGIN_INLINE_IMAGE = operatorCode("BI");
const BEGIN_MARKED = operatorCode("BMC");
const BEGIN_MARKED_WITH_PROPERTIES = operatorCode("BDC");
const END_MARKED = operatorCode("EMC");

/**
 * Paints the paths of a page's content in flat colours, in short steps. Text and pictures are left out, and of clipping
 * all but what lies wholly outside.
 */
export class PageContentWalker {
  readonly #painter: CoarsePainter;
  readonly #startedAt: number;
  readonly #hiddenGroups: HiddenGroups | null;
  readonly #frames: Frame[] = [];
  /** The page's streams that are still to be decoded; null once its content is open. */
  #undecoded: PdfDict[] | null;
  readonly #parts: Uint8Array[] = [];
  /** By where they start in the file: a page may draw the same form thousands of times. */
  readonly #decoded: Map<number, Uint8Array | null>;
  #decodedBytes = 0;
  #isOverBytes = false;
  #lost = 0;
  #operators = 0;
  #points = 0;
  #end: WalkEnd | null = null;

  /** The context is white already; the matrix leads from page space to its pixels. */
  constructor(
    private readonly objects: ContentObjects,
    private readonly page: PdfDict,
    context: RenderContext,
    matrix: Matrix,
    private readonly budgets: WalkerBudgets = DEFAULT_BUDGETS,
    private readonly clock: () => number = () => performance.now(),
    options: WalkerOptions = {},
  ) {
    this.#startedAt = clock();
    const { thinnestLine, drawsDashes, drawsClips } = options;
    this.#painter = new CoarsePainter(context, matrix, thinnestLine, drawsDashes, drawsClips);
    this.#hiddenGroups = options.hiddenGroups ?? defaultHiddenGroups(objects);
    this.#undecoded = contentStreams(objects, page);
    this.#decoded = new Map(options.decodedStreams);
  }

  /** Null until the walk has ended. */
  get outcome(): WalkOutcome | null {
    return this.#end && { operators: this.#operators, painted: this.painted, end: this.#end, lost: this.#lost };
  }

  get operators(): number {
    return this.#operators;
  }

  get painted(): number {
    return this.#painter.painted;
  }

  /** Walks on for so long; true once the walk has ended. */
  step(sliceMs: number): boolean {
    const deadline = this.clock() + sliceMs;
    try {
      while (!this.#end) {
        if (this.#undecoded) this.#openPage(this.#undecoded);
        else this.#walkBatch();
        const now = this.clock();
        if (!this.#end && now - this.#startedAt > this.budgets.timeMs) this.#end = "time";
        if (now >= deadline) break;
      }
    } catch {
      this.#end = "malformed"; // what was painted so far stays
    }
    return this.#end !== null;
  }

  /** Decodes one of the streams, or opens the page once all are: thousands of them may take long. */
  #openPage(undecoded: PdfDict[]): void {
    const stream = this.#isOverBytes ? undefined : undecoded.shift();
    if (stream) {
      const data = this.#decode(stream);
      if (data) this.#parts.push(data);
      return;
    }
    this.#undecoded = null;
    this.#frames.push({
      scanner: new ContentScanner(joinContent(this.#parts)),
      resources: inheritedResources(this.objects, this.page),
      chain: [],
      depth: 0,
      heightAfter: 0,
      floor: 0,
      unstoredSaves: 0,
      hiddenDepth: 0,
      isInText: false,
    });
  }

  /** Null for a stream that doesn't decode, and for one that doesn't fit the budget. */
  #decode(dict: PdfDict): Uint8Array | null {
    const { start } = dict.stream!;
    const data = this.#decoded.has(start)
      ? this.#decoded.get(start)!
      : this.objects.streamData(dict, MAX_BYTES_AT_ONCE);
    this.#decoded.set(start, data);
    if (!data) this.#lost++;
    this.#decodedBytes += data?.length ?? 0;
    this.#isOverBytes ||= this.#decodedBytes > this.budgets.decodedBytes;
    return this.#isOverBytes ? null : data;
  }

  #walkBatch(): void {
    for (let i = 0; i < TOKENS_A_BATCH && !this.#end; i++) {
      const frame = this.#frames.at(-1);
      if (!frame) {
        this.#end = this.#isOverBytes ? "bytes" : "done";
        return;
      }
      const code = frame.scanner.next();
      if (code < 0) this.#closeFrame(frame);
      else if (code > 0) {
        this.#run(frame, code);
        frame.scanner.clear();
        // These two read the file, which may take long.
        if (code === DRAW_OBJECT || code === BEGIN_MARKED_WITH_PROPERTIES) return;
      }
    }
  }

  #closeFrame(frame: Frame): void {
    this.#frames.pop();
    this.#painter.endPath();
    this.#painter.restoreTo(frame.heightAfter);
  }

  #run(frame: Frame, code: number): void {
    if (++this.#operators > this.budgets.operators) {
      this.#end = "operators";
      return;
    }
    switch (code) {
      case END_MARKED:
        if (frame.hiddenDepth > 0) frame.hiddenDepth--;
        return;
      case BEGIN_MARKED:
      case BEGIN_MARKED_WITH_PROPERTIES:
        if (frame.hiddenDepth > 0 || this.#beginsHidden(frame, code)) frame.hiddenDepth++;
        return;
      case END_TEXT:
        frame.isInText = false;
        return;
      case BEGIN_INLINE_IMAGE:
        frame.scanner.skipInlineImage();
        return;
    }
    if (frame.hiddenDepth > 0 || frame.isInText) return;
    switch (code) {
      case BEGIN_TEXT:
        frame.isInText = true;
        return;
      case SAVE:
        if (this.#painter.height < this.budgets.qDepth) this.#painter.save();
        else frame.unstoredSaves++;
        return;
      case RESTORE:
        if (frame.unstoredSaves > 0) frame.unstoredSaves--;
        else if (this.#painter.height > frame.floor) this.#painter.restoreTo(this.#painter.height - 1);
        return;
      case DRAW_OBJECT:
        this.#openForm(frame);
        return;
    }
    this.#points += runPaintingOperator(code, this.#painter, frame.scanner);
    if (this.#points > this.budgets.points) this.#end = "points";
  }

  #beginsHidden({ scanner, resources }: Frame, code: number): boolean {
    if (!this.#hiddenGroups?.size || code !== BEGIN_MARKED_WITH_PROPERTIES || scanner.count !== 2) return false;
    const { name, nameBefore } = scanner;
    if (nameBefore !== "OC" || name === null) return false;
    const properties = this.objects.dict(resources?.entries.get("Properties"));
    return isHiddenContent(this.objects, this.#hiddenGroups, properties?.entries.get(name));
  }

  #openForm(frame: Frame): void {
    const { name } = frame.scanner;
    if (name === null || frame.depth >= this.budgets.formDepth) return;
    const entry = this.objects.dict(frame.resources?.entries.get("XObject"))?.entries.get(name);
    const number = isRefValue(entry) ? entry.num : null;
    const form = this.objects.dict(entry);
    if (!form?.stream || !isForm(this.objects, form) || (number !== null && frame.chain.includes(number))) return;
    if (isHiddenContent(this.objects, this.#hiddenGroups, form.entries.get("OC"))) return;
    const data = this.#decode(form);
    if (!data) {
      if (this.#isOverBytes) this.#end = "bytes";
      return;
    }
    const heightAfter = this.#painter.height;
    this.#painter.endPath();
    this.#painter.save();
    const matrix = (this.objects.array(form.entries.get("Matrix")) ?? []).map((value) => this.objects.number(value));
    if (isMatrix(matrix)) this.#painter.transform(matrix);
    this.#frames.push({
      scanner: new ContentScanner(data),
      resources: this.objects.dict(form.entries.get("Resources")) ?? frame.resources,
      chain: number === null ? frame.chain : [...frame.chain, number],
      depth: frame.depth + 1,
      heightAfter,
      floor: heightAfter + 1,
      unstoredSaves: 0,
      hiddenDepth: 0,
      isInText: false,
    });
  }
}

/** A page's streams are read as one, and no token runs from one into the next. */
function joinContent(parts: readonly Uint8Array[]): Uint8Array {
  if (parts.length === 1) return parts[0];
  const joined = new Uint8Array(parts.reduce((sum, part) => sum + part.length + 1, 0)).fill(0x20);
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length + 1;
  }
  return joined;
}
