import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { decryptWithKey } from "@quorvel/pdf/security/document-security/unlocking";
import { type RandomSource, secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import { type EnvelopeContent, type OpeningId, openWithId } from "../envelopes/openEnvelopes";
import { type PubsecHandler, pubsecFileKey, readPubsecHandler } from "./pubsecHandler";

/** "not-recipient" also stands for whatever fails once an envelope names the ID. */
export type CertificateOpenResult =
  | { readonly status: "plain" | "not-recipient" }
  | { readonly status: "unsupported"; readonly reason: string }
  | {
      readonly status: "unlocked";
      /** A plain copy of the file. */
      readonly bytes: Uint8Array;
      readonly lock: DocumentSecurity;
      readonly permissions: number;
    };

const NOT_RECIPIENT = { status: "not-recipient" } as const;

/** Opens a file with an ID whose private key is at hand. The caller overwrites the key afterwards. */
export async function decryptWithCertificate(
  bytes: Uint8Array,
  id: OpeningId,
  random: RandomSource = secureRandom,
): Promise<CertificateOpenResult> {
  const handler = handlerOf(bytes);
  if ("status" in handler) return handler;
  const opened = await openWithId(handler.envelopes, id, random);
  if (!opened) return NOT_RECIPIENT;
  return "unsupported" in opened
    ? { status: "unsupported", reason: opened.unsupported }
    : decrypt(bytes, handler, opened);
}

/** Opens a file with what somebody else took out of its envelope. The seed is overwritten. */
export async function decryptWithSeed(
  bytes: Uint8Array,
  seed: Uint8Array,
  permissions: number,
): Promise<CertificateOpenResult> {
  try {
    const handler = handlerOf(bytes);
    return "status" in handler ? handler : await decrypt(bytes, handler, { seed, p: permissions | 0 });
  } finally {
    seed.fill(0);
  }
}

/** Gives the result instead for a file that needs no ID, or that none opens. */
function handlerOf(bytes: Uint8Array): PubsecHandler | CertificateOpenResult {
  const objects = PdfObjects.open(bytes);
  if (!objects.encrypted) return { status: "plain" };
  const handler = readPubsecHandler(objects);
  return typeof handler === "string" ? { status: "unsupported", reason: handler } : handler;
}

async function decrypt(
  bytes: Uint8Array,
  handler: PubsecHandler,
  { seed, p }: EnvelopeContent,
): Promise<CertificateOpenResult> {
  const { method, encryptStrings } = handler;
  try {
    const key = await pubsecFileKey(seed, handler);
    seed.fill(0);
    const decryptor = StandardDecryptor.fromPublicKey(key, p, method, encryptStrings ? method : "none");
    key.fill(0);
    const result = decryptWithKey(bytes, decryptor);
    if (result.status === "unlocked") return { ...result, permissions: p };
    return result.status === "unsupported" ? result : NOT_RECIPIENT;
  } catch {
    return NOT_RECIPIENT;
  }
}
