/*
 * Checks in a running test screen that a saved tool keeps the settings it was saved with, while
 * the plain tools keep what the user typed. The tests draw a markup, save it as a tool, change the
 * inputs, the scale or the drawing, then take the tool and draw again. What they compare is the
 * newest row in `appStore` and its data in the annotation store. The storage, the chest, the
 * screen and `measureStore` are shared state, so they are set up or reset around each test.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { saveCurrentTool, setSavedTools } from "@app/commands/tool-choice/savedTools";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { currentColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { type MeasureState, measureStore } from "@app/state/panel-stores/measureStore";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { MarkupOf } from "@quorvel/annotations/model/markupRecord";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale } from "@quorvel/measure/scales/scale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { installToolChest } from "./installToolChest";
import { chestSets, chestStore, setChestSets } from "./model/toolChest";
import { saveMarkupsAsTools } from "./using-tools/savingMarkups";
import { takeSavedTool } from "./using-tools/takingTools";
import { toggleToolMode } from "./using-tools/toolEdits";

let screen: TestScreen;
let end: () => void;
// The order matters: storage and chest are emptied before the screen starts, and the chest is
// installed once the adapter is in place, before a drawing opens.
beforeEach(async () => {
  localStorage.clear();
  chestStore.set({ sets: [], placing: null });
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  end = installToolChest(() => null);
  await screen.open(testDrawing([""], { width: 600, height: 800 }));
});
// The chest is taken down while the screen that it works with is still there.
afterEach(async () => {
  end();
  await screen.end();
  measureStore.reset();
});

/**
 * Gives work that runs after the current step, such as the update of rows and columns, time to
 * finish.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 30));
/**
 * Takes the newest markup to be the last row, so it has to be called right after drawing.
 */
const lastRow = () => appStore.get().markups.at(-1)!;
const lastData = () => screen.adapter.annotationStore()!.get(lastRow().id)!.data;

/** Draws with the tool in hand: a triangle, a run or a marker, each in its own place. */
let drawn = 0;
function draw(): void {
  // Runs through ten heights from 700 down to 160, so that neighbouring markups don't lie on each
  // other. The counter goes on from test to test.
  const y = 700 - 60 * (drawn++ % 10);
  if (appStore.get().tool === "count") screen.click(50, y);
  else {
    // Three clicks set the corners, and the double click on the last one ends the shape.
    for (const [x, up] of [[50, 0] as const, [150, 0] as const, [150, 40] as const]) screen.click(x, y + up);
    screen.doubleClick(150, y + 40);
  }
}

function drawWith(tool: ToolKind, inputs: Partial<MeasureState>): void {
  // The inputs are set before the tool is chosen, so that it starts with them.
  measureStore.set(inputs);
  chooseTool(tool);
  draw();
}

// Each row has a tool, the inputs it is saved with, the inputs typed afterwards and the data that
// the saved tool must still write.
test.each<readonly [ToolKind, Partial<MeasureState>, Partial<MeasureState>, object]>([
  ["volume", { depth: 0.3 }, { depth: 4.8 }, { [TAKEOFF_KEYS.depth]: 0.3 }],
  ["wallArea", { height: 2.4, openings: 0 }, { height: 6, openings: 5 }, { [TAKEOFF_KEYS.height]: 2.4 }],
  ["slope", { slopeRise: 0.4 }, { slopeRise: 2 }, { [TAKEOFF_KEYS.rise]: 0.4 }],
  ["polylength", { lengthWidth: "0.3", lengthDepth: "0.2" }, { lengthWidth: "9" }, { "quorvel.width": 0.3 }],
])(
  "a saved %s measures with what it was saved with, and the plain one with what is typed",
  (tool, own, typed, data) => {
    drawWith(tool, own);
    saveMarkupsAsTools([lastRow().id], "My tools");
    saveCurrentTool("From the toolbar");
    // The two ways of saving fill the same list, first from the markup and then from the toolbar.
    const [fromMarkup, fromToolbar] = appStore.get().savedTools;
    toggleToolMode(fromMarkup!.id);
    chooseTool("select");
    // The first tool is read from the store again, because `fromMarkup` was taken before its mode
    // was switched.
    for (const saved of [appStore.get().savedTools[0]!, fromToolbar!]) {
      // Typed before the tool is taken, so the check fails if the typed values win: a volume saved
      // with 0.3 must not come out at 4.8.
      measureStore.set(typed);
      takeSavedTool(saved);
      draw();
      expect(lastData()).toMatchObject(data);
      // The wall was saved with no openings, so the 5 typed later must not slip into its data.
      expect(lastData()[TAKEOFF_KEYS.openings]).toBeUndefined();
      chooseTool(tool);
      // Going back to the plain tool has to bring the typed values back; the saved ones were only
      // on loan.
      expect(measureStore.get()).toMatchObject(typed);
    }
  },
);

test("a saved count keeps its name, its label, rate and trade, in another drawing as well", async () => {
  setColumnDefs({
    ...EMPTY_COLUMN_STORE,
    columns: [
      { id: "r", name: "Rate", type: "number" },
      { id: "t", name: "Trade", type: "choice", options: ["Electrical"] },
    ],
  });
  const { countStyle } = measureStore.get();
  drawWith("count", { countStyle: { ...countStyle, shape: "diamond", label: "SO" } });
  const { id } = lastRow();
  screen.adapter.updateMarkups([id], { subject: "Twin socket" });
  // Writes the column values straight into the markup's data, under the ids `r` and `t` of the
  // columns defined above.
  screen.adapter.annotationStore()!.update(id, ({ data, ...markup }) => ({
    ...markup,
    data: { ...data, "quorvel.columns": { r: 42.5, t: "Electrical" } },
  }));
  await settled();
  saveMarkupsAsTools([id], "My tools");
  chooseTool("select");
  // Puts the plain style back, so that a diamond with the label SO can only come from the saved
  // tool.
  measureStore.set({ countStyle });

  localStorage.clear(); // a colleague lacks the columns
  await screen.open(testDrawing([""], { width: 600, height: 800 }), "other.pdf");
  // Both modes have to carry the same name, style and column values.
  for (const mode of ["properties", "drawing"] as const) {
    const [tool] = appStore.get().savedTools;
    setSavedTools([{ ...tool!, mode }]);
    takeSavedTool({ ...tool!, mode });
    draw();
    await settled();
    // The ids are read from the new definitions, since the columns are made again here and needn't
    // keep `r` and `t`.
    const [rate, trade] = currentColumnDefs().columns;
    // The trade was a choice before but comes back as text.
    expect([rate, trade]).toMatchObject([
      { name: "Rate", type: "number" },
      { name: "Trade", type: "text" },
    ]);
    expect(lastRow()).toMatchObject({
      subject: "Twin socket",
      columns: { [rate!.id]: 42.5, [trade!.id]: "Electrical" },
    });
    expect(lastData()[TAKEOFF_KEYS.countStyle]).toMatchObject({ shape: "diamond", label: "SO" });
    chooseTool("count");
    expect(measureStore.get().countStyle).toEqual(countStyle);
  }

  // The tool stays in hand while another drawing comes to the front.
  takeSavedTool({ ...appStore.get().savedTools[0]!, mode: "properties" });
  // Opened after the tool was taken, so the columns must also reach a drawing that wasn't there at
  // that moment.
  await screen.open(testDrawing([""], { width: 600, height: 800 }), "third.pdf");
  draw();
  await settled();
  const [rate, trade] = currentColumnDefs().columns;
  expect(lastRow().columns).toMatchObject({ [rate!.id]: 42.5, [trade!.id]: "Electrical" });
});

test("a tool that was saved from a page without a scale measures at that of the sheet", () => {
  drawWith("polylength", {});
  // Makes sure that the markup really had no scale, as the rest of the test would prove little
  // otherwise.
  expect(lastRow().measurement?.noScale).toBe(true);
  saveMarkupsAsTools([lastRow().id], "My tools");
  toggleToolMode(appStore.get().savedTools[0]!.id);
  // Set after saving, so the 1:100 below can only come from the sheet.
  screen.adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
  takeSavedTool(appStore.get().savedTools[0]!);
  draw();
  expect(lastRow().measurement?.scale).toBe("1:100");
});

test("a symbol of a set with a scale is as large in a detail as the detail's scale makes it", () => {
  screen.choose("rectangle");
  // The square is 40 wide, which is its size at the set's scale of 1:100.
  screen.drag([50, 50], [70, 70], [90, 90]);
  saveMarkupsAsTools([lastRow().id], "Parking");
  const drawnAt = { baselineScale: "1:100", doScale: true };
  setChestSets(chestSets().map((set) => (set.name === "Parking" ? { ...set, ...drawnAt } : set)));
  screen.adapter.setPageScale(1, customScale(1, "mm", 200, "mm"));
  const box = { x1: 300, y1: 0, x2: 600, y2: 800 };
  // The page's only sheet is 1 for `setPageScale` and 0 for `addViewport`.
  screen.adapter.currentTakeoff()!.addViewport(0, box, makeScale(1, "mm", 50, "mm"), "Detail");
  // The click at 100 lies outside the detail and the one at 450 inside it.
  const widths = [100, 450].map((x) => {
    takeSavedTool(appStore.get().savedTools[0]!);
    screen.click(x, 400);
    const { box } = screen.adapter.annotationStore()!.get(lastRow().id) as MarkupOf<"square">;
    return Math.round(box.x2 - box.x1);
  });
  // At 1:200 the 40 becomes 40 * 100 / 200 = 20, and in the detail at 1:50 it becomes 40 * 100 /
  // 50 = 80.
  expect(widths).toEqual([20, 80]);
});
