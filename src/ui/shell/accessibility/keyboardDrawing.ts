import "./accessibility.css";
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { commentCard } from "@app/markuplist/comments/comments";
import type { MarkupRow } from "@app/model/markupRow";
import { isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { type ToolKind, toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { sheetAsk } from "@app/state/sheetAsk";
import { isTypedAhead } from "@app/state/typeAhead";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { isFocusByKey } from "@app/widgets/view-aids/dialogFocus";
import { drawingPlace, focusDrawing, isLayerOpen, isOnBar } from "@app/widgets/view-aids/drawingPlace";
import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";

/**
 * What Space does: it places one point after the other until Enter; as many as the shape has; the markup itself; it
 * starts and ends a press, between two corners or while a stroke is drawn; or it shows the place that something asks for.
 */
type DrawingKind = "path" | "points" | "place" | "corners" | "stroke" | "pick";

/** They have no use for a cross, or take the keys of what they edit. */
const OTHER_TOOLS: readonly ToolKind[] = ["select", "pan", "contentEdit"];

const TEXT_TOOLS: readonly ToolKind[] = [
  ...(["highlight", "underline", "strikeout", "squiggly", "insertText", "replaceText"] as const),
];

const STROKE_TOOLS: readonly ToolKind[] = ["ink", "freeText", "highlighter", "eraser", ...TEXT_TOOLS];

const CORNER_TOOLS: readonly ToolKind[] = [
  ...(["rectangle", "ellipse", "rectArea", "ellipseArea", "wallOpening", "cloudPlus"] as const),
  ...(["viewport", "redact", "snip", "addImage"] as const),
];

const POINTS_TOOLS: readonly ToolKind[] = [
  ...(["line", "arrow", "arc", "callout", "length", "calibrate"] as const),
  ...(["arcLength", "angle", "radius", "diameter"] as const),
];

const PLACE_TOOLS: readonly ToolKind[] = ["note", "stamp", "count", "geoPoint", "dynamicFill", "addText"];

const TEXTS: { readonly [kind in DrawingKind]: { readonly keys: string; readonly hint: string } } = {
  path: {
    keys: "Arrow keys move the cross, Space places a point, Enter finishes, Escape leaves.",
    hint: "Arrows move, Space places a point, Enter finishes, Esc leaves",
  },
  points: {
    keys: "Arrow keys move the cross, Space places each point, Escape leaves.",
    hint: "Arrows move, Space places each point, Esc leaves",
  },
  place: {
    keys: "Arrow keys move the cross, Space places the markup there, Escape leaves.",
    hint: "Arrows move, Space places it here, Esc leaves",
  },
  corners: {
    keys: "Arrow keys move the cross, Space places each of two corners, Escape leaves.",
    hint: "Arrows move, Space places each of two corners, Esc leaves",
  },
  stroke: {
    keys: "Space starts the stroke, arrow keys move it, Space finishes, Escape leaves.",
    hint: "Space starts, arrows draw, Space finishes, Esc leaves",
  },
  pick: {
    keys: "Arrow keys move the cross, Space picks what is there, Escape leaves.",
    hint: "Arrows move, Space picks what is here, Esc leaves",
  },
};

const OFFER = "Space starts drawing with the arrow keys";

/** No real pointer has it. */
const POINTER_ID = 41;
const STEP = 10;
const FINE_STEP = 1;
const LONG_STEP = 50;
/** Between the cross and the edges of the drawing. */
const MARGIN = 1;

const ARROWS: { readonly [key: string]: Point } = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

const NOT_THE_DRAWING = 'button, a, nav, [role="navigation"], [role="toolbar"], [role="menu"], [role="dialog"]';

let isInstalled = false;

/** Lets the drawing and measuring tools be used with the arrow keys and Space, once Space has turned it on. */
export function installKeyboardDrawing(): void {
  if (isInstalled) return;
  isInstalled = true;
  const drawing = new KeyboardDrawing();
  window.addEventListener("pointermove", (event) => drawing.notePointer(event), true);
  window.addEventListener("pointerdown", (event) => drawing.followPress(event), true);
  window.addEventListener("focusin", ({ target }) => drawing.followFocus(target));
  window.addEventListener("keydown", (event) => drawing.takeKey(event), true);
  appStore.subscribe(() => drawing.followTool());
  sheetAsk.subscribe(() => {
    drawing.followTool();
    if (isFocusByKey()) setTimeout(goWhereAsked); // once the dialog that led here has closed
  });
}

/** What asks may cover the control that had the focus. From a bar people go on by themselves, as with its tools. */
function goWhereAsked(): void {
  if (sheetAsk.get().wanted && !isLayerOpen() && !isOnBar(document.activeElement)) focusDrawing();
}

function kindNow(): DrawingKind | null {
  const { wanted } = sheetAsk.get();
  if (wanted) return ({ box: "corners", place: "place", point: "pick" } as const)[wanted];
  const { tool } = appStore.get();
  if (OTHER_TOOLS.includes(tool)) return null;
  if (STROKE_TOOLS.includes(tool)) return "stroke";
  if (CORNER_TOOLS.includes(tool)) return "corners";
  if (POINTS_TOOLS.includes(tool)) return "points";
  return PLACE_TOOLS.includes(tool) ? "place" : "path";
}

/** Some records keep whole seconds. */
const CLOCK_STEP_MS = 1000;

/** Those of a file may still be read meanwhile, and colleagues draw, too. */
function isMadeSince({ created, notMine }: MarkupRow, since: number): boolean {
  return !notMine && !(Date.parse(created) < since - CLOCK_STEP_MS);
}

class KeyboardDrawing {
  /** In window coordinates; null while it is off. */
  #cross: Point | null = null;
  #isPressed = false;
  /** Whose stroke or first corner the press is. */
  #pressedBy: ToolKind | null = null;
  /** How often the drawing had changed when the stroke began. */
  #changes: number | undefined;
  /** The press is the first corner of a shape, which isn't drawn before there is a second. */
  #isCorner = false;
  /** A cloud is drawn, and a click places its text. */
  #placesText = false;
  #pointer: Point | null = null;
  #tool: ToolKind | null = null;
  /** The markups there were at the last press, and whose they are. */
  #known: { readonly drawing: Drawing | null; readonly markups: readonly MarkupRow[] } | null = null;
  #startedAt = 0;
  #isToTell = false;
  readonly #cursor = new KeyboardCursor();

  notePointer({ isTrusted, pointerId, clientX, clientY }: PointerEvent): void {
    if (isTrusted && pointerId !== POINTER_ID) this.#pointer = { x: clientX, y: clientY };
  }

  /** Who goes on with the mouse means nothing by the next Space but to begin anew. */
  followPress({ isTrusted, pointerId }: PointerEvent): void {
    if (isTrusted && pointerId !== POINTER_ID && this.#cross && !this.#isPressed) this.#end();
  }

  followTool(): void {
    const { tool } = appStore.get();
    if (tool !== "cloudPlus") this.#placesText = false;
    if (this.#pressedBy && this.#pressedBy !== tool) this.#release("pointercancel"); // it went with its tool
    const kind = kindNow();
    if (kind) this.#cursor.tell(TEXTS[kind].hint);
    else if (this.#cross) this.#end();
    this.#offer();
    if (tool !== this.#tool) this.#tellTool(tool, kind);
    this.#tool = tool;
    this.#followMarkups();
  }

  /** Whoever chose it by its key sees neither its button nor the hint. */
  #tellTool(tool: ToolKind, kind: DrawingKind | null): void {
    const place = drawingPlace();
    if (!place?.input.contains(document.activeElement)) return;
    const { label } = toolRegistry.find(({ id }) => id === tool)!;
    const text = kind ? `${label}. ${this.#cross ? TEXTS[kind].keys : `${OFFER}.`}` : `${label} tool.`;
    queueMicrotask(() => appStore.get().tool === tool && announceLive(text)); // a tab brings its own tool, if only to lose it
  }

  /** What came of the presses is told once they are done: a count stands alone until it joins the others. */
  #followMarkups(): void {
    if (!this.#known || this.#isToTell || appStore.get().markups === this.#known.markups) return;
    this.#isToTell = true;
    queueMicrotask(() => {
      this.#isToTell = false;
      this.#tellMarkup();
    });
  }

  /** A length is measured for its value. */
  #tellMarkup(): void {
    if (!this.#known) return;
    const { drawing, markups: before } = this.#known;
    const { markups, tool } = appStore.get();
    this.#known = this.#cross && drawing === frontDrawing() ? { drawing, markups } : null;
    if (drawing !== frontDrawing()) return;
    const values = new Map(before.map(({ id, measurement }) => [id, measurement?.display]));
    const made = markups.find((markup) => !values.has(markup.id) && isMadeSince(markup, this.#startedAt));
    if (made) {
      const { title, value } = commentCard(made, Date.now());
      const note = made.measurement?.noScale ? " No scale set." : "";
      announceLive(value ? `${title} added: ${value}.${note}` : `${title} added.`);
      return;
    }
    const counted = tool === "count" && markups.find(({ id, measurement }) => measurement?.display !== values.get(id));
    if (counted) announceLive(`${commentCard(counted, Date.now()).title}: ${counted.measurement?.display}.`);
  }

  /** Says how it begins, in the ring of the drawing and to screen readers. */
  #offer(): void {
    const place = drawingPlace();
    if (!place) return;
    const text = !this.#cross && kindNow() ? OFFER : "";
    if (place.input.ariaDescription !== text) place.input.ariaDescription = text;
    const room = place.stage.querySelector<HTMLElement>(".viewport-room");
    if (room && room.dataset.keyHint !== text) room.dataset.keyHint = text;
  }

  followFocus(target: EventTarget | null): void {
    this.#offer();
    if (!this.#cross) return;
    if (!(target instanceof Node && drawingPlace()?.stage.contains(target))) this.#end();
    else this.#cursor.toggle(isFromDrawing(target));
  }

  takeKey(event: KeyboardEvent): void {
    const { key, repeat, altKey, metaKey, ctrlKey, shiftKey, defaultPrevented } = event;
    if (altKey || metaKey || defaultPrevented || isTypedAhead()) return;
    if (key === "Escape") {
      if (this.#cross) this.#end(); // the tool gives up its shape, too
      this.#known = null; // what comes now wasn't drawn
      return;
    }
    const kind = kindNow();
    if (!kind || !isFromDrawing(event.target)) return;
    const arrow = this.#cross && Object.hasOwn(ARROWS, key) ? ARROWS[key]! : null;
    if (arrow) {
      const step = shiftKey ? FINE_STEP : ctrlKey ? LONG_STEP : STEP;
      this.#move({ x: arrow.x * step, y: arrow.y * step }, kind);
    } else if ((key === " " && this.#cross) || (key === "Enter" && this.#isCorner)) {
      // Many hold Space to move the sheet: that would pile up points, and counts, on one place.
      if (!repeat) this.#press(kind);
    } else if (key === " " && !ctrlKey && !shiftKey) this.#start(kind);
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  #start(kind: DrawingKind): void {
    const input = drawingPlace()!.input;
    const { left, top, right, bottom } = input.getBoundingClientRect();
    const at = this.#pointer;
    const isInside = at && at.x > left && at.x < right && at.y > top && at.y < bottom;
    // What is selected may lie under the cross: the press would move or resize it, and nobody asked for that.
    const { selection, tool } = appStore.get();
    if (selection.length > 0 && !sheetAsk.get().wanted && tool !== "wallOpening") selectMarkups([]);
    this.#startedAt = Date.now();
    this.#cross = isInside ? at : { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2) };
    input.focus({ preventScroll: true });
    this.#cursor.show(this.#cross, TEXTS[kind].hint);
    this.#offer();
    this.#send("pointermove");
    announceLive(`Keyboard drawing on. ${TEXTS[kind].keys}`);
  }

  /** At the edge of the drawing the view scrolls instead. */
  #move(by: Point, kind: DrawingKind): void {
    const { input } = drawingPlace()!;
    const box = input.getBoundingClientRect();
    const wanted = { x: this.#cross!.x + by.x, y: this.#cross!.y + by.y };
    this.#cross = {
      x: clamp(wanted.x, box.left + MARGIN, box.left + input.clientWidth - MARGIN),
      y: clamp(wanted.y, box.top + MARGIN, box.top + input.clientHeight - MARGIN),
    };
    input.scrollBy({ left: wanted.x - this.#cross.x, top: wanted.y - this.#cross.y, behavior: "instant" });
    this.#cursor.show(this.#cross, TEXTS[kind].hint);
    this.#send("pointermove");
  }

  async #press(kind: DrawingKind): Promise<void> {
    if (!this.#isPressed && !isOnSheet(this.#cross!)) {
      announceLive("Nothing placed: the cross is beside the sheet.");
      return;
    }
    const { toast: before, markups } = appStore.get();
    this.#known = { drawing: frontDrawing(), markups };
    const done = await (this.#isPressed ? this.#endPress(kind) : this.#beginPress(kind));
    const { toast, markups: now } = appStore.get();
    const isTold = (toast && toast !== before) || now.length > markups.length;
    if (!isTold) announceLive(done);
  }

  #endPress(kind: DrawingKind): string | Promise<string> {
    this.#release();
    this.#placesText = appStore.get().tool === "cloudPlus";
    return kind === "stroke" ? resultOfStroke(this.#changes) : "Point placed.";
  }

  #beginPress(kind: DrawingKind): string {
    this.#changes = frontDrawing()?.changes;
    this.#send("pointermove");
    this.#isPressed = true;
    this.#isCorner = kind === "corners" && !this.#placesText;
    this.#placesText = false;
    this.#send("pointerdown");
    // What asked for a single place may have ended with it.
    if (this.#isPressed && kind !== "stroke" && !this.#isCorner) this.#release();
    else if (this.#isPressed) this.#pressedBy = appStore.get().tool;
    if (kind === "pick") return ""; // who asked for the place tells what is there
    return kind === "stroke" ? "Stroke started. Arrow keys draw, Space finishes." : "Point placed.";
  }

  #release(type: "pointerup" | "pointercancel" = "pointerup"): void {
    this.#isPressed = false;
    this.#pressedBy = null;
    this.#isCorner = false;
    this.#send(type);
  }

  #end(): void {
    if (this.#isPressed) this.#release(this.#isCorner ? "pointercancel" : "pointerup");
    this.#cross = null;
    this.#placesText = false;
    this.#cursor.hide();
    this.#offer();
    announceLive("Keyboard drawing off.");
  }

  #send(type: "pointermove" | "pointerdown" | "pointerup" | "pointercancel"): void {
    const { x, y } = this.#cross!;
    drawingPlace()?.input.dispatchEvent(
      new PointerEvent(type, {
        pointerId: POINTER_ID,
        pointerType: "mouse",
        isPrimary: true,
        bubbles: true,
        cancelable: true,
        clientX: x,
        clientY: y,
        button: type === "pointermove" ? -1 : 0,
        buttons: this.#isPressed ? 1 : 0,
      }),
    );
  }
}

function isOnSheet({ x, y }: Point): boolean {
  const sheets = [...(drawingPlace()?.stage.querySelectorAll(".page[data-page]") ?? [])];
  return sheets.some((sheet) => {
    const { left, top, right, bottom } = sheet.getBoundingClientRect();
    return x >= left && x <= right && y >= top && y <= bottom;
  });
}

/** Some tools need something under the stroke, and the text of a page may still be on its way. */
async function resultOfStroke(changesBefore: number | undefined): Promise<string> {
  const { tool } = appStore.get();
  const isTextTool = TEXT_TOOLS.includes(tool);
  if (!isTextTool && tool !== "eraser") return "Stroke finished.";
  await callEngine("Drawing", (adapter) => adapter.engineHandles()?.markup?.tools.active?.whenIdle);
  if (frontDrawing()?.changes !== changesBefore) return "Stroke finished.";
  return isTextTool ? "No text there." : "Nothing to erase there.";
}

function isFromDrawing(target: EventTarget | null): boolean {
  if (!(target instanceof Element) || isTextEntryTarget(target)) return false;
  return target.closest(".stage") !== null && !target.closest(NOT_THE_DRAWING) && !isLayerOpen();
}

/** The cross, with what its keys do beside it. */
class KeyboardCursor {
  #element: HTMLElement | null = null;

  show({ x, y }: Point, text: string): void {
    this.#element ??= makeCursor();
    const element = this.#element;
    this.tell(text);
    element.style.left = `${x}px`;
    element.style.top = `${y}px`;
    element.dataset.x = String(Math.round(x));
    element.dataset.y = String(Math.round(y));
    const hint = element.firstElementChild!;
    const { width, height } = hint.getBoundingClientRect();
    const zoom = hint.currentCSSZoom ?? 1;
    element.classList.toggle("flip-x", x + HINT_OFFSET.x * zoom + width > window.innerWidth - 2);
    element.classList.toggle("flip-y", y + HINT_OFFSET.y * zoom + height > window.innerHeight - 2);
  }

  tell(text: string): void {
    const hint = this.#element?.firstElementChild;
    if (hint && hint.textContent !== text) hint.textContent = text;
  }

  /** It is out of the way while a field or a bar over the sheet has the keys. */
  toggle(isShown: boolean): void {
    if (this.#element) this.#element.hidden = !isShown;
  }

  hide(): void {
    this.#element?.remove();
    this.#element = null;
  }
}

/** As the style sheet places it. */
const HINT_OFFSET: Point = { x: 18, y: 14 };

function makeCursor(): HTMLElement {
  const element = document.createElement("div");
  element.className = "kbd-draw-cursor";
  element.ariaHidden = "true";
  const hint = document.createElement("span");
  hint.dataset.testid = "kbd-draw-hint";
  element.append(hint);
  document.body.append(element);
  return element;
}
