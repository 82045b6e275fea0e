import { appStore } from "@app/state/app-store";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { later } from "./later";

const host = document.createElement("div");
const root = createRoot(host);

afterEach(() => {
  root.render(null);
  appStore.reset();
});

test("a view that fails leaves the others, and can be brought back", async () => {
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
