import type { ParsedCertificate } from "@quorvel/forms/digital/certificates/certificate";
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";

/**
 * Readies what a check found for another thread. Certificates go as their bytes, since what was read of them consists of
 * views, and a view would take the whole file along.
 */
export function packChecks(value: unknown): unknown {
  if (value instanceof Uint8Array) return value.slice();
  if (Array.isArray(value)) return value.map(packChecks);
  if (typeof value !== "object" || value === null) return value;
  if (isCertificate(value)) return { packedCertificate: value.der.slice() };
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, packChecks(entry)]));
}

export function unpackChecks(value: unknown): unknown {
  if (value instanceof Uint8Array || typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(unpackChecks);
  if ("packedCertificate" in value) return parseCertificate(value.packedCertificate as Uint8Array);
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, unpackChecks(entry)]));
}

function isCertificate(value: object): value is ParsedCertificate {
  return "der" in value && "tbs" in value && "spki" in value;
}
