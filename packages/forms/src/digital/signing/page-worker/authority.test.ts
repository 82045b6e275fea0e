/*
 * Signs with certificates from an authority that runs on OpenSSL, and compares the project's
 * judgement with OpenSSL's own. Requests go through `SigningHost` as messages, with the relay
 * leading to the local server for time stamps and revocation. All tests share that one server, so
 * a revocation made in one stays in force for the rest.
 */
import type { SignRequest } from "@quorvel/core/bridge/signing";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { parseCertificate } from "../../certificates/parseCertificate";
import { TrustStore } from "../../certificates/trustStore";
import { AuthorityServer, PASSWORD, type PersonOptions } from "../../test-files/authorityServer";
import { checkAsDrawn } from "../../test-files/checkAsDrawn";
import { hasOpenssl } from "../../test-files/openssl";
import { contract } from "../../test-files/signedFiles";
import { relayRevocationFetch } from "./relayFetches";
import { SigningHost } from "./signingHost";
import type { SigningWorkerReply } from "./signingMessages";

describe.runIf(hasOpenssl)("with an authority that OpenSSL plays", () => {
  let authority: AuthorityServer;
  const trust = new TrustStore();
  beforeAll(async () => {
    authority = await AuthorityServer.start();
    // The root exists only once the server has started, so it can't be trusted any earlier.
    trust.add(parseCertificate(authority.root));
  });
  afterAll(() => authority.close());

  async function sign(p12: Uint8Array, changes: Partial<SignRequest> = {}): Promise<Uint8Array> {
    const replies: SigningWorkerReply[] = [];
    const host = new SigningHost((reply) => replies.push(reply));
    const request: SignRequest = {
      pdf: contract({ 7: "null", 5: "<< /Fields [6 0 R] >>", 8: "null" }).bytes(),
      identity: { kind: "pkcs12", bytes: p12, password: PASSWORD },
      field: null,
      appearance: null,
      reason: "",
      location: "",
      certify: null,
      timestampUrl: authority.timestampUrl,
      validation: true,
      auditPage: false,
      documentName: null,
      ...changes,
    };
    await host.answer({ id: 1, op: "sign", request, relay: authority.relay });
    const [reply] = replies;
    // A failed signing shows the whole reply as the test's message. The check also narrows the
    // type, so that the bytes can be returned.
    if (!reply || !("reply" in reply) || !reply.reply.ok) expect.fail(JSON.stringify(reply));
    return reply.reply.bytes;
  }

  const check = async (file: Uint8Array) => (await checkAsDrawn(file, { trust })).signatures[0]!;

  test.each<[string, PersonOptions, string, string]>([
    ["good", {}, "valid", ""],
    ["expired", { from: -9, until: -1 }, "unknown", "certificate has expired"],
    ["too early", { from: 1 }, "unknown", "certificate is not yet valid"],
    ["for web servers", { usage: "serverAuth" }, "unknown", "unsuitable certificate purpose"],
  ])("a certificate that is %s", async (name, options, badge, verdict) => {
    const file = await sign(authority.person(name, options));
    // The badge is "unknown" for unsuitable certificates although the digest is valid: the file is
    // unchanged, only the signer can't be vouched for.
    expect(await check(file)).toMatchObject({ badge, digest: "valid", isTimeTrusted: true, signer: name });
    // For the good certificate `verdict` is empty and is compared as it is, so OpenSSL must have
    // no complaint at all.
    expect(authority.verdict(file)).toEqual(verdict && expect.stringContaining(verdict));
  });

  test("a certificate that is revoked", async () => {
    const p12 = authority.person("revoked");
    // Signed before the revocation, and kept to be judged again after it.
    const before = await sign(p12);
    expect(await check(before)).toMatchObject({ badge: "valid", ltv: true, revocation: { state: "good" } });
    authority.revoke("revoked");
    await expect(sign(p12)).rejects.toThrow("The certificate of revoked was revoked, so nothing was signed");
    expect(await check(await sign(p12, { validation: false }))).toMatchObject({ badge: "valid" }); // nobody was asked
    // OpenSSL now rejects the older file too, whereas the project's check goes by its time stamp.
    expect(authority.verdict(before)).toContain("certificate revoked");
    // Revoked since, as the server says: the time stamp proves that the signature is older.
    const fetchRevocation = relayRevocationFetch(authority.relay);
    const { signatures } = await checkAsDrawn(before, { trust, fetchRevocation });
    expect(signatures).toMatchObject([{ badge: "valid" }]);
  });
});
