export type Pkcs12ErrorCode = "format" | "unsupported" | "password" | "no-key";

/** Why a certificate file can't be used. The message is a sentence for the person. */
export class Pkcs12Error extends Error {
  override readonly name = "Pkcs12Error";

  constructor(
    message: string,
    readonly code: Pkcs12ErrorCode,
  ) {
    super(message);
  }
}
