import "@app/widgets/look";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { testRow } from "@app/markuplist/table-model/testRow";
import type { MarkupRow } from "@app/model/markupRow";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { currentColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { endTextEdit } from "@app/state/textEditing";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { MarkupList } from "./table/MarkupList";

let root: Root;
let host: HTMLElement;
let store: AnnotationStore;
let edits: string[];

beforeEach(async () => {
  await page.viewport(1000, 600);
  localStorage.clear();
  store = new AnnotationStore();
  edits = [];
  setCurrentAdapter(
    fakeAdapter({
      annotationStore: () => store,
      updateMarkups: (ids, edit) => void edits.push(`${ids} ${JSON.stringify(edit)}`),
    }),
  );
  host = document.createElement("div");
  host.style.cssText = "display:grid;width:960px;height:560px";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  setColumnDefs({ columns: [], constants: [], filters: [] });
});

function show(markups: readonly MarkupRow[]): void {
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready", name: "plan.pdf" }, markups });
  root.render(<MarkupList />);
}
const rows = (count: number) =>
  Array.from({ length: count }, (_, at) => testRow(`m${at}`, { contents: `Remark ${at}` }));
const line = (text: string) => page.getByRole("row", { name: new RegExp(`${text}\\b`) });
const button = (name: string) => page.getByRole("button", { name, exact: true });
const selected = () => appStore.get().selection.join(" ");
const focused = () => document.activeElement?.textContent ?? "";

test("the selection follows pointer and keys, and a status leaves it alone", async () => {
  show(rows(5));
  await userEvent.click(line("Remark 1"));
  await userEvent.keyboard("{Shift>}{ArrowDown}{ArrowDown}{/Shift}");
  expect(selected()).toBe("m1 m2 m3");
  await userEvent.click(line("Remark 0"), { modifiers: ["Control"] });
  expect(selected()).toBe("m1 m2 m3 m0");
  await userEvent.selectOptions(line("Remark 4").getByRole("combobox"), "Accepted");
  expect([selected(), edits]).toEqual(["m1 m2 m3 m0", ['m4 {"status":"accepted"}']]);
  // On the way to "Completed" the arrow keys would leave the others in the markup's history.
  const showPicker = vi.spyOn(HTMLSelectElement.prototype, "showPicker").mockReturnValue();
  line("Remark 4").getByRole("combobox").element().focus();
  await userEvent.keyboard("{ArrowDown}{ArrowDown}");
  expect([edits.length, showPicker.mock.calls.length]).toEqual([1, 2]);
  showPicker.mockRestore();
  await userEvent.click(line("Remark 2"));
  await userEvent.keyboard("{ArrowDown}{Control>}a{/Control}");
  expect(selected()).toBe("m0 m1 m2 m3 m4");
});

test("a long list draws what is in view, and keys reach its end", async () => {
  show(rows(5000));
  await expect.element(line("Remark 0")).toBeVisible();
  const drawn = () => host.querySelectorAll("tr[data-at]").length;
  expect(drawn()).toBeLessThan(80);
  await userEvent.click(line("Remark 3"));
  await userEvent.keyboard("{End}");
  await expect.poll(focused).toContain("Remark 4999");
  await userEvent.keyboard("{ArrowUp}");
  expect(focused()).toContain("Remark 4998");
  expect(drawn()).toBeLessThan(80);
  appStore.set({ selection: ["m2500"] });
  await expect.element(line("Remark 2500")).toBeInViewport();
  // The line with the focus is still there.
  await userEvent.keyboard("{ArrowUp}");
  await expect.poll(focused).toContain("Remark 4997");
});

test("a jump to lines of another height shows them", async () => {
  const remark = "needs more room than one line of the list has ".repeat(5);
  show(rows(5000).map((row, at) => (at < 100 ? row : { ...row, contents: `${row.contents} ${remark}` })));
  await expect.element(line("Remark 0")).toBeVisible();
  appStore.set({ selection: ["m4000"] });
  await expect.element(line("Remark 4000")).toBeInViewport();
});

test("search, filters and groups show what they say, and come back with the drawing", async () => {
  show([...rows(3), testRow("x", { subject: "Door", status: "rejected", page: 2 })]);
  await userEvent.type(page.getByLabelText("Search markups"), "remark");
  await expect.element(page.getByText("3 of 4")).toBeVisible();
  await userEvent.click(button("Filter"));
  await userEvent.click(button("Rejected"));
  await expect.element(page.getByText("No markups match these filters.")).toBeInTheDocument();
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready", name: "other.pdf" } });
  await expect.element(page.getByText("No markups match these filters.")).not.toBeInTheDocument();
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready", name: "plan.pdf" } });
  await userEvent.click(button("Clear filters"));
  await userEvent.keyboard("{Escape}");
  await userEvent.click(button("Group"));
  await userEvent.selectOptions(page.getByLabelText("Group level 1"), "Page");
  await userEvent.keyboard("{Escape}");
  await userEvent.click(page.getByRole("button", { name: "Page 1 3" }));
  expect(host.querySelectorAll("tr[data-at]").length).toBe(3);
});

test("each room of a group has its own rate and cost", async () => {
  const cost = { id: "cost", name: "Cost", type: "formula", formula: "{Measured} * {Rate}" } as const;
  setColumnDefs({ ...currentColumnDefs(), columns: [{ id: "rate", name: "Rate", type: "number" }, cost] });
  const room = (id: string, value: number, rate: number) => {
    const measurement = { kind: "area", value, unit: "sq m", display: `${value} sq m`, scale: "1:50" } as const;
    return testRow(id, { subject: id, measurement, columns: { rate } });
  };
  show([{ ...room("Hall", 10, 7), measuredMembers: [room("Bath", 4, 30)] }]);
  await expect.element(line("10 sq m")).toHaveTextContent(/70$/);
  await expect.element(line("4 sq m")).toHaveTextContent(/120$/);
});

test("values are typed down a column of one's own, and locked markups keep theirs", async () => {
  setColumnDefs({ ...currentColumnDefs(), columns: [{ id: "rate", name: "Rate", type: "number" }] });
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  store.add(["m0", "m1", "m2"].map((id) => createAnnotation("square", { id, page: 0, box, rotation: 0 })));
  const [first, second, third] = rows(3);
  show([first!, { ...second!, locked: true }, third!]);
  await expect.poll(() => page.getByLabelText("Rate").elements().length).toBe(2);
  await userEvent.click(page.getByLabelText("Rate").first());
  await userEvent.keyboard("1,250{Enter}7{Enter}");
  const values = ["m0", "m1", "m2"].map((id) => store.get(id)?.data[columnValuesKey]);
  expect(values).toEqual([{ rate: 1250 }, undefined, { rate: 7 }]);
  expect(document.activeElement).toBe(document.body);

  await userEvent.fill(page.getByLabelText("Rate").first(), "42,50");
  await userEvent.keyboard("{Enter}");
  expect(appStore.get().toast?.text).toBe("42,50 can't be read as a number. Decimals take a point.");
  expect(store.get("m0")?.data[columnValuesKey]).toEqual(values[0]);
});

test("a column that was removed takes its values out of the markups, and comes back with undo", async () => {
  const names = () => currentColumnDefs().columns.map(({ name }) => name);
  const columns = ["Load", "Rating"].map((name) => ({ id: name, name, type: "text" as const }));
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: [] });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  setColumnDefs({ columns, constants: [], filters: [] });
  const data = { [columnValuesKey]: { Load: "42.5", Rating: "A" } };
  store.add(createAnnotation("square", { id: "m0", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, data }));
  const values = () => store.get("m0")?.data[columnValuesKey];
  show(rows(1));
  await userEvent.click(button("Custom columns"));
  await userEvent.click(button("Remove Load"));
  expect(names()).toEqual(["Rating"]);
  expect(values()).toEqual({ Rating: "A" });
  await undo();
  expect(names()).toEqual(["Load", "Rating"]);
  expect(values()).toEqual({ Load: "42.5", Rating: "A" });
  await redo();
  expect(names()).toEqual(["Rating"]);
  expect(values()).toEqual({ Rating: "A" });
  // Of two columns with one name only the first would be there when the drawing is opened again.
  setColumnDefs({ ...currentColumnDefs(), columns: [...currentColumnDefs().columns, { ...columns[0]!, id: "new" }] });
  await undo();
  expect(names()).toEqual(["Load (2)", "Rating", "Load"]);
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("a value that is still being typed goes along when the drawing is saved or left", async () => {
  setColumnDefs({
    ...currentColumnDefs(),
    columns: [
      { id: "rate", name: "Rate", type: "text" },
      { id: "due", name: "Due", type: "date" },
    ],
  });
  store.add(createAnnotation("square", { id: "m0", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }));
  show(rows(1));
  await userEvent.click(page.getByLabelText("Rate"));
  await userEvent.keyboard("hi");
  endTextEdit();
  expect(store.get("m0")?.data[columnValuesKey]).toEqual({ rate: "hi" });
  await userEvent.keyboard("gh");
  endTextEdit();
  await userEvent.fill(page.getByLabelText("Due", { exact: true }), "2026-05-20");
  endTextEdit();
  expect(store.get("m0")?.data[columnValuesKey]).toEqual({ rate: "high", due: "2026-05-20" });
});

test("of thousands of totals only those in view are drawn", async () => {
  const measurement = { kind: "length", value: 1, unit: "m", display: "1 m", scale: "1:50" } as const;
  show(rows(3000).map((row, at) => ({ ...row, subject: `Wall ${at}`, measurement })));
  await userEvent.click(button("Summary"));
  expect(focused()).toBe("Summary");
  const table = page.getByRole("table", { name: "Measurement summary" });
  await expect.element(table.getByText("Wall 0", { exact: true })).toBeVisible();
  expect(host.querySelectorAll("tr[data-at]").length).toBeLessThan(80);
  host.querySelector(".body")!.scrollTop = 1e6;
  await expect.element(table.getByText("Wall 2999", { exact: true })).toBeInViewport();
});

test("totals say how many of their markups are hidden, as soon as a layer is", async () => {
  const isHidden = () => appStore.get().layers.some(({ visible }) => !visible);
  const takeoff = { quantities: () => ({ items: [{ id: "base" }, { id: "shown" }], counts: [] }) };
  const hiddenMarkupIds = () => new Set(isHidden() ? ["base", "note"] : []);
  setCurrentAdapter(fakeAdapter({ hiddenMarkupIds, currentTakeoff: () => takeoff as never }));
  const measurement = { kind: "length", value: 5, unit: "m", display: "5 m", scale: "1:50" } as const;
  show([testRow("base", { measurement }), testRow("shown", { measurement }), testRow("note")]);
  await userEvent.click(button("Summary"));
  const told = page.getByText("Includes 1 hidden markup.");
  await expect.element(page.getByText("10.00 m")).toBeVisible();
  expect(told.query()).toBeNull();
  appStore.set({ layers: [{ name: "Alternate", visible: false, locked: false }] });
  await expect.element(told).toBeVisible();
});
