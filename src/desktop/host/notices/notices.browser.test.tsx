/*
 * Mounts the notices in the page over a stub shell, tells them of updates and clicks their buttons
 * by label. The stub and the fake adapter write to one list, which shows the order of their calls.
 * Answers go through localStorage, so a second mount within a test sees what the first one kept.
 */
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { UpdateStatus } from "@quorvel/core/bridge/shell";
import { afterEach, expect, test, vi } from "vitest";
import { showNotices } from "./showNotices";

const ready = (version: string, canRestart = true): UpdateStatus => ({ kind: "ready", version, canRestart });
const notice = (label: string) => document.querySelector(`[role=status][aria-label="${label}"]`);
const press = (label: string) => {
  const buttons = [...document.querySelectorAll("button")];
  buttons.find(({ textContent }) => textContent === label)!.click();
};

/** Gives the way to tell of an update. */
function start(isDefault: boolean) {
  // Does nothing until the mounted notice hands over its listener through onUpdate.
  let tell = (_: UpdateStatus) => {};
  const told: string[] = [];
  setCurrentAdapter(fakeAdapter({ finishHalfDrawn: () => told.push("finish the shape") }));
  const desktop = {
    onUpdate: (listener: typeof tell) => {
      tell = listener;
    },
    reportState: () => told.push("report"),
    restartToUpdate: () => told.push("restart"),
    isDefaultPdfApp: vi.fn(async () => ({ supported: true, isDefault })),
    makeDefaultPdfApp: vi.fn(() => Promise.reject(new Error("refused"))),
  };
  showNotices(desktop as unknown as QuorvelDesktop);
  // Looks up the listener at each call; returning the variable itself would hand out the empty
  // function from before the mount.
  return { desktop, told, tell: (status: UpdateStatus) => tell(status) };
}

afterEach(() => {
  document.body.replaceChildren();
  // An answer kept by one test would silence the notice in the next.
  localStorage.clear();
});

test("an update that was put off is quiet until the next version", async () => {
  const { desktop, told, tell } = start(true);
  // The update notice comes first among its siblings, so its effect has subscribed by the time
  // this call is seen.
  await vi.waitFor(() => expect(desktop.isDefaultPdfApp).toHaveBeenCalled());
  tell(ready("2.0"));
  await vi.waitFor(() => expect(notice("Update")?.textContent).toContain("Quorvel PDF 2.0"));
  press("Restart now");
  expect(told).toEqual(["finish the shape", "report", "restart"]); // the shell refuses over unsaved work
  press("Later");
  await vi.waitFor(() => expect(notice("Update")).toBeNull());
  tell(ready("2.0"));
  tell(ready("2.1", false));
  await vi.waitFor(() => expect(notice("Update")?.textContent).toMatch(/2\.1.*Save your drawings/));
  expect(notice("Update")?.textContent).not.toContain("Restart now");
  // The newer version was only shown, so the kept one is still the version that was put off.
  expect([localStorage.getItem("quorvel-markup.update-later"), notice("Default PDF program")]).toEqual(["2.0", null]);
});

test("the question about PDFs comes until it is answered", async () => {
  const { desktop } = start(false);
  await vi.waitFor(() => expect(notice("Default PDF program")).not.toBeNull());
  press("Make default");
  await vi.waitFor(() => expect(notice("Default PDF program")).toBeNull());
  // The stub rejects this call, yet the notice is gone: the answer is kept before the shell is
  // asked.
  expect(desktop.makeDefaultPdfApp).toHaveBeenCalledTimes(1);
  const again = start(false);
  // A call that must not happen can't be waited for, so the effects get a short while to run.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([again.desktop.isDefaultPdfApp.mock.calls.length, notice("Default PDF program")]).toEqual([0, null]);
});
