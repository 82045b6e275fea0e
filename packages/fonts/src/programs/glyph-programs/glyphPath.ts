import type { Point } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";

const MAX_SEGMENTS = 20_000;

/** Turns a program's units into thousandths of an em; fonts that lean or run narrow may do so by it alone. */
export type GlyphMatrix = readonly [a: number, b: number, c: number, d: number];

/** From the `FontMatrix` of a font. What makes no sense there counts as the usual. */
export function glyphMatrix(stored: readonly number[] = []): GlyphMatrix {
  const [a = 0, b = 0, c = 0, d = 0] = stored.map((value) => roundTo(1000 * value, 9));
  const scale = (value: number) => (value > 0 && value < 1000 ? value : 1);
  return [scale(a), b || 0, c || 0, scale(d)];
}

/** Builds the outline of one glyph as PDF path operators in thousandths of an em. */
export class GlyphPathWriter {
  x = 0;
  y = 0;
  private readonly parts: string[] = [];
  private segments = 0;
  private isOpen = false;

  constructor(private readonly matrix: GlyphMatrix) {}

  /** Whoever draws has to stop then. */
  get isFull(): boolean {
    return this.segments >= MAX_SEGMENTS;
  }

  get text(): string {
    return [...this.parts, ...(this.isOpen ? ["h"] : [])].join(" ");
  }

  moveBy(dx: number, dy: number): void {
    this.close();
    this.x += dx;
    this.y += dy;
    this.begin();
  }

  lineBy(dx: number, dy: number): void {
    if (!this.isOpen) this.begin();
    this.x += dx;
    this.y += dy;
    this.add("l", this);
  }

  /** Each point is told from the one before it. */
  curveBy(dx1: number, dy1: number, dx2: number, dy2: number, dx3: number, dy3: number): void {
    if (!this.isOpen) this.begin();
    const first = { x: this.x + dx1, y: this.y + dy1 };
    const second = { x: first.x + dx2, y: first.y + dy2 };
    this.x = second.x + dx3;
    this.y = second.y + dy3;
    this.add("c", first, second, this);
  }

  close(): void {
    if (this.isOpen) this.parts.push("h");
    this.isOpen = false;
  }

  private begin(): void {
    this.isOpen = true;
    this.add("m", this);
  }

  private add(operator: string, ...points: readonly Point[]): void {
    if (this.isFull) return;
    this.segments++;
    const [a, b, c, d] = this.matrix;
    for (const { x, y } of points) {
      this.parts.push(String(roundTo(a * x + c * y, 2)), String(roundTo(b * x + d * y, 2)));
    }
    this.parts.push(operator);
  }
}
