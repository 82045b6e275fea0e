/*
 * Mounts the custom tools dialog on three stored tools and compares the stored names after each
 * action.
 */
import "@app/widgets/look";
import { actionLists, setActionLists } from "@app/commands/document-tools/action-lists/actionLists";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { CustomToolsDialog } from "./CustomToolsDialog";

test("a double click deletes one tool, and a name that is being changed can be given up or left as it is", async () => {
  setActionLists(["Plans", "Issue", "Archive"].map((name) => ({ id: name, name, steps: [] })));
  const room = document.createElement("div");
  document.body.append(room);
  const root = createRoot(room);
  root.render(<CustomToolsDialog />);
  const names = () => actionLists().map(({ name }) => name);

  // The rows move up after the first click, so the second may land on the button of the next tool,
  // which has to stay.
  await page.getByLabelText("Delete Plans").dblClick();
  expect(names()).toEqual(["Issue", "Archive"]);

  const field = page.getByLabelText("New name for Issue");
  // The round that really renames comes last, since each round finds its button by the name
  // "Issue".
  for (const [text, key, expected] of [
    ["Given up", "{Escape}", "Issue"],
    ["Issue", "{Enter}", "Issue"],
    ["Issued", "{Enter}", "Issued"],
  ] as const) {
    await page.getByLabelText("Rename Issue").click();
    await field.fill(text);
    await userEvent.keyboard(key);
    await expect.element(field).not.toBeInTheDocument();
    expect(names()).toEqual([expected, "Archive"]);
  }
  // Escape may give up the name, but must not close the dialog around it.
  await expect.element(page.getByRole("dialog")).toBeVisible();
  root.unmount();
});
