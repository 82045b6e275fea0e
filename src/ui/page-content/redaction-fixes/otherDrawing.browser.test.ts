import {
  bringBackCheck,
  bytesToCheck,
  closeRedactionCheck,
  lastCheckInputs,
  leftAfterCheck,
  redactionCheckStore,
  runRedactionCheck,
} from "@app/commands/content/redaction-check/runRedactionCheck";
import { insertBlank } from "@app/commands/pages/pageOrder";
import { openForCommands } from "@app/commands/pages/testCommands";
import { activate } from "@app/drawings/tabs/drawingTabs";
import type { ToastChoice } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { noteChange, tabOf } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { insertTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { addAttachmentsToFile } from "@quorvel/editing/pages/files/attachments/documentAttachments";
import { testForm } from "@quorvel/forms/fields/testForm";
import { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test, vi } from "vitest";
import { fixFindings } from "./fixFindings";

const SECRET = "Sommerfeld";
const A4 = { width: 595, height: 842 };
const addTab = (added: Drawing) => viewerStore.set({ tabs: insertTab(viewerStore.get().tabs, tabOf(added)) });
const note = (id: string) =>
  createAnnotation("square", {
    ...{ page: 0, box: { x1: 20, y1: 20, x2: 60, y2: 60 }, rotation: 0, contents: `For ${SECRET}` },
    id,
  });

test.each([
  ["before", true],
  ["while", false],
])("fixes all in the drawing that was checked, though another came to the front %s it began", async (_, isBefore) => {
  const form = testForm({ client: { entries: `/FT /Tx /V (${SECRET} Works)` } });
  const data = new TextEncoder().encode(`Paid by ${SECRET}`);
  const { bytes } = await addAttachmentsToFile(form, [{ name: "a.txt", data }]);
  const { adapter, drawing: checked, end } = await openForCommands(bytes);
  checked.store.add([note("a")]);
  addTab(checked);
  const other = await inTurn((turn) => adapter.open(bytes.slice(), "other.pdf", turn));
  await vi.waitFor(() => expect(other.ownMarkups).toBe("read"));
  other.store.add([note("b")]);
  addTab(other);
  await activate(checked.id);
  const before = { bytes: other.bytes, changes: other.changes, markups: other.store.all() };

  const inputs = { drawing: checked, pageIds: checked.pageIds, areas: [], areaTexts: [SECRET] };
  await runRedactionCheck(bytesToCheck, inputs, "plan.pdf");
  const { findings } = redactionCheckStore.get().result!;
  if (isBefore) await activate(other.id);
  const fixing = fixFindings(findings);
  if (!isBefore) await activate(other.id); // Ctrl+Alt+Right
  await fixing;

  expect(other.changes).toBe(before.changes);
  expect(other.bytes).toBe(before.bytes);
  expect(other.store.all()).toEqual(before.markups);
  expect(checked.store.get("a")?.contents).not.toContain(SECRET);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  expect(frontDrawing()).toBe(other);
  await end();
});

test("a check is told although another drawing's has begun meanwhile", async () => {
  const form = testForm({ client: { entries: `/FT /Tx /V (${SECRET} Works)` } });
  const { adapter, drawing: first, end } = await openForCommands(form);
  const second = await inTurn((turn) => adapter.open(form.slice(), "second.pdf", turn));
  const inputsOf = (drawing: Drawing) => ({ drawing, pageIds: drawing.pageIds, areas: [], areaTexts: [SECRET] });
  await Promise.all([
    runRedactionCheck(async () => form, inputsOf(first), "first.pdf"),
    runRedactionCheck(async () => form, inputsOf(second), "second.pdf"),
  ]);
  expect(redactionCheckStore.get()).toMatchObject({ open: true, running: false, name: "second.pdf" });
  expect(appStore.get().toast).toMatchObject({ text: "first.pdf: 1 thing left in the file" });

  noteChange(first); // the redaction: the file on the disk is as before
  await runRedactionCheck(async () => form, { ...inputsOf(first), areaTexts: ["gone"] }, "first.pdf");
  expect(appStore.get().toast?.text).toMatch(/Passed: .* until then, its file still holds what was redacted\.$/);
  await end();
});

test("what was found is shown and redacted where its page stands by now", async () => {
  const form = testForm({ client: { entries: "/FT /Tx /V (100)" } });
  const { drawing, end } = await openForCommands(form);
  addTab(drawing);
  const box = { x1: 20, y1: 20, x2: 60, y2: 60 };
  drawing.store.add([createAnnotation("square", { page: 0, box, rotation: 0, contents: `For ${SECRET}` })]);
  const { pageIds } = drawing;
  const checking = runRedactionCheck(
    bytesToCheck,
    { drawing, pageIds, areas: [{ ...box, page: 0 }], areaTexts: [SECRET] },
    "plan.pdf",
  );
  closeRedactionCheck();
  const addPage = () => insertBlank([1], "before", 1, A4);
  await addPage();
  await checking;
  expect(redactionCheckStore.get().open).toBe(false);
  const { toast } = appStore.get();
  const pagesFound = () => redactionCheckStore.get().result?.findings.map(({ page }) => page);

  await addPage();
  (toast!.action as ToastChoice).run();
  await vi.waitFor(() => expect(pagesFound()).toEqual([3]));
  expect(lastCheckInputs()?.areas).toMatchObject([{ page: 2 }]);

  const { findings } = redactionCheckStore.get().result!;
  await addPage();
  const before = drawing.bytes;
  await fixFindings(findings);
  expect(drawing.bytes).toBe(before);
  expect(pagesFound()).toEqual([4]);
  expect(redactionCheckStore.get().fixed).toMatch(/^Pages were moved .* nothing was fixed/);
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  await end();
});

test("after a crash the check tells again where words were left, and takes them out of the properties", async () => {
  const document = await PDFDocument.load(testForm({ client: { entries: `/FT /Tx /V (${SECRET})` } }));
  document.setSubject(`House ${SECRET}`);
  const { drawing, end } = await openForCommands(await document.save());
  addTab(drawing);
  const inputs = { drawing, pageIds: drawing.pageIds, areas: [], areaTexts: [SECRET] };
  await runRedactionCheck(bytesToCheck, inputs, "plan.pdf");
  const left = leftAfterCheck(drawing)!;
  expect(left.map(({ kind }) => kind).sort()).toEqual(["form value", "info"]);
  expect(JSON.stringify(left)).not.toContain(SECRET);

  await bringBackCheck(drawing, left);
  const sentences = () => redactionCheckStore.get().result?.findings.map(({ say }) => say);
  expect(redactionCheckStore.get().open).toBe(true);
  expect(sentences()).toContain("Redacted content was left in the document's properties");
  await fixFindings(redactionCheckStore.get().result!.findings);
  expect(sentences()).toEqual(["Redacted content was left in a form field"]);
  expect((await PDFDocument.load(drawing.bytes!)).getSubject() ?? "").not.toContain(SECRET);
  expect(leftAfterCheck(drawing)).toEqual([{ kind: "form value", page: 0 }]);
  await end();
});
