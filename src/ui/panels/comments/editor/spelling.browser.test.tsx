/*
 * Runs the comment editor and the spelling dialog in a real browser, with each test rendering into
 * a root and host of its own. The editor tests wait for the field's data-spell-misses, as marks
 * appear only after a delay and an asynchronous check. The dialog test fills the app and form
 * stores instead, and its fake adapter writes edits back into the app store, where the dialog's
 * code reads them again. The stores are emptied after each test, so that no rows or fields reach
 * the next one.
 */
import "@app/widgets/look";
import { formsStore } from "@app/forms/formsStore";
import type { MarkupRow } from "@app/model/markupRow";
import { setSpellLanguage } from "@app/spell/checker/checker";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupEdit } from "@app/state/engine-access/operations/edits";
import { type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { FormModel } from "@quorvel/forms/fields/model/formModel";
import { squareAt, storeOf } from "@quorvel/tools/testMarkups";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { RichReplyEditor } from "./RichReplyEditor";
import { SpellCheckDialog } from "./SpellCheckDialog";

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(900, 700);
  setSpellLanguage("en-GB");
  host = document.createElement("div");
  // Words outside the window are not checked, so the host has a fixed place well within the
  // viewport.
  host.style.cssText = "position: fixed; inset: 40px auto auto 40px; width: 320px";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  // The marks are kept in a map of their module, outside React. Unmounting makes the editor give
  // up its own before the next test.
  root.unmount();
  host.remove();
  appStore.reset();
  formsStore.set({ model: null });
  localStorage.clear();
});

const show = (view: ReactNode) => root.render(view);
const comment = () => page.getByRole("textbox", { name: "Comment" });
/**
 * Undefined until a first check has ended, then the marked words in text order with spaces between
 * them. An empty string means that nothing is marked.
 */
const misses = () => comment().element().dataset.spellMisses;
const typed = vi.fn<(runs: readonly RichTextRun[]) => void>();
/**
 * Reads the latest call, so an edit must have come before; without one this throws.
 */
const typedText = () => runsText(typed.mock.lastCall![0]);

/**
 * One mock serves for both commit and cancel, so a single assertion shows that the editor was left
 * in neither way.
 */
function showEditor(runs: readonly RichTextRun[]) {
  const leave = vi.fn();
  show(<RichReplyEditor autoFocus runs={runs} onChange={typed} onCommit={leave} onCancel={leave} />);
  return leave;
}

/** Where a word of the comment is on the screen, within the comment. */
function placeOf(word: string) {
  const field = comment().element();
  const walker = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
  // Moves on to the first text node that contains the word. The word must stand whole in one node:
  // the loop ends on nothing else, so a word that is split over two styles can't be asked for.
  while (!walker.nextNode()?.textContent?.includes(word));
  const range = document.createRange();
  const start = walker.currentNode.textContent!.indexOf(word);
  range.setStart(walker.currentNode, start);
  range.setEnd(walker.currentNode, start + word.length);
  const [box, outer] = [range.getBoundingClientRect(), field.getBoundingClientRect()];
  // The middle of the word, counted from the corner of the field, because the click takes its
  // position relative to the element.
  return { x: box.left + box.width / 2 - outer.left, y: box.top + box.height / 2 - outer.top };
}
const openMenu = (word: string) => userEvent.click(comment(), { button: "right", position: placeOf(word) });

test("misspelt words are marked over styles, but not over lines", async () => {
  showEditor([
    { text: "The lin" },
    { text: "tel", bold: true },
    { text: " over dor\nand\nwindow mis" },
    { text: "ing", bold: true },
  ]);
  // "lin" and "tel" join to "lintel", which is right, and "mis" and "ing" to "mising", which is
  // not. The line breaks end "dor" and "and", so these don't run into the next word.
  await expect.poll(misses).toBe("dor mising");
  // The highlight has one range per word, even where the word covers two text nodes.
  expect(CSS.highlights.get("qv-spell")?.size).toBe(2);
  root.render(null);
  await expect.poll(() => CSS.highlights.has("qv-spell")).toBe(false);
});

test("a suggestion takes the word's place without leaving the text, and undo takes it back", async () => {
  const leave = showEditor([{ text: "Plasterbord by others" }]);
  await expect.poll(misses).toBe("Plasterbord");
  await openMenu("Plasterbord");
  await userEvent.click(page.getByRole("menuitem", { name: "Plasterboard" }));
  expect(typedText()).toBe("Plasterboard by others");
  await expect.poll(misses).toBe("");
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(typedText()).toBe("Plasterbord by others");

  // A right click finds a word only among the current marks, so the menu can't be opened again
  // until the restored text has been checked.
  await expect.poll(misses).toBe("Plasterbord");
  await openMenu("Plasterbord");
  await userEvent.click(page.getByRole("menuitem", { name: "Add to dictionary" }));
  // The text itself stays the same here. The mark goes because a change of the spelling also plans
  // a new check, as typing does.
  await expect.poll(misses).toBe("");
  expect(document.activeElement).toBe(comment().element());
  expect(leave).not.toHaveBeenCalled();
});

test("a browser without highlights gets lines over the page", async () => {
  // The kind of marks is chosen each time they are shown, so this must come before the editor's
  // first check.
  vi.stubGlobal("Highlight", undefined);
  showEditor([{ text: "A dor" }]);
  await expect.poll(() => document.querySelectorAll(".spelling-lines i").length).toBe(1);
  const line = document.querySelector(".spelling-lines i")!.getBoundingClientRect();
  const { top, bottom } = comment().element().getBoundingClientRect();
  // A line is placed 2 px above the bottom of its word's box and is as wide as the word, so it has
  // to lie within the field.
  expect(line.top > top && line.bottom < bottom && line.width > 10).toBe(true);
  root.render(null);
  await expect.poll(() => document.querySelector(".spelling-lines")).toBeNull();
  // Comes after the lines have gone: with highlights available again, clearing the marks would no
  // longer remove the drawn lines.
  vi.unstubAllGlobals();
});

/**
 * The cast covers the fields that are left out, which are undefined when the test runs. Those
 * given in the last argument win over the defaults.
 */
function row(id: string, contents: string, fields: Partial<MarkupRow> = {}): MarkupRow {
  return { ...({ id, contents, page: 1, replies: [], locked: false } as unknown as MarkupRow), ...fields };
}
const reply = (id: string, text: string) => ({ id, text, author: "", date: "" });

/** A drawing whose rows follow what is written into it. */
function openDrawing(rows: readonly MarkupRow[]): void {
  // An edit without contents leaves the text alone, while an empty string is still written.
  const changed = ({ contents }: MarkupEdit, text: string) => contents ?? text;
  // An id can be that of a markup or of a reply, so both are searched. The write must show in the
  // store at once, because storeItems reads the texts back to tell whether they were stored.
  const updateMarkups = (ids: readonly string[], edit: MarkupEdit) =>
    appStore.set(({ markups }) => ({
      markups: markups.map((one) => ({
        ...one,
        ...(ids.includes(one.id) && { contents: changed(edit, one.contents), rich: undefined }),
        replies: one.replies.map((each) =>
          ids.includes(each.id) ? { ...each, text: changed(edit, each.text) } : each,
        ),
      })),
    }));
  // Each reply is looked up here before it may be corrected, and one that is not found is left
  // alone. The author of "r2" keeps that reply out.
  const store = storeOf(
    ...["r1", "r3", "r4"].map((id) => squareAt(id)),
    squareAt("r2", 0, 0, { author: "Somebody else" }),
  );
  setCurrentAdapter(fakeAdapter({ updateMarkups, annotationStore: () => store }));
  appStore.set({ markups: rows, author: "Ines" });
}

const texts = () =>
  appStore.get().markups.flatMap(({ contents, replies }) => [contents, ...replies.map(({ text }) => text)]);
const shownWord = () => document.querySelector("dialog mark")?.textContent;
const press = (name: string) => userEvent.click(page.getByRole("button", { name, exact: true }));

test("the dialog corrects all texts but those that are locked or somebody else's", async () => {
  // The lock on "b" also keeps out its reply, although "r3" by itself could be edited. The empty
  // comment of "d" is skipped, but its reply is still checked.
  openDrawing([
    row("a", "A dor and a dor, no dork", { replies: [reply("r1", "Which dor?"), reply("r2", "The dor there")] }),
    row("b", "A locked dor", { locked: true, replies: [reply("r3", "A dor")] }),
    row("c", "Not my dor", { notMine: true }),
    row("d", "", { replies: [reply("r4", "Not a windw")] }),
  ]);
  const widget = { id: "f", page: 0, fieldName: "f", fieldType: "Tx", rect: { x1: 0, y1: 0, x2: 9, y2: 9 } };
  const facts = { fieldFlags: 0, annotationFlags: 4, value: "My dor", defaultValue: null, options: [], actions: {} };
  const more = { appearanceStates: [], maxLength: null, alignment: 0, fontSize: null, rotation: 0 };
  const model = await FormModel.fromPageAccess(
    {
      pageCount: 1,
      widgets: async () => [{ ...widget, ...facts, ...more } as PageWidget],
      calculationOrder: async () => [],
    },
    { policy: { submitForm: () => false, launch: () => false } },
  );
  formsStore.set({ model });
  show(<SpellCheckDialog />);
  await expect.poll(shownWord).toBe("dor");
  expect(appStore.get().selection).toEqual(["a"]);
  const field = page.getByRole("textbox", { name: "Change to" });
  await expect.element(field).toHaveValue("door");
  // Changes this one place only; the second "dor" of the same text becomes the next word shown.
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => texts()[0]).toBe("A door and a dor, no dork");
  await expect.poll(() => document.querySelector(".context")?.textContent).toContain("A door and a dor");
  await press("Change all");
  // By now "dor" is replaced in the rest of "a", in "r1" and in the form field, so the search goes
  // on to the reply of "d".
  await expect.poll(shownWord).toBe("windw");
  // Fields come after all comments in the list and are stored through the form, not through the
  // adapter's updateMarkups.
  expect(model.field("f")?.value).toBe("My door");
  await press("Ignore");
  await expect.element(page.getByText("No more misspelt words")).toBeVisible();
  // The ignored "windw" stays as it was, as do the texts that may not be edited.
  expect(texts()).toEqual([
    ...["A door and a door, no dork", "Which door?", "The dor there"],
    ...["A locked dor", "A dor", "Not my dor", "", "Not a windw"],
  ]);
});
