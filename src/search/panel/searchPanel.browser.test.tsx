/*
 * Tests the text search of the panel against a fake engine whose search and showHit are mocks,
 * while the app store and the commands between them are the real ones. The tests type and click as
 * a person would, then compare the status line with what the engine was asked. The store and the
 * mocks are shared, so both are reset after a test.
 */
import "@app/widgets/look";
import type { TextHit } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { SearchWatch } from "@app/state/engine-access/operations/selectionAndSearch";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { scannedPagesStore, scannedTexts } from "../scanned-pages/readScannedPages";
import { SearchPanel } from "./SearchPanel";

const search = vi.fn();
const showHit = vi.fn();
/**
 * Makes one hit a page, with index counting from 0 as the list needs it. The clipped start shows
 * as an ellipsis before "fire".
 */
const hits = (count: number): TextHit[] =>
  Array.from({ length: count }, (_, index) => ({
    ...{ page: index + 1, index, text: "door" },
    context: { before: "fire ", match: "door", after: " closes", clippedStart: true, clippedEnd: false },
  }));

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(700, 600);
  setCurrentAdapter(fakeAdapter({ search, showHit }));
  // One page is enough even for many hits, since the list doesn't compare them with the document.
  // It is also the total in the progress of the long search.
  const pages = [{ number: 1, width: 9, height: 9, label: "" }];
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages } });
  host = document.createElement("div");
  host.style.cssText = "display: grid; width: 320px; height: 500px";
  document.body.append(host);
  root = createRoot(host);
  root.render(<SearchPanel />);
  await expect.element(page.getByRole("textbox", { name: "Find text" })).toHaveFocus();
});
afterEach(() => {
  // Unmounting comes first: its cleanup still writes to the store and calls showHit, which the
  // resets below then wipe out.
  root.unmount();
  host.remove();
  appStore.reset();
  vi.resetAllMocks();
});

/**
 * Takes the first status in the document, which is the one of the form; the scanned pages may have
 * another one below.
 */
const status = () => document.querySelector("[role=status]")?.textContent;

test("Enter finds, and goes on from hit to hit", async () => {
  search.mockResolvedValue(hits(3));
  await userEvent.keyboard("door{Enter}");
  await vi.waitFor(() => expect(status()).toBe("1 of 3"));
  // From hit 1, Enter goes to 2 and Shift+Enter back to 1; the second Shift+Enter wraps round to
  // 3. The engine is still searched just once.
  await userEvent.keyboard("{Enter}{Shift>}{Enter}{Enter}{/Shift}");
  expect([status(), search.mock.calls.length, showHit.mock.lastCall?.[0].page]).toEqual(["3 of 3", 1, 3]);
  expect(page.getByRole("button", { name: "Page 1" }).element().textContent).toBe("Page 1…fire door closes");

  await page.getByRole("button", { name: "Page 1" }).click();
  await userEvent.keyboard("{ArrowDown}");
  expect(status()).toBe("2 of 3");
  await expect.element(page.getByRole("button", { name: "Page 2" })).toHaveFocus();
  await userEvent.keyboard("{End}");
  await expect.element(page.getByRole("button", { name: "Page 3" })).toHaveFocus();

  await userEvent.fill(page.getByRole("textbox"), "");
  // An empty field leaves no status, and the engine is told to show no hit.
  expect([status(), showHit.mock.lastCall]).toEqual(["", [null, []]]);
});

test("what OCR has read is found while the person types", async () => {
  const drawing = await inTurn((turn) => fakeAdapter().open(new Uint8Array(1), "scan.pdf", turn));
  // Read texts are kept by page id, and the panel looks up the ids of the front drawing, so a
  // drawing has to be opened first.
  scannedTexts.set(drawing!.pageIds[0], "FIRE DOOR");
  // Hits in scanned pages are listed once there is a progress, even a finished one.
  scannedPagesStore.set({ progress: { done: 1, total: 1, failed: 0, running: false } });
  await userEvent.keyboard("doo");
  await expect.element(page.getByRole("list", { name: "Results in scanned pages" })).toHaveTextContent("FIRE DOOR");
  // Without Enter the engine isn't asked at all; the list comes from the stored texts alone.
  expect([status(), search.mock.calls]).toEqual(["Press Enter to search", []]);
});

test("another option searches anew", async () => {
  // The three searches of this test get one hit, then none, then a failure.
  search.mockResolvedValueOnce(hits(1)).mockResolvedValueOnce([]).mockRejectedValue(new Error("The page is damaged."));
  await userEvent.keyboard("door{Enter}");
  await vi.waitFor(() => expect(status()).toBe("1 of 1"));
  await page.getByRole("button", { name: "Options" }).click();
  await page.getByRole("checkbox", { name: "Match case" }).click();
  await vi.waitFor(() => expect(status()).toBe("No results"));
  // The second argument holds the choices, so the new option had reached the store before the
  // search began.
  expect(search.mock.lastCall?.[1]).toMatchObject({ caseSensitive: true, tag: false });
  await page.getByRole("checkbox", { name: "Drawing tags" }).click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("The page is damaged.");
  // Escape closes the popup and the focus returns to its button, whose name now counts both
  // options.
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("button", { name: "Options (2)" })).toHaveFocus();
});

test("a drawing that wasn't searched yet isn't said to lack the text", async () => {
  search.mockResolvedValue([]);
  await userEvent.keyboard("door{Enter}");
  await vi.waitFor(() => expect(status()).toBe("No results"));
  // As when another drawing comes to the front, or pages move.
  appStore.set((state) => ({ search: { ...state.search, isAnswered: false } }));
  await vi.waitFor(() => expect(status()).toBe("Press Enter to search"));
  // With no hits to step through, Enter searches again although the text is the same.
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect([status(), search.mock.calls.length]).toEqual(["No results", 2]));
});

test("a hundred thousand hits are listed without being drawn", async () => {
  search.mockResolvedValue(hits(100_000));
  await userEvent.keyboard("e{Enter}");
  // The status ends in "or more" because 100,000 isn't below MOST_HITS.
  await vi.waitFor(() => expect(status()).toBe("1 of 100000 or more"));
  // Going back from the first hit wraps round to the last, whose row lies far outside the view and
  // must be scrolled to.
  await page.getByRole("button", { name: "Previous match" }).click();
  await expect.element(page.getByRole("button", { name: "Page 100000" })).toBeInViewport();
  // A list no higher than the host's 500 pixels shows at most 13 rows; with ten spare ones at both
  // ends that makes 33.
  expect(document.querySelectorAll("li").length).toBeLessThan(60);
});

test("a long search tells how far it is, and ends when it is cancelled or nobody asks for it any more", async () => {
  const watches: SearchWatch[] = [];
  search.mockImplementation((_query, _choices, _most, watch: SearchWatch) => {
    watches.push(watch);
    // A promise that never settles keeps the search busy until it is aborted.
    return new Promise(() => {});
  });
  const field = page.getByRole("textbox");
  await userEvent.fill(field, "door");
  await userEvent.keyboard("{Enter}");
  await new Promise((resolve) => setTimeout(resolve, 250));
  // The progress is drawn once at least one page has been searched.
  watches[0]!.onPage(1);
  await expect.element(page.getByText("1 of 1", { exact: true })).toBeVisible();
  await userEvent.click(page.getByRole("button", { name: "Cancel" }));
  expect([watches[0]!.signal.aborted, status()]).toEqual([true, "Press Enter to search"]);

  await userEvent.click(field);
  await userEvent.keyboard("{Enter}");
  // Clearing the field must abort the second search just as Cancel did the first.
  await userEvent.fill(field, "");
  expect(watches.map(({ signal }) => signal.aborted)).toEqual([true, true]);
});
