/*
 * Runs listing, editing and file-name cleaning against one small PDF built in memory. Links, a
 * bookmark and two stores of destinations are set up so that the same name occurs in both. Edited
 * bytes go back through the listing, so the tests check the saved file and not just the returned
 * counts.
 */
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf } from "../../testPdfs";
import { baseName, cleanFileName } from "./fileNames";
import { type DestinationChange, editDestinations, listDestinations } from "./namedDestinations";

const link = (target: string) => `<< /Subtype /Link /Rect [0 0 9 9] ${target} >>`;
/**
 * With "set.pdf" as the file's own name, the first and third links both lead to "plan": the third
 * names SET.PDF in a folder, and neither folder nor case counts. The fourth leads to another file
 * and must stay untouched.
 */
const LINKS = [
  link("/Dest (plan)"),
  link("/Dest /old"),
  link("/A << /S /GoToR /F (C:\\\\X\\\\SET.PDF) /D (plan) >>"),
  link("/A << /S /GoToR /F (other.pdf) /D (plan) >>"),
];
/**
 * "plan" stands in both stores with different pages. The listing has to give page 1 from the name
 * tree, not page 0 from the old dictionary.
 */
const FILE = testPdf(
  {
    3: testPage(`/Annots [${LINKS.join(" ")}]`),
    4: testPage(),
    5: "<< /First 6 0 R >>",
    6: "<< /Title (x) /A << /S /GoTo /D (plan) >> >>",
  },
  "/Outlines 5 0 R /Dests << /old [4 0 R /Fit] /plan [3 0 R] >> /Names << /Dests << /Names [(plan) [4 0 R /XYZ 1 2 0]] >> >>",
);
const thisFile = "set.pdf";

const rows = async (bytes: Uint8Array) =>
  (await listDestinations(bytes, { thisFile })).map(({ name, page, legacy, uses, bookmarks }) =>
    [name, page, legacy ? "legacy" : "", uses, bookmarks].join(" "),
  );

test("destinations are listed with what leads to them", async () => {
  expect(await rows(FILE)).toEqual(["old 1 legacy 1 0", "plan 1  2 1"]);
});

test("links and bookmarks follow a renamed destination", async () => {
  // The order matters: "plan" can be added again only because the first change freed it. It then
  // has no uses, since its links went on to "Grundriß". The top of 7.00049 is rounded to 7, and
  // the zoom of -1 is written as null.
  const changes: DestinationChange[] = [
    { op: "rename", from: "plan", to: "Grundriß" },
    { op: "rename", from: "old", to: "new" },
    { op: "add", name: "plan", page: 0, top: 7.00049, zoom: -1 },
  ];
  const { bytes, ...counts } = await editDestinations(FILE, changes, { thisFile });
  expect(counts).toEqual({
    ...{ added: 1, renamed: 2, deleted: 0 },
    linksChanged: 3,
    bookmarksChanged: 1,
    linksOrphaned: 0,
  });
  expect(faultsOf(bytes)).toBe("");
  expect(await rows(bytes)).toEqual(["Grundriß 1  2 1", "new 1 legacy 1 0", "plan 0  0 0"]);
  const links = String((await loadPdf(bytes)).getPages()[0].node.lookup(PDFName.of("Annots")));
  expect(links).toContain("/Dest /new");
  expect(links).toMatch(/\(other\.pdf\)\s+\/D \(plan\)/);
  // Two links still name it after the deletion; the bookmark that does so too isn't part of this
  // count.
  expect((await editDestinations(bytes, [{ op: "delete", name: "Grundriß" }], { thisFile })).linksOrphaned).toBe(2);
});

test.each<[DestinationChange, string]>([
  [{ op: "add", name: "old", page: 0 }, 'The destination "old" already exists.'],
  [{ op: "add", name: " ", page: 0 }, "A destination needs a name."],
  [{ op: "add", name: "x", page: 2 }, "The page 3 is not in this file."],
  [{ op: "add", name: "x", page: 0, left: Number.NaN }, "A destination place must be a finite number."],
  [{ op: "rename", from: "old", to: "x".repeat(256) }, "A destination name can be at most 255 characters."],
  [{ op: "rename", from: "old", to: "plan" }, 'The destination "plan" already exists.'],
  [{ op: "delete", name: "x" }, 'There is no destination "x".'],
])("%j is refused", async (change, sentence) => {
  await expect(editDestinations(FILE, [change])).rejects.toThrow(sentence);
});

// The row with 79 letters is cut to 80 characters, which leaves a space at the end, so trimming
// has to come after cutting.
test.each([
  [" ..A: b.. ", "A b"],
  ["CON", "_CON"],
  ["lpt1.a.b", "_lpt1.a.b"],
  ["Console", "Console"],
  ["a\u0000/b", "a b"],
  [`${"x".repeat(79)} y`, "x".repeat(79)],
  ["...", ""],
])("the file name for %j", (text, name) => expect(cleanFileName(text)).toBe(name));

test("the last part of a path", () => {
  expect(["a/b\\c.pdf", "c", "a/"].map(baseName)).toEqual(["c.pdf", "c", "a/"]);
});
