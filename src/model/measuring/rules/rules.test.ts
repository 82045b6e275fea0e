/*
 * Checks the measuring rules by their results: label precision, page ranges, runs over several
 * sheets, totals by subject, matchlines and the leaving out of hidden markups. Small factories
 * build the rows, and each test overrides just the fields it is about. Run parts pass through the
 * same totals as single measurements, so a change in how runs merge or how unscaled values count
 * shows up in several tests. Most expected numbers follow from the fixtures by hand, with feet
 * converted at 0.3048 m.
 */
import { customScale, imperialScalePresets } from "@quorvel/measure/scales/drawingScale";
import { describe, expect, test } from "vitest";
import type { MarkupMeasurement } from "../../markupRow";
import { countLeftOut, leftOutIds, markupsKept, withoutIds } from "./leftOutMarkups";
import { checkMatchline, framePoint, parseMatchlines } from "./matchlines";
import { collectRuns, withRunTotals } from "./measuredRuns";
import { NO_SCALE_TEXT } from "./noScale";
import { parsePageRanges } from "./pageScopes";
import {
  precisionChoices,
  precisionForScale,
  precisionForUnits,
  switchPrecisionStyle,
  toImperialPrecision,
} from "./precisionChoices";
import { newRunId, readRunRef, runRefText } from "./runRef";
import { fromGroupsText, measurementTotalsBySubject, withMeasuredMembers } from "./totals";

describe("precisions", () => {
  // A fraction survives "both" only where the world unit is imperial, and else becomes 1 decimal
  // place. The step 0.01 turns into 2 places for "cm", which takes no fractions. "ft" keeps its 3
  // places, as only "imperial" and "in" force a denominator.
  test.each([
    [16, "metric", "m", 1],
    [16, "both", "ft-in", 16],
    [16, "both", "m", 1],
    [0.01, "both", "m", 0.01],
    [0.01, "cm", "m", 2],
    [3, "in", "in", 8],
    [3, "ft", "ft", 3],
  ] as const)("%f with units %s on a scale in %s", (precision, units, worldUnit, result) => {
    expect(precisionForUnits(precision, units, worldUnit)).toBe(result);
  });

  test("go over between places, steps and fractions", () => {
    // The nearest denominator is found by ratio: for 1 place, 8/10 is closer to 1 than 16/10, and
    // for 2 places 64/100 is closest. At 5 places 64 is simply the largest there is.
    expect([0, 1, 2, 5].map((places) => toImperialPrecision(places, "in"))).toEqual([8, 8, 64, 64]);
    expect([toImperialPrecision(2, "imperial"), toImperialPrecision(2, "ft")]).toEqual([16, 2]);
    // Places pick the step at the same depth, so 3 gives 0.001. A denominator has no such depth
    // and gives 0.1.
    expect([0.1, 3, 32].map((precision) => switchPrecisionStyle(false, precision, "both"))).toEqual([0.1, 0.001, 0.1]);
    // Zero places are raised to 1 before the step is looked up, which gives 0.1 and not an index
    // below the list.
    expect([switchPrecisionStyle(true, 0.01, "in"), switchPrecisionStyle(false, 0, "in")]).toEqual([8, 0.1]);
    const labels = (precision: number) => precisionChoices("both", precision).map(({ label }) => label);
    expect(labels(0.1)).toEqual(["0.1", "0.01", "0.001", "0.0001"]);
    expect(labels(2)).toEqual(["1", "0.1", "0.01", "0.001", "0.0001", "0.00001", "1/8", "1/16", "1/32", "1/64"]);
  });

  test("follow architects' scales", () => {
    // The starting precision of 2 is neither a step nor a denominator, so the scale decides. 16
    // stands for 1/16 or 3/16 inch to the foot and 32 for 3/32; the others fall to 8.
    const fitted = imperialScalePresets.slice(0, 5).map((scale) => precisionForScale(2, "imperial", scale));
    expect(fitted).toEqual([16, 32, 8, 16, 8]);
    expect(precisionForScale(16, "metric", customScale(1, "mm", 50, "mm"))).toBe(1);
  });
});

// A result in text is the reason for a refusal. "11-" fails because its start lies past the last
// page, and "1-3-5" because the pattern takes one hyphen.
test.each([
  ["5-3, 1", 10, [1, 3, 4, 5]],
  ["7-", 9, [7, 8, 9]],
  ["-2;2", 9, [1, 2]],
  ["0", 10, "Pages run 1 to 10"],
  ["11-", 10, "Pages run 1 to 10"],
  ["1 - 3", 10, '"-" is not a page or range'],
  ["1-3-5", 10, '"1-3-5" is not a page or range'],
  [" , ", 10, "Type pages, e.g. 1-3, 5"],
])("pages '%s' of %i", (text, count, result) => {
  const ranges = parsePageRanges(text, count);
  expect(ranges.ok ? ranges.pages : ranges.reason).toEqual(result);
});

const length = (value: number, more: Partial<MarkupMeasurement> = {}): MarkupMeasurement => {
  return { kind: "length", value, unit: "m", display: "", scale: "1:100", ...more };
};
/**
 * Shared by the tests of this file, so ids differ between rows but depend on what ran before.
 * Compare with the id of a row, not with a written one.
 */
let ids = 0;
/**
 * An order above 0 makes the row a part of "run-1" and also its page number; without one the row
 * stands alone on page 1.
 */
const row = (subject: string, measurement: MarkupMeasurement, order = 0) => {
  const id = `m${ids++}`;
  return { id, page: order || 1, subject, measurement, ...(order > 0 && { run: { id: "run-1", order } }) };
};

describe("runs over several sheets", () => {
  const thickness = { unit: "m", width: 1, depth: 1, volume: 2 } as const;
  // Listed as parts 2, 1, 3, so that the tests show the order coming from the run and not from the
  // list.
  const parts = [
    row("Wall", length(7.25, { scale: "1:50", thickness }), 2),
    row("Wall", length(12.5, { thickness, rise: { run: 12, total: 1, segments: [1] } }), 1),
    row("Wall", length(3, { unit: "ft" }), 3),
  ];

  test("add up in the unit of their first part", () => {
    // 12.5 m + 7.25 m + 3 ft, which is 0.9144 m, make 20.6644 m. The unit is that of part 1,
    // though it stands second in the list.
    const run = collectRuns(parts).get("run-1");
    expect(run).toMatchObject({ total: expect.closeTo(20.6644), unit: "m" });
    expect(run?.parts.map(({ markupId }) => markupId)).toEqual([parts[1].id, parts[0].id, parts[2].id]);
    expect(withRunTotals(parts)[0].measurement.display).toBe("7.25 m of 20.66 m");
    expect(withRunTotals(parts)[2].measurement.display).toBe("3.0 ft of 20.66 m");
    // A single part makes no run.
    expect(collectRuns(parts.slice(1, 2)).size).toBe(0);
    // This part is marked by its scale text alone, without the noScale flag. Adding its 0.07 would
    // give 20.7344, outside the tolerance.
    const unscaled = row("Wall", length(0.07, { scale: NO_SCALE_TEXT }), 4);
    expect(collectRuns([...parts, unscaled]).get("run-1")?.total).toBeCloseTo(20.6644);
  });

  test("count as one measurement with the volumes of all parts", () => {
    // Volume is 4 because two of the three parts have a thickness of volume 2. The scales are
    // joined by " + " when the run is merged, whereas totals over separate measurements join
    // theirs with commas.
    expect(measurementTotalsBySubject(parts)).toEqual([
      {
        subject: "Wall",
        measureLabel: "Length",
        scale: "1:100 + 1:50",
        unit: "m",
        count: 1,
        total: expect.closeTo(20.6644),
        volume: 4,
        run: 12,
        rise: 1,
        segments: ["1.0"],
        runParts: ["p1 12.5; p2 7.25; p3 3.0"],
      },
    ]);
  });

  test("are named by references that read back", () => {
    const ref = { id: newRunId(), order: 3 };
    expect(ref.id).toMatch(/^run-[\da-f]{8}$/);
    expect(readRunRef(runRefText(ref))).toEqual(ref);
    // "a:0" fits the text pattern and fails only at the range check, while five digits already
    // fail the pattern. The id of one space is empty once trimmed.
    expect(
      ["a b:1", "a:0", "a:10000", "a", { id: " ", order: 1 }, { id: "a", order: 1.5 }, null].map(readRunRef),
    ).toEqual(Array(7).fill(null));
  });
});

describe("totals by subject", () => {
  test("join units that convert, and tell from which scales", () => {
    // The differently written " beam  2" joins "Beam 2", and the NaN row is skipped and not
    // counted. Natural order puts Beam 2 before Beam 10, so it is the first row.
    const [joined, ...others] = measurementTotalsBySubject([
      row("Beam 10", length(1)),
      row("Beam 2", length(10, { scale: "1:50" })),
      row(" beam  2", length(10, { unit: "ft" })),
      row("Beam 2", length(Number.NaN)),
    ]);
    expect(others.map(({ subject }) => subject)).toEqual(["Beam 10"]);
    expect(joined).toMatchObject({ subject: "Beam 2", scale: "1:50, 1:100", count: 2, total: 13.048, unit: "m" });
    // Shares are taken from converted values: 10 / 13.048 is 0.7664 and 3.048 / 13.048 is 0.2336.
    expect(joined.parts).toEqual([
      { scale: "1:50", unit: "m", count: 1, total: 10, converted: 10, share: expect.closeTo(0.7664) },
      { scale: "1:100", unit: "ft", count: 1, total: 10, converted: 3.048, share: expect.closeTo(0.2336) },
    ]);
    expect(fromGroupsText(joined)).toBe("from 2 groups");
  });

  test("leave out what reads as long as on paper, unless all of it does", () => {
    const onPaper = length(0.5, { scale: NO_SCALE_TEXT, noScale: true });
    // The paper length still counts as a markup and keeps its own part, but with a share of 0.
    const [joined] = measurementTotalsBySubject([row("Route", onPaper), row("Route", length(4))]);
    expect(joined).toMatchObject({ count: 2, total: 4, parts: [{ share: 1 }, { scale: NO_SCALE_TEXT, share: 0 }] });
    // The run comes to 4 without its paper part, and the separate 3 makes 7. With nothing but
    // paper lengths, 0.5 + 0.5 are added after all.
    const run = [row("Run", onPaper, 1), row("Run", length(4), 2), row("Run", length(3))];
    expect(measurementTotalsBySubject(run)).toMatchObject([{ count: 2, total: 7 }]);
    expect(measurementTotalsBySubject([row("Route", onPaper), row("Route", onPaper)])).toMatchObject([{ total: 1 }]);
  });

  test("keep kinds and foreign units apart, and never add angles", () => {
    const angle = length(45, { kind: "angle", unit: "deg", scale: "" });
    const rows = measurementTotalsBySubject([
      row("", angle),
      row("", angle),
      row("", length(2)),
      row("A", length(1, { kind: "count", unit: "ea" })),
      row("A", length(1, { kind: "count", unit: "box" })),
    ]);
    // Length comes before Angle by the fixed order of labels, not by the alphabet. The NaN total
    // can be compared here because toEqual takes NaN as equal to itself.
    expect(
      rows.map(({ subject, measureLabel, count, total, reason }) => [subject, measureLabel, count, total, reason]),
    ).toEqual([
      ["(no subject)", "Length", 1, 2, "different kind"],
      ["(no subject)", "Angle", 2, Number.NaN, "different kind"],
      ["A", "Count", 1, 1, "different unit"],
      ["A", "Count", 1, 1, "different unit"],
    ]);
  });
});

describe("matchlines", () => {
  const point = (x: number, y: number) => ({ x, y });
  // The second line runs at about 85 degrees, slightly off upright, so the map has to snap it to a
  // quarter turn.
  const join = { from: 1, to: 2, fromLine: [point(0, 0), point(10, 0)], toLine: [point(5, 5), point(5.87, 14.96)] };

  test("map one sheet onto the other in quarter turns", () => {
    const check = checkMatchline(join, ["1:100", "1:100"]);
    expect(check).toEqual({ ok: true, map: { rotation: 90, offset: point(5, 5) } });
    // Turned by 90 degrees, (10, 1) becomes (-1, 10), and the offset of (5, 5) makes it (4, 15).
    if (check.ok) expect(framePoint(check.map, point(10, 1))).toEqual(point(4, 15));
  });

  test.each([
    [{ from: 0 }, "Pick two sheets."],
    [{ to: 1 }, "A sheet cannot join itself."],
    [{ toLine: [point(1, 1), null] }, "Pick the matchline on both sheets."],
    [{ toLine: [point(1, 1), point(1, 1)] }, "Pick two different points on each matchline."],
  ])("refuse %j", (fault, reason) => {
    expect(checkMatchline({ ...join, ...fault }, ["1:1", "1:1"])).toEqual({ ok: false, reason });
  });

  test("read back from a file without what doesn't fit", () => {
    const stored = [
      join,
      { ...join, id: "j1" },
      { ...join, id: "j1" },
      { ...join, to: 9 },
      null,
      { ...join, toLine: [] },
    ];
    // The join to sheet 9, the null and the one without line points are dropped. The three that
    // stay get distinct ids, though one came without an id and two shared theirs.
    const joins = parseMatchlines(JSON.stringify(stored), 3);
    expect(joins.map(({ id }) => id)).toEqual(["j1", "j1-2", "j1-3"]);
    expect(joins[0]).toEqual({ id: "j1", ...join });
    // Broken JSON, an object in place of a list and an overlong blank text give an empty list and
    // don't throw.
    expect([parseMatchlines("{", 3), parseMatchlines("{}", 3), parseMatchlines(" ".repeat(100_001), 3)]).toEqual([
      [],
      [],
      [],
    ]);
  });
});

test("answers to hidden markups stay out with them, also where answers go round in a circle", () => {
  const markup = (id: string, inReplyTo: string | null, hidden = false) => ({
    id,
    inReplyTo,
    page: 0,
    flags: { hidden },
  });
  const markups = [
    markup("answer", "reply"),
    markup("reply", "hidden"),
    markup("hidden", null, true),
    markup("shown", null),
    markup("flagged as others do", "shown", true),
    markup("a", "b"),
    markup("b", "a"),
    markup("orphan", "gone"),
  ];
  // "answer" goes because its chain ends at a hidden markup. A hidden flag on an answer to a shown
  // markup doesn't remove it, and the circle of "a" and "b" must end the walk up the chain.
  expect(markupsKept(markups, "leave-out").map(({ id }) => id)).toEqual([
    "shown",
    "flagged as others do",
    "a",
    "b",
    "orphan",
  ]);
  expect(markupsKept(markups, "leave-out-all")).toEqual([]);
  // The last count is 0 because all fixtures lie on page 0 and only page 1 is asked for.
  expect([countLeftOut(markups, false), countLeftOut(markups, true), countLeftOut(markups, true, [1])]).toEqual([
    3, 8, 0,
  ]);
  const rows = [
    { id: "shown", replies: [{ id: "answer" }, { id: "b" }] },
    { id: "hidden", replies: [] },
  ];
  expect(withoutIds(rows, leftOutIds(markups, false))).toEqual([{ id: "shown", replies: [{ id: "b" }] }]);
});

test("lists leave out the hidden rooms of a group alone", () => {
  type Row = { id: string; replies: []; measuredMembers?: Row[] };
  const row = (id: string, measuredMembers?: Row[]): Row => ({ id, replies: [], measuredMembers });
  const rows = [row("head", [row("a"), row("b")]), row("hidden head", [row("c"), row("d")])];
  // "c" outlives its hidden head, so members must be judged by their own ids and not dropped with
  // the row that holds them.
  const left = withoutIds(rows, new Set(["a", "hidden head", "d"]));
  expect(withMeasuredMembers(left).map(({ id }) => id)).toEqual(["head", "b", "c"]);
});

test("what still shows of a group whose first member is hidden is kept, together", () => {
  const markup = (id: string, inReplyTo: string | null, replyType: "group" | "reply" | null) => {
    return { id, inReplyTo, replyType, page: 0, flags: { hidden: false } };
  };
  const markups = [markup("head", null, null), markup("a", "head", "group"), markup("b", "head", "group")];
  const answers = [markup("to head", "head", "reply"), markup("to b", "b", "reply")];
  // "a" moves up as the new head and "b" is tied to it, since a link to the hidden head would lead
  // nowhere. The answer to the head goes with it.
  expect(markupsKept([...markups, ...answers], "leave-out", new Set(["head"]))).toEqual([
    markup("a", null, null),
    markup("b", "a", "group"),
    markup("to b", "b", "reply"),
  ]);
});
