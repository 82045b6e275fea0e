/*
 * Checks in a real browser that the worker accepts a signed file and refuses to verify it once its
 * ending has been tampered with.
 */
import { contract, revise, signAs, signFile, stream } from "@quorvel/forms/digital/test-files/signedFiles";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { expect, test } from "vitest";
import { checkFile } from "./checkInWorker";

test("the worker reads a signed file as the renderer does", async () => {
  const signed = await signFile(contract(), (bytes) => signAs("rsa", bytes));
  revise(signed, { 30: stream("", `endobj\n4 0 obj\n${stream("", "0 0 99 99 re f")}\nendobj\n`) });
  const documentOf = async (text: string) => {
    const found = await checkFile({ bytes: latin1Bytes(text), trust: [], relay: null }, () => {});
    return found.signatures?.map(({ document }) => document);
  };
  expect(await documentOf(signed.text)).toEqual(["ok"]);
  // Slips a comment line between the last startxref and its offset; the lookahead ties the match
  // to the end of the file.
  expect(await documentOf(signed.text.replace(/startxref(?=\n\d+\n%%EOF\n$)/, "$&\n%"))).toEqual(["cannot-verify"]);
});
