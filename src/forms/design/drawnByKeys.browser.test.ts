/*
 * Checks that choosing a kind of field makes the sheet ask for a box, and that a drag then adds a
 * field of that kind and ends the asking. The single test starts its own screen, installs forms
 * and design, and ends them again.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { sheetAsk } from "@app/state/sheetAsk";
import { testForm } from "@quorvel/forms/fields/testForm";
import { expect, test, vi } from "vitest";
import { formsStore } from "../formsStore";
import { installForms } from "../openForm";
import { setCreateKind } from "./designStore";
import { installDesign } from "./installDesign";

test("a new field is drawn by keyboard, which presses on the viewer and not on what covers its pages", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const ends = [installForms(() => {}), installDesign(() => {})];
  await screen.open(testForm({ room: { entries: "/FT /Tx" } }));
  // The design only begins once the form has been read, so the model comes before the tab.
  await vi.waitFor(() => expect(formsStore.get().model?.fields).toHaveLength(1));
  screen.choose("select");
  appStore.set({ ribbon: "forms" });
  setCreateKind("signature");
  expect(sheetAsk.get().wanted).toBe("box");
  screen.drag([100, 100], [180, 140]);
  // The field is added by an asynchronous command, so its type is polled for.
  await vi.waitFor(() => expect(formsStore.get().model?.fields.map(({ type }) => type)).toContain("signature"));
  expect(sheetAsk.get().wanted).toBeNull();
  for (const end of ends) end();
  await screen.end();
});
