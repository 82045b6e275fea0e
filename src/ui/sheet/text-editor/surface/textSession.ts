import { frontDrawing } from "@app/state/drawing/front";
import { Typing } from "@app/state/drawing/typing";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Store } from "@app/state/store";
import { endTextEdit, onTextEditChange, textEditState } from "@app/state/textEditing";
import type { TextStyleFlag } from "@app/widgets/bar-controls/textChoices";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { richRunsOf } from "@quorvel/annotations/rich-text/runs/styledToRuns";
import { restoreDashes } from "@quorvel/fonts/measuring/lineBreaking";
import { typingLayout } from "../model/boxWhileTyping";
import {
  applyStyleValues,
  type CharacterStyles,
  dropStyleOverrides,
  mapStylesAcrossEdit,
  runsToCharStyles,
  selectionLook,
  type TextValues,
  toggleStyleFlag,
} from "../model/characterStyles";
import { doubleFinalBreak, mapCaret, normaliseEditorText, remarkWrap } from "../model/editorText";
import { onTextStyleChange, type TextStyleChange, undoStyleChange } from "../model/fontChanges";
import { renderRuns, selectionState, selectText } from "../model/surfaceContent";
import { type EditedText, type StyleSide, TextEditHistory } from "../model/textEditHistory";
import { changedAspects, fontLook, type TextLook } from "../model/textLook";
import { boxPatch, textPatch } from "./finishedText";

const LABEL = "Keeping the text";

interface TypedText {
  /** As the markup will keep it. */
  readonly text: string;
  /** Grows with every change of text, styles or selection that the controls show. */
  readonly revision: number;
}

/** One text box while it is typed in: from the first look at its text until that is stored. */
export class TextSession {
  readonly typed: Store<TypedText>;
  readonly fresh: boolean;

  readonly #id: string;
  /** The drawing's own, so that the text never ends up in another one. */
  readonly #store: AnnotationStore;
  readonly #history = new TextEditHistory();
  /** The text box whose text its box was made for. */
  #fitted: FreeTextMarkup;
  #surface: HTMLElement | null = null;
  /** Null while no character differs from the markup's font. */
  #styles: CharacterStyles | null;
  #last: EditedText;
  /** What stood there before the change that is being made. */
  #pending: EditedText | null = null;
  #isComposing = false;
  /** Somebody typed or styled. A text that is only looked at is left to whoever changes it meanwhile. */
  #isTouched = false;
  #isOver = false;
  readonly #typing: Typing;
  #offs: readonly (() => void)[] = [];

  constructor(markup: FreeTextMarkup, store: AnnotationStore, fresh: boolean) {
    this.#id = markup.id;
    this.#typing = new Typing(frontDrawing(), markup.id);
    this.#store = store;
    this.#fitted = markup;
    this.fresh = fresh;
    const shown = this.#marked(doubleFinalBreak(markup.contents));
    const runs = richRunsOf(markup);
    this.#styles = runs && mapStylesAcrossEdit(markup.contents, runsToCharStyles(runs), shown);
    this.#last = { text: shown, start: shown.length, end: shown.length };
    this.typed = new Store<TypedText>({ text: normaliseEditorText(shown), revision: 0 });
  }

  /** The text box as it is stored now; undefined once it is gone. */
  get markup(): FreeTextMarkup | undefined {
    const markup = this.#store.get(this.#id);
    return markup?.type === "freetext" ? markup : undefined;
  }

  /** The text box with the text that its box was made for: a change of its font makes it another box. */
  get measured(): FreeTextMarkup {
    const markup = this.markup;
    if (!markup || markup === this.#fitted) return this.#fitted;
    if (markup.box !== this.#fitted.box) this.#fitted = markup;
    const { contents, richContents } = this.#fitted;
    return { ...markup, contents, richContents };
  }

  get isComposing(): boolean {
    return this.#isComposing;
  }

  /** Puts the text into the element, and the caret into the text. The answer ends it all. */
  open(surface: HTMLElement): () => void {
    this.#surface = surface;
    this.#draw(this.#last.text);
    if (surface.ownerDocument.activeElement !== surface) surface.focus({ preventScroll: true });
    const end = normaliseEditorText(this.#last.text).length;
    selectText(surface, this.fresh ? 0 : end, end);
    this.#last = this.#read();
    if (this.fresh) this.#noteTyped(); // no save writes an empty text box
    const onSelection = () => this.#tell();
    const page = surface.ownerDocument;
    page.addEventListener("selectionchange", onSelection);
    this.#offs = [
      () => page.removeEventListener("selectionchange", onSelection),
      onTextStyleChange((change) => this.#fontChanged(change)),
      onTextEditChange(() => {
        if (textEditState().id !== this.#id) this.finish();
      }),
    ];
    return () => this.finish();
  }

  // Typing

  /** The browser is about to change the text. */
  beforeChange(): void {
    if (!this.#isComposing) this.#pending ??= this.#read();
  }

  startComposing(): void {
    this.beforeChange();
    this.#isComposing = true;
  }

  endComposing(): void {
    this.#isComposing = false;
    this.changed();
  }

  /** The browser has changed the text. An input method keeps what it is still working on. */
  changed(): void {
    if (!this.#surface || this.#isOver) return;
    const now = selectionState(this.#surface);
    if (this.#isComposing) {
      this.#tell(now.text);
      return;
    }
    this.#show(withSoundEnd(now.text, this.#last.text), now.start, now.end);
    this.#record();
  }

  /** Puts text in the place of the selection. With `isStep` it can be undone by itself. */
  insert(inserted: string, isStep = false): void {
    if (!this.#surface || this.#isOver) return;
    this.beforeChange();
    if (isStep) this.#history.cutoff();
    const { text, start, end } = selectionState(this.#surface);
    const kept = text.endsWith("\n\n") ? text.slice(0, -1) : text;
    const from = Math.min(start, kept.length);
    const next = kept.slice(0, from) + inserted + kept.slice(Math.min(end, kept.length));
    const caret = from + inserted.length;
    this.#show(doubleFinalBreak(next), caret, caret);
    this.#record();
    if (isStep) this.#history.cutoff();
  }

  /** The selected text as others should get it; empty without one. */
  selectedText(): string {
    const { text, start, end } = this.#read();
    return restoreDashes(text.slice(start, end));
  }

  #show(text: string, start: number, end: number): void {
    const surface = this.#surface!;
    const shown = this.#marked(text);
    if (this.#styles) this.#styles = mapStylesAcrossEdit(this.#last.text, this.#styles, shown);
    if (this.#styles || shown !== surface.textContent) {
      this.#draw(shown);
      selectText(surface, mapCaret(text, shown, start), mapCaret(text, shown, end));
    }
    this.#tell(shown);
  }

  /** With the marks for the width that the box has by then. */
  #marked(text: string): string {
    const { measured } = this;
    return remarkWrap(text, typingLayout(measured, normaliseEditorText(text)).wrapWidth, measured.font);
  }

  #draw(text: string): void {
    const { font } = this.markup ?? this.#fitted;
    renderRuns(this.#surface!, text, this.#styles ?? [], font.size || undefined);
  }

  #read(): EditedText {
    const state = this.#surface ? selectionState(this.#surface) : this.#last;
    return this.#styles ? { ...state, styles: this.#styles } : state;
  }

  #record(): void {
    const after = this.#read();
    const { text, styles } = this.#last;
    const { start, end } = this.#pending ?? this.#last;
    this.#history.record({ text, start, end, ...(styles && { styles }) }, after, performance.now());
    this.#last = after;
    this.#pending = null;
  }

  #tell(shown?: string): void {
    const { text, revision } = this.typed.get();
    const next = shown === undefined ? text : normaliseEditorText(shown);
    this.typed.set({ text: next, revision: revision + 1 });
    if (next !== text) this.#noteTyped();
  }

  // Styles

  selectedLook(): TextLook | null {
    const { markup } = this;
    if (!this.#surface || !markup || this.#surface.ownerDocument.activeElement !== this.#surface) return null;
    const { start, end } = selectionState(this.#surface);
    return selectionLook(this.#styles ?? [], start, end, fontLook(markup.font));
  }

  /** False without a selection: then the change is one of the whole text box. */
  toggleFlag(flag: TextStyleFlag): boolean {
    return this.#restyle((styles, start, end, look) => toggleStyleFlag(styles, start, end, flag, look[flag]));
  }

  setValues(values: TextValues): boolean {
    return this.#restyle((styles, start, end, look) => applyStyleValues(styles, start, end, values, look));
  }

  #restyle(change: (styles: CharacterStyles, start: number, end: number, look: TextLook) => CharacterStyles): boolean {
    const { markup } = this;
    if (!this.#surface || !markup || this.#isOver) return false;
    const { text, start, end } = selectionState(this.#surface);
    if (start === end) return false;
    this.#recordPending();
    const before = this.#styles ?? Array.from(text, () => ({}));
    this.#setStyles(change(before, start, end, fontLook(markup.font)));
    this.#history.recordStyle({ styles: before }, { styles: this.#styles ?? [] });
    return true;
  }

  #setStyles(styles: CharacterStyles): void {
    const { text, start, end } = selectionState(this.#surface!);
    this.#styles = styles;
    this.#draw(text);
    selectText(this.#surface!, start, end);
    this.#last = this.#read();
    this.#tell();
    this.#noteTyped();
  }

  /** Somebody changed the font of the whole text box: its characters follow. */
  #fontChanged(change: TextStyleChange): void {
    if (change.id !== this.#id || !this.#surface) return;
    this.#recordPending();
    const before = this.#styles ?? [];
    const aspects = changedAspects(fontLook(change.before.font), fontLook(change.after.font));
    const after = dropStyleOverrides(before, aspects);
    if (this.#styles) this.#setStyles(after);
    this.#history.recordStyle(
      { styles: before, font: { change, side: "undo" } },
      { styles: after, font: { change, side: "redo" } },
    );
    this.#tell();
  }

  // Undo

  undo(): void {
    this.#recordPending();
    this.#restore(this.#history.undo());
  }

  redo(): void {
    this.#recordPending();
    this.#restore(this.#history.redo());
  }

  #recordPending(): void {
    this.#history.cutoff();
    if (this.#read().text !== this.#last.text) this.#record();
    this.#history.cutoff();
    this.#pending = null;
  }

  #restore(step: ReturnType<TextEditHistory["undo"]>): void {
    if (!step || !this.#surface) return;
    if (step.kind === "style") {
      this.#restoreStyle(step.style);
      return;
    }
    const { text, start, end, styles } = step.show;
    this.#styles = styles ?? (this.#styles && Array.from(text, () => ({})));
    this.#draw(text);
    selectText(this.#surface, start, end);
    this.#last = this.#read();
    this.#tell(text);
  }

  #restoreStyle({ styles, font }: StyleSide): void {
    if (font) undoStyleChange(font.change, font.side);
    if (this.#styles || styles.length > 0) this.#setStyles(styles);
    this.#tell();
  }

  // Storing

  #noteTyped(): void {
    if (this.#isOver) return;
    this.#isTouched = true;
    this.#typing.typed((markup) => {
      const patch = markup.type === "freetext" ? this.#lastPatch(markup) : {};
      return patch && updateAnnotation(markup, patch);
    });
  }

  /** Stores the text while typing goes on. It becomes one step of the drawing's history with all that follows. */
  keep(): void {
    const { markup } = this;
    const { text } = this.typed.get();
    if (this.#isOver || !markup || !this.#isTouched || (this.fresh && text.trim() === "")) return;
    const patch = textPatch(markup, text, this.#plainStyles(text));
    if (patch) callEngine(LABEL, () => this.#store.update(this.#id, patch, { source: "text" }));
  }

  #plainStyles(text: string): CharacterStyles | null {
    return this.#styles && mapStylesAcrossEdit(this.#last.text, this.#styles, text);
  }

  /** Stores the text with the box that it needs. An empty text box that was just made goes away again. */
  finish(): void {
    if (this.#isOver) return;
    if (this.#isComposing && this.#surface) this.#endComposing(this.#surface);
    this.#isOver = true;
    for (const off of this.#offs) off();
    this.#typing.end(() => callEngine(LABEL, () => this.#storeAll()));
    // The press that took the focus away is still on its way to the tools: it must not begin the next text box.
    queueMicrotask(() => {
      if (textEditState().id === this.#id) endTextEdit();
    });
  }

  /** An input method may still be at work when typing ends. */
  #endComposing(surface: HTMLElement): void {
    this.#isComposing = false;
    const shown = surface.textContent;
    if (this.#styles) this.#styles = mapStylesAcrossEdit(this.#last.text, this.#styles, shown);
    this.#last = { text: shown, start: shown.length, end: shown.length };
    this.#tell(shown);
  }

  #storeAll(): void {
    const { markup } = this;
    if (!markup) return;
    const patch = this.#lastPatch(markup);
    if (patch) this.#store.update(this.#id, patch, { source: "text" });
    else this.#store.remove([this.#id], { source: "text" });
  }

  /** What the end of typing changes. Null for an empty text box that was just made: it goes away again. */
  #lastPatch(markup: FreeTextMarkup): MarkupPatch | null {
    const { measured } = this;
    const { text } = this.typed.get();
    if (this.fresh && text.trim() === "") return null;
    if (!this.#isTouched) return {};
    const patch = textPatch(markup, text, this.#plainStyles(text));
    const next: FreeTextMarkup = { ...markup, ...patch };
    const isChanged = next.contents !== measured.contents || next.richContents !== measured.richContents;
    return { ...patch, ...(isChanged && boxPatch(next)) };
  }
}

/**
 * A text ends with two line feeds while its last line is empty. With a single one, either the line that the second held
 * open has gone, or the last character of a line.
 */
function withSoundEnd(text: string, before: string): string {
  if (!/(?:^|[^\n])\n$/.test(text)) return text;
  return before.endsWith("\n\n") ? text.slice(0, -1) : doubleFinalBreak(text);
}
