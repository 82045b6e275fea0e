/*
 * Turns a request into one call of `signPdf`, and whatever comes of it into a plain answer. First
 * the identity is opened into a certificate, its chain and either a key or something that signs; a
 * failure there is returned at once. Then the request's wishes become options and the file is
 * signed. Errors of both steps become a sentence with a failure code, and key bytes that were
 * opened are overwritten at the end.
 */
import type { SignFailureCode, SigningIdentity, SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import type { ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import { Pkcs12Error } from "../../keys/pkcs12/pkcs12Error";
import { readPkcs12 } from "../../keys/pkcs12/readPkcs12";
import type { CmsSigner } from "../../keys/provider/signingKeys";
import { TimestampError, type TimestampFetch } from "../../time-stamps/requestTimestamp";
import { SignError } from "./signError";
import { type SignOptions, signPdf } from "./signPdf";

/** A key that this code never sees, and its certificates. */
export interface StoreSigner {
  readonly certificate: ParsedCertificate;
  readonly chain: readonly ParsedCertificate[];
  readonly signer: CmsSigner;
}

/** What a host does for a signing. */
export interface SignDeps {
  readonly fetchTsa: TimestampFetch;
  readonly revocationFetch: RevocationFetch;
  readonly storeSigner?: (thumbprint: string) => Promise<StoreSigner>;
  /** Encrypts the signed file of an encrypted drawing. */
  readonly lockUpdate?: (signed: Uint8Array) => Promise<Uint8Array>;
}

type Signer = Pick<SignOptions, "certificate" | "chain" | "signer" | "privateKey">;

/** Signs as it is asked; a failure is an answer too. */
export async function runSign(request: SignRequest, deps: SignDeps): Promise<SignResult> {
  const signer = await openIdentity(request.identity, deps);
  if ("ok" in signer) return signer;
  try {
    // `signOptions` counts on this check: for an encrypted request it hands `lockUpdate` on as
    // present.
    if (request.encrypted && !deps.lockUpdate) {
      return failure("An encrypted drawing is signed with a certificate file in this window", "file");
    }
    const signed = await signPdf(request.pdf, { ...signer, ...signOptions(request, deps) });
    return {
      ok: true,
      bytes: signed.bytes,
      field: signed.field,
      audit: signed.audit!,
      validation: signed.validation ?? null,
    };
  } catch (error) {
    return signFailure(error);
  } finally {
    // Overwrites the key in place after success and failure alike, so `signPdf` has to be awaited
    // before this runs. A store signer brings no key bytes.
    signer.privateKey?.fill(0);
  }
}

function failure(error: string, code: SignFailureCode): SignResult & { ok: false } {
  return { ok: false, error, code };
}

async function openIdentity(
  identity: SigningIdentity,
  { storeSigner }: SignDeps,
): Promise<Signer | (SignResult & { ok: false })> {
  try {
    // The `await` keeps a rejection inside this `try`; a promise returned bare would get past the
    // `catch` and out of `runSign`.
    if (identity.kind === "pkcs12") return await readPkcs12(identity.bytes, identity.password);
    if (storeSigner) return await storeSigner(identity.thumbprint);
    return failure("Certificates from the computer's store need the desktop app", "key");
  } catch (error) {
    if (error instanceof Pkcs12Error && error.code === "password") return failure("Wrong password", "password");
    return failure((error as Error).message || "The certificate could not be used", "key");
  }
}

function signOptions(request: SignRequest, deps: SignDeps): Omit<SignOptions, keyof Signer> {
  const { field, appearance, certify, validation, auditPage, documentName, fonts, encrypted, before } = request;
  const [reason, location, timestampUrl] = [request.reason, request.location, request.timestampUrl].map((text) =>
    text.trim(),
  );
  // Empty wishes are left out rather than set: a reason of two spaces is trimmed to nothing and
  // dropped. An existing field takes an appearance only with a seal or a graphic, a new one takes
  // whatever is given.
  return {
    subFilter: "ETSI.CAdES.detached",
    audit: { page: auditPage, document: documentName },
    ...(field !== null && { field }),
    ...(appearance && (field === null || appearance.seal || appearance.graphic) && { appearance }),
    ...(reason && { reason }),
    ...(location && { location }),
    ...(certify && { certify }),
    ...(fonts && { fonts }),
    ...(timestampUrl && { timestampUrl, fetch: deps.fetchTsa }),
    ...(validation && { validation: { fetch: deps.revocationFetch } }),
    ...(encrypted && { lockUpdate: deps.lockUpdate!, ...(before && { lockedBefore: before }) }),
  };
}

function signFailure(error: unknown): SignResult {
  if (error instanceof TimestampError) {
    return failure(`${error.message}. Check the time stamp server address, or sign without a time stamp.`, "timestamp");
  }
  // Only "key" keeps its code; "encrypted", "signed", "field" and "space" all reach the caller as
  // "file".
  if (error instanceof SignError) return failure(error.message, error.code === "key" ? "key" : "file");
  return failure((error as Error | null)?.message || "The signature could not be made", "other");
}
