/*
 * Checks how long toasts stay, which author a start state gets, how page labels are put in, and
 * what two errors say. Timers are faked, so toast times are exact to the millisecond. The toast
 * test runs on the shared `appStore`, and each of its steps builds on the toast left by the step
 * before.
 */
import { fakeStorage } from "@app/model/testStorage";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { EMPTY_DOC, startState } from "./appState";
import { appStore } from "./appStore";
import { requireDocumentBytes } from "./documentBytes";
import { EngineNotReadyError } from "./engineNotReady";
import { hasPageLabels, withPageLabels } from "./pageLabels";
import { showToast } from "./toasts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a new toast takes the place of the last one, and its own time decides", () => {
  const text = () => appStore.get().toast?.text;
  showToast("Saved.");
  const { id } = appStore.get().toast!;
  vi.advanceTimersByTime(2000);
  showToast("Not saved.", "error");
  // Compared with the id read before, so toasts shown earlier don't matter.
  expect(appStore.get().toast!.id).toBe(id + 1);
  vi.advanceTimersByTime(5999);
  expect(text()).toBe("Not saved.");
  // 6000 ms after the error came, 8000 after "Saved.": the time counts from the newer toast.
  vi.advanceTimersByTime(1);
  expect(text()).toBeUndefined();

  showToast("Moved.", "info", { label: "Undo", run: () => {} });
  vi.advanceTimersByTime(5999);
  expect(text()).toBe("Moved.");

  showToast("Saved to My documents. The markups also downloaded as XFDF.");
  // By now 11,998 ms have passed since "Moved.", so a timer left over from it would have cleared
  // this message.
  vi.advanceTimersByTime(5999);
  expect(text()).toMatch(/^Saved to/);
});

// The second column is what the storage holds, or the error that reading it throws. An empty
// author counts as none, and " Bo " is trimmed.
test.each<[string, { [key: string]: string } | Error, string]>([
  ["the name chosen for markups", { "quorvel-markup.author": "Ana", "quorvel-hub.profile": '{"name":"Bo"}' }, "Ana"],
  ["else that of the profile", { "quorvel-markup.author": "", "quorvel-hub.profile": '{"name":" Bo "}' }, "Bo"],
  ["a profile that can't be read", { "quorvel-hub.profile": '{"name":' }, "Reviewer"],
  ["a profile without a name", { "quorvel-hub.profile": '{"name":7}' }, "Reviewer"],
  ["storage that the browser refuses", new Error("refused"), "Reviewer"],
])("the author at start: %s", (_, stored, author) => {
  fakeStorage(stored instanceof Error ? {} : stored);
  if (stored instanceof Error) {
    vi.spyOn(localStorage, "getItem").mockImplementation(() => {
      throw stored;
    });
  }
  // Calls `startState` itself, because `appStore` took its state on import, before the storage was
  // faked.
  expect(startState().author).toBe(author);
});

test("page labels take the place of sheet numbers where there are some, in one record alone", () => {
  const page = (number: number) => ({ number, width: 10, height: 10, label: `Sheet ${number}` });
  const doc = { ...EMPTY_DOC, pages: [page(1), page(2), page(3)] };
  // Page 2 has null and page 3 has no entry at all; both keep their sheet number.
  const labelled = withPageLabels(doc, ["A-101", null]);
  expect(labelled.pages.map(({ label }) => label)).toEqual(["A-101", "Sheet 2", "Sheet 3"]);
  // The spread copy has the same labels but doesn't count: the mark belongs to the one object that
  // was returned.
  expect([labelled, doc, { ...labelled }].map(hasPageLabels)).toEqual([true, false, false]);
});

test("errors say what is missing", async () => {
  expect(new EngineNotReadyError("text", "not started").message).toBe("Engine package not ready: text (not started)");
  expect(new EngineNotReadyError("text").message).toBe("Engine package not ready: text");
  const nothingOpen = { documentBytes: () => null, readDocumentBytes: async () => null };
  await expect(requireDocumentBytes(nothingOpen)).rejects.toThrow("no drawing is open");
});
