/*
 * Renders a file name inside a button in a real browser and looks the button up by its exact
 * accessible name, which a gap or a repeated part would change.
 */
import "@app/widgets/look";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { FileName } from "./FileName";

test("a name that may be cut in its middle is read out in one piece", async () => {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const name = "A-101 Plan rev P04.pdf";
  root.render(
    <button type="button">
      <FileName name={name} />
    </button>,
  );
  await expect.element(page.getByRole("button", { name, exact: true })).toBeVisible();
  root.unmount();
  host.remove();
});
