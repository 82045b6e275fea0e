/*
 * Types in a real browser before the awaited field is there, to pin where the keys end up.
 * typeAhead gets the selector of a field to come, holds what is typed and hands it over once that
 * field can take it; a press elsewhere or Escape ends the wait without a field. The tests share
 * one page, so they remove the elements they add.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import type { MarkupRow } from "../model/markupRow";
import { appStore } from "./app-store/appStore";
import { droppedText, endDroppedTextOffer } from "./droppedTexts";
import { holdKeys, typeAhead, typeAheadOn } from "./typeAhead";

test("a field that takes the focus by itself, just before the next key, gets what was typed until then", async () => {
  // With frames held back, a handover that waits for one would fail here.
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

test("keys that do something do it in the field, once what was typed before them stands there", async () => {
  const before = document.createElement("input");
  const form = document.createElement("form");
  const field = document.createElement("input");
  field.className = "search";
  form.append(field);
  document.body.append(before);
  onTestFinished(() => {
    before.remove();
    form.remove();
  });
  const done: string[] = [];
  // The value is noted at the moment of the key, which proves that the earlier text stood there
  // first. Backspace is not in the expected list: it has turned arc into ar without reaching the
  // field as a key.
  field.addEventListener("keydown", ({ key }) => done.push(`${key} after ${field.value}`));
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    done.push("sent");
  });
  before.focus(); // where the person was when they asked for the other field
  typeAhead(".search");
  await userEvent.keyboard("arc{Backspace}{ArrowDown}ea{Enter}");
  document.body.append(form);
  await vi.waitFor(() => expect(done).toEqual(["ArrowDown after ar", "Enter after area", "sent"]));
  // The field that had the focus while typing must not get keys meant for the other.
  expect(before.value).toBe("");
});

test("what follows Enter goes to what that brings, however long it takes", async () => {
  const [search, brought] = ["search", "brought"].map((className) => {
    const field = document.createElement("input");
    field.className = className;
    return field;
  }) as [HTMLInputElement, HTMLInputElement];
  onTestFinished(() => brought.remove());
  // Stands for a search under way: Enter is taken and the field marked busy, so 1 and 2 have to
  // wait for the next field.
  search.addEventListener("keydown", (event) => {
    event.preventDefault();
    search.ariaBusy = "true";
  });
  typeAhead(".search");
  await userEvent.keyboard("page{Enter}1");
  document.body.append(search);
  await vi.waitFor(() => expect(search.value).toBe("page"));
  await userEvent.keyboard("2");
  // Taken before the search field goes, so that the 60 ms without either field do not lose the
  // keys.
  const passOnKeys = holdKeys();
  search.remove();
  await new Promise((resolve) => setTimeout(resolve, 60));
  document.body.append(brought);
  brought.focus();
  // Comes after the focus has moved, since that is where the held keys are to land.
  passOnKeys();
  expect([search.value, brought.value]).toEqual(["page", "12"]);
});

test("a dialog that begins with a check box gets the keys as if it had been there", async () => {
  const dialog = document.createElement("form");
  dialog.innerHTML = `<input type="checkbox" class="first"><input type="checkbox">`;
  onTestFinished(() => dialog.remove());
  const [first, second] = dialog.querySelectorAll("input");
  // The letter does nothing to a check box. The first space ticks this one, which moves the focus,
  // so the second space has to land on the other.
  first!.addEventListener("change", () => second!.focus());
  typeAhead(".first");
  await userEvent.keyboard("a  ");
  document.body.append(dialog);
  await vi.waitFor(() => expect([first!.checked, second!.checked]).toEqual([true, true]));
});

test("what was typed is kept when the person presses elsewhere before the field shows", async () => {
  const kept = vi.fn();
  const owner = { keep: kept, drop() {} };
  typeAhead(".comment", owner);
  await userEvent.keyboard("kerb");
  // Bubbles, so that listeners above the body hear the press too.
  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  expect(kept.mock.calls).toEqual([["kerb"]]);
  typeAhead(".comment", owner);
  // Escape gives the text up, so keep still stands at its one call from above.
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
  // The offer belongs to one comment: ending that of another note leaves it in place.
  endDroppedTextOffer("another note");
  expect(label()).toBe("Keep it");
  endDroppedTextOffer("note");
  expect(label()).toBeUndefined();
});
