/*
 * Writes new normal appearances into widgets, for text and choice fields and for buttons whose
 * present look can't be placed. The chosen widgets are spread into one entry per state and drawn
 * by a single painter, which is prepared with their looks beforehand and finished after the last
 * drawing. Each drawing is stored before the next one starts, because a widget's later states are
 * added to the appearance that its earlier ones left.
 */
import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry } from "../../content/pictures/appearancePlacement";
import { PageResources } from "../pageDrawing";
import { type FieldLook, fieldType, flatFieldLook, isToggleWidget } from "./fieldLooks";
import { FieldPainter } from "./fieldPainter";

const OFF = PDFName.of("Off");

/** A widget in one of its states, or in the only one. */
interface WidgetState {
  readonly widget: PDFDict;
  readonly state: PDFName | null;
  readonly look: FieldLook | null;
}

/**
 * Gives the fields of a form that asks its readers for new looks those that they would draw. False when some can't be drawn,
 * and still have to be by the readers.
 */
export async function giveLooks(document: PDFDocument, widgets: readonly PDFDict[]): Promise<boolean> {
  const { catalog, context } = document;
  const form = dictEntry(catalog, "AcroForm");
  const states = widgets.filter(needsLook).map((widget) => statesOf(widget, form));
  const painter = await FieldPainter.for(
    document,
    states.flat().flatMap(({ look }) => look ?? []),
  );
  // A toggle for which only Off is known has no name for its other state, so the result is false
  // even if Off is drawn. Widgets without states carry null, which passes.
  let isWhole = states.every((list) => list.some(({ state }) => state !== OFF));
  for (const { widget, state, look } of states.flat()) {
    // Stands in for a page: the painter's resources gather in this empty dictionary and then move
    // into the appearance.
    const holder = context.obj({});
    const resources = new PageResources(holder);
    // A state without a look gets an empty stream, so it shows nothing. Null from the painter
    // leaves the old appearance in place.
    const content = look ? await painter.draw(look, () => resources) : "";
    if (content === null) isWhole = false;
    else setLook(widget, state, content, entryOf(holder, "Resources"));
  }
  painter.finish();
  return isWhole;
}

/** Texts may show another value than the field has. Buttons keep what they have, unless no reader can place it. */
function needsLook(widget: PDFDict): boolean {
  const type = fieldType(widget);
  if (!boxEntry(widget, "Rect")) return false;
  if (type !== "Btn") return type === "Tx" || type === "Ch";
  const normal = normalLooks(widget);
  const streams = normal instanceof PDFDict ? normal.values().map((value) => widget.context.lookup(value)) : [normal];
  // One stream with a box is enough to keep a button as it is, even if its other states have none.
  return !streams.some((stream) => stream instanceof PDFStream && boxEntry(stream.dict, "BBox"));
}

function normalLooks(widget: PDFDict): PDFObject | undefined {
  const looks = dictEntry(widget, "AP");
  return looks ? entryOf(looks, "N") : undefined;
}

function statesOf(widget: PDFDict, form: PDFDict | null): WidgetState[] {
  const rect = boxEntry(widget, "Rect")!;
  if (!isToggleWidget(widget)) return [{ widget, state: null, look: flatFieldLook(widget, rect, form) }];
  const normal = normalLooks(widget);
  const current = entryOf(widget, "AS");
  // With /Yes in the appearance and /Yes as present state, this gives Yes and Off, each once.
  const states = new Set([
    ...(normal instanceof PDFDict ? normal.keys() : []),
    ...(current instanceof PDFName ? [current] : []),
    OFF,
  ]);
  return Array.from(states, (state) => {
    // The state is set on a copy, so the widget keeps its own AS.
    const inState = widget.clone();
    inState.set(PDFName.of("AS"), state);
    return { widget, state, look: flatFieldLook(inState, rect, form) };
  });
}

function setLook(widget: PDFDict, state: PDFName | null, content: string, resources: PDFObject | undefined): void {
  const { context } = widget;
  const box = boxEntry(widget, "Rect")!;
  const stream = context.flateStream(content, {
    Type: "XObject",
    Subtype: "Form",
    BBox: [box.x1, box.y1, box.x2, box.y2],
    Resources: resources ?? {},
  });
  // Copies keep the other entries, such as states stored before, and leave a dictionary that
  // several widgets share unchanged.
  const looks = dictEntry(widget, "AP")?.clone() ?? context.obj({});
  const normal = state === null ? null : (dictEntry(looks, "N")?.clone() ?? context.obj({}));
  const ref = context.register(stream);
  if (state) normal?.set(state, ref);
  looks.set(PDFName.of("N"), normal ?? ref);
  widget.set(PDFName.of("AP"), looks);
}
