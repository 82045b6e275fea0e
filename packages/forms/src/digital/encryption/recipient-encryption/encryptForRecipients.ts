/*
 * Encrypts a PDF for certificate holders. One random seed goes into an envelope for each distinct
 * set of rights, and the file key is derived from that seed together with the finished envelopes.
 * The envelopes must therefore be complete before the key is made, and the encryption dictionary
 * has to carry the same ones in the same order. Recipients are checked first, so a refused
 * certificate stops the work before anything is drawn or encrypted.
 */
import { dictFromRecord, nameValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptCopy } from "@quorvel/pdf/security/document-security/encryptCopy";
import {
  DEFAULT_PERMISSIONS,
  type FilePermissions,
  permissionBits,
} from "@quorvel/pdf/security/password-protection/permissions";
import { storedFileId } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { drawBytes, type RandomSource, secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import type { ParsedCertificate } from "../../certificates/certificate";
import { pubsecFileKey } from "../encrypted-files/pubsecHandler";
import { PUBSEC_LIMITS } from "../envelopeLimits";
import { type EnvelopeStyle, makeEnvelope } from "./makeEnvelope";
import { RecipientError, recipientKey } from "./recipientKeys";

export interface Recipient {
  readonly certificate: ParsedCertificate;
  /** Everything is allowed when they are absent. */
  readonly permissions?: FilePermissions;
}

export interface EncryptOptions extends Partial<EnvelopeStyle> {
  readonly recipients: readonly Recipient[];
  /**
   * Serves the seed, the envelopes' keys and the file id. Key pairs that the platform generates
   * don't come from it, so a fixed source doesn't make every output repeatable.
   */
  readonly random?: RandomSource;
  /** Told which share of the file is encrypted. */
  readonly onProgress?: (share: number) => void;
}

/**
 * With these, certificates on the newer curves are refused, so xdhKdf has no effect until allowXdh
 * is set.
 */
const DEFAULT_STYLE: EnvelopeStyle = {
  keyTransport: "rsa-pkcs1",
  allowEcdh: true,
  allowXdh: false,
  xdhKdf: "x963",
  recipientId: "issuer",
};

/** A plain file encrypted so that only its recipients open it, each with their own rights. */
export async function encryptForRecipients(bytes: Uint8Array, options: EncryptOptions): Promise<Uint8Array> {
  const { recipients, random = secureRandom, onProgress, ...chosen } = options;
  const style = { ...DEFAULT_STYLE, ...chosen };
  const { maxRecipients } = PUBSEC_LIMITS;
  if (recipients.length === 0) throw new RecipientError("Add at least one recipient's certificate.");
  if (recipients.length > maxRecipients) {
    throw new RecipientError(`At most ${maxRecipients} recipients can be added.`);
  }
  // A bad certificate is found before the file is read.
  for (const { certificate } of recipients) recipientKey(certificate, style);
  const storedId = storedFileId(bytes);

  const seed = drawBytes(random, 20);
  const envelopes: Uint8Array[] = [];
  for (const [word, certificates] of groupByRights(recipients)) {
    envelopes.push(await makeEnvelope(seed, word, certificates, style, random));
  }
  const key = await pubsecFileKey(seed, { method: "aes256", keyBytes: 32, envelopes, encryptMetadata: true });
  // The seed has done its work here: a recipient gets it back from an envelope and derives the key
  // anew.
  seed.fill(0);
  const handler = StandardDecryptor.fromPublicKey(key, permissionBits(DEFAULT_PERMISSIONS), "aes256");
  key.fill(0);
  const fresh = stringValue(drawBytes(random, 16));
  // The first half of the id stays the same through a file's life and the second changes with each
  // writing. A file without an id gets the fresh value twice.
  const id = [storedId ?? fresh, fresh];
  return encryptCopy(bytes, new DocumentSecurity(handler, encryptDict(envelopes), id, true, "2.0"), random, onProgress);
}

/** Recipients with the same rights share an envelope. */
function groupByRights(recipients: readonly Recipient[]): ReadonlyMap<number, ParsedCertificate[]> {
  // A Map keeps the order of insertion. Recipients with rights A, B and A give two envelopes: the
  // first for the first and third recipient, the second for the other.
  const groups = new Map<number, ParsedCertificate[]>();
  for (const { certificate, permissions } of recipients) {
    const word = permissionWord(permissions);
    const group = groups.get(word);
    if (group) group.push(certificate);
    else groups.set(word, [certificate]);
  }
  return groups;
}

/** The second bit tells who has full access; the first is always set. */
function permissionWord(permissions = DEFAULT_PERMISSIONS): number {
  const bits = permissionBits(permissions);
  // Compares the bits, not the objects, so permissions spelled out in full that equal the defaults
  // count as full access too.
  return bits | (bits === permissionBits(DEFAULT_PERMISSIONS) ? 3 : 1);
}

/**
 * Readers derive the file key from what stands here. EncryptMetadata must agree with the value
 * given to pubsecFileKey, and Recipients with its envelopes; otherwise the key comes out different
 * and nobody can open the file.
 */
function encryptDict(envelopes: readonly Uint8Array[]): PdfDict {
  const name = "DefaultCryptFilter";
  const filter = dictFromRecord({
    Type: nameValue("CryptFilter"),
    CFM: nameValue("AESV3"),
    AuthEvent: nameValue("DocOpen"),
    Length: 256,
    Recipients: envelopes.map(stringValue),
    EncryptMetadata: true,
  });
  return dictFromRecord({
    Filter: nameValue("Adobe.PubSec"),
    SubFilter: nameValue("adbe.pkcs7.s5"),
    V: 5,
    Length: 256,
    CF: dictFromRecord({ [name]: filter }),
    StmF: nameValue(name),
    StrF: nameValue(name),
    EncryptMetadata: true,
  });
}

function stringValue(bytes: Uint8Array): PdfValue {
  return { kind: "string", bytes };
}
