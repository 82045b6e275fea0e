import { redactionCheckStore, runRedactionCheck } from "@app/commands/content/redaction-check/running";
import { openForCommands } from "@app/commands/pages/testCommands";
import { frontDrawing } from "@app/state/drawing";
import { addAttachmentsToFile, readAttachment } from "@quorvel/editing/pages/files/attachments";
import { testForm } from "@quorvel/forms/fields/testForm";
import { decodedText, fileFields, inherited } from "@quorvel/forms/fields/writing/fileFields";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { fixFindings } from "./fixFindings";

test("forms and attached files lose the redacted words, and nothing else", async () => {
  const form = testForm({
    client: { entries: "/FT /Tx /V (Sommerfeld Works)" },
    price: { entries: "/FT /Tx /V (100)" },
  });
  const files = { "a.txt": "Paid by Sommerfeld, 5 March", "b.txt": "Annex" };
  const attached = Object.entries(files).map(([name, text]) => ({ name, data: new TextEncoder().encode(text) }));
  const { end } = await openForCommands((await addAttachmentsToFile(form, attached)).bytes);
  await runRedactionCheck(async () => frontDrawing()!.bytes!, { areas: [], areaTexts: ["Sommerfeld"] }, "form.pdf");
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true, findings: [] });
  const document = await loadPdfAsIs(frontDrawing()!.bytes!);
  const values = Array.from(fileFields(document), ([name, [field]]) => [
    name,
    decodedText(inherited(document, field, "V")),
  ]);
  expect(Object.fromEntries(values)).toEqual({ client: "Works", price: "100" });
  const left = await Promise.all(Object.keys(files).map((key) => readAttachment(frontDrawing()!.bytes!, key)));
  expect(left.map((file) => new TextDecoder().decode(file))).toEqual(["Paid by           , 5 March", "Annex"]);
  await end();
});

const WIDE_TEXT = Uint8Array.from([
  0xff,
  0xfe,
  ...Array.from("by Sommerfeld", (letter) => [letter.charCodeAt(0), 0]).flat(),
]);

test.each([
  ["a text of two bytes a letter", "/V (100)", [{ name: "a.txt", data: WIDE_TEXT }]],
  ["a name", "/V (100) /A << /S /GoTo /D /Sommerfeld >>", []],
])("words in %s go with what holds them", async (_, entries, attached) => {
  const { end } = await openForCommands((await addAttachmentsToFile(testForm({ price: { entries } }), attached)).bytes);
  await runRedactionCheck(async () => frontDrawing()!.bytes!, { areas: [], areaTexts: ["Sommerfeld"] }, "form.pdf");
  expect(redactionCheckStore.get().result!.findings).toHaveLength(1);
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true, findings: [] });
  await end();
});
