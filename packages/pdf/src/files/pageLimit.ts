/** No drawing has more; listing them would take minutes, and all memory there is. */
export const MAX_PAGES = 100_000;

export class TooManyPagesError extends Error {
  constructor() {
    super("The file can't be opened: it has more than 100,000 pages.");
    this.name = "TooManyPagesError";
  }
}
