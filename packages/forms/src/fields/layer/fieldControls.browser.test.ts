/*
 * Runs form controls in a real browser, each on a FormModel built from made-up widgets instead of
 * a file. The tests change an entry or send it focus, keys and events, then compare what the
 * element shows with what the model holds. Controls start outside the page, so tests that need
 * focus attach the element first and remove it at the end, which keeps it out of the next test's
 * way.
 */
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { FormModel } from "../model/formModel";
import { FieldControl } from "./fieldControls";

/**
 * Bit 18 of the field flags, counted from 1; the editable flag below is bit 19.
 */
const DROPDOWN = 1 << 17;
const EDITABLE = 1 << 18;
const WIDGET: PageWidget = {
  ...{ id: "1", page: 0, fieldName: "kind", fieldType: "Ch", rect: { x1: 0, y1: 0, x2: 90, y2: 20 } },
  ...{ fieldFlags: DROPDOWN, annotationFlags: 4, value: "", defaultValue: null, appearanceStates: [] },
  ...{ maxLength: null, alignment: 0, fontSize: null, rotation: 0, actions: {} },
  options: ["New building", "Extension"].map((value) => ({ value, display: value })),
};

type Options = Partial<ConstructorParameters<typeof FieldControl>[2]>;

/**
 * The changes are laid over the dropdown above, so a case with another field type has to set its
 * flags as well.
 */
async function controlOf(changes: Partial<PageWidget>, options: Options = {}) {
  const widget = { ...WIDGET, ...changes };
  const document = { pageCount: 1, widgets: async () => [widget], calculationOrder: async () => [] };
  const form = await FormModel.fromPageAccess(document, { policy: { submitForm: () => false, launch: () => false } });
  return { form, control: new FieldControl(form, widget, { userUnit: 1, ...options }) };
}

test("a dropdown shows its choice where its picture may be of an old one", async () => {
  // The file has a picture here, so only its text can bring the control forward. An empty text
  // against "Extension" shows it, and equal texts don't. Where the picture's text isn't known, as
  // in the last case, the picture is left in view.
  const isShown = async (value: string, shownText?: string) =>
    (await controlOf({ value, shownText, appearance: { normal: true } })).control.isShown;
  expect([await isShown("Extension", ""), await isShown("", ""), await isShown("Extension")]).toEqual([
    true,
    false,
    false,
  ]);
});

test("a dropdown keeps the first choice, which browsers don't always tell of, and values that aren't in its list", async () => {
  const kindAfterLeaving = async (value: string, chosen: number | null) => {
    const { form, control } = await controlOf({ value });
    const list = control.element.querySelector("select")!;
    // Setting the index by script sends no input event, so only the blur that follows can bring
    // the choice into the form.
    if (chosen !== null) list.selectedIndex = chosen;
    list.dispatchEvent(new FocusEvent("blur"));
    return [form.field("kind")?.value, list.selectedOptions[0]?.text];
  };
  expect(await kindAfterLeaving("", 0)).toEqual(["New building", "New building"]);
  expect(await kindAfterLeaving("", null)).toEqual(["", undefined]);
  // "Ruin" is in no option of the list: the control adds a hidden one for it, so leaving the field
  // finds nothing to take and the value stays.
  expect(await kindAfterLeaving("Ruin", null)).toEqual(["Ruin", "Ruin"]);
});

test("a list shows what is chosen itself, since its picture may mark another choice", async () => {
  // With no flags a choice field is a list. Any choice that isn't empty shows it, whatever its
  // picture says.
  const isShown = async (value: string) =>
    (await controlOf({ value, fieldFlags: 0, appearance: { normal: true } })).control.isShown;
  expect([await isShown("Extension"), await isShown("")]).toEqual([true, false]);
});

test("a dropdown that takes other texts too shows a choice by its name while it is changed", async () => {
  const options = [{ value: "e", display: "Electrical" }];
  const { form, control } = await controlOf({ fieldFlags: DROPDOWN | EDITABLE, value: "e", options });
  const entry = document.body.appendChild(control.element).querySelector("input")!;
  entry.focus();
  expect(entry.value).toBe("Electrical");
  // The text is still "Electrical", yet the form must keep the option's value "e" and not take the
  // display name in its place.
  entry.dispatchEvent(new InputEvent("input"));
  expect(form.field("kind")?.value).toBe("e");
  control.element.remove();
});

test("arrow keys choose among the radio buttons of one field, and leave the others alone", async () => {
  const buttons = ["a", "b", "c"].map((state) => ({ fieldName: "class", state }));
  // The fourth button shares the state "a" with the first but belongs to another field, so a
  // mix-up between groups would show.
  const widgets = [...buttons, { fieldName: "decision", state: "a" }].map(
    ({ fieldName, state }, at): PageWidget => ({
      ...{ ...WIDGET, id: String(at), fieldName, fieldType: "Btn", fieldFlags: 1 << 15, value: "Off" },
      appearanceStates: ["Off", state],
    }),
  );
  const file = { pageCount: 1, widgets: async () => widgets, calculationOrder: async () => [] };
  const form = await FormModel.fromPageAccess(file, { policy: { submitForm: () => false, launch: () => false } });
  const controls = widgets.map((widget) => new FieldControl(form, widget, { userUnit: 1 }));
  document.body.append(...controls.map(({ element }) => element));
  // A control refreshes only itself after a click, and each button has a browser name of its own,
  // so nothing else would untick the one chosen before.
  form.events.on("field-changed", () => {
    for (const control of controls) control.refresh();
  });
  const chosenBy = async (keys: string) => {
    await userEvent.keyboard(keys);
    return [form.field("class")?.value, form.field("decision")?.value, document.activeElement?.ariaLabel];
  };
  controls[1]!.focus();
  // The steps wrap around: from b at 1 to c at 2, then (2 + 1) % 3 = 0 gives a, and (0 - 1) % 3 =
  // -1 is the last again, c.
  expect(await chosenBy("{ArrowRight}")).toEqual(["c", "Off", "class: c"]);
  expect(await chosenBy("{ArrowDown}")).toEqual(["a", "Off", "class: a"]);
  expect(await chosenBy("{ArrowLeft}")).toEqual(["c", "Off", "class: c"]);
  controls[3]!.focus();
  // Alone in its field, this button is its own neighbour, so the key neither ticks it nor moves
  // the focus.
  expect(await chosenBy("{ArrowUp}")).toEqual(["c", "Off", "decision: a"]);
  for (const { element } of controls) element.remove();
});

test("a locked field takes nothing, and says why as soon as somebody tries", async () => {
  const cases: [Partial<PageWidget>, (entry: HTMLInputElement & HTMLSelectElement) => unknown][] = [
    [{ fieldType: "Tx", fieldFlags: 0, value: "old" }, (entry) => (entry.value = "new")],
    [{ value: "Extension" }, (entry) => (entry.selectedIndex = 0)],
    [
      { fieldType: "Btn", fieldFlags: 0, value: "Off", appearanceStates: ["Off", "Yes"] },
      (entry) => (entry.checked = true),
    ],
  ];
  for (const [changes, fill] of cases) {
    const told: string[] = [];
    const { form, control } = await controlOf(changes, { onFault: (text) => told.push(text) });
    // The lock comes after the control was built, so the entry is still enabled and the input
    // event must be turned down by the control itself.
    form.lockOf = () => "Locked";
    const entry = document.body.appendChild(control.element).querySelector<never>("input, select")!;
    // A tick box keeps the same value whether ticked or not, so its state has to be compared too.
    const shown = ({ value, checked }: HTMLInputElement) => [value, checked];
    const before = [shown(entry), form.field("kind")?.value];
    (entry as HTMLElement).focus();
    fill(entry);
    (entry as HTMLElement).dispatchEvent(new InputEvent("input"));
    // The refused entry is put back even while it has the focus, and the reason is told exactly
    // once.
    expect([[shown(entry), form.field("kind")?.value], told]).toEqual([before, ["Locked"]]);
    control.element.remove();
  }
});

test("the file's picture of a ticked box stands upright on turned sheets", async () => {
  // As the page is stored: what the reader has at the upper left is at the lower left, and the box is upright.
  const canvas = Object.assign(document.createElement("canvas"), { width: 10, height: 20 });
  canvas.getContext("2d")!.fillRect(0, 15, 5, 5);
  const { control } = await controlOf({
    fieldType: "Btn",
    fieldFlags: 0,
    rotation: 90,
    appearanceStates: ["Off", "Yes"],
  });
  control.setPictures({ on: { canvas, width: 10, height: 20, scale: 1 } });
  const shown = control.element.querySelector("canvas")!;
  const alphaAt = (x: number, y: number) => shown.getContext("2d")!.getImageData(x, y, 1, 1).data[3];
  // A quarter turn takes a stored point (x, y) to (20 - y, x). The square at x 0 to 5, y 15 to 20
  // thus lands at 0 to 5 both ways: (2, 2) is filled, while (17, 2) and (2, 7) stay clear.
  expect([shown.width, shown.height, alphaAt(2, 2), alphaAt(17, 2), alphaAt(2, 7)]).toEqual([20, 10, 255, 0, 0]);
});
