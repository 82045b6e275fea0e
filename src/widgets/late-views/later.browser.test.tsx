/*
 * Draws late and guarded views with a real React root and reads the result as the host's text. The
 * tests share one host, one root and the application's store, so after each test the root is
 * emptied and the store reset. Without the reset, the toast of the first test would already
 * satisfy the wait of the second.
 */
import { appStore } from "@app/state/app-store/appStore";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { EachGuarded } from "./Guarded";
import { fetchViewsWhenIdle, later, useOnceReady } from "./later";

const host = document.createElement("div");
const root = createRoot(host);

afterEach(() => {
  root.render(null);
  appStore.reset();
});

test("a view that fails leaves the others, and can be brought back", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  let isOffline = true;
  // Reads the flag at each call. A failed load isn't kept, so the next try calls this function
  // again.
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
  // The first failure is silent. The toast comes with the second, after the pause of 1000 ms.
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe("Showing a part of the window failed."));
  expect(host.textContent).toBe("Drawing");
  isOffline = false;
  const { action } = appStore.get().toast!;
  // Ends the pause of 2000 ms early.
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
  drawing.hasPages = true;
  await vi.waitFor(() => expect(host.textContent).toBe("MenuDialog"));
  logged.mockRestore();
});

let arrive = () => {};
const arrived = new Promise<void>((resolve) => {
  arrive = resolve;
});
const Next = later(async () => {
  await arrived;
  return () => <p>Next</p>;
});

function Place({ wanted }: { readonly wanted: "first" | "next" }) {
  const shown = useOnceReady(wanted, wanted === "next" ? [Next] : []);
  return shown === "next" ? <Next /> : <p>First</p>;
}

test("code that has come isn't fetched again", async () => {
  const load = vi.fn(async () => () => <p>View</p>);
  const View = later(load);
  await View.prepare();
  // Gets the promise kept from the first call.
  await View.prepare();
  expect(load).toHaveBeenCalledOnce();
});

test("what was shown stays until the code of the next view is there", async () => {
  const seen = new Set<string>();
  const changes = new MutationObserver(() => seen.add(host.textContent));
  changes.observe(host, { childList: true, subtree: true });
  root.render(<Place wanted="first" />);
  await vi.waitFor(() => expect(host.textContent).toBe("First"));
  root.render(<Place wanted="next" />);
  // Leaves time for an empty place to be noticed before the code arrives.
  await new Promise((resolve) => setTimeout(resolve, 50));
  arrive();
  await vi.waitFor(() => expect(host.textContent).toBe("Next"));
  changes.disconnect();
  // An emptied host would have added a third text between these two.
  expect([...seen]).toEqual(["First", "Next"]);
});

test("in idle time the code that people need first comes first", async () => {
  const fetched: string[] = [];
  const view = (name: string) =>
    later(async () => {
      fetched.push(name);
      return () => <p>{name}</p>;
    });
  // Made first, so it would also be fetched first if the list below didn't put the other ahead.
  view("rare");
  void fetchViewsWhenIdle([view("usual")]);
  await vi.waitFor(() => expect(fetched[0]).toBe("usual"));
});
