/*
 * Connects the page's channels with the kept digital IDs, the Windows store and the signer. A
 * signing request is checked first, then handed to the signer together with access to keys, the
 * server rules and, for an encrypted drawing, a way to have the page encrypt the result. Keys are
 * looked for among the kept IDs before the Windows store. The other channels list and manage IDs
 * or open envelopes with a kept ID's key.
 */
import type { LockUpdate, OpenedEnvelope, SignResult } from "@quorvel/core/bridge/signing";
import { PUBSEC_LIMITS } from "@quorvel/forms/digital/encryption/envelopeLimits";
import type { KeyAccess } from "../../signer/signInMain";
import { readDevelopmentSwitches } from "../startup/developmentSwitches";
import type { Shell } from "../startup/shell";
import { DigitalIdStore } from "./digital-ids/digitalIdStore";
import { isIdRef } from "./digital-ids/idReferences";
import { LockRequests } from "./lockRequests";
import { signingServers } from "./signingServers";
import { parseSignRequest } from "./signRequest";
import { listStoreCertificates, signWithStore } from "./windowsStore";

/** Loaded when it is first needed. */
const loadSigner = () => import("../../signer");

/** Signs for the page and keeps the person's digital IDs. No answer ever holds a key, a password or an ID file. */
export function answerSigning({ host, page }: Shell): void {
  // The reader is passed as a function, so the signer is loaded when an ID file is read and not at
  // the start.
  const ids = new DigitalIdStore(host.userData, host.secrets, async (bytes, password) =>
    (await loadSigner()).readIdFile(bytes, password),
  );
  const locks = new LockRequests(page);
  const { allowsLocalAuthority } = readDevelopmentSwitches(host.packaged);
  const servers = signingServers({ allowsLocal: allowsLocalAuthority });

  /** Of the Windows store, the certificates that may sign documents. */
  const storeCertificates = async () => {
    const found = await listStoreCertificates(host.platform);
    // With nothing found there is nothing to sort out, which spares loading the signer.
    return found.length > 0 ? (await loadSigner()).signingCertificates(found) : [];
  };
  const storeCertificate = async (thumbprint: string) => {
    // Other platforms have no such store, so there the thumbprint can only have meant a kept ID.
    if (host.platform !== "win32") throw new Error("That digital ID is no longer in the list");
    const found = (await storeCertificates()).find((certificate) => certificate.thumbprint === thumbprint);
    if (found) return found;
    throw new Error("That certificate is not in the Windows certificate store, or may not sign documents");
  };
  // Each call looks the thumbprint up anew and holds on to nothing, so an ID that is removed
  // during a signing is no longer found by the next call.
  const keys: KeyAccess = {
    certificate: async (thumbprint) =>
      (await ids.find(thumbprint))?.certificate ?? (await storeCertificate(thumbprint)).der,
    // A certificate of the Windows store gets an empty chain here.
    chain: async (thumbprint) => (await ids.find(thumbprint))?.chain ?? [],
    async sign(thumbprint, data) {
      if (await ids.find(thumbprint)) return ids.sign(thumbprint, data);
      // Called for its error alone: the store is asked to sign only with a certificate that is
      // still listed and may sign documents.
      await storeCertificate(thumbprint);
      return signWithStore(thumbprint, data, host.platform);
    },
  };

  page.answer("desktop:sign-pdf", async (value, callId): Promise<SignResult> => {
    const request = parseSignRequest(value);
    if (!request) return failed("The signing request was not understood.");
    // Without a usable call ID there is no one to ask, so the signer gets an encrypted request
    // with no lock function and has to answer for that itself.
    const lockUpdate: LockUpdate | undefined =
      request.encrypted && isCallId(callId) ? (unsigned) => locks.ask(callId, unsigned) : undefined;
    try {
      // Loading stands inside the try as well, so a signer that can't be loaded gives a failed
      // result and no rejected call.
      return await (await loadSigner()).signInMain(request, keys, servers, lockUpdate);
    } catch (error) {
      return failed((error as Error).message || "The signature could not be made");
    }
  });
  page.answer("desktop:list-certificates", storeCertificates);
  page.answer("desktop:ids-list", () => ids.list());
  page.answer("desktop:ids-add", (bytes, password) => ids.add(bytes, password));
  page.answer("desktop:ids-certificate", async (reference) => (await ids.find(reference))?.certificate ?? null);
  // Anything that isn't a reference is answered with false and doesn't reach the store.
  page.answer("desktop:ids-remove", (reference) => isIdRef(reference) && ids.remove(reference));
  page.answer("desktop:ids-open-envelopes", async (reference, envelopes): Promise<OpenedEnvelope> => {
    if (!isIdRef(reference) || !areEnvelopes(envelopes)) return { ok: false, reason: "input" };
    const { openEnvelopes } = await loadSigner();
    // The key is lent to the callback and only what openEnvelopes returns leaves it. A rejection
    // ends in the same "recipient" answer as an empty result, so the page doesn't learn which it
    // was.
    const opened = await ids
      .withKey(reference, (certificate, key) => openEnvelopes(envelopes, certificate, key))
      .catch(() => null);
    return opened ?? { ok: false, reason: "recipient" };
  });
}

function failed(error: string): SignResult {
  return { ok: false, error, code: "other" };
}

/**
 * The ID becomes the key under which LockRequests waits, so its form is narrow: "call-1" passes,
 * "ABC" doesn't.
 */
function isCallId(value: unknown): value is string {
  return typeof value === "string" && /^[\da-z-]{4,64}$/.test(value);
}

/** The engine has the same bounds; this one is asked before the engine is loaded. */
function areEnvelopes(value: unknown): value is Uint8Array[] {
  const { maxEnvelopes, maxEnvelopeBytes, maxTotalBytes } = PUBSEC_LIMITS;
  if (!Array.isArray(value) || value.length < 1 || value.length > maxEnvelopes) return false;
  const isEnvelope = (item: unknown) =>
    item instanceof Uint8Array && item.length >= 1 && item.length <= maxEnvelopeBytes;
  // The sum comes second because it reads length from each item, which is sure to be a byte array
  // only after the first check.
  return value.every(isEnvelope) && value.reduce((total, { length }) => total + length, 0) <= maxTotalBytes;
}
