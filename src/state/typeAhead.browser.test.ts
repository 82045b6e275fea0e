import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { typeAhead } from "./typeAhead";

test("a field that takes the focus by itself, just before the next key, gets what was typed until then", async () => {
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0); // the next frame never comes
  const field = document.createElement("input");
  onTestFinished(() => {
    vi.restoreAllMocks();
    field.remove();
  });
  typeAhead(".comment");
  await userEvent.keyboard("kerb ");
  field.className = "comment";
  document.body.append(field);
  field.focus();
  await userEvent.keyboard("is missing");
  expect(field.value).toBe("kerb is missing");
});

test("what was typed is kept when the person presses elsewhere before the field shows", async () => {
  const kept = vi.fn();
  typeAhead(".comment", kept);
  await userEvent.keyboard("kerb");
  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  expect(kept.mock.calls).toEqual([["kerb"]]);
  typeAhead(".comment", kept);
  await userEvent.keyboard("no{Escape}");
  expect(kept).toHaveBeenCalledTimes(1);
});
