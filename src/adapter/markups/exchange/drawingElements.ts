import { isEmptyColumnStore } from "@app/model/custom-columns/columnCleaning";
import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import { MATCHLINE_LIMITS, parseMatchlines } from "@app/model/measuring/rules/matchlines";
import { readDrawingUnits } from "@app/model/saved-tools/savedTool";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { measureAsDrawing, unitsOf } from "@app/state/labelUnits";
import { columnDefsOfDrawing, exportColumnDefs, loadColumnDefs } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import { makeElement, makeJsonElement, type XmlElement } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { readTypedValues, type TypedValues, typedValuesOf, typedValuesText } from "@quorvel/forms/fields/typedValues";
import type { OpenDrawing } from "../../engine/openDrawing";
import { withMarkedJoins } from "../../measuring/matchlines/markers";
import { idsOnHiddenLayers, layersOf, layersToKeep, readLayerStates } from "./layerStates";

/** What a drawing holds beside its markups, as XFDF elements with one text each. Files hold the names: never renamed. */
export const SCALES = "quorvel-page-scales";
export const VIEWPORTS = "quorvel-viewports";
const MATCHLINES = "quorvel-matchlines";
export const COLUMNS = "quorvel-columns";
/** The markup layers that are hidden or locked, and those that people made. */
export const LAYERS = "quorvel-layers";
/** The units and the precision that people chose for the drawing. */
export const UNITS = "quorvel-label-units";
/** What was typed into form fields: for drafts, since files have it in the fields themselves. */
export const TYPED_VALUES = "quorvel-typed-values";
/** Stands in the text of a drawing whose own markups weren't read: what the text lacks may be in the file. */
const INCOMPLETE = "quorvel-incomplete";

/** Longer texts are cut off. Of scales and viewports their readers count the entries: a set of sheets has thousands. */
const MAX_TEXT: ReadonlyMap<string, number> = new Map([
  [SCALES, Number.POSITIVE_INFINITY],
  [VIEWPORTS, Number.POSITIVE_INFINITY],
  [MATCHLINES, MATCHLINE_LIMITS.text + 1],
  [COLUMNS, 400_001],
  [LAYERS, 200_000],
  [UNITS, 1_000],
  [TYPED_VALUES, 20_000_000],
]);

/** For these an empty list of viewports is written, too: without any, the next opening would read those of the pages. */
const measured = new WeakSet<Drawing>();
/** For these the list of layers is written, too, once it is empty: a draft tells by it that they are shown again. */
const switched = new WeakSet<Drawing>();
/** As `switched`, for columns: a draft tells by an empty list that the last one was deleted. */
const hadColumns = new WeakSet<Drawing>();
/** As `switched`, for units: a draft tells by those of the scales that nobody's choice holds any more. */
const hadUnits = new WeakSet<Drawing>();

export function drawingElements({ drawing, pageScales, mk }: OpenDrawing): XmlElement[] {
  const viewports = mk?.takeoff.viewports;
  if (pageScales.size > 0 || viewports?.size) measured.add(drawing);
  // Texts of the same scales are the same, whichever was set last.
  const scales = Array.from(pageScales, ([page, scale]) => ({ page, ...scale })).sort((a, b) => a.page - b.page);
  const joins = withMarkedJoins(measureStore.get().joins, drawing.store.all());
  const columns = exportColumnDefs();
  if (columns) hadColumns.add(drawing);
  const areColumnsGone = hadColumns.has(drawing) && isEmptyColumnStore(columnDefsOfDrawing());
  const layers = layersToKeep(appStore.get().layers);
  if (layers.length > 0) switched.add(drawing);
  if (drawing.labelUnits) hadUnits.add(drawing);
  const typed = typedValuesOf(drawing.forms);
  return [
    ...drawing.beside.filter(({ name }) => !MAX_TEXT.has(name) || (name === VIEWPORTS && !viewports)),
    ...(scales.length > 0 ? [makeJsonElement(SCALES, scales)] : []),
    ...(viewports && measured.has(drawing) ? [makeJsonElement(VIEWPORTS, viewports.toJSON())] : []),
    ...(joins.length > 0 ? [makeJsonElement(MATCHLINES, joins)] : []),
    ...(columns ? [makeElement(COLUMNS, [], [columns])] : []),
    ...(areColumnsGone ? [makeJsonElement(COLUMNS, [])] : []),
    ...(switched.has(drawing) ? [makeJsonElement(LAYERS, layers)] : []),
    ...(hadUnits.has(drawing) ? [makeJsonElement(UNITS, unitsOf(drawing))] : []),
    ...(typed.size > 0 ? [makeElement(TYPED_VALUES, [], [typedValuesText(typed)])] : []),
  ];
}

/** With `replace` the drawing loses what the elements don't tell of. Gives sentences about what can't be read. */
export function putDrawingElements(
  { drawing, backend, pageScales, mk }: OpenDrawing,
  elements: readonly XmlElement[],
  { replace, undoable = false }: { readonly replace: boolean; readonly undoable?: boolean },
): string[] {
  const warnings: string[] = [];
  const { pageCount } = backend;

  const scales = textIn(elements, SCALES);
  if (replace) pageScales.clear();
  try {
    for (const { page, scale } of readPageScales(JSON.parse(scales || "[]"), pageCount)) pageScales.set(page, scale);
  } catch {
    warnings.push("Page scales in the file could not be read.");
  }
  appStore.set({ scales: Object.fromEntries(pageScales) });

  const columns = textIn(elements, COLUMNS);
  if (columns) hadColumns.add(drawing);
  if (columns || replace) loadColumnDefs(columns);

  const matchlines = textIn(elements, MATCHLINES);
  if (matchlines !== undefined || replace) measureStore.set({ joins: parseMatchlines(matchlines ?? [], pageCount) });

  const viewports = textIn(elements, VIEWPORTS);
  if (viewports !== undefined) measured.add(drawing);
  if (viewports !== undefined || replace) {
    try {
      const skipped = mk?.takeoff.viewports.load(JSON.parse(viewports || "[]"), pageCount).skipped ?? 0;
      const noun = skipped === 1 ? "viewport" : "viewports";
      if (skipped > 0) warnings.push(`${skipped} ${noun} in the file could not be read.`);
    } catch {
      warnings.push("Viewports in the file could not be read.");
    }
  }

  const units = readDrawingUnits(parseJson(textIn(elements, UNITS) ?? ""));
  // Undo tells by the record itself whether people have chosen others since.
  const areNews = units !== null && !sameFields(units, drawing.labelUnits);
  // Markups that a person loads can be another drawing's.
  if (areNews && (replace || !(drawing.labelUnits || undoable))) {
    drawing.labelUnits = units;
    if (frontDrawing() === drawing) measureAsDrawing();
  }

  const typed = typedIn(elements);
  if (typed.size > 0) {
    const own = typedValuesOf(drawing.forms);
    // What was typed since a draft is newer, but whoever loads a file wants what that says.
    drawing.forms = new Map(undoable ? [...own, ...typed] : [...typed, ...own]);
    const left = formHooks.restored?.(drawing, { undoable });
    if (left) warnings.push(left);
  }

  const others = elements.filter(({ name }) => name !== INCOMPLETE && (!MAX_TEXT.has(name) || name === VIEWPORTS));
  const isReplaced = ({ name }: XmlElement) => replace || others.some((other) => other.name === name);
  drawing.beside = [...drawing.beside.filter((element) => !isReplaced(element)), ...others];
  return warnings;
}

/** What people typed into the form. */
export function typedIn(elements: readonly XmlElement[]): TypedValues {
  return readTypedValues(textIn(elements, TYPED_VALUES) ?? "[]");
}

/** The markup layers that `LAYERS` tells; null when the elements don't tell of layers. */
export function layersIn(
  { drawing }: Pick<OpenDrawing, "drawing">,
  elements: readonly XmlElement[],
): MarkupLayer[] | null {
  const layers = toldLayers(elements);
  if (layers) switched.add(drawing);
  return layers;
}

/** For a copy without some of the markups: whoever gets it needn't know of layers that none of the others is on. */
export function withLayersOf(markups: readonly Annotation[], elements: readonly XmlElement[]): XmlElement[] {
  const used = layersOf(markups);
  return withSomeLayers(elements, ({ name }) => used.has(name));
}

/** For a file of some of the pages: the markups there name their layers, and nobody needs to know of the others. */
export function withoutMadeLayers(elements: readonly XmlElement[]): XmlElement[] {
  return withSomeLayers(elements, ({ visible, locked }) => !visible || locked);
}

function withSomeLayers(elements: readonly XmlElement[], isKept: (layer: MarkupLayer) => boolean): XmlElement[] {
  return elements.map((element) => {
    const layers = toldLayers([element]);
    return layers ? makeJsonElement(LAYERS, layers.filter(isKept)) : element;
  });
}

/** As `layersIn`, for elements that no open drawing has. */
export function toldLayers(elements: readonly XmlElement[]): MarkupLayer[] | null {
  const text = textIn(elements, LAYERS);
  return text === undefined ? null : readLayerStates(text);
}

/** The ids of the markups on layers that these elements tell to be hidden. */
export function idsHiddenByElements(elements: readonly XmlElement[], markups: readonly Annotation[]): Set<string> {
  return idsOnHiddenLayers(toldLayers(elements) ?? [], markups);
}

/** For what comes into a drawing that the person works on already: the scales, viewports and units that it has stay. */
export function addElements(
  open: OpenDrawing,
  elements: readonly XmlElement[],
  { undoable = false }: { readonly undoable?: boolean } = {},
): string[] {
  const { pageScales, mk } = open;
  const before = { scales: [...pageScales], viewports: mk?.takeoff.viewports.all() ?? [] };
  const { joins } = measureStore.get();
  const warnings = putDrawingElements(open, elements, { replace: false, undoable });
  for (const [page, scale] of before.scales) pageScales.set(page, scale);
  for (const viewport of before.viewports) mk?.takeoff.viewports.put(viewport);
  appStore.set({ scales: Object.fromEntries(pageScales) });
  const read = measureStore.get().joins;
  if (read !== joins)
    measureStore.set({ joins: [...read.filter(({ id }) => !joins.some((join) => join.id === id)), ...joins] });
  return warnings;
}

/** What the element of this name says, up to the length that is read of it. */
function textIn(elements: readonly XmlElement[], wanted: string): string | undefined {
  const element = elements.find(({ name }) => name === wanted);
  return element && ownTextOf(element).slice(0, MAX_TEXT.get(wanted));
}

export function ownTextOf({ children }: XmlElement): string {
  return children.filter((child) => typeof child === "string").join("");
}

/** The entries of an element that holds a list. */
export function listIn(elements: readonly XmlElement[], wanted: string): readonly unknown[] {
  const element = elements.find(({ name }) => name === wanted);
  const list = element && parseJson(ownTextOf(element));
  return Array.isArray(list) ? list : [];
}

export function incompleteMark(): XmlElement {
  return makeElement(INCOMPLETE, [], []);
}

export function isIncomplete(elements: readonly XmlElement[]): boolean {
  return elements.some(({ name }) => name === INCOMPLETE);
}
