/*
 * Runs the prompts, dialogs and toasts in a real browser, all mounted together as they can meet on
 * a page. The tests drive them through the shared state, by showing a toast or asking a question,
 * then answer with real keys and clicks and check what the caller gets. Focus is checked often,
 * since it decides what Enter does and how long a toast stays. Some tests call the naming and
 * placing functions directly.
 */
import "@app/widgets/look";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import type { MarkupRow } from "@app/model/markupRow";
import { builtInStamps } from "@app/model/stamps/builtInStamps";
import { fillDynamicStamp } from "@app/model/stamps/dynamicStamp";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { requireAuthorName } from "@app/state/authorName";
import { askInDialog } from "@app/state/dialogQuestion";
import { requestDiscardConfirm } from "@app/state/discardConfirm";
import { isUnsaved } from "@app/state/drawing/changes";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { askToSave } from "@app/state/saveQuestion";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AuthorNamePrompt } from "./AuthorNamePrompt";
import { DiscardDrawingConfirm } from "./DiscardDrawingConfirm";
import { namePromptPlace, toastInBar } from "./promptPlaces";
import { QuestionDialog, SaveChangesDialog } from "./SaveChangesDialog";
import { ToastView } from "./ToastView";
import { cleanAuthorName, nameMarkupsIn, unnamedMarkupIds } from "./unnamedMarkups";

vi.mock("@app/commands/markup-and-view/markups", () => ({
  setAuthorName: (author: string) => appStore.set({ author }),
}));

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  // Any answer to the name prompt is remembered in local storage, and the prompt would not come by
  // itself in a later test.
  localStorage.removeItem("quorvel-markup.nameAsked");
  host = document.createElement("div");
  // The button is outside React's root, so a test can give it the focus first and see the focus
  // return to it.
  host.innerHTML = "<button>Before</button><div></div>";
  document.body.append(host);
  root = createRoot(host.lastElementChild!);
  root.render(
    <>
      <ToastView />
      <AuthorNamePrompt />
      <DiscardDrawingConfirm />
      <SaveChangesDialog />
      <QuestionDialog />
    </>,
  );
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
});

test("a toast's menu holds it, whatever comes meanwhile", async () => {
  const chosen: string[] = [];
  // An action with `items` opens a menu; one with `run` acts at the first click.
  const items = ["All", "One"].map((label) => ({ label, run: () => chosen.push(label) }));
  showToast("Deleted 3 pages.", "info", { label: "Undo", items });
  await page.getByRole("button", { name: "Undo" }).click();
  // Comes while the menu is open and has to wait: the error shows only after Escape has closed the
  // menu.
  showToast("Saving failed: the disk is full.", "error");
  await expect.element(page.getByRole("menuitem", { name: "One" })).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("the disk is full");

  showToast("Deleted 3 pages.", "info", { label: "Undo", items });
  await page.getByRole("button", { name: "Undo" }).click();
  await page.getByRole("menuitem", { name: "One" }).click();
  expect(chosen).toEqual(["One"]);
});

/**
 * A row made `age` milliseconds ago. The cast leaves out the fields that naming doesn't read.
 */
const row = (id: string, author: string, age: number) =>
  ({ id, author, created: new Date(Date.now() - age).toISOString() }) as MarkupRow;

test("people are asked for their name once, and it goes onto what they drew", async () => {
  const updateMarkups = vi.fn();
  setCurrentAdapter(fakeAdapter({ updateMarkups }));
  // Only "own" is to be renamed: "old" has the nameless author, too, but was made more than a day
  // ago (1e8 ms is about 28 hours), and "theirs" has a name.
  const markups = [row("old", "Reviewer", 1e8), row("theirs", "Ines", 0), row("own", "Reviewer", 0)];
  const mark = createAnnotation("redact", { page: 0, quads: [], author: "Reviewer" });
  pageEditStore.set({ marks: [mark] });
  // No markups yet, so it is the redaction mark alone that brings the prompt.
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" }, markups: [], author: "Reviewer" });
  const name = page.getByRole("textbox", { name: "Your name on markups" });
  await expect.element(name).toBeVisible();
  appStore.set({ markups });
  await name.fill("  Mats   Lindholt ");
  await page.getByRole("button", { name: "Save" }).click();
  // Markups and marks go to the engine in one call, with the spaces in the name tidied.
  expect(updateMarkups).toHaveBeenCalledWith(["own", mark.id], { author: "Mats Lindholt" });
  expect(appStore.get().toast?.text).toBe("Markups are now by Mats Lindholt.");
  pageEditStore.set({ marks: [] });

  // Nameless again with an unnamed markup still in the store, but the question was answered once,
  // so the prompt stays away.
  appStore.set({ author: "Reviewer" });
  await expect.element(name).not.toBeInTheDocument();
  // A request brings it back all the same. Escape settles the promise with an empty text instead
  // of leaving the caller waiting.
  const answer = requireAuthorName();
  await name.click();
  await userEvent.keyboard("{Escape}");
  expect(await answer).toBe("");
  const second = requireAuthorName();
  // A name that comes from elsewhere settles the waiting request, and the next request gets it
  // without a prompt.
  appStore.set({ author: "Ines" }); // in the settings
  expect([await second, await requireAuthorName()]).toEqual(["Ines", "Ines"]);
  await expect.element(name).not.toBeInTheDocument();
});

test("a late name reaches other open drawings, members of groups, and stamps", () => {
  const definition = { ...builtInStamps[0]!, template: "{status} by {name}" };
  // The stamp is filled with the nameless author, so its text has to be made anew, not just its
  // author field.
  const filled = fillDynamicStamp(definition, { now: new Date(), name: "Reviewer", page: 1 });
  const box = { box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, page: 0, author: "Reviewer" };
  const stamp = { ...box, id: "s", name: "Approved", image: null, data: { [DYNAMIC_STAMP_KEY]: filled } };
  const member = { ...box, id: "m", inReplyTo: "s", replyType: "group" } as const;
  // Dated now, while the markup that carries it below is from 1970: the decision gets the name
  // although the markup doesn't.
  const decision = { status: "accepted", author: "Reviewer", date: new Date().toISOString() };
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: ["1"] });
  drawing.store.add([
    createAnnotation("stamp", stamp),
    createAnnotation("square", member),
    createAnnotation("square", { ...box, id: "old", createdAt: 1, data: { "review.history": [decision] } }),
  ]);
  nameMarkupsIn(drawing, "Ines");
  // The third keeps its author because of its age.
  expect(drawing.store.all().map(({ author }) => author)).toEqual(["Ines", "Ines", "Reviewer"]);
  expect(readDynamicStamp(drawing.store.get("s")!.data)?.lines).toEqual(["Approved by Ines"]);
  expect(drawing.store.get("old")?.data).toEqual({ "review.history": [{ ...decision, author: "Ines" }] });
  // The names are a change to the drawing, which has to count as unsaved or they could be lost on
  // closing.
  expect(isUnsaved(drawing)).toBe(true);
});

test("a failure to rename markups isn't told as success", async () => {
  // Keeps the expected failure out of the test's output.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const updateMarkups = () => {
    throw new Error("the drawing is locked");
  };
  setCurrentAdapter(fakeAdapter({ updateMarkups }));
  // An empty author counts as nameless, just as "Reviewer" does.
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" }, markups: [row("own", "Reviewer", 0)], author: "" });
  await page.getByRole("textbox", { name: "Your name on markups" }).fill("Ines");
  await userEvent.keyboard("{Enter}");
  // The only toast is that of the failure, as the error is thrown before the message of success.
  expect(appStore.get().toast?.text).toBe("Naming your markups failed: the drawing is locked");
  logged.mockRestore();
});

test("a drawn shape is thrown away only when the person agrees", async () => {
  const before = host.querySelector("button")!;
  const discard = vi.fn();
  // Stands for the shortcuts of the window, which must not hear the keys that answer the question.
  const onKey = vi.fn();
  window.addEventListener("keydown", onKey);
  before.focus();
  // A part of a point isn't counted: 2.7 is told as 2.
  requestDiscardConfirm(2.7, discard);
  await expect.element(page.getByRole("alertdialog")).toHaveTextContent("Discard 2 points?");
  await expect.element(page.getByRole("button", { name: "Keep drawing" })).toHaveFocus();
  // The letter must do nothing, and Escape must keep the shape and give the focus back.
  await userEvent.keyboard("r{Escape}");
  await vi.waitFor(() => expect(document.activeElement).toBe(before));
  expect([discard.mock.calls.length, onKey.mock.calls.length]).toEqual([0, 0]);
  window.removeEventListener("keydown", onKey);

  requestDiscardConfirm(1, discard);
  await expect.element(page.getByRole("alertdialog")).toHaveTextContent("Discard 1 point?");
  await page.getByRole("button", { name: "Discard" }).click();
  expect(discard).toHaveBeenCalledOnce();
});

test("before a drawing closes, Enter saves it, Escape keeps it, and no shortcut gets past the question", async () => {
  const onKey = vi.fn();
  window.addEventListener("keydown", onKey);
  // Save has the focus at first, so Enter saves. Ctrl+S must do nothing before Escape cancels. Two
  // steps back with Shift+Tab go over Cancel to "Don't save".
  for (const [keys, answer] of [
    ["{Enter}", "save"],
    ["{Control>}s{/Control}{Escape}", "cancel"],
    ["{Shift>}{Tab}{Tab}{/Shift}{Enter}", "discard"],
  ]) {
    const answered = askToSave("plan.pdf");
    await expect.element(page.getByRole("dialog", { name: "Save changes to plan.pdf?" })).toBeVisible();
    // Needs `exact`, since "Don't save" contains the same word.
    await expect.element(page.getByRole("button", { name: "Save", exact: true })).toHaveFocus();
    await userEvent.keyboard(keys!);
    expect(await answered).toBe(answer);
    // The next round may only ask once this dialog has gone, or its checks could find the old one.
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  }
  expect(onKey).not.toHaveBeenCalled();
  window.removeEventListener("keydown", onKey);
});

test("Enter out of habit does nothing that can't be taken back, and what could lose work otherwise", async () => {
  const save = { title: "Save anyway?", text: "The signature breaks.", action: "Save anyway", danger: true };
  // All four are asked at once but shown one after the other, so each answer below belongs to the
  // question then in front.
  const answers = Promise.all([
    askInDialog(save),
    askInDialog(save),
    askInDialog(save),
    askInDialog({ title: "Save as another file?", text: "The disk is full.", action: "Save as" }),
  ]);
  // A dangerous action leaves the focus on Cancel, so the first Enter answers false.
  await expect.element(page.getByRole("button", { name: "Cancel" })).toHaveFocus();
  await expect.element(page.getByRole("dialog")).toHaveAccessibleDescription("The signature breaks.");
  await userEvent.keyboard("{Enter}");
  await userEvent.click(page.getByRole("button", { name: "Save anyway" }));
  // The same words again, after a click on the other button: the focus must be back on Cancel, so
  // that a second Enter doesn't confirm.
  await expect.element(page.getByRole("button", { name: "Cancel" })).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  // Nothing is at risk here, so the action itself has the focus and Enter answers true.
  await expect.element(page.getByRole("button", { name: "Save as" })).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(await answers).toEqual([false, true, false, true]);
});

test("a message hides no button of the dialog that it comes over", async () => {
  // So small a window leaves the toast no room beside the dialog, whose long text makes it taller
  // still.
  await page.viewport(500, 220);
  const answer = askInDialog({
    title: "Replace a.pdf?",
    text: "It changed on disk. ".repeat(9),
    action: "Replace",
    danger: true,
  });
  const button = page.getByRole("button", { name: "Cancel" });
  await expect.element(button).toBeVisible();
  showToast("Say in a comment what it is about.");
  await vi.waitFor(() => expect(document.querySelector(".toast")).not.toBeNull());
  const { bottom } = document.querySelector(".toast")!.getBoundingClientRect();
  // The toast has to end above the button; the click that follows shows that the button can be
  // reached.
  expect(bottom).toBeLessThan(button.element().getBoundingClientRect().top);
  await button.click();
  expect(await answer).toBe(false);
});

test("a message stays while its button has the focus", async () => {
  showToast("Moved to Archive.", "info", { label: "Undo", run() {} });
  const button = page.getByRole("button", { name: "Undo" });
  await expect.element(button).toBeVisible();
  button.element().focus();
  appStore.set({ toast: null }); // its time is over
  // Nothing is to change, so there is no event to wait for. The pause gives a toast that wrongly
  // goes the time to do so.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(button).toHaveFocus();
  // Without the focus nothing holds the message any longer, and as its time is over it goes at
  // once.
  button.element().blur();
  await expect.element(button).not.toBeInTheDocument();
});

test("a message whose button had the focus doesn't come back after the next one", async () => {
  showToast("Moved to Archive.", "info", { label: "Undo", run() {} });
  const button = page.getByRole("button", { name: "Undo" });
  await expect.element(button).toBeVisible();
  button.element().focus();
  // Replaces the message whose button has the focus. The old one must be let go here, or it would
  // show again once no toast is current.
  showToast("Saved.");
  await expect.element(page.getByText("Saved.")).toBeVisible();
  appStore.set({ toast: null }); // its time is over
  await vi.waitFor(() => expect(document.querySelector(".toast")).toBeNull());
});

test("names and places", () => {
  // "Ines Okoro" has 10 letters once the spaces are tidied, the name for the nameless counts as
  // none, and 90 letters are cut to 80.
  expect(["  Ines   Okoro ", " Reviewer ", "x".repeat(90)].map((typed) => cleanAuthorName(typed).length)).toEqual([
    10, 0, 80,
  ]);
  // Made half a second before the given time, "a" still counts; "b", five seconds before it,
  // doesn't.
  expect(unnamedMarkupIds([row("a", "Reviewer", 500), row("b", "Reviewer", 5000)], Date.now())).toEqual(["a"]);
  const bar = { x: 240, y: 868, width: 900, height: 32 };
  const window = { width: 1440, height: 900 };
  // Left is 240 + 8, top 868 + 4 and height 32 - 8. The width is half the bar less half the page's
  // 160 and a gap: 450 - 80 - 16 = 354.
  expect(toastInBar(bar)).toEqual({ left: 248, top: 872, height: 24, maxWidth: 354 });
  // The bar ends at 1140, so right is 1440 - 1140 + 8 = 308. Its 900 pixels are over the 840 (160
  // + 2 * 340) that the prompt needs to stand inside.
  expect(namePromptPlace(bar, window)).toEqual({ right: 308, top: 872 });
  // Under 840 pixels the prompt goes above the bar: 900 - 868 + 6 = 38 from the bottom. The bar of
  // 810 below just misses the limit.
  expect(namePromptPlace({ ...bar, width: 600 }, window)).toEqual({ right: 608, bottom: 38 });
  // It would lie over "Next page".
  expect(namePromptPlace({ ...bar, width: 810 }, window)).toEqual({ right: 398, bottom: 38 });
  expect(namePromptPlace(null, window)).toEqual({ right: 16, bottom: 16 });
});
