import type { Matrix, PageGeometry, PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { TestFile } from "@quorvel/pdf/objects/testFiles";

/**
 * The same sheet, 600 by 400 points of paper, in all the ways in which files store one. Its content is written upright
 * for the reader; `toPage` takes a place on it, from the lower left corner, to where the file has it.
 */
export interface StoredSheet {
  readonly name: string;
  readonly toPage: Matrix;
  readonly geometry: PageGeometry;
}

export const SHEET_SIZE = { width: 600, height: 400 } as const;

const CORNERS = { "from zero": 0, cropped: 50, "below zero": -300 } as const;

export const STORED_SHEETS: readonly StoredSheet[] = ([1, 10] as const).flatMap((unit) =>
  Object.entries(CORNERS).flatMap(([box, corner]) =>
    ([0, 90, 180, 270] as const).map((turn) => storedSheet(`${turn}°, unit ${unit}, ${box}`, turn, unit, corner)),
  ),
);

function storedSheet(name: string, turn: PageRotation, unit: number, corner: number): StoredSheet {
  const s = 1 / unit;
  const [w, h] = [SHEET_SIZE.width * s, SHEET_SIZE.height * s];
  const [across, up] = turn % 180 === 0 ? [w, h] : [h, w];
  const [x, y] = [corner, corner * 2];
  const cropBox = { x1: x, y1: y, x2: x + across, y2: y + up };
  const toPage: Matrix = {
    0: [s, 0, 0, s, x, y] as const,
    90: [0, s, -s, 0, x + across, y] as const,
    180: [-s, 0, 0, -s, x + across, y + up] as const,
    270: [0, -s, s, 0, x, y + up] as const,
  }[turn];
  const more = Math.max(corner, 0);
  const mediaBox = { x1: x - more, y1: y - more, x2: cropBox.x2 + more, y2: cropBox.y2 + more };
  const index = 0;
  return { name, toPage, geometry: makePageGeometry(index, mediaBox, { cropBox, rotation: turn, userUnit: unit }) };
}

/** One file with all of them, each with this content. */
export function sheetsFile(content: string): Uint8Array {
  const file = new TestFile();
  const pages = STORED_SHEETS.map((_, index) => 4 + index * 2);
  const box = ({ x1, y1, x2, y2 }: Rect) => `[${x1} ${y1} ${x2} ${y2}]`;
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((num) => `${num} 0 R`).join(" ")}] >>`);
  file.object(3, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  for (const [index, { toPage, geometry }] of STORED_SHEETS.entries()) {
    const { mediaBox, cropBox, rotation, userUnit } = geometry;
    const num = pages[index];
    file.object(
      num,
      `<< /Type /Page /Parent 2 0 R /MediaBox ${box(mediaBox)} /CropBox ${box(cropBox)} /Rotate ${rotation}
      /UserUnit ${userUnit} /Contents ${num + 1} 0 R /Resources << /Font << /F1 3 0 R >> >> >>`,
    );
    file.stream(num + 1, "", `q ${toPage.join(" ")} cm ${content} Q`);
  }
  const used = [...file.offsets.keys()];
  return file.table(used, `/Size ${Math.max(...used) + 1} /Root 1 0 R`).bytes();
}
