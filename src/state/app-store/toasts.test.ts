import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appStore } from "./appStore";
import { endOffer, showToast } from "./toasts";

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
