/*
 * Types into a CheckedField in a real browser and watches what reaches onTake, with parseSize as
 * the reader. The first test hands text over through keepTyped, the second through Enter. In both,
 * text that parseSize refuses must leave onTake uncalled.
 */
import { appStore } from "@app/state/app-store/appStore";
import { keepTyped } from "@app/state/textEditing";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { CheckedField } from "./CheckedField";
import { parseSize } from "./details/edits/typedInputs";

let root: Root | undefined;
afterEach(() => root?.unmount());

test("a save takes along what is being typed, but nothing that can't be read", async () => {
  const onTake = vi.fn();
  root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<CheckedField label="Height" value="3" read={parseSize} onTake={onTake} />);
  const field = page.getByLabelText("Height");
  await userEvent.fill(field, "2.5");
  keepTyped(); // as a save does
  await userEvent.fill(field, "2.5 x");
  keepTyped();
  // One call in all: the second keepTyped met "2.5 x" and passed nothing on.
  expect(onTake.mock.calls).toEqual([[2.5]]);
});

test("heights are typed as the sheet tells them, and what can't be read comes back with a word", async () => {
  const onTake = vi.fn();
  root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<CheckedField label="Height" unit="ft" value="1" read={parseSize} onTake={onTake} />);
  const field = page.getByLabelText("Height");
  for (const text of ["8'-1 1/2\"", "2.5 m", "2,7"]) {
    await userEvent.fill(field, text);
    await userEvent.keyboard("{Enter}");
  }
  // In feet: 8 + 1.5 / 12 = 8.125, and 2.5 m / 0.3048 = 8.2020997375. "2,7" adds no call and leads
  // to the toast instead.
  expect(onTake.mock.calls).toEqual([[8.125], [8.2020997375]]);
  expect(appStore.get().toast?.text).toBe("Height was not changed. Decimals take a point.");
});
