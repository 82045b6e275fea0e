/*
 * Keeps one style per UTF-16 unit of a text, so that a range of the editor's selection can index
 * the styles directly. Runs are spread into this form by `runsToCharStyles`, changed there by
 * edits, flags and values, and joined again by `charStylesToRuns`. A style holds only differences
 * from the markup's own font, so a value equal to the font's is removed rather than stored. The
 * functions share no mutable state: they leave the given array as it is, and a missing entry is
 * read as plain.
 */
import type { TextStyleFlag } from "@app/widgets/bar-controls/textChoices";
import {
  type RichTextRun,
  type RichTextStyle,
  RUN_FONT_FAMILIES,
} from "@quorvel/annotations/rich-text/runs/richTextRun";
import type { StyleAspect, TextLook } from "./textLook";

/** How each character of a text differs from the markup's own font; characters past the last entry don't. */
export type CharacterStyles = readonly RichTextStyle[];

/**
 * Units past this count get no style of their own, which bounds the array for very long texts.
 */
const MAX_STYLES = 64_000;
const SAME_SIZE = 0.005;
/**
 * Frozen because the one object may stand in for many characters at once.
 */
const PLAIN: RichTextStyle = Object.freeze({});

const HELD_FORMS: ReadonlyMap<string, string> = new Map([
  ["\u2011", "-"],
  ["\u2060", "\u00ad"],
]);
/** Stands in the editor alone, after a dash where the line may break. */
const BREAK_MARK = "\ufeff";

/** The two families that runs name otherwise than markups do. */
const RUN_NAMES: ReadonlyMap<string, string> = new Map([
  ["Times", "Times New Roman"],
  ["Courier", "Courier New"],
]);

function runFamily(family: string): string {
  return RUN_NAMES.get(family) ?? family;
}

/**
 * The way back from `runFamily`: "Courier New" gives "Courier", and a name outside the map stays
 * as it is.
 */
function markupFamily(family: string): string {
  return [...RUN_NAMES].find(([, name]) => name === family)?.[0] ?? family;
}

export function runsToCharStyles(runs: readonly RichTextRun[]): CharacterStyles {
  const styles: RichTextStyle[] = [];
  for (const { text, ...style } of runs) {
    // Units of one run share one style object, which lets `isSameStyle` stop at its identity
    // check. Once the limit is reached the count is 0 and later runs add nothing.
    for (let count = Math.min(text.length, MAX_STYLES - styles.length); count > 0; count--) styles.push(style);
  }
  return styles;
}

/** The whole text in runs of one style each. */
export function charStylesToRuns(text: string, styles: CharacterStyles): RichTextRun[] {
  const runs: RichTextRun[] = [];
  let start = 0;
  // `end` goes up to the text's length so that the last run is closed too. "abc" with bold, bold,
  // plain gives "ab" in bold and "c"; an empty text gives no runs.
  for (let end = 1; end <= text.length; end++) {
    const style = styles[start] ?? PLAIN;
    if (end < text.length && isSameStyle(styles[end] ?? PLAIN, style)) continue;
    runs.push({ text: text.slice(start, end), ...style });
    start = end;
  }
  return runs;
}

function isSameStyle(a: RichTextStyle, b: RichTextStyle): boolean {
  if (a === b) return true;
  const names = ["bold", "italic", "underline", "strike", "colour", "size", "family"] as const;
  return names.every((name) => a[name] === b[name]);
}

/**
 * A stored `false` counts as well, since it takes bold or italic away from a font that has it.
 */
export function hasCharStyles(styles: CharacterStyles): boolean {
  return styles.some((style) => Object.keys(style).length > 0);
}

/** The styles after an edit: what stayed keeps them, and what is new looks like the character before it. */
export function mapStylesAcrossEdit(oldText: string, styles: CharacterStyles, newText: string): CharacterStyles {
  // Even without an edit, entries beyond the end of the text are cut off.
  if (oldText === newText) return styles.slice(0, newText.length);
  const kept: RichTextStyle[] = [];
  for (let index = 0; index < oldText.length; index++) {
    if (oldText[index] !== BREAK_MARK) kept.push(styles[index] ?? PLAIN);
  }
  // Both texts are compared without break marks and with held dashes put back, so that wrapping
  // anew is no edit. `kept` skips the same marks and the other replacements are one unit for one,
  // so its indexes fit `before`.
  const [before, after] = [withoutMarks(oldText), withoutMarks(newText)];
  const shorter = Math.min(before.length, after.length);
  let prefix = 0;
  while (prefix < shorter && before[prefix] === after[prefix]) prefix++;
  let suffix = 0;
  // Stopping at `shorter - prefix` keeps a unit from counting twice: for "aa" to "a" the prefix is
  // 1 and the suffix must stay 0.
  while (suffix < shorter - prefix && before.at(-1 - suffix) === after.at(-1 - suffix)) suffix++;

  const inserted = kept[Math.max(0, prefix - 1)] ?? PLAIN;
  // From "ab" to "axyb" prefix and suffix are 1, so two copies of a's style go between. The last
  // slice counts from the length because `slice(-0)` would return the whole array.
  const plain = [
    ...kept.slice(0, prefix),
    ...Array.from({ length: after.length - prefix - suffix }, () => inserted),
    ...kept.slice(kept.length - suffix),
  ];
  const mapped: RichTextStyle[] = [];
  let next = 0;
  for (const unit of newText.split("").slice(0, MAX_STYLES)) {
    // A mark repeats the style before it without using up an entry of `plain`; otherwise all
    // styles after it would shift by one.
    mapped.push((unit === BREAK_MARK ? mapped.at(-1) : plain[next++]) ?? PLAIN);
  }
  return mapped;
}

function withoutMarks(text: string): string {
  return text.replaceAll(BREAK_MARK, "").replace(/[\u2011\u2060]/g, (mark) => HELD_FORMS.get(mark)!);
}

function runFlag(flag: TextStyleFlag) {
  return flag === "strikeout" ? "strike" : flag;
}

/**
 * A character's own `false` overrules the font for bold and italic, but not for underline and
 * strike: a line of the font shows regardless.
 */
function hasFlag(style: RichTextStyle, flag: TextStyleFlag, fontHas: boolean): boolean {
  const own = style[runFlag(flag)];
  return flag === "bold" || flag === "italic" ? (own ?? fontHas) : own === true || fontHas;
}

function changeRange(
  styles: CharacterStyles,
  start: number,
  end: number,
  change: (style: RichTextStyle) => RichTextStyle,
): CharacterStyles {
  const changed = [...styles];
  for (let index = start; index < Math.min(end, MAX_STYLES); index++) changed[index] = change(styles[index] ?? PLAIN);
  // A range that starts past the last entry leaves holes, and `Array.from` visits them where `map`
  // would skip them.
  return Array.from(changed, (style) => style ?? PLAIN);
}

/** Turns a flag on for the characters, or off when all have it. Lines that the font itself draws stay. */
export function toggleStyleFlag(
  styles: CharacterStyles,
  start: number,
  end: number,
  flag: TextStyleFlag,
  fontHas: boolean,
): CharacterStyles {
  if (end <= start) return [...styles];
  const turnsOn = !allHave(styles, start, end, flag, fontHas);
  const name = runFlag(flag);
  const isLine = name === "underline" || name === "strike";
  return changeRange(styles, start, end, ({ [name]: _, ...rest }) => {
    // Without the entry the character follows the font, which is enough when the font already has
    // the wanted state. Bold turned off in a bold font needs an explicit `false`.
    if (turnsOn === fontHas || (isLine && !turnsOn)) return rest;
    return { ...rest, [name]: turnsOn };
  });
}

function allHave(styles: CharacterStyles, start: number, end: number, flag: TextStyleFlag, fontHas: boolean): boolean {
  for (let index = start; index < end; index++) {
    if (!hasFlag(styles[index] ?? PLAIN, flag, fontHas)) return false;
  }
  return true;
}

/** How the characters look together; null when there are none. Where they differ, size and family are the font's. */
export function selectionLook(styles: CharacterStyles, start: number, end: number, look: TextLook): TextLook | null {
  if (end <= start) return null;
  const chosen = Array.from({ length: end - start }, (_, index) => styles[start + index] ?? PLAIN);
  const shared = <Value>(read: (style: RichTextStyle) => Value): Value | null => {
    const first = read(chosen[0]!);
    return chosen.every((style) => read(style) === first) ? first : null;
  };
  const flag = (name: TextStyleFlag) => chosen.every((style) => hasFlag(style, name, look[name]));
  return {
    bold: flag("bold"),
    italic: flag("italic"),
    underline: flag("underline"),
    strikeout: flag("strikeout"),
    colour: chosen.at(-1)!.colour ?? look.colour,
    size: shared(({ size }) => size ?? look.size) ?? look.size,
    family: shared(({ family }) => (family ? markupFamily(family) : look.family)) ?? look.family,
  };
}

export type TextValues = Partial<Pick<TextLook, "colour" | "size" | "family">>;

/** Sets colour, size and family of the characters; what equals the markup's own font is no difference any more. */
export function applyStyleValues(
  styles: CharacterStyles,
  start: number,
  end: number,
  values: TextValues,
  look: TextLook,
): CharacterStyles {
  const { colour, size, family } = validValues(values);
  if (end <= start || (colour === undefined && size === undefined && family === undefined)) return [...styles];
  // `validValues` has already put the colour in lower case and the family under its run name, so
  // the font's values are brought to the same form. An undefined value equals neither.
  const isOwnColour = colour === look.colour.toLowerCase();
  const isOwnSize = size !== undefined && Math.abs(size - look.size) < SAME_SIZE;
  const isOwnFamily = family === runFamily(look.family);
  return changeRange(styles, start, end, (style) => {
    const changed: { -readonly [member in keyof RichTextStyle]: RichTextStyle[member] } = { ...style };
    if (colour !== undefined) changed.colour = colour;
    if (size !== undefined) changed.size = size;
    if (family !== undefined) changed.family = family;
    // Deleting after setting also clears an older difference: size 12.001 on a font of 12 leaves
    // no size at all.
    if (isOwnColour) delete changed.colour;
    if (isOwnSize) delete changed.size;
    if (isOwnFamily) delete changed.family;
    return changed;
  });
}

/**
 * Leaves out what it can't accept instead of failing: "red" is no six-digit hex colour, and sizes
 * must lie from 1 to 144, which NaN fails too.
 */
function validValues({ colour, size, family }: TextValues): TextValues {
  const named = family === undefined ? "" : runFamily(family);
  return {
    ...(colour && /^#[0-9a-f]{6}$/i.test(colour) && { colour: colour.toLowerCase() }),
    ...(size !== undefined && size >= 1 && size <= 144 && { size }),
    ...(RUN_FONT_FAMILIES.includes(named) && { family: named }),
  };
}

/** After the whole markup's font changed: its characters no longer differ in what was changed. */
export function dropStyleOverrides(styles: CharacterStyles, changed: readonly StyleAspect[]): CharacterStyles {
  if (changed.length === 0) return styles;
  const dropped = new Set<string>(
    changed.flatMap((aspect) => (aspect === "decoration" ? ["underline", "strike"] : aspect)),
  );
  return styles.map((style) => Object.fromEntries(Object.entries(style).filter(([name]) => !dropped.has(name))));
}
