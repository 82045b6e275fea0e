import {
  bytesToCheck,
  redactionCheckStore,
  runRedactionCheck,
} from "@app/commands/content/redaction-check/runRedactionCheck";
import { openForCommands } from "@app/commands/pages/testCommands";
import { frontDrawing } from "@app/state/drawing/front";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { addAttachmentsToFile, readAttachment } from "@quorvel/editing/pages/files/attachments/documentAttachments";
import { listAttachments } from "@quorvel/editing/pages/files/attachments/listAttachments";
import { testForm } from "@quorvel/forms/fields/testForm";
import { decodedText, fileFields, inherited } from "@quorvel/forms/fields/writing/fileFields";
import { loadPdfAsIs, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { fixFindings } from "./fixFindings";
import { fixTitle } from "./RedactionCheckDialog";

function withoutName() {
  const drawing = frontDrawing()!;
  return { drawing, pageIds: drawing.pageIds, areas: [], areaTexts: ["Sommerfeld"] };
}

test("forms and attached files lose the redacted words, and nothing else", async () => {
  const form = testForm({
    client: { entries: "/FT /Tx /V (Sommerfeld Works)" },
    price: { entries: "/FT /Tx /V (100)" },
  });
  const files = { "a.txt": "Paid by Sommerfeld, 5 March", "b.txt": "Annex" };
  const attached = Object.entries(files).map(([name, text]) => ({ name, data: new TextEncoder().encode(text) }));
  const { end } = await openForCommands((await addAttachmentsToFile(form, attached)).bytes);
  await runRedactionCheck(async () => frontDrawing()!.bytes!, withoutName(), "form.pdf");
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

const bytesOf = (text: string) => new TextEncoder().encode(text);
const wideText = (text: string) =>
  Uint8Array.from([0xff, 0xfe, ...Array.from(text, (letter) => [letter.charCodeAt(0), 0]).flat()]);

test("a script or a packed file that holds a redacted word goes as a whole, and no other one", async () => {
  const action = (script: string) =>
    `/A << /S /JavaScript /JS (${script}) /Next << /S /JavaScript /JS (beep\\(\\)) >> >>`;
  const form = testForm({
    send: { entries: `/FT /Btn ${action("bill\\('Sommerfeld'\\)")}` },
    print: { entries: `/FT /Btn ${action("print\\(\\)")}` },
  });
  const attached = [
    { name: "offer.zip", data: bytesOf("PK\0 Sommerfeld") },
    { name: "plan.zip", data: bytesOf("PK\0 plan") },
    { name: "wide.txt", data: wideText("by Sommerfeld, paid") },
  ];
  const { end } = await openForCommands((await addAttachmentsToFile(form, attached)).bytes);
  await runRedactionCheck(async () => frontDrawing()!.bytes!, withoutName(), "form.pdf");
  const { findings } = redactionCheckStore.get().result!;
  expect(findings.map(fixTitle).sort()).toEqual([
    "Blanks the redacted words in this part of the file",
    'Removes the attached file "offer.zip"',
    "Removes the script that holds them",
  ]);
  await fixFindings(findings);
  expect(redactionCheckStore.get()).toMatchObject({
    result: { findings: [] },
    fixed: `Removed 1 script, removed the attached file "offer.zip", blanked the words in 1 part of the file, and checked the file again.`,
  });
  const bytes = frontDrawing()!.bytes!;
  expect((await listAttachments(bytes)).embedded.map(({ name }) => name)).toEqual(["plan.zip", "wide.txt"]);
  expect(await readAttachment(bytes, "wide.txt")).toEqual(wideText("by           , paid"));
  const fields = fileFields(await loadPdfAsIs(bytes));
  const actions = ["send", "print"].map((name) => String(fields.get(name)![0].dict.get(PDFName.of("A"))));
  expect(actions.map((text) => text.match(/beep|print/g))).toEqual([["beep"], ["print", "beep"]]);
  await end();
});

test("what is taken out of markups is in no earlier state of the saved file either", async () => {
  const first = await openForCommands(testForm({ price: { entries: "/FT /Tx /V (100)" } }));
  const note = { page: 0, box: { x1: 20, y1: 20, x2: 60, y2: 60 }, rotation: 0, contents: "For Sommerfeld" };
  const room = {
    "quorvel.space": { name: "Sommerfeld office", number: "1.04" },
    "quorvel.columns": { a: "Sommerfeld" },
  };
  first.drawing.store.add([
    createAnnotation("square", { ...note, id: "a" }),
    createAnnotation("square", { ...note, id: "b" }, { author: "Jane Sommerfeld" }),
    createAnnotation("square", { ...note, id: "c", contents: "", data: room }),
  ]);
  const marked = await first.adapter.savePdf();
  await first.end();
  const { adapter, end } = await openForCommands(marked);
  await runRedactionCheck(bytesToCheck, withoutName(), "form.pdf");
  expect(redactionCheckStore.get().result!.findings).toHaveLength(3);
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  expect(new TextDecoder("latin1").decode(await adapter.savePdf())).not.toMatch(/Sommerfeld|0053006F006D006D/i);
  await end();
});

test("words in a name go with what holds them", async () => {
  const form = testForm({ price: { entries: "/FT /Tx /V (100) /A << /S /GoTo /D /Sommerfeld >>" } });
  const { end } = await openForCommands(form);
  await runRedactionCheck(async () => frontDrawing()!.bytes!, withoutName(), "form.pdf");
  expect(redactionCheckStore.get().result!.findings).toHaveLength(1);
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true, findings: [] });
  await end();
});
