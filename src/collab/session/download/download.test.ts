/*
 * Checks what goes into a session's download: the names in the archive, the markup records, the
 * PDF copies and the scaled views of a Revit map. The copy test runs the whole chain, from stamps
 * in a file through session payloads and records back into a PDF.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { scaleText } from "@quorvel/measure/scales/scaleText";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { expect, test } from "vitest";
import type { SessionMarkup } from "../protocol/sessionRecords";
import { changedInFilePayload } from "../shared-markups/inFile";
import { payloadOf } from "../shared-markups/localMarkups";
import { square } from "../testPerson";
import { archiveName, distinctNames } from "./downloadSessionZip";
import { revitViewports } from "./revitViewports";
import { drawingWithMarkups, markupsInFile, recordsOf } from "./sessionDrawing";

test.each([
  ["../a:b/c.", "a_b/c"],
  ["\\\\server\\plans\\. .\\x?.pdf ", "server/plans/_/x_.pdf"],
  ["/./..", "file"],
  ["...", "_"],
])("%j stands as %j in the archive", (name, kept) => {
  // Dropping "." and ".." comes before cleaning, so ". ." and "..." survive as pieces, lose their
  // trailing dots and spaces, and end as "_". "file" appears only when no piece is left.
  expect(archiveName(name)).toBe(kept);
});

test("no two drawings of an archive have one name", () => {
  // A number that was given out counts as taken: "plan.pdf" becomes "plan (2).pdf", so the real
  // "plan (2).pdf" has to move on, and "PLAN.pdf" gets 3. Neither the dot in the folder "v1.2" nor
  // a leading dot starts an extension.
  const names = ["Plan.pdf", "plan.pdf", "plan (2).pdf", "PLAN.pdf", "v1.2/notes", "v1.2/notes", ".x", ".x"];
  expect(distinctNames(names)).toEqual([
    ...["Plan.pdf", "plan (2).pdf", "plan (2) (2).pdf", "PLAN (3).pdf"],
    ...["v1.2/notes", "v1.2/notes (2)", ".x", ".x (2)"],
  ]);
});

test("a request to the session's owner is no markup, whatever somebody put into it", () => {
  // Both are built alike from a square, so nothing but the id marks the second as a request.
  const markups = ["a", "quorvel-change-1"].map((id) => ({
    ...{ docId: "d", id, page: 1, parentId: null, payload: payloadOf(square(id)), rev: 1 },
    ...{ deleted: false, owner: "bob@site.example", statuses: [] },
  }));
  expect(recordsOf(markups, (id) => id).map(({ id }) => id)).toEqual(["a"]);
});

test("what the session deleted isn't to be found in a copy, and what it changed stands there as it is now", async () => {
  // 4 × 5000 = 20,000 characters, large enough for the length check at the end to notice a picture
  // left behind.
  const image = { mimeType: "image/jpeg", dataBase64: "/9j/".repeat(5000), pixelWidth: 9, pixelHeight: 9 } as const;
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const stamps = ["gone", "moved"].map((id) =>
    createAnnotation("stamp", { id, page: 0, box, rotation: 0, name: "Image", image }),
  );
  const file = await pdfWithMarkups(plainFile(SITE_PLAN), stamps, { fonts: null, heldIds: new Set() });
  const [gone, moved] = stamps.map((stamp): SessionMarkup => {
    const changed = payloadOf({ ...stamp, contents: "Which door?" });
    const payload = changedInFilePayload({ id: stamp.id, payload: changed }, stamp)!;
    const by = { owner: "ann@site.example", statuses: [], rev: 1, parentId: null };
    return { docId: "d", id: stamp.id, page: 1, payload, deleted: stamp.id === "gone", ...by };
  });
  const markups = [gone!, moved!];
  const records = recordsOf(markups, (id) => id, await markupsInFile(file, markups));
  expect(records).toMatchObject([{ id: "moved", contents: "Which door?", image: { mimeType: "image/jpeg" } }]);
  const copy = await drawingWithMarkups(file, markups, records);
  expect(copy.length).toBeLessThan(file.length - image.dataBase64.length);
});

test("of a Revit map, the views that can be used come with their scales", () => {
  const pageRect = [300, 200, 100, 50];
  // Only the first two are usable. "no good" can't serve as an id, so the position stands in:
  // index 1 gives "rvt-vp-0-1" and "Viewport 2". The others fail by zero width, a missing
  // coordinate, a scale out of range or being null.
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
  // With two pages, index 2 lies past the end and 0.5 is no index, so both entries are dropped.
  const read = revitViewports({ pages }, 2);
  expect(read.map(({ id, page, name, box }) => [id, page, name, Object.values(box)])).toEqual([
    ["rvt-vp-0-A-1", 0, "Plan", [100, 50, 300, 200]],
    ["rvt-vp-0-1", 0, "Viewport 2", [1, 2, 3, 4]],
    ["rvt-vp-1-A-1", 1, "Plan", [100, 50, 300, 200]],
  ]);
  // A page has 72 × 12 = 864 points to the foot; at 432 the scale doubles, 96 × 864 / 432 = 192.
  expect(read.map(({ scale }) => scaleText(scale))).toEqual(["1 mm = 96 mm", "1 mm = 50 mm", "1 mm = 192 mm"]);
  for (const map of [null, [], { pages: "all" }, { pages: [{ pageIndex: 0 }] }])
    expect(revitViewports(map, 2)).toEqual([]);
});
