import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { noteChange } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { removeOutlineItems } from "@quorvel/editing/pages/navigation/outlines/editing";
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { readOutline } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { writeOutline } from "@quorvel/editing/pages/navigation/outlines/writing";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saveOutline } from "./bookmarks";
import { followOutline, outlineStore } from "./outlineStore";

const offs: (() => void)[] = [];
const titles = () =>
  outlineStore
    .get()
    .items?.map(({ title }) => title)
    .join(" ");
const ids = () => outlineStore.get().items?.map(({ id }) => id);

async function show(...names: string[]): Promise<Drawing> {
  const bytes = await writeOutline(
    testPdf({ 3: testPage() }),
    names.map((name) => makeOutlineItem(name, null)),
  );
  const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
  await inTurn(async (turn) => {
    setFrontDrawing(null, turn);
    setFrontDrawing(drawing, turn);
  });
  return drawing;
}

beforeEach(() => {
  setCurrentAdapter(fakeAdapter());
  offs.push(installTimeline(), followOutline());
});
afterEach(() => {
  for (const off of offs.splice(0)) off();
});

test("saved bookmarks stand in the drawing, and the others stay what they were", async () => {
  const drawing = await show("Walls", "Roof");
  await vi.waitFor(() => expect(titles()).toBe("Walls Roof"));
  const [walls, roof] = ids()!;
  const { items } = outlineStore.get();
  expect(await saveOutline([...items!, makeOutlineItem("Site", null)], "Add bookmark")).toBe(true);
  expect(titles()).toBe("Walls Roof Site");
  expect(ids()!.slice(0, 2)).toEqual([walls, roof]);
  expect(drawing.changes).toBe(1);

  await saveOutline(removeOutlineItems(outlineStore.get().items!, [walls!]), "Delete bookmark");
  expect(ids()![0]).toBe(roof);
  expect((await readOutline(drawing.bytes!)).items.map(({ title }) => title)).toEqual(["Roof", "Site"]);
});

test("a selected bookmark stays itself when undo brings others back before it", async () => {
  const drawing = await show("Walls", "Roof");
  await vi.waitFor(() => expect(titles()).toBe("Walls Roof"));
  const [walls, roof] = ids()!;
  const restored = ["Site", "Ground", "Roof"].map((name) => makeOutlineItem(name, null));
  drawing.bytes = await writeOutline(drawing.bytes!, restored);
  noteChange(drawing);
  await vi.waitFor(() => expect(titles()).toBe("Site Ground Roof"));
  expect([ids()!.indexOf(walls!), ids()!.indexOf(roof!)]).toEqual([0, 2]); // the first has another title now
});

test("bookmarks that lead to pages as they were are not saved", async () => {
  const drawing = await show("Walls");
  await vi.waitFor(() => expect(titles()).toBe("Walls"));
  drawing.pageIds = newPageIds(1);
  expect(await saveOutline(outlineStore.get().items!, "Rename bookmark")).toBe(false);
  expect(drawing.changes).toBe(0);
});

test("another drawing brings its own bookmarks", async () => {
  await show("Walls");
  await vi.waitFor(() => expect(titles()).toBe("Walls"));
  const before = ids();
  await show("Doors");
  await vi.waitFor(() => expect(titles()).toBe("Doors"));
  expect(ids()).not.toEqual(before);
});
