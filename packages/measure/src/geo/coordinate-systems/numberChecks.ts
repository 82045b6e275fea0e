/** Beyond this no coordinate of a page or of the earth is meant in earnest. */
const LARGEST_COORDINATE = 1e9;

export function areFinite(...values: readonly number[]): boolean {
  return values.every(Number.isFinite);
}

export function areBounded(...values: readonly number[]): boolean {
  return values.every((value) => Number.isFinite(value) && Math.abs(value) <= LARGEST_COORDINATE);
}

/** The longitude, or a difference of two, folded into [-180, 180). */
export function foldLongitude(degrees: number): number {
  return ((((degrees + 180) % 360) + 360) % 360) - 180;
}
