import { bytesToBase64 } from "@quorvel/core/bytes";

/** The form of Base64 that can stand in an address, without padding. */
export function urlBase64(bytes: Uint8Array): string {
  return bytesToBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}
