import { commonTextFont, withFontFamily } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteChange, noteTakenBack } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { type BeforeTyping, beforeTyping, isSavedWithout } from "@app/state/drawing/typing";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { TypedPageText } from "@app/state/engine-access/hooks/commandHooks";
import { holdKeys } from "@app/state/typeAhead";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectsEqual } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import { userUnitOn } from "../contentCommands";
import { openContentHandle, pageObjectsFor } from "../contentHandle";
import { type ContentObject, pageEditStore, type TextEditorState } from "../redaction-marks/pageEditStore";
import { editableText } from "./editedText";
import { canEditText } from "./scannedText";

/** The family of the text tools that new texts followed last. */
let followedFamily: string | null = null;
let opened = 0;

function open(editing: Omit<TextEditorState, "opening">): void {
  pageEditStore.set({ selected: null, path: null, editing: { ...editing, opening: ++opened } });
}

const TEXT_FIELD = ".page-text textarea";
/** Until the field has opened. */
const MOST_FRAMES = 60;

/** Work that may open the text field, which then gets what was typed meanwhile. */
export async function whileTypedAhead<Result>(work: () => Promise<Result>): Promise<Result> {
  const release = holdKeys();
  try {
    const result = await work();
    const isOpening = () => pageEditStore.get().editing && !document.activeElement?.matches(TEXT_FIELD);
    for (let frame = 0; frame < MOST_FRAMES && isOpening(); frame++) await afterPaint();
    return result;
  } finally {
    release();
  }
}

/** Opens the text field on a text of the page. Not while the page changes: that would close it again. */
export function openTextEditor(page: PageIndex, block: TextBlock): void {
  if (pageEditStore.get().busy) return;
  if (!canEditText(block)) {
    showToast("The words of this scan weren't recognised one by one, so they can't be changed.");
    return;
  }
  const { bounds: box, style } = block;
  open({ page, pageId: frontDrawing()?.pageIds[page], block, box, style });
}

/** Opens the text field in a box that was drawn for a new text. */
export function openNewTextBox(page: PageIndex, box: Rect): void {
  if (pageEditStore.get().busy) return;
  const family = commonTextFont(appStore.get().toolStyles);
  const followed = withFontFamily(pageEditStore.get().textStyle, family, followedFamily);
  followedFamily = followed.family;
  const { style } = followed;
  pageEditStore.set({ textStyle: style });
  const onPage = { ...style, size: style.size / userUnitOn(page) };
  open({ page, pageId: frontDrawing()?.pageIds[page], block: null, box, style: onPage });
}

/** Closes it without a change. */
export function closeTextEditor(): void {
  const drawing = frontDrawing();
  pageEditStore.set({ editing: null });
  const typed = drawing && unwritten.get(drawing);
  if (!typed) return;
  unwritten.delete(drawing);
  if (typed.before && isSavedWithout(typed.before, drawing)) noteTakenBack(drawing);
  else noteChange(drawing); // the drafts forget it, too
  if (!typed.editing.block) offerDropped(drawing, typed.editing);
}

/** Escape may have been meant for something else: a new text that it dropped can be had back, as that of a comment. */
function offerDropped(drawing: Drawing, editing: TextEditorState): void {
  const { text, style } = editing;
  if (!text?.trim()) return;
  const run = () => {
    reopenTextEditor(drawing, editing);
    if (frontDrawing() === drawing) noteTyping(text, style);
  };
  showToast("Dropped what you typed.", "info", { label: "Keep it", run });
}

interface UnwrittenText {
  readonly editing: TextEditorState;
  /** Null for a text that came back with its drawing. */
  readonly before: BeforeTyping | null;
  /** What it takes the place of, as long as that wasn't looked for on its page. */
  readonly instead?: TypedPageText["instead"];
}

/** What was typed on drawings and isn't on its page yet, for their drafts. */
const unwritten = new WeakMap<Drawing, UnwrittenText>();

/**
 * To be told of each change in the text field: drafts keep it, and the drawing counts as unsaved from the first letter on,
 * so that whoever closes it is asked.
 */
export function noteTyping(text: string, style: TextStyle): void {
  const drawing = frontDrawing();
  const { editing } = pageEditStore.get();
  if (!drawing || !editing) return;
  const known = unwritten.get(drawing);
  const before = known ? known.before : beforeTyping(drawing);
  if (before) before.letters++;
  unwritten.set(drawing, { editing: { ...editing, text, style }, before });
  noteChange(drawing);
}

/** It is on its page, or there is nothing to write. */
export function forgetTyping(drawing: Drawing | null): void {
  if (drawing) unwritten.delete(drawing);
}

/** What was typed on a drawing and isn't on its page yet. Drafts hold no text of a protected file. */
export function typedOn(drawing: Drawing): TypedPageText | null {
  const typed = unwritten.get(drawing);
  const now = typed && onItsPage(drawing, typed.editing);
  const replaced = now?.block ?? typed?.instead ?? null;
  if (!now || (drawing.lock && replaced)) return null;
  const { page, box, style, text = "" } = now;
  return { page, box, style, text, instead: replaced && { text: replaced.text, bounds: replaced.bounds } };
}

/** Opens the text field as it was when the application ended in the middle of typing. */
export async function bringBackTyping(drawing: Drawing, { instead, ...typed }: TypedPageText): Promise<void> {
  const editing = { ...typed, opening: 0, pageId: drawing.pageIds[typed.page], block: null };
  unwritten.set(drawing, { editing, before: null, instead });
  if (frontDrawing() === drawing) goTo(typed.page + 1);
  await reopenKeptText(drawing, { editing, instead });
}

interface KeptText {
  readonly editing: TextEditorState;
  /** What it takes the place of, when that has to be looked for on its page. */
  readonly instead: TypedPageText["instead"];
}

async function reopenKeptText(drawing: Drawing, { editing, instead }: KeptText): Promise<void> {
  const now = onItsPage(drawing, editing);
  if (!now) return;
  // Where it can't be found, what was typed comes back as a new text. Pages can only be read while their drawing is in front.
  const found = instead && frontDrawing() === drawing && (await findBlock(now.page, instead).catch(() => null));
  if (frontDrawing() === drawing) reopenTextEditor(drawing, { ...now, block: found || now.block });
  else keepText(drawing, { editing: now, instead });
}

async function findBlock(page: PageIndex, wanted: Pick<TextBlock, "text" | "bounds">): Promise<TextBlock | null> {
  const { listTextBlocks } = await import("@quorvel/text/editing/text-blocks");
  const objects = listTextBlocks(await openContentHandle(), page);
  return objects.find((object) => isBlock(object, wanted)) ?? null;
}

type WrittenText = Pick<TextEditorState, "page" | "caret"> & { readonly text: string; readonly box: Rect };

/** Opens the text field on what was just written there, if the page tells of it. */
export async function openWrittenText(drawing: Drawing, written: WrittenText): Promise<void> {
  const { page, text } = written;
  await openContentHandle().catch(() => {}); // the person may have gone to another drawing, and the text is written
  if (frontDrawing() !== drawing) return;
  const away = ({ bounds }: TextBlock) => pointDistance(rectCentre(bounds), rectCentre(written.box));
  const texts = (pageObjectsFor(page) ?? []).filter((object): object is TextBlock => object.kind === "text");
  const [block] = texts.filter((one) => editableText(one) === text).sort((a, b) => away(a) - away(b));
  if (!block) return;
  const { bounds: box, style } = block;
  reopenTextEditor(drawing, { ...written, opening: 0, pageId: drawing.pageIds[page], block, box, style });
}

/** Whatever changes a page gives its texts other names. */
export function isBlock(
  object: ContentObject,
  { text, bounds }: Pick<TextBlock, "text" | "bounds">,
): object is TextBlock {
  return object.kind === "text" && object.text === text && rectsEqual(object.bounds, bounds, 0.05);
}

/** What was typed on drawings that were left before it could be written. */
const keptTexts = new WeakMap<Drawing, KeptText>();

function keepText(drawing: Drawing, text: KeptText): void {
  keptTexts.set(drawing, text);
  showToast(`The text you typed on ${drawing.name} is kept: it is in its text field when you go back there.`);
}

/** Opens the field again with what could not be written, at once or when its drawing is in front again. */
export function reopenTextEditor(drawing: Drawing, editing: TextEditorState): void {
  if (frontDrawing() !== drawing) {
    keepText(drawing, { editing, instead: null });
  } else if (!pageEditStore.get().editing) {
    const now = onItsPage(drawing, editing);
    if (now) open(now);
  }
}

/** The field follows its page, and opens again on a drawing that was left in the middle of typing. */
export function followTextEditor(drawing: Drawing): void {
  const { editing } = pageEditStore.get();
  const kept = keptTexts.get(drawing);
  if (editing) {
    const now = onItsPage(drawing, editing);
    if (now !== editing) pageEditStore.set({ editing: now });
  } else if (kept) {
    keptTexts.delete(drawing);
    void reopenKeptText(drawing, kept);
  }
}

/** Null when the page is gone. */
function onItsPage({ pageIds }: Drawing, editing: TextEditorState): TextEditorState | null {
  const { pageId, block } = editing;
  if (pageId === undefined || pageIds[editing.page] === pageId) return editing;
  const page = pageIds.indexOf(pageId);
  return page < 0 ? null : { ...editing, page, block: block && { ...block, page } };
}
