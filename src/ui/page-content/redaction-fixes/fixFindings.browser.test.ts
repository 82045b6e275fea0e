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
