/*
 * Checks which measuring choices belong to a drawing, which to the chosen tool and which to the
 * current sheet. The tests switch drawings through `show` and read the result from the app store
 * and the scale scope store. Units chosen by hand come back with their drawing, units of a saved
 * tool last as long as the tool, and the scope of a scale falls back to the page. These stores
 * outlive a single test, so each test of drawings begins by showing a new one. The last test
 * stands apart and converts typed sizes between units.
 */
import { choosePrecision, chooseUnits } from "@app/commands/measuring/measuringChoices";
import { chooseTool, setToolStyle } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { chooseToolUnits } from "@app/state/labelUnits";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { sizeIn, typedUnits } from "@app/state/panel-stores/typedSizes";
import { expect, test } from "vitest";
import { applyScaleChoice, scaleScopeStore } from "./scaleChoice";

const newDrawing = (name: string) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: newPageIds(3) });

/**
 * Takes the front drawing away before setting the next, so that showing the same drawing again
 * also counts as opening it anew, which is how these tests imitate a page edit. The result is
 * units, whether they were chosen, and the scope.
 */
async function show(drawing: Drawing) {
  await inTurn((turn) => {
    setFrontDrawing(null, turn);
    setFrontDrawing(drawing, turn);
  });
  const { units, unitsChosen = false } = appStore.get().measure;
  return [units, unitsChosen, scaleScopeStore.get().applyTo];
}

test("what is chosen for one drawing doesn't reach others, and is there again", async () => {
  setCurrentAdapter(fakeAdapter());
  const [plan, other] = [newDrawing("plan.pdf"), newDrawing("other.pdf")];
  // What the plan starts with, to compare after "ft" was chosen in the other drawing.
  const first = await show(plan);
  await show(other);
  chooseUnits("ft");
  expect(await show(plan)).toEqual(first);
  chooseUnits("ft");
  // The scope outlasts showing the same drawing again, but not a visit to another: on the last
  // return the plan has its "ft" back and "page" as its scope.
  scaleScopeStore.set({ applyTo: "all" });
  expect(await show(plan)).toEqual(["ft", true, "all"]); // a page edit
  expect(await show(newDrawing("third.pdf"))).toEqual(["metric", false, "page"]);
  expect(await show(plan)).toEqual(["ft", true, "page"]);
});

test("the units of a saved tool end with it, also when another drawing is in front by then", async () => {
  setCurrentAdapter(fakeAdapter());
  const { style } = appStore.get();
  // Differs from the defaults in all three values, so that anything left behind by the tool shows.
  const measure = { units: "both", precision: 3, unitsChosen: true } as const;
  const saved = { id: "a", name: "A", set: "B", tool: "length", subject: "", layer: "", style, measure } as const;
  const [plan, other] = [newDrawing("plan.pdf"), newDrawing("other.pdf")];
  await show(plan);
  chooseUnits("ft");
  chooseTool("length", saved);
  // The saved tool is still chosen, so its units come along to a drawing that has none of its own.
  expect(await show(other)).toEqual(["both", true, "page"]);
  chooseTool("line");
  // Choosing another tool brings back what the drawing in front has, here the defaults, and not
  // the "ft" of the plan where the saved tool was taken up.
  const { units, precision, unitsChosen } = appStore.get().measure;
  expect([units, precision, unitsChosen]).toEqual(["metric", 2, false]);
  expect(await show(plan)).toEqual(["ft", true, "page"]);
  chooseTool("length", saved);
  expect(await show(plan)).toEqual(["both", true, "page"]); // a page edit
  // Even an empty change of style parts the tool from the saved one. Its units must still end with
  // it, or the plan would keep "both" instead of its own "ft".
  setToolStyle({}); // then it is none of the saved ones
  await show(other);
  chooseTool("line");
  expect(await show(plan)).toEqual(["ft", true, "page"]);
});

test("a recoloured tool keeps its units for itself, whatever else is changed about them", async () => {
  setCurrentAdapter(fakeAdapter());
  const { style } = appStore.get();
  const measure = { units: "imperial", precision: 16, unitsChosen: true } as const;
  const saved = { id: "a", name: "A", set: "B", tool: "length", subject: "", layer: "", style, measure } as const;
  const [plan, other] = [newDrawing("plan.pdf"), newDrawing("other.pdf")];
  await show(plan);
  // The precision can be changed in two ways, and both must go to the tool. Each round starts from
  // the saved precision of 16, changes it to 8, and visits another drawing before the tool is
  // dropped.
  for (const change of [() => choosePrecision(8), () => chooseToolUnits({ precision: 8 })]) {
    chooseTool("length", saved);
    setToolStyle({});
    change();
    expect(appStore.get().measure).toMatchObject({ units: "imperial", precision: 8 });
    await show(other);
    await show(plan);
    chooseTool("line");
    expect(appStore.get().measure.units).toBe("metric");
  }
  // Reads the drawings themselves: neither may have been given the tool's "imperial".
  expect([plan, other].map(({ labelUnits }) => labelUnits?.units ?? "metric")).toEqual(["metric", "metric"]);
});

test("once all sheets have their scale, the next one is for the sheet that the person goes to", async () => {
  setCurrentAdapter(fakeAdapter());
  await show(newDrawing("plan.pdf"));
  // Changes the page as a person would, then tells the scope that holds there.
  const scopeOn = (page: number) => {
    appStore.set({ page });
    return scaleScopeStore.get().applyTo;
  };
  scaleScopeStore.set({ applyTo: "all" });
  expect(scopeOn(2)).toBe("all"); // nothing has been chosen for them yet
  // Applied on page 2, where the last `scopeOn` went. The scope remains "all" on that sheet and
  // turns to "page" on moving to page 3, so the two calls below must keep their order.
  applyScaleChoice(null);
  expect([scopeOn(2), scopeOn(3)]).toEqual(["all", "page"]);
});

test("sizes are worth the same on a sheet with other units", () => {
  // Covers a length, an area, a number with a thousands separator and a list with a negative part.
  // The comma in "1,000" must not be read like the one in "1, -2".
  const inputs = { height: 10, openings: 20, lengthWidth: "1,000", rise: "1, -2" };
  const typed = { ...measureStore.get(), ...inputs, typedIn: typedUnits(inputs, "ft") };
  const onSheet = (unit: "ft" | "m") =>
    (["height", "openings", "lengthWidth", "rise", "lengthDepth", "depth"] as const).map((input) =>
      sizeIn(typed, input, unit),
    );
  expect(onSheet("ft")).toEqual([10, 20, "1,000", "1, -2", "", 1]);
  // Lengths are multiplied by 0.3048, so 10 becomes 3.048, and the area by its square, so 20
  // becomes 1.8580608.
  expect(onSheet("m")).toEqual([3.048, 1.8580608, "304.8", "0.3048, -0.6096", "", 1]); // what was never typed is the same number everywhere
});
