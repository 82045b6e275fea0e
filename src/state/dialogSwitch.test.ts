/*
 * Shows the same dialog twice and proves that a closer goes by the state object it was made from,
 * not by the dialog's name.
 */
import { expect, test } from "vitest";
import { DialogSwitch } from "./dialogSwitch";

test("work that was begun in a dialog closes no other one", () => {
  const dialogs = new DialogSwitch<"Flatten" | "Combine">();
  dialogs.show("Flatten");
  const closeFirst = dialogs.closerOfThis();
  dialogs.show(null);
  dialogs.show("Flatten");
  const closeSecond = dialogs.closerOfThis();
  closeFirst();
  expect(dialogs.get().open).toBe("Flatten");
  closeSecond();
  expect(dialogs.get().open).toBeNull();
});
