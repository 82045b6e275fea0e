/*
 * Types into two text fields of a small form in a browser, then checks undo and redo twice: first
 * by calling the functions, then by pressing keys inside a field. The second half goes on from the
 * values and steps that the first one leaves, so the order of the rows matters.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { installSaveWatch } from "@app/drawings/save-state/saveWatch";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { testForm } from "@quorvel/forms/fields/testForm";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { installForms } from "./openForm";

test("what is typed into a field until it is left is one step to undo", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  installSaveWatch();
  const ends = [installTimeline(), installForms(() => {})];
  await screen.open(testForm({ room: { entries: "/FT /Tx" }, door: { entries: "/FT /Tx" } }));
  const fields = () => [...document.querySelectorAll<HTMLInputElement>(".qv-field input")];
  await vi.waitFor(() => expect(fields()).toHaveLength(2));
  const values = () => fields().map(({ value }) => value);

  for (const [place, text] of [
    [0, "Hall"],
    [1, "D 12"],
    [1, "a"],
  ] as const) {
    fields()[place]!.focus();
    // The End key puts the caret behind the text that is there, so the third entry turns "D 12"
    // into "D 12a".
    await userEvent.keyboard(`{End}${text}`);
    fields()[place]!.blur();
  }
  expect(values()).toEqual(["Hall", "D 12a"]);
  const seen = [];
  // Three entries make three steps, although two of them are in the same field. After the third
  // undo the drawing counts as saved again, and the redo makes it unsaved.
  for (const step of [undo, undo, undo, redo]) {
    await step();
    seen.push([...values(), isUnsaved(frontDrawing()!)]);
  }
  expect(seen).toEqual([
    ["Hall", "D 12", true],
    ["Hall", "", true],
    ["", "", false],
    ["Hall", "", true],
  ]);

  // By keys in another field, whose browser would change the first one behind the form's back.
  fields()[1]!.focus();
  // At the start one step can be undone and two can be redone. Typing "x" in the third row drops
  // those two, which is why the redo in the fourth row brings "x" and not "D 12".
  for (const [keys, expected] of [
    ["{Control>}z{/Control}", ["", ""]],
    ["{Control>}y{/Control}", ["Hall", ""]],
    ["x{Control>}z{/Control}", ["Hall", ""]],
    ["{Control>}y{/Control}", ["Hall", "x"]],
    ["{Control>}z{/Control}", ["Hall", ""]],
    ["{Control>}z{/Control}", ["", ""]], // and not what was taken back already
    ["{Control>}y{/Control}", ["Hall", ""]],
    ["{Control>}y{/Control}", ["Hall", "x"]], // which the browser had taken back
    ["{Control>}z{/Control}", ["Hall", ""]],
  ] as const) {
    await userEvent.keyboard(keys);
    // The key press doesn't hand back a promise of the undo step, so the values are polled until
    // they match.
    await vi.waitFor(() => expect(values()).toEqual(expected));
  }
  for (const end of ends) end();
  await screen.end();
});
