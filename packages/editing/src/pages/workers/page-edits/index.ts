/** `./requests` runs the same jobs and reads in the page: it is loaded only when that is needed. */
export type * from "./messages";
export type { PageEditResult } from "./requests";
export { BIG_FILE_BYTES } from "./workerBytes";
