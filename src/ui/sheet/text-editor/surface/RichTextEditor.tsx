/*
 * Lays an editable element over the text box being edited and hands what happens in it to a
 * TextSession. A loop on animation frames looks up the box's place and ends typing when the box or
 * its page is gone; a changed place renders the editor anew, and the look is worked out from it.
 * React renders the surface without children: the session is opened on the element and hears of
 * input through browser listeners, and the text returns through session.typed. While typing, the
 * box as it then stands is published with setLiveTextBox, and withdrawn when the editor closes.
 */
import "./textEditor.css";
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { canMeanText, isMacPlatform } from "@app/model/shortcuts/shortcutKeys";
import { storeInFront } from "@app/state/engine-access/adapterAccess";
import { endTextEdit, setLiveTextBox, useShapeEdit } from "@app/state/textEditing";
import { useStore } from "@app/state/useStore";
import { useEscape } from "@app/widgets/popup/escape";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { normaliseLineBreaks } from "@quorvel/annotations/rich-text/lineBreaks";
import { cssColour, isTransparent } from "@quorvel/core/geometry/colour";
import { canvasFont } from "@quorvel/viewer/painting/canvasFont";
import {
  type ClipboardEvent,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { calloutBoxWhileTyping, roomWhileTyping, typingLayout } from "../model/boxWhileTyping";
import { formatKeyFlag, isFormatInput, typingDirection, undoKey } from "../model/editorText";
import { toggleFontFlag } from "../model/fontChanges";
import { type EditorGeometry, editorGeometry, isSameGeometry } from "../model/screenPlaces";
import { cssFamily, selectText } from "../model/surfaceContent";
import { layoutScale, measureOnCanvas, minLayoutPx, renderCheck, wrapBreakMode } from "../model/surfaceLayout";
import { TextStylePopup } from "./TextStylePopup";
import { TextSession } from "./textSession";

/** Types in the text box that is being edited, where it stands on the sheet. */
export function RichTextEditor() {
  const id = useShapeEdit((edit) => edit.id);
  const isFresh = useShapeEdit((edit) => edit.fresh);
  if (id === null) return null;
  // The key makes another id mount a new editor. Without it the session below, which is created
  // once, would go on with the former box.
  return <OpenEditor key={id} id={id} isFresh={isFresh} />;
}

function OpenEditor({ id, isFresh }: { readonly id: string; readonly isFresh: boolean }) {
  // The initialiser runs once per mounting, so renders share one session. It is null when the
  // markup has gone or isn't a free text.
  const [session] = useState(() => {
    const store = storeInFront();
    const markup = store?.get(id);
    return store && markup?.type === "freetext" ? new TextSession(markup, store, isFresh) : null;
  });
  const place = useEditorPlace(session);
  // What floats over the sheet stands in one layer, which the bars cut off.
  const layer = document.querySelector(".viewport-room");
  if (!session || !place || !layer) return null;
  return createPortal(<Editor session={session} {...place} layer={layer} />, layer);
}

/**
 * Markup and geometry come from the same look, so they fit each other.
 */
interface EditorPlace {
  readonly markup: FreeTextMarkup;
  readonly geometry: EditorGeometry;
}

/** Follows the text box on every frame. Without it, or without its page on the screen, typing ends. */
function useEditorPlace(session: TextSession | null): EditorPlace | null {
  const [place, setPlace] = useState(() => session && placeOf(session));
  useEffect(() => {
    if (!session) return;
    // Before the first place is found the page may still have to be laid out, so a missing place
    // is waited for. Once there was one, losing it ends typing.
    let hadPlace = false;
    let frame = requestAnimationFrame(function look() {
      const now = placeOf(session);
      if (!session.markup || (hadPlace && !now)) {
        endTextEdit();
        return;
      }
      hadPlace ||= now !== null;
      // Each look builds a new object. Giving back the former one when nothing moved lets React
      // skip the render, which would otherwise come on every frame.
      setPlace((before) => {
        const isSame =
          before?.markup === now?.markup && isSameGeometry(before?.geometry ?? null, now?.geometry ?? null);
        return isSame ? before : now;
      });
      frame = requestAnimationFrame(look);
    });
    // The variable holds the latest request, as the loop overwrites it each time round.
    return () => cancelAnimationFrame(frame);
  }, [session]);
  return place;
}

function placeOf({ markup }: TextSession): EditorPlace | null {
  const geometry = markup && editorGeometry(markup);
  return geometry ? { markup, geometry } : null;
}

interface EditorProps extends EditorPlace {
  readonly session: TextSession;
  readonly layer: Element;
}

function Editor({ session, markup, geometry, layer }: EditorProps) {
  const surface = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLDivElement>(null);
  const text = useStore(session.typed, (typed) => typed.text);
  const look = textBoxLook(session, markup, geometry, text, layer);

  // Layout effects run in the order they are written and before the browser paints: the session
  // has its element before the input listeners are added and the height is read.
  useLayoutEffect(() => session.open(surface.current!), [session]);
  useEffect(() => (session.fresh ? refusePressOutside(surface.current!) : undefined), [session]);
  useEffect(() => {
    const { measured } = session;
    // Worked out again whenever the text or the markup changes; null withdraws the live box.
    const live = calloutBoxWhileTyping(measured, text, roomWhileTyping(measured));
    setLiveTextBox(live && { base: markup, ...live });
  }, [session, markup, text]);
  // Kept apart, with no dependencies, so that it runs only at unmounting. As a cleanup of the
  // effect above it would take the live box away between keystrokes.
  useEffect(() => () => setLiveTextBox(null), []);
  useEscape(true, () => {
    endTextEdit();
    focusSheet();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // Handlers further up must not take typed characters for shortcuts. This stands before the
    // check for composing, so it holds during composition too.
    if (canMeanText(event)) event.stopPropagation();
    // While an input method composes, Enter and the like belong to it.
    if (event.nativeEvent.isComposing) return;
    const flag = formatKeyFlag(event, isMacPlatform());
    const undo = undoKey(event);
    const ends = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    // Other keys are left to the browser, whose changes arrive as beforeinput and input.
    if (!flag && !undo && !ends) return;
    event.preventDefault();
    // The session gets the flag first. Only if it doesn't take it is the font of the whole markup
    // changed.
    if (flag && !session.toggleFlag(flag)) changeFont(session, () => toggleFontFlag(markup.id, flag));
    if (undo) session[undo]();
    // Unlike Escape, this also clears the selection.
    if (ends) {
      endTextEdit();
      selectMarkups([]);
      focusSheet();
    }
  };
  const onCopy = (event: ClipboardEvent) => {
    // Serves copy and cut. With nothing selected the event is left alone; otherwise the default
    // has to be prevented, or the browser would ignore the data set here.
    const selected = session.selectedText();
    if (selected === "") return;
    event.preventDefault();
    event.clipboardData.setData("text/plain", selected);
    if (event.type === "cut") session.insert("", true);
  };
  const onPressBeside = (event: MouseEvent<HTMLElement>) => {
    // Inside the text the browser places the caret. A press on the padding around it would take
    // the focus away, so it is stopped and the caret goes to the end.
    if (surface.current?.contains(event.target as Node)) return;
    event.preventDefault();
    // Of two closing line breaks the last isn't counted: "ab\n\n" gives 3, and so does "ab\n".
    const end = surface.current!.textContent.replace(/\n\n$/, "\n").length;
    surface.current!.focus({ preventScroll: true });
    selectText(surface.current!, end, end);
  };

  useLayoutEffect(() => followInput(surface.current!, session), [session]);
  // Small text is laid out larger and shown shrunk: its room has to shrink with it.
  useLayoutEffect(() => {
    // Runs after every render, as text and zoom both change the height. A transform leaves
    // offsetHeight as it was laid out, so 32 pixels at scale 2 need a room of 16.
    const { parentElement, offsetHeight } = surface.current!;
    parentElement!.style.height = look.scale === 1 ? "" : `${offsetHeight / look.scale}px`;
  });
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press beside the text goes into the text */}
      <div
        ref={frame}
        className="text-box-editor"
        style={look.frame}
        data-align={markup.verticalAlign}
        onMouseDown={onPressBeside}
      >
        <div className="fit" style={look.fit}>
          {/* biome-ignore lint/a11y/useSemanticElements: a field can't hold characters of several styles */}
          <div
            ref={surface}
            className="surface"
            style={look.surface}
            role="textbox"
            tabIndex={0}
            aria-multiline="true"
            aria-label={markup.callout ? "Callout text" : "Text box text"}
            contentEditable="plaintext-only"
            suppressContentEditableWarning
            spellCheck={false}
            dir={typingDirection(text)}
            onKeyDown={onKeyDown}
            onKeyUp={(event) => event.stopPropagation()}
            onCopy={onCopy}
            onCut={onCopy}
            onPaste={(event) => {
              // Only plain text is taken over; the browser's own paste is stopped and the session
              // inserts it in place of the selection.
              event.preventDefault();
              session.insert(normaliseLineBreaks(event.clipboardData.getData("text/plain")), true);
            }}
            onDrop={(event) => event.preventDefault()}
            onBlur={() => {
              // The whole window may have lost the focus: people fetch texts from elsewhere.
              if (document.activeElement === surface.current) session.keep();
              else session.finish();
            }}
          />
        </div>
      </div>
      <TextStylePopup session={session} id={markup.id} frame={frame} layer={layer} />
    </>
  );
}

/** The box is fitted to the stored text, which has to be the typed one by then. */
function changeFont(session: TextSession, change: () => unknown): void {
  session.keep();
  change();
}

function focusSheet(): void {
  document.querySelector<HTMLElement>('[data-testid="viewport"]')?.focus({ preventScroll: true });
}

/** The press that made the text box must not take the focus out of it again. */
function refusePressOutside(surface: HTMLElement): () => void {
  // Preventing the default of mousedown keeps the focus where it is. Listening in the capture
  // phase on the window comes before handlers on elements further down.
  const refuse = (event: globalThis.MouseEvent) => {
    if (!surface.contains(event.target as Node)) event.preventDefault();
  };
  window.addEventListener("mousedown", refuse, true);
  const stop = () => window.removeEventListener("mousedown", refuse, true);
  // Without a delay, the timer still waits for the running event to finish. Later presses outside
  // may then take the focus, and the blur finishes the session.
  const timer = setTimeout(stop);
  return () => {
    clearTimeout(timer);
    stop();
  };
}

/** React doesn't tell of these events as the browser does. */
function followInput(surface: HTMLElement, session: TextSession): () => void {
  const beforeInput = (event: InputEvent) => {
    const { inputType, cancelable } = event;
    if (inputType === "historyUndo" || inputType === "historyRedo") {
      // If the browser's own undo can't be stopped, the session's must not run on top of it, or
      // two steps would be undone.
      if (!cancelable) return;
      event.preventDefault();
      if (inputType === "historyUndo") session.undo();
      else session.redo();
    } else if (isFormatInput(inputType)) {
      event.preventDefault();
    } else if (inputType === "insertParagraph" || inputType === "insertLineBreak") {
      // The browser could put in elements of its own for a new line. A "\n" stays in the text
      // nodes, by which offsets are counted.
      event.preventDefault();
      session.insert("\n");
    } else {
      // The session is told before the surface changes, and by the input event once it has.
      session.beforeChange();
    }
  };
  // Removing needs the very functions that were added, so both loops go through one list.
  const listeners: readonly [string, EventListener][] = [
    ["beforeinput", beforeInput as EventListener],
    ["input", () => session.changed()],
    ["compositionstart", () => session.startComposing()],
    ["compositionend", () => session.endComposing()],
  ];
  for (const [name, listener] of listeners) surface.addEventListener(name, listener);
  return () => {
    for (const [name, listener] of listeners) surface.removeEventListener(name, listener);
  };
}

/**
 * In screen pixels, for upright boxes whose width isn't automatic: 60 is widened to 80. Turned and
 * automatic ones take the width of the typing layout.
 */
const LEAST_WIDTH = 80;

interface TextBoxLook {
  readonly frame: CSSProperties;
  /** Of the part that is as large as the text is shown. */
  readonly fit: CSSProperties;
  readonly surface: CSSProperties;
  readonly scale: number;
}

function textBoxLook(
  session: TextSession,
  markup: FreeTextMarkup,
  geometry: EditorGeometry,
  text: string,
  layer: Element,
): TextBoxLook {
  const { font, align, autoSize, fillColour } = markup;
  const { zoom, turn } = geometry;
  // Geometry is in window coordinates, while the frame is placed from the layer's corner.
  const origin = layer.getBoundingClientRect();
  const typing = typingLayout(session.measured, text);
  // A wrap width of 0 means that lines are never wrapped and the box grows with them.
  const followsText = typing.wrapWidth === 0;
  const width = turn || autoSize === "auto" ? typing.width * zoom : Math.max(LEAST_WIDTH, geometry.width);
  // A font of 4 at zoom 1, with a least size of 8, gets scale 2: it is laid out at 8 pixels and
  // drawn through scale(0.5). The wrap width is doubled likewise, so lines break where they would
  // at the shown size.
  const layout = layoutScale({
    fontPt: font.size,
    wrapPt: typing.width - 2 * typing.inset,
    padPt: typing.padding,
    zoom,
    minLayoutPx: minLayoutPx(),
  });
  // Typing needs an opaque ground, so a fill that lets anything through is replaced by white.
  const paper = isTransparent(fillColour) || fillColour.a < 1 ? "#ffffff" : cssColour({ ...fillColour, a: 1 });
  // Serves only renderCheck, at the size laid out; where the two ways of rendering differ in
  // width, the letters get a hairline stroke.
  const cssFont = canvasFont({ ...font, size: layout.fontPx });
  const ink = cssColour({ ...font.colour, a: 1 });
  const lines = [font.underline && "underline", font.strikeout && "line-through"].filter(Boolean).join(" ");
  // An upright box is at least 1.4 font sizes and 6 pixels high: with a font of 12 at zoom 1 that
  // is 22.8.
  return {
    scale: layout.scale,
    frame: {
      left: geometry.left - origin.left,
      top: geometry.top - origin.top,
      width,
      minHeight: turn
        ? typing.height * zoom
        : Math.max(autoSize === "auto" ? typing.height * zoom : geometry.height, font.size * zoom * 1.4 + 6),
      transform: turn ? `rotate(${turn.angle}deg)` : undefined,
      padding: `${layout.padPx}px ${typing.inset * zoom}px`,
      "--paper": paper,
    } as CSSProperties,
    fit: { width: layout.shownWidth },
    surface: {
      fontFamily: cssFamily(font.family),
      fontSize: layout.fontPx,
      fontWeight: font.bold ? 700 : 400,
      fontStyle: font.italic ? "italic" : "normal",
      textDecorationLine: lines || undefined,
      color: ink,
      caretColor: ink,
      textAlign: align === "centre" ? "center" : align,
      whiteSpace: followsText ? "pre" : "pre-wrap",
      overflowWrap: wrapBreakMode(markup, text, typing.wrapWidth),
      width: layout.wrapPx,
      transform: layout.scale === 1 ? undefined : `scale(${1 / layout.scale})`,
      ...(renderCheck(cssFont, text, measureOnCanvas) ? {} : { WebkitTextStroke: `0.01px ${ink}` }),
    },
  };
}
