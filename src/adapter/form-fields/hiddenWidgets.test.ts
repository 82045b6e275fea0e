/*
 * Checks that subscribers hear only of real changes to the set of hidden widgets, and that the
 * style rule is built from cleaned ids.
 */
import { expect, test, vi } from "vitest";
import { hiddenWidgetsCss, onHiddenWidgetsChange, setHiddenWidgets } from "./hiddenWidgets";

test("widgets on hidden layers are taken out of the forms layer", () => {
  const told = vi.fn();
  const stop = onHiddenWidgetsChange(told);
  const memberships = new Map([["12R", { type: "OCG", id: "off" } as const]]);
  const isVisible = (id: string) => id !== "off";
  setHiddenWidgets(memberships, isVisible);
  // The same ids come out again, so the store isn't set and the count stays at one.
  setHiddenWidgets(memberships, isVisible);
  expect(told).toHaveBeenCalledTimes(1);
  setHiddenWidgets(null, null);
  expect(told).toHaveBeenCalledTimes(2);
  stop();
  expect(hiddenWidgetsCss(["12 R", "!?"])).toBe(
    '.qv-forms-layer [data-widget-id="12R"],\n.qv-forms-layer [data-art-for="12R"] { display: none !important; }',
  );
  expect(hiddenWidgetsCss(["!?"])).toBe("");
});
