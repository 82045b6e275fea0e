/*
 * Offers replacements for one misspelt word, and ways to add or ignore it. The menu opens at once
 * with a disabled row while suggestions are fetched, then puts them on top and moves the focus
 * there if it hasn't been moved meanwhile.
 */
import { addSpellWord, ignoreSpellWord, spellSuggestions } from "@app/spell/checker/checker";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import type { PlaceRule, PopupAnchor } from "@app/widgets/popup/Popup";
import { useEffect, useState } from "react";

/**
 * Both the row's label and the text by which the focused row is recognised, so the two must stay
 * the same.
 */
const ADD = "Add to dictionary";

interface SpellingMenuProps {
  readonly word: string;
  readonly anchor: PopupAnchor;
  readonly place?: PlaceRule;
  readonly onReplace: (suggestion: string) => void;
  readonly onClose: () => void;
}

/** What to do about a misspelt word. */
export function SpellingMenu({ word, anchor, place, onReplace, onClose }: SpellingMenuProps) {
  // Null while looking; an empty list means that nothing was found.
  const [suggestions, setSuggestions] = useState<readonly string[] | null>(null);
  useEffect(() => {
    let isShown = true;
    const show = (found: readonly string[]) => isShown && setSuggestions(found);
    // A failed lookup shows as no suggestions, which leaves the other rows usable. The flag drops
    // answers for an earlier word.
    spellSuggestions(word).then(show, () => show([]));
    return () => {
      isShown = false;
    };
  }, [word]);
  useEffect(() => {
    if (suggestions?.length) focusFirstSuggestion();
  }, [suggestions]);

  const none = suggestions ? "No suggestions" : "Looking...";
  const rows: readonly MenuRow[] = [
    ...(suggestions?.map((label, index) => ({ id: String(index), label })) ?? []),
    ...(suggestions?.length ? [] : [{ id: "none", label: none, disabled: true }]),
    "separator",
    { id: "add", label: ADD },
    { id: "ignore", label: "Ignore" },
  ];
  const pick = (id: string) => {
    // Any other id is the index of a suggestion as text: "0" stands for the first.
    if (id === "add") addSpellWord(word);
    else if (id === "ignore") ignoreSpellWord(word);
    else onReplace(suggestions![Number(id)]!);
  };
  return <Menu label="Spelling" rows={rows} onPick={pick} onClose={onClose} anchor={anchor} place={place} />;
}

/** Suggestions come above the row that had the focus first. Who has moved on keeps their place. */
function focusFirstSuggestion(): void {
  const { activeElement } = document;
  if (activeElement?.textContent !== ADD) return;
  activeElement.closest("[role=menu]")?.querySelector<HTMLElement>("[role=menuitem]")?.focus({ preventScroll: true });
}
