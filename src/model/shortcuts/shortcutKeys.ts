import { type Refusal, refuse } from "../refusal";

/**
 * The one form in which a key combination is written: Ctrl, Alt, Shift, then the key, joined by "+". Ctrl stands for
 * Command too, and the plus key is itself, as in "Ctrl++".
 */

const modifierOrder = ["Ctrl", "Alt", "Shift"] as const;
type Modifier = (typeof modifierOrder)[number];

const modifierWords = new Map<string, Modifier>([
  ["ctrl", "Ctrl"],
  ["control", "Ctrl"],
  ["cmd", "Ctrl"],
  ["command", "Ctrl"],
  ["meta", "Ctrl"],
  ["alt", "Alt"],
  ["option", "Alt"],
  ["shift", "Shift"],
]);

const namedKeys = [
  ...["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Home", "End", "PageUp", "PageDown"],
  ...["Insert", "Delete", "Backspace", "Escape", "Enter", "Space", "Tab"],
  ...Array.from({ length: 24 }, (_, index) => `F${index + 1}`),
];

/** Named keys by what people and browsers call them, in lower case. */
const keyWords = new Map<string, string>([
  ...namedKeys.map((key) => [key.toLowerCase(), key] as const),
  ["esc", "Escape"],
  ["del", "Delete"],
  ["up", "ArrowUp"],
  ["down", "ArrowDown"],
  ["left", "ArrowLeft"],
  ["right", "ArrowRight"],
]);

const keypadKeys = new Map([
  ["add", "+"],
  ["subtract", "-"],
]);

const MAX_KEY_TEXT = 40;
const MAX_SHOWN_PART = 12;

/** A plus at the end is the plus key and parts nothing. */
function partsOf(text: string): string[] {
  const parts = text.split(/\+(?!$)/);
  // A blank by itself is what browsers call the space bar.
  if (parts.at(-1) === " ") parts[parts.length - 1] = "Space";
  return parts.map((part) => part.trim()).filter(Boolean);
}

export function normaliseShortcut(text: string): string {
  const parts = partsOf(text);
  const key = parts.pop();
  if (!key) return "";
  const held = new Set(parts.map((part) => modifierWords.get(part.toLowerCase())));
  return [...modifierOrder.filter((modifier) => held.has(modifier)), normaliseKey(key)].join("+");
}

function normaliseKey(key: string): string {
  const word = key.toLowerCase();
  return keyWords.get(word) ?? keypadKeys.get(word) ?? capital(key.charAt(0)) + key.slice(1);
}

/** A letter whose capital is written with two, as "ß", stays as it is on its key. */
function capital(letter: string): string {
  const upper = letter.toUpperCase();
  return upper.length === 1 ? upper : letter;
}

export type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

const modifierKeys = new Set(["Control", "Meta", "Alt", "Shift", "OS", "AltGraph"]);
const unshiftedKeys = new Map([
  ["+", "="],
  ["_", "-"],
]);

/** The combination of a key press; "" while only modifiers are down. */
export function keyFromEvent({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyPress): string {
  // Browsers that fill in a form send key events without a key.
  if (!key || modifierKeys.has(key)) return "";
  const isCommand = ctrlKey || metaKey;
  const pressed = isCommand && key === "Insert" && code === "Numpad0" ? "0" : key;
  // A symbol tells by itself that Shift was down, unless a command key keeps it from being typed.
  const isSymbol = /^[^\p{L}\p{N}]$/u.test(pressed);
  const isShifted = shiftKey && (!isSymbol || isCommand);
  const name = isShifted ? (unshiftedKeys.get(pressed) ?? pressed) : pressed;
  const combination = [isCommand && "Ctrl", altKey && "Alt", isShifted && "Shift", name].filter(Boolean).join("+");
  return normaliseShortcut(combination);
}

export type ParsedShortcut = { readonly ok: true; readonly combo: string } | Refusal;

/** Reads a combination that someone wrote into a shortcut file. */
export function parseShortcutText(value: unknown): ParsedShortcut {
  if (typeof value !== "string") return refuse("not a key");
  const text = value.trim();
  if (text === "") return refuse("no key");
  if (text.length > MAX_KEY_TEXT) return refuse("too long");
  const parts = partsOf(text);
  const key = parts.pop() ?? "";
  const modifiers = parts.map((part) => modifierWords.get(part.toLowerCase()));
  const unknown = modifiers.indexOf(undefined);
  if (unknown >= 0) return refuse(`${quoted(parts[unknown])} is not a modifier or the key comes twice`);
  if (new Set(modifiers).size < modifiers.length) return refuse("a modifier is repeated");
  if (!/^[!-~]$/.test(key) && !keyWords.has(key.toLowerCase())) return refuse(`${quoted(key)} is not a key we know`);
  return { ok: true, combo: normaliseShortcut(text) };
}

function quoted(part: string): string {
  return `"${part.slice(0, MAX_SHOWN_PART)}"`;
}

const shownKeys = new Map([
  ["ArrowUp", "Up"],
  ["ArrowDown", "Down"],
  ["ArrowLeft", "Left"],
  ["ArrowRight", "Right"],
  ["PageUp", "Page Up"],
  ["PageDown", "Page Down"],
]);

export function shortcutLabel(combo: string, mac = false): string {
  const parts = partsOf(normaliseShortcut(combo)).map((part) => shownKeys.get(part) ?? part);
  return mac ? parts.map((part) => (part === "Ctrl" ? "⌘" : part)).join("") : parts.join("+");
}

export function isMacPlatform(platform = globalThis.navigator?.platform ?? ""): boolean {
  return /^(Mac|iPhone|iPad|iPod)/.test(platform);
}

/** With the command key these edit or style a text; with Shift as well only the others. */
const textKeys = "abcikuvxyz";
const shiftedTextKeys = "uvz";

/** Whether a key pressed in a text field may be meant for the text. All others keep working for the whole window. */
export function canMeanText(press: Omit<KeyPress, "code">, mac = isMacPlatform()): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press;
  if (/^F\d+$/.test(key)) return false;
  if (altKey) return mac || !key.startsWith("Arrow"); // with letters it types others
  if (!(mac ? metaKey : ctrlKey)) return true;
  return key.length > 1 || (shiftKey ? shiftedTextKeys : textKeys).includes(key.toLowerCase());
}

const TEXTLESS = ["checkbox", "radio", "range", "color", "button", "submit", "reset", "file", "image"];

/** Whether it edits a text, with an undo of its own. */
export function editsText(target: EventTarget | null): boolean {
  const { isContentEditable, tagName = "", type = "" } = (target ?? {}) as Partial<HTMLInputElement>;
  if (isContentEditable || tagName.toUpperCase() === "TEXTAREA") return true;
  return tagName.toUpperCase() === "INPUT" && !TEXTLESS.includes(type);
}

/** Whether keys pressed there are mostly meant for the field. */
export function isTextEntryTarget(target: EventTarget | null): boolean {
  const { isContentEditable, tagName = "" } = (target ?? {}) as Partial<HTMLElement>;
  return isContentEditable === true || ["INPUT", "TEXTAREA", "SELECT"].includes(tagName.toUpperCase());
}
