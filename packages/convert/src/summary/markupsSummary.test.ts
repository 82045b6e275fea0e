/*
 * Checks the helpers that wrap and cut text with one unit per letter as the width, then builds
 * whole reports and compares the lines that pdftotext reads back from them. The report tests are
 * skipped where that program can't be started.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { PAGE_ASSETS } from "../../../../scripts/pageAssets.mjs";
import { buildSummaryPdf, type ReportedMarkup } from "./markupsSummary";
import { cutText, fitText, wrapCellText } from "./reportTexts";

const letters = (text: string) => text.length;

// The third case cuts a word of ten letters at width 4, and its rest still shares a line with the
// next word: "jk l". Width 0 must give one letter a line and not run on forever.
test.each([
  ["one two three", 7, ["one two", "three"]],
  ["", 7, [""]],
  ["a bcdefghijk l", 4, ["a", "bcde", "fghi", "jk l"]],
  ["abc", 0, ["a", "b", "c"]],
])("wraps %j to %i letters", (text, width, lines) => expect(wrapCellText(text, width, letters)).toEqual(lines));

test("texts are no longer than there is room for", () => {
  // The limit holds for the result as a whole: 401 letters come back as 400.
  expect([cutText("x".repeat(400), 400), cutText("x".repeat(401), 400)].map(letters)).toEqual([400, 400]);
  // The three dots count too, so at width 7 four characters of "Ann Leeson" remain.
  expect([fitText("Ann Lee", 7, letters), fitText("Ann Leeson", 7, letters)]).toEqual(["Ann Lee", "Ann ..."]);
});

function markup(id: string, fields: Partial<ReportedMarkup> = {}): ReportedMarkup {
  const created = "2026-05-20T09:30:00Z";
  return { id, page: 3, kind: "cloud", author: "Ines", created, contents: "", replies: [], status: "open", ...fields };
}

const hasPdftotext = !spawnSync("pdftotext", ["-v"]).error;

/** The lines of text as another program reads them. */
function linesOf(pdf: Uint8Array): string[] {
  const { stdout } = spawnSync("pdftotext", ["-layout", "-", "-"], { input: pdf, maxBuffer: 1e8 });
  // Wide gaps between columns become "|", and an empty cell leaves no mark, so a markup without a
  // date has one "|" less. Blank lines go, which lets the tests count lines from either end.
  return stdout
    .toString()
    .split(/[\n\f]/)
    .map((line) => line.trim().replace(/ {2,}/g, "|"))
    .filter(Boolean);
}

test.skipIf(!hasPdftotext)("lists markups by page and age", async () => {
  const replies = [{ author: "Ann", text: "Done" }];
  // Given as b, a, c and expected as c, a, b. Without a font loader the delta comes out as "?",
  // and the line break as a space.
  const pdf = await buildSummaryPdf(
    [
      markup("b", { contents: "Move\nthe \u03b4oor", replies }),
      markup("a", { author: "A name that is much too long for it", status: "accepted" }),
      markup("c", { page: 1, created: "" }),
    ],
    "Plan",
  );
  expect(linesOf(pdf)).toEqual([
    ...["Plan - markups summary", "3 markups, made by Quorvel PDF"],
    "No.|Page|Type|Author|Date|Status|Comment",
    "1|1|Cloud|Ines|None",
    "2|3|Cloud|A name that is much ...|2026-05-20|Accepted",
    "3|3|Cloud|Ines|2026-05-20|None|Move the ?oor",
    ...["Ann: Done", "Quorvel PDF - page 1 of 1"],
  ]);
  expect((await loadPdfAsIs(pdf)).getTitle()).toBe("Plan - markups summary");
});

test.skipIf(!hasPdftotext)("tells people's own statuses whole", async () => {
  const own = { set: "site", setName: "Site check", value: "Ready for the second inspection" };
  const lines = linesOf(await buildSummaryPdf([markup("a", { customStatus: [own] }), markup("b")], "Plan"));
  // Leaves out the title, the count, the headings and the footer. The status takes four lines, and
  // the second markup must begin below them all.
  expect(lines.slice(3, -1)).toEqual([
    "1|3|Cloud|Ines|2026-05-20|None, Site",
    ...["check: Ready", "for the second", "inspection"],
    "2|3|Cloud|Ines|2026-05-20|None",
  ]);
});

test.skipIf(!hasPdftotext)("writes every language, and the day that it is where the reader is", async () => {
  const loadFont = async (file: string) => new Uint8Array(readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`)!));
  const { TZ } = process.env;
  process.env.TZ = "Asia/Tokyo";
  // 18:30 in UTC is 03:30 of the next day in Tokyo, hence the 21st below.
  const row = markup("a", { author: "Łukasz", created: "2026-05-20T18:30:00Z", contents: "Привет 平面図 5 €" });
  const lines = linesOf(await buildSummaryPdf([row], "Zoë Łódź".normalize("NFD"), loadFont));
  process.env.TZ = TZ;
  expect([lines[0], lines[3]]).toEqual([
    "Zoë Łódź - markups summary",
    "1|3|Cloud|Łukasz|2026-05-21|None|Привет 平面図 5 €",
  ]);
});

test.skipIf(!hasPdftotext)("says how many it had no room for", async () => {
  const many = Array.from({ length: 5003 }, (_, index) => markup(`m${index}`));
  const lines = linesOf(await buildSummaryPdf(many, "Plan"));
  expect(lines.at(-2)).toBe("3 more markups are not listed (the report holds 5000).");
  expect(linesOf(await buildSummaryPdf([], "Plan"))).toContain("No markups.");
});
