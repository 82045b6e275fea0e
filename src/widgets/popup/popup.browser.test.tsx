import "@app/widgets/look";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { TypedField } from "../field/TypedField";
import { Popup } from "./Popup";

test("a press beside a popup stores what was typed in its field before it closes", async () => {
  const told: string[] = [];
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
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
  await userEvent.click(document.body, { position: { x: 2, y: 2 } });
  expect(told).toEqual(["Kitchen", "closed"]);
  root.unmount();
  host.remove();
});

test("a popup closes when Tab leads past it, and would cover what has the focus", async () => {
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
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
  await expect.element(page.getByText("First")).toHaveFocus();
  await userEvent.keyboard("{Tab}");
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard("{Tab}");
  expect(onClose).toHaveBeenCalledOnce();
  root.unmount();
  host.remove();
});

test("a press on the drawing that closes a popup draws nothing, the next one does", async () => {
  const onDraw = vi.fn();
  const onClose = vi.fn();
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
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
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(onDraw).not.toHaveBeenCalled();
  await page.getByText("Sheet").click();
  expect(onDraw).toHaveBeenCalledOnce();
  root.unmount();
  host.remove();
});
