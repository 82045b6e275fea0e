/*
 * Runs CMS signatures through both directions against OpenSSL. Stored signature files go through
 * `parseSignedData` and `checkSigner`, once as they are and once with a single bit changed in the
 * content or the signature. In the other direction `buildSignedData` signs the same content, and
 * the `openssl` command has to accept the result.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { digest } from "../keys/provider/digests";
import { importSigningKey, keySigner } from "../keys/provider/signingKeys";
import { authorityFile, certificateOf } from "../test-files/authority";
import { buildSignedData } from "./buildSignedData";
import { checkSigner } from "./checkSigner";
import { parseSignedData } from "./signedData";

const content = authorityFile("content");
/**
 * Flips one bit of the fifth byte, so the length stays and only the digest can tell the two apart.
 */
const changed = content.map((byte, index) => (index === 4 ? byte ^ 32 : byte));

test.each([
  ["rsa", "valid", "SHA-256"],
  ["rsaSha1", "valid", "SHA-1"],
  ["rsaKeyId", "valid", "SHA-256"],
  ["rsaNoAttributes", "valid", "SHA-256"],
  ["rsaPss", "valid", "SHA-384"],
  ["rsaStreamed", "valid", "SHA-256"],
  ["pss", "valid", "SHA-256"],
  ["p256", "valid", "SHA-256"],
  ["p384", "valid", "SHA-384"],
  ["p521", "valid", "SHA-512"],
  ["brainpool", "unsupported", "SHA-256"],
] as const)("a signature that OpenSSL made (%s) is %s", async (name, verdict, digestName) => {
  const signature = authorityFile(`${name}.p7s`);
  // A hundred zero bytes after the signature must not disturb the parser.
  const padded = new Uint8Array([...signature, ...new Uint8Array(100)]);
  const signedData = parseSignedData(padded);
  const [signer] = signedData.signers;
  const check = await checkSigner(signedData, signer!, content);
  expect(check).toMatchObject({ signature: verdict, digest: digestName, digestMatches: true });
  // Only `digestMatches` is asked for here: where there are signed attributes, the signature
  // covers those and not the content, so its own verdict stays valid.
  expect((await checkSigner(signedData, signer!, changed)).digestMatches).toBe(false);
  if (verdict === "unsupported") return;
  // The spread makes a new signer, so the parsed one keeps its signature.
  const forged = { ...signer!, signature: signer!.signature.map((byte, index) => (index === 20 ? byte ^ 1 : byte)) };
  expect((await checkSigner(signedData, forged, content)).signature).toBe("invalid");
});

test("a signature without its certificate can't be checked", async () => {
  // Puts a certificate that isn't the signer's in place of the embedded ones, so the signer's own
  // can only come from the extra certificates.
  const signedData = { ...parseSignedData(authorityFile("rsa.p7s")), certificates: [certificateOf("office")] };
  const check = await checkSigner(signedData, signedData.signers[0]!, content);
  expect(check).toMatchObject({ certificate: null, signature: "unsupported" });
  const helped = await checkSigner(signedData, signedData.signers[0]!, content, [certificateOf("rsa")]);
  expect(helped.signature).toBe("valid");
});

test("anything else is no signature", () => {
  // A certificate is well-formed DER too, but its first element is a SEQUENCE and not an object
  // identifier.
  expect(() => parseSignedData(certificateOf("rsa").der)).toThrow("Not a CMS signed data");
});

/**
 * `spawnSync` doesn't throw for a missing program; its status is then null, and the tests below
 * are skipped.
 */
const hasOpenssl = spawnSync("openssl", ["version"]).status === 0;

test.skipIf(!hasOpenssl).each([
  ["rsa", "SHA-256"],
  ["rsa", "SHA-1"],
  ["rsa", "SHA-512"],
  ["p256", "SHA-256"],
  ["p384", "SHA-384"],
  ["p521", "SHA-512"],
] as const)("OpenSSL accepts what we sign (%s, %s)", async (name, digestName) => {
  const signer = keySigner(await importSigningKey(authorityFile(`${name}.key`), digestName));
  // The content digest has to be made with the signer's digest, since that is the algorithm the
  // message names.
  const signature = await buildSignedData({
    certificate: certificateOf(name),
    chain: [certificateOf("office")],
    signer,
    contentDigest: await digest(signer.digest, content),
    signingTime: Date.UTC(2027, 0, 1),
  });
  const folder = mkdtempSync(join(tmpdir(), "cms-"));
  try {
    writeFileSync(join(folder, "signature"), signature);
    writeFileSync(join(folder, "content"), content);
    const root = Buffer.from(certificateOf("root").der).toString("base64");
    writeFileSync(
      join(folder, "root"),
      `-----BEGIN CERTIFICATE-----\n${root.replace(/.{64}/g, "$&\n")}\n-----END CERTIFICATE-----\n`,
    );
    // `-cades` demands the signing certificate attribute, and `-binary` keeps line ends as they
    // are. The string is split at spaces, so the files go by bare names within `cwd`.
    const options = "cms -verify -cades -binary -purpose any -inform DER -in signature -content content -CAfile root";
    // A non-zero exit throws and so fails the test; on success OpenSSL prints the content it
    // verified.
    const verified = execFileSync("openssl", options.split(" "), { cwd: folder, stdio: "pipe" });
    expect(new Uint8Array(verified)).toEqual(content);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
