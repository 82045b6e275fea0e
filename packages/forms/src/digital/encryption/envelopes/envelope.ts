import { child, type DerNode, expect, isContext, isUniversal, readOid, TAG } from "../../asn1/derReader";
import { PUBSEC_LIMITS, PUBSEC_OID } from "../envelopeLimits";
import { ECDH_LIMITS } from "../key-agreement/unwrapKeyAgree";

/** What one group of recipients opens. */
export interface Envelope {
  /** DER certificates of who made the envelope. */
  readonly originators: readonly Uint8Array[];
  /** One entry for each recipient, or for several whose keys are agreed on. */
  readonly entries: readonly DerNode[];
  readonly content: DerNode;
}

/** Reads a ContentInfo. Null for one of another kind, or with more entries than are looked at. */
export function readEnvelope(info: DerNode): Envelope | null {
  if (readOid(child(info, 0, "content type")) !== PUBSEC_OID.envelopedData) return null;
  const { children } = child(child(info, 1, "content"), 0, "enveloped data");
  const originator = isContext(children[1], 0) ? children[1] : null;
  const next = originator ? 2 : 1;
  const entries = expect(children[next], TAG.SET, "recipients").children;
  if (entries.length > PUBSEC_LIMITS.maxRecipientsPerEnvelope) return null;
  const certificates = originator?.children.find((part) => isContext(part, 0))?.children ?? [];
  return {
    originators: certificates.map(({ bytes }) => bytes),
    entries,
    content: expect(children[next + 1], TAG.SEQUENCE, "encrypted content"),
  };
}

/** The recipients of an entry whose keys are agreed on; none for an entry of another kind. */
export function agreedRecipients(entry: DerNode): readonly DerNode[] {
  if (!isContext(entry, 1)) return [];
  // Keying material may stand before the algorithm.
  const list = entry.children[isContext(entry.children[2], 1) ? 4 : 3];
  const recipients = isUniversal(list, TAG.SEQUENCE) ? list.children : [];
  return recipients.length > ECDH_LIMITS.maxRecipientKeys ? [] : recipients;
}
