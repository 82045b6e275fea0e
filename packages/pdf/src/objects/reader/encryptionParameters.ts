import type { CryptMethod } from "../../security/standard-handler/cryptMethod";

/** What a file's Encrypt dictionary and the first string of its trailer's ID say about its encryption. */
export interface EncryptionParameters {
  readonly filter: string | null;
  readonly v: number;
  readonly r: number;
  /** In bits, as stored. */
  readonly length: number | null;
  readonly o: Uint8Array | null;
  readonly u: Uint8Array | null;
  readonly oe: Uint8Array | null;
  readonly ue: Uint8Array | null;
  /** The encrypted copy of the permissions that revisions 5 and 6 carry. */
  readonly perms?: Uint8Array | null;
  readonly p: number;
  readonly encryptMetadata: boolean;
  /** Null when V is below 4. */
  readonly stmMethod: CryptMethod | null;
  readonly strMethod: CryptMethod | null;
  /** The length that the crypt filters give, the strings' filter before the streams'. */
  readonly cfLength: number | null;
  readonly id: Uint8Array;
}
