import type { PlaceRule } from "@app/widgets/popup/Popup";
import type { Box } from "@app/widgets/popup/placeAtAnchor";
import { type RefObject, useEffect, useState } from "react";
import { SpellingMenu } from "./SpellingMenu";
import { attachSpelling, isStillThere, type MarkedWord } from "./spellingMarks";

/**
 * Marks misspelt words of an editable element, and shows their menu. It stands beside the element, in whatever the focus
 * may move in without leaving the text.
 */
export function SpellingOverlay({ field }: { readonly field: RefObject<HTMLElement | null> }) {
  const [marked, setMarked] = useState<MarkedWord | null>(null);
  useEffect(() => attachSpelling(field.current!, setMarked), [field]);
  if (!marked) return null;
  const { left, bottom } = marked.range.getBoundingClientRect();
  return (
    <SpellingMenu
      key={`${marked.word} ${left} ${bottom}`}
      word={marked.word}
      anchor={{ x: left, y: bottom }}
      place={(_, menu, room) => placeAtWord(marked.range.getBoundingClientRect(), menu, room)}
      onReplace={(suggestion) => replaceWord(field.current!, marked, suggestion)}
      onClose={() => setMarked(null)}
    />
  );
}

const GAP = 4;

/** Under the word, else over it, else at the bottom of the window. */
const placeAtWord: PlaceRule = ({ left, top, bottom }: Box, { width, height }, room) => {
  const below = bottom + GAP;
  const above = top - GAP - height;
  const lowest = room.height - GAP - height;
  return {
    left: Math.max(GAP, Math.min(left, room.width - GAP - width)),
    top: below <= lowest ? below : above >= GAP ? above : Math.max(GAP, lowest),
  };
};

/** As if it was typed, so that undo takes it back. */
function replaceWord(field: HTMLElement, marked: MarkedWord, suggestion: string): void {
  if (!isStillThere(marked)) return;
  field.focus({ preventScroll: true });
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(marked.range);
  document.execCommand("insertText", false, suggestion);
}
