/*
 * Draws the themes as a radio group of cards with small pictures. Shipped and saved themes are
 * first brought into one card shape, so the drawing and the arrow keys treat them alike. Choosing
 * a card changes the theme preferences, and the card marked as chosen is worked out again from
 * what the theme hook returns.
 */
import { derivedTokens } from "@app/state/theme/derivedColours";
import { applySavedTheme, setThemeMode, themeColoursFor } from "@app/state/theme/themeChanges";
import { useTheme } from "@app/state/theme/useTheme";
import { moveFocus } from "@app/widgets/arrowKeys";
import { type ColourMap, THEME_LABELS, type ThemeName } from "@quorvel/core/theme/colours";
import type { ThemeMode, ThemePrefs } from "@quorvel/core/theme/prefs";
import type { ReactNode } from "react";
import { THEME_CARDS } from "./colourCatalogue";

interface Card {
  readonly id: string;
  readonly name: string;
  readonly line: string;
  readonly isChosen: boolean;
  readonly picture: ReactNode;
  readonly choose: () => void;
}

/** The shipped themes, then the person's own. */
export function ThemeCards() {
  const { prefs, name: shown } = useTheme();
  const cards = [...shippedCards(prefs, shown), ...savedCards(prefs)];
  // Only this card can be reached with Tab; the arrow keys go on from there. The first card stands
  // in when none is chosen, or the group would have no tab stop.
  const tabStop = cards.find(({ isChosen }) => isChosen) ?? cards[0];
  return (
    <div
      className="theme-cards"
      role="radiogroup"
      aria-label="Theme"
      onKeyDown={(event) => {
        // The buttons are found in the order in which the cards were drawn, so an index here is
        // also an index into the cards. That holds only while each card contains exactly one
        // radio.
        const items = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=radio]")];
        const reached = moveFocus(event, items, "both");
        // Reaching a card with the keys also chooses it, as with native radio buttons.
        if (reached) cards[items.indexOf(reached)]!.choose();
      }}
    >
      {cards.map((card) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio button can't hold a picture
        <button
          key={card.id}
          type="button"
          role="radio"
          className="theme-card"
          aria-checked={card.isChosen}
          aria-label={card.name}
          tabIndex={card === tabStop ? 0 : -1}
          onClick={card.choose}
        >
          <span className="picture">{card.picture}</span>
          <b className="cut" title={card.name}>
            {card.name}
          </b>
          <span className="quiet cut">{card.line}</span>
        </button>
      ))}
    </div>
  );
}

function shippedCards(prefs: ThemePrefs, shown: ThemeName): Card[] {
  return THEME_CARDS.map(({ mode, label }) => {
    // An active saved theme outranks the mode: while there is one, no shipped card is chosen,
    // whatever the mode says.
    const isChosen = prefs.active === null && prefs.mode === mode;
    // The system card can turn out either way, so it gets two pictures; the others get one.
    const sets: readonly ThemeName[] = mode === "system" ? ["light", "dark"] : [mode];
    return {
      id: mode,
      name: label,
      line: cardLine(prefs, mode, isChosen ? shown : null),
      isChosen,
      picture: sets.map((set) => <ThemeMini key={set} set={set} changes={prefs.colours[set]} />),
      choose: () => setThemeMode(mode),
    };
  });
}

function cardLine(prefs: ThemePrefs, mode: ThemeMode, shown: ThemeName | null): string {
  // The set on screen is passed in for the chosen card only. With dark showing, that card reads
  // "Now" and the dark label in lower case; otherwise it gives the general line.
  if (mode === "system") return shown ? `Now ${THEME_LABELS[shown].toLowerCase()}` : "Follows your computer";
  return Object.keys(prefs.colours[mode]).length > 0 ? "Preset, changed" : "Preset";
}

function savedCards(prefs: ThemePrefs): Card[] {
  // The prefix on the id keeps a saved theme's key apart from the mode names used by shipped
  // cards. For the picture, the preferences are copied with this theme as the active one, which
  // yields its colours without applying it.
  return prefs.saved.map(({ id, name, base }) => ({
    id: `saved:${id}`,
    name,
    line: `Yours, from ${THEME_LABELS[base]}`,
    isChosen: prefs.active === id,
    picture: <ThemeMini set={base} changes={themeColoursFor({ ...prefs, active: id }, base)} />,
    choose: () => applySavedTheme(id),
  }));
}

/** A small window in the theme's colours. */
function ThemeMini({ set, changes }: { readonly set: ThemeName; readonly changes: ColourMap }) {
  const { surround, panels, accent } = derivedTokens(set, changes).values;
  return (
    <span className="theme-mini" style={{ background: surround }}>
      <i style={{ background: panels, borderColor: accent }} />
    </span>
  );
}
