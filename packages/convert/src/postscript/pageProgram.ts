import type { Matrix } from "@quorvel/core/geometry/geometry";
import { refuseVector, VECTOR_LIMITS } from "./vectorLimits";

const MAX_NUMBER = 1e9;
/** As many as the numbers of PostScript hold: drawings scale small numbers up a long way. */
const DIGITS = 9;

export function psNumber(value: number): string {
  if (!(Math.abs(value) <= MAX_NUMBER)) refuseVector("a number out of range");
  return String(Number(value.toPrecision(DIGITS)) || 0);
}

export function psNumbers(values: readonly number[]): string {
  return values.map(psNumber).join(" ");
}

export function psMatrix(matrix: Matrix): string {
  return `[${psNumbers(matrix)}]`;
}

/** The lines of a page's program. */
export class PageProgram {
  readonly #lines: string[] = [];
  #bytes = 0;
  #imageBytes = 0;

  write(line: string): void {
    this.#bytes += line.length + 1;
    if (this.#bytes > VECTOR_LIMITS.bytes) refuseVector("the output is too large");
    this.#lines.push(line);
  }

  /** To be called before pictures are packed. */
  countImageBytes(count: number): void {
    this.#imageBytes += count;
    if (this.#imageBytes > VECTOR_LIMITS.imageBytes) refuseVector("too much image data");
  }

  get text(): string {
    return this.#lines.join("\n");
  }
}
