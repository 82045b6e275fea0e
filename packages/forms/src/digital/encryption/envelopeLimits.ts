/** The object identifiers that files encrypted for certificates are read and written with. */
export const PUBSEC_OID = {
  data: "1.2.840.113549.1.7.1",
  envelopedData: "1.2.840.113549.1.7.3",
  rsaEncryption: "1.2.840.113549.1.1.1",
  rsaesOaep: "1.2.840.113549.1.1.7",
  mgf1: "1.2.840.113549.1.1.8",
  sha1: "1.3.14.3.2.26",
  sha256: "2.16.840.1.101.3.4.2.1",
  aes128Cbc: "2.16.840.1.101.3.4.1.2",
  aes192Cbc: "2.16.840.1.101.3.4.1.22",
  aes256Cbc: "2.16.840.1.101.3.4.1.42",
} as const;

/** What a hostile file's list of recipients may make us do. An envelope is what one group of recipients opens. */
export const PUBSEC_LIMITS = {
  maxEnvelopes: 256,
  maxEnvelopeBytes: 262_144,
  maxTotalBytes: 4_194_304,
  maxRecipientsPerEnvelope: 1024,
  /** Of one encryption that we make. */
  maxRecipients: 256,
  /** Of an RSA key. */
  maxModulusBits: 8192,
} as const;
