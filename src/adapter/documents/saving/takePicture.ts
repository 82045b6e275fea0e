import { DrawingLeftError } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { markupsAsTyped } from "@app/state/drawing/typing";
import { needsFormValues, withFormValues } from "@app/state/engine-access/hooks/adapterHooks";
import { reviewHooks } from "@app/state/reviewFolder";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, REVIEW_STATUSES } from "@quorvel/annotations/model/markupRecord";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { TYPED_VALUES } from "../../markups/exchange/drawingElements";
import { idsOnHiddenLayers, unseenMarkups } from "../../markups/exchange/layerStates";
import { ownLookStillValid } from "../readers/ownLook";
import { isAsRead, leavesBeside } from "./asRead";
import { pageViewports, withLostScales } from "./pageViewports";
import { unannotated } from "./written";

/**
 * All that a save needs of the drawing in front. What is drawn after the call isn't in it. For a save that `takesInput`,
 * fields store what is being typed in them; whoever only looks at the drawing leaves them alone.
 */
export async function takePicture(adapter: Adapter, { takesInput = false } = {}): Promise<SavePicture> {
  adapter.requireEngine("annotations");
  const { drawing } = adapter.needDoc();
  await adapter.settleBackgroundWork();
  const open = adapter.needDoc();
  if (open.drawing !== drawing) throw new DrawingLeftError(drawing);
  if (takesInput) adapter.keepInput(); // a text that has yet to go onto its page counts as a change after this picture
  const { token, changes } = drawing;
  const markups = markupsAsTyped(drawing);
  const unseen = unseenMarkups(adapter.state);
  const picture = { drawing, token, changes, markups, unseen, options: writeOptions(adapter, open) };
  const content = drawing.bytes ?? drawing.file;
  if (!needsFormValues()) {
    if (!content) throw new Error("the drawing's bytes are not held and it has no file to read");
    return { ...picture, bytes: content };
  }
  return { ...picture, bytes: await withFormValues(await adapter.readWhole(open)) };
}

/** Nothing in them asks the engine later: by then another drawing may be in front. */
function writeOptions(adapter: Adapter, open: OpenDrawing): MarkupWriteOptions {
  const { drawing } = open;
  const looks = new Map(drawing.looks);
  return {
    heldIds: new Set(drawing.heldIds),
    untouched: (markup) => isAsRead(drawing, markup),
    objectOf: (id) => looks.get(id)?.appearance?.pdfId,
    keepOwn: ownLookStillValid,
    status: statusOf,
    hiddenByLayer: idsOnHiddenLayers(adapter.state.layers, drawing.store.all()),
    layerFrom: (id) => looks.get(id)?.layerFrom,
    measure: (markup) => adapter.labelRecord(markup, "pdf"),
    textLines: open.mk?.takeoff.textLines(),
    ...besideOptions(adapter, open),
  };
}

function besideOptions(
  adapter: Adapter,
  open: OpenDrawing,
): Pick<MarkupWriteOptions, "other" | "viewports" | "leavesBeside"> {
  const { drawing } = open;
  if (drawing.ownMarkups !== "read") return {}; // nobody knows what else the file holds
  const elements = adapter.otherElements(open).filter(({ name }) => name !== TYPED_VALUES); // they are in the fields
  const other = reviewHooks.besideToSave?.(drawing, elements) ?? elements;
  const viewports = pageViewports({
    pageScales: open.pageScales,
    viewports: open.mk?.takeoff.viewports.all() ?? [],
    pageAt: (page) => (page < open.backend.pageCount ? open.backend.geometry(page) : undefined),
    precision: adapter.state.toolOptions.precision,
  });
  return {
    other,
    viewports: withLostScales(drawing, viewports),
    leavesBeside: leavesBeside(drawing, [...other, ...unannotated(drawing.store.all())]),
  };
}

function statusOf({ data }: Annotation) {
  return REVIEW_STATUSES.find((status) => status === data[MARKUP_DATA_KEYS.status]) ?? "open";
}
