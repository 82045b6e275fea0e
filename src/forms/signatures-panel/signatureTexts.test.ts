/*
 * Tests the wording for signatures, seals and relay addresses, mostly on small contracts that are
 * really signed and then checked. checkOf runs a file through the checker and returns its first
 * signature; states that are hard to produce in a file are made by spreading changed properties
 * over a sound result. Several tests compare a sound, an edited and a forged file, because the
 * texts must keep a doubt apart from a failure.
 */
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { certificateOf } from "@quorvel/forms/digital/test-files/authority";
import { checkAsDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { contract, revise, signAs, signFile, stream } from "@quorvel/forms/digital/test-files/signedFiles";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { fieldLock, fieldSignature } from "./signatureLabels";
import {
  canAddValidation,
  coversWholeFile,
  relayAddressProblem,
  sealNote,
  signatureBanner,
  signatureCardRows,
  signatureDetails,
} from "./signatureTexts";

const trust = new TrustStore();
// All checks below share this store. The trusted root is what lets the card of a sound signature
// say "Trusted".
trust.add(certificateOf("root"));

const signed = () => signFile(contract(), (bytes) => signAs("rsa", bytes));

/**
 * Expects a file with at least one signature. The text is turned into Latin-1 bytes, one for each
 * character, so positions in the string match positions in the file.
 */
async function checkOf({ text }: Pick<TestFile, "text">): Promise<SignatureCheck> {
  const { signatures } = await checkAsDrawn(latin1Bytes(text), { trust });
  return signatures[0];
}

/**
 * Gives undefined for a row that the card leaves out, which is how the absence of "Later changes"
 * is tested.
 */
const rowValue = (check: SignatureCheck, label: string) =>
  signatureCardRows(check).find((row) => row.label === label)?.value;

test("a card tells a sound signature, a later change and a forged file apart", async () => {
  const sound = await checkOf(await signed());
  expect([rowValue(sound, "Unchanged"), rowValue(sound, "Later changes"), rowValue(sound, "Certificate")]).toEqual([
    "Yes, the signed content is intact",
    undefined,
    "Trusted",
  ]);
  expect([signatureBanner([sound]), coversWholeFile([sound]), canAddValidation(sound, [sound])]).toEqual([
    null,
    true,
    true,
  ]);

  // Object 4 gets a new stream that paints a red square after signing. The signed bytes stay as
  // they were, so the signature holds while the page looks different.
  const later = await checkOf(revise(await signed(), { 4: stream("", "1 0 0 rg 0 0 9 9 re f") }));
  expect(rowValue(later, "Later changes")).toBe("Yes, the file was edited after this signature");
  const tones = [sound, later].map(
    (check) => signatureCardRows(check).find(({ label }) => label === "Unchanged")?.tone,
  );
  expect(tones).toEqual(["ok", "warn"]); // intact, but no longer what is seen
  expect([signatureBanner([sound, later])?.tone, coversWholeFile([later])]).toEqual(["warn", false]);

  const { text } = await signed();
  // The replacement has the same length, so no offset in the file moves and only the signed
  // content differs.
  const forged = await checkOf({ text: text.replace("(100)", "(900)") });
  expect(rowValue(forged, "Unchanged")).toBe("No, the content changed after signing");
  // The broken signature decides the banner, although the other one would only give a warning.
  expect(signatureBanner([later, forged])?.text).toMatch(/at least one signature is broken/);
  expect([coversWholeFile([forged]), canAddValidation(forged, [forged])]).toEqual([false, false]);
});

test("doubts are no good news, and no failures either", async () => {
  const sound = await checkOf(await signed());
  // A hash that cannot be checked raises no banner, but it does not vouch for the file either.
  const uncheckable: SignatureCheck = { ...sound, digest: "unsupported", badge: "unknown" };
  expect(rowValue(uncheckable, "Unchanged")).toBe("The hash or key type cannot be checked");
  expect([signatureBanner([uncheckable]), coversWholeFile([uncheckable])]).toEqual([null, false]);
  const stamped: SignatureCheck = { ...sound, signingTimeSource: "timestamp", isTimeTrusted: false };
  expect(rowValue(stamped, "Signed at")).toMatch(/\(time stamp, authority not trusted\)$/);
  expect(rowValue({ ...stamped, isTimeTrusted: true }, "Signed at")).toMatch(/\(trusted time stamp\)$/);
  const certified: SignatureCheck = { ...sound, kind: "certification", docMdp: 1 };
  // The certification stands elsewhere in the list and still rules out additions for the plain
  // signature.
  expect(canAddValidation(sound, [sound, certified])).toBe(false);
  const changes = Array.from(
    { length: 15 },
    (_, object) => ({ object, kind: "form", type: "Form", added: true }) as const,
  );
  // Of 15 changes the first 12 are listed, objects 0 to 11, which leaves "and 3 more". The row is
  // the last one because signatureDetails puts the changes at the end.
  expect(signatureDetails({ ...sound, changes }).at(-1)!.value).toMatch(/Form \(11\) and 3 more$/);
});

test("the sheet tells of a signature what the panel tells, and of a seal that is broken", async () => {
  // The field is set by hand so that it matches the seal below. "tenant" is only known as an empty
  // field, and "other" not at all, hence undefined.
  const check = { ...(await checkOf(await signed())), field: "owner" };
  const seal = { page: 0, rect: null, field: "owner", signer: null, sheetChanged: false, trusted: false };
  const found = { signatures: [check], seals: [], unsigned: [{ field: "tenant", page: 0 }] };
  expect(["owner", "tenant", "other"].map((field) => fieldSignature(field, found)?.badge)).toEqual([
    "valid",
    "unsigned",
    undefined,
  ]);
  // The seal wins over the valid signature in the same field, and its own text is shown unaltered.
  const changed = { ...seal, state: "changed", text: "Not valid: document changed after sealing" } as const;
  expect(fieldSignature("owner", { ...found, seals: [changed] })).toEqual({ badge: "invalid", text: changed.text });
});

test("a sound signature locks the fields that it names, or all of them", async () => {
  // The lock names "price" alone, so "date" stays free.
  const sound: SignatureCheck = { ...(await checkOf(await signed())), lock: { action: "Include", fields: ["price"] } };
  // Without a lock of its own, the certification still locks both fields, by its level 1.
  const certified: SignatureCheck = { ...sound, kind: "certification", docMdp: 1, lock: null };
  const isLocked = (check: SignatureCheck) => ["price", "date"].map((name) => fieldLock(name, [check]) !== null);
  expect([sound, certified, { ...sound, badge: "invalid" as const }].map(isLocked)).toEqual([
    [true, false],
    [true, true],
    [false, false],
  ]);
});

test("seals are summed up by the worst", () => {
  const seal = { page: 0, rect: null, field: null, signer: null, sheetChanged: false, trusted: false, text: "" };
  expect(sealNote([{ ...seal, state: "valid" }])).toBeNull();
  // The two expired seals differ only in their text, and the "Not valid" prefix turns the warning
  // into an error.
  const expired = { ...seal, state: "expired", text: "Sealed by Ada, but the certificate has expired since" } as const;
  expect(sealNote([expired])?.tone).toBe("warn");
  expect(sealNote([expired, { ...expired, text: "Not valid: Ada's certificate had expired" }])?.tone).toBe("error");
});

// Surrounding blanks are ignored and an empty address is fine, as it means no relay.
test.each([
  ["", null],
  [" https://relay.example/api?x=1 ", null],
  ["ftp://relay.example", "Use an http or https address"],
  ["relay", "Not an address"],
])("the relay %j", (text, problem) => expect(relayAddressProblem(text)).toBe(problem));
