import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing, whileVisiting } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { Button } from "../button/Button";
import { Notice } from "../notices";
import { openLiveRegion } from "../view-aids/announceLive";
import { isDialogBegun } from "./begunDialog";
import { DialogButtons } from "./DialogButtons";
import { DialogShell } from "./DialogShell";
import "../look";

const drawing = (name: string) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: newPageIds(1) });
const show = (next: ReturnType<typeof drawing> | null) => inTurn((turn) => setFrontDrawing(next, turn));

test("a dialog closes with its drawing, unless it asks something or is about files", async () => {
  const [plan, other] = [drawing("plan.pdf"), drawing("other.pdf")];
  await show(plan);
  const closed: string[] = [];
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const kinds = { plain: {}, question: { isQuestion: true }, files: { outlivesDrawing: true } };
  root.render(
    Object.entries(kinds).map(([kind, options]) => (
      <DialogShell key={kind} title={kind} onClose={() => closed.push(kind)} {...options}>
        {kind}
      </DialogShell>
    )),
  );
  await vi.waitFor(() => expect(document.querySelectorAll("dialog")).toHaveLength(3));
  await show(null);
  await show(plan); // a page edit
  await whileVisiting(async () => {
    await show(other); // for its picture, unseen
    await show(plan);
  });
  expect(closed).toEqual([]);
  await show(other);
  expect(closed).toEqual(["plain"]);
  root.unmount();
  host.remove();
  await show(null);
});

test("what was begun in a dialog is known until it closes, unless it outlives its drawing", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const showDialog = (outlivesDrawing: boolean) =>
    root.render(
      <DialogShell title="Properties" onClose={() => {}} outlivesDrawing={outlivesDrawing}>
        <input aria-label="Title" />
      </DialogShell>,
    );
  showDialog(false);
  const field = await vi.waitUntil(() => document.querySelector<HTMLElement>('[aria-label="Title"]'));
  expect(isDialogBegun()).toBe(false);
  field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  expect(isDialogBegun()).toBe(true);
  showDialog(true);
  await vi.waitFor(() => expect(isDialogBegun()).toBe(false));
  showDialog(false);
  await vi.waitFor(() => expect(isDialogBegun()).toBe(true));
  root.unmount();
  await vi.waitFor(() => expect(isDialogBegun()).toBe(false));
  host.remove();
});

test("whoever closes the window is asked about what was typed for a dialog's button, until that is pressed", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const show = (footer: ReactNode) =>
    root.render(
      <DialogShell title="Properties" onClose={() => {}} footer={footer}>
        <input aria-label="Title" />
      </DialogShell>,
    );
  const type = () =>
    document.querySelector('[aria-label="Title"]')!.dispatchEvent(new InputEvent("input", { bubbles: true }));
  const asked = () => unfinishedWorkStore.get().sentences;
  show(null);
  await vi.waitFor(type);
  expect(asked()).toEqual([]);
  show(<Button kind="primary">Save</Button>);
  const save = await vi.waitUntil(() => document.querySelector<HTMLElement>("footer button"));
  type();
  type();
  expect(asked()).toEqual(['What you typed in "Properties" is not applied yet.']);
  save.click();
  expect(asked()).toEqual([]);
  type();
  root.unmount();
  await vi.waitFor(() => expect(asked()).toEqual([]));
  host.remove();
});

test("a button that worked has the keys again, and what failed is in view", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const showDialog = (busy: boolean, error = "") =>
    root.render(
      <DialogShell title="Sign" onClose={() => {}} footer={<Button busy={busy}>Sign now</Button>}>
        <p style={{ height: 3000 }}>Much to read</p>
        {error && <Notice tone="error" text={error} />}
      </DialogShell>,
    );
  showDialog(false);
  const button = await vi.waitUntil(() => document.querySelector<HTMLElement>("footer button"));
  button.focus();
  showDialog(true);
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe("DIALOG"));
  showDialog(false, "No server answered.");
  await vi.waitFor(() => expect(document.activeElement).toBe(button));
  const { bottom } = document.querySelector("[role=alert]")!.getBoundingClientRect();
  expect(bottom).toBeLessThanOrEqual(button.getBoundingClientRect().top);
  root.unmount();
  host.remove();
});

test("what came of the work is spoken, and the keys are at the button that is left", async () => {
  const closeRegion = openLiveRegion();
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const showDialog = (state: "asks" | "works" | "is done") =>
    root.render(
      <DialogShell
        title="Clean"
        onClose={() => {}}
        footer={
          state === "is done" ? <button type="button">Close</button> : <Button busy={state === "works"}>Go</Button>
        }
      >
        {state === "is done" ? "8 removed" : <input type="checkbox" />}
      </DialogShell>,
    );
  showDialog("asks");
  const button = await vi.waitUntil(() => document.querySelector<HTMLElement>("footer button"));
  button.focus();
  for (const state of ["works", "asks", "is done"] as const) {
    showDialog(state);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("Close"));
  // Screen readers hear nothing that stands behind the dialog.
  const spoken = () => document.querySelector("dialog [data-testid=live-region]")?.textContent;
  await vi.waitFor(() => expect(spoken()).toBe("8 removed"));
  root.unmount();
  host.remove();
  closeRegion();
});

function Rename({ apply }: { readonly apply: (name: string) => void }) {
  const [name, setName] = useState("");
  const footer = (
    <DialogButtons onCancel={() => {}} disabled={name === ""} onClick={() => apply(name)}>
      Rename
    </DialogButtons>
  );
  return (
    <DialogShell title="Rename" onClose={() => {}} footer={footer}>
      <input aria-label="Name" value={name} onChange={({ target }) => setName(target.value)} />
      <div popover="auto">
        <input aria-label="Colour" />
      </div>
    </DialogShell>
  );
}

test("Enter in a field presses the main button with what was typed, and a text alone is read out", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const applied: string[] = [];
  root.render(<Rename apply={(name) => applied.push(name)} />);
  await vi.waitFor(() => expect(document.activeElement?.ariaLabel).toBe("Name"));
  expect(document.querySelector("dialog")!.getAttribute("aria-describedby")).toBeNull();
  await userEvent.keyboard("{Enter}A-101{Enter}");
  await vi.waitFor(() => expect(applied).toEqual(["A-101"]));
  document.querySelector<HTMLElement>("[popover]")!.showPopover();
  document.querySelector<HTMLElement>("[popover] input")!.focus();
  await userEvent.keyboard("red{Enter}");
  await new Promise((done) => setTimeout(done, 20));
  expect(applied).toHaveLength(1);
  root.render(
    <DialogShell title="Remove protection" onClose={() => {}} footer={<Button>Close</Button>}>
      <p>This drawing has no password.</p>
    </DialogShell>,
  );
  await vi.waitFor(() =>
    expect(document.querySelector("dialog")!.ariaDescribedByElements?.[0]?.textContent).toContain("no password"),
  );
  root.unmount();
  host.remove();
});

test("the keys begin in the body, and stay near the row that was moved or removed", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const showFiles = (...names: string[]) =>
    root.render(
      <DialogShell
        title="Join"
        onClose={() => {}}
        footer={[<input key="open" type="checkbox" />, <Button key="join">Join</Button>]}
      >
        {names.length > 0 && (
          <ul>
            {names.map((name, index) => (
              <li key={name}>
                <button type="button" disabled={index === 0}>{`${name} up`}</button>
                <button type="button">{`${name} down`}</button>
              </li>
            ))}
          </ul>
        )}
      </DialogShell>,
    );
  const focused = () => document.activeElement?.textContent;
  showFiles("a", "b", "c");
  await vi.waitFor(() => expect(focused()).toBe("a down"));
  document.querySelector<HTMLElement>("li:nth-child(2) button")!.focus();
  showFiles("b", "a", "c");
  await vi.waitFor(() => expect(focused()).toBe("b down"));
  const hasRing = () => document.activeElement!.matches(":focus-visible");
  expect(hasRing()).toBe(false); // the page doesn't bear that the focus came by a key
  document.documentElement.toggleAttribute("data-by-key", true);
  showFiles("a", "c");
  await vi.waitFor(() => expect(focused()).toBe("a down"));
  expect(hasRing()).toBe(true);
  document.documentElement.removeAttribute("data-by-key");
  showFiles();
  await vi.waitFor(() => expect(focused()).toBe("Join"));
  root.unmount();
  host.remove();
});
