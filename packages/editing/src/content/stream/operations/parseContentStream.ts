import { ContentLexer } from "./contentLexer";
import type { ContentOp, Operand } from "./contentOp";
import { InlineImageReader } from "./inlineImages";

const NO_OPERANDS: readonly Operand[] = [];

/** An operation as it was read. Copies of it lose the place of its bytes, since what they say may differ. */
class ReadOp implements ContentOp {
  readonly op: string;
  readonly args: readonly Operand[];
  readonly #source: Uint8Array;
  readonly #start: number;
  readonly #end: number;

  constructor(op: string, args: readonly Operand[], source: Uint8Array, start: number, end: number) {
    this.op = op;
    this.args = args;
    this.#source = source;
    this.#start = start;
    this.#end = end;
  }

  static bytesOf(op: ContentOp): Uint8Array | null {
    return #source in op ? op.#source.subarray(op.#start, op.#end) : null;
  }
}

class ReadImage extends ReadOp {
  constructor(
    args: readonly Operand[],
    readonly data: Uint8Array,
    source: Uint8Array,
    start: number,
    end: number,
  ) {
    super("BI", args, source, start, end);
  }
}

/** The bytes that an operation was read from, null for one that was made or changed. */
export const sourceBytesOf = ReadOp.bytesOf;

/** Reads any bytes, damaged ones as far as they make sense. */
export function parseContentStream(bytes: Uint8Array): ContentOp[] {
  const reader = new ContentOpReader(bytes);
  const ops: ContentOp[] = [];
  for (let op = reader.next(); op; op = reader.next()) ops.push(op);
  return ops;
}

/** Reads operations one by one, and tells where each stands: for content that is too large to be kept as a list. */
export class ContentOpReader {
  /** Where the operation that was read last begins: at its first operand, if it has any. */
  start = 0;
  readonly #lexer: ContentLexer;
  readonly #images: InlineImageReader;

  constructor(bytes: Uint8Array) {
    this.#lexer = new ContentLexer(bytes);
    this.#images = new InlineImageReader(this.#lexer);
  }

  /** The place behind the operation that was read last. */
  get end(): number {
    return this.#lexer.pos;
  }

  next(): ContentOp | undefined {
    const lexer = this.#lexer;
    const args: Operand[] = [];
    lexer.comments.length = 0;
    for (;;) {
      lexer.skip();
      const tokenStart = lexer.pos;
      const token = lexer.next();
      if (token === undefined) return undefined;
      if (token === "]" || token === ">>") continue;
      if (args.length === 0 || token === "BI") this.start = tokenStart;
      if (token === "BI") return this.#image();
      if (typeof token === "string") {
        return new ReadOp(token, args.length > 0 ? args : NO_OPERANDS, ...sourceOf(lexer, this.start));
      }
      args.push(token);
    }
  }

  #image(): ContentOp {
    const { dict, data, isEnded } = this.#images.read();
    if (!isEnded) return { op: "BI", args: [dict], data };
    return new ReadImage([dict], data, ...sourceOf(this.#lexer, this.start));
  }
}

/** What was read since `start`. Comments between operands are left out: nobody sees them, so an edit can't judge them. */
function sourceOf(
  { bytes, comments, pos }: ContentLexer,
  start: number,
): [source: Uint8Array, from: number, to: number] {
  const inner = comments.filter((_, index) => comments[index - (index % 2)] >= start);
  if (inner.length === 0) return [bytes, start, pos];
  const bounds = [start, ...inner, pos];
  const kept: number[] = [];
  for (let index = 0; index < bounds.length; index += 2) {
    for (let at = bounds[index]; at < bounds[index + 1]; at++) kept.push(bytes[at]);
  }
  return [Uint8Array.from(kept), 0, kept.length];
}
