/*
 * A small rich text field built on a contentEditable element, with a format toolbar and a spelling
 * overlay. Runs are drawn into the element at first and on a theme change; after that the browser
 * owns the content, and each input is read back into runs for the parent. Formatting, line breaks
 * and pastes go through the browser's edit commands. The reply flag decides what Enter, Escape and
 * leaving the field do. Leaving is judged for the whole room, so the toolbar and the children
 * count as inside.
 */
import "./editor.css";
import type { IconName } from "@app/model/tool-registry/icons";
import { useTheme } from "@app/state/theme/useTheme";
import { Icon } from "@app/widgets/Icon";
import { useEscape } from "@app/widgets/popup/escape";
import { isFocusByKey } from "@app/widgets/view-aids/dialogFocus";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { NO_RUN_COLOUR, RUN_COLOURS } from "@quorvel/annotations/rich-text/runs/runCss";
import {
  type ClipboardEvent,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { drawRuns, readRuns } from "./editorContent";
import { SpellingOverlay } from "./SpellingOverlay";

export interface EditorHandle {
  focusEnd(): void;
  /**
   * Empties the field and reports that through onChange, as typing would.
   */
  clear(): void;
}

interface RichReplyEditorProps {
  /** What stands in it at first. */
  readonly runs: readonly RichTextRun[];
  readonly onChange: (runs: readonly RichTextRun[]) => void;
  /**
   * Outside reply mode this also comes when the focus leaves, so it may be called with nothing
   * changed.
   */
  readonly onCommit: () => void;
  readonly onCancel: () => void;
  readonly handle?: Ref<EditorHandle>;
  /** Enter sends, and leaving the field keeps the text as it is. */
  readonly reply?: boolean;
  readonly label?: string;
  readonly autoFocus?: boolean;
  /** Stands below the text and belongs to it: whoever goes there hasn't left it. */
  readonly children?: ReactNode;
}

const STYLES: readonly { command: string; label: string; icon: IconName; key?: string }[] = [
  { command: "bold", label: "Bold", icon: "bold", key: "b" },
  { command: "italic", label: "Italic", icon: "italic", key: "i" },
  { command: "underline", label: "Underline", icon: "textUnderline", key: "u" },
  { command: "strikeThrough", label: "Strikeout", icon: "textStrikeout" },
];

/**
 * Characters taken from one paste, not a limit for the whole text.
 */
const MAX_PASTED = 4000;

/** The browser's own commands edit the text, so that its undo knows of them. A refused one does nothing. */
function edit(command: string, value?: string): void {
  // Asks for elements such as b and i instead of style attributes. It is set before each command
  // because it is a state of the document, which others may change.
  document.execCommand("styleWithCSS", false, "false");
  document.execCommand(command, false, value);
}

/** Where comments, replies and notes are written, with some characters bold or coloured. */
export function RichReplyEditor({
  runs,
  onChange,
  onCommit,
  onCancel,
  handle,
  reply = false,
  label = reply ? "Reply" : "Comment",
  autoFocus = false,
  children,
}: RichReplyEditorProps) {
  const room = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLDivElement>(null);
  const [hasFocus, setHasFocus] = useState(false);
  const [active, setActive] = useState<readonly string[]>([]);
  const [isEmpty, setIsEmpty] = useState(runs.length === 0);
  const { theme } = useTheme();

  // The text is the browser's from now on: drawing it again would take its undo away.
  const first = useRef(runs);
  // Runs again only for another theme. By then the ref holds the latest typed runs, not the
  // initial ones, so redrawing loses no text.
  useLayoutEffect(() => {
    drawRuns(field.current!, first.current, theme);
  }, [theme]);
  useLayoutEffect(() => {
    if (autoFocus) focusEnd(field.current!);
  }, [autoFocus]);

  const changed = () => {
    const typed = readRuns(field.current!);
    first.current = typed;
    setIsEmpty(typed.length === 0);
    onChange(typed);
  };
  useImperativeHandle(handle, () => ({
    focusEnd: () => focusEnd(field.current!),
    clear() {
      // Changing the DOM from a script fires no input event, so the change has to be reported by
      // hand.
      field.current!.replaceChildren();
      changed();
    },
  }));
  useEffect(() => {
    const read = () => {
      // The event comes for selections anywhere in the document. Those outside this field leave
      // the pressed buttons as they were.
      if (!field.current?.contains(document.getSelection()?.anchorNode ?? null)) return;
      setActive(STYLES.filter(({ command }) => document.queryCommandState(command)).map(({ command }) => command));
    };
    document.addEventListener("selectionchange", read);
    return () => document.removeEventListener("selectionchange", read);
  }, []);
  // A reply handles Escape in its own key handler instead, so just one of the two ways is in use.
  useEscape(hasFocus && !reply, onCancel);
  const afterPress = useAfterPress();

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter accepts the candidate. Without this return it
    // would send a half-written text.
    if (event.nativeEvent.isComposing) return;
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    const hasMod = ctrlKey || metaKey;
    const style = STYLES.find((entry) => entry.key === key.toLowerCase());
    if (key === "Enter") {
      event.preventDefault();
      // In a reply, Enter sends and Shift+Enter breaks the line. In a comment, Enter breaks the
      // line and Ctrl+Enter or Cmd+Enter commits.
      if (hasMod || (reply && !shiftKey)) onCommit();
      else edit("insertLineBreak");
    } else if (key === "Escape" && reply) {
      onCancel();
    } else if (hasMod && !altKey && style) {
      event.preventDefault();
      // Keeps a handler further up from also acting on the same shortcut.
      event.stopPropagation();
      edit(style.command);
    }
  };
  const onFocus = ({ relatedTarget }: FocusEvent) => {
    setHasFocus(true);
    // Browsers put the caret before a text that Tab leads to. Who comes back to the window has put it there.
    if (relatedTarget && isFocusByKey() && isCaretAtStart(field.current!)) focusEnd(field.current!);
  };
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    // Only plain text is taken, with one kind of line end: "a\r\nb\rc" becomes "a\nb\nc".
    const text = event.clipboardData.getData("text/plain").replace(/\r\n?/g, "\n");
    edit("insertText", text.slice(0, MAX_PASTED));
  };
  // Counts as leaving only if the focus goes outside the room. When the window itself loses the
  // focus, the field is still the active element and nothing is committed.
  const onBlur = ({ relatedTarget }: FocusEvent) => {
    // The whole window may have lost the focus.
    if (document.activeElement === field.current || room.current!.contains(relatedTarget)) return;
    afterPress(() => {
      // Asked again because the focus may have come back while the button was held down.
      if (room.current?.contains(document.activeElement)) return;
      setHasFocus(false);
      if (!reply) onCommit();
    });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes that the focus leaves it
    <div ref={room} className="rich-editor" onBlur={onBlur}>
      {/* biome-ignore lint/a11y/useSemanticElements: a field can't hold characters of several styles */}
      <div
        ref={field}
        className="input text"
        role="textbox"
        tabIndex={0}
        aria-multiline="true"
        aria-label={label}
        data-placeholder={isEmpty ? label : undefined}
        contentEditable
        suppressContentEditableWarning
        spellCheck={false}
        dir="auto"
        onFocus={onFocus}
        onInput={changed}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onDrop={(event) => event.preventDefault()}
      />
      <SpellingOverlay field={field} />
      {hasFocus && (
        <div
          className="formats"
          role="toolbar"
          aria-label="Text format"
          onMouseDown={(event) => event.preventDefault()}
        >
          {STYLES.map(({ command, label: name, icon, key }) => (
            <button
              key={command}
              type="button"
              className="tbtn small"
              tabIndex={-1}
              title={key ? `${name} (Ctrl+${key.toUpperCase()})` : name}
              aria-label={name}
              aria-pressed={active.includes(command)}
              onClick={() => edit(command)}
            >
              <Icon name={icon} />
            </button>
          ))}
          <i className="divider" />
          <button
            type="button"
            className="swatch own-ink"
            tabIndex={-1}
            title="Default"
            aria-label="Text colour Default"
            onClick={() => edit("foreColor", NO_RUN_COLOUR)}
          />
          {RUN_COLOURS.map(({ name, value }) => (
            <button
              key={value}
              type="button"
              className="swatch"
              style={{ background: value }}
              tabIndex={-1}
              title={name}
              aria-label={`Text colour ${name}`}
              onClick={() => edit("foreColor", value)}
            />
          ))}
        </div>
      )}
      {children}
    </div>
  );
}

/**
 * What goes away with the focus moves what stands below it. A press that takes the focus must reach its place first: the
 * answer runs something once no button is pressed.
 */
function useAfterPress(): (run: () => void) => void {
  // A ref, since neither value is drawn and the blur handler must see a press at once, without a
  // render between.
  const waiting = useRef<{ isPressed: boolean; run: (() => void) | null }>({ isPressed: false, run: null });
  useEffect(() => {
    const press = () => {
      waiting.current.isPressed = true;
    };
    // The state is reset before the callback runs, and the timeout lets the handling of the
    // release finish before the layout moves.
    const release = () => {
      const { run } = waiting.current;
      waiting.current = { isPressed: false, run: null };
      if (run) setTimeout(run);
    };
    const listeners = { pointerdown: press, pointerup: release, pointercancel: release };
    // Listening in the capture phase on the window notes a press even if an element below stops
    // the event. The same flag is needed to remove the listeners.
    for (const [name, listener] of Object.entries(listeners)) window.addEventListener(name, listener, true);
    return () => {
      for (const [name, listener] of Object.entries(listeners)) window.removeEventListener(name, listener, true);
    };
  }, []);
  // With no button down, as when Tab moves the focus, it runs at once. During a press only the
  // last callback is kept.
  return (run) => {
    if (waiting.current.isPressed) waiting.current.run = run;
    else run();
  };
}

/**
 * Compares text, not nodes, so a caret inside a leading bold element still counts as the start.
 * After "abc" the range holds three characters and the answer is false. A selection that isn't
 * collapsed is not a caret.
 */
function isCaretAtStart(field: HTMLElement): boolean {
  const { anchorNode, anchorOffset, isCollapsed } = document.getSelection()!;
  if (!isCollapsed || !field.contains(anchorNode)) return false;
  const before = document.createRange();
  before.setStart(field, 0);
  before.setEnd(anchorNode!, anchorOffset);
  return before.toString() === "";
}

/**
 * Focusing alone doesn't say where the caret goes, so everything is selected and then collapsed to
 * its end. The panel isn't scrolled by this.
 */
function focusEnd(field: HTMLElement): void {
  field.focus({ preventScroll: true });
  const selection = document.getSelection();
  selection?.selectAllChildren(field);
  selection?.collapseToEnd();
}
