/** What neighbouring sheets of a poster share, in points. */
export const USUAL_OVERLAP = 18;
/** Keeps a page that just fits from taking another row of sheets. */
const ROUNDING = 1e-9;

/** How many sheets a page takes along one side of it, which is that long on the poster. */
export function tilesAlong(pageSide: number, sheetSide: number, overlap = USUAL_OVERLAP): number {
  return Math.max(1, Math.ceil((pageSide - overlap) / (sheetSide - overlap) - ROUNDING));
}
