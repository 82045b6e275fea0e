/** What callers branch on. */
export type PagesErrorCode =
  /** A page number, count, position or choice lies outside what the document or the operation allows. */
  | "range"
  /** A page size or a crop is outside the limits, or a file is larger than an operation takes. */
  | "size"
  /** A deletion would take every page. */
  | "all-pages"
  /** The result would have no page. */
  | "no-pages"
  /** A file or an object that the operation needs is missing. */
  | "not-found"
  | "unreadable"
  | "encrypted"
  /** The change would invalidate a signature. */
  | "signed"
  | "cancelled";

/** Why an operation left a file as it was. The message is a whole sentence, shown to the user as it stands. */
export class PagesError extends Error {
  override readonly name = "PagesError";

  constructor(
    readonly code: PagesErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
