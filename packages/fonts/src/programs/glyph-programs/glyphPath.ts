import { roundTo } from "@quorvel/core/geometry/numbers";

const MAX_SEGMENTS = 20_000;

/** Builds the outline of one glyph as PDF path operators in thousandths of an em. */
export class GlyphPathWriter {
  x = 0;
  y = 0;
  private readonly parts: string[] = [];
  private segments = 0;
  private isOpen = false;

  /** `scale` turns the program's units into thousandths of an em. */
  constructor(private readonly scale: number) {}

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
    this.add("l", [this.x, this.y]);
  }

  /** Each point is told from the one before it. */
  curveBy(dx1: number, dy1: number, dx2: number, dy2: number, dx3: number, dy3: number): void {
    if (!this.isOpen) this.begin();
    const first = [this.x + dx1, this.y + dy1] as const;
    const second = [first[0] + dx2, first[1] + dy2] as const;
    this.x = second[0] + dx3;
    this.y = second[1] + dy3;
    this.add("c", [...first, ...second, this.x, this.y]);
  }

  close(): void {
    if (this.isOpen) this.parts.push("h");
    this.isOpen = false;
  }

  private begin(): void {
    this.isOpen = true;
    this.add("m", [this.x, this.y]);
  }

  private add(operator: string, coordinates: readonly number[]): void {
    if (this.isFull) return;
    this.segments++;
    this.parts.push(...coordinates.map((value) => String(roundTo(value * this.scale, 2))), operator);
  }
}
