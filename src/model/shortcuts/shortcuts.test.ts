/*
 * Pins down how key combinations are written, read from key presses, matched, reassigned, stored
 * and exchanged as files. Tables run texts and presses through the key functions; the two groups
 * after them work on one small command list. Overrides travel as plain objects from command id to
 * combination, where an empty text means no key, so what assignShortcut gives goes straight into
 * matchShortcut or shortcutOwner. The storage test calls fakeStorage before it saves or reads.
 */
import { describe, expect, test } from "vitest";
import { fakeStorage } from "../testStorage";
import {
  assignShortcut,
  matchShortcut,
  overridesToKeep,
  readShortcutOverrides,
  saveShortcutOverrides,
  shortcutOwner,
} from "./overrides";
import type { ShortcutCommand } from "./shortcutCommands";
import { readShortcutFile, writeShortcutFile } from "./shortcutFile";
import {
  canMeanText,
  isMacPlatform,
  isTextEntryTarget,
  type KeyPress,
  keyFromEvent,
  normaliseShortcut,
  shortcutLabel,
} from "./shortcutKeys";

const command = (id: string, label: string, builtIn: boolean, ...keys: string[]): ShortcutCommand => ({
  ...{ id, label, group: "Edit", keys, builtIn },
});
/**
 * The flag decides what an unmoved key gives: Ctrl+Z of undo, which has it set, is expected to
 * pass, while F1 of help gives a command. Redo needs two keys so that one is left when the other
 * is taken.
 */
const commands = [
  command("open", "Open a PDF", true, "Ctrl+O"),
  command("undo", "Undo", true, "Ctrl+Z"),
  command("redo", "Redo", true, "Ctrl+Shift+Z", "Ctrl+Y"),
  command("copy", "Copy", true, "Ctrl+C"),
  command("save", "Save", true, "Ctrl+S"),
  command("help", "Help", false, "F1"),
  command("closeDoc", "Close drawing", false, "Ctrl+W"),
];

// Normalising is lenient where reading a file is strict: "Win" is no known modifier and simply
// drops out. "Ctrl++" splits at its first plus alone, because a plus at the end is the key. The
// capital of "ß" would be "SS", two letters, so it stays.
test.each([
  ["cmd+shift+s", "Ctrl+Shift+S"],
  ["Shift+Ctrl+S", "Ctrl+Shift+S"],
  ["ctrl + shift + s", "Ctrl+Shift+S"],
  ["Ctrl++", "Ctrl++"],
  ["+", "+"],
  ["Ctrl+Win+K", "Ctrl+K"],
  ["alt+pageup", "Alt+PageUp"],
  ["Esc", "Escape"],
  ["Ctrl+ß", "Ctrl+ß"],
  [" ", "Space"],
  ["", ""],
])("writes %j as %j", (text, combo) => expect(normaliseShortcut(text)).toBe(combo));

// Shift is dropped for "?", which already implies it. With Ctrl the symbol isn't typed, so
// Shift+"+" goes back to its unshifted "=" and gives "Ctrl+Shift+=". Flags left out of a press are
// undefined and count as not held.
test.each<[Partial<KeyPress>, string]>([
  [{ key: "/", shiftKey: false }, "/"],
  [{ key: "?", shiftKey: true }, "?"],
  [{ key: "z", shiftKey: true }, "Shift+Z"],
  [{ key: "+", shiftKey: true, ctrlKey: true }, "Ctrl+Shift+="],
  [{ key: "_", shiftKey: true, metaKey: true }, "Ctrl+Shift+-"],
  [{ key: "+", ctrlKey: true }, "Ctrl++"],
  [{ key: "Insert", code: "Numpad0", ctrlKey: true }, "Ctrl+0"],
  [{ key: " ", ctrlKey: true }, "Ctrl+Space"],
  [{ key: "ArrowLeft", altKey: true }, "Alt+ArrowLeft"],
  [{ key: "Shift", shiftKey: true }, ""],
  [{ key: undefined }, ""],
])("the press %j is %j", (press, combo) => expect(keyFromEvent(press as KeyPress)).toBe(combo));

test("shows keys as the platform writes them", () => {
  expect(shortcutLabel("ctrl+pageup")).toBe("Ctrl+Page Up");
  expect(shortcutLabel("Ctrl++")).toBe("Ctrl++");
  // The mac form replaces Ctrl alone and joins without a plus, so Shift stays a word.
  expect(shortcutLabel("Ctrl+Shift+S", true)).toBe("⌘ShiftS");
  expect([isMacPlatform("MacIntel"), isMacPlatform("Linux x86_64")]).toEqual([true, false]);
});

test("typing stays typing", () => {
  // Plain objects do for elements, since just isContentEditable and tagName are read.
  const isTyping = (element: object | null) => isTextEntryTarget(element as EventTarget | null);
  expect([{ tagName: "INPUT" }, { tagName: "DIV", isContentEditable: true }].map(isTyping)).toEqual([true, true]);
  expect([{ tagName: "BUTTON" }, {}, null].map(isTyping)).toEqual([false, false, false]);
});

describe("own keys", () => {
  test("a key that moves away leaves nothing behind", () => {
    expect(matchShortcut(commands, {}, "Ctrl+Z")).toEqual({ kind: "pass" });
    const moved = assignShortcut(commands, {}, "ctrl+u", "undo");
    expect(moved).toEqual({ undo: "Ctrl+U" });
    // The old key must not pass any more, or it would still reach whatever handles passed presses.
    expect(matchShortcut(commands, moved, "Ctrl+Z")).toEqual({ kind: "swallow" });
    expect(matchShortcut(commands, moved, "Ctrl+U")).toEqual({ kind: "command", id: "undo" });
    expect(matchShortcut(commands, moved, "F1")).toEqual({ kind: "command", id: "help" });
    expect(matchShortcut(commands, moved, "")).toEqual({ kind: "pass" });
    // Going back to the default key removes the entry instead of storing it.
    expect(assignShortcut(commands, moved, "Ctrl+Z", "undo")).toEqual({});
  });

  test("the command that had the key falls back on another of its own", () => {
    const taken = assignShortcut(commands, {}, "Ctrl+Y", "undo");
    // Redo loses Ctrl+Y and gets its remaining key, Ctrl+Shift+Z, as an override; once that is
    // taken too, it is left with "".
    expect(taken).toEqual({ undo: "Ctrl+Y", redo: "Ctrl+Shift+Z" });
    expect(assignShortcut(commands, taken, "Ctrl+Shift+Z", "copy")).toMatchObject({ redo: "" });
    // The last argument is the command that asks: it doesn't count as an owner, so undo asking for
    // its own key finds nobody.
    expect(shortcutOwner(commands, taken, "ctrl+y", "copy")?.id).toBe("undo");
    expect(shortcutOwner(commands, taken, "ctrl+y", "undo")).toBeNull();
  });

  test("only what differs is kept", () => {
    // Undo has its default and "gone" is no command, so both drop out. Redo's Ctrl+Y is one of its
    // defaults but not the whole pair, so it stays.
    const overrides = { undo: "Ctrl+Z", redo: "Ctrl+Y", help: "", gone: "Ctrl+G" };
    expect(overridesToKeep(commands, overrides)).toEqual({ redo: "Ctrl+Y", help: "" });
  });

  test("come back from storage, whatever stands there", () => {
    const kept = fakeStorage();
    saveShortcutOverrides({ undo: "Ctrl+U", help: "" });
    expect(readShortcutOverrides()).toEqual({ undo: "Ctrl+U", help: "" });
    // Relies on set returning something truthy; otherwise the stored text would never be read.
    const read = (text: string) => kept.set("quorvel-markup.shortcuts", text) && readShortcutOverrides();
    const stored = { undo: "cmd+u", copy: 5, paste: "x".repeat(40), ["i".repeat(80)]: "A" };
    expect(read(JSON.stringify(stored))).toEqual({ undo: "Ctrl+U" });
    for (const text of ["[1]", "{"]) expect(read(text)).toEqual({});
  });
});

describe("shortcut files", () => {
  // These files name no format, which is accepted, while a wrong format is refused further down.
  const read = (shortcuts: object, rest: object = {}) =>
    readShortcutFile(JSON.stringify({ shortcuts, ...rest }), commands);

  test("a written file reads again", () => {
    // Entries come out in the order of the commands, not of the overrides, and the unknown "gone"
    // is left out.
    const text = writeShortcutFile({ help: "", undo: "ctrl+u", gone: "A" }, commands);
    expect(text).toBe(
      '{\n  "format": "quorvel-shortcuts",\n  "version": 1,\n  "shortcuts": {\n    "undo": "Ctrl+U",\n    "help": ""\n  }\n}\n',
    );
    expect(readShortcutFile(text, commands)).toEqual({
      ok: true,
      overrides: { undo: "Ctrl+U", help: "" },
      skipped: [],
    });
  });

  // A bad entry is skipped with its reason while the file as a whole still counts as read. The
  // blank is trimmed to "no key" here, although normaliseShortcut makes "Space" of it.
  test.each([
    ["Hyper+K", '"Hyper" is not a modifier or the key comes twice'],
    ["Ctrl+cmd+K", "a modifier is repeated"],
    ["Ctrl+Foo", '"Foo" is not a key we know'],
    ["ctrl+w", "Ctrl+W: the browser or the desktop app keeps that one"],
    ["enter", "Enter: that key is for buttons and typing"],
    ["Ctrl+O", "Ctrl+O is already Open a PDF"],
    [" ", "no key"],
    [7, "not a key"],
    ["x".repeat(41), "too long"],
  ])("skips %j", (key, reason) =>
    expect(read({ undo: key })).toEqual({ ok: true, overrides: {}, skipped: [{ id: "undo", reason }] }),
  );

  test("keys may change hands within a file, and the first of two has it", () => {
    // Undo may take Ctrl+O because Open gives it up in the same file, so owners can't be judged by
    // the defaults alone. Ctrl+W is closeDoc's default and therefore neither kept nor skipped.
    expect(read({ undo: "Ctrl+O", open: "Ctrl+U", closeDoc: "Ctrl+W" })).toMatchObject({
      overrides: { undo: "Ctrl+O", open: "Ctrl+U" },
      skipped: [],
    });
    expect(read({ undo: "Ctrl+U", redo: "Ctrl+U", laser: "L" })).toMatchObject({
      overrides: { undo: "Ctrl+U" },
      skipped: [
        { id: "laser", reason: "unknown command" },
        { id: "redo", reason: "Ctrl+U is already Undo" },
      ],
    });
    // Open can't have its new key, so it keeps its old one, which Undo asked for.
    expect(read({ undo: "Ctrl+O", open: "Ctrl+S" })).toMatchObject({ skipped: [{ id: "open" }, { id: "undo" }] });
  });

  test("refuses other files whole", () => {
    expect(read({ undo: "Ctrl+U" }, { version: 7 }).ok).toBe(true);
    const many = Object.fromEntries(Array.from({ length: 401 }, (_, index) => [`c${index}`, ""]));
    expect(read(many)).toEqual({ ok: false, reason: "That file has more than 400 entries." });
    // "é" takes two bytes in UTF-8, so 40,000 of them exceed 64 KB although the character count
    // doesn't: the limit is in bytes.
    const large = `{"a":"${"é".repeat(40_000)}"}`;
    const tooBig = "That file is over 64 KB, too big for a shortcut file.";
    expect(readShortcutFile(large, commands)).toEqual({ ok: false, reason: tooBig });
    for (const text of [null, "{", "[]", '{"shortcuts":[]}', '{"format":"other","shortcuts":{}}']) {
      expect(readShortcutFile(text, commands)).toEqual({ ok: false, reason: "That is not a shortcut file." });
    }
  });
});

// "@" with Ctrl and Alt counts as text because AltGr is reported that way on Windows; arrows with
// Alt type nothing there.
test.each([
  ["k", "Ctrl Shift", false],
  ["=", "Ctrl", false],
  ["F11", "", false],
  ["ArrowLeft", "Ctrl Alt", false],
  ["k", "Ctrl", true],
  ["z", "Ctrl Shift", true],
  ["ArrowLeft", "Ctrl", true],
  ["@", "Ctrl Alt", true],
  ["?", "Shift", true],
])("in a text field %s with %s may be meant for the text: %s", (key, held, expected) => {
  // A substring search is enough, as none of the three names contains another.
  const [ctrlKey, altKey, shiftKey] = ["Ctrl", "Alt", "Shift"].map((name) => held.includes(name)) as [
    boolean,
    boolean,
    boolean,
  ];
  expect(canMeanText({ key, ctrlKey, altKey, shiftKey, metaKey: false }, false)).toBe(expected);
});
