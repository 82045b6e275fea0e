/*
 * Lets people type in a textarea laid over the page where the text stands, with a style bar beside
 * it. useDraft holds the text and style, useEditorPlace measures where field and bar belong, and
 * fitField fits the field after each drawing. Done, a press outside and shortcuts that are not
 * text lead to `finish`, which writes the draft; Escape and Cancel lead to `cancel`, which drops
 * it. Both pass through `end`, where the first one wins.
 */
import { clientBoxOnPage, clientScaleOnPage, userUnitOn } from "@app/commands/content/contentCommands";
import { canTurnVertical, editableText, editorDirection } from "@app/commands/content/edit-commands/editedText";
import { closeTextEditor, noteTyping } from "@app/commands/content/edit-commands/textEditor";
import { commitTextEdit } from "@app/commands/content/edit-commands/typedText";
import { editorColumnHeight, verticalColumnCount } from "@app/commands/content/edit-commands/verticalBoxes";
import type { TextEditorState } from "@app/commands/content/redaction-marks/pageEditStore";
import { openNextOnDoubleClick } from "@app/commands/content/tools/nextText";
import { canMeanText, isMacPlatform } from "@app/model/shortcuts/shortcutKeys";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { formatKeyFlag } from "@app/ui/sheet/text-editor/model/editorText";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { useEscape } from "@app/widgets/popup/escape";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rectWidth } from "@quorvel/core/geometry/rect";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { normaliseLink } from "@quorvel/editing/content/objects/text-runs/typedLinks";
import { indentList, type ListEdit, type ListKind, toggleList } from "@quorvel/text/editing/lists";
import { caretPastArabicMarks } from "@quorvel/text/editing/right-to-left/caretMarks";
import { editTextDirection, firstStrongDirection } from "@quorvel/text/editing/right-to-left/editDirection";
import { blockWrapWidth } from "@quorvel/text/editing/text-blocks/textBlock";
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useSpellingUnderlay } from "../SpellingUnderlay";
import { applyEdit, editByKey } from "./fieldKeys";
import { TextBar } from "./TextBar";
import { FIELD_PADDING, firstBaseline, fitField, isLight, textFieldCss } from "./textFieldLook";
import { focusSheet, keepInRoom } from "./useBarPlace";

const BAR_GAP = 6;
/** Of new text, as a share of its size. */
const ASCENT = 0.8;

/** Where the field and its bar stand, in pixels of the layer over the sheets. */
interface EditorPlace extends Point {
  /** Pixels to a page unit. */
  readonly scale: number;
  /** What the text was drawn or found in is so wide. */
  readonly boxWidth: number;
  readonly bar: Point;
}

interface Draft {
  readonly text: string;
  readonly style: TextStyle;
  /**
   * Tells an alignment picked in the bar from the one the text came with; only the latter is
   * turned around for right-to-left text.
   */
  readonly alignChosen: boolean;
}

/** Edits a text of the page where it stands, or types a new one. */
export function ParagraphEditor(editing: TextEditorState) {
  const { block } = editing;
  const field = useRef<HTMLTextAreaElement>(null);
  const bar = useRef<HTMLDivElement>(null);
  const { draft, change, latest } = useDraft(editing);
  const { text, style } = draft;
  const isRightToLeft = directionOf(editing, text) === "rtl";
  // Right-to-left text that says "left" only because nobody picked an alignment is shown at the
  // right. This changes what is drawn, not the draft: its style still says "left". Once left is
  // picked in the bar, alignChosen is true and left stays left.
  const align = isRightToLeft && !draft.alignChosen && style.align === "left" ? "right" : style.align;
  const { layer, place } = useEditorPlace(editing, style, field, bar);
  const isAtRight = align === "right" || (block !== null && editorDirection(block) === "rtl");
  // A block without a wrap width has lines of any length, so its field widens while typing. New
  // text has no block and wraps in the box it was given, so it does not grow.
  const grows = block !== null && blockWrapWidth(block) === null;

  const isOver = useRef(false);
  // The flag is set before `finish` runs, so another ending that is set off by the closing or by
  // the moved focus finds it set and does nothing. It is a ref because such a second call can come
  // before the next drawing.
  const end = (finish: () => unknown) => {
    if (isOver.current) return;
    isOver.current = true;
    finish();
    focusSheet();
  };
  /** With a caret the field opens again there. */
  const finish = (caret?: number) => {
    // A size that is still being typed counts.
    if (bar.current?.contains(document.activeElement)) (document.activeElement as HTMLElement).blur();
    // Stays a resolved promise if the editor was already over, so a caller can wait for it either
    // way.
    let written: Promise<unknown> = Promise.resolve();
    end(() => {
      // Read after the blur above, which can still change the draft. The `draft` of this drawing
      // would miss that change.
      written = commitTextEdit(latest(), caret);
    });
    return written;
  };
  const commit = () => void finish();
  const cancel = () => end(closeTextEditor);
  useEscape(true, cancel);
  // The argument is worked out first, so the commit has begun before openNextOnDoubleClick gets
  // the press and the promise of the write.
  useCommitOutside([layer, bar], (press) => openNextOnDoubleClick(press, finish()));
  useKeepWhenTypingEnds(true, commit);

  // An existing text opened without a given text is selected whole, so that typing replaces it.
  // With a given text the caret goes where `caret` says, or else to its end: "Hello" without a
  // caret gives 5. New text without either starts at 0.
  const selectsAll = block !== null && editing.text === undefined;
  const caret = editing.caret ?? editing.text?.length ?? 0;
  useLayoutEffect(() => {
    // At once, or the first letters would be taken for the keys of tools.
    field.current?.focus({ preventScroll: true });
    if (selectsAll) field.current?.select();
    else field.current?.setSelectionRange(caret, caret);
  }, [selectsAll, caret]);
  const wrapWidth = place && wrapWidthOf(editing, style, place);
  // Has no dependency list on purpose: text, style, scale and wrap width all bear on the fit, so
  // it is done after each drawing and before the browser paints.
  useLayoutEffect(() => {
    if (place) fitField(field.current!, editing, { style, scale: place.scale, wrapWidth });
  });

  const restyle = (changes: Partial<TextStyle>) => {
    const typedLink = changes.link;
    // An address that can't be normalised is kept as typed. For a removed link, which is null,
    // this stays empty, and the null in `changes` goes through.
    const link = typedLink ? { link: normaliseLink(typedLink) ?? typedLink } : {};
    // Starts from latest() and not from `style`, so that two changes before the next drawing add
    // up.
    change({ style: { ...latest().style, ...changes, ...link }, ...("align" in changes && { alignChosen: true }) });
  };
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // The key is neither stopped nor prevented in this branch, so it goes on to whoever handles
    // the shortcut, with the commit already begun. Only S without Shift hands over the caret,
    // which opens the field again at that spot.
    if (!canMeanText(event)) {
      // What is typed belongs to what is saved, and whoever saves types on.
      void finish(event.key.toLowerCase() === "s" && !event.shiftKey ? event.currentTarget.selectionEnd : undefined);
      return;
    }
    // Comes before the check for composing, so that keys of an input method don't reach the
    // handlers further up either.
    event.stopPropagation();
    // While an input method composes, keys such as Enter belong to it and must not commit or
    // change a list.
    if (event.nativeEvent.isComposing) return;
    const format = formatKeyFlag(event, isMacPlatform());
    // The key helper and TextStyle have different names for the same flag.
    const flag = format === "strikeout" ? "strike" : format;
    const edit = editByKey(event);
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) commit();
    else if (flag) restyle({ [flag]: !latest().style[flag] });
    else if (edit) applyEdit(event.currentTarget, edit);
    else return;
    // Reached only when one of the branches above took the key. Others return first and keep what
    // the browser does with them, such as typing a letter.
    event.preventDefault();
  };
  const { shadow, menu } = useSpellingUnderlay(field, text);
  // Before the first measuring there is no place: field and bar are drawn unseen at scale 1, since
  // they must exist before they can be measured.
  const scale = place?.scale ?? 1;
  const unseen = { opacity: 0 }; // what is hidden can't have the focus
  // Only a field that grows needs another anchor than its left edge.
  const across = place && placeAcross(place, !grows ? "left" : isAtRight ? "right" : align);
  return (
    <div ref={layer}>
      <div
        className={classNames("page-text", isLight(style) && "dark")}
        style={place ? { ...across, top: place.y } : unseen}
      >
        {shadow}
        <textarea
          ref={field}
          aria-label={block ? "Text on the page" : "New text"}
          placeholder={block ? undefined : "Type here"}
          value={text}
          spellCheck={false}
          autoComplete="off"
          dir={block ? "auto" : (firstStrongDirection(text) ?? "ltr")}
          wrap={wrapWidth === null && !style.vertical ? "off" : "soft"}
          style={textFieldCss(style, align, scale)}
          onChange={(event) => change({ text: event.target.value })}
          onKeyDown={onKeyDown}
          onClick={({ currentTarget }) => keepOutOfMarks(currentTarget)}
        />
        {style.vertical && (
          <span className="column-count" role="status">
            {columnsText(verticalColumnCount(text, style.size, editorColumnHeight(editing, text, style.size)))}
          </span>
        )}
      </div>
      <div
        ref={bar}
        className="pop float-bar content-bar"
        role="toolbar"
        aria-label="Text style"
        style={place ? { left: place.bar.x, top: place.bar.y } : unseen}
        onMouseDown={keepFocus}
      >
        <TextBar
          style={{ ...style, align }}
          userUnit={userUnitOn(editing.page)}
          text={text}
          multiLine
          vertical={block && !canTurnVertical(block) ? undefined : true}
          onChange={(changes) => {
            restyle(changes);
            // After a pick in the bar the typing goes on in the text. Once the editor is over, the
            // focus has gone to the sheet and must not be pulled back by a late change.
            if (!isOver.current) field.current?.focus({ preventScroll: true });
          }}
        />
        <i className="divider" />
        <ListButtons field={field} />
        <i className="divider" />
        <BarButton icon="check" label="Done" shortcut="Ctrl+Enter" onClick={commit} />
        <BarButton icon="close" label="Cancel" shortcut="Esc" onClick={cancel} />
      </div>
      {menu}
    </div>
  );
}

/** A field that grows with its text keeps the edge, or the middle, that the text keeps. */
function placeAcross({ x, boxWidth }: EditorPlace, kept: TextStyle["align"]): CSSProperties {
  if (kept === "left") return { left: x };
  // Fixes the right edge, so the field grows to the left: with x 97 and boxWidth 200 that edge
  // stays 300 pixels from the left of the layer.
  if (kept === "right") return { right: `calc(100% - ${x + boxWidth + 3}px)` };
  // x has the padding taken off, so it is added again to find the middle of the box. The shift by
  // half the field's own width then keeps it centred there at any length.
  return { left: x + FIELD_PADDING + boxWidth / 2, width: "max-content", transform: "translateX(-50%)" };
}

/** What was typed and chosen so far. `latest` gives it also before it is drawn. */
function useDraft({ block, style, text }: TextEditorState) {
  // Made once and kept, because the effect below compares against this very object.
  const [first] = useState<Draft>(() => {
    return { text: text ?? (block ? editableText(block) : ""), style, alignChosen: false };
  });
  const [draft, setDraft] = useState(first);
  const current = useRef(first);
  useEffect(() => {
    // Opening the editor is not typing, so the first draft is not noted. Typing something and
    // taking it back makes a new object, which is noted.
    if (draft !== first) noteTyping(draft.text, draft.style);
  }, [draft, first]);
  // The ref is written at once and the state follows with the next drawing. Merging into the ref
  // keeps a first change when a second comes in the same event.
  const change = (changes: Partial<Draft>) => {
    current.current = { ...current.current, ...changes };
    setDraft(current.current);
  };
  return { draft, change, latest: () => current.current };
}

/**
 * New text follows its first strong letter and is left-to-right while it has none, as with digits
 * alone. A block that is already right-to-left stays so whatever is typed; for other blocks the
 * text decides.
 */
function directionOf({ block }: TextEditorState, text: string): "ltr" | "rtl" {
  if (!block) return firstStrongDirection(text) ?? "ltr";
  return editorDirection(block) === "rtl" ? "rtl" : editTextDirection(text);
}

/** In pixels; null for lines of any length. */
function wrapWidthOf({ block }: TextEditorState, style: TextStyle, { scale, boxWidth }: EditorPlace): number | null {
  // boxWidth is already in pixels, while the widths of a block are in page units and need the
  // scale.
  if (!block) return boxWidth;
  // When a text set in columns is turned level, the height of its box becomes the length of its
  // lines: 300 units at a scale of 1.5 wrap at 450 pixels.
  const width = block.verticalBox && !style.vertical ? block.verticalBox.height : blockWrapWidth(block);
  return width === null ? null : width * scale;
}

/** Follows the page, so that the text stays where it was while people scroll and zoom. */
function useEditorPlace(
  { page, block, box }: TextEditorState,
  style: TextStyle,
  field: { readonly current: HTMLTextAreaElement | null },
  bar: { readonly current: HTMLElement | null },
) {
  // Given again while the page can't be measured, so that the editor keeps its place instead of
  // going back to being unseen.
  const last = useRef<EditorPlace | null>(null);
  const measure = (origin: Point): EditorPlace | null => {
    const client = clientBoxOnPage(page, box);
    const host = field.current?.closest(".viewport-room");
    if (!client || !host || !field.current || !bar.current) return last.current; // its page is far out of view
    const scale = clientScaleOnPage(page, { x: box.x1, y: box.y2 });
    // For new text the baseline is reckoned from the top of its box: size 10 at scale 2 puts it 16
    // pixels below.
    const baseline = block ? levelBaseline(page, block) : client.y1 + ASCENT * style.size * scale;
    const isOnBaseline = baseline !== null && !style.vertical;
    // The field is shifted so that its first baseline falls on that of the page. Vertical or
    // slanted text has no level baseline to match, so there the top of the box counts, less the
    // padding.
    const top = isOnBaseline ? baseline - firstBaseline(field.current, style, scale) : client.y1 - FIELD_PADDING;
    const [x, y] = [client.x1 - FIELD_PADDING - origin.x, top - origin.y];
    const room = { width: host.clientWidth, height: host.clientHeight };
    const size = bar.current.getBoundingClientRect();
    const above = y - size.height - BAR_GAP;
    // Used when there is no room above. With y 30 and a bar 40 high, `above` is -16, so under a
    // field 50 high the bar goes to 86. A field lower than 32 pixels counts as 32.
    const under = y + Math.max(32, field.current.offsetHeight) + BAR_GAP;
    const barPlace = keepInRoom({ x, y: above >= 0 ? above : under }, size, room);
    last.current = { x, y, scale, boxWidth: rectWidth(client), bar: barPlace };
    return last.current;
  };
  const [layer, place] = useOnSheet(true, {
    measure,
    // The scale is multiplied because its changes are far smaller than a pixel: 1.25 is compared
    // as 1250.
    keyOf: (now) => halfPixels(now.x, now.y, now.bar.x, now.bar.y, now.scale * 1000),
  });
  return { layer, place };
}

/** Where the first line of a text stands in the window, if it is level there. */
function levelBaseline(page: number, { origin, angle }: NonNullable<TextEditorState["block"]>): number | null {
  const turn = degToRad(angle);
  const adapter = engineInFront();
  const start = adapter.pdfToClient(page, origin.x, origin.y);
  // A second point 100 units along the baseline shows how the text runs in the window, with the
  // turn of the page included. It is level if that point lies to the right and less than one pixel
  // higher or lower; on a page turned by a quarter, text with angle 0 fails this and gives null.
  const ahead = adapter.pdfToClient(page, origin.x + 100 * Math.cos(turn), origin.y + 100 * Math.sin(turn));
  return start && ahead && ahead.x > start.x && Math.abs(ahead.y - start.y) < 1 ? start.y : null;
}

const MIDDLE_BUTTON = 1;

/** A press anywhere else ends the typing, but for one that moves the sheet. */
function useCommitOutside(
  insides: readonly { readonly current: HTMLElement | null }[],
  commit: (press: PointerEvent) => void,
): void {
  // An effect event sees the newest `insides` and `commit`, so the listener below is added once
  // and not again at each drawing.
  const onPress = useEffectEvent((event: PointerEvent) => {
    const target = event.target as Element;
    const isInside = insides.some(({ current }) => current?.contains(target));
    // The spelling menu counts as part of the editor wherever it is drawn; without this, picking a
    // word would end the typing.
    if (isInside || event.button === MIDDLE_BUTTON || target.closest("[role=menu][aria-label=Spelling]")) return;
    commit(event);
  });
  useEffect(() => {
    const listener = (event: PointerEvent) => onPress(event);
    // Listening in the capture phase gets the press before the element under it does, even if that
    // one stops it.
    window.addEventListener("pointerdown", listener, true);
    return () => window.removeEventListener("pointerdown", listener, true);
  }, []);
}

/** A click sets the caret behind the marks of a letter, not between them. */
function keepOutOfMarks(field: HTMLTextAreaElement): void {
  const { value, selectionStart, selectionEnd } = field;
  const caret = caretPastArabicMarks(value, selectionStart);
  // Only a bare caret is moved; a selected range stays as it was drawn.
  if (selectionStart === selectionEnd && caret !== selectionStart) field.setSelectionRange(caret, caret);
}

/** A button of the bar leaves the focus in the text. */
function keepFocus(event: MouseEvent): void {
  // Preventing the default of mousedown stops the browser from moving the focus. The fields of the
  // bar are not buttons, so they can still take it.
  if ((event.target as Element).closest("button")) event.preventDefault();
}

const columnsText = (count: number) => `${count} ${count === 1 ? "column" : "columns"}`;

function ListButtons({ field }: { readonly field: { readonly current: HTMLTextAreaElement | null } }) {
  // Reads text and selection at the moment of the click. An edit that returns null has nothing to
  // change and leaves the field alone.
  const run = (edit: (text: string, start: number, end: number) => ListEdit | null) => () => {
    const { value, selectionStart, selectionEnd } = field.current!;
    const changed = edit(value, selectionStart, selectionEnd);
    if (changed) applyEdit(field.current!, changed);
  };
  const list = (kind: ListKind) => run((text, start, end) => toggleList(text, start, end, kind));
  const indent = (by: 1 | -1) => run((text, start, end) => indentList(text, start, end, by));
  return (
    <>
      <BarButton icon="listBullet" label="Bulleted list" onClick={list("bullet")} />
      <BarButton icon="listNumber" label="Numbered list" onClick={list("numbered")} />
      <BarButton icon="indentLess" label="Outdent" onClick={indent(-1)} />
      <BarButton icon="indentMore" label="Indent" onClick={indent(1)} />
    </>
  );
}
