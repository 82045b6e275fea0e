/*
 * Exercises the CSV import from its smallest parts up to whole round trips. The first tables check
 * how `parseCsvText` parts records and cells, and how `unguardCell` takes off apostrophes. The
 * later tests mostly go through `plan`, which runs `importMarkupCsvById` over a few sample markups
 * and compares patches, cell values, counters or the message. The last groups feed in values as
 * spreadsheets rewrite them and files written by `markupListCsv`, where the main demand is that an
 * unedited cell never turns into a change.
 */
import { formatIsoDate } from "@app/model/custom-columns/columnText";
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";
import { markupListCsv } from "@app/model/measuring/csvExport";
import { csvLine, unguardCell } from "@quorvel/annotations/measuring/takeoff/csv";
import { describe, expect, test, vi } from "vitest";
import { parseCsvText } from "./csvText";
import { importMarkupCsvById, markupCsvMessage } from "./markupCsvImport";

/**
 * The tests spread their own fields over this one. It has no `columns`, so a custom cell only has
 * a present value where a test supplies it.
 */
const markup = {
  id: "a",
  kind: "note",
  subject: "Door",
  page: 1,
  author: "Ann",
  created: "2026-01-02T03:04:05.000Z",
  status: "open",
  layer: "Markups",
  color: "#d0312d",
  contents: "",
  replies: [],
  locked: false,
} as const;
/**
 * An intersection of what the import and the export each take, so that one sample can be written
 * out and read back.
 */
type Markup = Parameters<typeof importMarkupCsvById>[0][number] & Parameters<typeof markupListCsv>[0][number];

const columns: CustomColumn[] = [
  { id: "text", name: "Notes", type: "text" },
  { id: "rate", name: "Rate", type: "number" },
  { id: "done", name: "Done", type: "checkmark" },
  { id: "size", name: "Size", type: "choice", options: ["S", "M"] },
  { id: "due", name: "Due", type: "date" },
  { id: "cost", name: "Cost", type: "formula", formula: "{Rate} * 2" },
];

/**
 * Throws on a refusal, so callers can read the plan's fields at once. The drawing has 3 pages
 * here, which is why rows for page 4 or 9 are refused below.
 */
function plan(csv: string, markups: readonly Markup[] = [markup], { addNew = false, own = columns } = {}) {
  const made = importMarkupCsvById(markups, csv, own, { addNew, pageCount: 3 });
  if (!made.ok) throw new Error(made.reason);
  return made;
}

// Separators inside quotes don't count when the delimiter is chosen: `"a;b;c",d` is parted at its
// comma. The first row also loses its byte order mark and its blank line. A lone `\r` ends a
// record, an unclosed quote runs to the end of the text, and a record that holds just an empty
// cell is dropped even if that cell was quoted.
test.each([
  [
    '\ufeffa;b,c;"d;""\n"\r\n\r\n1;2;3',
    [
      ["a", "b,c", 'd;"\n'],
      ["1", "2", "3"],
    ],
  ],
  [
    '"a;b;c",d\r "f,""g""" h,',
    [
      ["a;b;c", "d"],
      [' f,"g" h', ""],
    ],
  ],
  // Inch marks open no quoted part.
  [
    'pipe 4";12;"2"" x 4"""\npipe 6"; 20;10\' 6"',
    [
      ['pipe 4"', "12", '2" x 4"'],
      ['pipe 6"', " 20", "10' 6\""],
    ],
  ],
  ["a\tb,c\td\n,\n", [["a", "b,c", "d"], [","]]],
  ['a,"b', [["a", "b"]]],
  ['\n""\n', []],
])("reads the cells of %j", (csv, records) => expect(parseCsvText(csv)).toEqual(records));

// An apostrophe goes only where it stands before something like a formula, so `'Door'` and `'tis`
// keep theirs. Guards may also stand inside a cell, after a semicolon or a line break: the last
// row loses two and keeps one.
test.each([
  ["'=A1", "=A1"],
  ["'\t+1", "\t+1"],
  ["'Door'", "'Door'"],
  ["a;'=A1\n'- 2 (b)\n'tis", "a;=A1\n- 2 (b)\n'tis"],
])("takes the guards from %j", (cell, text) => expect(unguardCell(cell)).toBe(text));

// A text that already begins with `'=A1` is the hard case: reading must take off the guard that
// writing added, but not the apostrophe that was the person's own.
test.each(["=A1", "'=A1", "''- 2 (b)", "'\n=1", "a;'=A1\n'- 2 (b)", "\t=", "'tis", "-5", "'-5"])(
  "%j comes back, apostrophes and all",
  (text) => {
    const [[cell]] = parseCsvText(csvLine([text]));
    expect(unguardCell(cell)).toBe(text);
  },
);

describe("edited files", () => {
  // What a new note holds when its row says nothing else. Expected rows spread their differences
  // over it.
  const note = { id: null, page: 1, subject: "Note", contents: "", status: "open", slot: 0 };

  // An empty Subject leaves the subject alone, while an empty Comment clears the text together
  // with its rich form. A record that ends early has no cell there at all, which changes nothing.
  // With semicolons, `1.234,50` is read as 1234.5 and `2,001` equals the 2.001 already there. Of
  // two new rows with the Id `z`, the second is refused.
  test.each<[string, object]>([
    ["Id,Subject\na,New", { patches: [{ id: "a", patch: { subject: "New" } }] }],
    ["Id,Subject\na, New \na,Newer", { patches: [{ id: "a", patch: { subject: "Newer" } }] }],
    [
      "Id,Subject,Comment\na,New\na,,Why?",
      { patches: [{ id: "a", patch: { subject: "New", contents: "Why?", richContents: null } }] },
    ],
    ["Id,Subject\na, ", { patches: [] }],
    ["Id,Comment\nb,", { patches: [{ id: "b", patch: { contents: "", richContents: null } }] }],
    ['Id,Comment\nb,"two\r\nlines"', { patches: [] }],
    // What a legend says follows the markups.
    ["Id,Comment\nlegend,3 ea", { patches: [], badCells: 0 }],
    ["Id,Status\na, ACCEPTED\nb,Approved", { patches: [{ id: "a", patch: { status: "accepted" } }], badCells: 1 }],
    ["Id,Comment\na,caf\ufffd", { patches: [], badCells: 1 }],
    [
      "Id,Done\na,Y\nb,0",
      {
        cells: [
          { id: "b", columnId: "done", value: false },
          { id: "a", columnId: "done", value: true },
        ],
      },
    ],
    ["Id,Rate,Due,Size\na,x,31/02/2026,L", { cells: [], badCells: 3 }],
    [
      "Id,Rate,Notes,Cost\nb,,'=A1,5",
      {
        cells: [
          { id: "b", columnId: "rate", value: null },
          { id: "b", columnId: "text", value: "=A1" },
        ],
      },
    ],
    [`Id,Rate,Due,Notes\nb,2.0010,${formatIsoDate("2026-03-05")},7`, { cells: [], badCells: 0 }],
    ["Id;Rate\na;1.234,50\nb;2,001", { cells: [{ id: "a", columnId: "rate", value: 1234.5 }], badCells: 0 }],
    ["Id,Subject\nlocked,New\nlocked,Newer\nforeign,Wall\nforeign,New", { patches: [], skipped: 2 }],
    [
      "Id,Subject,Page\nz,New,1\nz,Again,1\n,  New  ,1\ni d,,2",
      {
        newRows: [
          { ...note, id: "z", subject: "New" },
          { ...note, subject: "New", slot: 1 },
        ],
        newRefused: 2,
      },
    ],
    [
      'Id,Comment,Page,Status\n,"a\r\nb",3,completed\n,c,4,?\n,c,1.5,',
      { newRows: [{ ...note, page: 3, contents: "a\nb", status: "completed" }], newRefused: 2, badCells: 1 },
    ],
    ["Id,Subject\nz,New", { newRows: [], newRefused: 1, unmatched: 1 }],
  ])("%j", (csv, expected) => {
    // `b` stands before `a` on purpose: results come in the order of this list, not of the file.
    // Its values are ones that a file can spell differently without a change, such as 2.0010 for
    // 2.001 or 7 for `007`.
    const markups: Markup[] = [
      {
        ...markup,
        id: "b",
        contents: "two\nlines",
        columns: { rate: 2.001, done: true, due: "2026-03-05", text: "007" },
      },
      markup,
      { ...markup, id: "locked", locked: true },
      { ...markup, id: "foreign", subject: "Wall", notMine: true },
      { ...markup, id: "legend", kind: "stamp", subject: "Markup legend", contents: "2 ea" },
    ];
    // Each row names just the fields it is about, but an array it names must match in length, so
    // `patches: []` does prove that nothing was patched.
    expect(plan(csv, markups)).toMatchObject(expected);
  });

  // Headings are matched by case, so `id` does not stand in for `Id`.
  test("without an Id column are refused", () => {
    expect(importMarkupCsvById([markup], "id,Subject\na,New", columns, { addNew: false })).toEqual({
      ok: false,
      reason: "This CSV has no Id column. Export the markups first, edit that file, and import it back.",
    });
  });

  test("say where somebody typed in vain", () => {
    // The file below has two columns headed "Unit". Both records hold `m` in the first; only when
    // the last one differs from the custom value `pc` is "Unit" told, and then once.
    const own: CustomColumn[] = [...columns, { id: "unit", name: "Unit", type: "text" }];
    const read = (csv: string) => plan(csv, [{ ...markup, columns: { unit: "pc" } }], { own }).message;
    expect(read("Id,Unit,Layer,Unit\na,m,Markups,pc")).toBe("The CSV changes nothing.");
    expect(read("Id,Unit,Layer,Unit\na,m,Walls,box")).toBe(
      'The CSV changes nothing. What was changed under "Layer", "Unit" isn\'t read back.',
    );
  });

  // A rounded 85.96, the full value in scientific notation and an empty cell all pass as unchanged
  // for 85.958522. 86.1 is a real difference, so the message names the column.
  test.each([
    ["85.96", true],
    ["8.5958522E+01", true],
    ["", true],
    ["86.1", false],
    ["100", false],
  ])("say that what was measured isn't read back: %s", (cell, isSame) => {
    const measurement = { value: 85.958522, unit: "sq m", display: "85.96 sq m", scale: "1:100" };
    const { message } = plan(`Id,Measured value\na,${cell}`, [{ ...markup, measurement }]);
    const told = isSame ? "" : ' What was changed under "Measured value" isn\'t read back.';
    expect(message).toBe(`The CSV changes nothing.${told}`);
  });

  test("say what they did", () => {
    // One record for each outcome: `a` is updated, `z` has no markup but a valid page, `locked` is
    // left, and `y` asks for page 9 of 3. The cell that can't be read is the empty Status of `a`;
    // for a new row an empty Status just means open.
    const csv = "Id,Subject,Page,Status\na,New,1,\nz,New,1,\nlocked,New,1,None\ny,New,9,";
    const markups = [markup, { ...markup, id: "locked", locked: true }];
    const left = "1 markup is locked or another person's and was left. 1 cell could not be read and was left.";
    expect(plan(csv, markups).message).toBe(
      `Updated 1 markup from the CSV. 2 rows had no markup with that Id here. ${left}`,
    );
    const withNotes = plan(csv, markups, { addNew: true });
    const refused = "1 row could not be added (no page in this drawing, or nothing to show).";
    expect(withNotes.message).toBe(
      `Updated 1 markup from the CSV. Added 1 markup as a sticky note. ${refused} ${left}`,
    );
    // The engine may make fewer notes than were planned.
    expect(markupCsvMessage({ ...withNotes, changed: 0, skipped: 0, badCells: 0 }, true, 0)).toBe(
      `The CSV changes nothing. ${refused}`,
    );
    // Without an updated markup, "from the CSV" moves into the sentence about the added ones.
    expect(plan("Id,Subject,Page\ny,a,1\nz,b,1", [], { addNew: true }).message).toBe(
      "Added 2 markups from the CSV as sticky notes.",
    );
  });
});

/** As two spreadsheet programs saved them again. */
test.each([
  ...[
    ["1/2", "2-Jan"],
    ["12/25", "12/25/99"],
    ["Mar 3", "03/03/99"],
    ["3-4", "4-Mar"],
    ["May 2026", "May-26"],
  ],
  ...[
    ["12:30", "12:30:00 PM"],
    ["10%", "10.00%"],
    ["(5)", "-5"],
    ["€ 5", "5.00 €"],
    ["1E-7", "1.00E-07"],
  ],
  ...[
    ["0.30000000000000004", "0.3"],
    ["a\tb", "ab"],
    ["Größe 中文 💧", "Größe ?? ??"],
    ["007", "7"],
  ],
])("%j that a spreadsheet wrote as %j is no change, but what somebody typed is", (present, rewritten) => {
  // A date typed without a year gets the current one from a spreadsheet, so the clock must stand
  // in 2099 for `12/25` to match `12/25/99`.
  vi.useFakeTimers({ now: new Date(2099, 5, 1) });
  const change = (contents: string, cell: string) =>
    plan(`Id,Comment\n${markup.id},"${cell}"`, [{ ...markup, contents }]).changed;
  // The rewritten form must count as the same text, yet one more character after it must count as
  // an edit. Otherwise the tolerance would swallow real typing.
  expect(change(present, rewritten)).toBe(0);
  expect(change(present, `${rewritten}1`)).toBe(1);
  expect(change("1/2", "1/3")).toBe(1);
  // The reverse of the `007` row above: programs drop leading zeros but don't add them, so
  // somebody typed these.
  expect(change("7", "007")).toBe(1);
  vi.useRealTimers();
});

// These pairs can't be told apart from a rewriting for certain, so the drawing keeps its text and
// the cell is counted as unreadable instead of being silently ignored.
test.each([
  ["EUR 5", "5,00 €"],
  ["EUR 5", "5,00 ?"],
  ["€ 5", "5.00 "],
  ["1,234", "1.234"],
  ["1.234", "1234"],
  ["12,5", "12.5"],
])("%j that may have become %j in a spreadsheet with decimal commas is left, and told", (contents, cell) => {
  const read = (text: string) => plan(`Id;Comment\n${markup.id};"${text}"`, [{ ...markup, contents }]);
  expect(read(cell)).toMatchObject({ changed: 0, badCells: 1 });
  expect(read(contents)).toMatchObject({ changed: 0, badCells: 0 });
  // Another amount can't be a rewriting of the present text, so it goes through as a change.
  expect(read("6 €")).toMatchObject({ changed: 1, badCells: 0 });
});

test("a number with a decimal comma never becomes a thousand times as much", () => {
  const rated: Markup[] = [{ ...markup, columns: { rate: 1.234 } }];
  // In a file with semicolons, `1,234` equals the present 1.234. `1,567` and `1.567` might each
  // mean 1.567 or 1567, so both are left and counted.
  for (const [cell, badCells] of [
    ["1,234", 0],
    ["1,567", 1],
    ["1.567", 1],
  ] as const) {
    expect(plan(`Id;Rate\n${markup.id};${cell}`, rated)).toMatchObject({ changed: 0, badCells });
  }
  // With commas between the cells, the comma in the quoted number can only part thousands, so 1567
  // is taken.
  expect(plan(`Id,Rate\n${markup.id},"1,567"`, rated).cells).toMatchObject([{ value: 1567 }]);
});

test("what was changed in the drawing since the export stays, and people are told where they typed there in vain", () => {
  const before: Markup = { ...markup, contents: "Ask", columns: { text: "old", rate: 2 } };
  // Status, color, comment and both custom values differ from the time of the export. The file
  // still holds the old ones, and since nobody edited them they must not be put back.
  const after: Markup = { ...before, status: "rejected", color: "#00ff00", contents: "Done", columns: { text: "new" } };
  const csv = markupListCsv([before], columns, [], [], "");
  expect(plan(csv, [after]).message).toBe("The CSV changes nothing.");

  // Three edits: the subject, the comment and the rate, which is found by its neighbor `old`.
  const edited = csv.replace("Door", "Gate").replace("Ask", "Why?").replace(",old,2,", ",old,3,");
  // The drawing's comment went from "Ask" to "Done" meanwhile, so "Why?" is left and counted.
  // Subject and rate are as they were exported, so their edits apply.
  expect(plan(edited, [{ ...after, columns: before.columns }])).toMatchObject({
    patches: [{ id: "a", patch: { subject: "Gate" } }],
    cells: [{ columnId: "rate", value: 3 }],
    message: "Updated 1 markup from the CSV. 1 cell was left: the drawing has something newer there.",
  });
  expect(plan(edited, [before]).patches[0]!.patch).toMatchObject({ subject: "Gate", contents: "Why?" });
  // A file written by hand can't show what the status was at export. None is therefore applied
  // over "rejected", with a warning.
  expect(plan("Id,Status\na,None", [after]).message).toBe(
    "Updated 1 markup from the CSV. 1 status was set back to None: undo the import if the drawing's were newer.",
  );
});

describe("an export that nobody edited changes nothing", () => {
  // Each text goes into the subject, the comment and the custom columns of a markup of its own.
  // Among them are formula starts, real leading apostrophes, mixed line breaks, NUL, half a
  // surrogate pair, and words such as `None` and `TRUE` that could be taken for values.
  const awkward = [
    ...[
      "=1+1",
      "+5",
      "-5",
      "-5 m",
      "@SUM(A1)",
      "\t=1",
      "\r=1",
      "\n=1",
      "\r\nnote",
      "\nnote",
      "\0=1",
      "'=1",
      "''=1",
      "'-3",
      "'tis",
    ],
    ...["a\r\nb\rc\nd", 'x;=1+1;"=2"', "x;'=1+1", "- a\n- b (c)\n'- b (c)", 'say "no"', '"', "a,b;c\td", "\ufeffa"],
    ...["  a  ", "   ", "", "\u00a0a", "a\0b", "half \ud83d", "💧", "None", "'\t'=1", " '=1", "a\n"],
    ...["007", "1,250", "TRUE"],
  ];
  // Headings need the same care as cells. `constructor`, like the id `__proto__` below, would be
  // found on a plain object even if nobody had put it there.
  const names = ["-Rate", "=1+1", "x;=1+1", 'a "b", c', "a\r\nb", "Revision", "Sheet", "Radius", "id", "constructor"];
  const own: CustomColumn[] = [
    ...names.map((name, place) => ({ id: `n${place}`, name, type: "text" as const })),
    { id: "quoted", name: "'+Rate", type: "text" },
    ...columns,
  ];
  const ids = ["=a", "'=b", " c ", "__proto__", "1e5", "d;e"];
  // The remainders spread status, locks, replies and typed values over the list, so that they meet
  // in many combinations.
  const markups: Markup[] = awkward.map((text, place) => ({
    ...markup,
    id: ids[place] ?? `id ${place}`,
    subject: text,
    contents: text,
    status: place % 2 ? "accepted" : "open",
    ...(place % 3 === 0 && { customStatus: [{ set: "s", setName: text, value: text }] }),
    locked: place % 5 === 0,
    ...(place % 7 === 0 && { notMine: true }),
    ...(place % 2 && {
      props: { members: [{ id: "m", kind: "text", subject: "", contents: text }] } as Markup["props"],
    }),
    columns: {
      ...Object.fromEntries(own.map(({ id }) => [id, text])),
      ...(place % 2 && {
        rate: [2.001, -0.001, 1e21, -5, 12345.678][place % 5],
        done: true,
        due: "2026-03-05",
        size: "M",
      }),
    },
  }));
  const written = markupListCsv(markups, own, [], ["A;1"], "Revision 12");
  // Encoding to UTF-8 and back does what saving to disk does: half a surrogate pair becomes
  // U+FFFD, which must not look like an edit.
  const saved = new TextDecoder().decode(new TextEncoder().encode(written));
  const cells = parseCsvText(saved);

  /** A program that parts cells at semicolons and wants no more quotes than it needs. */
  const rewritten = cells
    .map((record) => record.map((cell) => (/[;"\n\r]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell)).join(";"))
    .join("\n")
    .replaceAll("\0", "")
    .replaceAll(/\r\n?/g, "\n")
    .replaceAll(/(?<=;)(-?\d+)\.0(?=;)/g, "$1");

  test.each([
    ["as it was written", saved],
    ["as another program saved it again", `\ufeff${rewritten}`],
  ])("%s", (_, csv) => {
    const { patches, cells, message } = plan(csv, markups, { own });
    // The message is compared too, because a false change to a locked markup would show up there
    // and not in `patches`.
    expect({ patches, cells, message }).toEqual({ patches: [], cells: [], message: "The CSV changes nothing." });
  });

  test("and holds no formula for programs that expect other separators", () => {
    // Parts the text as a program would that knows semicolons, tabs and line breaks but no
    // quoting, then strips leading quotes and NULs. No part may then begin like a formula; a plain
    // `-5` is allowed.
    const starts = written.split(/[;\t\r\n]/).map((part) => part.replace(/^["\0]+/, ""));
    expect(starts.filter((start) => /^[=@]|^[+-].*[(*+]/.test(start))).toEqual([]);
  });
});
