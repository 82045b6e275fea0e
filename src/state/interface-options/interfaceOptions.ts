/*
 * Keeps the person's choices of scale, contrast and palette, and puts them on the root element for
 * the style sheet. A change is saved first, then written to the page and into the store that views
 * subscribe to. The system's contrast flags are kept apart from the choices, so a change there, or
 * a resize, applies the present choices again without saving anything.
 */
import { keptSetting } from "@app/model/keptSetting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { Store } from "../store";

/** Percent. */
export const INTERFACE_SCALES = [100, 125, 150] as const;
export type InterfaceScale = (typeof INTERFACE_SCALES)[number];

const CONTRAST_MODES = ["off", "on", "system"] as const;
export type ContrastMode = (typeof CONTRAST_MODES)[number];

export type MarkupPalette = "standard" | "safe";

/** For people who need a larger or clearer interface. */
export interface AccessibilityPrefs {
  readonly scale: InterfaceScale;
  readonly contrast: ContrastMode;
  /** Safe markup colours stay apart for colour-blind eyes. */
  readonly palette: MarkupPalette;
}

export const DEFAULT_ACCESSIBILITY_PREFS: AccessibilityPrefs = { scale: 100, contrast: "off", palette: "standard" };

/** Between a dialog and the window, both sides together. */
const WINDOW_MARGIN = 16;

const store = new Store<AccessibilityPrefs>(DEFAULT_ACCESSIBILITY_PREFS);
/**
 * What the system last answered, filled in by `follow`. It counts only while the contrast mode is
 * "system".
 */
const system = { wantsContrast: false, forcesColours: false };
let isStarted = false;

/**
 * Checks each member by itself, so one bad value doesn't cost the others. The comparison is
 * strict: a scale stored as the text "150" becomes 100. Anything but a plain object gives all
 * defaults.
 */
export function cleanAccessibilityPrefs(value: unknown): AccessibilityPrefs {
  const stored = isPlainObject(value) ? value : {};
  return {
    scale: INTERFACE_SCALES.find((scale) => scale === stored.scale) ?? 100,
    contrast: CONTRAST_MODES.find((mode) => mode === stored.contrast) ?? "off",
    palette: stored.palette === "safe" ? "safe" : "standard",
  };
}

const kept = keptSetting("quorvel-markup.a11y61", cleanAccessibilityPrefs);
const readAccessibilityPrefs = kept.get;

export function contrastIsOn(mode: ContrastMode, { wantsContrast, forcesColours }: typeof system): boolean {
  return mode === "on" || (mode === "system" && (wantsContrast || forcesColours));
}

/** Puts the stored choices on the page and follows the system and the window's size. Runs once, before anything shows. */
export function startAccessibility(): void {
  if (isStarted) return;
  // Set before the listeners are added, so a second call can't add them twice.
  isStarted = true;
  follow("(prefers-contrast: more)", "wantsContrast");
  follow("(forced-colors: active)", "forcesColours");
  window.addEventListener("resize", () => applyAccessibility());
  // Comes last because the mode "system" needs the flags that both `follow` calls have just read.
  applyAccessibility(readAccessibilityPrefs());
}

function follow(question: string, flag: keyof typeof system): void {
  const answer = window.matchMedia(question);
  system[flag] = answer.matches;
  answer.addEventListener("change", () => {
    system[flag] = answer.matches;
    applyAccessibility();
  });
}

/** The style sheet acts on these attributes and variables of the page's root. */
function applyAccessibility(prefs = store.get()): void {
  // The size limits are divided by the zoom because they are meant for zoomed content: at 125
  // percent in a window 816 pixels high, (816 - 16) / 1.25 gives 640px, which fills 800 pixels
  // once enlarged.
  const { dataset, style } = document.documentElement;
  const zoom = prefs.scale / 100;
  dataset.uiScale = String(prefs.scale);
  dataset.contrast = contrastIsOn(prefs.contrast, system) ? "on" : "off";
  dataset.contrastMode = prefs.contrast;
  style.setProperty("--ui-zoom", String(zoom));
  style.setProperty("--ui-max-h", `${(window.innerHeight - WINDOW_MARGIN) / zoom}px`);
  style.setProperty("--ui-max-w", `${(window.innerWidth - WINDOW_MARGIN) / zoom}px`);
  store.set(prefs);
}

export function setAccessibilityPrefs(prefs: AccessibilityPrefs): void {
  kept.set(prefs);
  applyAccessibility(prefs);
}

export function setInterfaceScale(scale: InterfaceScale): void {
  // Needs `startAccessibility` to have run. Until then the store holds the defaults, and these
  // would be saved over the other stored choices; the same goes for the two setters below.
  setAccessibilityPrefs({ ...store.get(), scale });
}

export function setContrastMode(contrast: ContrastMode): void {
  setAccessibilityPrefs({ ...store.get(), contrast });
}

export function setMarkupPalette(palette: MarkupPalette): void {
  setAccessibilityPrefs({ ...store.get(), palette });
}

/**
 * Handed out as a bare function, so `get` has to work without being called on its store.
 */
export const currentAccessibilityPrefs = store.get;

/** Returns the function that removes the listener. */
export function subscribeAccessibility(listener: () => void): () => void {
  return store.subscribe(listener);
}
