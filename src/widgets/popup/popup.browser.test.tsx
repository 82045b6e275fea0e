import "@app/widgets/look";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { Popup } from "./Popup";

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
