/*
 * Checks how the zenity dialogs build their arguments and read results, without starting zenity. A
 * fake runner records the arguments of each call and gives back one fixed result, so a test can
 * look at both ends.
 */
import { expect, test } from "vitest";
import type { MessageBox } from "../desktopHost";
import type { ToolResult } from "../system/helperPrograms";
import { zenityDialogs } from "./zenity";

const box: MessageBox = {
  kind: "warning",
  title: "Quorvel PDF",
  message: "Save the markups on --help?",
  buttons: ["Save", "Don't save", "Cancel"],
  defaultButton: 0,
  cancelButton: 2,
};
const open = { title: "Open drawing", filters: [{ name: "PDF drawings", extensions: ["pdf"] }], multiple: true };

function dialogs(result: ToolResult) {
  const calls: string[][] = [];
  const run = async (_: string, args: string[]) => {
    calls.push(args);
    return result;
  };
  // The methods keep their state in a closure, so spreading them into a new object doesn't break
  // them.
  return { calls, ...zenityDialogs("/usr/bin/zenity", run) };
}

// Code 0 means the accepting button; otherwise a printed label names an extra button, and no label
// means cancel, here number 2.
test.each([
  [{ code: 0, output: "" }, 0],
  [{ code: 1, output: "Don't save\n" }, 1],
  [{ code: 1, output: "" }, 2],
  [{ code: null, output: "" }, 2],
])("a message box that ends with %j pressed button %i", async (result, button) => {
  const { showMessage, calls } = dialogs(result);
  expect(await showMessage({ ...box, message: "Save the markups on --help\0?" })).toBe(button);
  expect(calls[0]).toContain("--text=Save the markups on --help?");
});

test("a box whose default cancels shows each button once", async () => {
  const { showMessage, calls } = dialogs({ code: 0, output: "" });
  // Button 1 is both default and cancel, so accepting moves to button 0.
  expect(await showMessage({ ...box, buttons: ["Close", "Cancel"], defaultButton: 1, cancelButton: 1 })).toBe(0);
  const buttons = calls[0].filter((argument) => /-label|-button|default/.test(argument));
  expect(buttons).toEqual(["--ok-label=Close", "--cancel-label=Cancel", "--default-cancel"]);
});

test("several files come as a list, whatever their names hold", async () => {
  // In "///" the first two slashes separate and the third begins the next path; only the final
  // line break is cut.
  const { openFiles, calls } = dialogs({ code: 0, output: "/plans/a|b.pdf///plans/two\nlines.pdf\n" });
  expect(await openFiles(open)).toEqual(["/plans/a|b.pdf", "/plans/two\nlines.pdf"]);
  expect(calls[0]).toContain("--file-filter=PDF drawings | *.[pP][dD][fF]");
  await openFiles({ ...open, filters: [{ name: "All files", extensions: ["*"] }] });
  expect(calls[1]).toContain("--file-filter=All files | *"); // with "*.*" only those with a dot
  // Both calls share one set of dialogs, which remembers the folder.
  expect(calls[1]).toContain("--filename=/plans/"); // where the last ones were
  expect(await dialogs({ code: 1, output: "" }).openFiles(open)).toEqual([]);
});
