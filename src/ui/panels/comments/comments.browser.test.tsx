/*
 * Drives the whole comments panel in a real browser, with a fake adapter in place of the engine.
 * State goes in through the app store and the panel's store, and what the panel wants to change
 * comes out at two spies, one for edits and one for replies. The spies change no rows, so a test
 * that needs new markups puts them into the store itself. The stores outlive a test: the common
 * teardown resets most of them, but reply drafts and the drawing in front must be cleared by the
 * test that set them.
 */
import "@app/widgets/look";
import { commentPanelStore, EMPTY_COMMENT_FILTER, setReplyDraft } from "@app/markuplist/comments/commentPanelStore";
import type { MarkupRow } from "@app/model/markupRow";
import { EMPTY_DOC, type ToastChoice } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { noteSaved } from "@app/state/drawing/changes";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupEdit } from "@app/state/engine-access/operations/edits";
import { noteWishes, renameInPanel } from "@app/state/noteFocus";
import { endTextEdit } from "@app/state/textEditing";
import { openLiveRegion } from "@app/widgets/view-aids/announceLive";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { CommentsPanel } from "./panel/CommentsPanel";

let root: Root;
let host: HTMLElement;
const updates = vi.fn<(ids: readonly string[], edit: MarkupEdit) => void>();
const addReply = vi.fn();

beforeEach(async () => {
  // A fixed window size matters to the tests that ask which rows are in view.
  await page.viewport(900, 700);
  setCurrentAdapter(fakeAdapter({ updateMarkups: updates, addReply }));
  host = document.createElement("div");
  host.style.cssText = "position: fixed; inset: 0 auto 0 0; width: 320px; display: flex";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  // Drafts are not among these fields, so a test that leaves one behind clears it with
  // setReplyDraft.
  commentPanelStore.set({ filter: EMPTY_COMMENT_FILTER, multi: false, sort: "created" });
  vi.clearAllMocks();
});

/**
 * The given fields come last and win over the defaults. They replace whole values: a test that
 * passes a style has to pass all of it.
 */
function row(id: string, fields: Partial<MarkupRow> = {}): MarkupRow {
  return {
    ...{ id, kind: "rectangle", subject: "", page: 1, author: "Ines", created: "2026-05-20T09:30:00Z", modified: "" },
    ...{ status: "open", statusHistory: [], layer: "Markups", color: "#e02020", contents: "", replies: [] },
    ...{ locked: false, place: { top: 0, left: 0 } },
    style: {
      ...{ width: 1, opacity: 1, fill: null, fontSize: 12, fontFamily: "Helvetica" },
      ...{ dashed: false, startArrow: false, endArrow: false },
    },
    ...fields,
  };
}

/**
 * Waits for the first row, so at least one of the markups must get past the filter, or this times
 * out.
 */
async function show(markups: readonly MarkupRow[], selection: readonly string[] = []): Promise<void> {
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" }, markups, selection });
  root.render(<CommentsPanel />);
  await vi.waitFor(() => expect(document.querySelector(".comment")).not.toBeNull());
}

/**
 * Counts the rows that are drawn, which in a long list are fewer than the markups.
 */
const rows = () => document.querySelectorAll(".comment").length;
const replyField = () => page.getByRole("textbox", { name: "Reply" });
const choose = (name: string) => userEvent.click(page.getByRole("menuitem", { name, exact: true }));
const startEditing = async () => {
  await userEvent.click(page.getByRole("button", { name: "More" }));
  await choose("Edit comment");
};
/**
 * The text of the latest edit that reached the adapter, or undefined when there was none.
 */
const lastText = () => updates.mock.lastCall?.[1].contents;

test("a comment is stored when its field is left, when the drawing is left, and when the panel goes", async () => {
  await show([row("a", { contents: "Lintel" }), row("b")], ["a"]);
  await startEditing();
  // Typing goes on after the existing text, and Enter makes a new line here, unlike in a reply.
  await userEvent.keyboard(" missing{Enter}here");
  endTextEdit(); // as a change of tabs does
  expect(lastText()).toBe("Lintel missing\nhere");
  // The field is still open after its text was stored, so the next key goes on in it.
  await userEvent.keyboard("!");
  // Neither row has a subject, so both are titled by their kind; the last title is that of b.
  await userEvent.click(page.getByText("Rectangle").last());
  expect(lastText()).toBe("Lintel missing\nhere!");
  expect(appStore.get().selection).toEqual(["b"]); // the press reached its row all the same

  appStore.set({ selection: ["a"] });
  await startEditing();
  // The spy has not changed the row, so the field starts from "Lintel" again and the earlier
  // additions are gone.
  await userEvent.keyboard("?");
  // Rendering nothing takes the panel away while the field is still open, with no blur or key from
  // the user before it.
  root.render(null);
  await vi.waitFor(() => expect(lastText()).toBe("Lintel?"));
});

test("Escape drops what was typed but offers it once more, and looking at a comment changes nothing", async () => {
  await show([row("a", { contents: "Lintel" })], ["a"]);
  await startEditing();
  await userEvent.keyboard(" missing{Escape}");
  await startEditing();
  // Ends the second editing without a change. Neither this nor the Escape before it may reach the
  // adapter.
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  expect(updates).not.toHaveBeenCalled();
  const action = appStore.get().toast?.action;
  // An action in a toast doesn't have to have a run function, so that is checked before the call.
  if (action && "run" in action) action.run();
  expect(lastText()).toBe("Lintel missing");
});

test("Escape keeps what a save has taken", async () => {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"] });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  await show([row("a", { contents: "Lintel" })], ["a"]);
  await startEditing();
  await userEvent.keyboard(" missing");
  // Marks the drawing's present changes as saved while the field is open. From then on Escape
  // can't take the text back, since the saved file would hold something else.
  noteSaved(drawing, drawing.changes);
  await userEvent.keyboard("{Escape}");
  expect(lastText()).toBe("Lintel missing");
  // The drawing in front isn't part of the common teardown, and the next test would find it there.
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("comments are awaited while a drawing is read, and none from one that could not be opened", async () => {
  await show([row("a")]);
  appStore.set({ doc: { ...EMPTY_DOC, phase: "loading" }, markups: [], areMarkupsAwaited: true });
  await expect.element(page.getByText("Loading comments...")).toBeVisible();
  // The store merges what it is given, so the markups still count as awaited. The failed opening
  // has to win over that.
  appStore.set({ doc: { ...EMPTY_DOC, phase: "error" } });
  await expect.element(page.getByText("Open a drawing to see its comments.")).toBeVisible();
});

test("a very long comment keeps its end", async () => {
  // Seven characters a thousand times make 7000, well over the 4000 to which a pasted reply is cut
  // further down.
  const contents = "Lintel ".repeat(1000);
  await show([row("a", { contents })], ["a"]);
  await startEditing();
  await userEvent.keyboard("x{Control>}{Enter}{/Control}");
  expect(lastText()).toBe(`${contents}x`);
});

test("a reply is sent with Enter, and waits unsent where people leave it", async () => {
  await show([row("a"), row("b")], ["a"]);
  await userEvent.click(replyField());
  await userEvent.keyboard("One{Shift>}{Enter}{/Shift}two");
  // Selecting another row closes the thread with the unsent text, which has to live on as a draft.
  appStore.set({ selection: ["b"] });
  await expect.element(page.getByText("Draft")).toBeVisible();
  appStore.set({ selection: ["a"] });
  await userEvent.click(replyField());
  // Goes to the very end, past the line break, and turns on bold for the exclamation mark alone.
  // That is why the reply arrives in two runs.
  await userEvent.keyboard("{Control>}{End}{/Control}{Control>}b{/Control}!{Enter}");
  expect(addReply.mock.lastCall).toEqual([
    ...["a", "One\ntwo!", appStore.get().author],
    [{ text: "One\ntwo" }, { text: "!", bold: true }],
  ]);
  expect(commentPanelStore.get().drafts).toEqual({});
  // The field is emptied but keeps the focus, so the next reply can be typed at once.
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe(""));
  setReplyDraft("a", "");
});

test("who comes back to half a reply by Tab goes on after it", async () => {
  setReplyDraft("a", "Half");
  await show([row("a")], ["a"]);
  // Set by hand, because the focus is moved by a call here and no key has been pressed yet. It
  // sits on the document's root, so the test has to take it off again.
  document.documentElement.toggleAttribute("data-by-key", true);
  // The button comes just before the reply field, so a single Tab leads into it.
  page.getByRole("button", { name: "Add reaction" }).element().focus();
  await userEvent.keyboard("{Tab} a reply{Home}");
  // The caret is at the start by now. A second focus event must not send it to the end again, or
  // "Not " would land behind the text.
  document.activeElement!.dispatchEvent(new FocusEvent("focusin", { bubbles: true })); // as after another window
  await userEvent.keyboard("Not {Enter}");
  expect(addReply.mock.lastCall?.[1]).toBe("Not Half a reply");
  document.documentElement.toggleAttribute("data-by-key", false);
});

test("what is being typed about a markup that somebody else deletes can be copied", async () => {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"] });
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  // The annotation has to be in the drawing's own store, since its removal there is what the panel
  // is to notice.
  const [head] = drawing.store.add([createAnnotation("square", { id: "a", page: 0, box, rotation: 0 })]);
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  await show([row("a"), row("b")], ["a"]);
  await userEvent.click(replyField());
  await userEvent.keyboard("Check the lintel");
  // The origin marks the removal as somebody else's; the row is then taken out of the app store by
  // hand, as no engine does it here.
  drawing.store.remove([head!.id], { origin: "remote" });
  appStore.set({ markups: [row("b")], selection: [] });
  await vi.waitFor(() => expect(appStore.get().toast).toMatchObject({ action: { label: "Copy your text" } }));
  // The spy stands in for the real clipboard, which may ask for permission, and lets the test read
  // what was copied.
  const writeText = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  (appStore.get().toast!.action as ToastChoice).run();
  expect(writeText).toHaveBeenCalledWith("Check the lintel");
  writeText.mockRestore();
  setReplyDraft("a", "");
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("a reply that can't be stored stays in its field", async () => {
  // Only the next call throws, so later tests get the plain spy back.
  addReply.mockImplementationOnce(() => {
    throw new Error("the markup is gone");
  });
  await show([row("a")], ["a"]);
  await userEvent.click(replyField());
  await userEvent.keyboard("Half an hour of work{Enter}");
  expect(appStore.get().toast?.text).toBe("Adding a reply failed: the markup is gone");
  // The draft is still in the store and the text still in the field, so the reply can be sent
  // again without retyping.
  expect(commentPanelStore.get().drafts.a).toBe("Half an hour of work");
  expect(document.activeElement?.textContent).toBe("Half an hour of work");
  setReplyDraft("a", "");
});

test("a name that is being typed is stored when the drawing is left; other people's markups keep theirs", async () => {
  await show([row("a"), row("b", { notMine: true })]);
  renameInPanel("b");
  // The wish is used up although the markup isn't one's own. Waiting for that keeps it apart from
  // the next one.
  await vi.waitFor(() => expect(noteWishes.get().renamed).toBeNull());
  renameInPanel("a");
  await expect.element(page.getByRole("textbox", { name: "Markup name" })).toBeVisible();
  await userEvent.keyboard("Lintel");
  endTextEdit();
  // Compares all calls, so an edit to b would fail the test as well.
  expect(updates.mock.calls).toEqual([[["a"], { subject: "Lintel" }]]);
});

test("a double click on a title renames, although its row opens and moves away at the first click", async () => {
  await show(Array.from({ length: 30 }, (_, index) => row(`m${index}`, { subject: `Markup ${index}` })));
  const titles = [...document.querySelectorAll<HTMLElement>(".comment .title b")];
  // The lowest title that is wholly inside the window can be clicked without scrolling first.
  const last = titles.findLast((title) => title.getBoundingClientRect().bottom < innerHeight)!;
  await userEvent.dblClick(last);
  await expect.element(page.getByRole("textbox", { name: "Markup name" })).toHaveValue(last.textContent);
  expect(document.querySelector(".thread")).not.toBeNull();
});

test("a group is picked and left out whole", async () => {
  commentPanelStore.set({ multi: true });
  // The row of a stands for the group and lists b as its member, so b has no row of its own. One
  // click takes both out of the selection and leaves c.
  const props = { members: [{ id: "b", kind: "line", subject: "", contents: "" }] };
  await show([row("a", { subject: "Pair", props }), row("c")], ["a", "b", "c"]);
  await userEvent.click(page.getByRole("button", { name: "Pair" }));
  expect(appStore.get().selection).toEqual(["c"]);
});

test("pasted text comes without its looks, and no longer than a comment", async () => {
  await show([row("a")], ["a"]);
  await userEvent.click(replyField());
  const clipboardData = new DataTransfer();
  // Two characters 3000 times make 6000, of which 4000 may stay.
  clipboardData.setData("text/plain", "ab".repeat(3000));
  clipboardData.setData("text/html", "<b>ab</b>");
  // A browser inserts nothing for a paste event made by a script, so whatever ends up in the draft
  // was put there by the panel's own handler.
  document.activeElement!.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
  );
  expect(commentPanelStore.get().drafts.a).toHaveLength(4000);
  setReplyDraft("a", "");
});

test("of many replies the last show first", async () => {
  const replies = ["1", "2", "3", "4", "5"].map((id) => ({ id, author: "M", date: "", text: `reply ${id}` }));
  await show([row("a", { replies })], ["a"]);
  // Three of the five are shown at first, which leaves the two that the button speaks of.
  expect(document.querySelectorAll(".reply")).toHaveLength(3);
  await userEvent.click(page.getByText("View 2 earlier replies"));
  expect(document.querySelectorAll(".reply")).toHaveLength(5);
});

test("only one's own replies can be changed", async () => {
  const replies = ["Ines", "M"].map((author) => ({ id: author, author, date: "", text: `by ${author}` }));
  appStore.set({ author: "Ines" });
  await show([row("a", { replies })], ["a"]);
  // Finds the replies that have actions at all; the one by M must not be among them.
  const changeable = [...document.querySelectorAll(".reply:has(.actions)")].map(({ textContent }) => textContent);
  expect(changeable).toEqual([expect.stringContaining("by Ines")]);
});

test("locked markups and those of others can't be changed", async () => {
  const replies = [{ id: "r", author: "M", date: "", text: "Yes" }];
  // The first row is locked but one's own, the second is unlocked but somebody else's, so each
  // reason is tested by itself.
  await show([row("a", { locked: true, replies }), row("b", { notMine: true, contents: "Mine" })], ["a"]);
  expect(page.getByRole("button", { name: "Edit reply" }).elements()).toEqual([]);
  expect(page.getByRole("button", { name: "Add comment" }).elements()).toEqual([]);
  await userEvent.click(page.getByRole("button", { name: "More" }));
  // The menu still opens for a locked markup and still lists Delete, but disabled. For another
  // person's markup the entry is missing altogether.
  expect(page.getByRole("menuitem", { name: "Delete" }).element()).toBeDisabled();
  await userEvent.keyboard("{Escape}");
  appStore.set({ selection: ["b"] });
  await userEvent.click(page.getByRole("button", { name: "More" }));
  const offered = [...document.querySelectorAll("[role^=menuitem]")].map(({ textContent }) => textContent);
  expect(offered).toEqual(["Details"]);
});

test("a long list draws what is in view, and goes to what is selected", async () => {
  const many = Array.from({ length: 5000 }, (_, index) => row(`m${index}`, { contents: `Comment ${index}` }));
  await show(many.slice(0, 200));
  // A list of 200 is drawn in full; only the 5000 that follow are cut down to what is near the
  // view.
  expect(rows()).toBe(200);
  appStore.set({ markups: many });
  await vi.waitFor(() => expect(rows()).toBeLessThan(100));
  // This row isn't drawn yet, so the panel has to find its place and scroll there without an
  // element to go by.
  appStore.set({ selection: ["m4000"] });
  await expect.element(page.getByText("Comment 4000")).toBeInViewport();
});

test("no thread opens while a markup that the filter leaves out is selected with its own", async () => {
  await show([row("a", { contents: "Door" }), row("b", { contents: "Wall" })], ["a"]);
  commentPanelStore.set({ filter: { ...EMPTY_COMMENT_FILTER, text: "door" } });
  await vi.waitFor(() => expect(rows()).toBe(1));
  expect(document.querySelector(".thread")).not.toBeNull();
  // One row is visible but two markups are selected. What counts for the thread is the selection,
  // not the rows that the filter leaves.
  appStore.set({ selection: ["a", "b"] });
  await vi.waitFor(() => expect(document.querySelector(".thread")).toBeNull());
});

test("screen readers hear how many comments a search leaves", async () => {
  // Opening the region returns the function that closes it, which is run when the test finishes,
  // even if it fails.
  onTestFinished(openLiveRegion());
  await show([row("a", { contents: "Lintel" }), row("b"), row("c", { contents: "Lintel missing" })]);
  await userEvent.fill(page.getByRole("textbox", { name: "Search comments" }), "lintel");
  const spoken = () => document.querySelector("[data-testid='live-region']")!.textContent;
  await vi.waitFor(() => expect(spoken()).toBe("2 of 3 shown"));
});

test("the two orders change places", async () => {
  await show([row("a")]);
  const press = (name: string) => userEvent.click(page.getByRole("button", { name, exact: true }));
  await press("Made");
  expect(commentPanelStore.get().sort).toBe("position");
  // From an order that is neither of the two, the button leads to the order of creation, not to
  // the position.
  commentPanelStore.set({ sort: "author" });
  await press("Made");
  expect(commentPanelStore.get().sort).toBe("created");
});
