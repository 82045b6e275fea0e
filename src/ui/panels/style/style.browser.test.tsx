/*
 * Runs the style controls in a browser and checks what they hand on. A test fills the app store,
 * renders one component into a fresh root, works it by its accessible names, and then reads the
 * adapter spy, the annotation store or the page. The app store, the current adapter and the spy
 * are shared by the whole module, so the hooks put them in order around each test.
 */
import "@app/widgets/look";
import type { MarkupRow } from "@app/model/markupRow";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { makeScale } from "@quorvel/measure/scales/scale";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { MeasureEditFields } from "./MeasureEditFields";
import { StylePanelBody } from "./properties/StylePanelBody";
import { refreshStyleContext, useStyleTarget } from "./properties/styleTarget";
import { MarkupPropertyBar } from "./property-bar/MarkupPropertyBar";

const style = { width: 2, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter", dashed: false };
/**
 * The overrides are spread last, so a given style replaces the whole style object and is not
 * merged into it. The cast lets a test leave out fields it doesn't need.
 */
const row = (id: string, more: Partial<MarkupRow> = {}) =>
  ({
    ...{ id, kind: "rectangle", page: 1, color: "#e02020", locked: false },
    style: { ...style, startArrow: false, endArrow: false },
    ...more,
  }) as MarkupRow;

/**
 * One spy serves all tests. Its calls are cleared before each, or the checks for "not called" and
 * for the exact list of calls would see those of earlier tests.
 */
const editMarkupStyles = vi.fn<MarkupAdapter["editMarkupStyles"]>();
let root: Root;
let host: HTMLElement;

beforeEach(() => {
  editMarkupStyles.mockClear();
  setCurrentAdapter(fakeAdapter({ editMarkupStyles }));
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
// Unmounting comes before the store is reset, so no mounted component has to react to the emptied
// store. Real timers are restored here so that they return even when a test fails halfway.
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  vi.useRealTimers();
});

/**
 * Rows and selection go in with one set, so no component renders a selection whose rows are not
 * there yet.
 */
const select = (...rows: MarkupRow[]) => appStore.set({ markups: rows, selection: rows.map(({ id }) => id) });

test("the bar changes what the selected markups share", async () => {
  // The two rows differ in colour alone; the width of 2 and the missing fill are still common to
  // both.
  select(row("a"), row("b", { color: "#0f67e0" }));
  root.render(<MarkupPropertyBar />);
  await page.getByRole("button", { name: "Line width: 2 pt" }).click();
  await page.getByRole("menuitemradio", { name: "4 pt" }).click();
  expect(editMarkupStyles).toHaveBeenLastCalledWith(["a", "b"], { lineWidth: 4 });
  expect(appStore.get().popup).toBeNull();

  await page.getByRole("button", { name: "Fill colour" }).click();
  const green = page.getByRole("button", { name: "Colour #2f8f4e" });
  await expect.element(green).toHaveAccessibleDescription("Green");
  await green.click();
  expect(editMarkupStyles).toHaveBeenLastCalledWith(["a", "b"], { fillColor: "#2f8f4e" });
  // The spy edits nothing, so both rows still have a null fill although green was just picked.
  await expect.element(page.getByRole("button", { name: "Fill opacity: 100%" })).toBeDisabled();

  // One locked row among the selected is enough to take the whole bar away, also while it is
  // already mounted.
  select(row("a"), row("b", { locked: true }));
  await expect.element(page.getByRole("group", { name: "Markup properties" })).not.toBeInTheDocument();
});

test("a slider changes the markups once, when it is let go", async () => {
  select(row("a"));
  root.render(<StylePanelBody />);
  const slider = page.getByRole("slider", { name: "Line width" });
  await expect.element(slider).toHaveAttribute("aria-valuetext", "2 pt");
  const element = slider.element() as HTMLInputElement;
  // The slider's own value is a place on its track and not a width: place 9 reads as 5 pt. Sending
  // only input events imitates a drag that has not ended.
  for (const place of ["6", "8", "9"]) {
    element.value = place;
    element.dispatchEvent(new Event("input", { bubbles: true }));
  }
  await expect.element(slider).toHaveAttribute("aria-valuetext", "5 pt");
  expect(editMarkupStyles).not.toHaveBeenCalled();
  element.dispatchEvent(new Event("change", { bubbles: true }));
  // The full list of calls is compared, so a second call or one with a width passed on the way
  // would fail.
  expect(editMarkupStyles.mock.calls).toEqual([[["a"], { lineWidth: 5 }]]);
});

test("a font size may be typed with its unit", async () => {
  select(row("a", { kind: "freeText" }));
  root.render(<StylePanelBody />);
  await page.getByLabelText("Font size").fill("14 pt");
  await userEvent.keyboard("{Enter}");
  expect(editMarkupStyles).toHaveBeenLastCalledWith(["a"], { fontSize: 14 });
});

test("line styles are chosen with the keyboard alone", async () => {
  select(row("a"));
  root.render(<StylePanelBody />);
  const button = page.getByRole("button", { name: "Line style: Solid" });
  await expect.element(button).toBeVisible();
  (button.element() as HTMLElement).focus();
  // The list is closed when the keys begin, so these three presses have to open it, reach the
  // short dash and choose it.
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{Enter}");
  expect(editMarkupStyles).toHaveBeenLastCalledWith(["a"], { lineStyle: "dash-short" });
  await expect.element(page.getByRole("listbox")).not.toBeInTheDocument();
  // Focus has to be back on the button, or somebody using the keyboard would lose their place.
  expect(document.activeElement).toBe(button.element());
});

/**
 * Puts the hook's boolean on the page as text. An output element has the role "status", which is
 * how the test finds it.
 */
function Target() {
  return <output>{String(useStyleTarget())}</output>;
}

test("there is something to style at once with a tool, and still for a moment after a selection", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }); // what comes at once comes without them
  root.render(<Target />);
  const shown = page.getByRole("status");
  await expect.element(shown).toHaveTextContent("false");
  appStore.set({ tool: "rectangle" });
  await expect.element(shown).toHaveTextContent("true");
  // With the pointer held down, losing the tool does not yet end the target: 500 ms later it is
  // still true. Only after the release and another 500 ms does it turn false.
  window.dispatchEvent(new PointerEvent("pointerdown"));
  appStore.set({ tool: "select" });
  await vi.advanceTimersByTimeAsync(500);
  // Read directly, without the retrying matcher, because the value at this very moment is what
  // counts.
  expect(shown.element().textContent).toBe("true");
  window.dispatchEvent(new PointerEvent("pointerup"));
  await vi.advanceTimersByTimeAsync(500);
  await expect.element(shown).toHaveTextContent("false");
  appStore.set({ selection: ["a"] });
  // No timer is advanced after this call, so the new selection has to show without waiting for
  // one.
  refreshStyleContext();
  await expect.element(shown).toHaveTextContent("true");
});

test("a width is told and taken in feet where the measurement is labelled so, whatever its scale", async () => {
  // One inch on paper is 10 m. The line below is 72 points long, which is 1 inch, so it measures
  // 10 m or about 32.8 ft.
  const settings = { scale: makeScale(1, "in", 10, "m"), precision: { display: "decimal", places: 2 } } as const;
  const line = { page: 0, start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, leader: null, caption: null };
  const store = new AnnotationStore();
  store.add([
    createAnnotation("line", {
      ...{ ...line, id: "a", startEnding: "None", endEnding: "None" },
      measure: { kind: "distance", label: "", settings },
    }),
  ]);
  // Replaces the adapter from the setup hook, since this test reads the result from a real
  // annotation store and not from the spy.
  setCurrentAdapter(fakeAdapter({ annotationStore: () => store }));
  const thickness = { unit: "ft", width: 0.125 } as const;
  const measurement = { kind: "length", value: 32.8, unit: "ft", display: "", scale: "", thickness } as const;
  root.render(<MeasureEditFields record={row("a", { kind: "length", measurement })} where="panel" />);
  const field = page.getByLabelText("Width in properties");
  await expect.element(field).toHaveValue("0.125");
  await field.fill("10");
  await userEvent.keyboard("{Enter}");
  // The 10 typed is in feet, and 10 × 0.3048 = 3.048: the width is stored in metres, the unit of
  // the scale, whatever the label shows.
  expect(store.get("a")?.data).toEqual({ "quorvel.width": expect.closeTo(3.048) });
});
