import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import type { MarkupRow } from "../model/markupRow";
import { appStore } from "./app-store";
import { droppedText, endDroppedTextOffer } from "./droppedTexts";
import { typeAhead, typeAheadOn } from "./typeAhead";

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

test("what Escape drops can be brought back, together with the comment that it was added to", async () => {
  onTestFinished(() => appStore.reset());
  appStore.set({ markups: [{ id: "note", contents: "Old. " } as MarkupRow] });
  typeAheadOn("note", ".comment");
  await userEvent.keyboard("New{Escape}");
  expect(droppedText("note")).toEqual([{ text: "Old. New" }]);
  const label = () => appStore.get().toast?.action?.label;
  endDroppedTextOffer("another note");
  expect(label()).toBe("Keep it");
  endDroppedTextOffer("note");
  expect(label()).toBeUndefined();
});
