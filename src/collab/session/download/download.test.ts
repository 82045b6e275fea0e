import { scaleText } from "@quorvel/measure/scales/scaleText";
import { expect, test } from "vitest";
import { payloadOf } from "../shared-markups/localMarkups";
import { square } from "../testPerson";
import { archiveName, distinctNames } from "./downloadSessionZip";
import { revitViewports } from "./revitViewports";
import { recordsOf } from "./sessionDrawing";

test.each([
  ["../a:b/c.", "a_b/c"],
  ["\\\\server\\plans\\. .\\x?.pdf ", "server/plans/_/x_.pdf"],
  ["/./..", "file"],
  ["...", "_"],
])("%j stands as %j in the archive", (name, kept) => {
  expect(archiveName(name)).toBe(kept);
});

test("no two drawings of an archive have one name", () => {
  const names = ["Plan.pdf", "plan.pdf", "plan (2).pdf", "PLAN.pdf", "v1.2/notes", "v1.2/notes", ".x", ".x"];
  expect(distinctNames(names)).toEqual([
    ...["Plan.pdf", "plan (2).pdf", "plan (2) (2).pdf", "PLAN (3).pdf"],
    ...["v1.2/notes", "v1.2/notes (2)", ".x", ".x (2)"],
  ]);
});

test("a request to the session's owner is no markup, whatever somebody put into it", () => {
  const markups = ["a", "quorvel-change-1"].map((id) => ({
    ...{ docId: "d", id, page: 1, parentId: null, payload: payloadOf(square(id)), rev: 1 },
    ...{ deleted: false, owner: "bob@site.example", statuses: [] },
  }));
  expect(recordsOf(markups, (id) => id).map(({ id }) => id)).toEqual(["a"]);
});

test("of a Revit map, the views that can be used come with their scales", () => {
  const pageRect = [300, 200, 100, 50];
  const viewports = [
    { pageRect, scale: 96, viewportId: "A-1", viewName: "  Plan  " },
    { pageRect: { minX: 1, minY: 2, maxX: 3, maxY: 4 }, scale: 50, viewportId: "no good" },
    { pageRect: [1, 2, 1, 4], scale: 96 },
    { pageRect: [1, 2, 3], scale: 96 },
    { pageRect, scale: 0 },
    { pageRect, scale: 2_000_000 },
    null,
  ];
  const pages = [
    { pageIndex: 0, viewports },
    { pageIndex: 1, pointsPerFoot: 432, viewports: viewports.slice(0, 1) },
    { pageIndex: 2, viewports },
    { pageIndex: 0.5, viewports },
  ];
  const read = revitViewports({ pages }, 2);
  expect(read.map(({ id, page, name, box }) => [id, page, name, Object.values(box)])).toEqual([
    ["rvt-vp-0-A-1", 0, "Plan", [100, 50, 300, 200]],
    ["rvt-vp-0-1", 0, "Viewport 2", [1, 2, 3, 4]],
    ["rvt-vp-1-A-1", 1, "Plan", [100, 50, 300, 200]],
  ]);
  expect(read.map(({ scale }) => scaleText(scale))).toEqual(["1 mm = 96 mm", "1 mm = 50 mm", "1 mm = 192 mm"]);
  for (const map of [null, [], { pages: "all" }, { pages: [{ pageIndex: 0 }] }])
    expect(revitViewports(map, 2)).toEqual([]);
});
