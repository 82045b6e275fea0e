/*
 * Builds a small PDF whose first page holds five link annotations, opens it with the real renderer
 * and checks what `readPageLinks` makes of them.
 */
import { expect, test } from "vitest";
import { loadRenderer } from "../document/renderer/loadRenderer";
import { testDrawing } from "../document/testDrawings";
import { readPageLinks } from "./pageLinks";

test("reads what the renderer tells of a page's links", async () => {
  const actions = [
    "/A << /S /URI /URI (https://example.org) >> /QuadPoints [0 10 9 10 0 0 9 0]",
    "/A << /S /GoToR /F (A-102.pdf) /D [2 /Fit] >>",
    "/Dest [6 0 R /XYZ 5 null 0]",
    "/Dest (lost)",
    "/A << /S /Named /N /NextPage >>",
  ];
  const annotations = actions.map((action) => `<< /Type /Annot /Subtype /Link /Rect [9 10 0 0] ${action} >>`);
  const data = testDrawing(["", ""], { pageEntries: `/Annots [${annotations.join(" ")}]` });
  const document = await (await loadRenderer()).getDocument({ data }).promise;
  const links = await readPageLinks(document, 0);
  // Five annotations give four records, because the name "lost" leads nowhere and its link is left
  // out. The reference 6 0 R resolves to page 1, counted from 0.
  expect(links.map(({ target }) => target)).toEqual([
    { kind: "uri", uri: "https://example.org/" },
    { kind: "remote", file: "A-102.pdf", page: 2 },
    { kind: "page", page: 1, at: { x: 5, y: null, zoom: 0 } },
    { kind: "named", name: "NextPage" },
  ]);
  // The annotations give their corners the other way round, as [9 10 0 0], so this also checks
  // that they are put in order.
  const rect = { x1: 0, y1: 0, x2: 9, y2: 10 };
  expect(links[0]).toMatchObject({ page: 0, rect, source: "pdf", quads: [[{ x: 0, y: 0 }, {}, { x: 9, y: 10 }, {}]] });
  expect(new Set(links.map(({ id }) => id)).size).toBe(4);
  expect(await readPageLinks(document, 2)).toEqual([]);
  await document.loadingTask.destroy();
});
