/*
 * Checks stamps from the writing of dates up to the stored list of custom ones. The first tests
 * call plain functions with fixed times, so their results don't hang on the day of the run. The
 * tests of the custom list put a map in place of localStorage and load the modules anew, so that a
 * new list can know only what an earlier one stored. Such tests must import the list after the
 * reset, not at the top.
 */
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY } from "@quorvel/annotations/model/dataKeys";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { builtInStamps, unsignedSealStamp } from "./builtInStamps";
import { dateLocale } from "./dateLocale";
import { formatDatePattern, stampDateText, stampTimeText } from "./datePatterns";
import { cleanStamp, type DynamicStamp, fillDynamicStamp, restatusStamp, stampedAnew, stampSize } from "./dynamicStamp";
import { readStampFile, writeStampFile } from "./stampFile";

/**
 * Months count from 0, so this is 22 November. A day above 12 shows up a swapped day and month,
 * and hour 13 tells the two clocks apart.
 */
const now = new Date(2026, 10, 22, 13, 34);
/**
 * Five past midnight is hour 0 on the 24-hour clock but 12 on the other.
 */
const midnight = new Date(2026, 0, 2, 0, 5);

// Text in brackets is written as it stands, and a bracket that never closes stays. In "Mo" the M
// gives 11 and the o, being no field, is kept.
test.each([
  ["DD/MM/YYYY", now, "22/11/2026"],
  ["YYYYMMDD", now, "20261122"],
  ["dddd D MMMM YY", now, "Sunday 22 November 26"],
  ["ddd, MMM", now, "Sun, Nov"],
  ["[Week] D [", now, "Week 22 ["],
  ["Mo", now, "11o"],
  ["h:mm A", now, "1:34 PM"],
  ["hh:m a (HH H)", midnight, "12:5 am (00 0)"],
])("writes a time by the pattern %s", (pattern, time, text) => expect(formatDatePattern(time, pattern)).toBe(text));

test("writes a time without a pattern as the locale does", () => {
  expect([stampDateText(now, "", "en-GB"), stampDateText(now, "", "en-US")]).toEqual(["22/11/2026", "11/22/2026"]);
  const clocks = (["auto", "12", "24"] as const).map((clock) => stampTimeText(midnight, "", "en-US", clock));
  // Some versions of the locale data put a narrow no-break space before AM, so any white space is
  // made a plain one before comparing.
  expect(clocks.map((text) => text.replace(/\s/g, " "))).toEqual(["12:05 AM", "12:05 AM", "00:05"]);
  // Intl throws a RangeError for this malformed tag, so these two lines pass only if the functions
  // cope with it. Without a pattern the order of the parts is open, hence just the year is looked
  // for.
  expect(stampTimeText(now, "HH", "en-US@posix")).toBe("13");
  expect(stampDateText(now, "", "en-US@posix")).toContain("2026");
});

// American English in a London time zone gives British dates, while in New York it stays. An empty
// language is passed over for the next one, and no language or a malformed one gives undefined.
test.each([
  [["en-US", "de"], "Europe/London", "en-GB"],
  [["en-US"], "America/New_York", "en-US"],
  [["", "de"], "Europe/London", "de"],
  [[], "Europe/London", undefined],
  [["en-US@posix"], "Europe/Berlin", undefined],
])("with the languages %j in %s shows dates as %s", (languages, timeZone, locale) => {
  vi.stubGlobal("navigator", { languages });
  // The spy sits on the prototype because the formatter is created inside the tested function, out
  // of the test's reach.
  vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue({ timeZone } as never);
  expect(dateLocale()).toBe(locale);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

describe("a placed stamp", () => {
  // The name has outer white space, angle brackets and a line break, so that the filled stamp
  // shows it cleaned to "Ann Lee".
  const context = { now, locale: "en-GB", clock: "24", name: " Ann <Lee>\n", page: 3 } as const;
  const stamp = (template: string, status = "Checked") => cleanStamp({ label: "Site", template, status })!;

  test("is filled in, kept and read back", () => {
    // Picked by its place: the expected template, status and frame belong to the sixth built-in
    // stamp, so a change of their order breaks this test.
    const filled = fillDynamicStamp(builtInStamps[5], context);
    const [name, date, time] = ["Ann Lee", "22/11/2026", "13:34"];
    expect(filled).toEqual({
      template: "{status}\nBy {name}\n{datetime}",
      status: "For comment",
      lines: ["For comment", "By Ann Lee", "22/11/2026 13:34"],
      frame: "double",
      values: { name, date, time, datetime: `${date} ${time}`, page: "3" },
    });
    expect(readDynamicStamp({ [DYNAMIC_STAMP_KEY]: filled })).toEqual(filled);
    const later = { ...context, now: new Date(2026, 10, 23, 9, 5), name: "Otto" };
    const rejected = ["Rejected", "By Otto", "23/11/2026 09:05"];
    // A new status also brings the name and time of the new context, and the spaces around it are
    // trimmed.
    expect(restatusStamp(filled, " Rejected ", later).lines).toEqual(rejected);
    // The format given here changes just the date half of {datetime}; the time keeps its form.
    expect(restatusStamp(filled, "Rejected", later, { dateFormat: "YYYY" }).lines[2]).toBe("2026 09:05");
    const again = ["For comment", "By Otto", "23/11/2026 09:05"];
    expect(stampedAnew(filled, { ...later, page: 4 })).toMatchObject({ lines: again, values: { page: "4" } });
    // A blank or unchanged status gives back the very same object, so the old name and time stay.
    for (const same of [" ", "For comment"]) expect(restatusStamp(filled, same, later)).toBe(filled);
  });

  // Blank lines go, and they don't count towards the limit of eight: the last template loses its
  // empty line and then the 9. Field names are case-sensitive, and an unknown one stays as typed.
  // {constructor} is there because a plain object inherits a member of that name, which must not
  // be taken for a value.
  test.each([
    ["{status}\r\n\n{other} {Name} {constructor}", "Fixed", ["Fixed", "{other} {Name} {constructor}"]],
    ["{name}{name}", "", ["Ann LeeAnn Lee"]],
    ["1\n2\n3\n\n4\n5\n6\n7\n8\n9", "", ["1", "2", "3", "4", "5", "6", "7", "8"]],
  ])("of the template %j shows its lines", (template, status, lines) => {
    expect(fillDynamicStamp(stamp(template), context, status).lines).toEqual(lines);
  });

  test("always shows a status", () => {
    const nameless = { ...context, name: "" };
    // With an empty name no line is left, so the status steps in. A blank status given for the
    // filling falls back to the stamp's own, and if that is empty too, to "Approved".
    expect(fillDynamicStamp(stamp("{name}"), nameless).lines).toEqual(["Checked"]);
    expect(fillDynamicStamp(stamp("{name}"), nameless, "  ").lines).toEqual(["Checked"]);
    expect(fillDynamicStamp({ ...stamp("{name}"), status: "" }, nameless, "  ").lines).toEqual(["Approved"]);
  });

  test("has room for its lines", () => {
    expect(stampSize(stamp("A"))).toEqual({ width: 130, height: 36 });
    // Both fields are measured as 16 characters, so with the space the line has 33, which gives
    // 204.6 + 28 = 232.6. The empty line and the short {x} don't matter to the width.
    expect(stampSize(stamp("{datetime} {date}\n\n{x}")).width).toBeCloseTo(6.2 * 33 + 28);
    // At the same rate 90 characters would need 586, so this shows the upper bound of 300.
    expect(stampSize(stamp(`${"x".repeat(90)}\n2\n3`))).toEqual({ width: 300, height: 57 });
  });
});

test("cleans a stamp from outside", () => {
  const stored = {
    label: " Site\tvisit ",
    template: "a\n<b>",
    colour: "#ABCDEF",
    frame: "thick",
    dateFormat: " ",
    timeFormat: "HH",
  };
  // Angle brackets are removed but the letter between them stays. The missing status is taken from
  // the label, an unknown frame becomes "single", and a blank date format is dropped.
  expect(cleanStamp(stored, "c-1")).toEqual({
    id: "c-1",
    label: "Site visit",
    template: "a\nb",
    status: "Site visit",
    colour: "#abcdef",
    frame: "single",
    builtin: false,
    timeFormat: "HH",
  });
  // Data from outside can't make itself a built-in stamp, and a colour name gives way to the
  // default colour.
  expect(cleanStamp({ ...stored, colour: "red", builtin: true, seal: true })).toMatchObject({
    colour: "#0f67e0",
    builtin: false,
  });
  // The arrow function matters: cleanStamp takes an id as its second argument, and a bare map
  // would hand it the index.
  expect([null, [], { label: "a" }, { label: " ", template: "a" }].map((value) => cleanStamp(value))).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

describe("a stamp file", () => {
  test("carries the custom stamps", () => {
    const stamp = cleanStamp({ label: "Site", template: "{status}\n{date}", dateFormat: "D MMM" })!;
    // The first two are built in and must not reach the file.
    const text = writeStampFile([builtInStamps[0], unsignedSealStamp, stamp]);
    expect(text).toBe(`{
  "format": "quorvel-stamps",
  "version": 1,
  "stamps": [
    {
      "label": "Site",
      "template": "{status}\\n{date}",
      "status": "Site",
      "colour": "#0f67e0",
      "frame": "single",
      "dateFormat": "D MMM"
    }
  ]
}`);
    const read = readStampFile(text);
    const stamps = read.ok ? read.stamps : [];
    // The file carries no id, so the stamp gets a new one when read, and the comparison has to
    // borrow it.
    expect(stamps).toEqual([{ ...stamp, id: stamps[0].id }]);
    expect(stamps[0].id).toMatch(/^c-[0-9a-z]+$/);
  });

  test("is read up to its limits", () => {
    const valid = Array.from({ length: 120 }, (_, place) => ({ label: `S${place}`, template: "x" }));
    // Of 121 entries the empty one is unusable and 100 of the other 120 are kept, which leaves 21
    // skipped.
    expect(readStampFile(JSON.stringify({ stamps: [{}, ...valid] }))).toMatchObject({ ok: true, skipped: 21 });
    expect(["{", "[]", "null", '{"stamps":{}}'].map(readStampFile)).toEqual(
      Array(4).fill({ ok: false, reason: "That is not a stamp file." }),
    );
    const reason = "That file is too large for a stamp file (256 KB at most).";
    // Each é is one unit in the string but two bytes in UTF-8. The text is 131,074 units long, yet
    // 262,146 bytes with its quotes, two over 256 KB, so only the count of bytes can refuse it.
    expect(readStampFile(`"${"é".repeat(131_072)}"`)).toEqual({ ok: false, reason });
  });
});

describe("the custom stamps", () => {
  const stored = new Map<string, string>();
  const fields = { label: "Site Visit", template: "x", status: "", colour: "", frame: "none" } as const;

  /** The list as a newly opened page has it. */
  async function freshList() {
    // Without the reset the import would return the module already loaded, with its list in
    // memory.
    vi.resetModules();
    return import("./customStamps");
  }

  beforeEach(() => {
    stored.clear();
    vi.stubGlobal("localStorage", {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
    });
    // Vitest runs a function returned from beforeEach as the clean-up after the test.
    return () => vi.unstubAllGlobals();
  });

  test("are added, replaced, merged and deleted, each time stored and told", async () => {
    const list = await freshList();
    const heard = vi.fn();
    const stop = list.onCustomStampsChange(heard);
    const first = list.putCustomStamp(fields)!;
    const second = list.putCustomStamp({ ...fields, label: "Other" })!;
    expect(list.putCustomStamp({ ...fields, label: " " })).toBeNull();
    const changed = list.putCustomStamp({ ...first, template: "y" });
    expect(list.customStamps()).toEqual([changed, second]);
    // The first one matches "Site Visit" but for case, so it replaces that stamp and takes over
    // its id and place; the second is new.
    const merged = [
      { ...second, id: "new", label: "site visit" },
      { ...second, id: "third", label: "Third" },
    ];
    expect(list.mergeCustomStamps(merged)).toBe(2);
    expect(list.customStamps().map(({ id, label }) => [id, label])).toEqual([
      [first.id, "site visit"],
      [second.id, "Other"],
      ["third", "Third"],
    ]);
    list.deleteCustomStamp(second.id);
    // Three puts, one merge and one deletion. The refused put is silent, and a merge of two stamps
    // tells once.
    expect(heard).toHaveBeenCalledTimes(5);
    stop();
    expect((await freshList()).customStamps()).toEqual(list.customStamps());
  });

  test("are a hundred at most", async () => {
    const list = await freshList();
    const stamps = Array.from(
      { length: 99 },
      (_, place): DynamicStamp => ({ ...builtInStamps[0], id: `s${place}`, label: `S${place}` }),
    );
    list.saveCustomStamps(stamps);
    // With 99 stamps stored, "a" takes the last place, "b" finds none, and "s5" replaces "S5"
    // without needing one: two are taken in.
    const more = ["a", "b", "s5"].map((label) => ({ ...builtInStamps[0], id: label, label }));
    expect(list.mergeCustomStamps(more)).toBe(2);
    expect(list.putCustomStamp(fields)).toBeNull();
    // A full list still accepts a stamp whose id it already has.
    expect(list.putCustomStamp({ ...fields, id: "s98" })).toMatchObject({ id: "s98" });
  });

  test("are found again by their status when they have the template of many", async () => {
    const { template } = builtInStamps[0]!;
    const own = (await freshList()).putCustomStamp({ ...fields, template, status: "Seen", dateFormat: "D MMM YYYY" });
    // Imported with no reset in between, so that it shares the list that has just been changed.
    const { definitionOf } = await import("./builtInStamps");
    expect(definitionOf({ template, status: "Seen" })).toEqual(own);
    expect(definitionOf({ template, status: "Unknown" })).toEqual(builtInStamps[0]);
  });

  test("are cleaned when read, and none when unreadable", async () => {
    // The entry without a template is dropped. The one with a number as its id is kept.
    stored.set(
      "quorvel.customStamps47",
      JSON.stringify([{ ...fields, id: "c-1" }, { label: "x" }, { ...fields, id: 5 }]),
    );
    expect((await freshList()).customStamps()).toMatchObject([{ id: "c-1", status: "Site Visit" }, { frame: "none" }]);
    stored.set("quorvel.customStamps47", "{");
    expect((await freshList()).customStamps()).toEqual([]);
  });

  test("are chosen by name, as the built-in ones are", async () => {
    stored.set("quorvel.customStamps47", JSON.stringify([{ ...fields, id: "c-1" }]));
    // The list has to be loaded after the storage is filled.
    vi.resetModules();
    const { stampById } = await import("./builtInStamps");
    const choices = [
      "dynamic:builtin-for-comment",
      "dynamic:builtin-unsigned-seal",
      "dynamic:c-1",
      "dynamic:x",
      "Approved",
    ];
    const found = choices.map((choice) => stampById(choice)?.label);
    expect(found).toEqual(["For comment", "Unsigned seal", "Site Visit", undefined, undefined]);
  });
});
