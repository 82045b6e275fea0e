import { joinBytes } from "@quorvel/core/bytes";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, test } from "vitest";
import { TrustStore } from "../../certificates/trustStore";
import { signPdf } from "../../signing/core/signPdf";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { checkAsDrawn } from "../../test-files/checkAsDrawn";
import {
  CONTRACT,
  contract,
  contractWithTwoBeginnings,
  type Objects,
  revise,
  signAs,
  signFile,
  stream,
} from "../../test-files/signedFiles";

const trust = new TrustStore();
trust.add(certificateOf("root"));

const OTHER_CONTENT = stream("", "0 0 99 99 re f");
/** How plain streams would be decrypted, but no strings. */
function encryption(): string {
  const file = protectWithPasswords(contract().bytes(), { permissionsPassword: "secret" });
  return pdfValueText(PdfObjects.open(file).security()!.encrypt).replace("/StrF /StdCF", "/StrF /Identity");
}

/** Has the renderer look for objects itself, since it finds no number where the check does. */
const withNumberBehind =
  (text: string, hidden = `4 0 obj\n${OTHER_CONTENT}\nendobj\n`) =>
  (file: TestFile) => {
    revise(file, { 30: stream("", `endobj\n${hidden}`) }); // unused by the check
    file.text = file.text.replace(/startxref\n(\d+\n%%EOF\n)$/, `startxref\n${text}$1`);
    return file;
  };
const content = (text: string) => (file: TestFile) => revise(file, { 4: text });

const GROWN_LENGTH = 20_000;
const withTwoBeginnings = (objects: Objects, root: number, named: string) =>
  contractWithTwoBeginnings(objects, { length: GROWN_LENGTH, root, named });
const grow = (file: TestFile) => file.write("\n".repeat(GROWN_LENGTH - file.text.length));
const OTHER_SHEETS = {
  11: "<< /Pages 12 0 R >>",
  12: "<< /Kids [13 0 R] /Count 1 >>",
  13: CONTRACT[3]!,
  14: OTHER_CONTENT,
};
const TWO_SHEETS = { 2: "<< /Type /Pages /Kids [3 0 R 13 0 R] /Count 2 >>", 13: CONTRACT[3]!, 14: CONTRACT[3]! };

test.each<[string, (file: TestFile) => TestFile, string, TestFile?]>([
  ["an object that nobody uses", withNumberBehind(""), "valid ok"],
  ["a comment before the table's place", withNumberBehind("%\n"), "invalid cannot-verify"],
  ["a form feed before the table's place", withNumberBehind("\f"), "invalid cannot-verify"],
  [
    "a hidden lock",
    withNumberBehind(
      "%\n",
      `31 0 obj\n${encryption()}\nendobj\ntrailer\n<< /Root 1 0 R /ID [<00> <00>] /Encrypt 31 0 R >>\n`,
    ),
    "invalid cannot-verify",
  ],
  [
    "content that only seems to end",
    content("<< /Length 12 >>\nstream\n0 0 9 9 re f\nendobj\n0 0 99 99 re f\nendstream"),
    "invalid cannot-verify",
  ],
  [
    "content whose first line is dropped",
    content("<< /Length 17 >>\nstream 9 w\n0 0 9 9 re f\nendstream"),
    "invalid cannot-verify",
    contract({ 4: stream("", " 9 w\n0 0 9 9 re f") }),
  ],
  ["line ends behind it", (file) => file.write("\n"), "valid ok"],
  ["grown until it has other sheets", grow, "invalid cannot-verify", withTwoBeginnings(OTHER_SHEETS, 11, "/N 1 /O 13")],
  ["grown until it lacks a sheet", grow, "invalid cannot-verify", withTwoBeginnings(TWO_SHEETS, 1, "/N 1 /O 3")],
  [
    "grown until its second sheet is another one",
    grow,
    "invalid cannot-verify",
    withTwoBeginnings(TWO_SHEETS, 1, "/N 2 /P 1 /O 14"),
  ],
  ["grown to the length that it says", grow, "valid ok", withTwoBeginnings(TWO_SHEETS, 1, "/N 2 /O 3")],
])("a signed file that has %s", async (_, change, expected, file = contract()) => {
  const signed = await signFile(file, (bytes) => signAs("rsa", bytes));
  const { signatures } = await checkAsDrawn(change(signed).bytes(), { trust });
  expect(signatures.map(({ badge, document }) => `${badge} ${document}`)).toEqual([expected]);
});

test("a sound file is no excuse for a sheet that is drawn from another state of it", async () => {
  const signed = await signFile(contract(), (bytes) => signAs("rsa", bytes));
  const shown = withNumberBehind("%\n")(signed).bytes();
  signed.text = signed.text.replace(/%\n(?=\d+\n%%EOF\n$)/, "");
  const saved = revise(signed, { 31: "null" }).bytes();
  const documentOf = async (options: { shown?: Uint8Array }) =>
    (await checkAsDrawn(saved, { trust, ...options })).signatures.map(({ document }) => document);
  expect(await documentOf({})).toEqual(["ok"]);
  expect(await documentOf({ shown })).toEqual(["cannot-verify"]);
});

test("a protected file is read with its key", async () => {
  const field = "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect [10 10 60 40] >>";
  const stored = protectWithPasswords(contract({ 7: field, 8: "null" }).bytes(), { openPassword: "secret" });
  const person = { certificate: certificateOf("rsa"), chain: [certificateOf("office")] };
  const sign = async (file: Uint8Array): Promise<Uint8Array> => {
    const opened = decryptWithPassword(file, "secret");
    if (opened.status !== "unlocked") expect.fail(opened.status);
    const { bytes, lock } = opened;
    const lockUpdate = async (signed: Uint8Array) => encryptedUpdate(file, bytes, signed, lock);
    const options = { ...person, privateKey: authorityFile("rsa.key"), lockUpdate, lockedBefore: file };
    return (await signPdf(bytes, options)).bytes;
  };
  const verdicts = async (file: Uint8Array) => {
    const opened = decryptWithPassword(file, "secret");
    if (opened.status !== "unlocked") expect.fail(opened.status);
    const { signatures } = await checkAsDrawn(file, { trust, lock: opened.lock });
    return signatures.map(({ badge, document }) => `${badge} ${document}`);
  };
  const twice = await sign(await sign(stored));
  expect(await verdicts(twice)).toEqual(["valid ok", "valid ok"]);
  const lastPlace = /startxref\n(\d+)\n%%EOF\s*$/.exec(latin1Text(twice.subarray(-64)))![1];
  const hidden = `\n4 0 obj\n${OTHER_CONTENT}\nendobj\nstartxref\n%\n${lastPlace}\n%%EOF\n`;
  const forged = await verdicts(joinBytes([twice, latin1Bytes(hidden)]));
  expect(forged).toEqual(["invalid cannot-verify", "invalid cannot-verify"]);
});
