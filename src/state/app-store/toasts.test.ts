import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appStore } from "./appStore";
import { endOffer, showRemark, showToast } from "./toasts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a message whose button ends running work stays as long as the work goes on", () => {
  const cancel = { label: "Cancel", run() {}, lasts: true } as const;
  const isShownLater = () => {
    vi.advanceTimersByTime(60_000);
    return appStore.get().toast !== null;
  };
  showToast("Step 1 of 2...", "info", { label: "Undo", run() {} });
  expect(isShownLater()).toBe(false);
  showToast("Step 1 of 2...", "info", cancel);
  expect(isShownLater()).toBe(true);
  endOffer(cancel);
  expect(appStore.get().toast).toBeNull();
});

test("what was remarked while work went on is said again at its end, but not later", () => {
  const text = () => appStore.get().toast?.text;
  showRemark("It lacks two fonts.");
  expect(text()).toBe("It lacks two fonts.");
  showToast("Downloaded.");
  expect(text()).toBe("Downloaded. It lacks two fonts.");
  showToast("Moved.");
  expect(text()).toBe("Moved.");
  showRemark("It lacks two fonts.");
  vi.advanceTimersByTime(60_000);
  showToast("Moved.");
  expect(text()).toBe("Moved.");
});
