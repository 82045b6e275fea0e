import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { ChainPurpose, ParsedCertificate, RevocationFetch } from "../certificates/certificate";
import { holderNames } from "../certificates/certificateNames";
import { checkChain } from "../certificates/checkChain";
import { readableCertificates } from "../certificates/parseCertificate";
import { TrustStore } from "../certificates/trustStore";
import { findSignerCertificate } from "../cms/checkSigner";
import { CMS } from "../cms/identifiers";
import { parseSignedData } from "../cms/signedData";
import { scanSignatureObjects, validByteRange } from "../verification/revisions/scanSignatures";
import type { SignatureEntry } from "../verification/revisions/signaturesAndChanges";
import { add, collectValidation } from "./collectValidation";
import { readDss, type ValidationLists } from "./readDss";
import { writeDss } from "./writeDss";

export type LtvErrorCode = "unreadable" | "encrypted" | "certified";

const MESSAGES: Readonly<Record<LtvErrorCode, string>> = {
  unreadable: "This PDF could not be read",
  encrypted: "Encrypted PDFs cannot take validation data here",
  certified: "This file is certified with no changes allowed, so nothing can be added to it",
};

/** Why a file takes no validation data. The message is a sentence for the person. */
export class LtvError extends Error {
  override readonly name = "LtvError";

  constructor(readonly code: LtvErrorCode) {
    super(MESSAGES[code]);
  }
}

export interface ValidationOptions {
  /** Present only where servers may be asked. */
  readonly fetch?: RevocationFetch;
  /** The full names of the fields whose signatures are covered; all when absent. */
  readonly fields?: readonly string[];
  readonly at?: number;
  /** Answers that are at hand already. */
  readonly known?: ValidationLists;
  /** How an encrypted file is read and written. */
  readonly encrypted?: {
    readonly unlock: (bytes: Uint8Array) => Uint8Array | null | Promise<Uint8Array | null>;
    /** Takes the plain copy, and the same with the update; gives the encrypted file. */
    readonly lockUpdate: (plain: Uint8Array, updated: Uint8Array) => Uint8Array | Promise<Uint8Array>;
  };
}

export interface CoveredSignature {
  readonly field: string;
  /** How many certificates have an answer. */
  readonly covered: number;
  /** The names of those that have none. */
  readonly missing: readonly string[];
  /** The names of those that were revoked. */
  readonly revoked: readonly string[];
}

export interface AddedValidation {
  readonly bytes: Uint8Array;
  /** False when there was nothing to add. */
  readonly written: boolean;
  readonly signatures: readonly CoveredSignature[];
}

/** Adds to a signed file what its signatures can be checked with later. Throws an `LtvError` for a file that takes none. */
export async function addValidationData(bytes: Uint8Array, options: ValidationOptions = {}): Promise<AddedValidation> {
  const { plain, objects } = await openPlain(bytes, options);
  const { signatures } = scanSignatureObjects(objects, plain, plain === bytes ? undefined : bytes);
  if (signatures.some(({ docMdp }) => docMdp === 1)) throw new LtvError("certified");
  const { at = Date.now(), fetch, fields, known: given } = options;
  const store = readDss(objects);
  const all = (kind: keyof ValidationLists) => [...store[kind], ...(given?.[kind] ?? [])];
  const known = { certs: all("certs"), crls: all("crls"), ocsps: all("ocsps") };
  const records: { contents: Uint8Array; entry: ValidationLists }[] = [];
  const report: CoveredSignature[] = [];
  for (const signature of signatures) {
    const { contents, byteRange, field, name } = signature;
    if (!contents || !validByteRange(byteRange, bytes.length) || (fields && !fields.includes(field))) continue;
    const paths = await signerPaths(signature, contents, readableCertificates(known.certs), at);
    if (paths.length === 0) {
      report.push({ field, covered: 0, missing: [name ?? field], revoked: [] });
      continue;
    }
    const entry = { certs: [] as Uint8Array[], crls: [] as Uint8Array[], ocsps: [] as Uint8Array[] };
    const answered: ParsedCertificate[] = [];
    const unanswered: ParsedCertificate[] = [];
    const revoked: ParsedCertificate[] = [];
    for (const path of paths) {
      const found = await collectValidation(path, { fetch, at, existing: known });
      for (const kind of ["certs", "crls", "ocsps"] as const) {
        for (const der of found[kind]) {
          add(entry[kind], der);
          add(known[kind], der);
        }
      }
      answered.push(...found.covered);
      unanswered.push(...found.missing);
      revoked.push(...found.revoked);
    }
    records.push({ contents, entry });
    report.push({ field, covered: answered.length, missing: holderNames(unanswered), revoked: holderNames(revoked) });
  }
  const updated = await writeDss(plain, { ...known, signatures: records });
  if (updated === plain) return { bytes, written: false, signatures: report };
  const written = options.encrypted && plain !== bytes ? await options.encrypted.lockUpdate(plain, updated) : updated;
  return { bytes: written, written: true, signatures: report };
}

async function openPlain(
  bytes: Uint8Array,
  { encrypted }: ValidationOptions,
): Promise<{ plain: Uint8Array; objects: PdfObjects }> {
  const objects = PdfObjects.open(bytes);
  if (!objects.dict(objects.trailer?.entries.get("Root"))) throw new LtvError("unreadable");
  if (!objects.encrypted) return { plain: bytes, objects };
  const plain = await encrypted?.unlock(bytes);
  if (!plain) throw new LtvError("encrypted");
  return { plain, objects: PdfObjects.open(plain) };
}

/** The path of the signer, and that of the authority that stamped its time. Empty when the signer isn't to be found. */
async function signerPaths(
  { type }: SignatureEntry,
  contents: Uint8Array,
  stored: readonly ParsedCertificate[],
  at: number,
): Promise<(readonly ParsedCertificate[])[]> {
  const isStamp = type === "DocTimeStamp";
  const signer = await pathIn(contents, stored, at, isStamp ? "timeStamping" : "documentSigning");
  if (!signer) return [];
  const authority = signer.token && (await pathIn(signer.token, stored, at, "timeStamping"));
  return authority ? [signer.path, authority.path] : [signer.path];
}

async function pathIn(message: Uint8Array, stored: readonly ParsedCertificate[], at: number, purpose: ChainPurpose) {
  try {
    const { certificates, signers } = parseSignedData(message);
    const pool = [...certificates, ...stored];
    const certificate = signers[0] && findSignerCertificate(signers[0].sid, pool);
    if (!certificate) return null;
    const { path } = await checkChain(certificate, pool, new TrustStore(), at, purpose);
    return { path, token: signers[0]!.unsignedAttrs.get(CMS.timestampToken)?.[0]?.bytes ?? null };
  } catch {
    return null; // a signature that can't be read is reported as not covered
  }
}
