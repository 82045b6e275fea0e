/*
 * Pits the revocation checks against lists and answers that OpenSSL itself writes. Two lists are
 * shared by the tests, an older one without entries and a newer one that names ada's certificate,
 * and the OpenSSL helper stays open until the last test is done. Times are offsets from one
 * moment, so a case can ask about a time before, within or after the span of a list. Evidence that
 * is out of date, altered or about something else has to end as unknown, not as good.
 */
import { afterAll, describe, expect, test } from "vitest";
import { certificateOf } from "../test-files/authority";
import { hasOpenssl, Openssl } from "../test-files/openssl";
import { checkOcsp } from "./checkOcsp";
import { checkResponder } from "./checkResponder";
import { checkRevocation } from "./checkRevocation";
import { crlFromDownload, parseCrl } from "./crl";
import { ocspRequest, parseOcspResponse } from "./ocspMessages";

const [ada, ben, office, root] = [
  certificateOf("rsa"),
  certificateOf("p256"),
  certificateOf("office"),
  certificateOf("root"),
];
const DAY = 86_400_000;
/**
 * Whole seconds, as lists and answers carry no fractions; the exact comparisons with noon + DAY
 * and noon - DAY depend on it.
 */
const noon = Math.floor(Date.now() / 1000) * 1000;

describe.skipIf(!hasOpenssl)("what OpenSSL answers about revocation", () => {
  const openssl = new Openssl();
  afterAll(() => openssl.close());
  // In time from nine to two days ago. The lists are made here and not in a hook, because
  // test.each needs its table while the tests are being collected.
  const clean = parseCrl(openssl.crl({ from: noon - 9 * DAY, until: noon - 2 * DAY }));
  const newer = parseCrl(openssl.crl({ revoked: { rsa: noon - DAY }, from: noon - DAY, until: noon + DAY }));
  // The entry is gone and the signed bytes are those of clean, so they no longer fit the signature
  // that came with newer.
  const forged = { ...newer, revoked: new Map(), tbs: clean.tbs };

  // The number is added to noon: -5 * DAY falls within the span of clean, from -9 to -2 days, and
  // 0 falls after it. A list that names the certificate still counts 99 days on, although its own
  // span ended after one.
  test.each<[string, (typeof clean)[], number, string, number?]>([
    ["no list", [], 0, "unknown"],
    ["an old list that was in time", [clean], -5 * DAY, "good"],
    ["an old list that was out of date", [clean], 0, "unknown"],
    ["the newest of two lists", [clean, newer], -5 * DAY, "revoked", noon - DAY],
    ["a list that names it, long after", [newer], 99 * DAY, "revoked", noon - DAY],
    ["a forged list", [forged], 0, "unknown"],
    ["a part of a list", [{ ...clean, scope: { ...clean.scope, isPartial: true } }], -5 * DAY, "unknown"],
    ["a list of authorities", [{ ...clean, scope: { ...clean.scope, only: "authorities" } }], -5 * DAY, "unknown"],
  ])("%s", async (_, lists, later, state, revokedAt) => {
    const answer = await checkRevocation(ada, office, lists, noon + later);
    expect(answer).toMatchObject({ state, ...(revokedAt !== undefined && { revokedAt }) });
    // With root given as the issuer, the same lists must settle nothing.
    expect((await checkRevocation(ada, root, lists, noon + later)).state).toBe("unknown");
  });

  test("lists are read as servers send them", () => {
    const pem = openssl.read("crl");
    expect(crlFromDownload(pem)?.revoked).toEqual(newer.revoked);
    expect(crlFromDownload(newer.der)?.nextUpdate).toBe(noon + DAY);
    expect(crlFromDownload(new TextEncoder().encode("<html>"))).toBeNull();
  });

  const nonce = Uint8Array.from({ length: 16 }, (_, i) => i + 200);

  test("a server's answer is checked from all sides", async () => {
    const request = await ocspRequest(ada, office, nonce);
    const good = openssl.ocsp(request);
    const revoked = openssl.ocsp(request, { rsa: noon - DAY });
    const byAnother = openssl.ocsp(request, {}, "stamp");
    // Turns one bit and keeps the length. Only the state is expected below, as the problem
    // reported depends on which part of the answer the byte belongs to.
    const changed = good.map((byte, i) => (i === good.length - 800 ? byte ^ 1 : byte));
    const options = { at: noon, nonce };
    // Joins the problems to the state, so that "unknown stale" also rules out a second problem.
    const stateOf = async (...args: Parameters<typeof checkOcsp>) => {
      const { state, problems } = await checkOcsp(...args);
      return [state, ...problems].join(" ");
    };
    expect(await stateOf(good, ada, office, options)).toBe("good");
    expect(await checkOcsp(revoked, ada, office, options)).toMatchObject({ state: "revoked", revokedAt: noon - DAY });
    expect(await stateOf(good, ben, office, options)).toBe("unknown not-about-this");
    expect(await stateOf(good, ada, root, options)).toBe("unknown not-about-this");
    expect(await stateOf(good, ada, office, { at: noon + 3 * DAY, now: noon + 3 * DAY })).toBe("unknown stale");
    // Age makes a good answer stale, but it doesn't undo a revocation.
    expect(await stateOf(revoked, ada, office, { at: noon + 3 * DAY, now: noon + 3 * DAY })).toBe("revoked");
    expect(await stateOf(good, ada, office, { at: noon, now: noon - DAY })).toBe("unknown future");
    expect(await stateOf(good, ada, office, { at: noon, nonce: nonce.slice(1) })).toBe("unknown nonce");
    expect(await stateOf(byAnother, ada, office, options)).toBe("unknown responder-not-authorised");
    expect((await stateOf(changed, ada, office, options)).startsWith("unknown")).toBe(true);
    expect(await stateOf(office.der, ada, office, options)).toBe("unknown unreadable");
    expect(await stateOf(Uint8Array.of(0x30, 3, 10, 1, 6), ada, office, options)).toBe("unknown refused");
  });

  test("whoever signs answers is checked too", async () => {
    const sources = { crls: [], ocsps: [] };
    expect((await checkResponder(office, office, noon, sources)).state).toBe("exempt");
    expect((await checkResponder(ada, office, noon, sources)).state).toBe("unknown");
    expect((await checkResponder(ada, office, noon, { ...sources, crls: [newer] })).state).toBe("revoked");
    // Two days ago lies before the revocation of one day ago, so the responder still counts as
    // good for that time.
    expect((await checkResponder(ada, office, noon - 2 * DAY, { ...sources, crls: [newer] })).state).toBe("good");
    const asked: string[] = [];
    // Answers only requests with a body and gives null for plain downloads. The recorded addresses
    // then show that one OCSP request was enough.
    const fetch = async ({ url, body }: { url: string; body?: Uint8Array }) => {
      asked.push(url);
      return body ? openssl.ocsp(body) : null;
    };
    const check = await checkResponder(ada, office, noon, { ...sources, fetch });
    expect(check).toMatchObject({ state: "good", source: "online" });
    expect(parseOcspResponse(check.fetched.ocsps[0]!).answers?.responses).toHaveLength(1);
    expect(asked).toEqual(["http://ca.test/ocsp"]);
  });
});
