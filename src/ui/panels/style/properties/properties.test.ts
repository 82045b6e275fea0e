/*
 * Checks the functions behind the style panel and the property bar on hand-made rows, without
 * rendering a component or calling the engine. The tests follow a style both ways: from the
 * selected rows to the fields that are offered, and from a picked value back to the edit for
 * markups or the change for a tool.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { defaultToolStyle } from "@app/model/saved-tools/toolStyle";
import { expect, test } from "vitest";
import { lineStyleChange, shownLineStyle } from "../form/StyleForm";
import { lineStyleEdit } from "../property-bar/PropertyControl";
import { editableProperties, selectedRows } from "../selectedRows";
import { missingPartsText } from "./EngineNotice";
import { shownFields, textBoxOf } from "./SelectionProperties";
import { formStyleOfMarkup, styleEditOf } from "./selectionStyle";
import { hatchChange, shownToolFields, toolTextBox } from "./toolFields";

const plain = { width: 2, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter", dashed: false };
/**
 * The id is the kind, so a selection can be written as a list of kinds. `more` is spread last and
 * replaces whole members: a test that passes `style` must give all of it that matters.
 */
const row = (kind: string, more: Partial<MarkupRow> = {}) =>
  ({
    ...{ id: kind, kind, color: "#e02020", locked: false },
    style: { ...plain, startArrow: false, endArrow: false },
    ...more,
  }) as MarkupRow;

test("only what all selected markups have can be changed, and nothing of others' markups", () => {
  const rows = [row("line"), row("rectangle"), row("note")];
  // An id without a row is dropped, and the result follows the order of the selection, not that of
  // the rows.
  expect(selectedRows(rows, ["rectangle", "gone", "line"]).map(({ id }) => id)).toEqual(["rectangle", "line"]);
  expect(editableProperties(rows.slice(0, 2))).toEqual(["lineColor", "lineWidth", "lineStyle", "lineOpacity"]);
  // One locked markup is enough to leave nothing to change, even beside an unlocked one of the
  // same kind.
  expect(editableProperties([row("line"), row("line", { locked: true })])).toEqual([]);
  expect(editableProperties([row("line"), row("line", { notMine: true })])).toEqual([]);
});

test("picking a line style keeps clouds clouds", () => {
  const cloud = { kind: "cloud", on: true };
  const box = { kind: "rectangle", on: true };
  expect(shownLineStyle({ dashed: true }, undefined)).toBe("dash");
  expect(shownLineStyle({ lineStyle: "dash-dot" }, cloud)).toBe("dash-dot");
  // On a rectangle the cloudy border hides the dash pattern, so "cloud" is shown; a real cloud
  // shows its dashes instead.
  expect(shownLineStyle({ lineStyle: "dash-dot" }, box)).toBe("cloud");
  expect(lineStyleChange("cloud", cloud)).toEqual({ lineStyle: "solid", dashed: false });
  expect(lineStyleChange("cloud", box)).toEqual({ cloudBorder: true, lineStyle: "solid", dashed: false });
  expect(lineStyleChange("dash", box)).toEqual({ cloudBorder: false, lineStyle: "dash", dashed: true });
  expect([lineStyleEdit("cloud", "plain"), lineStyleEdit("cloud", "border"), lineStyleEdit("dash", "border")]).toEqual([
    { lineStyle: "solid" },
    { cloudBorder: true },
    { lineStyle: "dash" },
  ]);
});

test("a change in the form becomes one of markups", () => {
  // `dashed` has no counterpart in the edit, and a false `cloudBorder` gives way to the line
  // style.
  expect(styleEditOf(lineStyleChange("dash", { kind: "rectangle", on: true }))).toEqual({ lineStyle: "dash" });
  expect(styleEditOf({ fill: null, startEnding: "Butt", textAlign: "right" })).toEqual({
    ...{ fillColor: null, lineStart: "Butt", align: "right" },
  });
  // Empty because applySelectionStyle sends colour and opacity through updateSelectedMarkups.
  expect(styleEditOf({ color: "#000000", opacity: 0.5 })).toEqual({});
  const arrow = row("arrow", { style: { ...plain, startArrow: false, endArrow: true, dashed: true } });
  // This row has no `props`, so the endings and the line style are derived from the arrow and dash
  // flags.
  expect(formStyleOfMarkup(arrow)).toMatchObject({ startEnding: "None", endEnding: "OpenArrow", lineStyle: "dash" });
});

test("the first of several shapes says what a cloud border means", () => {
  const kindOf = (...rows: MarkupRow[]) => shownFields(rows, []).cloud?.kind;
  expect([kindOf(row("cloud"), row("cloud")), kindOf(row("rectangle"), row("cloud")), kindOf(row("line"))]).toEqual([
    "cloud",
    "rectangle",
    undefined,
  ]);
  expect(textBoxOf([row("freeText"), row("callout")], ["lineColor", "lineWidth"])).toBeUndefined();
});

test("a text tool without a border shows no line, and gets one with a border colour", () => {
  const style = defaultToolStyle("freeText");
  expect(shownToolFields("freeText", style)).toMatchObject({ width: false, lineStyle: false, text: true });
  const changes: unknown[] = [];
  // The box keeps the style it was made with, so both calls below start from a text without a
  // border. The colour therefore brings a border of width 1, and width 0 switches the border off.
  const box = toolTextBox("freeText", style, (change) => changes.push(change))!;
  box.onBorderColour("#0f67e0");
  box.onBorderWidth(0);
  expect(changes).toEqual([{ borderColor: "#0f67e0", textBorder: true, width: 1 }, { textBorder: false }]);
  // A hatch looks the same after half a turn: 225 becomes 225 - 180 = 45, and 180 becomes 0.
  expect([hatchChange({ angle: 225 }), hatchChange({ angle: 180 })]).toEqual([{ hatchAngle: 45 }, { hatchAngle: 0 }]);
});

test("the notice names the missing parts of the engine, that for texts last", () => {
  const part = (name: string, ready = false) => ({ name: `@quorvel-engine/${name}`, ready });
  expect(missingPartsText([part("text", true)])).toBe("");
  expect(missingPartsText([part("text")])).toBe("Engine package not ready: text. Text search waits for this package.");
  // "text" is given first but named last, and "tools" is ready and so left out.
  expect(missingPartsText([part("text"), part("viewer"), part("tools", true)])).toBe(
    "Engine package not ready: viewer, text. Markup, measuring and saving wait for these packages to be integrated.",
  );
});
