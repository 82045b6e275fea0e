/** How many markups are taken from a file, at most. */
export const MARKUP_IMPORT_LIMITS = Object.freeze({ perPage: 10_000, perFile: 100_000 });
