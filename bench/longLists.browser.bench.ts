/*
 * Opens a sheet with many markups and then plays a person's acts on the comments and the list, one
 * after the other, noting the longest block of each against a fixed limit. The acts build on each
 * other: each starts from the sorting, filter and grouping that the earlier ones left. Both
 * filters are emptied again before everything is selected, since the closing check expects the
 * selection to hold every markup.
 */
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import { commentPanelStore, setCommentFilter } from "@app/markuplist/comments/commentPanelStore";
import { appStore } from "@app/state/app-store/appStore";
import { showRightPanel } from "@app/state/sidePanels";
import { blocksFromNow, framesWhile, openInFrame, pause } from "./frame";
import { sheetWithMarkups } from "./manyMarkups";
import type { Result } from "./timing";

const MARKUPS = 20_000;
const MOST_BLOCKED_MS = 50;
const SETTLE_MS = 2000;

/** How long the page doesn't answer while somebody works with the comments and the list of a crowded sheet. */
export async function run(argument = String(MARKUPS)): Promise<Result[]> {
  const count = Number(argument);
  const { adapter } = await openInFrame(sheetWithMarkups(count), "crowded.pdf");
  await adapter.settleBackgroundWork();
  // Work that is left over from opening would otherwise count towards the first act.
  await pause(2 * SETTLE_MS);
  if (appStore.get().markups.length !== count) throw new Error(`${appStore.get().markups.length} markups are listed`);

  const results: Result[] = [];
  const measure = async (name: string, work: () => unknown) => {
    // The watch begins right before the act and is read after the pause, so work that the act puts
    // off until later counts as well.
    const blocks = blocksFromNow();
    await work();
    await pause(SETTLE_MS);
    results.push({ name: `${name}: longest block`, ours: blocks(), reference: MOST_BLOCKED_MS });
  };
  await measure(`Open the comments of ${count.toLocaleString("en")} markups`, () => showRightPanel("notes"));
  await measure("Scroll the comments", () => scroll(".comments .body"));
  await measure("Sort the comments", () => commentPanelStore.set({ sort: "position" }));
  await measure("Filter the comments", () => setCommentFilter({ text: "remark 1" }));
  await measure("Show all comments again", () => setCommentFilter({ text: "" }));
  await measure("Open the list", () => setNotesWide(true));
  await measure("Scroll the list", () => scroll(".markup-list .body"));
  await measure("Sort the list", () => find(".markup-list th:nth-child(2) button").click());
  await measure("Filter the list", () => enter(".markup-list .find input", "remark 1"));
  await measure("Show the whole list again", () => enter(".markup-list .find input", ""));
  // The select for the first level is looked for half a second after the press on the button,
  // which gives it time to appear; find throws if it isn't there. The wait lies inside the
  // measured act.
  await measure("Group the list", async () => {
    find(".markup-list button[aria-label=Group]").click();
    await pause(SETTLE_MS / 4);
    enter("select[aria-label='Group level 1']", "kind");
  });
  await measure("Select all of the list", () => {
    // The key event goes to a row and bubbles, so that a listener on the row or on anything around
    // it hears it.
    const line = find(".markup-list tr[data-at][aria-selected]");
    line.focus();
    line.dispatchEvent(new KeyboardEvent("keydown", { key: "a", ctrlKey: true, bubbles: true, cancelable: true }));
  });
  if (appStore.get().selection.length !== count) throw new Error(`${appStore.get().selection.length} are selected`);
  return results;
}

function find(selector: string): HTMLElement {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element) throw new Error(`there is no ${selector}`);
  return element;
}

function scroll(selector: string): Promise<number> {
  const box = find(selector);
  // Only the vertical part of each step is used, 40 times enlarged, so that new rows keep coming
  // into view.
  return framesWhile((_, dy) => box.scrollBy(0, 40 * dy));
}

/** As a person does it: the views hear of it by its event. */
function enter(selector: string, value: string): void {
  const field = find(selector) as HTMLInputElement | HTMLSelectElement;
  // The setter comes from the element's prototype. A view library may put a value property of its
  // own on the element to notice changes; assigning through that would make the event look like no
  // change.
  const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!;
  set!.call(field, value);
  field.dispatchEvent(new Event(field instanceof HTMLSelectElement ? "change" : "input", { bubbles: true }));
}
