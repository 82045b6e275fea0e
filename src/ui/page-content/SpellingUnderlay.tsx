/*
 * Lays a copy of a textarea's text beneath it, in which misspelt words are spans that can be
 * marked. The words come from a check that waits for a pause in typing; the copy takes over the
 * field's styles, place and scrolling, so that each span lies under its word. A right click on
 * such a word opens a menu, and the suggestion chosen there is typed into the field. The places of
 * the words belong to the text that was checked, so marking and replacing both compare the word
 * first.
 */
import "./spellingUnderlay.css";
import { checkSpelling, onSpellingChange } from "@app/spell/checker/checker";
import { findSpellWords, type SpellWord } from "@app/spell/checker/spellWords";
import { SpellingMenu } from "@app/ui/panels/comments/editor/SpellingMenu";
import { isAtPointer } from "@app/ui/panels/comments/editor/spellingMarks";
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";

const SPELL_DEBOUNCE_MS = 250;

/** All that decides where a letter of the field stands. */
const MIRRORED_STYLES = [
  ...(["boxSizing", "width", "height"] as const),
  ...(["paddingTop", "paddingRight", "paddingBottom", "paddingLeft"] as const),
  ...(["borderTopWidth", "borderRightWidth", "borderBottomWidth", "borderLeftWidth", "borderStyle"] as const),
  ...(["fontFamily", "fontSize", "fontWeight", "fontStyle"] as const),
  ...(["lineHeight", "letterSpacing", "wordSpacing", "textAlign", "textIndent", "tabSize"] as const),
  ...(["direction", "writingMode", "textOrientation"] as const),
];

interface MenuState {
  readonly x: number;
  readonly y: number;
  readonly at: SpellWord;
}

interface SpellingUnderlay {
  /** Stands beside the field, which has to be transparent over it. */
  readonly shadow: ReactNode;
  readonly menu: ReactNode;
}

/** Marks misspelt words under a plain text field, which can't mark them itself, and gives their menu. */
export function useSpellingUnderlay(field: RefObject<HTMLTextAreaElement | null>, text: string): SpellingUnderlay {
  const mirror = useRef<HTMLDivElement>(null);
  const misses = useMisses(field, text);
  const [menu, setMenu] = useState<MenuState | null>(null);

  // Has no dependency list, since any render may change the field's size or styles. A layout
  // effect runs before painting, so the marks aren't seen in an old place.
  useLayoutEffect(() => {
    if (field.current && mirror.current) mirrorField(field.current, mirror.current);
  });

  const onContextMenu = useEffectEvent((event: MouseEvent) => {
    // The field lies on top and gets the event, so the word is sought by where the pointer is, not
    // by the event's target.
    const marked = [...mirror.current!.querySelectorAll<HTMLElement>(".spell-miss")];
    const pressed = marked.find((span) => isAtPointer(span, event));
    // Elsewhere in the text the browser's own menu comes.
    if (!pressed) return;
    event.preventDefault();
    event.stopPropagation();
    setMenu({ x: event.clientX, y: event.clientY, at: misses[Number(pressed.dataset.miss)]! });
  });
  useEffect(() => {
    const element = field.current!;
    const followScroll = () => scrollAlong(element, mirror.current!);
    const openMenu = (event: MouseEvent) => onContextMenu(event);
    element.addEventListener("scroll", followScroll);
    element.addEventListener("contextmenu", openMenu);
    return () => {
      element.removeEventListener("scroll", followScroll);
      element.removeEventListener("contextmenu", openMenu);
    };
  }, [field]);

  // The line break at the end gives an empty last line its height, as the field has it.
  const shadow = (
    <div ref={mirror} className="spell-shadow" aria-hidden="true">
      {markedText(text, misses)}
      {"\n"}
    </div>
  );
  // The key is the place of the press, so a press elsewhere starts a new menu.
  const openMenu = menu && (
    <SpellingMenu
      key={`${menu.x} ${menu.y}`}
      word={menu.at.word}
      anchor={menu}
      onReplace={(suggestion) => replaceWord(field.current!, menu.at, suggestion)}
      onClose={() => setMenu(null)}
    />
  );
  return { shadow, menu: openMenu && createPortal(openMenu, document.body) };
}

/** The misspelt words, as of the last pause in typing. */
function useMisses(field: RefObject<HTMLTextAreaElement | null>, text: string): readonly SpellWord[] {
  const [misses, setMisses] = useState<readonly SpellWord[]>([]);
  const [changes, setChanges] = useState(0);
  // Counting gives a new value each time, which runs the check below again.
  useEffect(() => onSpellingChange(() => setChanges((count) => count + 1)), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies(changes): the same text is checked again when words were added
  useEffect(() => {
    let isLatest = true;
    const check = async () => {
      const words = findSpellWords(text);
      // Null means that the check failed, and the earlier marks stay. A text without words gives
      // an empty set, which clears them.
      const missed =
        words.length > 0 ? await checkSpelling(words.map(({ word }) => word)).catch(() => null) : new Set();
      // An answer for an earlier text may come late and must not replace newer marks.
      if (!missed || !isLatest) return;
      const found = words.filter(({ word }) => missed.has(word));
      setMisses(found);
      if (field.current) field.current.dataset.spellMisses = found.map(({ word }) => word).join(" ");
    };
    const timer = setTimeout(() => void check(), SPELL_DEBOUNCE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [field, text, changes]);
  return misses;
}

/** A word that was changed since the check is not marked. */
function markedText(text: string, misses: readonly SpellWord[]): ReactNode[] {
  let written = 0;
  const parts = misses.flatMap(({ word, start, end }, index) => {
    // With "teh" at 0 to 3, typing "a " in front makes this slice "a t", and the word goes
    // unmarked until the next check.
    if (text.slice(start, end) !== word) return [];
    const before = text.slice(written, start);
    // Counts on the words coming in the order of the text: "teh cat" gives "", the span and then "
    // cat".
    written = end;
    return [
      before,
      <span key={start} className="spell-miss" data-miss={index}>
        {word}
      </span>,
    ];
  });
  return [...parts, text.slice(written)];
}

function mirrorField(field: HTMLTextAreaElement, mirror: HTMLElement): void {
  const styles = getComputedStyle(field);
  for (const name of MIRRORED_STYLES) mirror.style[name] = styles[name];
  mirror.style.whiteSpace = field.getAttribute("wrap") === "off" ? "pre" : "pre-wrap";
  // Offsets are measured from the nearest positioned ancestor, so field and copy need the same
  // one.
  mirror.style.left = `${field.offsetLeft}px`;
  mirror.style.top = `${field.offsetTop}px`;
  // Comes last, because an element scrolls only as far as its size and content allow.
  scrollAlong(field, mirror);
}

function scrollAlong(field: HTMLElement, mirror: HTMLElement): void {
  mirror.scrollTop = field.scrollTop;
  mirror.scrollLeft = field.scrollLeft;
}

/** As if it was typed, so that the field's own undo takes it back. */
function replaceWord(field: HTMLTextAreaElement, { word, start, end }: SpellWord, suggestion: string): void {
  if (field.value.slice(start, end) !== word) return;
  field.focus({ preventScroll: true });
  field.setSelectionRange(start, end);
  // Replaces the selection and fires an "input" event, so the field's owner hears of the change.
  document.execCommand("insertText", false, suggestion);
}
