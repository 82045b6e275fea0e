/*
 * Signs the same contract twice through the shell, with a timestamp address that leads to an
 * authority on this computer. Without the environment variable the signing fails and the authority
 * hears nothing; with it, the signed file is checked against the authority's root. The test runs
 * only where OpenSSL is found.
 */
import type { SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { AuthorityServer, PASSWORD } from "@quorvel/forms/digital/test-files/authorityServer";
import { checkAsDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { hasOpenssl } from "@quorvel/forms/digital/test-files/openssl";
import { contract } from "@quorvel/forms/digital/test-files/signedFiles";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { startTestShell } from "../startup/testShell";

// Otherwise the permission would carry over into later tests.
afterEach(() => vi.unstubAllEnvs());

test.runIf(hasOpenssl)("the shell asks a test authority on this computer only when it is told to", async () => {
  const authority = await AuthorityServer.start();
  onTestFinished(() => authority.close());
  const request: SignRequest = {
    pdf: contract({ 7: "null", 5: "<< /Fields [6 0 R] >>", 8: "null" }).bytes(),
    identity: { kind: "pkcs12", bytes: authority.person("Ada"), password: PASSWORD },
    field: null,
    appearance: null,
    reason: "",
    location: "",
    certify: 2,
    timestampUrl: authority.timestampUrl,
    validation: true,
    auditPage: true,
    documentName: null,
  };
  // Each signing starts its own shell, so the second one comes up with the variable already set.
  const sign = async () => {
    const { host } = await startTestShell([], false);
    return (await host.ask("desktop:sign-pdf", [request])) as SignResult;
  };
  expect(await sign()).toMatchObject({ ok: false, code: "timestamp" });
  // An empty list shows that the request was held back, not merely answered badly.
  expect(authority.asked).toEqual([]);

  vi.stubEnv("QUORVEL_PDF_TEST_AUTHORITY", "1");
  const signed = await sign();
  if (!signed.ok) expect.fail(signed.error);
  expect(signed.validation).toEqual({ where: "store", missing: [] });
  // The test root is added by hand, since the signature can only be trusted through it.
  const trust = new TrustStore();
  trust.add(parseCertificate(authority.root));
  const { signatures } = await checkAsDrawn(signed.bytes, { trust });
  expect(signatures).toMatchObject([{ badge: "valid", isTimeTrusted: true, ltv: true, revocation: { state: "good" } }]);
  expect(authority.verdict(signed.bytes)).toBe("");
});
