/*
 * Lists the recipients of a file from the identifiers that stand unencrypted in its envelopes. The
 * envelopes are returned next to the names, so a caller can first look for an identity and then
 * open the same bytes. One that can't be parsed adds nobody and doesn't stop the others.
 */
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { type DerNode, isUniversal, parseDer, TAG } from "../../asn1/derReader";
import { agreedRecipients, readEnvelope } from "../envelopes/envelope";
import { type ListedRecipient, readRecipientId } from "../identities";
import { readPubsecHandler } from "./pubsecHandler";

export type RecipientListing =
  | { readonly envelopes: readonly Uint8Array[]; readonly recipients: readonly ListedRecipient[] }
  | { readonly reason: string };

const MAX_LISTED = 4096;

/** Whom a file is encrypted for. This takes no key. */
export function readRecipients(bytes: Uint8Array): RecipientListing {
  const handler = readPubsecHandler(PdfObjects.open(bytes));
  if (typeof handler === "string") return { reason: handler };
  const { envelopes } = handler;
  const recipients: ListedRecipient[] = [];
  for (const envelope of envelopes) {
    // Checked between envelopes only, so the last one read may overshoot; the slice at the end
    // cuts the list to size.
    if (recipients.length >= MAX_LISTED) break;
    recipients.push(...envelopeRecipients(envelope));
  }
  return { envelopes, recipients: recipients.slice(0, MAX_LISTED) };
}

/** The recipients of one envelope; none for one that can't be read. */
function envelopeRecipients(envelope: Uint8Array): ListedRecipient[] {
  try {
    const entries = readEnvelope(parseDer(envelope))?.entries ?? [];
    // Identifiers that can't be read drop out one by one.
    return entries.flatMap(identifiers).flatMap((identifier) => readRecipientId(identifier) ?? []);
  } catch {
    return [];
  }
}

function identifiers(entry: DerNode): (DerNode | undefined)[] {
  // A plain sequence names one recipient, after its version. An entry with agreed keys may name
  // several.
  if (isUniversal(entry, TAG.SEQUENCE)) return [entry.children[1]];
  return agreedRecipients(entry).map(({ children }) => children[0]);
}
