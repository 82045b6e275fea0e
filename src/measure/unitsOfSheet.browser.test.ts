/*
 * Runs the app on a test screen to check which units a drawing is measured and reported in. The
 * first test switches a metric sheet to feet and back and compares every place that tells a
 * quantity. The other two save a drawing, open it again and look at the units that come back,
 * first with units stored for the drawing and then with units on its measurements alone. The app,
 * measure and adapter state is shared by the tests, so each sets its own adapter first and ends
 * its screen last.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { choosePageScale, chooseUnits } from "@app/commands/measuring/measuringChoices";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { legendRows } from "@app/markuplist/legend/legendRows";
import { DEFAULT_LEGEND_SETTINGS } from "@app/markuplist/legend/legendSettings";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { measureAsDrawing } from "@app/state/labelUnits";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { drawingQuantities } from "./quantities-panel/quantities";
import { scaleInfoOf, spaceAreaText } from "./spaces/analysis/spaceTexts";

test("all of a metric sheet is told in feet once people choose them, and as before when they go back", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  await screen.open(testDrawing([""], { width: 600, height: 400 }));
  choosePageScale(1, customScale(1, "mm", 100, "mm"));
  // The shapes are 40 high and start 60 apart, so they stand in a column without touching, and the
  // markups come in the order of this list.
  for (const [place, tool] of (["polylength", "perimeter", "area", "volume", "wallArea"] as const).entries()) {
    const y = 40 + 60 * place;
    screen.choose(tool);
    // Three corners are clicked, then a double click on the last one finishes the shape.
    for (const [x, up] of [[50, 0] as const, [150, 0] as const, [150, 40] as const]) screen.click(x, y + up);
    screen.doubleClick(150, y + 40);
  }
  // Reads everything afresh at each call, so that results from before and after a change can be
  // compared. Totals and legend are sorted, which keeps their order out of the comparison. The
  // space text loses its first word, the number, and the rest is joined again because a unit such
  // as "sq ft" has a space of its own.
  const told = () => {
    const { markups } = appStore.get();
    const { items, totals } = drawingQuantities();
    return {
      labels: markups.map(({ measurement }) => measurement!.display),
      units: markups.map(({ measurement }) => measurement!.unit),
      listed: items.map(({ quantity }) => quantity.unitText),
      totals: totals.map(({ unitText }) => unitText).toSorted(),
      legend: legendRows(markups, DEFAULT_LEGEND_SETTINGS)
        .map(({ unit }) => unit)
        .toSorted(),
      space: spaceAreaText(1000, scaleInfoOf({ id: markups[0]!.id, page: 0 }))
        .split(" ")
        .slice(1)
        .join(" "),
    };
  };
  const column = { id: "c", name: "Cost", type: "formula", formula: "{Measured} * 1000" } as const;
  // Works out the formula for each markup twice: in a column with no units of its own, and in one
  // fixed to metric units. Neither result may move when the sheet is told in feet, or a price per
  // metre would suddenly be charged per foot.
  const costs = () =>
    [undefined, ["m", "sq m", "cu m"]].map((measuredIn) =>
      appStore.get().markups.map((row) => columnCellText(row, { ...column, measuredIn }, [])),
    );
  // Has to be taken before the units are chosen, as these are the values that undo and the way
  // back to metric are held against.
  const [before, costsBefore, choiceBefore] = [told(), costs(), appStore.get().measure];
  expect(before).toMatchObject({ legend: ["cu m", "m", "m", "sq m", "sq m"], space: "m²" });
  chooseUnits("imperial");
  // In the order drawn: two lengths, an area, a volume and a wall area. Markups and listed items
  // keep this order, while totals and legend are compared with the sorted copy.
  const units = ["ft", "ft", "sq ft", "cu ft", "sq ft"];
  const sorted = units.toSorted();
  expect(told()).toMatchObject({ units, listed: units, totals: sorted, legend: sorted, space: "sq ft" });
  expect(costs()).toEqual(costsBefore);
  // Keeps the labels that have neither a foot or inch mark nor "ft" at the end. Comparing with an
  // empty list makes a failure show the labels that stayed metric.
  expect(told().labels.filter((label) => !/["']|ft$/.test(label))).toEqual([]);
  await undo();
  // One undo has to bring back both the measurements and the chosen units.
  expect([told(), appStore.get().measure]).toMatchObject([before, choiceBefore]);
  await redo();
  expect(appStore.get().measure.units).toBe("imperial");
  chooseUnits("metric");
  // Here the units go back through a new choice and not through undo, and still nothing may differ
  // from the start, rounding included.
  expect(told()).toEqual(before);
  await screen.end();
  measureStore.reset();
});

test("a drawing is measured on in the units that were chosen for it, not in those of its newest measurement", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  const drawing = await screen.open(testDrawing([""], { width: 600, height: 400 }));
  choosePageScale(1, customScale(1, "mm", 100, "mm"));
  chooseUnits("mm");
  screen.choose("length");
  screen.click(50, 50);
  screen.click(150, 50);
  const [line] = drawing.store.all();
  const labelled = { ...line!.data, [MEASURING_KEYS.labelUnits]: "imperial" };
  // Adds a copy that says imperial and is a second newer than the line drawn. Were the units taken
  // from the newest measurement, the drawing would come back in imperial.
  drawing.store.put([{ ...line!, id: "inserted", createdAt: Date.now() + 1000, data: labelled }]);
  const { bytes } = await screen.adapter.savePdfReport();
  await screen.open(testDrawing([""], { width: 600, height: 400 }), "other.pdf");
  // The other drawing has no units of its own and falls back to metric. So the mm found further
  // down must come from the saved file and can't be left over from before.
  expect(appStore.get().measure.units).toBe("metric");
  const again = await screen.open(bytes);
  // Both measurements have to be in the file, or the imperial one would not have been put to the
  // test.
  expect(again.store.size).toBe(2);
  expect(appStore.get().measure).toMatchObject({ units: "mm", unitsChosen: true });
  await screen.end();
});

test("a drawing of a former version, which kept units with its measurements alone, is measured on as before", async () => {
  const screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  // Builds a file with one length for each choice, where null stands for a length drawn without
  // units set on the drawing.
  const fileMeasuredIn = async (...choices: readonly ("mm" | "imperial" | null)[]) => {
    const drawing = await screen.open(testDrawing([""], { width: 600, height: 400 }));
    choosePageScale(1, customScale(1, "mm", 100, "mm"));
    for (const [place, units] of choices.entries()) {
      // The units are set on the drawing and taken over by measureAsDrawing before the line is
      // drawn, so each line is measured under its own choice. Set after the clicks, they would
      // come too late for it.
      drawing.labelUnits = units && { units, precision: units === "mm" ? 0 : 16, unitsChosen: true };
      measureAsDrawing();
      screen.choose("length");
      screen.click(50, 50 + 40 * place);
      screen.click(150, 50 + 40 * place);
    }
    // Cleared before saving, so that the file has units on its measurements alone.
    drawing.labelUnits = null;
    return (await screen.adapter.savePdfReport()).bytes;
  };
  const unitsIn = async (file: Uint8Array) => {
    const drawing = await screen.open(file);
    const { units, precision } = appStore.get().measure;
    // `changes` is returned as well, to show that working out the units on opening doesn't count
    // as an edit of the drawing.
    return [units, precision, drawing.changes];
  };
  // Measurements that agree decide the units and precision. When they differ, or name none, the
  // drawing gets the default of metric with 2 decimals.
  expect(await unitsIn(await fileMeasuredIn("mm", "mm"))).toEqual(["mm", 0, 0]);
  expect(await unitsIn(await fileMeasuredIn("imperial", "mm"))).toEqual(["metric", 2, 0]);
  expect(await unitsIn(await fileMeasuredIn(null))).toEqual(["metric", 2, 0]);
  await screen.end();
  measureStore.reset();
});
