/*
 * Checks how form scripts are read as text: which ones give a calculator or a hiding rule, and
 * what a calculator makes of given field values. The forms are plain objects with just the members
 * that the installer uses.
 */
import type { FieldCalculator, FormModel } from "@quorvel/forms/fields/model/formModel";
import { expect, test } from "vitest";
import { fieldCalculator, hidingFields, installFieldCalculators } from "./fieldCalculators";

// `undefined` means that the script was refused, as no calculator was there to call; `null` means
// that it was read but has no finite result, as 10 / 0. The last two scripts break the limits for
// nesting and length.
test.each([
  ['AFSimple_Calculate("SUM", new Array("a", "b"));', 12],
  ["AFSimple_Calculate('AVG', ['a', 'b'])", 6],
  ['AFSimple_Calculate("MAX", new Array("a", "unknown"))', 10],
  ['AFSimple_Calculate("PRD", "a, b");', 20],
  ['AFSimple_Calculate("PRD", "a", "b");', undefined],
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
  // The blank in `b` doesn't matter, it counts as 2. A name that is missing here counts as 0, so
  // the MAX of 10 and 0 stays 10.
  const fields: Record<string, string> = { a: "10", b: " 2.0" };
  expect(fieldCalculator(script)?.((name) => fields[name])).toBe(value);
});

test("a name stands for all fields below it, and for no field whose name only begins so", () => {
  // `Prices` would add 100 if the mere beginning of a name were enough; with the dot only 10 + 2
  // are summed.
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

// One part that isn't understood refuses the whole condition, even if the parts before it were
// read.
test.each([
  ['event.target.hidden = (this.getField("N.1").value=="" && getField("N.2").value == "");', ["N.1", "N.2"]],
  ['event.target.hidden = (this.getField("N.1").value=="");', ["N.1"]],
  ['event.target.hidden = (this.getField("N.1").value=="" || true);', null],
  ['event.target.hidden = (getField("N.1").value=="" && );', null],
])("%j hides its field while these are empty: %j", (script, fields) => {
  expect(hidingFields(script)).toEqual(fields);
});
