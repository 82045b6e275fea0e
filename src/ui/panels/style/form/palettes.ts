/*
 * Holds the user's colour palettes, one set for standard and one for safe colours, and keeps them
 * in storage. A set is read when it is first needed, filtered and if need be migrated, then served
 * from a map. setPalette swaps one kind's list, stores the set and tells the listeners. The
 * functions that add and remove colours store nothing, so their result has to be passed to
 * setPalette. Lists hold normalised colours, and single values are normalised before they are
 * compared with them.
 */
import { swatchColours } from "@app/commands/tool-choice/styleOffers";
import { keptText } from "@app/model/keptSetting";
import {
  currentAccessibilityPrefs,
  type MarkupPalette,
  subscribeAccessibility,
} from "@app/state/interface-options/interfaceOptions";
import { Emitter } from "@quorvel/core/events/emitter";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** The user's own colours for lines, texts and fills, as "#rrggbb" in lower case. */
export type PaletteKind = "line" | "text" | "fill";
export type PaletteSet = { readonly [kind in PaletteKind]: readonly string[] };

const BLACK = "#000000";
/** How many buttons a grid shows before it is opened. */
const ROW_LENGTH = 7;
/** More are not read again. */
const MAX_COLOURS = 200;

/**
 * The common stock for all three kinds. Black is put in per kind further down, as its place
 * depends on the length of the first row.
 */
const builtInColours: readonly string[] = [
  ...swatchColours,
  ...["#f0a29f", "#f4bf8d", "#eed682", "#94d3a8", "#93bdf3", "#bba7e4", "#f3a5c8"],
  ...["#8b1f1b", "#954a0e", "#7a5d02", "#1c5e33", "#0b4591", "#442677", "#7c104d"],
  ...["#c99a06", "#c2187a", "#14807e", "#79553d", "#8e9bb0", "#1d2b3f", "#0d1522"],
  ...["#ffffff", "#e3e6eb", "#c5cad2", "#9ca3ae", "#707885", "#4b525d", "#2b3038"],
];
/** These stay apart for colour-blind eyes. */
const safeColours: readonly string[] = [
  ...[BLACK, "#e69f00", "#56b4e9", "#009e73", "#f0e442", "#0072b2", "#d55e00", "#cc79a7"],
];

/** "No fill" takes the first place in the grid of fills. */
function firstRowLength(kind: PaletteKind): number {
  // Six colours and the "No fill" button make up the same seven buttons as in the other grids.
  return kind === "fill" ? ROW_LENGTH - 1 : ROW_LENGTH;
}

/** Null for what is no colour. */
export function normaliseColour(value: unknown): string | null {
  const colour = typeof value === "string" ? value.trim().toLowerCase() : "";
  // Short forms like "#abc", colour names and colours with an alpha part are refused, not
  // converted. " #AABBCC " passes as "#aabbcc".
  return /^#[0-9a-f]{6}$/.test(colour) ? colour : null;
}

/** Puts black at the end of the first row, unless it stands in that row already. */
function withBlackInFirstRow(colours: readonly string[], kind: PaletteKind): readonly string[] {
  // Index 6 for lines and texts, 5 for fills.
  const last = firstRowLength(kind) - 1;
  const place = colours.indexOf(BLACK);
  if (place >= 0 && place <= last) return colours;
  // Black from further down is taken out first, so it can't stand twice. The colour at that place
  // moves on by one and none is lost. In a list shorter than the row, black goes to the end.
  return colours.filter((colour) => colour !== BLACK).toSpliced(last, 0, BLACK);
}

/**
 * The safe colours begin with black and need no rearranging. Their three kinds share one list,
 * which works because lists are replaced here and not changed in place.
 */
export const defaultPalettes: { readonly [palette in MarkupPalette]: PaletteSet } = {
  standard: {
    line: withBlackInFirstRow(builtInColours, "line"),
    text: withBlackInFirstRow(builtInColours, "text"),
    fill: withBlackInFirstRow(builtInColours, "fill"),
  },
  safe: { line: safeColours, text: safeColours, fill: safeColours },
};

export interface ReadPalettes {
  readonly palettes: PaletteSet;
  /** They were changed to be as they are kept by now. */
  readonly migrated: boolean;
}

/**
 * Text that holds no plain object gives the defaults and doesn't count as migrated, so loading
 * writes nothing back in that case.
 */
export function readPalettes(text: string | null, defaults: PaletteSet): ReadPalettes {
  const stored = parseJson(text);
  if (!isPlainObject(stored)) return { palettes: defaults, migrated: false };
  // Each store writes the flag, so a set without it has not had black put in yet. Once it is
  // there, black that the user has removed stays away.
  const migrated = stored.black !== true;
  const read = (value: unknown, kind: PaletteKind) => {
    const colours = readColours(value, defaults[kind]);
    // Black anywhere in the list is enough, even beyond the first row.
    return migrated && !colours.includes(BLACK) ? withBlackInFirstRow(colours, kind) : colours;
  };
  const line = read(stored.line, "line");
  // Without a stored list of texts, they take the line colours and not the default text colours. A
  // stored list in which nothing can be read does end in the defaults.
  const textColours = Array.isArray(stored.text) ? read(stored.text, "text") : line;
  return { palettes: { line, text: textColours, fill: read(stored.fill, "fill") }, migrated };
}

function readColours(value: unknown, defaults: readonly string[]): readonly string[] {
  if (!Array.isArray(value)) return defaults;
  // An unreadable entry becomes an empty array, which flatMap drops, and the set keeps the first
  // of equal colours in their order. The cut comes last, so neither kind of entry uses up a place.
  const colours = [...new Set(value.flatMap((colour) => normaliseColour(colour) ?? []))].slice(0, MAX_COLOURS);
  // A palette is never read as empty, which fits the rule that the last colour can't be removed.
  return colours.length > 0 ? colours : defaults;
}

/**
 * Reads each set against its own defaults. The migrated mark itself is not written; the black key
 * beside the three lists stands for it.
 */
const keptPalettes = (key: string, palette: MarkupPalette) =>
  keptText(
    key,
    (text) => readPalettes(text, defaultPalettes[palette]),
    ({ palettes }) => JSON.stringify({ ...palettes, black: true }),
  );
const kept = {
  standard: keptPalettes("quorvel-markup.palettes", "standard"),
  safe: keptPalettes("quorvel-markup.palettes.safe", "safe"),
};

/**
 * Sets loaded so far. They also give currentPalettes the same object until something changes,
 * which useSyncExternalStore needs: a new object on each call would make React render without end.
 */
const known = new Map<MarkupPalette, PaletteSet>();
const events = new Emitter<{ change: undefined }>();

/** The palettes in use: people who choose safe colours have a set of their own. */
export function currentPalettes(): PaletteSet {
  // The preference is asked for on each call, so switching it changes the set without touching the
  // map.
  const { palette } = currentAccessibilityPrefs();
  const palettes = known.get(palette) ?? loadPalettes(palette);
  known.set(palette, palettes);
  return palettes;
}

function loadPalettes(palette: MarkupPalette): PaletteSet {
  const { palettes, migrated } = kept[palette].get();
  // A migrated standard set is written back at once, while a safe set is migrated again on each
  // load until setPalette stores it. No event is sent, because this can run while a component
  // renders.
  if (migrated && palette === "standard") store(palette, palettes);
  return palettes;
}

function store(palette: MarkupPalette, palettes: PaletteSet): void {
  kept[palette].set({ palettes, migrated: false });
}

export function setPalette(kind: PaletteKind, colours: readonly string[]): void {
  const { palette } = currentAccessibilityPrefs();
  // A new object, so that subscribers comparing snapshots notice the change. The map has to be
  // updated before the event, as listeners read the palettes through it.
  const palettes = { ...currentPalettes(), [kind]: colours };
  known.set(palette, palettes);
  store(palette, palettes);
  events.emit("change");
}

/** Tells of other colours, and of another set in use. Returns the function that removes the listener. */
export function subscribePalettes(listener: () => void): () => void {
  const offs = [events.on("change", listener), subscribeAccessibility(listener)];
  return () => {
    for (const off of offs) off();
  };
}

export function canAddToPalette(colours: readonly string[], value: string | null): boolean {
  const colour = normaliseColour(value);
  // Only the value is normalised; the list is expected to hold normalised colours already. At 200
  // colours nothing more goes in.
  return colour !== null && !colours.includes(colour) && colours.length < MAX_COLOURS;
}

export function addToPalette(colours: readonly string[], value: string): readonly string[] {
  // Returns the very same list when the colour is invalid, already there or one too many.
  return canAddToPalette(colours, value) ? [...colours, normaliseColour(value)!] : colours;
}

/** The last colour stays. */
export function canRemoveFromPalette(colours: readonly string[], value: string | null): boolean {
  const colour = normaliseColour(value);
  return colour !== null && colours.includes(colour) && colours.length > 1;
}

export function removeFromPalette(colours: readonly string[], value: string): readonly string[] {
  if (!canRemoveFromPalette(colours, value)) return colours;
  const removed = normaliseColour(value);
  return colours.filter((colour) => colour !== removed);
}

export function firstRow(colours: readonly string[], kind: PaletteKind): readonly string[] {
  // A shorter list comes back whole, and the grid then has nothing to unfold.
  return colours.slice(0, firstRowLength(kind));
}
