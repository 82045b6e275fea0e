/*
 * Checks the numbering of count markers: how a number is written, which one comes next, how stored
 * counters are cleaned, and how numbers close up or open again when markers go and return. A
 * counter passes from call to call: takeNumber gives a value and a new counter, recordPlaced notes
 * the marker that got it, and the renumbering functions return a further counter with the texts to
 * change. Most tests build their counter with countedOn and compare it in the short form of
 * valuesOf, such as "a1 b2".
 */
import { describe, expect, test } from "vitest";
import {
  countNumberText,
  defaultNumbering,
  type NumberingCounter,
  type NumberingSettings,
  numberingAfterPageMove,
  peekNumberText,
  readCounter,
  readNumbering,
  recordPlaced,
  restartedCounter,
  takeNumber,
} from "./numbering";
import { adoptExistingNumbers, renumberAfterInsert, renumberAfterRemoval } from "./renumbering";

function numbering(settings: Partial<NumberingSettings> = {}): NumberingSettings {
  return { ...defaultNumbering, ...settings };
}

/** A counter that has placed one marker on each of the pages, named a, b, c ... */
function countedOn(settings: NumberingSettings, pages: readonly number[]): NumberingCounter {
  // Each round goes on from the counter of the round before, and the marker is recorded with the
  // value that was taken for it. Letters come from the index, with 97 as "a". `pages` must not be
  // empty, or null would be returned.
  let counter: NumberingCounter | null = null;
  pages.forEach((page, index) => {
    const taken = takeNumber(settings, counter, "plan.pdf", page);
    counter = recordPlaced(taken.counter, [String.fromCharCode(97 + index)], page, taken.value);
  });
  return counter!;
}

/**
 * Writes the first id and the value of each marker in the order of the list, which is not always
 * the order of the numbers.
 */
const valuesOf = ({ placed = [] }: NumberingCounter) => placed.map(({ ids, value }) => `${ids[0]}${value}`).join(" ");

// Padding counts the digits alone, so -7 becomes "-007" after the prefix. Letters go on like sheet
// columns: 26 single ones and 676 pairs make 702, so 703 is "aaa". Zero has no letter and 4000 no
// Roman numeral here, so both are written in digits. The style "None" leaves just prefix and
// suffix.
test.each<[Partial<NumberingSettings>, number, string]>([
  [{ digits: 3, prefix: "D-" }, 7, "D-007"],
  [{ digits: 3, prefix: "D-" }, -7, "D--007"],
  [{ style: "LetterBig" }, 26, "Z"],
  [{ style: "LetterBig" }, 28, "AB"],
  [{ style: "LetterSmall" }, 703, "aaa"],
  [{ style: "LetterBig" }, 0, "0"],
  [{ style: "RomanBig" }, 1994, "MCMXCIV"],
  [{ style: "RomanSmall" }, 4000, "4000"],
  [{ style: "None", prefix: "Door", suffix: "!" }, 5, "Door!"],
])("%o writes %d as %s", (settings, value, text) => expect(countNumberText(numbering(settings), value)).toBe(text));

test("cleans stored settings and counters", () => {
  expect(readNumbering({})).toEqual(defaultNumbering);
  expect(readNumbering("D-")).toBeNull();
  // Numbers in text are read, too large ones are brought down to the limit, an unknown style falls
  // back to the default and control characters are taken out of the prefix.
  const dirty = { start: "-12", increment: 5000, digits: 9, style: "Greek", prefix: "A\u0007-", renumber: true };
  expect(readNumbering(dirty)).toEqual(numbering({ start: -12, increment: 1000, digits: 6, prefix: "A-" }));
  // An increment below 1, a start that is no number and a switch that is no boolean each give way
  // to the default.
  expect(readNumbering({ increment: 0.2, start: Number.NaN, enabled: 0 })).toEqual(defaultNumbering);

  const placed = [{ ids: ["a", 5, "b\n"], page: 0, value: 3 }, { ids: [], page: 0, value: 4 }, null];
  // The next number is held to a million, the page key "x" is dropped, and ids that are no text or
  // hold a control character go. An entry without any id left is dropped whole.
  expect(readCounter({ doc: "x", next: 2e9, pages: { 3: "7", x: 1 }, placed })).toEqual({
    doc: "x",
    next: 1_000_000,
    pages: { 3: 7 },
    placed: [{ ids: ["a"], page: 0, value: 3 }],
  });
});

test("counts by page or through the drawing, and afresh in another one", () => {
  const byPage = numbering({ reset: "Page" });
  expect(valuesOf(countedOn(byPage, [1, 1, 2]))).toBe("a1 b2 c1");
  const counter = countedOn(numbering(), [1, 1, 2]);
  expect(valuesOf(counter)).toBe("a1 b2 c3");
  expect(peekNumberText(numbering(), counter, "plan.pdf", 0)).toBe("4");
  // A counter made in another drawing doesn't count here, so numbering begins at 1 again.
  expect(peekNumberText(numbering(), counter, "other.pdf", 0)).toBe("1");
});

test("numbers that stand on the drawing are passed over, unless the person began anew", () => {
  const settings = numbering({ prefix: "S-", digits: 2 });
  // Each entry is a text and the page it was looked for on, with null for the whole drawing. "S-01
  // 3" therefore matters only when counting by page.
  const standing = new Set(["S-01 null", "S-02 null", "S-04 null", "S-01 3"]);
  const standsThere = (text: string, page: number | null) => standing.has(`${text} ${page}`);
  const used = countedOn(settings, [0, 0]);
  const texts: string[] = [];
  let counter: NumberingCounter = used;
  for (let count = 0; count < 3; count++) {
    // The counter comes from plan.pdf, so other.pdf begins at 1. There 1 and 2 are passed over for
    // 3, then 4 for 5, and 6 is free.
    const taken = takeNumber(settings, counter, "other.pdf", 0, standsThere);
    texts.push(taken.text);
    counter = taken.counter;
  }
  expect(texts).toEqual(["S-03", "S-05", "S-06"]);
  // Goes through readCounter as a stored counter would, so the fresh start has to survive storing.
  // After it S-01 is given although it stands on the drawing.
  const restarted = readCounter(restartedCounter(settings, "other.pdf"));
  expect(peekNumberText(settings, restarted, "other.pdf", 0, standsThere)).toBe("S-01");
  const byPage = { ...settings, reset: "Page" as const };
  // On page 0 no S-01 stands, but on page 3 one does, so counting there begins at S-02.
  expect([0, 3].map((page) => peekNumberText(byPage, null, "", page, standsThere))).toEqual(["S-01", "S-02"]);
});

test("goes with its pages when others come before them", () => {
  const byPage = numbering({ reset: "Page" });
  // The list gives the new place of each old page: page 0 is gone, 1 becomes 4 and 2 becomes 5.
  // Markers and counts move along, so page 4 goes on at 3 and page 5 at 2, while page 1 is new and
  // begins at 1.
  const moved = numberingAfterPageMove(countedOn(byPage, [0, 1, 1, 2]), [null, 4, 5]);
  expect(moved.placed?.map(({ page }) => page)).toEqual([4, 4, 5]);
  expect([1, 4, 5].map((page) => peekNumberText(byPage, moved, "plan.pdf", page))).toEqual(["1", "3", "2"]);
});

test("goes on counting after a drawing with a long name was stored", () => {
  // The name has 254 characters. If reading the counter shortened it and the comparison didn't,
  // the drawing would look like another one and counting would begin again at 1.
  const name = `${"long ".repeat(50)}.pdf`;
  const { counter } = takeNumber(numbering(), null, name, 0);
  expect(peekNumberText(numbering(), readCounter(counter), name, 0)).toBe("2");
});

describe("closing up", () => {
  test("a removed marker's number goes to the next one, and comes back with it", () => {
    const settings = numbering({ prefix: "D-" });
    const counter = countedOn(settings, [0, 0, 0]);
    // An id that the counter doesn't know is passed over without upsetting the rest.
    const removal = renumberAfterRemoval(settings, counter, ["b", "unknown"]);
    expect(valuesOf(removal.counter)).toBe("a1 c2");
    expect(removal.counter.next).toBe(3);
    // Only markers whose number moved are listed, so "a" is missing.
    expect(removal.changes).toEqual([{ ids: ["c"], text: "D-2" }]);

    const back = renumberAfterInsert(settings, removal.counter, removal.removed);
    // The returned marker takes 2 again and pushes "c" up to 3. It joins the end of the list, so
    // the list follows the order of placing and not the numbers.
    expect(valuesOf(back.counter)).toBe("a1 c3 b2");
    expect(back.counter.next).toBe(4);
    expect(back.changes).toEqual([
      { ids: ["b"], text: "D-2" },
      { ids: ["c"], text: "D-3" },
    ]);
    // Putting back markers that are already there must change nothing, or a repeated redo would
    // push the numbers up twice.
    expect(renumberAfterInsert(settings, back.counter, removal.removed).changes).toEqual([]);
  });

  test("each page closes up on its own", () => {
    const settings = numbering({ reset: "Page" });
    const { counter, changes } = renumberAfterRemoval(settings, countedOn(settings, [1, 1, 2, 2, 3]), ["a", "c"]);
    // "b" and "d" move to 1 on their own pages. "e" is alone on page 3 and already has 1, so it is
    // not among the changes.
    expect(valuesOf(counter)).toBe("b1 d1 e1");
    expect(counter.pages).toEqual({ 1: 2, 2: 2, 3: 2 });
    expect(changes.map(({ ids }) => ids[0])).toEqual(["b", "d"]);
  });

  test.each<[Partial<NumberingSettings>, string[]]>([
    [{}, ["a", "b", "d"]],
    [{ start: 5, increment: -2 }, ["b", "c", "e"]],
    [{ reset: "Page" }, ["a", "d", "e"]],
  ])("several markers come back to their numbers (%o, %j)", (changes, ids) => {
    const settings = numbering(changes);
    const counter = countedOn(settings, [0, 0, 0, 1, 1]);
    const removal = renumberAfterRemoval(settings, counter, ids);
    // Put back in reverse, to show that the order in which they return doesn't matter.
    const back = renumberAfterInsert(settings, removal.counter, removal.removed.toReversed());
    // Sorted because returned markers stand at the end of the list. The original counter needs no
    // sorting, as its letters already run from a to e.
    expect(valuesOf(back.counter).split(" ").sort()).toEqual(valuesOf(counter).split(" "));
    // Apart from the list, the counter has to be just as before, including the next number and the
    // counts by page.
    expect({ ...back.counter, placed: [] }).toEqual({ ...counter, placed: [] });
  });

  test("leaves numbers alone when told to", () => {
    const settings = numbering({ renumber: false });
    const removal = renumberAfterRemoval(settings, countedOn(settings, [0, 0, 0]), ["a"]);
    // The gap at 1 stays and the next number is still 4. When "a" returns it takes its old number,
    // and no other marker has to give way.
    expect(valuesOf(removal.counter)).toBe("b2 c3");
    expect(removal.counter.next).toBe(4);
    const back = renumberAfterInsert(settings, removal.counter, removal.removed);
    expect(valuesOf(back.counter)).toBe("b2 c3 a1");
    expect(back.changes).toEqual([]);
  });

  test("falling numbers order the other way round", () => {
    const settings = numbering({ start: 10, increment: -1 });
    const counter = {
      doc: "",
      next: 6,
      pages: {},
      placed: [10, 9, 7].map((value) => ({ ids: [`m${value}`], page: 0, value })),
    };
    // Between 9 and 7 the place of 8 is free, so nobody moves and the next number stays 6. With
    // falling numbers the later marker has the smaller one.
    const { counter: closed } = renumberAfterInsert(settings, counter, [{ ids: ["new"], page: 0, value: 8 }]);
    expect(valuesOf(closed)).toBe("m1010 m99 m77 new8");
    expect(closed.next).toBe(6);
  });

  test("numbers given to markers that are no longer listed stay theirs", () => {
    const placed = Array.from({ length: 2500 }, (_, index) => ({ ids: [`m${index + 1}`], page: 0, value: index + 1 }));
    // Going through readCounter is what shortens the list, so some of the 2500 markers have a
    // number that the counter no longer lists. Their numbers must still be reckoned with.
    const counter = readCounter({ doc: "", next: 2501, pages: {}, placed })!;
    const { counter: closed, changes } = renumberAfterRemoval(numbering(), counter, ["m2499"]);
    // "m2500" moves down by one. Had the numbers been worked out from the length of the shortened
    // list, it would have got a far smaller one.
    expect(changes).toEqual([{ ids: ["m2500"], text: "2499" }]);
    expect(closed.next).toBe(2500);

    // Also once fewer markers are left than a list can hold.
    const gone = placed.slice(1500, 2100).map(({ ids }) => ids[0]);
    // Removes 600 markers, m1501 to m2100, so the next number falls from 2500 to 1900. The last
    // marker then has 1899, and taking it away too makes 1899 the next number without moving any
    // other.
    const few = renumberAfterRemoval(numbering(), closed, gone).counter;
    expect(renumberAfterRemoval(numbering(), few, ["m2500"])).toMatchObject({ counter: { next: 1899 }, changes: [] });
  });
});

describe("adopting", () => {
  const settings = numbering({ prefix: "D-", digits: 3 });
  // The next number is 5, so 1 to 4 count as issued, and 4 is already held by "d".
  const counter: NumberingCounter = { doc: "", next: 5, pages: {}, placed: [{ ids: ["d"], page: 0, value: 4 }] };
  const markup = (id: string, text: string, root = id) => ({ id, root, page: 0, text });

  test("finds the markers that carry issued numbers, unless two carry the same", () => {
    const drawing = [
      markup("a", "D-001", "shape"),
      markup("b", "D-002"),
      markup("b2", "D-002"),
      markup("c", "D-003"),
      markup("d2", "D-004"),
      markup("e", "D-005"),
    ];
    // The root's id comes first, then the marker's own. D-002 is on two markers and is left out,
    // D-004 already belongs to "d", and D-005 has not been issued yet. The result is in the order
    // of the numbers.
    expect(adoptExistingNumbers(settings, counter, drawing).placed).toEqual([
      { ids: ["shape", "a"], page: 0, value: 1 },
      { ids: ["c"], page: 0, value: 3 },
      { ids: ["d"], page: 0, value: 4 },
    ]);
    // With another numbering of the same prefix at hand nothing is adopted, and the very same
    // counter object comes back, not a copy.
    expect(adoptExistingNumbers(settings, counter, drawing, [numbering({ prefix: "D-" })])).toBe(counter);
  });

  test("looks on each page for that page's numbers", () => {
    const byPage = { ...settings, reset: "Page" as const };
    const drawing = [markup("a", "D-001"), { ...markup("b", "D-001"), page: 1 }, { ...markup("c", "D-002"), page: 1 }];
    // On both pages only 1 has been issued. D-001 on each page is therefore no double, and D-002
    // on page 1 is not adopted.
    const { placed } = adoptExistingNumbers(byPage, { doc: "", next: 1, pages: { 0: 2, 1: 2 } }, drawing);
    expect(placed?.map(({ ids, page }) => [ids[0], page])).toEqual([
      ["a", 0],
      ["b", 1],
    ]);
  });
});
