/*
 * Checks the status modules from the rules of a set, through the history of records, to pills,
 * tones and the writing of a choice. Most tests use plain lists built with `record`, where the day
 * and the place in the list decide which value is current. The last test runs against a real
 * annotation store, with spies for the review status and the live review.
 */
import { statusRecordsKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { describe, expect, test, vi } from "vitest";
import { chooseStatus } from "./chooseStatus";
import { currentStatusMap, customStatuses, reviewStatusId, statusPills } from "./statusPills";
import {
  appendStatusRecord,
  currentStatusValues,
  newestFirst,
  readStatusRecords,
  type StatusRecord,
} from "./statusRecords";
import {
  builtInStatusSets,
  menuStatusSets,
  removeStatusSet,
  type StatusSet,
  saveStatusSet,
  statusSetId,
  validateStatusSet,
} from "./statusSets";
import { statusTone } from "./statusTone";

const site: StatusSet = { id: "Site", name: "Site check", values: ["Checked", "Snag"] };
/**
 * Three sets in the order Review, Marked, Site; the counts after a removal rest on this.
 */
const sets = [...builtInStatusSets, site];

/**
 * Records without a day share one date, so their place in the list alone decides which is newer.
 */
function record(model: string, value: string, day = 1, author = "Ann"): StatusRecord {
  return { model, value, author, date: `2026-01-${String(day).padStart(2, "0")}T00:00:00.000Z` };
}

describe("status sets", () => {
  // Some rows break two rules to fix the order of the checks: "none" with "NONE" is told about the
  // built-in status before the duplicate, and 33 values with "a" and "A " about the duplicate
  // before the limit of 30.
  test.each([
    [" ", ["A"], "Give the status set a name."],
    [" review ", ["A"], "Another status set already has that name."],
    ["New", [], "Every status needs a name."],
    ["New", ["A", " "], "Every status needs a name."],
    ["New", ["none", "NONE"], '"None" is built in; leave it out.'],
    ["New", [...Array(31).keys(), "a", "A "].map(String), "Two statuses have the same name."],
    ["New", [...Array(31).keys()].map(String), "Use 30 statuses or fewer."],
    ["New", [...Array(30).keys()].map(String), undefined],
    ["New", ["x".repeat(61)], "Use 60 characters or fewer for a status."],
  ])("named %j with %j are checked", (name, values, reason) => {
    // A sound set gives null, which the optional chaining turns into the undefined of the row with
    // exactly 30 values.
    expect(validateStatusSet({ id: "New", name, values }, sets)?.reason).toBe(reason);
  });

  test("keep their own name and get an id from it", () => {
    expect(validateStatusSet(site, sets)).toBeNull();
    const taken = ["QAQC", "QAQC2", "Status"].map((id) => ({ ...site, id }));
    // "QA / QC" shrinks to QAQC, and with QAQC and QAQC2 taken it gets 3. Nothing of "é" is left,
    // so it falls back to Status, which is taken too.
    expect(["QA / QC", "é", "New one"].map((name) => statusSetId(name, taken))).toEqual(["QAQC3", "Status2", "Newone"]);
  });

  test("are saved and removed, the built-in ones but for their name", () => {
    // The new values and the hidden mark are dropped, since only the name of Review can change.
    const renamed = saveStatusSet(sets, { id: "Review", name: "Check", values: ["X"], hidden: true });
    expect(renamed[0]).toEqual({ ...builtInStatusSets[0], name: "Check" });
    expect(saveStatusSet(builtInStatusSets, site)).toEqual(sets);
    expect(["Review", "Marked", "Site"].map((id) => removeStatusSet(sets, id).length)).toEqual([3, 3, 2]);
    // The list holds no Review set, so the menu falls back to the built-in one; the hidden Marked
    // set is left out.
    expect(menuStatusSets([site, ...renamed.slice(1, 2)])).toEqual([
      { ...builtInStatusSets[0], values: ["Accepted", "Rejected", "Cancelled", "Completed", "None"] },
      { ...site, values: ["Checked", "Snag", "None"] },
    ]);
  });
});

describe("status records", () => {
  test("are read with their older forms, each by itself", () => {
    const date = "2026-01-01";
    const stored = [
      { status: "Accepted", date },
      { model: "Site", value: "Snag", status: "x", author: "x".repeat(130), date },
      { value: "A", date: "x" },
      { value: "x".repeat(61), date },
      { model: "x".repeat(61), value: "A", date },
      { date },
      null,
    ];
    // The first entry has no model and counts as Review, with its value taken from `status`. In
    // the second, `value` wins over `status` and the author is cut to 120 characters. The other
    // five are dropped, for a bad date, a text of 61 characters, a missing value or not being an
    // object.
    expect(readStatusRecords(stored)).toEqual([
      { model: "Review", value: "Accepted", author: "", date },
      { model: "Site", value: "Snag", author: "x".repeat(120), date },
    ]);
    expect([readStatusRecords({}), readStatusRecords(stored, 1).length]).toEqual([[], 1]);
  });

  test("tell the current value: the newest, and of equal dates the later written", () => {
    const records = [
      record("Site", "A", 2),
      record("Site", "B", 2, "Bob"),
      record("Site", "C", 1),
      record("Other", "D"),
    ];
    // Reversed before a stable sort, the list gives B and A for day 2, then D and C for day 1, and
    // last the A whose date can't be read.
    expect(
      newestFirst([{ ...records[0], date: "x" }, ...records])
        .map(({ value }) => value)
        .join(""),
    ).toBe("BADCA");
    expect([...currentStatusValues(records)]).toEqual([
      ["Site", "B"],
      ["Other", "D"],
    ]);
    // The newest record is "None", so the set has no value at all; the older B must not come back.
    expect(currentStatusValues([...records, record("Site", "None", 3)]).has("Site")).toBe(false);
  });

  test("grow only by changes, and never past what is read", () => {
    const records = [record("Site", "A", 1), record("Site", "B", 2, "Bob")];
    // The very same array has to come back, because chooseStatus compares by identity to skip the
    // write.
    expect(appendStatusRecord(records, record("Site", "B", 3, "Bob"))).toBe(records);
    // Ann's own last value is A, so her B is recorded although Bob already made it the current
    // one.
    expect(appendStatusRecord(records, record("Site", "B", 3))).toHaveLength(3);
    // Ann takes back what Bob made of her choice.
    expect(currentStatusValues(appendStatusRecord(records, record("Site", "A", 3))).get("Site")).toBe("A");
    // With 500 records the list is full. "kept" is the oldest, but the only one of its set, so the
    // Site record "0" has to make room instead.
    const full = [
      record("Other", "kept", 1),
      ...Array.from({ length: 499 }, (_, place) => record("Site", `${place}`, 2)),
    ];
    // Reading back applies the limit of 500: had the list grown to 501, "last" at its end would be
    // lost.
    const next = readStatusRecords(appendStatusRecord(full, record("Site", "last", 3)));
    expect([...currentStatusValues(next)]).toEqual([
      ["Site", "last"],
      ["Other", "kept"],
    ]);
  });
});

test("pills show Review first, from the markup's own status", () => {
  const records = [
    record("Review", "Rejected"),
    record("Site", "Snag"),
    record("Marked", "Marked"),
    record("Gone", "ok"),
  ];
  // The Review record saying "Rejected" is ignored in favour of the markup's own "open", and the
  // hidden Marked set shows no pill. Gone is in no known set, so its id serves as its name; it
  // precedes Site because it was written later on the same date.
  expect(statusPills("open", records, sets)).toEqual([
    { set: "Review", setName: "Review", value: "None", tone: "none" },
    { set: "Gone", setName: "Gone", value: "ok", tone: "completed" },
    { set: "Site", setName: "Site check", value: "Snag", tone: "rejected" },
  ]);
  expect(customStatuses(records, sets).map(({ set }) => set)).toEqual(["Gone", "Site"]);
  expect(currentStatusMap("accepted", records).get("Review")).toBe("Accepted");
  expect(["ACCEPTED", "None", "Snag"].map(reviewStatusId)).toEqual(["accepted", "open", "open"]);
});

// "Done" has no tone in Review, where only the set's own values count, though the same word means
// completed in other sets.
test.each([
  ["Review", "Completed", "completed"],
  ["Review", "Done", "none"],
  ["Site", "None", "none"],
  ["Site", "OK", "completed"],
  ["Site", "Failed", "rejected"],
  ["a", "b", "c3"], // ("a" * 31 + "/") * 31 + "b" = 94772, and 94772 modulo 6 is 2.
])("the tone of %s: %s is %s", (set, value, tone) => expect(statusTone(set, value)).toBe(tone));

test("choosing a status writes it to the markup and tells a live review", () => {
  const store = new AnnotationStore();
  const box = { x1: 0, y1: 0, x2: 1, y2: 1 };
  const id = "a";
  store.add(createAnnotation("square", { id, page: 0, box, rotation: 0 }));
  const sources: unknown[] = [];
  // Listening starts after the markup is added, so only the changes made by chooseStatus are
  // collected.
  store.events.on("change", ({ origin, source }) => sources.push([origin, source]));
  const writing = { store, author: "Ann", setReviewStatus: vi.fn(), shareStatus: vi.fn() };
  // The second "Snag" repeats Ann's current value and writes nothing. "None" is added as a record
  // of its own, so the history ends with two entries.
  for (const value of ["Snag", "Snag", "None"]) chooseStatus(id, "Site", value, writing);
  // No markup has this id, so nothing is written or shared.
  chooseStatus("gone", "Site", "Snag", writing);
  // Review goes to setReviewStatus alone: no record is added, and shareStatus isn't called.
  chooseStatus(id, "Review", "Accepted", writing);
  expect(store.get(id)?.data[statusRecordsKey]).toMatchObject([
    { model: "Site", value: "Snag", author: "Ann" },
    { value: "None" },
  ]);
  expect(sources).toEqual([
    ["user", "status"],
    ["user", "status"],
  ]);
  expect(writing.shareStatus.mock.calls).toEqual([
    [id, "Site", "Snag"],
    [id, "Site", "None"],
  ]);
  expect(writing.setReviewStatus.mock.calls).toEqual([[id, "accepted"]]);
});
