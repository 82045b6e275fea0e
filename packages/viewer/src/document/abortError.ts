/** Ends what its signal aborted. */
export class AbortError extends DOMException {
  constructor() {
    super("aborted", "AbortError");
  }
}
