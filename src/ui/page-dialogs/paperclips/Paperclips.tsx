import "./paperclips.css";
import { deletePageAttachment, downloadPageAttachment, movePageAttachment } from "@app/commands/pages/attachments";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Icon } from "@app/widgets/Icon";
import { useEscape } from "@app/widgets/popup/escape";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { moveRect, rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type KeyboardEvent, type PointerEvent, useState } from "react";
import { type PagePin, PagePins } from "./pagePins";

const MOST_SHOWN = 200;
const LEAST_SIZE = 14;
/** A press that moves less was a click. In pixels. */
const LEAST_WAY = 4;

/** A square in the browser's window. */
interface Square extends Point {
  readonly size: number;
}

interface PlacedPin {
  readonly pin: PagePin;
  readonly square: Square;
}

interface PinsInView {
  readonly view: Rect;
  readonly pins: readonly PlacedPin[];
}

/** They are read by page, and so anew once the pages of an open document have moved. */
interface PinsOfDocument {
  readonly pageIds: readonly string[];
  readonly pins: PagePins;
}

const pinsOfDocuments = new WeakMap<EngineHandles["backend"], PinsOfDocument>();

function pinsInFront(): PagePins | null {
  const backend = engineInFront().engineHandles()?.backend;
  const pageIds = frontDrawing()?.pageIds;
  if (!backend || !pageIds) return null;
  const known = pinsOfDocuments.get(backend);
  if (known?.pageIds === pageIds) return known.pins;
  const pins = new PagePins(backend);
  pinsOfDocuments.set(backend, { pageIds, pins });
  return pins;
}

/** The files that are pinned to the pages in view, as buttons over the sheet. */
export function Paperclips() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isSelecting = useAppStore(({ tool }) => tool === "select");
  const isPlacing = usePagePanelStore(({ box }) => box !== null);
  const [chosen, setChosen] = useState<string | null>(null);
  const [layer, shown] = useOnSheet(isReady, {
    measure: pinsInView,
    keyOf: ({ view, pins }) =>
      [
        halfPixels(...Object.values(view)),
        ...pins.map(({ pin, square: { x, y, size } }) => `${pin.page} ${pin.reference} ${halfPixels(x, y, size)}`),
      ].join(";"),
    goesOn: () => pinsInFront()?.isReading === true,
  });
  useEscape(chosen !== null, () => setChosen(null));
  return (
    <div ref={layer}>
      {shown && shown.pins.length > 0 && (
        <div className="paperclips" style={boxStyle(shown.view)} inert={!isSelecting || isPlacing}>
          {shown.pins.map(({ pin, square }) => (
            <Paperclip
              key={`${pin.page} ${pin.reference}`}
              pin={pin}
              square={square}
              corner={{ x: shown.view.x1, y: shown.view.y1 }}
              isChosen={chosen === pin.reference}
              onChoose={setChosen}
            />
          ))}
        </div>
      )}
    </div>
  );
}

function pinsInView(): PinsInView | null {
  const viewer = engineInFront().engineHandles()?.viewer;
  const pins = pinsInFront();
  if (!viewer || !pins) return null;
  const { left, top, right, bottom } = viewer.element.getBoundingClientRect();
  const placed = viewer.builtPages
    .flatMap((page) => pins.onPage(page))
    .slice(0, MOST_SHOWN)
    .flatMap((pin) => {
      const square = squareOf(pin);
      const isInView =
        square &&
        square.x < right &&
        square.y < bottom &&
        square.x + square.size > left &&
        square.y + square.size > top;
      return isInView ? [{ pin, square }] : [];
    });
  return { view: { x1: left, y1: top, x2: right, y2: bottom }, pins: placed };
}

function squareOf(pin: PagePin): Square | null {
  const box = boxInView(pin);
  return box && { x: box.x1, y: box.y1, size: Math.max(LEAST_SIZE, rectWidth(box), rectHeight(box)) };
}

/** The pin's true place in the browser's window. */
function boxInView({ page, rect }: PagePin): Rect | null {
  const adapter = engineInFront();
  const [from, to] = [adapter.pdfToClient(page, rect.x1, rect.y1), adapter.pdfToClient(page, rect.x2, rect.y2)];
  return from && to && rectFromTwoPoints(from, to);
}

function boxStyle(box: Rect) {
  return { left: box.x1, top: box.y1, width: rectWidth(box), height: rectHeight(box) };
}

interface PaperclipProps extends PlacedPin {
  /** Of the layer, in the browser's window. */
  readonly corner: Point;
  readonly isChosen: boolean;
  readonly onChoose: (reference: string | null) => void;
}

interface Drag {
  readonly from: Point;
  readonly way: Point;
  readonly resizes: boolean;
}

function Paperclip({ pin, square, corner, isChosen, onChoose }: PaperclipProps) {
  const [drag, setDrag] = useState<Drag | null>(null);
  const { x, y, size } = drag ? dragged(square, drag) : square;
  const label = `File on the page: ${pin.description || pin.name}`;
  const open = () => void downloadPageAttachment(pin.reference, pin.name);

  const press = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    onChoose(pin.reference);
    const resizes = event.target instanceof Element && event.target.closest(".grip") !== null;
    setDrag({ from: { x: event.clientX, y: event.clientY }, way: { x: 0, y: 0 }, resizes });
  };
  const move = ({ clientX, clientY, buttons }: PointerEvent) => {
    if (buttons === 0) return;
    setDrag((now) => now && { ...now, way: { x: clientX - now.from.x, y: clientY - now.from.y } });
  };
  const release = () => {
    if (!drag) return;
    const rect = isFar(drag) ? rectAfter(drag, pin, square) : null;
    if (!rect) setDrag(null);
    // It stays where it was put until its page is shown anew.
    else void movePageAttachment(pin.reference, Object.values(rect)).finally(() => setDrag(null));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isDelete = event.key === "Delete" || event.key === "Backspace";
    if (event.key !== "Enter" && !isDelete) return;
    event.preventDefault();
    event.stopPropagation(); // or the selected markups would go
    if (isDelete) void deletePageAttachment(pin.reference);
    else open();
  };
  return (
    <button
      type="button"
      className="paperclip"
      style={{ left: x - corner.x, top: y - corner.y, width: size, height: size }}
      aria-label={label}
      aria-pressed={isChosen}
      title={label}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={() => setDrag(null)}
      onDoubleClick={open}
      onFocus={() => onChoose(pin.reference)}
      onKeyDown={onKeyDown}
    >
      <Icon name="attach" size={Math.max(LEAST_SIZE, size) - 4} />
      {isChosen && <span className="grip" />}
    </button>
  );
}

function isFar({ way }: Drag): boolean {
  return Math.hypot(way.x, way.y) > LEAST_WAY;
}

function dragged({ x, y, size }: Square, drag: Drag): Square {
  const { way, resizes } = drag;
  if (!isFar(drag)) return { x, y, size };
  if (resizes) return { x, y, size: Math.max(LEAST_SIZE, size + Math.max(way.x, way.y)) };
  return { x: x + way.x, y: y + way.y, size };
}

/** Null outside the pin's own page. A pin that is shown larger than it is keeps its size when it is moved. */
function rectAfter(drag: Drag, pin: PagePin, square: Square): Rect | null {
  const adapter = engineInFront();
  const { x, y, size } = dragged(square, drag);
  const own = drag.resizes ? null : boxInView(pin);
  const box = own ? moveRect(own, drag.way.x, drag.way.y) : { x1: x, y1: y, x2: x + size, y2: y + size };
  const [from, to] = [adapter.clientToPdf(box.x1, box.y1), adapter.clientToPdf(box.x2, box.y2)];
  return from?.page === pin.page + 1 && to?.page === pin.page + 1 ? rectFromTwoPoints(from, to) : null;
}
