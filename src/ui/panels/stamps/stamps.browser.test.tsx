/*
 * Drives the stamp list and its editor in a browser by clicks and typing, then checks what the
 * store, the toast and the choice hold. Each test starts from an emptied store and a freshly
 * mounted list. They follow one stamp through its life, then try a full list, storage that fails
 * and the import of files.
 */
import "@app/widgets/look";
import { customStamps, saveCustomStamps } from "@app/model/stamps/customStamps";
import type { DynamicStamp } from "@app/model/stamps/dynamicStamp";
import { appStore } from "@app/state/app-store/appStore";
import { useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { DynamicStampList } from "./DynamicStampList";

let root: Root;
let host: HTMLElement;
/**
 * Copied out of the component at each render, so that tests can read the choice outside React.
 */
let choice = "";

function Stamps() {
  const [chosen, setChosen] = useState("dynamic:builtin-approved");
  choice = chosen;
  return <DynamicStampList chosen={chosen} onPick={setChosen} />;
}

beforeEach(async () => {
  await page.viewport(900, 900);
  saveCustomStamps([]);
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  root.render(<Stamps />);
  // Rendering into a root is not finished when the call returns, so the tests wait for the first
  // stamp to show.
  await expect.element(button("Approved")).toBeVisible();
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
});

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Exact, since "Date format" is also the beginning of "Date format pattern".
 */
const field = (name: string) => page.getByLabelText(name, { exact: true });
const stamp = (id: string): DynamicStamp => ({
  ...{ id, label: id, template: "{status}", status: id, colour: "#d03030", frame: "single", builtin: false },
});

test("a new stamp is made, chosen, changed under its id and deleted", async () => {
  await userEvent.click(button("New stamp"));
  await expect.element(button("Save stamp")).toBeDisabled();
  await userEvent.fill(field("Stamp name"), "Site visit");
  const text = field("Stamp template").element() as HTMLTextAreaElement;
  // With {status} selected, the field button has to replace it. The "!" typed next lands right
  // after {page} only if focus and caret are back in the textarea.
  text.setSelectionRange(0, "{status}".length);
  await userEvent.click(button("{page}"));
  await userEvent.keyboard("!");
  // The pattern is still empty, so this choice takes over the pattern of the second preset, which
  // the field then shows.
  await userEvent.selectOptions(field("Date format"), "Other format...");
  expect(text.value).toBe("{page}!\nBy {name}\n{datetime}");
  expect(field("Date format pattern").element()).toHaveValue("DD/MM/YYYY");
  await userEvent.clear(field("Date format pattern"));
  // A doubled [ types a single one, since the keyboard helper reads [ as the start of a key code.
  // The input was emptied just before and stays only because it has the focus.
  await userEvent.keyboard("[[On] YYYY");
  await userEvent.click(page.getByRole("radio", { name: "#2f8f4e" }));
  await expect.element(page.getByLabelText("Preview")).toHaveTextContent(`On ${new Date().getFullYear()}`);
  await userEvent.click(button("Save stamp"));

  const [made] = customStamps();
  expect(made).toMatchObject({ label: "Site visit", status: "Site visit", colour: "#2f8f4e", dateFormat: "[On] YYYY" });
  expect(choice).toBe(`dynamic:${made!.id}`);
  await userEvent.click(button("Edit Site visit"));
  await userEvent.fill(field("Stamp status"), "Seen");
  await userEvent.click(button("Save stamp"));
  // One entry with the same id: the edit replaced the stamp and added none.
  expect(customStamps()).toEqual([{ ...made, status: "Seen" }]);
  await userEvent.click(button("Delete Site visit"));
  expect([customStamps(), choice]).toEqual([[], ""]);
});

test("a full list keeps the dialog open", async () => {
  saveCustomStamps(Array.from({ length: 100 }, (_, place) => stamp(`s${place}`)));
  await userEvent.click(button("New stamp"));
  await userEvent.fill(field("Stamp name"), "One more");
  await userEvent.click(button("Save stamp"));
  expect(appStore.get().toast?.text).toBe("The stamp list is full (100).");
  expect(field("Stamp name").element()).toHaveValue("One more");
});

test("a stamp that the browser has no room for is told", async () => {
  const storing = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  // Restored even when an assertion fails, or later tests would find storage broken as well.
  onTestFinished(() => storing.mockRestore());
  await userEvent.click(button("New stamp"));
  await userEvent.fill(field("Stamp name"), "Site visit");
  await userEvent.click(button("Save stamp"));
  // The stamp is in the list though storing it threw, so only memory holds it.
  expect(customStamps()).toHaveLength(1);
  expect(appStore.get().toast).toMatchObject({ kind: "error", text: expect.stringContaining("no room") });
});

test("a stamp file is taken in, and what was left out is told", async () => {
  const file = (text: string) => new File([text], "stamps.json", { type: "application/json" });
  const input = host.querySelector<HTMLInputElement>('[aria-label="Import stamps"]')!;
  // The import goes on after the upload returns, so the toast is waited for. Each call expects a
  // different text, so an older toast cannot pass for the new one.
  const take = async (text: string, toast: string) => {
    await userEvent.upload(input, file(text));
    await vi.waitFor(() => expect(appStore.get().toast?.text).toBe(toast));
  };
  await take(JSON.stringify({ stamps: [stamp("a"), stamp("b"), {}] }), "2 stamps added, 1 left out.");
  await expect.element(button("a")).toBeVisible();
  await take("[]", "That is not a stamp file.");
  // One byte over the limit, as 256 × 1024 is 262,144.
  await take(" ".repeat(262_145), "That file is too large for a stamp file (256 KB at most).");
});
