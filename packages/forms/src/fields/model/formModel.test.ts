/*
 * Drives `FormModel` from the outside: widgets made by hand go in as pages, a value is typed, set
 * or toggled, and the tests read back what the form holds, shows or faults. Formats come from the
 * `F` scripts in the widgets, while totals come from functions that the tests hand to
 * `setCalculator`. The model therefore has to be built first, calculators set next, and typing
 * done last, since typing is what sets the totals going. Two tests reach into `formDesign` as
 * well, for redesigning a form and for naming its fields.
 */
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { expect, test } from "vitest";
import { DesignedWidgets, newFieldName } from "./formDesign";
import { FormModel } from "./formModel";

const POLICY = { submitForm: () => false, launch: () => false };

/**
 * A text field unless `facts`, spread last, say otherwise. The id is the field name, so two places
 * of one field need ids of their own: `withWidget` takes a widget with a known id as a
 * replacement, not as another place. The value starts as "" but the default as null, which is how
 * a reset can be told from a field nobody touched.
 */
function widget(fieldName: string, facts: Partial<PageWidget> = {}): PageWidget {
  return {
    ...{ id: fieldName, page: 0, fieldName, fieldType: "Tx", rect: { x1: 0, y1: 0, x2: 9, y2: 9 } },
    ...{ fieldFlags: 0, annotationFlags: 4, value: "", defaultValue: null, options: [], appearanceStates: [] },
    ...{ maxLength: null, alignment: 0, fontSize: null, rotation: 0, actions: {} },
    ...facts,
  };
}

/**
 * Each argument is one page, and its position is the page index. Widgets on a second page must say
 * `page: 1` themselves, as nothing here sets it.
 */
function modelOf(...pages: readonly (readonly PageWidget[])[]): Promise<FormModel> {
  const document = {
    pageCount: pages.length,
    widgets: async (page: number) => pages[page],
    // The same order for every form here, including those that have neither field. `sum` comes
    // before `total` because totals are worked out from it.
    calculationOrder: async () => ["sum", "total"],
  };
  return FormModel.fromPageAccess(document, { policy: POLICY });
}

const script = (JS: string) => [{ subtype: "JavaScript", data: { JS } }];
/**
 * Gives undefined where there is no such field, and null where the field is there but holds
 * nothing.
 */
const valueIn = (form: FormModel, name: string) => form.field(name)?.value;

// `total` stands before `sum` among the widgets and also gets its calculator first, so only the
// calculation order can put `sum` ahead. Worked out first, `total` would take the old 9 and become
// 9.9.
test("opening a form changes nothing in it; typing works its totals out, in their order", async () => {
  const form = await modelOf([
    widget("a", { value: "1,200" }),
    widget("total", {
      value: "9",
      actions: { C: script("…"), F: script('AFNumber_Format(2, 2, 0, 0, " EUR", false);') },
    }),
    widget("sum", { value: "9", actions: { C: script("…") } }),
    widget("other", { value: "7", actions: { C: script("run()") } }),
  ]);
  const numberOf = (value: unknown) => Number(String(value).replaceAll(",", ""));
  form.setCalculator("total", (field) => numberOf(field("sum")) * 1.1);
  form.setCalculator("sum", (field) => (field("a") === "" ? null : numberOf(field("a")) + 0.2));
  // By now `a` holds 1,200, so `sum` would come to 1200.2; the stored 9 has to survive this call
  // all the same.
  form.calculate();
  expect(valueIn(form, "total")).toBe("9");

  // In floating point 0.1 + 0.2 is 0.30000000000000004, yet "0.3" is expected, so the tail must be
  // gone before the value is stored. The total is then 0.3 * 1.1 = 0.33, shown with a comma and
  // the unit behind it by style 2.
  form.typeText("a", "0.1");
  expect([valueIn(form, "sum"), valueIn(form, "total"), form.displayValue("total")]).toEqual([
    "0.3",
    "0.33",
    "0,33 EUR",
  ]);
  form.typeText("a", "");
  expect(valueIn(form, "sum")).toBe(""); // not the sum of before
  expect(form.uncalculated).toEqual(["other"]);
});

// Style 3 has a decimal comma, so "1,5" is kept as 1.5 and the total is 1.5 + 2 = 3.5. With "abc"
// the total must be empty: neither the 3.5 of before nor 2, as if `sum` were nought. The last
// entry shows that it recovers: 3 + 2 = 5.
test("a total has nothing of another that can't be worked out", async () => {
  const number = { F: script('AFNumber_Format(1, 3, 0, 0, "", true);') };
  const form = await modelOf([
    widget("a", { actions: number }),
    widget("b", { value: "2" }),
    widget("sum"),
    widget("total"),
  ]);
  form.setCalculator("sum", (field) => Number(field("a")));
  form.setCalculator("total", (field) => Number(field("sum")) + Number(field("b")));
  const totals = ["1,5", "abc", "3"].map((typed) => {
    form.typeText("a", typed);
    return valueIn(form, "total");
  });
  expect(totals).toEqual(["3.5", "", "5"]);
});

test("what a signature locks stays, whatever would change it", async () => {
  const form = await modelOf([
    widget("a", { value: "1" }),
    widget("free", { value: "1" }),
    widget("sum", { value: "1" }),
  ]);
  form.setCalculator("sum", (field) => Number(field("a")) + Number(field("free")));
  form.setHiding("a", ["free"]);
  // Set only after the calculator, and it answers for every name but `free`, so `sum` is locked
  // too. A text means locked, null means free to change.
  form.lockOf = (name) => (name === "free" ? null : "Locked");
  form.typeText("a", "5");
  form.typeText("free", "7");
  expect([valueIn(form, "a"), valueIn(form, "free"), valueIn(form, "sum")]).toEqual(["1", "7", "1"]);
  // With `free` at 7 the sum would be 1 + 7 = 8, but the lock keeps it at 1, so it is listed as
  // out of date.
  expect(form.oldTotals).toEqual(["sum"]); // people are told
  // A reset returns the names that it had to leave alone; `free` goes back to its default, null.
  expect(form.reset()).toEqual(["a", "sum"]);
  expect([valueIn(form, "a"), valueIn(form, "free"), form.hiddenNow("a")]).toEqual(["1", null, null]);
});

test.each([
  ['AFNumber_Format(2, 0, 0, 0, "$", true);', "-1234.5", "-$1,234.50"],
  ['AFNumber_Format(2, 0, 2, 0, "", true);', "-1234.5", "(1,234.50)"],
  ['AFNumber_Format(0, 1, 0, 0, "", true)', "1234.6", "1235"],
  ['AFNumber_Format(2, 2, 0, 0, " \\u20ac", false);', "1.234,5", "1.234,50 €"],
  ['AFNumber_Format(2, 3, 0, 0, "", false);', "12,5", "12,50"],
  ["AFPercent_Format(1, 0);", "0.125", "12.5%"],
  ['AFNumber_Format(2, 0, 0, 0, "", true);', "about ten", "about ten"],
  ['AFNumber_Format(2, 0, 0, 0, "", true); app.alert(1)', "5", "5"],
  ['AFDate_FormatEx("dd.mm.yyyy");', "1.2.27", "01.02.2027"],
  ['AFDate_FormatEx("dd.mm.yyyy");', "2027-02-01", "01.02.2027"],
  ['AFDate_FormatEx("mmmm d, yyyy HH:MM")', "feb 3 2027", "February 3, 2027 00:00"],
  ["AFDate_Format(5)", "31/12/1999", "31-Dec-99"],
  ['AFTime_Format("h:MM tt")', "3:07 pm", "3:07 pm"],
])("%s shows %s as %s", async (format, typed, shown) => {
  const form = await modelOf([widget("a", { actions: { F: script(format) } })]);
  form.typeText("a", typed);
  expect(form.displayValue("a")).toBe(shown);
  // Date formats rewrite the value itself through `toValue`, so it equals what is shown. Numbers
  // are kept with a decimal point and differ from their display.
  if (format.startsWith("AFDate")) expect(valueIn(form, "a")).toBe(shown); // others don't read every date that we do
});

// The map leads from the shown text to the same number with a decimal point. The date field `d`
// adds nothing, as its format has no `decimalMark`. Fields `e` and `f` both show "7,125", one
// meaning 7.125 and the other 7125, so that text can't be told and maps to "".
test("what number fields show is known with a decimal point, too", async () => {
  const formats = {
    a: ['AFNumber_Format(2, 2, 2, 0, " €", false);', "-1234.5"],
    b: ['AFNumber_Format(3, 3, 0, 0, "", false);', "1.135"],
    c: ['AFNumber_Format(2, 0, 0, 0, "", false);', "1234.5"],
    d: ['AFDate_FormatEx("dd.mm.yyyy");', "1.2.27"],
    e: ['AFNumber_Format(3, 2, 0, 0, "", false);', "7.125"],
    f: ['AFNumber_Format(0, 0, 0, 0, "", false);', "7125"],
  };
  const form = await modelOf(
    Object.entries(formats).map(([name, [format, value]]) => widget(name, { value, actions: { F: script(format!) } })),
  );
  expect([...form.shownNumbers]).toEqual([
    ["(1.234,50 €)", "-1,234.50 €"],
    ["1,135", "1.135"],
    ["1,234.50", "1,234.50"],
    ["7,125", ""],
  ]);
});

// The example in a fault is 1250.5 written in the field's own style, hence 1,250.50 or 1.250,50.
// The unit and spaces may be typed along with the number. A day that doesn't exist, such as 02/30,
// is a fault just like a word.
test.each([
  ['AFNumber_Format(2, 0, 0, 0, "$", true)', "1.250,50", "Enter a number, such as 1,250.50."],
  ['AFNumber_Format(2, 0, 0, 0, "$", true)', "$ 1,250.50", null],
  ['AFNumber_Format(2, 2, 0, 0, " €", false)', "1.250,50 €", null],
  ['AFNumber_Format(2, 2, 0, 0, " €", false)', "ten", "Enter a number, such as 1.250,50."],
  ['AFDate_FormatEx("mm/dd/yyyy")', "hello", "Enter a date, such as 03/31/2027."],
  ['AFDate_FormatEx("mm/dd/yyyy")', "02/30/2027", "Enter a date, such as 03/31/2027."],
  ['AFDate_FormatEx("mm/dd/yyyy")', "2/28/2027", null],
])("%s with %s: %s", async (format, typed, fault) => {
  const form = await modelOf([
    widget("a", { actions: { F: script(format) } }),
    widget("total", { value: "7", actions: { C: script("…") } }),
  ]);
  form.setCalculator("total", (field) => Number(field("a")) + 1);
  form.typeText("a", typed);
  expect(form.faultOf("a")).toBe(fault);
  if (fault === null) return;
  expect(form.typedText("a")).toBe(typed); // to be corrected
  expect(valueIn(form, "total")).toBe(""); // and not worked out from a part of it
});

// The calculator gives 1.004 * 3 = 3.012, which two decimals show as 3.01. A stored 3.01 therefore
// counts as up to date, 7 doesn't, and an empty total isn't reported.
test("a total that another program has left as it was is told, and worked out when somebody asks for that", async () => {
  const two = 'AFNumber_Format(2, 0, 0, 0, "", true);';
  const total = (value: string) => widget("total", { value, actions: { F: script(two), C: script("…") } });
  const oldIn = async (value: string) => {
    const form = await modelOf([widget("a", { value: "1.004" }), total(value)]);
    form.setCalculator("total", (field) => Number(field("a")) * 3);
    return form;
  };
  for (const [value, old] of [
    ["7", ["total"]],
    ["3.01", []], // rounded as it is shown
    ["", []],
  ] as const) {
    expect((await oldIn(value)).oldTotals).toEqual(old);
  }
  const form = await oldIn("7");
  // Unlike `calculate` in the first test, this replaces a stored total, and with the full 3.012,
  // not the rounded 3.01.
  form.calculateTotals();
  expect([valueIn(form, "total"), form.oldTotals]).toEqual(["3.012", []]);
});

test("the word for a check box that is off is a text like any other elsewhere", async () => {
  const form = await modelOf([widget("switch"), widget("box", { fieldType: "Btn", value: null })]);
  expect([form.setValue("switch", "Off"), form.displayValue("switch"), form.typedText("switch")]).toEqual([
    true,
    "Off",
    "Off",
  ]);
  // For a check box null and "Off" are the same, see `isSameValue`, so nothing changes and the
  // answer is false.
  expect([form.setValue("box", "Off"), form.displayValue("box")]).toEqual([false, ""]);
});

// Both `size` widgets share a name but not an id, so they make one field with two places. A second
// press turns the check box off but leaves the radio button on. The value is the state "L", while
// the display prefers the export value.
test("check boxes and radio buttons take each other's place", async () => {
  const toggle = (fieldName: string, id: string, state: string, fieldFlags = 0) =>
    widget(fieldName, { id, fieldType: "Btn", fieldFlags, value: "Off", appearanceStates: ["Off", state] });
  const form = await modelOf([
    toggle("box", "box1", "Yes"),
    toggle("size", "s", "S", 1 << 15),
    { ...toggle("size", "l", "L", 1 << 15), exportValue: "Large" },
  ]);
  const pressed = ["box1", "box1", "s", "l", "l"].map((id) => {
    const name = id === "box1" ? "box" : "size";
    form.toggle(name, id);
    return valueIn(form, name);
  });
  expect(pressed).toEqual(["Yes", "Off", "S", "L", "L"]);
  expect(form.displayValue("size")).toBe("Large");
});

test("a form is designed while it stands: answers and totals go along, and the former fields can come back", async () => {
  const calculate = 'AFSimple_Calculate("SUM", new Array("area"))';
  const form = await modelOf([widget("area", { value: "3" }), widget("total", { actions: { C: script(calculate) } })]);
  form.typeText("area", "5");
  // `DesignedWidgets` makes new records and leaves these as they are, so the same list can be
  // handed back later to undo the design.
  const before = form.widgets;
  const design = new DesignedWidgets(before, () => ({ rotation: 90, userUnit: 1 }));
  design.change("area", { name: "floor", flags: { required: true } });
  design.add({ kind: "radio", name: "Choice 1", page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 } });
  // The same name again adds a button to the group. Its state is the size of the group plus one,
  // which gives "1" and then "2"; the turn of 90 comes from the page, as none is passed.
  design.add({ kind: "radio", name: "Choice 1", page: 0, rect: { x1: 9, y1: 0, x2: 18, y2: 9 } });
  design.remove(["nothing"]);
  const renamed: unknown[] = [];
  form.events.on("designed", (names) => renamed.push(...names));
  form.redesign(design.widgets);
  expect([valueIn(form, "floor"), form.field("area")]).toEqual(["5", null]);
  expect(form.field("total")?.actions.C?.[0]?.data.JS).toContain('Array("floor")');
  expect(form.field("Choice 1")?.widgets.map(({ rotation, appearanceStates }) => [rotation, appearanceStates])).toEqual(
    [
      [90, ["Off", "1"]],
      [90, ["Off", "2"]],
    ],
  );
  // The answer "5" follows the field back to its old name, and the event tells the pair the other
  // way round.
  form.redesign(before);
  expect(form.fields.map(({ name, value }) => [name, value])).toEqual([
    ["area", "5"],
    ["total", ""],
  ]);
  expect(renamed).toEqual([
    ["area", "floor"],
    ["floor", "area"],
  ]);
});

// Rows without a third entry expect the wanted name itself. "Town" may stay "Town" although it is
// taken, because an unchanged name returns before the checks. A typed "site.Floor" loses its group
// before dots are looked for, so only a dot in the field's own part is refused.
test.each([
  ["Town", "Town"],
  ["site.Area", "Floor", "site.Floor"],
  ["site.Area", "site.Floor"],
  ["Area", " ", /needs a name/],
  ["Area", "a.b", /can't have a dot/],
  ["Area", "Town", /There is a field "Town" already/],
  ["Area", "Old", /choose a new name/],
])("%s is renamed to %s", (name, wanted, expected: string | RegExp = wanted) => {
  const rename = () => newFieldName(name, wanted, new Set(["Town", "Area"]), new Set(["Old"]));
  if (typeof expected === "string") expect(rename()).toBe(expected);
  else expect(rename).toThrow(expected);
});

test("what may not be filled in stays, and pages take their fields along", async () => {
  const form = await modelOf([widget("first"), widget("fixed", { fieldFlags: 1 })], [widget("second", { page: 1 })]);
  expect(form.setValue("fixed", "x")).toBe(false);
  form.setValue("first", "typed");
  // The function maps each old page index to its new one, and null takes the page out. Its field
  // leaves the tab order, but its value is kept.
  form.movePages((page) => (page === 0 ? null : 0));
  expect(form.tabOrder.map(({ fieldName, page }) => [fieldName, page])).toEqual([["second", 0]]);
  expect(valueIn(form, "first")).toBe("typed"); // the page may come back
  form.reset();
  // Null is the default of the widget, not the "" that it was opened with.
  expect(valueIn(form, "first")).toBeNull();
});
