import { hexText } from "@quorvel/core/hexText";
import { expect, test } from "vitest";
import { TrustStore } from "../../certificates/trustStore";
import { digest } from "../../keys/provider/digests";
import { certificateOf } from "../../test-files/authority";
import { checkAsDrawn } from "../../test-files/checkAsDrawn";
import { CONTRACT, contract, type Objects, revise, signAs, signFile, stream } from "../../test-files/signedFiles";
import type { SignatureCheck } from "../signature-check/signatureCheck";
import { checkSeals } from "./checkSeals";
import { signatureFindings } from "./signatureFindings";
import { signatureSummary } from "./signatureSummary";

const trust = new TrustStore();
trust.add(certificateOf("root"));
const FIELD = CONTRACT[7]!;
const SEAL = FIELD.replace("/P 3", "/QVSeal true /P 3");
const PAGE = CONTRACT[3]!;

async function sealsOf(file: ReturnType<typeof contract>, trusted = trust) {
  const bytes = file.bytes();
  const { signatures } = await checkAsDrawn(bytes, { trust: trusted });
  return (await checkSeals(bytes, signatures)).map(({ text, field }) => `${text} | ${field}`);
}

const sealed = (objects: Objects = {}) => signFile(contract({ 7: SEAL, ...objects }), (bytes) => signAs("rsa", bytes));
const contentHash = async () => hexText(await digest("SHA-256", new TextEncoder().encode("0 0 9 9 re f")));
const secondSeal = {
  3: PAGE.replace("7 0 R", "7 0 R 21 0 R"),
  5: CONTRACT[5]!.replace("7 0 R", "7 0 R 21 0 R"),
  21: SEAL.replace("owner", "builder").replace("8 0 R", "22 0 R").replace("/Rect", "/AP << /N 23 0 R >> /Rect"),
  22: CONTRACT[8]!,
  23: stream("/Type /XObject /Subtype /Form /BBox [0 0 9 9]", "0 0 1 1 re f"),
};

test.each<[string, Objects, Objects | null, string]>([
  ["signed", {}, null, "Valid, sealed by Ada Müller | owner"],
  ["unsigned", { 7: SEAL.replace("/V 8 0 R", "") }, null, "Not signed | owner"],
  ["a copied picture", { 7: SEAL.replace("Widget", "Stamp") }, null, "Seal not signed (copy) | null"],
  [
    "with a later markup",
    {},
    { 3: PAGE.replace("7 0 R", "7 0 R 20 0 R"), 20: "<< /Type /Annot /Subtype /Ink >>" },
    "Not valid: document changed after sealing | owner",
  ],
  [
    "with a later value",
    {},
    { 6: CONTRACT[6]!.replace("100", "200") },
    "Not valid: document changed after sealing | owner",
  ],
  [
    "shared by two fields",
    { 6: FIELD.replace("owner", "other") },
    null,
    "Cannot verify: another field uses the same signature | owner",
  ],
  [
    "of a damaged signature",
    { 7: SEAL.replace("8 0 R", "5") },
    null,
    "Not valid: the signature cannot be read | owner",
  ],
  [
    "above itself",
    { 7: SEAL.replace("/P 3", "/Parent 7 0 R /P 3") },
    null,
    "Cannot verify: the seal's field structure loops | null",
  ],
  [
    "by another certificate",
    { 7: SEAL.replace("/P 3", "/QVSealCert (00) /P 3") },
    null,
    "Not valid: sealed by Ada Müller with a different certificate from the one requested | owner",
  ],
  [
    "on another sheet",
    { 7: SEAL.replace("/P 3", "/QVSealSheet (00) /P 3") },
    null,
    "Not valid: document changed after sealing | owner",
  ],
])("a seal that is %s", async (_, objects, later, expected) => {
  const file = await sealed(objects);
  expect(await sealsOf(later ? revise(file, later) : file)).toEqual([expected]);
});

test("a second engineer's seal leaves the first one valid", async () => {
  const first = await sealed({ 7: SEAL.replace("/P 3", `/QVSealSheet (${await contentHash()}) /P 3`) });
  const both = await signFile(revise(first, secondSeal), (bytes) => signAs("p256", bytes));
  expect(await sealsOf(both)).toEqual(["Valid, sealed by Ada Müller | owner", "Valid, sealed by Ben | builder"]);
  expect((await sealsOf(both, new TrustStore()))[0]).toContain(
    "the signer's certificate is not trusted on this computer",
  );
});

const good = await (async () => {
  const file = await signFile(contract(), (bytes) => signAs("rsa", bytes));
  return (await checkAsDrawn(file.bytes(), { trust })).signatures[0]!;
})();
const stamp = { valid: true, verdict: "valid" } as SignatureCheck["timestamp"];
const stamped = { timestamp: stamp, signingTimeSource: "timestamp", signingTime: 5 } as const;
const content = { object: 4, kind: "content", type: "Page", added: false } as const;

test.each<[string, Partial<SignatureCheck>, string[]]>([
  ["a sound one", {}, ["ok Unchanged since signing", "ok Signer trusted through Lane Root"]],
  [
    "a certification with all there is",
    {
      ...stamped,
      isTimeTrusted: true,
      docMdp: 2,
      kind: "certification",
      lock: { action: "Include", fields: ["price", "date"] },
      revocation: { state: "good", source: "embedded" },
      ltv: true,
    },
    [
      "ok Unchanged since signing",
      "ok Signer trusted through Lane Root",
      "ok Not revoked; validation data in the file",
      "ok Time stamped at 5",
      "info Certified: form fill-in and signing allowed",
      "info Locks price, date",
    ],
  ],
  [
    "one with a time stamp of nobody known, revoked since",
    { ...stamped, revocation: { state: "unknown", isRevokedSince: true, revokedAt: 9 } },
    [
      "ok Unchanged since signing",
      "ok Signer trusted through Lane Root",
      "warn Certificate revoked at 9; nothing proves that the signature is older",
      "warn Time stamped at 5 (authority not trusted)",
    ],
  ],
  [
    "a changed one",
    {
      digest: "invalid",
      trust: "untrusted",
      chainProblems: ["Root is not in your trusted certificates"],
      permission: { status: "disallowed", offending: [content], lockedFieldsChanged: ["a", "b", "c", "d", "e"] },
    },
    [
      "bad Changed since signing: the contents do not match",
      "bad Locked fields changed: a, b, c, d",
      "bad Later changes not allowed: page content",
      "warn Signer not in your trusted certificates",
    ],
  ],
  ["one that reads two ways", { document: "cannot-verify" }, ["bad Cannot verify: the file reads two ways"]],
])("the findings of %s", (_, facts, expected) => {
  const findings = signatureFindings({ ...good, ...facts }, (time) => `at ${time}`);
  expect(findings.map(({ tone, text }) => `${tone} ${text}`)).toEqual(expected);
});

test("the summary tells a changed content from one that can't be checked", () => {
  const summary = (facts: Partial<SignatureCheck>) => signatureSummary({ ...good, ...facts });
  expect(summary({})).toMatchObject({
    signedBy: "Ada Müller",
    unchanged: true,
    timeSource: "computer",
    changedAfter: false,
  });
  expect(summary({ digest: "unsupported" })).toMatchObject({ unchanged: false, isUncheckable: true });
  expect(summary({ digest: "invalid" })).toMatchObject({ unchanged: false, isUncheckable: false });
  expect(summary({ changes: [content] }).changedAfter).toBe(true);
  const form = { ...content, kind: "form", type: "Catalog form entries" } as const;
  expect(summary({ changes: [form] }).changedAfter).toBe(false);
});
