import { viewBytes } from "@quorvel/core/bytes";
import { sha256 } from "@quorvel/pdf/security/ciphers/hashes";

const ENCODER = new TextEncoder();

/** Tells texts apart in few characters, a to z and 0 to 9 only. */
export function shortHash(text: string): string {
  const digest = sha256(ENCODER.encode(text));
  return viewBytes(digest).getBigUint64(0).toString(36);
}
