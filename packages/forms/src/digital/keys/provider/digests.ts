import type { DigestName } from "./algorithms";
import { own } from "./providerBytes";

/** Pages that came without https have no provider. */
export function provider(): SubtleCrypto {
  const subtle: SubtleCrypto | undefined = crypto.subtle;
  if (!subtle) throw new Error("Web Crypto is not available here");
  return subtle;
}

/** The provider takes its own copy at once, so nothing is copied here unless the memory is shared. */
export async function digest(name: DigestName, data: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await provider().digest(name, hasOwnMemory(data) ? data : own(data)));
}

function hasOwnMemory(data: Uint8Array): data is Uint8Array<ArrayBuffer> {
  return data.buffer instanceof ArrayBuffer;
}

export async function hmac(name: DigestName, secret: Uint8Array, data: Uint8Array): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey("raw", own(secret), { name: "HMAC", hash: name }, false, ["sign"]);
  return new Uint8Array(await crypto.subtle.sign("HMAC", key, own(data)));
}

export interface Pbkdf2Options {
  /** Of the HMAC that it is built from. */
  readonly digest: DigestName;
  readonly salt: Uint8Array;
  readonly iterations: number;
  /** In bytes. */
  readonly length: number;
}

export async function pbkdf2(password: Uint8Array, options: Pbkdf2Options): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey("raw", own(password), "PBKDF2", false, ["deriveBits"]);
  const { digest: hash, salt, iterations, length } = options;
  const parameters = { name: "PBKDF2", hash, salt: own(salt), iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(parameters, key, length * 8));
}
