/*
 * Pins down the small rules that the adapter relies on for markup looks, page maps, field scripts,
 * hidden widgets and the first paint. Each test calls the functions directly with hand-made data,
 * so no drawing is opened. One square serves as the unstamped starting point of the look and page
 * map tests. The paint test swaps the clock for a fake one and has to give the real one back.
 */
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { FieldCalculator, FormModel } from "@quorvel/forms/fields/model/formModel";
import { describe, expect, test, vi } from "vitest";
import { awaitFirstPaint } from "./awaitFirstPaint";
import { fieldCalculator, hidingFields, installFieldCalculators } from "./fieldCalculators";
import { hiddenWidgetsCss, onHiddenWidgetsChange, setHiddenWidgets } from "./hiddenWidgets";
import { looksAlike, ownLookStillValid, stampOwnLook } from "./ownLook";
import { checkInsertionMap, checkRemovalMap, splitByPageMap } from "./pageMaps";

const square = createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });

test.each([
  [{ author: "Ana", subject: "Door" }, true],
  [{ page: 3 }, true],
  [{ strokeWidth: 1.0001 }, true],
  [{ strokeWidth: 2 }, false],
  [{ contents: "other" }, false],
])("a markup changed by %j keeps its own look: %j", (change, isValid) => {
  // Stamped first and changed afterwards: author, subject, page and a stroke width off by 0.0001
  // leave the stamp valid, while a width of 2 or other contents do not.
  expect(ownLookStillValid({ ...stampOwnLook(square), ...change } as typeof square)).toBe(isValid);
  expect(looksAlike(square, { ...square, ...change } as typeof square)).toBe(isValid);
  expect(ownLookStillValid(updateAnnotation(square, change))).toBe(false); // it was never stamped
});

test("a look has the fingerprint that files hold of it, in whatever order its parts come", () => {
  // The coordinates are out of order and have more decimals than usual, yet the result must equal
  // the literal below. Another way of computing it would no longer recognise looks stamped in
  // files saved before.
  const box = { y2: 44.5, x1: 10.00049, y1: -0.0001, x2: 30 };
  const markup = createAnnotation("square", { id: "a", page: 0, box, rotation: 0, contents: 'A "box"\n' });
  expect(stampOwnLook(markup).data[MARKUP_DATA_KEYS.ownLook]).toBe("972331b387439ba0");
});

describe("page maps", () => {
  // The null in `oldToNew` is the removed second page; `newToOld` says that the page now second
  // was the third. In the next map the null stands in `newToOld` instead, for a page that had no
  // predecessor.
  const withoutSecond = { oldToNew: [0, null, 1], newToOld: [0, 2] };
  const withNewFirst = { oldToNew: [1, 2], newToOld: [null, 0, 1] };

  test("tell removals from insertions, and broken ones from both", () => {
    expect(checkRemovalMap(withoutSecond, 3)).toEqual([0, 2]);
    expect(checkInsertionMap(withoutSecond, 3)).toBeNull();
    expect(checkInsertionMap(withNewFirst, 2)).toEqual([null, 0, 1]);
    expect(checkRemovalMap(withNewFirst, 2)).toBeNull();
    // Both new pages claim old page 0, although old page 1 is said to be at 1. The map after it
    // keeps three old pages but lists only two new ones.
    expect(checkRemovalMap({ oldToNew: [0, 1], newToOld: [0, 0] }, 2)).toBeNull();
    expect(checkRemovalMap({ oldToNew: [0, 1, 2], newToOld: [0, 2] }, 3)).toBeNull();
  });

  test("move the markups of the pages", () => {
    const [first, second, third] = [0, 1, 2].map((page) => ({ ...square, id: `on ${page}`, page }));
    // The first markup stays on page 0, so it is in `kept` but not in `moved`; the third goes from
    // page 2 to 1 and is in both.
    const { doomed, moved, kept } = splitByPageMap([first, second, third], withoutSecond.oldToNew);
    expect(doomed).toEqual(["on 1"]);
    expect(moved).toEqual([{ ...third, page: 1 }]);
    expect(kept).toEqual([first, ...moved]);
  });
});

// A null is a calculation without a result, such as a division by zero. An undefined comes from
// the optional call, when a script yields no calculator: foreign calls, broken syntax, 30 nested
// brackets or a script of more than 2048 characters.
test.each([
  ['AFSimple_Calculate("SUM", new Array("a", "b"));', 12],
  ["AFSimple_Calculate('AVG', ['a', 'b'])", 6],
  ['AFSimple_Calculate("MAX", new Array("a", "unknown"))', 10],
  ['event.value = (this.getField("a").value - 4) * getField("b").value / 3;', 4],
  ['/** a + b **/ event.value = AFMakeNumber(getField("a").value) + AFMakeNumber(getField("b").value)', 12],
  ["event.value = -2 - -3", 1],
  ['event.value = getField("a").value / 0', null],
  ["event.value = app.alert(1)", undefined],
  ["event.value = (1", undefined],
  ["event.value = 1 2", undefined],
  [`event.value = ${"(".repeat(30)}1${")".repeat(30)}`, undefined],
  [`event.value = 1${" ".repeat(2048)}`, undefined],
])("the script %j gives %j", (script, value) => {
  // The space in " 2.0" must not matter: the sum is 10 + 2 = 12, the average 6, and (10 - 4) * 2 /
  // 3 gives 4.
  const fields: Record<string, string> = { a: "10", b: " 2.0" };
  expect(fieldCalculator(script)?.((name) => fields[name])).toBe(value);
});

test("a name stands for all fields below it, and for no field whose name only begins so", () => {
  // "Price" takes in "Price.1" and "Price.2", which makes 12. Matching by the bare beginning would
  // add "Prices" and give 112.
  const values: Record<string, string> = { total: "", "Price.1": "10", "Price.2": "2", Prices: "100" };
  const installed = new Map<string, FieldCalculator>();
  const C = [{ data: { JS: 'AFSimple_Calculate("SUM", new Array("Price"))' } }];
  installFieldCalculators({
    fields: Object.keys(values).map((name) => ({ name, actions: name === "total" ? { C } : {} })),
    setCalculator: (name: string, calculator: FieldCalculator) => installed.set(name, calculator),
    calculate: () => {},
  } as unknown as FormModel);
  expect(installed.get("total")?.((name) => values[name])).toBe(12);
});

// Only comparisons with the empty string, joined by `&&`, name fields. Another operator or a
// dangling `&&` gives null for the whole script, not a partial list.
test.each([
  ['event.target.hidden = (this.getField("N.1").value=="" && getField("N.2").value == "");', ["N.1", "N.2"]],
  ['event.target.hidden = (this.getField("N.1").value=="");', ["N.1"]],
  ['event.target.hidden = (this.getField("N.1").value=="" || true);', null],
  ['event.target.hidden = (getField("N.1").value=="" && );', null],
])("%j hides its field while these are empty: %j", (script, fields) => {
  expect(hidingFields(script)).toEqual(fields);
});

test("widgets on hidden layers are taken out of the forms layer", () => {
  const told = vi.fn();
  const stop = onHiddenWidgetsChange(told);
  const memberships = new Map([["12R", { type: "OCG", id: "off" } as const]]);
  const isVisible = (id: string) => id !== "off";
  setHiddenWidgets(memberships, isVisible);
  // The same state a second time must not tell the listeners again; taking the memberships away
  // does.
  setHiddenWidgets(memberships, isVisible);
  expect(told).toHaveBeenCalledTimes(1);
  setHiddenWidgets(null, null);
  expect(told).toHaveBeenCalledTimes(2);
  stop();
  // The space in "12 R" is dropped to match the attribute, and an id that doesn't look like a
  // reference gets no rule.
  expect(hiddenWidgetsCss(["12 R", "!?"])).toBe(
    '.qv-forms-layer [data-widget-id="12R"],\n.qv-forms-layer [data-art-for="12R"] { display: none !important; }',
  );
  expect(hiddenWidgetsCss(["!?"])).toBe("");
});

test("nobody waits longer for the first paint than the limit", async () => {
  vi.useFakeTimers();
  const isOver = vi.fn();
  // This promise stays pending forever, so only the limit of 2000 ms can end the wait.
  void awaitFirstPaint({ whenFirstPainted: new Promise(() => {}) }).then(isOver);
  await vi.advanceTimersByTimeAsync(1999);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(isOver).toHaveBeenCalled();
  vi.useRealTimers();
  // A failed paint ends the wait as well: the test would fail here if the rejection were passed
  // on.
  await awaitFirstPaint({ whenFirstPainted: Promise.reject(new Error("closed")) });
});
