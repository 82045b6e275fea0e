/*
 * Places pasted text and pictures on a sheet as new, selected markups. A position in page
 * coordinates is found first, from the pointer or the view. The box is then worked out in the
 * coordinates of the sheet as the reader sees it, and markupOnSheet carries the finished markup
 * over to the page just before it is added. Text is measured to get its box, while a picture is
 * fitted to sheet and view unless it is a snip with a size of its own.
 */
import { type ToolStyle, toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { copiedSnipOf } from "@app/state/copiedSnip";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { PastePosition } from "@app/state/engine-access/operations/clipboard";
import { borderForDash, cloudyBorder, colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, type MarkupBorder, SOLID_BORDER } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine } from "../engine/openDrawing";
import { boxForText } from "../markups/creation/freeTextBoxes";
import { tellIfHidden } from "../markups/creation/hiddenLayer";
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
  // Gives nothing where no page lies, as between two sheets, so both the pointer and the middle of
  // the view can fail and the next choice is tried.
  const pageAt = ({ x, y }: Point) => viewer.pageAtViewer(viewer.clientToViewer(x, y));
  const under = isInside ? pageAt(pointer) : null;
  if (under) return { page: under.page, point: under.pdf, atPointer: true };
  const middle = pageAt({ x: box.left + box.width / 2, y: box.top + box.height / 2 });
  if (middle) return { page: middle.page, point: middle.pdf, atPointer: false };
  // No sheet lies under the middle either, so the centre of the current page's visible area has to
  // do.
  const page = viewer.currentPage;
  return { page, point: rectCentre(doc.backend.geometry(page).cropBox), atPointer: false };
}

/** A box of this size at the position, as the reader sees it: inside the sheet, or from its upper left corner. */
function boxAt(sheet: ReaderSpace, { point, atPointer }: PastePosition, { width, height }: Size): Rect {
  // The y axis points up here, so y2 is the top edge. At the pointer the point becomes the upper
  // left corner, otherwise the centre.
  const at = transformPoint(sheet.fromPage, point);
  // On a sheet 600 wide, a box 200 wide centred at 550 would start at 450 and is moved back to
  // 400. A box wider than the sheet starts at 0 and runs over the right edge.
  const x1 = clamp(atPointer ? at.x : at.x - width / 2, 0, Math.max(0, sheet.width - width));
  // The top is at least the box's height, which keeps the bottom at 0 or above. A box taller than
  // the sheet starts at the top edge and runs out below.
  const y2 = clamp(atPointer ? at.y : at.y + height / 2, Math.min(height, sheet.height), sheet.height);
  return { x1, y1: y2 - height, x2: x1 + width, y2 };
}

/** How much of a sheet fits into the view, in points of paper. */
function seenSize({ state: { viewer } }: Adapter): Size {
  // Infinity drops out of the Math.min in placePicture, so that only the sheet limits the picture.
  if (!viewer) return { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY };
  const { width, height } = viewer.element.getBoundingClientRect();
  return { width: width / viewer.zoom, height: height / viewer.zoom };
}

function add({ store, selection, history }: MarkupEngine, markup: Annotation): void {
  // Flushing before and after keeps the new markup apart from other changes in the history. The
  // selection comes last because it needs the id that the store gives.
  history.flush();
  const [{ id }] = store.add(markup, { origin: "user", source: "create" });
  history.flush();
  selection.set([id]);
  tellIfHidden([markup]);
}

/** What a new markup keeps besides its shape. */
function common({ state }: Adapter): Pick<Annotation, "author" | "data"> {
  // The name in the app store counts only when the markup store names no user, and a blank one
  // becomes null.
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
  // Positions count pages from 0, readerSpace from 1.
  const sheet = adapter.readerSpace(position.page + 1);
  if (!sheet) return;
  const strokeWidth = textBorderWidth(style);
  // The box is provisional: it spans the whole sheet until the text has been measured with this
  // style.
  const markup = createAnnotation("freetext", {
    ...common(adapter),
    page: position.page,
    box: { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height },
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
  // A sheet 600 wide lets text grow to 360. One 200 wide would allow only 120, so the least width
  // of 160 applies.
  const { box, capped } = boxForText(markup, text, Math.max(LEAST_TEXT_WIDTH, PART_OF_PAGE * sheet.width));
  const placed = boxAt(sheet, position, { width: rectWidth(box), height: rectHeight(box) });
  // Text that reached the limit keeps its width from now on; shorter text stays on automatic size.
  const fitted = updateAnnotation(markup, { box: placed, ...(capped && { autoSize: "fixed-width" }) });
  add(adapter.mk(open), markupOnSheet(fitted, sheet));
}

/**
 * A cloud takes precedence over the line style. Borders without width don't get here, as placeText
 * gives those SOLID_BORDER.
 */
function textBorderOf({ cloudBorder, lineStyle = "solid", width }: ToolStyle): MarkupBorder {
  return cloudBorder ? cloudyBorder() : borderForDash(lineStyle, width);
}

/** How large a part that was copied from a sheet is at the scale of this one. Null for other pictures, and without room. */
function snipSize(adapter: Adapter, pixels: Size, place: Annotation, sheet: Size): Size | null {
  // The pixel size alone tells whether the picture is the part that was copied.
  const snip = copiedSnipOf(pixels);
  if (!snip) return null;
  const scale = adapter.scaleIn(place.page, place.rect);
  // A snip 200 points wide at 0.02 metres per point becomes 400 wide where a point stands for
  // 0.01. When either scale is unknown, it keeps its size on paper.
  const factor = snip.metresPerPoint && scale ? snip.metresPerPoint / worldMetresPerPoint(scale) : 1;
  const size = { width: snip.size.width * factor, height: snip.size.height * factor };
  return size.width <= sheet.width && size.height <= sheet.height ? size : null;
}

/** Session servers refuse large markups, and the photo of a phone would be one: nobody else would see it. */
const SHARED_SIDE = 1280;

export async function placePicture(adapter: Adapter, blob: Blob, position: PastePosition): Promise<void> {
  const open = adapter.needDoc();
  const isShared = Boolean(liveSessionHooks.savingOf?.(open.drawing));
  const read = await readPastedPicture(blob, isShared ? SHARED_SIDE : undefined);
  // Reading takes time, and another drawing may be in front by now. The picture is dropped then,
  // without a message.
  if (adapter.state.doc !== open) return;
  if (!read.ok) {
    showToast(read.reason, "error");
    return;
  }
  const { pixelWidth, pixelHeight } = read.picture;
  const sheet = adapter.readerSpace(position.page + 1);
  if (!sheet) return;
  const seen = seenSize(adapter);
  // With a sheet of 600 by 800 and a view that shows 900 by 600 points, the limits are 300 by 200.
  const most = {
    width: Math.min(PICTURE_PART * sheet.width, PICTURE_PART_OF_VIEW * seen.width),
    height: Math.min(PICTURE_PART * sheet.height, PICTURE_PART_OF_VIEW * seen.height),
  };
  // Both sides share one factor, which keeps the proportions: 1200 by 400 pixels within 300 by 200
  // gives 0.25, so 300 by 100. The 1 keeps small pictures from being enlarged beyond a point per
  // pixel.
  const factor = Math.min(1, most.width / pixelWidth, most.height / pixelHeight);
  // Unlike text, a picture is centred on the point even when that is under the pointer.
  const placed = (size: Size) => boxAt(sheet, { ...position, atPointer: false }, size);
  const stamp = createAnnotation("stamp", {
    ...common(adapter),
    box: placed({ width: pixelWidth * factor, height: pixelHeight * factor }),
    rotation: 0,
    page: position.page,
    name: "Image",
    subject: "Image",
    toolName: "stamp",
    image: read.picture,
  });
  const pixels = { width: pixelWidth, height: pixelHeight };
  // The scale can differ from place to place on a page, so the fitted stamp is carried to the page
  // first to look up the scale where it lies.
  const snip = snipSize(adapter, pixels, markupOnSheet(stamp, sheet), sheet);
  // Starts from the stamp that is still in the reader's coordinates, so the line below carries it
  // over only once.
  const sized = snip ? updateAnnotation(stamp, { box: placed(snip) }) : stamp;
  add(adapter.mk(open), markupOnSheet(sized, sheet));
  if (isShared && read.isMadeSmaller) {
    showToast(`In a live session the longer side of a picture has ${SHARED_SIDE} pixels at most.`);
  }
}
