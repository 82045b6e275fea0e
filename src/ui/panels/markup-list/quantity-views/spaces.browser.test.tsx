/*
 * Runs the spaces popup and the zone totals in a real browser page over made-up readings. The
 * mocks replace functions that read and format measurements, while several of those modules keep
 * their other exports, so the views' own behaviour is what is tested. Every test gets a new host
 * element and React root; one annotation store is shared through the fake adapter and emptied
 * after each test. Rows come from the app store, which is reset as well.
 */
import "@app/widgets/look";
import "../table/markupList.css";
import { testRow } from "@app/markuplist/table-model/testRow";
import type { ReadSpaces } from "@app/measure/spaces/analysis/readSpaces";
import type { SpaceInfo } from "@app/measure/spaces/analysis/spaceAnalysis";
import type { ZoneShares } from "@app/measure/spaces/zones/zoneInfo";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { SpacesPopup } from "./SpacesPopup";
import { ZoneTotals } from "./ZoneTotals";

const inside = {
  count: 3,
  groups: [{ group: "Doors", count: 3 }],
  totals: [{ label: "Length", unit: "m", value: 1250.5 }],
};
const hall = { id: "hall", page: 0, name: "Hall", number: "1", depth: 0, parentId: null, notes: ["Overlaps Stair"] };
/**
 * Offers a locked outline ahead of a free one, so that the picker has something to leave out.
 */
const read: ReadSpaces = {
  result: {
    rows: [
      { ...hall, ...inside, grossPt2: 100, netPt2: 60, perimeterPt: 40 },
      {
        ...hall,
        ...inside,
        id: "shaft",
        name: "",
        number: "2",
        depth: 1,
        notes: [],
        grossPt2: 40,
        netPt2: 40,
        perimeterPt: 9,
      },
    ],
    unassigned: { count: 0, groups: [], totals: [] },
    limited: true,
  },
  candidates: [
    { id: "locked", label: "Rectangle, page 1" },
    { id: "room", label: "Room, page 1" },
  ],
};
const item = { id: "a", page: 0, subject: "Wall", measureLabel: "Length", scale: "1:100", unit: "m", value: 1250 };
const shares: ZoneShares = {
  ...{ zones: [{ id: "hall", page: 0, name: "1 Hall" }], limited: true, overlap: true },
  items: [{ item, shares: [{ zoneId: "hall", value: 1250 }], none: 0 }],
};

// Vitest lifts these calls above the imports, so a factory may run before the constants exist.
// They are therefore read inside the returned functions, which run when a view is drawn.
vi.mock("@app/measure/spaces/analysis/readSpaces", () => ({ readSpaces: () => read }));
vi.mock("@app/measure/spaces/analysis/spaceRecord", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Fixes the number that a new space gets, hence "Space 3" in the first test.
  nextNumber: () => 3,
  // Writes the space under a plain key that the test can compare.
  withSpace: (data: object, space: SpaceInfo | null) => ({ ...data, space }),
}));
vi.mock("@app/measure/spaces/analysis/spaceTexts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  scaleInfoOf: () => null,
  spaceAreaText: (area: number) => `${area} m²`,
  spaceLengthText: (length: number) => `${length} m`,
}));
vi.mock("@app/measure/spaces/spaceLabels", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  spaceLabelsState: () => ({ on: false, perimeter: false }),
  applySpaceLabels() {},
}));
vi.mock("@app/measure/spaces/zones/readZoneShares", () => ({ readZoneShares: () => shares }));
vi.mock("@app/measure/spaces/zones/zoneSummary", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  zoneSummaryRows: () => [{ ...item, zone: "1 Hall", zoneId: "hall", scale: "", count: 1, total: 1250 }],
  // Calls the formatter it is given, so the expected text shows how the view writes 1250.
  zoneShareText: (_: unknown, __: unknown, format: (value: number) => string) => `1 Hall ${format(1250)}`,
}));

let root: Root;
let host: HTMLElement;
const store = new AnnotationStore();

beforeEach(async () => {
  await page.viewport(900, 600);
  setCurrentAdapter(fakeAdapter({ annotationStore: () => store }));
  host = document.createElement("div");
  host.className = "panel markup-list";
  document.body.append(host);
  root = createRoot(host);
});
// The views go first, so that none is still drawn when the stores are emptied.
afterEach(() => {
  root.unmount();
  host.remove();
  store.clear();
  appStore.reset();
});
const show = (view: ReactNode) => root.render(view);

test("spaces are made and named, but not from what is locked", async () => {
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  store.add(["hall", "room"].map((id) => createAnnotation("square", { id, page: 0, box, rotation: 0 })));
  appStore.set({ markups: [testRow("hall"), testRow("locked", { locked: true }), testRow("room")] });
  show(<SpacesPopup />);
  await userEvent.click(page.getByRole("button", { name: "Spaces" }));
  // The picker's whole text is one label, so the locked candidate is not among its choices.
  expect(page.getByLabelText("Outline to make a space").element().textContent).toBe("Room, page 1");
  await userEvent.click(page.getByRole("button", { name: "Make space" }));
  await userEvent.fill(page.getByLabelText("Name of Hall"), "Foyer");
  await userEvent.keyboard("{Enter}");
  // Hall keeps the number 1 from its reading and only its name changes, while the room gets its
  // name and number from the mocked 3.
  expect([store.get("room")?.data, store.get("hall")?.data]).toEqual([
    { space: { name: "Space 3", number: "3" } },
    { space: { name: "Foyer", number: "1" } },
  ]);
});

test("totals by zone tell what was cut, and the limit once", async () => {
  show(<ZoneTotals markups={[]} isOn onChange={() => {}} />);
  // Waits for the first drawing, which the plain check of the notice below relies on.
  await expect.element(page.getByRole("cell", { name: "1,250.0 m" })).toBeVisible();
  expect(appStore.get().toast?.text).toMatch(/too big to cut/);
  await userEvent.click(page.getByText("Items").last());
  await expect.element(page.getByText("Wall 1,250.0 m: 1 Hall 1,250.0")).toBeVisible();
});
