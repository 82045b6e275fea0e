/*
 * Drives PDF forms through the real frame: the tests open small forms, type and click as a person
 * would, and compare the sheet, the form model in the store and the saved file. Saved values are
 * read by writing the drawing out and loading those bytes again, so they show what a reader of the
 * file would get. Many steps finish later than the call that starts them, which is why
 * expectations on the sheet are often wrapped in a retrying wait. Undo and redo run through nearly
 * all tests, and their order matters because each one takes back or repeats the latest step.
 */
import { getMarkupAdapter } from "@app/adapter/engine/makeAdapter";
import { setHiddenWidgets } from "@app/adapter/form-fields/hiddenWidgets";
import { encryptInWorker } from "@app/commands/document-tools/encryption";
import { redoCommand, undoCommand } from "@app/commands/markup-and-view/undo";
import { deletePages, insertBlank, rotatePages } from "@app/commands/pages/pageOrder";
import { chooseRibbonTab } from "@app/commands/tool-choice/chooseTool";
import { loadXfdfFile } from "@app/drawings/exporting/saveMarkups";
import { openBytes } from "@app/drawings/opening/openBytes";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { addField, changeField, removeFields } from "@app/forms/design/designCommands";
import { selectFields } from "@app/forms/design/designStore";
import { askForSignature, createFromDialog } from "@app/forms/filling/fillTools";
import { formsStore } from "@app/forms/formsStore";
import { resetForm } from "@app/forms/openForm";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { hasFlag } from "@quorvel/forms/fields/model/formField";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { testForm } from "@quorvel/forms/fields/testForm";
import { designForm } from "@quorvel/forms/fields/writing/designFields";
import { decodedText, fileFields, inherited } from "@quorvel/forms/fields/writing/fileFields";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

const adapter = getMarkupAdapter();

/**
 * The total adds a and b. As b starts with 2, typing 1.5 into a gives 3.5.
 */
const FORM = testForm({
  a: { entries: "/FT /Tx" },
  b: { entries: "/FT /Tx /V (2)" },
  sum: { entries: "/FT /Tx", calculate: 'AFSimple_Calculate("SUM", new Array("a", "b"));' },
  done: { entries: "/FT /Btn" },
});

const SIGNATURE: SignaturePicture = {
  kind: "ink",
  strokes: [
    [
      { x: 0, y: 0 },
      { x: 60, y: 20 },
    ],
  ],
  colour: "#1d4ed8",
  width: 2,
};

beforeEach(showFrame);

/**
 * Looks the element up anew at each call, because the sheet may replace its fields after a page
 * command or a change of drawing.
 */
const entry = (name: string) => document.querySelector<HTMLInputElement>(`.qv-field [aria-label="${name}"]`);

async function savedValues(): Promise<object> {
  const document = await loadPdfAsIs((await adapter.savePdfReport()).bytes);
  const values = Array.from(fileFields(document), ([name, [field]]) => {
    const value = inherited(document, field, "V");
    // Text values are decoded, while a button's value is a PDF name and comes out with its slash,
    // such as /Yes. A field without a value gives undefined, which toEqual treats like a missing
    // key.
    return [name, decodedText(value) ?? value?.toString()];
  });
  return Object.fromEntries(values);
}

test("fields on a layer that is switched off are not on the sheet", async () => {
  await openBytes(FORM, "form.pdf");
  await soon(() => expect(entry("a")?.checkVisibility()).toBe(true));
  const { widgetId } = entry("a")!.closest<HTMLElement>("[data-widget-id]")!.dataset;
  // The callback answers false for the layer, so the one widget tied to it disappears while b,
  // which is not in the map, stays. Passing null twice lifts the hiding.
  setHiddenWidgets(new Map([[widgetId!, { type: "OCG", id: "layer" }]]), () => false);
  expect([entry("a"), entry("b")].map((field) => field?.checkVisibility())).toEqual([false, true]);
  setHiddenWidgets(null, null);
  expect(entry("a")?.checkVisibility()).toBe(true);
});

test("a button of the form shows a hidden field, also in the file, and undo hides it again", async () => {
  // In a PDF Hide action, /H false means that the named field is shown.
  const action = "/A << /S /Hide /T (more) /H false >>";
  const form = testForm({
    a: { entries: "/FT /Tx" },
    show: { entries: `/FT /Btn /Ff 65536 ${action}` },
    more: { entries: "/FT /Tx /V (7)" },
  });
  // The field is hidden in the bytes themselves, before the app opens them.
  await openBytes(await designForm(form, (designer) => designer.setHidden("more", true)), "form.pdf");
  const button = () => document.querySelector<HTMLElement>('.qv-field[aria-label="show"]');
  await soon(() => expect(button()).not.toBeNull());
  entry("a")!.focus();
  // Typed before the button is pressed, so that the undo below can be seen to take back the
  // showing alone and leave this 5 in place.
  await userEvent.keyboard("5");
  expect(entry("more")).toBeNull();
  button()!.click();
  await soon(() => expect(entry("more")?.value).toBe("7"));
  expect(entry("a")?.value).toBe("5");
  await undoCommand();
  await soon(() => expect([entry("a")?.value, entry("more")]).toEqual(["5", null]));
});

test("a form is filled in by keyboard, and no letter is lost", { timeout: 60_000 }, async () => {
  await openBytes(FORM, "form.pdf");
  await soon(() => expect(entry("a")).not.toBeNull());
  const first = frontDrawing()!;
  expect(await savedValues()).toEqual({ b: "2" }); // looking at it changes nothing

  entry("a")!.focus();
  // The three tabs go from a over b and sum to done, where the space ticks the box. The total is
  // then 1.5 + 2 = 3.5.
  await userEvent.keyboard("1.5{Tab}{Tab}{Tab} ");
  expect(document.activeElement).toBe(entry("done"));
  const filled = { a: "1.5", b: "2", sum: "3.5", done: "/Yes" };
  expect(await savedValues()).toEqual(filled);

  // Left in the middle of a word, and found again.
  entry("a")!.focus();
  // No Tab follows, so the field still has the focus when the other drawing opens. The 5 must
  // survive that: 1.5 becomes 1.55 and the total 3.55.
  await userEvent.keyboard("{End}5");
  await openBytes(testForm({ other: { entries: "/FT /Tx" } }), "other.pdf");
  await soon(() => expect(entry("other")).not.toBeNull());
  // The other form's only field has no value, so nothing of the first form may show up here.
  expect(await savedValues()).toEqual({});
  await activate(first.id);
  await soon(() => expect(entry("a")?.value).toBe("1.55"));
  expect(await savedValues()).toEqual({ ...filled, a: "1.55", sum: "3.55" });

  // A page command works on the drawing with its values, and emptying a field afterwards counts too.
  await rotatePages([1], 90);
  await soon(() => expect(entry("a")?.value).toBe("1.55"));
  entry("a")!.select();
  await userEvent.keyboard("{Delete}");
  // An emptied field is saved as an empty text, not left at its old value, and the total falls
  // back to b's 2.
  expect(await savedValues()).toEqual({ ...filled, a: "", sum: "2" });
});

test("undo brings back a cleared form, after what was filled in since", async () => {
  await openBytes(FORM, "form.pdf");
  await soon(() => expect(entry("a")).not.toBeNull());
  entry("a")!.focus();
  // Backspace clears the 2 that b came with before 7 is typed, so the total is 1 + 7 = 8.
  await userEvent.keyboard("1{Tab}{Backspace}7{Tab}{Tab} ");
  const filled = { a: "1", b: "7", sum: "8", done: "/Yes" };
  expect(await savedValues()).toEqual(filled);
  resetForm();
  expect(await savedValues()).toMatchObject({ a: "", b: "", sum: "0" });
  expect(appStore.get().toast).toMatchObject({ action: { label: "Undo" } });
  entry("a")!.focus();
  await userEvent.keyboard("4");
  // The first undo takes back the 4 typed after clearing, the second the clearing itself. The
  // redos then go through the same two steps forwards.
  await undoCommand();
  expect(await savedValues()).toMatchObject({ a: "", b: "", sum: "0" });
  await undoCommand();
  expect(await savedValues()).toEqual(filled);
  await redoCommand();
  expect(await savedValues()).toMatchObject({ a: "", b: "", sum: "0" });
  await redoCommand();
  expect(await savedValues()).toMatchObject({ a: "4", b: "", sum: "4" });

  // What a colleague's file fills in can be taken back, too.
  const theirs = adapter.exportXfdf()!;
  await openBytes(FORM, "copy.pdf");
  await soon(() => expect(entry("b")?.value).toBe("2"));
  await loadXfdfFile(new File([theirs], "theirs.xfdf"));
  expect(await savedValues()).toMatchObject({ a: "4", b: "", sum: "4" });
  await undoCommand();
  expect(await savedValues()).toMatchObject({ a: "", b: "2", sum: "2" });

  // It counts more than what was typed before, and less than a signature.
  entry("a")!.focus();
  await userEvent.keyboard("9");
  // Makes b count as locked, as a signature would. The file may then replace the typed 9 in a by
  // 4, but b keeps its 2 and the message counts one locked field.
  formsStore.get().model!.lockOf = (name) => (name === "b" ? "Locked" : null);
  await loadXfdfFile(new File([theirs], "theirs.xfdf"));
  expect(await savedValues()).toMatchObject({ a: "4", b: "2" });
  expect(appStore.get().toast?.text).toMatch(/1 field is locked/);
});

test("a form that a password keeps from being filled in isn't cleared", async () => {
  const permissions = { ...DEFAULT_PERMISSIONS, annotate: false, fillForms: false };
  const passwords = { openPassword: "", permissionsPassword: "owner", permissions };
  // Encrypts a copy, so the bytes shared by the other tests stay as they are.
  await openBytes(await encryptInWorker(FORM.slice(), { kind: "passwords", ...passwords }), "locked.pdf");
  // Waits for the model and not for an entry on the sheet, since the check is about values the
  // form holds.
  await soon(() => expect(formsStore.get().model?.field("b")?.value).toBe("2"));
  resetForm();
  expect(formsStore.get().model?.field("b")?.value).toBe("2");
  expect(appStore.get().toast?.text).toContain("does not allow filling in");
});

test("a form is designed without a pause, and each step can be undone and done again", {
  timeout: 60_000,
}, async () => {
  await openBytes(FORM, "form.pdf");
  await soon(() => expect(entry("a")).not.toBeNull());
  chooseRibbonTab("forms");
  showRightPanel("forms");
  // Boxes are 30 high with 10 between them: row 0 spans 300 to 330, row 3 spans 420 to 450.
  const box = (row: number) => ({ x1: 50, y1: 300 + 40 * row, x2: 250, y2: 330 + 40 * row });
  const kinds = ["text", "radio", "radio", "list"] as const;
  // All four are started without waiting for one another. The two radio buttons join in one field,
  // so four additions give three new names.
  await Promise.all(kinds.map((kind, row) => addField(kind, 0, box(row))));
  selectFields(["a"]);
  const field = (name: string) => document.querySelector<HTMLInputElement>(`.properties input[aria-label="${name}"]`)!;
  await soon(() => expect(field("Name")?.value).toBe("a"));
  await userEvent.tripleClick(field("Name"));
  // The triple click has selected the old name, so typing replaces it. Tab leads on to the label
  // and then to the switch, which the space turns on.
  await userEvent.keyboard("rooms{Tab}Number of rooms{Tab} ");
  const names = () => formsStore.get().model?.fields.map(({ name }) => name);
  const designed = ["rooms", "b", "sum", "done", "Text 1", "Choice 1", "List 1"];
  expect(names()).toEqual(designed);
  const inFile = async () => [...fileFields(await loadPdfAsIs((await adapter.savePdfReport()).bytes)).entries()];
  const saved = await inFile();
  expect(saved.map(([name]) => name)).toEqual(designed);
  expect(saved[0][1][0].dict.toString()).toMatch(/\/TU <[^>]+>/);
  // Flag value 2 is the required flag of a PDF field; the word boundary keeps 20 or 21 from
  // matching.
  expect(saved[0][1][0].dict.toString()).toMatch(/\/Ff 2\b/);
  // Index 5 is Choice 1, which holds both radio buttons.
  expect(saved[5][1][0].widgets).toHaveLength(2);

  await userEvent.click(document.querySelector('[data-field="b"]')!, { button: "right" });
  expect(viewerStore.get().menu?.target).toEqual({ kind: "field", count: 1 });
  await userEvent.keyboard("{Escape}");

  // The name, the label, the switch, and two of the new fields.
  for (let step = 0; step < 5; step++) undoCommand();
  const before = ["a", "b", "sum", "done", "Text 1", "Choice 1"];
  await soon(async () => expect([names(), (await inFile()).map(([name]) => name)]).toEqual([before, before]));
  for (let step = 0; step < 5; step++) redoCommand();
  await soon(async () => expect([names(), (await inFile()).map(([name]) => name)]).toEqual([designed, designed]));

  // Fields that only the sheet has come back with their page.
  const onSheet = () => document.querySelectorAll("[data-field]").length;
  const count = onSheet();
  // A second page is needed first, so that a page is left when the one with the fields is deleted.
  await insertBlank([1], "after", 1, { width: 300, height: 300 });
  await deletePages([1]);
  await soon(() => expect(onSheet()).toBe(0));
  // Brings back the deleted page with its fields; the next undo removes the blank page, leaving
  // one.
  undoCommand();
  await soon(() => expect(onSheet()).toBe(count));
  undoCommand();
  await soon(() => expect(appStore.get().doc.pages).toHaveLength(1));

  // Shown anew, the form is the one that was designed.
  const first = frontDrawing()!;
  await openBytes(testForm({ other: { entries: "/FT /Tx" } }), "other.pdf");
  await activate(first.id);
  await soon(() => expect(names()).toEqual(designed));
  // The history must outlast the change of drawing: the latest step is still the switch, so the
  // field is no longer required.
  undoCommand();
  await soon(() => expect(hasFlag(formsStore.get().model!.field("rooms")!, "required")).toBe(false));
});

test("a total goes along with pages and fields that are deleted, and with the values of a colleague", async () => {
  // The total already names far, a field that only comes into being further down, on the second
  // page.
  const calculate = 'AFSimple_Calculate("SUM", new Array("a", "b", "far"));';
  await openBytes(
    testForm({ a: { entries: "/FT /Tx" }, b: { entries: "/FT /Tx" }, sum: { entries: "/FT /Tx", calculate } }),
    "form.pdf",
  );
  await soon(() => expect(entry("a")).not.toBeNull());
  await insertBlank([1], "after", 1, { width: 300, height: 300 });
  await soon(() => expect(formsStore.get().model).not.toBeNull());
  // The page is counted from 0 here but from 1 in the page commands, so this is the page that
  // deletePages([2]) removes.
  await addField("text", 1, { x1: 50, y1: 50, x2: 200, y2: 80 });
  await changeField("Text 1", { name: "far" });
  const { model } = formsStore.get();
  model?.typeText("a", "1");
  model?.typeText("far", "4");
  const sum = () => formsStore.get().model?.field("sum")?.value;
  // 1 from a and 4 from far, with b still empty. Without the second page only the 1 remains.
  expect(sum()).toBe("5");
  await deletePages([2]);
  await soon(() => expect(sum()).toBe("1"));
  undoCommand();
  await soon(() => expect(sum()).toBe("5"));

  const typed = [
    { name: "b", value: "10" },
    { name: "sum", value: "10" },
  ];
  const xfdf = `<xfdf xmlns="http://ns.adobe.com/xfdf/"><quorvel-typed-values>${JSON.stringify(typed)}</quorvel-typed-values></xfdf>`;
  await loadXfdfFile(new File([xfdf], "colleague.xfdf"));
  // The file's own total of 10 isn't taken over: it is worked out again as 1 + 10 + 4.
  expect(sum()).toBe("15");

  selectFields(["b"]);
  await removeFields();
  // Without b the total is 1 + 4.
  expect(sum()).toBe("5");
  undoCommand();
  await soon(() => expect(sum()).toBe("15"));
});

test("a draft that was kept while a page was deleted has its total worked out with that page, when it is there", async () => {
  // The draft's total of 1 leaves out b, as if b's page had been deleted. With b's 2 in the opened
  // file the result has to be 3.
  const typed = ["a", "sum"].map((name) => ({ name, value: "1" }));
  const xfdf = `<xfdf xmlns="http://ns.adobe.com/xfdf/"><quorvel-typed-values>${JSON.stringify(typed)}</quorvel-typed-values></xfdf>`;
  // The draft arrives once after the form was read and once before. The second pass checks that no
  // model exists yet, or it would only repeat the first.
  for (const isFormRead of [true, false]) {
    await openBytes(FORM, "form.pdf");
    if (isFormRead) await soon(() => expect(entry("a")).not.toBeNull());
    else expect(formsStore.get().model).toBeNull();
    await adapter.importXfdf(xfdf, { replaceElements: true });
    await soon(() => expect(formsStore.get().model?.field("sum")?.value).toBe("3"));
  }
});

test("a total that appears with its fields does so after they were renamed, too", async () => {
  // Run as the validation script of sum, this hides the total while a is empty and shows it
  // otherwise.
  const isEmpty = 'event.target.hidden = (this.getField("a").value=="");';
  const form = testForm({
    a: { entries: "/FT /Tx" },
    sum: { entries: "/FT /Tx", calculate: 'AFSimple_Calculate("SUM", new Array("a"));', validate: isEmpty },
  });
  await openBytes(await designForm(form, (designer) => designer.setHidden("sum", true)), "form.pdf");
  await soon(() => expect(entry("a")).not.toBeNull());
  await changeField("a", { name: "rooms" });
  // Renaming alone must not show the total; it appears once rooms has a value.
  expect(entry("sum")?.checkVisibility()).toBe(false);
  entry("rooms")!.focus();
  await userEvent.keyboard("4");
  expect([entry("sum")?.checkVisibility(), entry("sum")?.value]).toEqual([true, "4"]);
  const [{ dict }] = fileFields(await loadPdfAsIs((await adapter.savePdfReport()).bytes)).get("sum")!;
  // The script in the file has to follow the new name as well, or it would ask for a field that no
  // longer exists.
  expect(textEntry(dictEntry(dictEntry(dict, "AA")!, "V")!, "JS")).toContain('getField("rooms")');
});

test("a form is designed, and a drawn signature belongs to its field", { timeout: 60_000 }, async () => {
  await openBytes(FORM, "form.pdf");
  await soon(() => expect(entry("a")).not.toBeNull());
  entry("a")!.focus();
  await userEvent.keyboard("4");
  chooseRibbonTab("forms");
  await addField("signature", 0, { x1: 50, y1: 300, x2: 250, y2: 350 });
  selectFields(["b"]);
  const box = () => document.querySelector<HTMLElement>("[data-chosen]")?.dataset.field;
  await soon(() => expect(box()).toBe("b"));
  // Keys go to the body and not into an entry, so they act on the chosen field instead of editing
  // text.
  const press = (key: string, ctrlKey = false) =>
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey, bubbles: true }));
  press("ArrowUp");
  press("z", true);
  await soon(() => expect(appStore.get().toast?.text).toBe("Undone: move field"));
  press("Delete");
  // With b deleted the total is a's 4 alone, and undo makes it 6 again. The undefined entries only
  // name fields that have no value.
  const signed = { a: "4", sum: "4", done: undefined, "Signature 1": undefined };
  await soon(async () => expect(await savedValues()).toEqual(signed));
  await undoCommand();
  await soon(async () => expect(await savedValues()).toEqual({ ...signed, sum: "6", b: "2" }));

  chooseRibbonTab("fillsign");
  await soon(() => expect(document.querySelector("[data-chosen]")).toBeNull());
  // The signature field was added last, after a, b, sum and done, so it is the fifth.
  const field = () => document.querySelectorAll<HTMLElement>(".qv-field")[4];
  await soon(() => expect(field()).toBeDefined());
  field().click();
  await soon(() => expect(document.querySelector(".signature-dialog canvas")).not.toBeNull());
  createFromDialog(SIGNATURE, null, false);
  const [drawn] = frontDrawing()!.store.all();
  expect(drawn).toMatchObject({ type: "ink", data: { "quorvel.signature.field": "Signature 1" } });
  // The ink has to stay within the field's box, 50 to 250 across and 300 to 350 up, give or take
  // one unit.
  expect(drawn.rect.x1).toBeGreaterThanOrEqual(49);
  expect(drawn.rect.y2).toBeLessThanOrEqual(351);
  // With nothing selected, the next click shows that a signed field selects its existing ink.
  adapter.requireMarkupEngine().selection.set([]);
  field().click();
  await soon(() => expect(appStore.get().selection).toEqual([drawn.id]));

  askForSignature({ role: "signature", purpose: "place" });
  createFromDialog(SIGNATURE, null, false);
  const sheet = document.querySelector(".qv-fill-place")!;
  const { x, y } = sheet.getBoundingClientRect();
  // The detail of a click is its count within a run of clicks. A 2 leaves the one markup alone,
  // and a 1 places the second.
  const click = (detail: number) => {
    sheet.dispatchEvent(new MouseEvent("click", { clientX: x + 50, clientY: y + 50, detail }));
    return frontDrawing()!.store.all().length;
  };
  expect([click(2), click(1)]).toEqual([1, 2]); // a double click in the dialog signs nothing
});
