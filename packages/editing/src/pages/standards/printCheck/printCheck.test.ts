/*
 * Builds small PDFs that draw a picture, mostly one of 300 by 300 pixels, in different ways, and
 * checks which resolution and places the print check reports. At 72 points to the inch, a side of
 * 72 gives 300 dpi, 144 gives 150 and 216 gives 100. A last test tells rules that fail the check
 * from those that only note something.
 */
import { expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { printCheck } from "./printCheck";

const RESOURCES =
  "/Resources << /XObject << /I 8 0 R /F 9 0 R >> /Pattern << /P 10 0 R >> /ExtGState << /G 11 0 R >> >>";
const picture = testStream("", "/Subtype /Image /Width 300 /Height 300");
const form = (content: string, entries = "") =>
  testStream(content, `/Subtype /Form /BBox [0 0 1 1] ${RESOURCES} ${entries}`);

function drawing(
  content: string,
  { page = "", objects = {} }: { page?: string; objects?: Record<number, string> } = {},
) {
  // The objects of a case are spread last, so they replace a default with the same number: the
  // unreadable case swaps the content stream 4.
  return testPdf({
    3: testPage(`/Contents 4 0 R ${RESOURCES} ${page}`, "0 0 200 200"),
    4: testStream(content),
    8: picture,
    9: form("/I Do /F Do"),
    10: testStream("144 0 0 144 0 0 cm /I Do", `/PatternType 1 /BBox [0 0 1 1] ${RESOURCES}`),
    11: "<< /SMask << /S /Alpha /G 9 0 R >> >>",
    ...objects,
  });
}

/**
 * The form's 1 by 1 box is stretched over the 144 by 72 rectangle: 300 pixels make 150 dpi over 2
 * inches and 300 dpi over 1 inch, and the lower one is reported.
 */
const annotation = (entries: string) => ({
  page: "/Annots [5 0 R]",
  objects: { 5: `<< /Subtype /Stamp /Rect [0 0 144 72] /AP << /N 6 0 R >> ${entries} >>`, 6: form("/I Do") },
});

async function pictures(bytes: Uint8Array) {
  const { lowestDpi, rules } = await printCheck(bytes);
  return [lowestDpi, rules.find(({ id }) => id === "images")?.objects];
}

// Annotation flag 4 is print, and 6 adds hidden, which leaves nothing to measure. A picture at
// exactly the default limit of 150 dpi is not named.
test.each<[string, Parameters<typeof drawing>, unknown]>([
  ["on the page", ["72 0 0 72 0 0 cm /I Do"], [300, []]],
  ["on a page with larger units", ["72 0 0 72 0 0 cm /I Do", { page: "/UserUnit 3" }], [100, ["page 1, I: 100 dpi"]]],
  ["twice", ["q 72 0 0 216 0 0 cm /I Do Q 72 0 0 72 0 0 cm /I Do"], [100, ["page 1, I: 100 dpi"]]],
  ["beside what is shown", ["1 0 0 1 -300 0 cm 216 0 0 216 0 0 cm /I Do"], [undefined, []]],
  ["in a form that draws itself", ["216 0 0 216 0 0 cm /F Do"], [100, ["page 1, F, I: 100 dpi"]]],
  ["in a soft mask", ["216 0 0 216 0 0 cm /G gs"], [100, ["page 1, soft mask G, I: 100 dpi"]]],
  ["in a pattern", ["/Pattern cs /P scn 0 0 9 9 re f /P scn"], [150, []]],
  ["inline", ["72 0 0 72 0 0 cm BI /W 72 /H 144 ID x\nEI"], [72, ["page 1, inline image: 72 dpi"]]],
  ["in a stamp", ["", annotation("/F 4")], [150, []]],
  ["in a hidden stamp", ["", annotation("/F 6")], [undefined, []]],
  [
    "where nobody can read",
    ["", { objects: { 4: testStream("x", "/Filter /DCTDecode") } }],
    [undefined, ["page 1 (not read)"]],
  ],
])("a picture %s", async (_, arguments_, expected) => {
  expect(await pictures(drawing(...arguments_))).toEqual(expected);
});

test("colours and boxes are notes, scripts and missing fonts are faults", async () => {
  const bytes = testPdf(
    {
      3: testPage(
        "/Contents 4 0 R /TrimBox [0 0 900 9] /Resources << /Font << /F << /Type /Font /BaseFont /A >> >> >>",
      ),
      4: testStream("1 0 0 rg"),
      5: "<< /S /JavaScript >>",
      6: testStream("", "/Subtype /Image /ColorSpace /DeviceCMYK"),
    },
    "/OpenAction 5 0 R",
  );
  const { pass, rules } = await printCheck(bytes);
  expect(pass).toBe(false);
  // Object 6 is drawn nowhere, so the images rule passes, yet its colours are noted: CMYK images
  // are counted among the file's objects.
  expect(rules.filter((rule) => !rule.pass).map(({ id, level, objects }) => [id, level, objects])).toEqual([
    ["fonts", "fail", ["A"]],
    ["javascript", "fail", ["5 0 R"]],
    ["colour", "note", ["RGB colour in 1 place", "1 CMYK image"]],
    ["boxes", "note", ["page 1: trim box outside the media box"]],
  ]);
});
