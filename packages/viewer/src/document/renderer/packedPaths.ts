import { OPERATION } from "./operations";
import type { OperatorListChunk } from "./workers";

/**
 * How the drawing lists of heavy pages travel: the numbers of their paths stand in one list for each message, which is
 * the operands of its first path; the paths after it have none. Half a million paths with operands of their own would
 * take hundreds of megabytes in each of the threads that they pass, and hold up the page while it collects them.
 *
 * A path is written as its painting, the length of its steps, the steps, and the box round them.
 */
type Chunk = Pick<OperatorListChunk, "fnArray" | "argsArray">;

/** The operands as the renderer makes them. */
type PathOperands = readonly [number, readonly [Float32Array<ArrayBuffer>], Float32Array<ArrayBuffer>];

const HEAD_LENGTH = 2;
const BOX_LENGTH = 4;

/** In numbers. Longer paths stay as they are. */
const MAX_STEPS = 10_000;

/** Packs what the parsing worker is about to send, and answers what is to be transferred now. */
export function packPaths({ fnArray, argsArray }: Chunk, transfers: readonly Transferable[]): Transferable[] {
  const packable = (index: number) => fnArray[index] === OPERATION.constructPath && isPackable(argsArray[index]);
  const indices = [...argsArray.keys()].filter(packable);
  if (indices.length === 0) return [...transfers];
  const paths = indices.map((index) => argsArray[index] as PathOperands);
  const length = paths.reduce((sum, [, [steps]]) => sum + HEAD_LENGTH + steps.length + BOX_LENGTH, 0);

  const numbers = new Float32Array(length);
  const emptied = new Set<Transferable>();
  let end = 0;
  for (const [painting, [steps], box] of paths) {
    numbers[end++] = painting;
    numbers[end++] = steps.length;
    for (let i = 0; i < steps.length; i++) numbers[end++] = steps[i];
    for (let i = 0; i < BOX_LENGTH; i++) numbers[end++] = box[i];
    emptied.add(steps.buffer).add(box.buffer);
  }
  const operands = argsArray as unknown[];
  for (const index of indices) operands[index] = null;
  operands[indices[0]] = numbers;
  return [numbers.buffer, ...transfers.filter((buffer) => !emptied.has(buffer))];
}

/** An empty path has null in place of its steps. */
function isPackable(operands: unknown): operands is PathOperands {
  if (!Array.isArray(operands) || !Array.isArray(operands[1])) return false;
  const [, [steps], box] = operands;
  return steps instanceof Float32Array && steps.length <= MAX_STEPS && box instanceof Float32Array;
}

/**
 * Gives packed paths their operands back, in the worker that draws them. A drawing list may come in several pieces,
 * which the same unpacker has to be given one after the other.
 */
export class PathUnpacker {
  #numbers: Float32Array = new Float32Array();
  #next = 0;

  unpack({ fnArray, argsArray }: Chunk): void {
    const operands = argsArray as unknown[];
    for (let index = 0; index < fnArray.length; index++) {
      if (fnArray[index] !== OPERATION.constructPath || Array.isArray(operands[index])) continue;
      const numbers = operands[index];
      if (numbers instanceof Float32Array) {
        this.#numbers = numbers;
        this.#next = 0;
      } else if (this.#next >= this.#numbers.length) {
        continue;
      }
      operands[index] = new PackedPath(this.#numbers, this.#next);
      this.#next += HEAD_LENGTH + this.#numbers[this.#next + 1] + BOX_LENGTH;
    }
  }
}

/** The operands of one path, made each time that the renderer spreads them for a call. */
class PackedPath {
  constructor(
    private readonly numbers: Float32Array,
    private readonly start: number,
  ) {}

  [Symbol.iterator](): Iterator<unknown> {
    const { numbers, start } = this;
    const box = start + HEAD_LENGTH + numbers[start + 1];
    return [numbers[start], this, [numbers[box], numbers[box + 1], numbers[box + 2], numbers[box + 3]]].values();
  }

  /** Stands for the list of the steps too, which the renderer looks into only when it draws the path first. */
  get 0(): Float32Array {
    const { numbers, start } = this;
    return numbers.subarray(start + HEAD_LENGTH, start + HEAD_LENGTH + numbers[start + 1]);
  }
}
