import { checkSpelling, onSpellingChange } from "@app/spell/checker/checker";
import { findSpellWords } from "@app/spell/checker/spellWords";

/** A word that is underlined, where it stands. */
export interface MarkedWord {
  readonly word: string;
  readonly range: Range;
}

const CHECK_DELAY_MS = 250;
/** Of one text; and of these, those that are on the screen. */
const MOST_WORDS = 1600;
const MOST_CHECKED = 400;

/**
 * Underlines misspelt words of a text while it is typed; a right click on one asks for its menu. The answer ends that.
 * Nothing is put into the text itself, which belongs to the browser and its undo.
 */
export function attachSpelling(field: HTMLElement, openMenu: (marked: MarkedWord) => void): () => void {
  let lastCheck = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const check = async () => {
    const current = ++lastCheck;
    const words = wordsOf(field).filter(isOnScreen).slice(0, MOST_CHECKED);
    // An empty field needs no dictionary.
    const misses = words.length > 0 ? await checkSpelling(words.map(({ word }) => word)).catch(() => null) : new Set();
    if (!misses || current !== lastCheck || !field.isConnected) return;
    showMarks(
      field,
      words.filter((marked) => misses.has(marked.word) && isStillThere(marked)),
    );
  };
  const plan = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void check(), CHECK_DELAY_MS);
  };
  const onContextMenu = (event: MouseEvent) => {
    const marked = marks.get(field)?.find((mark) => isStillThere(mark) && isAtPointer(mark.range, event));
    if (!marked) return;
    event.preventDefault();
    event.stopPropagation();
    openMenu(marked);
  };

  plan();
  const stopFollowing = onSpellingChange(plan);
  field.addEventListener("input", plan);
  field.addEventListener("scroll", plan);
  field.addEventListener("contextmenu", onContextMenu);
  return () => {
    lastCheck++;
    clearTimeout(timer);
    stopFollowing();
    field.removeEventListener("input", plan);
    field.removeEventListener("scroll", plan);
    field.removeEventListener("contextmenu", onContextMenu);
    showMarks(field, []);
  };
}

export function isStillThere({ word, range }: MarkedWord): boolean {
  return range.toString() === word;
}

/** Whether one of the boxes of a text is under the pointer, or next to it. */
export function isAtPointer(text: Range | Element, { clientX: x, clientY: y }: MouseEvent): boolean {
  return [...text.getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left - 1 && x <= right + 1 && y >= top - 1 && y <= bottom + 1,
  );
}

/** Elements that browsers put between lines. */
const LINE_STARTS = /^(?:BR|DIV|P)$/;

/** The words of a text. One may be of several styles, but ends with its line. */
function wordsOf(field: HTMLElement): MarkedWord[] {
  const pieces: { readonly node: Text; readonly start: number }[] = [];
  let text = "";
  const walker = document.createTreeWalker(field, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) {
      pieces.push({ node, start: text.length });
      text += node.data;
    } else if (LINE_STARTS.test(node.nodeName)) text += "\n";
  }
  let piece = 0;
  /** The place of a character; they are asked for in order. */
  const placeOf = (offset: number): readonly [Text, number] => {
    while (offset > pieces[piece]!.start + pieces[piece]!.node.length) piece++;
    const { node, start } = pieces[piece]!;
    return [node, offset - start];
  };
  return findSpellWords(text, MOST_WORDS).map(({ word, start, end }) => {
    const range = document.createRange();
    range.setStart(...placeOf(start));
    range.setEnd(...placeOf(end));
    return { word, range };
  });
}

function isOnScreen({ range }: MarkedWord): boolean {
  const { left, right, top, bottom } = range.getBoundingClientRect();
  return bottom > 0 && right > 0 && top < window.innerHeight && left < window.innerWidth;
}

const HIGHLIGHT = "qv-spell";
const marks = new Map<HTMLElement, readonly MarkedWord[]>();

function showMarks(field: HTMLElement, marked: readonly MarkedWord[]): void {
  if (marked.length > 0) marks.set(field, marked);
  else marks.delete(field);
  field.dataset.spellMisses = marked.map(({ word }) => word).join(" ");
  const ranges = [...marks.values()].flat().map(({ range }) => range);
  if (typeof Highlight !== "function") drawLines(ranges);
  else if (ranges.length > 0) CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  else CSS.highlights.delete(HIGHLIGHT);
}

/** For browsers that can't underline a text without changing it: lines that lie over the page. */
let lines: { readonly layer: HTMLElement; readonly stop: () => void } | null = null;

function drawLines(ranges: readonly Range[]): void {
  lines?.stop();
  lines = null;
  if (ranges.length === 0) return;
  const layer = document.createElement("div");
  layer.className = "spelling-lines";
  layer.ariaHidden = "true";
  document.body.append(layer);
  const draw = () =>
    layer.replaceChildren(...ranges.flatMap((range) => [...range.getClientRects()].flatMap(lineUnder)));
  let frame = 0;
  const redraw = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(draw);
  };
  const moves = ["scroll", "resize", "input"];
  for (const name of moves) window.addEventListener(name, redraw, true);
  const stop = () => {
    cancelAnimationFrame(frame);
    for (const name of moves) window.removeEventListener(name, redraw, true);
    layer.remove();
  };
  lines = { layer, stop };
  draw();
}

function lineUnder({ left, bottom, width }: DOMRect): HTMLElement[] {
  if (width < 1 || bottom < 0 || bottom > window.innerHeight) return [];
  const line = document.createElement("i");
  Object.assign(line.style, { left: `${left}px`, top: `${bottom - 2}px`, width: `${width}px` });
  return [line];
}
