/*
 * Exchanges envelopes with the OpenSSL command line in both directions, so that reader and writer
 * are checked against another implementation and not just against each other. The setup makes keys
 * and certificates once for the whole group, and the tests then share them. A last test fixes
 * which envelope counts when a list holds several. Without OpenSSL only the key-wrapping example
 * runs.
 */
import { hexToBytes } from "@noble/hashes/utils.js";
import { hexText } from "@quorvel/core/hexText";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { parseCertificate } from "../../certificates/parseCertificate";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { hasOpenssl, Openssl } from "../../test-files/openssl";
import { aesKeyUnwrap, aesKeyWrap } from "../key-agreement/derivation";
import { type EnvelopeStyle, makeEnvelope } from "../recipient-encryption/makeEnvelope";
import { openRecipientEnvelopes } from "./openEnvelopes";

const seed = hexToBytes("00112233445566778899aabbccddeeff00112233");
/**
 * The seed of 20 bytes and then the permissions as four bytes, highest first: fffff0c4 is -3900 as
 * a signed 32-bit number.
 */
const content = hexToBytes(`${hexText(seed)}fffff0c4`);

const idOf = (name: "rsa" | "p256" | "p384" | "p521" | "office") => ({
  certificate: certificateOf(name),
  privateKey: authorityFile(`${name}.key`),
});

test("a key is wrapped as the published example tells", () => {
  const wrapping = hexToBytes("000102030405060708090a0b0c0d0e0f");
  const wrapped = aesKeyWrap(wrapping, hexToBytes("00112233445566778899aabbccddeeff"));
  expect(hexText(wrapped)).toBe("1fa68b0a8112b447aef34bd8fb5a7b829d3e862371d2cfe5");
  // Wrapping adds 8 bytes of check value, 16 becoming 24, so a single changed bit is noticed and
  // unwrapping gives null.
  wrapped[9]! ^= 1;
  expect(aesKeyUnwrap(wrapping, wrapped)).toBeNull();
});

describe.runIf(hasOpenssl)("with OpenSSL", () => {
  // Set in the setup hook, because the body of this group is run to collect tests even where they
  // are skipped.
  let openssl: Openssl;
  const der = (file: string) => openssl.run("x509", "-in", file, "-outform", "DER");
  beforeAll(() => {
    openssl = new Openssl().person("rsa").person("p256").person("p384").person("p521").person("office");
    openssl.write("content", content);
    // These keys can only agree on secrets and can't sign a request. The request is therefore
    // signed with the RSA key, and the curve's public key is put in its place when the certificate
    // is issued.
    for (const curve of ["X25519", "X448"]) {
      openssl.run("genpkey", "-algorithm", curve, "-out", `${curve}.key`);
      openssl.run("pkey", "-in", `${curve}.key`, "-pubout", "-out", `${curve}.pub`);
      openssl.run("req", "-new", "-key", "rsa.key", "-subj", `/CN=${curve}`, "-out", "request");
      const signing = ["-CA", "office.pem", "-CAkey", "office.key", "-CAcreateserial", "-force_pubkey", `${curve}.pub`];
      openssl.run("x509", "-req", "-in", "request", ...signing, "-out", `${curve}.pem`);
    }
  });
  afterAll(() => openssl.close());

  // The binary flag keeps OpenSSL from converting line ends in the content. Further options follow
  // the recipient, since a key option applies to the certificate before it.
  const encrypt = (recipient: string, ...options: string[]) =>
    openssl.run("cms", "-encrypt", "-binary", "-in", "content", "-outform", "DER", "-recip", recipient, ...options);

  test.each([
    ["rsa", "-aes256"],
    ["rsa", "-aes128", "-keyid"],
    ["rsa", "-aes192", "-keyopt", "rsa_padding_mode:oaep"],
    ["rsa", "-des3"],
    ["p256", "-aes256"],
    ["p384", "-aes128", "-keyid"],
    ["p521", "-aes192", "-keyopt", "ecdh_kdf_md:sha384"],
  ] as const)("its envelope for %s %s opens", async (name, ...options) => {
    const envelope = encrypt(`${name}.pem`, ...options);
    expect(await openRecipientEnvelopes([envelope], idOf(name))).toEqual({ seed, p: -3900 });
    expect(await openRecipientEnvelopes([envelope], idOf("office"))).toBeNull();
    // The certificate is named in the envelope but the key belongs to somebody else. That must end
    // in null, not in an error or a wrong seed.
    const wrongKey = { ...idOf(name), privateKey: idOf("office").privateKey };
    expect(await openRecipientEnvelopes([envelope], wrongKey)).toBeNull();
  });

  const style: EnvelopeStyle = {
    keyTransport: "rsa-pkcs1",
    allowEcdh: true,
    allowXdh: true,
    xdhKdf: "x963",
    recipientId: "issuer",
  };

  // The second case changes both the RSA padding and the way recipients are identified. One
  // envelope serves all four certificates, so RSA and elliptic-curve entries are tested side by
  // side.
  test.each([{}, { keyTransport: "rsa-oaep", recipientId: "key-id" }] as const)(
    "it opens our envelopes, %j",
    async (chosen) => {
      const names = ["rsa", "p256", "p384", "p521"];
      const certificates = names.map((name) => parseCertificate(der(`${name}.pem`)));
      const envelope = await makeEnvelope(seed, -3900, certificates, { ...style, ...chosen }, secureRandom);
      openssl.write("envelope", envelope);
      for (const name of names) {
        const reading = ["cms", "-decrypt", "-inform", "DER", "-in", "envelope", "-recip", `${name}.pem`];
        // The name is passed as a message, so a failure tells which recipient couldn't read the
        // envelope.
        expect(openssl.run(...reading, "-inkey", `${name}.key`, "-binary"), name).toEqual(content);
      }
    },
  );

  // OpenSSL makes these keys, but no envelopes for them.
  test.each(["X25519", "X448"])("%s keys open our envelopes", async (curve) => {
    const id = {
      certificate: parseCertificate(der(`${curve}.pem`)),
      privateKey: openssl.run("pkcs8", "-topk8", "-nocrypt", "-in", `${curve}.key`, "-outform", "DER"),
    };
    // The reader isn't told which derivation was used and has to find it in the envelope.
    for (const xdhKdf of ["x963", "hkdf"] as const) {
      const envelope = await makeEnvelope(seed, -3900, [id.certificate], { ...style, xdhKdf }, secureRandom);
      expect(await openRecipientEnvelopes([envelope], id)).toEqual({ seed, p: -3900 });
    }
  });

  test("the first envelope for a certificate decides", async () => {
    const good = encrypt("rsa.pem", "-aes256");
    const broken = good.slice();
    // In CBC, a bit changed in one block flips the same bit in the next. The 24 bytes of content
    // end in eight padding bytes of 8, so the last one becomes 9 and the padding is refused for
    // certain.
    broken[broken.length - 17]! ^= 1; // a changed last block would be random, and once in a while end as it should
    const open = (...list: Uint8Array[]) => openRecipientEnvelopes(list, idOf("rsa"));
    // An unreadable envelope and one for somebody else are passed over.
    expect(await open(Uint8Array.of(9), encrypt("office.pem", "-aes256"), good)).toEqual({ seed, p: -3900 });
    // Once an envelope names the certificate, its failure is final, and the good one behind it
    // isn't tried.
    expect(await open(broken, good)).toBeNull();
    expect(await open(new Uint8Array(), good)).toBeNull();
    // One more than the 256 envelopes allowed, so nothing is opened although all of them are good.
    expect(await open(...Array<Uint8Array>(257).fill(good))).toBeNull();
    const unusable = { ...idOf("rsa"), privateKey: authorityFile("brainpool.key") };
    // A key of a kind that can't be used is reported with a reason, which sets it apart from the
    // null for no match.
    expect(await openRecipientEnvelopes([good], unusable)).toHaveProperty("unsupported");
  });
});
