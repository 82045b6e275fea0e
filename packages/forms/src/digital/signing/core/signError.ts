export type SignErrorCode = "encrypted" | "signed" | "field" | "key" | "space";

/** Why a file can't be signed. The message is a sentence for the person. */
export class SignError extends Error {
  override readonly name = "SignError";

  constructor(
    message: string,
    readonly code: SignErrorCode,
  ) {
    super(message);
  }
}
