import { createHash } from "node:crypto";

const FINGERPRINT = /^(?:[0-9A-F]{2}:){31}[0-9A-F]{2}$/;
const THUMBPRINT = /^[0-9A-F]{40}$/;

/** Upper-case pairs of the SHA-256 digest of a DER certificate, joined by ":". */
export function fingerprintOf(certificate: Uint8Array): string {
  return createHash("sha256").update(certificate).digest("hex").toUpperCase().match(/../g)!.join(":");
}

/** The SHA-1 digest of a DER certificate in upper case, by which the Windows store names it too. */
export function thumbprintOf(certificate: Uint8Array): string {
  return createHash("sha1").update(certificate).digest("hex").toUpperCase();
}

export function isFingerprint(value: unknown): value is string {
  return typeof value === "string" && FINGERPRINT.test(value);
}

export function isThumbprint(value: unknown): value is string {
  return typeof value === "string" && THUMBPRINT.test(value);
}

/** Whether a value is in one of the two forms that name a digital ID. */
export function isIdRef(value: unknown): value is string {
  return isFingerprint(value) || isThumbprint(value);
}
