/*
 * Checks how a flat list of layers with parent ids becomes rows, covering groups, locks and hidden
 * parents. The layers are written as short flag strings, and the rows are turned back into short
 * lines, so that a failure reads as a difference of text.
 */
import type { PdfLayer } from "@app/state/app-store/appState";
import { expect, test } from "vitest";
import { shownLayers } from "./layerTree";

/** "v" for visible, "l" for locked, "g" for a group. */
const layer = (id: string, flags: string, parent?: string): PdfLayer => ({
  ...{ id, name: id, visible: flags.includes("v") },
  ...(flags.includes("l") && { locked: true }),
  ...(flags.includes("g") && { group: true }),
  ...(parent && { parent }),
});

test("a group shows and switches what lies in it", () => {
  // "walls" holds one visible and one hidden layer, so it isn't visible as a whole. "empty" isn't
  // either, in spite of its own flag, because a group is judged by its layers.
  const shown = shownLayers([
    layer("empty", "vg"),
    layer("walls", "g"),
    layer("inner", "v", "walls"),
    layer("outer", "", "walls"),
    layer("fixed", "g"),
    layer("grid", "vl", "fixed"),
    layer("hidden", "g"),
    layer("last", "", "hidden"),
    layer("off", ""),
    layer("detail", "v", "off"),
  ]);
  // Facts that are false drop out of the line, while the arrow stays even when nothing is
  // switched.
  const facts = shown.map(({ layer: { id }, isVisible, isLocked, isHiddenAbove, switched }) =>
    [id, isVisible && "visible", isLocked && "locked", isHiddenAbove && "under hidden", `-> ${switched.join(" ")}`]
      .filter(Boolean)
      .join(", "),
  );
  expect(facts).toEqual([
    "empty, -> ",
    "walls, -> inner outer",
    "inner, visible, -> inner",
    "outer, -> outer",
    "fixed, visible, locked, -> grid",
    "grid, visible, locked, -> grid",
    "hidden, -> last",
    "last, -> last",
    "off, -> off detail",
    "detail, visible, under hidden, -> detail",
  ]);
});

test("layers that claim to lie in each other end", () => {
  // Following parents from "a" leads to "b" and back without end, so this returns just because the
  // climb has a limit of steps.
  expect(shownLayers([layer("a", "", "b"), layer("b", "", "a")])).toHaveLength(2);
});
