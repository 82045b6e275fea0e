/*
 * Renders views that fail at first and checks that what stands beside them stays visible. The
 * first test lets the code of a view fail to load and retries through the action of the toast; the
 * second lets a view throw while it renders and waits for it to return unasked.
 */
import { appStore } from "@app/state/app-store";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { EachGuarded } from "./Guarded";
import { later } from "./later";

const host = document.createElement("div");
const root = createRoot(host);

// Both tests share one root, which couldn't render again once unmounted, so it is only emptied.
afterEach(() => {
  root.render(null);
  appStore.reset();
});

test("a view that fails leaves the others, and can be brought back", async () => {
  // React logs errors that a boundary catches, which are expected here.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  let isOffline = true;
  const Panel = later(async () => {
    if (isOffline) throw new TypeError("no network");
    return () => <p>Panel</p>;
  });
  root.render(
    <>
      <p>Drawing</p>
      <Panel />
    </>,
  );
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe("Showing a part of the window failed."), 5000);
  expect(host.textContent).toBe("Drawing");
  isOffline = false;
  const { action } = appStore.get().toast!;
  if (action && "run" in action) action.run();
  await vi.waitFor(() => expect(host.textContent).toBe("DrawingPanel"));
  logged.mockRestore();
});

const drawing = { hasPages: false };

function Dialog() {
  if (!drawing.hasPages) throw new Error("no pages");
  return <p>Dialog</p>;
}

test("of several views one fails alone, and comes back by itself", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  root.render(
    <EachGuarded>
      <p>Menu</p>
      <Dialog />
    </EachGuarded>,
  );
  // The second failure is told; nobody answers.
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe("Showing a part of the window failed."));
  expect(host.textContent).toBe("Menu");
  // A plain object tells React nothing, so no render follows from this line; the guard itself has
  // to try again.
  drawing.hasPages = true;
  await vi.waitFor(() => expect(host.textContent).toBe("MenuDialog"));
  logged.mockRestore();
});
