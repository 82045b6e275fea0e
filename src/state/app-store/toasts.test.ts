/*
 * Follows the one message in `appStore` as time passes, with fake timers so that a minute goes by
 * at once. The tests share that store and the module's counters. Switching back to real timers
 * drops a pending timeout, so a message can still stand when the next test begins; that test first
 * replaces it with `showToast`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appStore } from "./appStore";
import { askUntilAnswered, endOffer, endOfferOnceSeen, showRemark, showToast, showToastAfterwards } from "./toasts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a message whose button ends running work stays as long as the work goes on", () => {
  const cancel = { label: "Cancel", run() {}, lasts: true } as const;
  const isShownLater = () => {
    vi.advanceTimersByTime(60_000);
    return appStore.get().toast !== null;
  };
  showToast("Step 1 of 2...", "info", { label: "Undo", run() {} });
  expect(isShownLater()).toBe(false);
  // `lasts` keeps `showToast` from starting a timer. `endOffer` later compares by identity, so it
  // needs this same object.
  showToast("Step 1 of 2...", "info", cancel);
  expect(isShownLater()).toBe(true);
  endOffer(cancel);
  expect(appStore.get().toast).toBeNull();
});

test("what others did is told until the person is back and has read it", () => {
  const page = new EventTarget();
  vi.stubGlobal("window", page);
  const offer = { label: "Bring back", run() {}, lasts: true } as const;
  showToast("Bob deleted a markup of yours.", "info", offer);
  endOfferOnceSeen(offer);
  const isShownAfter = (ms: number) => [vi.advanceTimersByTime(ms), appStore.get().toast !== null][1];
  expect(isShownAfter(60_000)).toBe(true);
  page.dispatchEvent(new Event("pointermove"));
  // The pointer's move starts 6000 ms: the message is still there after 3000, and gone after 6000.
  expect([isShownAfter(3000), isShownAfter(3000)]).toEqual([true, false]);
});

test("what was remarked while work went on is said again at its end, but not later", () => {
  const text = () => appStore.get().toast?.text;
  showRemark("It lacks two fonts.");
  expect(text()).toBe("It lacks two fonts.");
  showToast("Downloaded.");
  // The remark is joined on only while it is the message shown. The joined one has a new id, so
  // "Moved." stands alone.
  expect(text()).toBe("Downloaded. It lacks two fonts.");
  showToast("Moved.");
  expect(text()).toBe("Moved.");
  showRemark("It lacks two fonts.");
  vi.advanceTimersByTime(60_000);
  showToast("Moved.");
  expect(text()).toBe("Moved.");
});

test("what nobody has asked about takes no other message away", () => {
  const text = () => appStore.get().toast?.text;
  showToast("Saved.");
  showToastAfterwards("Page 2 is damaged.");
  showToastAfterwards("Page 7 is damaged.");
  const shown = [text()];
  // Each 3000 ms ends one short message, and the emptied store lets the next waiting one in.
  for (let told = 0; told < 3; told++) {
    vi.advanceTimersByTime(3000);
    shown.push(text());
  }
  expect(shown).toEqual(["Saved.", "Page 2 is damaged.", "Page 7 is damaged.", undefined]);
});

test("what the person has to decide comes back after every other message, until they have", () => {
  const shown = () => appStore.get().toast?.text;
  const open = vi.fn();
  const end = askUntilAnswered("a.pdf was not opened.", "Open it?", [{ label: "Open", run: open }]);
  askUntilAnswered("b.pdf was not opened.", "Open it?", [{ label: "Open", run: open }]);
  showToast("Markups are back.");
  const told = [shown()];
  vi.advanceTimersByTime(60_000);
  // By now the question about a.pdf is back. It carries `comesBack`, so this message needn't wait
  // for it to go.
  showToastAfterwards("Page 2 is damaged.");
  told.push(shown());
  vi.advanceTimersByTime(60_000);
  told.push(shown());
  expect(told).toEqual(["Markups are back.", "Page 2 is damaged.", "a.pdf was not opened."]);
  // It unsubscribes before it clears the message; otherwise a.pdf would ask again.
  end();
  expect(shown()).toBe("b.pdf was not opened.");
  const action = appStore.get().toast?.action;
  if (action && "items" in action) action.items[0]!.run();
  expect([shown(), open.mock.calls.length]).toEqual([undefined, 1]);
});
