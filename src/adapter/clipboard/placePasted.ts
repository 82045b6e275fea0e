import { type ToolStyle, toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { PastePosition } from "@app/state/engine-access/operations/clipboard";
import { borderForDash, cloudyBorder, colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, type MarkupBorder, SOLID_BORDER } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { pageToView, viewToPage } from "@quorvel/core/geometry/page";
import { keepRectInside, rectCentre, rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine } from "../engine/openDrawing";
import { boxForText } from "../markups/creation/freeTextBoxes";
import { borderColourOf, textBorderWidth } from "../tools/drawing-tools/styleFields";
import { engineTextStyle } from "../tools/drawing-tools/textLook";
import { readPastedPicture } from "./pastedPictures";

/** The least width at which pasted text wraps, and the part of the page that it may take. */
const LEAST_TEXT_WIDTH = 160;
const PART_OF_PAGE = 0.6;
const PICTURE_PART = 0.9;
/** The part of the view that a picture takes at first: people see it whole, and what is around it. */
const PICTURE_PART_OF_VIEW = 1 / 3;

/** Where something goes that was given no place: under the pointer, else in the middle of what is seen. */
export function pastePosition({ state }: Adapter, pointer: Point | null): PastePosition | null {
  const { viewer, doc } = state;
  if (!viewer || !doc) return null;
  const box = viewer.element.getBoundingClientRect();
  const isInside =
    pointer && pointer.x >= box.left && pointer.x <= box.right && pointer.y >= box.top && pointer.y <= box.bottom;
  const pageAt = ({ x, y }: Point) => viewer.pageAtViewer(viewer.clientToViewer(x, y));
  const under = isInside ? pageAt(pointer) : null;
  if (under) return { page: under.page, point: under.pdf, atPointer: true };
  const middle = pageAt({ x: box.left + box.width / 2, y: box.top + box.height / 2 });
  if (middle) return { page: middle.page, point: middle.pdf, atPointer: false };
  const page = viewer.currentPage;
  return { page, point: rectCentre(doc.backend.geometry(page).cropBox), atPointer: false };
}

interface Placed {
  readonly box: Rect;
  readonly rotation: PageRotation;
}

/** A box of this size at the position: upright for the reader, and on the page. */
function placedBox({ state }: Adapter, { page, point, atPointer }: PastePosition, { width, height }: Size): Placed {
  const crop = state.doc?.backend.geometry(page).cropBox;
  const view = state.viewer?.pageView(page);
  if (!view || !crop) {
    const middle = atPointer ? { x: point.x + width / 2, y: point.y - height / 2 } : point;
    return { box: rectAbout(middle, width, height), rotation: 0 };
  }
  const corner = pageToView(view, point);
  const [shownWidth, shownHeight] = [width * view.zoom, height * view.zoom];
  const x = atPointer ? corner.x : corner.x - shownWidth / 2;
  const y = atPointer ? corner.y : corner.y - shownHeight / 2;
  const onPage = rectFromTwoPoints(
    viewToPage(view, { x, y }),
    viewToPage(view, { x: x + shownWidth, y: y + shownHeight }),
  );
  return { box: rectAbout(rectCentre(keepRectInside(onPage, crop)), width, height), rotation: view.rotation };
}

/** How much of a page fits into the view, upright for the reader and in page units. */
function seenSize({ state: { viewer } }: Adapter, page: PageIndex): Size {
  const zoom = viewer?.pageView(page)?.zoom;
  if (!viewer || !zoom) return { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY };
  const { width, height } = viewer.element.getBoundingClientRect();
  return { width: width / zoom, height: height / zoom };
}

function isTurned(adapter: Adapter, page: number): boolean {
  return (adapter.state.viewer?.pageView(page)?.rotation ?? 0) % 180 !== 0;
}

function add({ store, selection, history }: MarkupEngine, markup: Annotation): void {
  history.flush();
  const [{ id }] = store.add(markup, { origin: "user", source: "create" });
  history.flush();
  selection.set([id]);
}

/** What a new markup keeps besides its shape. */
function common({ state }: Adapter): Pick<Annotation, "author" | "data"> {
  const { author, layer } = appStore.get();
  return {
    author: state.doc?.mk?.store.currentUser ?? (author.trim() || null),
    data: { [MARKUP_DATA_KEYS.layer]: layer, [MARKUP_DATA_KEYS.status]: "open" },
  };
}

export function placeText(adapter: Adapter, text: string, position: PastePosition): void {
  const open = adapter.needDoc();
  const style = toolStyleFor(appStore.get().toolStyles, "freeText");
  const { font: decorations, align, verticalAlign } = engineTextStyle(style);
  const { cropBox } = open.backend.geometry(position.page);
  const strokeWidth = textBorderWidth(style);
  const markup = createAnnotation("freetext", {
    ...common(adapter),
    page: position.page,
    box: cropBox,
    rotation: 0,
    colour: colourFromHex(borderColourOf(style)),
    fillColour: style.fill ? colourFromHex(style.fill) : TRANSPARENT,
    opacity: style.opacity,
    strokeWidth,
    border: strokeWidth > 0 ? textBorderOf(style) : SOLID_BORDER,
    toolName: "freeText",
    kind: "plain",
    font: {
      ...defaultDrawStyle("freetext").font,
      family: style.fontFamily,
      size: style.fontSize,
      colour: colourFromHex(style.color),
      ...decorations,
    },
    align,
    verticalAlign,
    autoSize: "auto",
    callout: null,
    contents: text,
    intent: "FreeText",
  });
  const side = isTurned(adapter, position.page) ? rectHeight(cropBox) : rectWidth(cropBox);
  const { box, capped } = boxForText(markup, text, Math.max(LEAST_TEXT_WIDTH, PART_OF_PAGE * side));
  const placed = placedBox(adapter, position, { width: rectWidth(box), height: rectHeight(box) });
  add(adapter.mk(open), updateAnnotation(markup, { ...placed, ...(capped && { autoSize: "fixed-width" }) }));
}

function textBorderOf({ cloudBorder, lineStyle = "solid", width }: ToolStyle): MarkupBorder {
  return cloudBorder ? cloudyBorder() : borderForDash(lineStyle, width);
}

export async function placePicture(adapter: Adapter, blob: Blob, position: PastePosition): Promise<void> {
  const open = adapter.needDoc();
  const read = await readPastedPicture(blob);
  if (adapter.state.doc !== open) return;
  if (!read.ok) {
    showToast(read.reason, "error");
    return;
  }
  const { pixelWidth, pixelHeight } = read.picture;
  const { cropBox } = open.backend.geometry(position.page);
  const [wide, high] = [rectWidth(cropBox), rectHeight(cropBox)];
  const [width, height] = isTurned(adapter, position.page) ? [high, wide] : [wide, high];
  const seen = seenSize(adapter, position.page);
  const most = {
    width: Math.min(PICTURE_PART * width, PICTURE_PART_OF_VIEW * seen.width),
    height: Math.min(PICTURE_PART * height, PICTURE_PART_OF_VIEW * seen.height),
  };
  const factor = Math.min(1, most.width / pixelWidth, most.height / pixelHeight);
  const size = { width: pixelWidth * factor, height: pixelHeight * factor };
  const stamp = createAnnotation("stamp", {
    ...common(adapter),
    ...placedBox(adapter, { ...position, atPointer: false }, size),
    page: position.page,
    name: "Image",
    subject: "Image",
    toolName: "stamp",
    image: read.picture,
  });
  add(adapter.mk(open), stamp);
}
