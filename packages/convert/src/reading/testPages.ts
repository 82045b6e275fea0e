import type { PageReading, RecordedLine, RuleLine } from "./pageRecord";

/** A line of cells, each a place and a text; letters are half as wide as high. */
export function testLine(top: number, cells: readonly (readonly [x: number, text: string])[], size = 10): RecordedLine {
  const items = cells.map(([x, text]) => ({ x, w: (text.length * size) / 2, text }));
  return { x: Math.min(...items.map(({ x }) => x)), top, size, bold: false, italic: false, items };
}

export function testRule(x1: number, y1: number, x2: number, y2: number, w = 0.5): RuleLine {
  return { x1, y1, x2, y2, w, color: "000000" };
}

export function testPageReading(lines: readonly RecordedLine[], more: Partial<PageReading> = {}): PageReading {
  return { width: 600, height: 800, lines, ...more };
}

/** Rows 20 points high with lines round every cell, the first of them standing at 100. */
export function ruledTable(lefts: readonly number[], rows: readonly (readonly string[])[], right = 400): PageReading {
  const lines = rows.map((texts, row) =>
    testLine(
      100 + 20 * row,
      texts.flatMap((text, column) => (text ? [[lefts[column], text] as const] : [])),
    ),
  );
  const [top, bottom] = [86, 86 + 20 * rows.length];
  const level = Array.from({ length: rows.length + 1 }, (_, row) => top + 20 * row);
  const rules = [
    ...level.map((y) => testRule(lefts[0] - 5, y, right, y)),
    ...[...lefts.map((left) => left - 5), right].map((x) => testRule(x, top, x, bottom)),
  ];
  return testPageReading(lines, { rules });
}
