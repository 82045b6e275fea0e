/** How the strings or the streams of a file are encrypted. */
export type CryptMethod = "none" | "rc4" | "aes128" | "aes256";

/** What finding a file's key gives. */
export interface UnlockedKey {
  readonly key: Uint8Array;
  readonly revision: number;
  readonly streamMethod: CryptMethod;
  readonly stringMethod: CryptMethod;
  /** Which password opened the file. */
  readonly role: "user" | "owner";
  /** The bits of P. */
  readonly permissions: number;
}
