/*
 * Types a length in feet and inches into the real component in a browser and checks the change it
 * reports, with the unit taken from the scale of the open page.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { choosePageScale } from "@app/commands/measuring/measuringChoices";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { CountSymbolFields } from "./CountSymbolFields";

test("what each symbol stands for is typed in the unit of the sheet", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  await screen.open(testDrawing([""]));
  choosePageScale(1, customScale(1, "in", 8, "ft"));
  const onChange = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<CountSymbolFields values={{}} onChange={onChange} />);
  // The exact match is needed because "Length each unit" contains this label too.
  await userEvent.fill(page.getByLabelText("Length each", { exact: true }), `8'-6"`);
  await userEvent.keyboard("{Enter}");
  // 8'-6" is 8 + 6/12 = 8.5. No unit was passed in `values`, so "ft" comes from the page scale.
  expect(onChange).toHaveBeenCalledExactlyOnceWith({ lengthEach: 8.5, lengthUnit: "ft" });
  root.unmount();
  await screen.end();
});
