/*
 * Drives the widgets in a real browser with key presses and clicks, and checks where the focus
 * lands, what is committed and what closes. Views go through `show` into a host and a React root
 * that are made anew before a test and removed after it. React may commit a render later than the
 * call, so many expectations are polled, while those that follow a key directly also check that
 * nothing is delayed. What outlives the root, such as stores, listeners and spies, is put back by
 * the test that changed it.
 */
import "./look";
import { appStore } from "@app/state/app-store/appStore";
import { DialogSwitch } from "@app/state/dialogSwitch";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { useOpenDialog } from "@app/state/useOpenDialog";
import { type ReactNode, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { BarButton } from "./bar-controls/BarButton";
import { Toolbar } from "./bar-controls/Toolbar";
import { Button } from "./button/Button";
import { ColourPicker } from "./colour-picker/ColourPicker";
import { HexField } from "./colour-picker/HexField";
import { DialogShell } from "./dialog-shell/DialogShell";
import { PageRangeField, usePageRangeText } from "./dialog-shell/PageRangeField";
import { Choice, openListByKey, SearchField, Segments } from "./field/choices";
import { Form } from "./field/Form";
import { NameField } from "./field/NameField";
import { TypedField } from "./field/TypedField";
import { later } from "./late-views/later";
import { MenuButton } from "./menu/MenuButton";
import { installDialogFocusReturn } from "./view-aids/dialogFocus";
import { installRovingTabIndex } from "./view-aids/rovingTabIndex";

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
});

/**
 * Returns once the host has a child. In a second call within one test the old view can already
 * satisfy this, so such tests wait for something of the new view or empty the root first.
 */
async function show(view: ReactNode): Promise<void> {
  root.render(view);
  await vi.waitFor(() => expect(host.childElementCount).toBeGreaterThan(0));
}

/** What has the focus, by its name. */
const focused = () =>
  document.activeElement?.getAttribute("aria-label") ?? (document.activeElement?.textContent || "nothing");
const press = (keys: string) => userEvent.keyboard(keys);
const nothing = () => {};

/**
 * A disabled row and a separator lie between "Lock" and "Details", so one arrow key has to pass
 * over both. Two labels begin with D, for the choice by letter.
 */
const ROWS = [
  { id: "lock", label: "Lock" },
  { id: "paste", label: "Paste", disabled: true },
  "separator" as const,
  { id: "details", label: "Details" },
  { id: "delete", label: "Delete", danger: true },
];

/**
 * Stacks three things that Escape can act on: a field with changed text, an open menu, and the
 * dialog that holds both.
 */
function Stack({ onPick, onCommit }: { onPick: (id: string) => void; onCommit: (text: string) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>Open</Button>
      {isOpen && (
        <DialogShell title="Print" onClose={() => setIsOpen(false)}>
          <TypedField label="Name" value="Café" read={(text) => text || null} onCommit={onCommit} />
          <MenuButton icon="more" label="More" rows={ROWS} onPick={onPick} />
        </DialogShell>
      )}
    </>
  );
}

test("Escape closes the topmost thing only, and the focus goes back", async () => {
  const picked = vi.fn();
  const committed = vi.fn();
  // Listens on the document in the place of whatever lies behind the dialog and would take the
  // same keys.
  const behind = vi.fn();
  document.addEventListener("keydown", behind);
  await show(<Stack onPick={picked} onCommit={committed} />);
  await userEvent.tab();
  await press("{Enter}");
  await vi.waitFor(() => expect(focused()).toBe("Name"));
  await press("x");
  // The field takes this Escape: its value is back, and the dialog has to be open still for the
  // Tab that follows.
  await press("{Escape}");
  expect((document.activeElement as HTMLInputElement).value).toBe("Café");
  await userEvent.tab();
  await press("{Enter}");
  await vi.waitFor(() => expect(focused()).toBe("Lock"));
  await press("{ArrowDown}");
  expect(focused()).toBe("Details");
  await press("d");
  expect(focused()).toBe("Delete");
  // The way down from "Delete" wraps to "Lock", the first way up wraps back to "Delete", and the
  // second reaches "Details". Without wrapping, Enter would pick "Lock".
  await press("{ArrowDown}{ArrowUp}{ArrowUp}{Enter}");
  await vi.waitFor(() => expect(focused()).toBe("More"));
  expect(picked).toHaveBeenCalledExactlyOnceWith("details");
  // Earlier keys may have reached the listener; what counts is that the Escape which closes the
  // dialog doesn't.
  behind.mockClear();
  await press("{Escape}");
  await vi.waitFor(() => expect(focused()).toBe("Open"));
  expect([committed.mock.calls.length, behind.mock.calls.length]).toEqual([0, 0]);
  document.removeEventListener("keydown", behind);
});

test("what is typed after a click into a field replaces its value", async () => {
  const committed = vi.fn();
  await show(<TypedField label="Page" value="7" read={(text) => text} onCommit={committed} />);
  await userEvent.click(host.querySelector("input")!);
  // The click selected the 7. Had it merely placed the caret, the 8 would have joined it as "78"
  // or "87".
  await press("8{Enter}");
  expect(committed).toHaveBeenCalledExactlyOnceWith("8");
});

test("a press that begins in a dialog leaves it open; one beside it closes it", async () => {
  const closed = vi.fn();
  await show(
    <DialogShell title="Print" onClose={closed}>
      Text
    </DialogShell>,
  );
  const dialog = document.querySelector("dialog")!;
  // The point lies beside the dialog's box. A press on the backdrop has the dialog itself as its
  // target, and `detail` is the number of clicks in a row.
  const pressAt = (target: Element, clientX: number, detail = 1) =>
    target.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, clientX, clientY: 2, detail }));
  // The same point, but the target is inside the dialog, so the coordinates alone must not close
  // it.
  pressAt(dialog.querySelector(".body")!, 2);
  pressAt(dialog, 2, 2); // of the double click that opened it
  expect(closed).not.toHaveBeenCalled();
  pressAt(dialog, 2);
  expect(closed).toHaveBeenCalledOnce();
});

test("a press beside a dialog keeps what was typed: its field stores it, or it stays for the main button", async () => {
  const [closed, committed] = [vi.fn(), vi.fn()];
  // Renders the same dialog with a main button in its footer, with a submitting button in its
  // form, or with neither. Just the last has nothing to wait for, so it stores the text and
  // closes.
  const typeAndPressBeside = async (footer?: ReactNode, button?: ReactNode) => {
    await show(
      <DialogShell title="Settings" onClose={closed} footer={footer}>
        <Form onSubmit={nothing}>
          <TypedField label="Name" value="" read={(text) => text} onCommit={committed} />
          {button}
        </Form>
      </DialogShell>,
    );
    await press("Ada");
    const beside = new MouseEvent("mousedown", { bubbles: true, clientX: 2, clientY: 2, detail: 1 });
    document.querySelector("dialog")!.dispatchEvent(beside);
  };
  await typeAndPressBeside(<Button kind="primary">Save</Button>);
  await typeAndPressBeside(null, <Button submits>Add</Button>);
  expect(closed).not.toHaveBeenCalled();
  await typeAndPressBeside();
  expect(closed).toHaveBeenCalledOnce();
  // The renders share one root, so the field may still hold text from the rounds before: the check
  // is for "Ada" within the value, not for "Ada" alone.
  expect(committed.mock.calls.at(-1)?.[0]).toContain("Ada");
});

test("a menu of which one row always holds opens on that row", async () => {
  const rows = ["1 pt", "2 pt", "3 pt"].map((label) => ({ id: label, label, radio: true, checked: label === "2 pt" }));
  await show(<MenuButton icon="more" label="Line width" rows={rows} onPick={nothing} />);
  await page.getByRole("button").click();
  // The focus starts on the checked row, not on the first one as in a menu of plain commands.
  expect(focused()).toBe("2 pt");
});

test("the button for more tools goes when all would fit without it", async () => {
  const bar = (tools: readonly string[]) => (
    <div style={{ width: 100 }}>
      <Toolbar label="Tools">
        {tools.map((label) => (
          <BarButton key={label} icon="pan" label={label} onClick={nothing} />
        ))}
      </Toolbar>
    </div>
  );
  const moreTools = page.getByRole("button", { name: "More tools" });
  await show(bar(["One", "Two", "Three", "Four", "Five"]));
  await expect.element(moreTools).toBeVisible();
  // Rendering into the same root keeps the toolbar and changes its tools, so it has to measure
  // again. The room that "More tools" takes up itself must count as free, or the button would hold
  // its own place.
  root.render(bar(["One", "Two", "Three"]));
  await expect.element(moreTools).not.toBeInTheDocument();
});

const lateDialogs = new DialogSwitch<"name">();
const LateDialog = later(
  async () => {
    // Long enough for the whole name to be typed before there is an input to receive it.
    await new Promise((arrived) => setTimeout(arrived, 300));
    return () => (
      <DialogShell title="Late" onClose={nothing}>
        <input aria-label="Name" />
      </DialogShell>
    );
  },
  { isUrgent: true },
);

function LateDialogs() {
  // The div is there even while no dialog is open, which gives `show` the child it waits for.
  return <div>{useOpenDialog(lateDialogs) && <LateDialog />}</div>;
}

test("a dialog whose code comes late gets what is typed until then", async () => {
  await show(<LateDialogs />);
  lateDialogs.show("name");
  await press("Anna");
  await expect.element(page.getByLabelText("Name")).toHaveValue("Anna");
  // The switch lives outside React, so unmounting the view wouldn't close its dialog.
  lateDialogs.show(null);
});

test("a bar is one tab stop, also for tools that lie out of sight", async () => {
  const tools = ["One", "Two", "Three", "Four", "Five", "Six"];
  // Has to run before the first Tab, because the arrow keys below rely on it.
  const stop = installRovingTabIndex();
  await show(
    <>
      <div style={{ width: 130 }}>
        <Toolbar label="Tools">
          {tools.map((label) => (
            <BarButton key={label} icon="pan" label={label} disabled={label === "Two"} onClick={nothing} />
          ))}
        </Toolbar>
      </div>
      <Button>After</Button>
    </>,
  );
  const moreTools = page.getByRole("button", { name: "More tools" });
  await expect.element(moreTools).toHaveAttribute("aria-expanded", "false");
  await userEvent.tab();
  // "Two" is disabled, so one step from "One" lands on "Three".
  await press("{ArrowRight}");
  expect(focused()).toBe("Three");
  await press("{ArrowRight}{ArrowRight}");
  // "Five" doesn't fit into 130 pixels. Reaching it by key must open the hidden part of the bar,
  // since a focus out of sight would be lost to the user.
  expect(focused()).toBe("Five");
  await expect.element(moreTools).toHaveAttribute("aria-expanded", "true");
  await press("{Escape}");
  expect(focused()).toBe("More tools");
  // A popup in the top layer is a descendant of the tools without being one of them: focus inside
  // it must not unfold the bar.
  const popup = document.createElement("div");
  Object.assign(popup, { popover: "manual", innerHTML: "<button>In a popup</button>" });
  document.querySelector(".toolbar .tools")!.append(popup);
  popup.showPopover();
  popup.querySelector("button")!.focus();
  // Gives the bar a frame to react; without it, "false" could be read before a wrong unfolding has
  // happened.
  await new Promise(requestAnimationFrame);
  await expect.element(moreTools).toHaveAttribute("aria-expanded", "false");
  popup.remove();
  moreTools.element().focus();
  await userEvent.tab();
  expect(focused()).toBe("After");
  stop();
});

function Choices({ onClose }: { onClose: () => void }) {
  const [order, setOrder] = useState("made");
  // Starts with text, so that the first Escape has something to empty.
  const [text, setText] = useState("door");
  const choices = ["made", "position"].map((value) => ({ value, label: value }));
  return (
    <DialogShell title="Comments" onClose={onClose}>
      <SearchField label="Search" value={text} onChange={setText} />
      <Segments label="Order" value={order} choices={choices} onChange={setOrder} />
    </DialogShell>
  );
}

test("arrow keys choose; Escape empties a search before it closes anything", async () => {
  const closed = vi.fn();
  await show(<Choices onClose={closed} />);
  await vi.waitFor(() => expect(focused()).toBe("Search"));
  await press("{Escape}");
  expect((document.activeElement as HTMLInputElement).value).toBe("");
  expect(closed).not.toHaveBeenCalled();
  // With the text gone, the Clear button has left too, so one Tab goes from the search to the
  // chosen segment.
  await userEvent.tab();
  await press("{ArrowRight}");
  await expect.element(page.getByRole("radio", { name: "position" })).toBeChecked();
  await press("{Escape}");
  expect(closed).toHaveBeenCalledOnce();
});

test("keys open a list whose choice acts at once, and take no row that they pass", async () => {
  // A stub that opens nothing, so the select keeps the keys and the calls can be counted. It sits
  // on the prototype and must be restored for later tests.
  const showPicker = vi.spyOn(HTMLSelectElement.prototype, "showPicker").mockReturnValue();
  const chosen = vi.fn();
  const choices = ["", "Beams", "Slabs"].map((value) => ({ value, label: value || "Choose..." }));
  await show(<Choice label="Layers" value="" choices={choices} onChange={chosen} onKeyDown={openListByKey} />);
  await userEvent.tab();
  await press("{ArrowDown}{End}s");
  // ArrowDown, End and the letter each ask for the list, three calls in all, and the select's own
  // stepping is held back, so no change is reported.
  expect([showPicker.mock.calls.length, chosen.mock.calls]).toEqual([3, []]);
  showPicker.mockRestore();
});

/**
 * Feeds the committed colour back as the value, as an owner would; the field could not show
 * "#4499ff" otherwise.
 */
function Hex({ onCommit }: { onCommit: (colour: string) => void }) {
  const [value, setValue] = useState("#000000");
  const commit = (colour: string) => {
    setValue(colour);
    onCommit(colour);
  };
  return <HexField label="Code" value={value} onCommit={commit} />;
}

test("a short colour code counts when typing ends, a whole one at once", async () => {
  const committed = vi.fn();
  await show(<Hex onCommit={committed} />);
  const field = page.getByLabelText("Code");
  await field.fill("#49f");
  expect(committed).not.toHaveBeenCalled();
  // Three digits could be the start of six, so they wait for Enter; then each is doubled, 49f to
  // 4499ff.
  await press("{Enter}");
  await expect.element(field).toHaveValue("#4499ff");
  await field.fill("4991f3");
  // Six digits leave nothing to wait for: they count without Enter, and the missing # is added.
  expect(committed.mock.calls).toEqual([["#4499ff"], ["#4991f3"]]);
  await field.fill("blue");
  await press("{Enter}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Type a colour code like #4991f3 or #49f.");
  await press("{Escape}");
  await expect.element(field).toHaveValue("#4991f3");
});

test("the colour wheel turns by keys and starts bright from black", async () => {
  const committed = vi.fn();
  const previewed = vi.fn();
  const picker = (value: string) => (
    <ColourPicker label="Accent" value={value} recent={[]} onPreview={previewed} onCommit={committed} />
  );
  await show(picker("#ff0009"));
  const wheel = page.getByRole("slider", { name: /Colour wheel/ });
  (wheel.element() as HTMLElement).focus();
  // #ff0009 has a hue of about 358 degrees. A step of 15 passes 360 and ends at 13, where green is
  // 13/60 of 255, about 55 or hex 37.
  await press("{Shift>}{ArrowRight}{/Shift}");
  await expect.element(wheel).toHaveAttribute("aria-valuenow", "13");
  expect(committed).toHaveBeenLastCalledWith("#ff3700");

  root.render(picker("#000000"));
  // Waits for the new value to arrive, so that the click starts from black.
  await expect.element(wheel).toHaveAttribute("aria-valuenow", "0");
  await wheel.click({ position: { x: 179, y: 90 } });
  expect(previewed).toHaveBeenCalled();
  // Keeping the brightness of black would give black again. Red must be full; green and blue may
  // be up to 0f, as the click needn't hit the rim exactly.
  expect(committed.mock.lastCall?.[0]).toMatch(/^#ff0[0-9a-f]0[0-9a-f]$/);
});

function Pages() {
  // Given out of order on purpose: the hook sorts them, and the field shows "1, 3".
  const range = usePageRangeText([3, 1]);
  return (
    <>
      <PageRangeField label="Pages" range={range} />
      <output>{range.pages.join()}</output>
    </>
  );
}

test("a dialog keeps the pages that it was opened on until their text is edited", async () => {
  const { doc } = appStore.get();
  const sheet = (number: number) => ({ number, width: 1, height: 1, label: "" });
  appStore.set({ doc: { ...doc, phase: "ready", pages: [1, 2, 3, 4].map(sheet) } });
  // Page 3 has no label, while page 4 is labelled "3". The text "1, 3" could therefore mean pages
  // 1 and 4, which is why the pages given at the start hold until an edit.
  pagePanelStore.set({ facts: { labels: ["1", "2", "", "3"] } });
  await show(<Pages />);
  const field = page.getByLabelText("Pages");
  await expect.element(field).toHaveValue("1, 3");
  // An `output` element has the role "status", which tells the resulting pages apart from the
  // field's text.
  await expect.element(page.getByRole("status")).toHaveTextContent("1,3");
  await field.fill("2-4, 12");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Not in this drawing: 12");
  // One unreadable part empties the whole result, though 2-4 could be read.
  await expect.element(page.getByRole("status")).toHaveTextContent("");
  await field.fill("2-4");
  await expect.element(page.getByRole("status")).toHaveTextContent("2,3,4");
  await expect.element(field).toHaveAccessibleDescription("3 sheets: 2 to 3 (page 4)");
  pagePanelStore.set({ facts: null });
  appStore.set({ doc });
});

test.each<[string, Record<string, string>]>([
  ["has gone", { hidden: "" }],
  ["is the tab of a drawing that was left", { role: "tab", "aria-selected": "false" }],
])("the focus finds a place when what opened a dialog %s", async (_, attributes) => {
  const stop = installDialogFocusReturn();
  await show(
    <>
      <Button>First</Button>
      <Button>Second</Button>
    </>,
  );
  const [first, second] = host.querySelectorAll("button");
  // "First" has the focus before "Second", so there is an earlier place to return to once the
  // opener can't take it.
  first!.focus();
  second!.focus();
  const dialog = document.createElement("div");
  dialog.setAttribute("role", "alertdialog");
  dialog.innerHTML = "<button>Inside</button>";
  document.body.append(dialog);
  dialog.querySelector("button")!.focus();
  // Lets microtasks run, mutation observers among them, so that the dialog's arrival is noticed
  // before its removal.
  await Promise.resolve();
  // The opener changes while the dialog is open, so whether it can take the focus has to be judged
  // at closing.
  for (const [name, value] of Object.entries(attributes)) second!.setAttribute(name, value);
  dialog.remove();
  await vi.waitFor(() => expect(focused()).toBe("First"));
  stop();
});

test.each(["s", "w"])("a name in typing keeps its keys, and is there before the window takes Ctrl+%s", async (key) => {
  // Stands for the window's own shortcuts, and keeps the browser from acting on the key.
  const [frame, closed] = [vi.fn((event: KeyboardEvent) => event.preventDefault()), vi.fn()];
  window.addEventListener("keydown", frame);
  await show(<NameField label="Name" name="Door" onClose={closed} />);
  // The name is selected at first; Home drops the selection, so Delete removes just the D and
  // leaves "oor".
  await press(`{Home}{Delete}{Control>}${key}{/Control}`);
  window.removeEventListener("keydown", frame);
  expect(frame.mock.calls.map(([event]) => event.key)).toEqual([key]);
  expect(closed.mock.calls).toEqual([["oor"]]);
  // The call order is counted across all mocks, so it shows that the name was given before the
  // shortcut arrived.
  expect(closed.mock.invocationCallOrder[0]).toBeLessThan(frame.mock.invocationCallOrder[0]!);
});

test("a name in typing is kept when its row goes, once, unless it was given up", async () => {
  const closed = vi.fn();
  for (const keys of ["Gate", "Gate{Enter}", "Door", "Gate{Escape}"]) {
    await show(<NameField key={keys} label="Name" name="Door" onClose={closed} />);
    await vi.waitFor(() => expect(focused()).toBe("Name"));
    await press(keys);
    // Unmounts at once, so that the field's cleanup has run and the host is empty before the next
    // round.
    flushSync(() => root.render(null));
  }
  // "Gate" is given by the unmounting, "Gate" with Enter by the key and not again after it. "Door"
  // is the present name and gives nothing, and Escape gives null, which the unmounting leaves
  // alone.
  expect(closed.mock.calls).toEqual([["Gate"], ["Gate"], [null]]);
});

test("a name that is refused stays in its field, which gives the next one", async () => {
  const closed = vi.fn();
  await show(<NameField label="Name" name="Door" buttons={["Save", "Cancel"]} onClose={closed} />);
  await press("Gate{Enter}");
  // Leaving the field with a text that was already given doesn't give it a second time.
  await userEvent.click(host);
  await userEvent.fill(host.querySelector("input")!, "Wall");
  // A press on the button doesn't take the focus from the field; if it did, "Wall" would be given
  // on leaving and once more by the click.
  await userEvent.click(page.getByText("Save"));
  await userEvent.click(page.getByText("Cancel"));
  expect(closed.mock.calls).toEqual([["Gate"], ["Wall"], [null]]);
});
