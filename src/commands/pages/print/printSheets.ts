import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { orient, PAPER_SIZES, type PaperSize } from "@quorvel/editing/pages/frame/pageSizes";
import { tilesAlong } from "@quorvel/editing/pages/output/posterTiles";

/** Paper of one size, in whole points. */
export interface PrintSheet {
  readonly w: number;
  readonly h: number;
  /** By which the style sheet of the print tells it apart. */
  readonly name: string;
}

export interface PrintSheets {
  /** In the order in which pages first need them. */
  readonly sheets: readonly PrintSheet[];
  /** The index of each page's sheet. */
  readonly pageSheet: readonly number[];
  readonly mixed: boolean;
}

/** So many pages are printed on paper of their own size. */
export const MOST_SHEET_PAGES = 2000;
const [LEAST_SIDE, MOST_SIDE] = [36, 14_400];

/** The paper that pages are printed on when each keeps its own size. */
export function printSheets(sizes: readonly Size[]): PrintSheets {
  const byKey = new Map<string, number>();
  const sheets: PrintSheet[] = [];
  const pageSheet = sizes.slice(0, MOST_SHEET_PAGES).map(({ width, height }) => {
    const [w, h] = [wholeSide(width), wholeSide(height)];
    const key = `${w}x${h}`;
    if (!byKey.has(key)) byKey.set(key, sheets.push({ w, h, name: `s${sheets.length}` }) - 1);
    return byKey.get(key)!;
  });
  return { sheets, pageSheet, mixed: sheets.length > 1 };
}

function wholeSide(side: number): number {
  return Number.isFinite(side) ? clamp(Math.round(side), LEAST_SIDE, MOST_SIDE) : LEAST_SIDE;
}

const PICTURE_ADDRESS = /^(blob:|data:image\/)[^"'<>\s]*$/;

/** A document of page pictures, in which every page says what paper it needs. */
export function printSheetHtml({ sheets, pageSheet }: PrintSheets, addresses: readonly string[]): string {
  const rules = sheets.map(
    ({ w, h, name }) =>
      `@page ${name} { size: ${w}pt ${h}pt; margin: 0 }\n.${name} { page: ${name}; width: ${w}pt; height: ${h}pt }`,
  );
  const blocks = pageSheet.map((sheet, page) => {
    const address = addresses[page] ?? "";
    const picture = PICTURE_ADDRESS.test(address) ? address : "";
    return `<div class="sheet ${sheets[sheet].name}"><img src="${picture}" alt=""></div>`;
  });
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<title>Print</title>
<style>
@page { margin: 0 }
html, body { margin: 0; padding: 0; background: #fff }
.sheet { break-after: page; overflow: hidden }
.sheet:last-child { break-after: auto }
.sheet img { display: block; width: 100%; height: 100% }
${rules.join("\n")}
</style>
</head>
<body>
${blocks.join("\n")}
</body>
</html>`;
}

/** The paper of a poster, turned as its first page lies. */
export function posterSheet(paper: PaperSize["id"], [first]: readonly Size[]): Size {
  const size = PAPER_SIZES.find(({ id }) => id === paper) ?? PAPER_SIZES.find(({ id }) => id === "A4")!;
  return orient(size, first && first.width > first.height ? "landscape" : "portrait");
}

/** How many sheets of paper these pages take as posters. */
export function posterSheetCount(pages: readonly Size[], paper: PaperSize["id"], scale: number): number {
  const sheet = posterSheet(paper, pages);
  const counts = pages.map(
    ({ width, height }) => tilesAlong(width * scale, sheet.width) * tilesAlong(height * scale, sheet.height),
  );
  return counts.reduce((total, count) => total + count, 0);
}
