/*
 * Turns a few changed colours into a full set, and that set into warnings and style rules.
 * derivedTokens lays three layers over one another: the shipped tokens, what is mixed anew from
 * the main colours, and the person's own changes on top. contrastWarnings measures the result, and
 * themeCss writes what was changed or follows a change, so an untouched set yields no rule.
 */
import {
  BASE_COLOURS,
  BASE_TOKENS,
  type ColourKey,
  type ColourMap,
  type ThemeName,
  TOKEN_KEYS,
  type TokenKey,
} from "@quorvel/core/theme/colours";
import {
  blendUntilContrast,
  contrastRatio,
  contrastText,
  fadeUntilContrast,
  hexToRgb,
  mixColours,
} from "./colourMixing";

export interface DerivedTokens {
  readonly values: Readonly<Record<TokenKey, string>>;
  /** The colours that follow a changed main colour. */
  readonly followed: ReadonlySet<TokenKey>;
}

const WHITE = "#ffffff";
const BLACK = "#000000";
const DARK_INK = "#0a0f1c";

/**
 * An accent of #22c55e has about 2.3:1 with white and 8.4:1 with the dark ink, so it gets the dark
 * one. White wins a tie.
 */
function inkOnAccent(accent: string): string {
  return contrastRatio(WHITE, accent) >= contrastRatio(DARK_INK, accent) ? WHITE : DARK_INK;
}

/** A colour set with a person's changes, and with what has to follow them. */
export function derivedTokens(set: ThemeName, changes: ColourMap): DerivedTokens {
  const { accent, surround, panels, text } = { ...BASE_COLOURS[set], ...changes };
  const isDark = set !== "light";
  const following: ColourMap = {};

  // White panels and a black surround would give #999999 in the light set: 40% of the way from 255
  // to 0 is 153.
  if (changes.panels || changes.surround) following.ground = mixColours(panels, surround, isDark ? 0.6 : 0.4);
  if (changes.panels) {
    following["panel-2"] = mixColours(panels, text, 0.035);
    following.raised = isDark ? mixColours(panels, text, 0.06) : mixColours(panels, WHITE, 0.6);
  }
  if (changes.panels || changes.text) {
    const edge = mixColours(panels, text, isDark ? 0.2 : 0.28);
    following.rule = mixColours(panels, text, isDark ? 0.12 : 0.15);
    following["rule-strong"] = edge;
    following.scrollbar = edge;
    // The fade starts 22% of the way to the panels and goes back by 2% at a time until it reaches
    // 7:1. Black on white passes at once as #383838; a text that never gets there stays unfaded.
    following["ink-2"] = fadeUntilContrast(text, panels, 0.22, { against: panels, need: 7 });
    following["ink-3"] = fadeUntilContrast(text, panels, 0.38, { against: panels, need: 4.5 });
  }
  // Panels and text count too: the soft accent is mixed into the panels, and the ink on it may
  // move towards the text.
  if (changes.accent || changes.panels || changes.text) {
    const shade = isDark ? WHITE : BLACK;
    const soft = mixColours(panels, accent, isDark ? 0.2 : 0.15);
    following.brand = accent;
    following["status-completed"] = accent;
    following["accent-hover"] = mixColours(accent, shade, isDark ? 0.3 : 0.15);
    following["accent-press"] = mixColours(accent, shade, isDark ? 0.45 : 0.25);
    following["accent-soft"] = soft;
    // Measured against the soft accent, which therefore has to be mixed first. The ink moves to
    // the text in steps of 5%, and is the text itself if no step reaches 4.5:1.
    following["accent-pressed-ink"] = blendUntilContrast(isDark ? accent : mixColours(accent, BLACK, 0.15), text, {
      against: soft,
      need: 4.5,
    });
    following["accent-ink"] = inkOnAccent(accent);
    following.focus = isDark ? mixColours(accent, WHITE, 0.3) : accent;
  }

  return {
    values: { ...BASE_TOKENS[set], ...following, ...changes },
    followed: new Set(TOKEN_KEYS.filter((key) => following[key] && !changes[key])),
  };
}

export interface ContrastWarning {
  readonly key: TokenKey;
  readonly ratio: number;
  readonly need: number;
  readonly message: string;
}

/** What a person's colours make hard to see. Nothing is refused for it. */
export function contrastWarnings(set: ThemeName, changes: ColourMap): ContrastWarning[] {
  const { accent, surround, panels, text }: Record<ColourKey, string> = { ...BASE_COLOURS[set], ...changes };
  const { values } = derivedTokens(set, changes);
  // The exact ratio is compared and the cut one shown: 4.47 warns and reads 4.4:1. A check that
  // passes gives false, which the filter at the end takes out.
  const check = (key: TokenKey, ratio: number, need: number, say: (ratio: string) => string): ContrastWarning | false =>
    ratio < need && { key, ratio, need, message: say(contrastText(ratio)) };
  const quietText = (key: "ink-2" | "ink-3", name: string) =>
    changes[key] !== undefined &&
    check(
      key,
      contrastRatio(values[key], values.panels),
      4.5,
      (ratio) => `${name} text on the panels is hard to read: contrast ${ratio}, needs at least 4.5:1.`,
    );
  // The accent can appear twice, once against the panels and once under its ink, so a key does not
  // identify a warning.
  return [
    check(
      "text",
      contrastRatio(text, panels),
      4.5,
      (ratio) => `Text on the panels is hard to read: contrast ${ratio}, needs at least 4.5:1.`,
    ),
    check(
      "accent",
      contrastRatio(accent, panels),
      3,
      (ratio) => `The accent is hard to see on the panels: contrast ${ratio}, needs at least 3:1.`,
    ),
    check(
      "accent",
      contrastRatio(inkOnAccent(accent), accent),
      4.5,
      (ratio) => `Text on accent buttons is hard to read: contrast ${ratio}, needs at least 4.5:1.`,
    ),
    quietText("ink-2", "Secondary"),
    quietText("ink-3", "Quiet"),
    check(
      "surround",
      contrastRatio(surround, WHITE),
      1.15,
      () => "White sheets will not stand out from this surround. Pick a darker or tinted colour.",
    ),
  ].filter((warning) => warning !== false);
}

const VARIABLES: Partial<Record<TokenKey, string>> = {
  surround: "--backdrop",
  panels: "--panel",
  text: "--ink",
  shadow: "--shadow-pop",
};

/** The variable of the style sheet that holds a colour. */
export function styleVariable(key: TokenKey): string {
  return VARIABLES[key] ?? `--${key}`;
}

/**
 * Dark and grey share data-theme, so dark has to rule out the grey palette, or its colours would
 * reach the grey set as well.
 */
const SCOPES: Readonly<Record<ThemeName, string>> = {
  light: ':root[data-theme="light"]',
  dark: ':root[data-theme="dark"]:not([data-palette="grey"])',
  grey: ':root[data-theme="dark"][data-palette="grey"]',
};

/** The style rules of a person's changes to the three sets. High contrast comes before them. */
export function themeCss(changes: Readonly<Record<ThemeName, ColourMap>>): string {
  return (["light", "dark", "grey"] as const).flatMap((set) => rulesOf(set, changes[set])).join("\n");
}

function rulesOf(set: ThemeName, changes: ColourMap): string[] {
  if (Object.keys(changes).length === 0) return [];
  const { values, followed } = derivedTokens(set, changes);
  // A derived scrollbar colour gets no rule; a chosen one gets its own below, as a property and
  // not as a variable.
  const written = TOKEN_KEYS.filter((key) => key !== "scrollbar" && (changes[key] || followed.has(key)));
  const lines = written.map((key) => `${styleVariable(key)}: ${styleValue(set, key, values[key])};`);
  const rules = lines.length > 0 ? [`${SCOPES[set]} { ${lines.join(" ")} }`] : [];
  if (changes.scrollbar) {
    // Out of force in high contrast. The second selector names the elements below the root, so the
    // colour does not depend on inheritance.
    const scope = `${SCOPES[set]}:not([data-contrast="on"])`;
    rules.push(`${scope}, ${scope} * { scrollbar-color: ${changes.scrollbar} transparent; }`);
  }
  return rules;
}

function styleValue(set: ThemeName, key: TokenKey, colour: string): string {
  // The colour is kept opaque and gets its transparency here: #ff0000 for hit becomes rgba(255, 0,
  // 0, 0.42).
  const see = (alpha: number) => `rgba(${hexToRgb(colour).join(", ")}, ${alpha})`;
  if (key === "hit") return see(0.42);
  if (key === "hit-current") return see(0.55);
  if (key !== "shadow") return colour;
  return set === "light"
    ? `0 6px 18px ${see(0.16)}, 0 1px 3px ${see(0.12)}`
    : `0 8px 24px ${see(0.5)}, 0 1px 3px ${see(0.4)}`;
}
