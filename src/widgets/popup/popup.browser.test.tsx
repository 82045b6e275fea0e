/*
 * Checks in a real browser when popups and menus close, where the focus goes, and which presses
 * they keep from what lies below. Each test mounts its own React root on a fresh element of the
 * body, then acts through real keys and clicks or a direct call, and reads the outcome from
 * recorded callbacks or the focus. Each ends by unmounting and removing that element, because page
 * queries and presses in a later test meet the whole document. Rendering is asynchronous, so the
 * tests wait for the popup to show before relying on it.
 */
import "@app/widgets/look";
import { endTextEdit } from "@app/state/textEditing";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { TypedField } from "../field/TypedField";
import { Menu } from "../menu/Menu";
import { Popup } from "./Popup";

test("a press beside a popup stores what was typed in its field before it closes", async () => {
  // Both callbacks write to one list, so the final check covers their order as well as their
  // calls.
  const told: string[] = [];
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  // Closing takes the field off the page, so a text not committed by then would be lost.
  const close = () => {
    told.push("closed");
    root.render(null);
  };
  root.render(
    <Popup anchor={{ x: 200, y: 200 }} label="Spaces" onClose={close}>
      <TypedField label="Name" value="Room" read={(text) => text} onCommit={(text) => told.push(text)} />
    </Popup>,
  );
  await userEvent.fill(page.getByLabelText("Name"), "Kitchen");
  // The point near the body's corner lies well away from the anchor at 200, 200, so the press
  // counts as outside.
  await userEvent.click(document.body, { position: { x: 2, y: 2 } });
  expect(told).toEqual(["Kitchen", "closed"]);
  root.unmount();
  host.remove();
});

test("what waits for a popup's button counts when its drawing is left", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const told: string[] = [];
  const show = (isTyped: boolean) =>
    root.render(
      <Popup
        anchor={{ x: 0, y: 0 }}
        label="Link"
        onClose={() => told.push("closed")}
        onLeave={isTyped ? () => told.push("stored") : undefined}
      >
        <input />
      </Popup>,
    );
  show(false);
  await expect.element(page.getByRole("dialog")).toBeVisible();
  // Without onLeave, ending the text edit must neither store nor close anything.
  endTextEdit();
  expect(told).toEqual([]);
  show(true);
  // The dialog is already visible, so nothing on the page tells when the new onLeave has arrived.
  // Calls made too early add nothing, and the first that finds it adds the one expected entry.
  await vi.waitFor(() => {
    endTextEdit();
    expect(told).toEqual(["stored"]);
  });
  root.unmount();
  host.remove();
});

test("a popup gives the focus to no button that takes something away", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  root.render(
    <Popup anchor={{ x: 0, y: 0 }} label="Columns" onClose={() => {}}>
      <button type="button" aria-label="Remove Rating" />
      <input aria-label="New column" />
    </Popup>,
  );
  await expect.element(page.getByLabelText("New column")).toHaveFocus();
  root.unmount();
  host.remove();
});

test("a popup closes when Tab leads past it, and would cover what has the focus", async () => {
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  // Closing leaves a lone button in place of the popup, as an owner that stops rendering it would.
  const onClose = vi.fn(() => root.render(<button type="button">Next</button>));
  root.render(
    <>
      <Popup anchor={{ x: 0, y: 0 }} label="Scale" onClose={onClose}>
        <button type="button">First</button>
        <button type="button">Last</button>
      </Popup>
      <button type="button">Next</button>
    </>,
  );
  // The two Tabs are counted from here: the first reaches Last, still inside, and the second goes
  // past it.
  await expect.element(page.getByText("First")).toHaveFocus();
  await userEvent.keyboard("{Tab}");
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard("{Tab}");
  expect(onClose).toHaveBeenCalledOnce();
  root.unmount();
  host.remove();
});

test("a double click on a button picks nothing from the menu that opens over it", async () => {
  const onPick = vi.fn();
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  const menu = (
    <Menu
      label="Page"
      rows={[{ id: "delete", label: "Delete" }]}
      {...{ onPick, anchor: { x: 0, y: 0 } }}
      onClose={() => {}}
    />
  );
  // flushSync puts the menu on the page before the click handler returns, so the second click of
  // the pair meets the menu, not the button.
  const open = () => flushSync(() => root.render(menu));
  root.render(
    <button type="button" onClick={open} style={{ position: "fixed", left: 10, top: 10, width: 40, height: 20 }}>
      More
    </button>,
  );
  await userEvent.dblClick(page.getByText("More"));
  await expect.element(page.getByText("Delete")).toBeVisible();
  expect(onPick).not.toHaveBeenCalled();
  // A separate click must still pick, which shows that the row was not simply dead.
  await page.getByText("Delete").click();
  expect(onPick).toHaveBeenCalledExactlyOnceWith("delete");
  root.unmount();
  host.remove();
});

test("a press on the drawing that closes a popup draws nothing, the next one does", async () => {
  const onDraw = vi.fn();
  const onClose = vi.fn();
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  // The viewport class matters: keepFromDrawing holds back only presses that land inside such an
  // element. The margin puts the sheet well below the popup's anchor.
  const show = (isOpen: boolean) =>
    root.render(
      <>
        <div className="viewport">
          <div onPointerDown={onDraw} style={{ marginTop: 300, width: 300, height: 100 }}>
            Sheet
          </div>
        </div>
        {isOpen && (
          <Popup anchor={{ x: 0, y: 0 }} label="Legend" onClose={onClose}>
            <button type="button">Place</button>
          </Popup>
        )}
      </>,
    );
  onClose.mockImplementation(() => show(false));
  show(true);
  await expect.element(page.getByRole("dialog")).toBeVisible();

  await page.getByText("Sheet").click();
  // The second press may come only once the popup has gone, or it would be another closing press.
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(onDraw).not.toHaveBeenCalled();
  await page.getByText("Sheet").click();
  expect(onDraw).toHaveBeenCalledOnce();
  root.unmount();
  host.remove();
});
