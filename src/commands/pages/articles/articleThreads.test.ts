/*
 * Checks that articles written into a PDF come back the same, that odd or endless thread data is
 * read within bounds, and that unusable input is refused. The files are small PDFs built in memory
 * from numbered objects, so a test can put a dictionary of its choice at a chosen number.
 */
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { addArticle, readArticles } from "./articleThreads";

const rect = { x1: 10, y1: 10, x2: 60, y2: 40 };
/**
 * Page index 0 is object 3 and index 2 is object 5; index 3 does not exist.
 */
const THREE_PAGES = testPdf({ 3: testPage(), 4: testPage(), 5: testPage() });

/** A thread whose boxes form a ring. */
function ring(first: number, count: number): Record<number, string> {
  const beads = Array.from({ length: count }, (_, place) => {
    // The remainder closes the ring: from 10 with 1500 boxes, object 1509 points back to 10.
    const next = first + ((place + 1) % count);
    return [first + place, `<< /P 3 0 R /R [60 40 10 10] /N ${next} 0 R >>`] as const;
  });
  return Object.fromEntries(beads);
}

test("new articles are read as they were written", async () => {
  const parts = [0, 2].map((page) => ({ page, rect }));
  const one = await addArticle(THREE_PAGES, "  Stairs – \u05d0 ", parts);
  // Starts from the first result, so it also shows that an earlier article survives.
  const two = await addArticle(one, "Roof", [{ page: 2, rect }]);
  expect(faultsOf(two)).toBe("");
  expect(await readArticles(two)).toEqual([
    { title: "Stairs – \u05d0", beads: parts },
    { title: "Roof", beads: [{ page: 2, rect }] },
  ]);
});

test("rings are followed once, and no further than the limit", async () => {
  const file = testPdf(
    { 3: testPage(), ...ring(10, 1500), ...ring(2000, 1500), 4000: "<< /P 99 0 R /R [0 0 1 1] >>" },
    "/Threads [<< /F 10 0 R >> 7 << /F 4000 0 R >> << /F 2000 0 R /I << /Title ( ) >> >>]",
  );
  // 2000 steps are shared: the first ring takes 1501, with the one that notices the return, and
  // object 4000 takes one, so 498 remain.
  const articles = await readArticles(file);
  expect(articles.map(({ title, beads }) => [title, beads.length])).toEqual([
    ["Article 1", 1500],
    ["Article 4", 498],
  ]);
  // The stored corners are swapped, yet the box comes back in order.
  expect(articles[0].beads[0]).toEqual({ page: 0, rect });
  expect(await readArticles(THREE_PAGES)).toEqual([]);
});

test("what makes no article is refused", async () => {
  const part = { page: 0, rect };
  const refusals: [string, Parameters<typeof addArticle>[2], string][] = [
    [" ", [part], "An article needs a title."],
    ["a", [], "An article needs at least one box."],
    ["a", Array(2001).fill(part), "An article can have at most 2000 boxes."],
    ["a", [{ ...part, page: 3 }], "The page 4 is not in this drawing."],
    ["a", [{ ...part, rect: { ...rect, x2: 10 } }], "An article box needs an area."],
    ["a", [{ ...part, rect: { ...rect, x2: Number.NaN } }], "An article box needs an area."],
  ];
  for (const [title, parts, sentence] of refusals) {
    await expect(addArticle(THREE_PAGES, title, parts)).rejects.toThrow(sentence);
  }
});
