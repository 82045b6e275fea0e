export const SET_FILE_EXTENSION = ".qpset";
export const SET_FILE_FORMAT = "quorvel-set";
/** What the reader accepts, in UTF-8 bytes. */
export const SET_FILE_MAX_BYTES = 524288;
export const SET_MAX_ENTRIES = 200;
/** The most pages a drawing of a set may have. */
export const SET_MAX_PAGES = 10000;

/** The value when it is a whole number from 1 to `max`. */
export function intInRange(value: unknown, max: number): number | undefined {
  return typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= max ? value : undefined;
}
