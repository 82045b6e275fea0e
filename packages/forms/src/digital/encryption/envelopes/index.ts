/** The envelopes that hold the key of a file that is encrypted for certificates. */
export { agreedRecipients, readEnvelope } from "./envelope";
export {
  type EnvelopeContent,
  type OpenedEnvelopes,
  type OpeningId,
  openEnvelope,
  openRecipientEnvelopes,
  openWithId,
} from "./openEnvelopes";
