/*
 * Lets a signing run use keys that are reached by thumbprint through `KeyAccess`. `signInMain`
 * gives `runSign` a function that looks up a signer; that signer holds the parsed certificates,
 * and asks `KeyAccess` for a signature each time it is given data.
 */
import type { LockUpdate, SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import { parseCertificate, readableCertificates } from "@quorvel/forms/digital/certificates/parseCertificate";
import { EC_PUBLIC_KEY, signatureAlgorithmFor } from "@quorvel/forms/digital/keys/provider/algorithms";
import { derEcSignature } from "@quorvel/forms/digital/keys/provider/signingKeys";
import { runSign, type SignDeps, type StoreSigner } from "@quorvel/forms/digital/signing/core/runSign";

/** A signature over SHA-256: RSASSA-PKCS1-v1_5, or ECDSA as r followed by s. */
export interface StoreSignature {
  readonly kind: "rsa" | "ec";
  readonly signature: Uint8Array;
}

/** Keys that stay where they are, each by the thumbprint of its certificate. Certificates are DER. */
export interface KeyAccess {
  certificate(thumbprint: string): Promise<Uint8Array>;
  chain(thumbprint: string): Promise<readonly Uint8Array[]>;
  sign(thumbprint: string, data: Uint8Array): Promise<StoreSignature>;
}

export type ServerAccess = Pick<SignDeps, "fetchTsa" | "revocationFetch">;

/** Signs a checked request. An encrypted drawing takes `lockUpdate`. */
export function signInMain(
  request: SignRequest,
  keys: KeyAccess,
  servers: ServerAccess,
  lockUpdate?: LockUpdate,
): Promise<SignResult> {
  // Nothing is fetched here: certificate and chain are asked for when this function is called with
  // a thumbprint.
  const storeSigner = (thumbprint: string) => signerOf(thumbprint, keys);
  // Without a `lockUpdate` the spread adds nothing, so the property is absent, not present as
  // undefined.
  return runSign(request, { ...servers, storeSigner, ...(lockUpdate && { lockUpdate }) });
}

async function signerOf(thumbprint: string, keys: KeyAccess): Promise<StoreSigner> {
  const certificate = parseCertificate(await keys.certificate(thumbprint));
  const chain = readableCertificates(await keys.chain(thumbprint));
  // Every key algorithm other than EC counts as RSA here.
  const expected = certificate.keyAlgorithm.oid === EC_PUBLIC_KEY ? "ec" : "rsa";
  const sign = async (data: Uint8Array) => {
    const { kind, signature } = await keys.sign(thumbprint, data);
    // The algorithm below is settled from the certificate before any signature exists, so a
    // signature of the other kind would be announced under the wrong name.
    if (kind !== expected) throw new Error("The key does not belong to the certificate");
    // ECDSA arrives as r followed by s and leaves as DER; an RSA signature is passed on as it is.
    return kind === "ec" ? derEcSignature(signature) : signature;
  };
  const signatureAlgorithm = signatureAlgorithmFor(expected, "SHA-256");
  return { certificate, chain, signer: { kind: expected, digest: "SHA-256", signatureAlgorithm, sign } };
}
