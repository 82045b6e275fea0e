/*
 * Checks in a real browser that text typed over a PDF page ends up where it belongs: written to
 * the page, kept with its drawing, or dropped. The tests open a small PDF built in memory, start
 * an edit through the app's commands or its stores, then send keys and pointer events to the live
 * field. Outcomes are read both from page objects fetched anew and from the shared stores. What
 * arrives later is awaited with soon, because a read right after the event could still see the old
 * state.
 */
import { clientBoxOnPage } from "@app/commands/content/contentCommands";
import { openContentHandle, pageObjectsFor } from "@app/commands/content/contentHandle";
import { openTextEditor } from "@app/commands/content/edit-commands/textEditor";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { deletePages } from "@app/commands/pages/pageOrder";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { openBytes } from "@app/drawings/opening/openBytes";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { showFrame, soon } from "@app/ui/shell/frame/testFrame";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";

/**
 * One page with one 20 point text. The font size test relies on that 20, and the link test opens
 * these same bytes under two names.
 */
const PLAN = testPdf({
  3: testPage("/Resources << /Font << /F1 5 0 R >> >> /Contents 4 0 R", "0 0 400 300"),
  4: testStream("BT /F1 20 Tf 40 200 Td (Ground floor) Tj ET"),
  5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
});

beforeEach(showFrame);

/**
 * Reads page index 0 only. The handle has to be open first, as the result of pageObjectsFor is
 * used without a null check.
 */
async function texts(): Promise<TextBlock[]> {
  await openContentHandle();
  return pageObjectsFor(0)!.filter((object): object is TextBlock => object.kind === "text");
}

/**
 * Looks the field up at each call, because it comes and goes with the edit and a kept element
 * would go stale.
 */
const field = () => document.querySelector<HTMLTextAreaElement>(".page-text textarea");

test("a text is typed where it stands, and a press beside it puts it onto the page", { timeout: 60_000 }, async () => {
  await openBytes(PLAN, "plan.pdf");
  chooseTool("contentEdit");
  openTextEditor(0, (await texts())[0]!);
  await soon(() => expect(document.activeElement).toBe(field()));
  // End puts the caret behind the existing text, so the typed part is added. Ctrl+B then turns the
  // whole field bold, which shows as weight 700.
  await userEvent.keyboard("{End} plan{Control>}b{/Control}");
  expect(getComputedStyle(field()!).fontWeight).toBe("700");

  // The menu of the spelling marks belongs to the field.
  const menu = document.createElement("div");
  menu.role = "menu";
  menu.ariaLabel = "Spelling";
  document.body.append(menu);
  // The menu hangs on the body, outside the field, yet a press on it must not count as a press
  // beside the text.
  menu.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  menu.remove();
  expect(pageEditStore.get().editing).not.toBeNull();

  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  await soon(() => expect(pageEditStore.get().selected?.object).toMatchObject({ text: "Ground floor plan" }));
  expect((await texts())[0]!.style.bold).toBe(true);

  // A refused size is put back, another one counts once the field is left.
  const size = page.getByRole("textbox", { name: "Font size" });
  // 401 is refused, so Enter brings back the 20 that the text had.
  await size.fill("401");
  await userEvent.keyboard("{Enter}");
  await expect.element(size).toHaveValue("20");
  await size.fill("30");
  // A dispatched pointerdown moves no focus by itself, so 30 only counts if the app's own listener
  // ends the input.
  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  await soon(() => expect(pageEditStore.get().selected?.object).toMatchObject({ style: { size: 30 } }));
});

test("a double-click on the next text ends one and opens the other, which gets what is typed meanwhile", {
  timeout: 60_000,
}, async () => {
  const rates = testPdf({
    3: testPage("/Resources << /Font << /F1 5 0 R >> >> /Contents 4 0 R", "0 0 400 300"),
    4: testStream("BT /F1 20 Tf 40 200 Td (18.40) Tj 0 -100 Td (42.75) Tj ET"),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  });
  await openBytes(rates, "rates.pdf");
  chooseTool("contentEdit");
  const [first, second] = await texts();
  openTextEditor(0, first!);
  await soon(() => expect(document.activeElement).toBe(field()));
  // No End key here: the typed figure replaces 18.40 as a whole, so the text must start out
  // selected.
  await userEvent.keyboard("19.90");
  const { x1, y1 } = clientBoxOnPage(0, second!.bounds)!;
  const at = { bubbles: true, clientX: x1 + 5, clientY: y1 + 5 };
  // Nothing is awaited between the press, the double-click and the keys. The keys come while the
  // first text is still being finished, and none of them may get lost or land in it.
  document.body.dispatchEvent(new PointerEvent("pointerdown", at));
  document.body.dispatchEvent(new MouseEvent("dblclick", at));
  await userEvent.keyboard("43.10");
  await soon(() => expect(field()?.value).toBe("43.10"));
  // The second text still reads 42.75 on the page, since 43.10 is only in the field so far.
  // Sorting makes the order of the objects irrelevant.
  expect((await texts()).map(({ text }) => text).sort()).toEqual(["19.90", "42.75"]);
  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  await soon(() => expect(pageEditStore.get().selected?.object).toMatchObject({ text: "43.10" }));
});

test("typed text waits on a drawing that is left, and follows its page", { timeout: 60_000 }, async () => {
  const sheet = (contents: string) =>
    testPage(`/Resources << /Font << /F1 5 0 R >> >> /Contents ${contents}`, "0 0 400 300");
  const sheets = testPdf({
    3: sheet("4 0 R"),
    4: testStream("BT /F1 20 Tf 40 200 Td (Ground floor) Tj ET"),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    6: sheet("7 0 R"),
    7: testStream("BT /F1 20 Tf 40 200 Td (Roof) Tj ET"),
  });
  const drawing = await openBytes(sheets, "sheets.pdf");
  await openContentHandle();
  // Not awaited, so that the deletion runs while the editor opens. Pages count from 1 here but
  // from 0 in openTextEditor: the Ground floor sheet goes, and Roof moves from index 1 to 0.
  const isDeleted = deletePages([1]);
  openTextEditor(1, pageObjectsFor(1)![0] as TextBlock);
  await soon(() => expect(document.activeElement).toBe(field()));
  await userEvent.keyboard("{End} plan");
  expect(await isDeleted).toBe(true);
  // Both the typed text and the page index of the edit must have survived the move.
  expect([field()?.value, pageEditStore.get().editing?.page]).toEqual(["Roof plan", 0]);

  await openBytes(PLAN, "plan.pdf"); // as when the system opens a file
  await soon(() => expect(appStore.get().toast?.text).toMatch(/^The text you typed on sheets.pdf is kept/));
  expect(field()).toBeNull();
  // Coming back opens the field again with the kept text, which Ctrl+Enter then puts onto the
  // page.
  await activate(drawing!.id);
  await soon(() => expect(field()?.value).toBe("Roof plan"));
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  await soon(() => expect(pageEditStore.get().selected?.object).toMatchObject({ text: "Roof plan" }));
});

test("an address that was typed for a text goes to it when its drawing is left", { timeout: 60_000 }, async () => {
  const drawing = (await openBytes(PLAN, "plan.pdf"))!;
  chooseTool("contentEdit");
  // Selects the text without opening its editor, which brings up the bar with the link button.
  pageEditStore.set({ selected: { page: 0, object: (await texts())[0]! } });
  await userEvent.click(page.getByRole("button", { name: "Add link" }));
  await userEvent.fill(page.getByRole("textbox", { name: "Web address" }), "https://example.com/boiler");
  await openBytes(PLAN, "other.pdf"); // as when the system opens a file
  await soon(() => expect([isUnsaved(drawing), frontDrawing()?.name]).toEqual([true, "other.pdf"]));
  // This drawing has the same text in the same place, so a link written to whichever drawing is in
  // front would show up here.
  expect((await texts())[0]!.style.link).toBeNull();
  await activate(drawing.id);
  expect((await texts())[0]!.style.link).toBe("https://example.com/boiler");
});

test("lists go on by themselves, and the field's own undo takes that back", { timeout: 60_000 }, async () => {
  await openBytes(PLAN, "plan.pdf");
  openTextEditor(0, (await texts())[0]!);
  await soon(() => expect(document.activeElement).toBe(field()));
  await page.getByRole("button", { name: "Numbered list" }).click();
  // Enter after "1. Ground floor" starts "2. ", and Enter after "Roof" starts "3. ". A further
  // Enter on that empty item removes its number and ends the list.
  await userEvent.keyboard("{End}{Enter}Roof{Enter}{Enter}");
  expect(field()!.value).toBe("1. Ground floor\n2. Roof\n");
  // Takes back one step, the removal of "3. ", which works only if list edits go through the
  // browser's undo history.
  document.execCommand("undo");
  expect(field()!.value).toBe("1. Ground floor\n2. Roof\n3. ");
  // Escape drops the edit, so the page keeps its old text without any number.
  await userEvent.keyboard("{Escape}");
  expect([pageEditStore.get().editing, (await texts())[0]!.text]).toEqual([null, "Ground floor"]);
});
