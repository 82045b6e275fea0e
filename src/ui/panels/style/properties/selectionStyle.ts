/*
 * Translates between the names of the style form and those of markups, and applies changes to the
 * selection. A markup row fills the form through formStyleOfMarkup. A change in the form comes
 * back through applySelectionStyle, which sends colour and opacity by updateSelectedMarkups and
 * the rest as a style edit to the engine.
 */
import { updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import type { MarkupRow } from "@app/model/markupRow";
import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { StyleEdit } from "@app/state/engine-access/operations/styles";

/** How a markup looks, in the words of the style form. */
export function formStyleOfMarkup({ color, style, props = {} }: MarkupRow): ToolStyle {
  const { startArrow, endArrow, dashed } = style;
  // The dashed flag counts only where `props` names no line style. The form has no "cloud" line
  // style for a markup, so that one becomes "solid" below.
  const { lineStyle = dashed ? "dash" : "solid", startEnding, endEnding } = props;
  return {
    ...style,
    color,
    lineStyle: lineStyle === "cloud" ? "solid" : lineStyle,
    cloudBorder: props.cloudBorder ?? false,
    startEnding: startEnding ?? (startArrow ? "OpenArrow" : "None"),
    endEnding: endEnding ?? (endArrow ? "OpenArrow" : "None"),
    bold: props.bold ?? false,
    italic: props.italic ?? false,
    underline: props.underline ?? false,
    strikeout: props.strikeout ?? false,
    textAlign: props.align ?? "left",
    textVerticalAlign: props.verticalAlign ?? "top",
  };
}

/** What a change in the form means for markups; their colour and opacity go another way. */
export function styleEditOf(change: Partial<ToolStyle>): StyleEdit {
  const { bold, italic, underline, strikeout, fontFamily, fontSize } = change;
  const { cloudBorder, lineStyle, startEnding, endEnding, width, fill, textAlign, textVerticalAlign } = change;
  // A cloudy border leaves the line style out: { cloudBorder: true, lineStyle: "solid" } becomes {
  // cloudBorder: true }.
  const edit: { readonly [member in keyof StyleEdit]: StyleEdit[member] | undefined } = {
    ...(cloudBorder ? { cloudBorder } : { lineStyle }),
    lineStart: startEnding,
    lineEnd: endEnding,
    lineWidth: width,
    fillColor: fill,
    ...{ fontFamily, fontSize, bold, italic, underline, strikeout },
    align: textAlign,
    verticalAlign: textVerticalAlign,
  };
  // Drops what the change didn't mention. Null stays, because a null fill is a value of its own.
  return Object.fromEntries(Object.entries(edit).filter(([, value]) => value !== undefined));
}

export function applySelectionStyle(change: Partial<ToolStyle>): void {
  const edit = styleEditOf(change);
  // A change of colour alone gives an empty edit, which would be a needless engine call.
  if (Object.keys(edit).length > 0) editSelectionStyle(edit);
  const { color, opacity } = change;
  if (color !== undefined) updateSelectedMarkups({ color });
  if (opacity !== undefined) updateSelectedMarkups({ opacity });
}

export function editSelectionStyle(edit: StyleEdit): void {
  // The selection is read when the callback runs, not before.
  callEngine("Changing the style", (adapter) => adapter.editMarkupStyles(appStore.get().selection, edit));
}
