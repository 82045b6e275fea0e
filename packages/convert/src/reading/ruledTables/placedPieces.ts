import type { RecordedLine, RecordedPiece } from "../pageRecord";

/** From the line that letters stand on to their middle, as a share of their size. */
const MIDDLE = 0.3;

/** A piece of a line with its middle. */
export interface PlacedPiece {
  readonly line: RecordedLine;
  readonly piece: RecordedPiece;
  readonly x: number;
  readonly y: number;
}

export function placedPieces(lines: readonly RecordedLine[]): PlacedPiece[] {
  return lines.flatMap((line) =>
    line.items
      .filter(({ text }) => text.trim() !== "")
      .map((piece) => ({ line, piece, x: piece.x + piece.w / 2, y: line.top - MIDDLE * line.size })),
  );
}

/** Lines of these pieces alone, from the top. */
export function linesOfPieces(pieces: readonly PlacedPiece[]): RecordedLine[] {
  const byLine = new Map<RecordedLine, RecordedPiece[]>();
  for (const { line, piece } of pieces) {
    const items = byLine.get(line);
    if (items) items.push(piece);
    else byLine.set(line, [piece]);
  }
  return Array.from(byLine, ([line, items]) => ({ ...line, items, x: Math.min(...items.map(({ x }) => x)) })).sort(
    (a, b) => a.top - b.top || a.x - b.x,
  );
}
