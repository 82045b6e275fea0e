import { chooseUnits } from "@app/commands/measuring/measuringChoices";
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { sizeIn, typedUnits } from "@app/state/panel-stores/typedSizes";
import { expect, test } from "vitest";
import { scaleScopeStore } from "./scaleChoice";

test("what is chosen for one drawing doesn't reach others, and is there again", async () => {
  setCurrentAdapter(fakeAdapter());
  const [plan, other] = ["plan.pdf", "other.pdf"].map((name) =>
    makeDrawing({ name, bytes: new Uint8Array(1), pageIds: newPageIds(3) }),
  );
  const show = async (drawing: typeof plan) => {
    await inTurn((turn) => {
      setFrontDrawing(null, turn);
      setFrontDrawing(drawing!, turn);
    });
    const { units, unitsChosen = false } = appStore.get().measure;
    return [units, unitsChosen, scaleScopeStore.get().applyTo];
  };
  await show(plan);
  chooseUnits("ft");
  scaleScopeStore.set({ applyTo: "all" });
  expect(await show(plan)).toEqual(["ft", true, "all"]); // a page edit
  expect(await show(other)).toEqual(["metric", false, "page"]);
  expect(await show(plan)).toEqual(["ft", true, "page"]);
});

test("sizes are worth the same on a sheet with other units", () => {
  const inputs = { height: 10, openings: 20, lengthWidth: "1,000" };
  const typed = { ...measureStore.get(), ...inputs, typedIn: typedUnits(inputs, "ft") };
  const onSheet = (unit: "ft" | "m") =>
    (["height", "openings", "lengthWidth", "lengthDepth", "depth"] as const).map((input) => sizeIn(typed, input, unit));
  expect(onSheet("ft")).toEqual([10, 20, "1,000", "", 1]);
  expect(onSheet("m")).toEqual([3.048, 1.858061, "304.8", "", 1]); // what was never typed is the same number everywhere
});
