/*
 * Mounts the real panel on a set of 300 pages in a browser and follows one sheet's name through
 * the ways its form can end. It needs real layout and scrolling, since the row must truly leave
 * the drawn window.
 */
import "@app/widgets/look";
import "./leftPanel.css";
import {
  closeDrawingSet,
  drawingSetState,
  SetMember,
  showDrawingSet,
} from "@app/commands/drawing-set/open-set/openSet";
import { newSetFromFiles } from "@app/model/drawing-set/set-file/setEditing";
import { endTextEdit } from "@app/state/textEditing";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { SetSheetsPanel } from "./SetSheetsPanel";

test("a sheet's name that is being typed is kept when drawings are saved or left, and when its row is scrolled away", async () => {
  showDrawingSet(newSetFromFiles("Set", [{ name: "a.pdf", size: 9, pages: 300 }]), [
    new SetMember(new File([], "a.pdf")),
  ]);
  const room = document.body.appendChild(document.createElement("div"));
  const root = createRoot(room);
  root.render(<SetSheetsPanel />);
  const nameOfFirst = () => drawingSetState().rows[0].name;
  const field = page.getByLabelText("Sheet name");

  await page.getByText("a p1", { exact: true }).dblClick();
  await field.fill("Ground floor");
  endTextEdit();
  expect(nameOfFirst()).toBe("Ground floor");
  // Goes on in the same field: ending the text edit stored the name but left the form open.
  await userEvent.keyboard(", west");
  const list = room.querySelector(".set-rows")!;
  // Row 181 is then at the top and the window starts at row 160, so the first row unmounts with
  // its form.
  list.scrollTop = 4000;
  await expect.element(field).not.toBeInTheDocument();
  expect(nameOfFirst()).toBe("Ground floor, west");
  list.scrollTop = 0;
  await expect.element(page.getByText("Ground floor, west")).toBeVisible();
  root.unmount();
  closeDrawingSet();
});
