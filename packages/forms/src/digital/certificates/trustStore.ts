import { base64ToBytes, bytesToBase64 } from "@quorvel/core/bytes";
import type { ParsedCertificate } from "./certificate";
import { readableCertificates } from "./parseCertificate";
import { readCertificates } from "./readCertificates";

const MAX_STORED = 500;
const MAX_STORED_CHARACTERS = 200_000;

/** The certificates that the person trusts. Two are the same only when all their bytes are. */
export class TrustStore {
  readonly #certificates = new Map<string, ParsedCertificate>();

  /** Reads what `toJSON` gave. Whatever else it is given, it takes what it can. */
  static fromJSON(value: unknown): TrustStore {
    const store = new TrustStore();
    for (const text of Array.isArray(value) ? value.slice(0, MAX_STORED) : []) {
      if (typeof text !== "string" || text.length > MAX_STORED_CHARACTERS) continue;
      for (const certificate of readableCertificates(decoded(text))) store.add(certificate);
    }
    return store;
  }

  get size(): number {
    return this.#certificates.size;
  }

  all(): ParsedCertificate[] {
    return [...this.#certificates.values()];
  }

  has({ der }: ParsedCertificate): boolean {
    return this.#certificates.has(bytesToBase64(der));
  }

  /** False when it is there already. */
  add(certificate: ParsedCertificate): boolean {
    if (this.has(certificate)) return false;
    this.#certificates.set(bytesToBase64(certificate.der), certificate);
    return true;
  }

  /** Adds every certificate of a file and tells how many were new. Throws for a file that can't be read. */
  addFile(bytes: Uint8Array): number {
    return readCertificates(bytes).filter((certificate) => this.add(certificate)).length;
  }

  remove({ der }: ParsedCertificate): void {
    this.#certificates.delete(bytesToBase64(der));
  }

  /** The DER of each certificate as Base64. */
  toJSON(): string[] {
    return [...this.#certificates.keys()];
  }
}

function decoded(text: string): Uint8Array[] {
  try {
    return [base64ToBytes(text)];
  } catch {
    return []; // no Base64: an entry that can't be read
  }
}
