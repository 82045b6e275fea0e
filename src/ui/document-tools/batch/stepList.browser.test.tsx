/*
 * Opens the menu of an empty step list, passes rows with the arrow keys, types "wat" and presses
 * Enter. onChange has to be called exactly once, with the watermark step alone.
 */
import "@app/widgets/look";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { StepList } from "./StepList";

test("with keys one step is added, whatever they pass on the way to it", async () => {
  const room = document.createElement("div");
  document.body.append(room);
  const root = createRoot(room);
  const onChange = vi.fn();
  root.render(<StepList steps={[]} disabled={false} onChange={onChange} onMessage={() => {}} />);
  await page.getByRole("button", { name: "Add a step" }).click();
  await userEvent.keyboard("{ArrowDown}{ArrowDown}wat{Enter}");
  expect(onChange.mock.calls).toMatchObject([[[{ kind: "watermark" }]]]);
  root.unmount();
});
