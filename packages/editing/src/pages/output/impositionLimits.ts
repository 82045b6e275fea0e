export const IMPOSE_LIMITS = {
  /** Of one booklet or one run of posters. */
  sheets: 1000,
  sourcePages: 4000,
  /** Poster sheets for one page. */
  tilesPerPage: 400,
  /** Of a picture that becomes a page. */
  imageBytes: 40_000_000,
  imagePixels: 100_000_000,
} as const;
