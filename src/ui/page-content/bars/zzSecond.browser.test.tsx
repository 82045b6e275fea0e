/*
 * Logs what becomes of half-typed text when something else happens: its page moves, another
 * drawing comes to the front, or its tab closes. Each test opens an editor, waits until the field
 * has the keys, types " plan" and then sets off the disturbance. The expectations cover only that
 * focus; the outcome is printed from the page objects, the edit store, the toast and the tabs.
 * Fixed pauses give the app time to settle before each reading.
 */
import { openContentHandle, pageObjectsFor } from "@app/commands/content/contentHandle";
import { openTextEditor } from "@app/commands/content/edit-commands";
import { pageEditStore } from "@app/commands/content/redaction-marks/store";
import { deletePages } from "@app/commands/pages/pageOrder";
import { chooseTool } from "@app/commands/tool-choice";
import { openBytes } from "@app/drawings/opening";
import { activate, close } from "@app/drawings/tabs";
import { appStore } from "@app/state/app-store";
import { frontDrawing, isUnsaved } from "@app/state/drawing";
import { viewerStore } from "@app/state/viewer-store";
import { showFrame, soon } from "@app/ui/shell/frame/testFrame";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import type { TextBlock } from "@quorvel/text/editing/text-blocks";
import { beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";

/**
 * The text goes into a PDF string as it is, so it must not hold a backslash or an unpaired
 * bracket.
 */
const plan = (text: string) =>
  testPdf({
    3: testPage("/Resources << /Font << /F1 5 0 R >> >> /Contents 4 0 R", "0 0 400 300"),
    4: testStream(`BT /F1 20 Tf 40 200 Td (${text}) Tj ET`),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  });
beforeEach(async () => { await showFrame(); });
async function texts(): Promise<TextBlock[]> {
  await openContentHandle();
  return pageObjectsFor(0)!.filter((object): object is TextBlock => object.kind === "text");
}
/**
 * Null while no text is being edited, which the log lines allow for.
 */
const field = () => document.querySelector<HTMLTextAreaElement>(".page-text textarea");
const wait = (ms: number) => new Promise((r) => setTimeout(r, ms));

test("a page command ends while typing", { timeout: 60_000 }, async () => {
  const two = testPdf({
    3: testPage("/Resources << /Font << /F1 5 0 R >> >> /Contents 4 0 R", "0 0 400 300"),
    4: testStream("BT /F1 20 Tf 40 200 Td (Ground floor) Tj ET"),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    6: testPage("/Resources << /Font << /F1 5 0 R >> >> /Contents 7 0 R", "0 0 400 300"),
    7: testStream("BT /F1 20 Tf 40 200 Td (Roof) Tj ET"),
  });
  const first = await openBytes(two, "plan.pdf");
  console.log("pages", first!.pageIds.length);
  chooseTool("contentEdit");
  await openContentHandle();
  const roof = pageObjectsFor(1)![0] as TextBlock;
  // Started but not awaited, so that typing overlaps the deletion. It names the first page, which
  // moves the Roof text from index 1 to 0.
  const done = deletePages([1]);
  openTextEditor(1, roof);
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("{End} plan");
  console.log("deleted", await done);
  await wait(1000);
  // Read before Ctrl+Enter, to show whether the field outlived the deletion. Cutting the JSON
  // keeps the line short.
  console.log("still", field()?.value, JSON.stringify(pageEditStore.get().editing)?.slice(0, 60));
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  // By now texts, which reads index 0, should find the Roof page there.
  await wait(1500);
  console.log(
    "then",
    (await texts()).map((t) => t.text),
    "editing",
    pageEditStore.get().editing?.text,
    "toast",
    appStore.get().toast?.text,
    "alive",
    field() && document.activeElement === field(),
  );
});

test("another drawing opens while typing", { timeout: 60_000 }, async () => {
  const first = await openBytes(plan("Ground floor"), "plan.pdf");
  chooseTool("contentEdit");
  openTextEditor(0, (await texts())[0]!);
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("{End} plan");
  // Opening brings the new drawing to the front while the field still holds text that isn't on the
  // page.
  await openBytes(plan("Other"), "other.pdf");
  await wait(2000);
  console.log(
    "front",
    frontDrawing()?.name,
    "unsaved",
    isUnsaved(first!),
    "editing",
    JSON.stringify(pageEditStore.get().editing)?.slice(0, 100),
    "toast",
    appStore.get().toast?.text,
  );
  // Going back shows whether the typed text waits in the field or was written to the page.
  await activate(first!.id);
  await wait(2000);
  console.log(
    "back",
    frontDrawing()?.name,
    "editing",
    pageEditStore.get().editing?.text,
    "toast",
    appStore.get().toast?.text,
    (await texts()).map((t) => t.text),
  );
});

test("tab change by call while typing", { timeout: 60_000 }, async () => {
  const first = await openBytes(plan("Ground floor"), "plan.pdf");
  const other = await openBytes(plan("Other"), "other.pdf");
  // The drawing opened last is in front, so the first has to be activated before its text can be
  // edited. Unlike the test above, both tabs exist before typing starts.
  await activate(first!.id);
  openTextEditor(0, (await texts())[0]!);
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("{End} plan");
  await activate(other!.id);
  await wait(1500);
  await activate(first!.id);
  await wait(1500);
  console.log(
    "back2",
    frontDrawing()?.name,
    "editing",
    pageEditStore.get().editing?.text,
    "toast",
    appStore.get().toast?.text,
    (await texts()).map((t) => t.text),
    viewerStore.get().tabs.tabs.map((t) => t.dirty),
  );
});

test("close while typing", { timeout: 60_000 }, async () => {
  const first = await openBytes(plan("Ground floor"), "plan.pdf");
  openTextEditor(0, (await texts())[0]!);
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("{End} plan");
  // Kept as a promise, because closing may wait for an answer to a dialog that is only given
  // further down. Awaiting it here could hang the test.
  const closed = close(first!.id);
  await wait(1500);
  console.log("asked", document.querySelector("[role=dialog],[role=alertdialog]")?.textContent);
  for (const b of document.querySelectorAll("button")) if (/^Save/.test(b.textContent ?? "")) console.log("button", b.textContent);
  // Takes only a button that reads exactly "Save" and sits in a dialog, so a Save button elsewhere
  // in the window isn't pressed. If there is none, the click is skipped.
  const save = [...document.querySelectorAll("button")].find((b) => b.textContent === "Save" && b.closest("dialog,[role=alertdialog],[role=dialog]"));
  save?.click();
  await wait(4000);
  console.log("closed?", viewerStore.get().tabs.tabs.length, "toast", appStore.get().toast?.text, "editing", pageEditStore.get().editing?.text);
  // The race waits at most 100 ms more, and undefined is also what a close that is still pending
  // prints. With no drawing left, reading the texts may fail, which then counts as an empty list.
  console.log(await Promise.race([closed, wait(100)]), (await texts().catch(() => [])).map((t) => t.text));

});
