/*
 * Checks how the desktop shell stores and reads back recent drawings, the window's place and the
 * colours of its buttons. The list and the window's place come from functions that take the
 * platform or the work areas as arguments, so the results don't depend on the machine. The two
 * tests of JSON files touch the disk, each in a temporary folder of its own.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseThemePrefs } from "@quorvel/core/theme/prefs";
import { expect, test } from "vitest";
import { readJsonSync, writeJson } from "./jsonFiles";
import { parseRecent, pushRecent, recentForPage } from "./recentList";
import { barColours, parseBarColours } from "./windowLook";
import { parseWindowState, placeWindow } from "./windowPlace";

test("the recent list holds each drawing once, the newest first", () => {
  expect(pushRecent(["/a.pdf", "/b.pdf"], "/b.pdf", 10, "linux")).toEqual(["/b.pdf", "/a.pdf"]);
  // On Windows paths that differ only in case are one drawing, and the spelling opened last
  // replaces the older one.
  expect(pushRecent(["C:\\A.pdf", "C:\\b.pdf"], "c:\\a.pdf", 10, "win32")).toEqual(["c:\\a.pdf", "C:\\b.pdf"]);
  expect(pushRecent(["/a.pdf", "/b.pdf"], "/c.pdf", 2, "linux")).toEqual(["/c.pdf", "/a.pdf"]);
  // Of 16 entries the filter leaves 13, and the cut to 10 comes after it, so bad entries use up no
  // room. Repeated paths stay.
  expect(parseRecent(["/a.pdf", "", 7, null, ...Array(12).fill("/b.pdf")])).toHaveLength(10);
  expect(parseRecent({ 0: "/a.pdf" })).toEqual([]);
});

test("the page sees names and keys, and no paths", () => {
  const { files, paths } = recentForPage(["C:\\plan.pdf", "D:\\site\\a.pdf"], "win32");
  expect(files.map(({ name, folder }) => [name, folder])).toEqual([
    ["plan.pdf", "C:\\"],
    ["a.pdf", "site"],
  ]);
  expect(paths.get(files[1]!.key)).toBe("D:\\site\\a.pdf");
});

const screen = { x: 0, y: 0, width: 1920, height: 1080 };
// The last two rows stand on either side of the 10,000 square pixels that count as visible. At x
// 1820 a corner of 100 by 100 shows, so the window moves to 1920 - 900 = 1020 and 1080 - 600 =
// 480. At 1821 only 99 by 100 = 9,900 show: the position is dropped and the width cut to the
// default 1440.
test.each([
  [null, { bounds: { width: 1440, height: 900 }, maximized: false }],
  [
    { maximized: true, bounds: { x: 1 } },
    { bounds: { width: 1440, height: 900 }, maximized: true },
  ],
  [{ bounds: { x: 0, y: 0, width: 3000, height: 2000 } }, { bounds: screen, maximized: false }],
  [{ bounds: { x: 5, y: 5, width: 500, height: 300 } }, { bounds: { x: 5, y: 5, width: 800, height: 560 } }],
  [{ bounds: { x: 1820, y: 980, width: 900, height: 600 } }, { bounds: { x: 1020, y: 480, width: 900, height: 600 } }],
  [{ bounds: { x: 1821, y: 980, width: 2000, height: 600 } }, { bounds: { width: 1440, height: 600 } }],
])("a window that was left as %j is placed at %j", (saved, place) => {
  expect(placeWindow(parseWindowState(saved), [screen])).toMatchObject(place);
});

test("the first window fits onto a small screen", () => {
  const { bounds } = placeWindow(null, [{ x: 0, y: 0, width: 1366, height: 728 }]);
  expect(bounds).toEqual({ width: 1366, height: 728 });
});

test("of writes at the same time the newest stays, whole", async () => {
  const folder = await mkdtemp(join(tmpdir(), "preferences-"));
  const file = join(folder, "recent.json");
  await Promise.all([1, 2, 3].map((count) => writeJson(file, Array(count * 50).fill("/a.pdf"))));
  expect(readJsonSync(file)).toHaveLength(150);
  expect(await readFile(file, "utf8")).toContain('\n  "/a.pdf"');
  expect(await readdir(folder)).toEqual(["recent.json"]);
  await expect(writeJson(join(folder, "gone", "a.json"), 1)).rejects.toThrow();
  await rm(folder, { recursive: true });
  expect(readJsonSync(file)).toBeNull();
});

test("a file that can't be read is kept when another takes its place", async () => {
  const folder = await mkdtemp(join(tmpdir(), "preferences-"));
  const file = join(folder, "recent.json");
  await writeFile(file, '["/a.pdf"');
  expect(readJsonSync(file)).toBeNull();
  // The second write must not put the good list of the first over the copy of the broken file.
  for (const paths of [["/b.pdf"], ["/c.pdf"]]) await writeJson(file, paths);
  expect([readJsonSync(file), await readFile(`${file}.bad`, "utf8")]).toEqual([["/c.pdf"], '["/a.pdf"']);

  await writeFile(file, "");
  expect(readJsonSync(file)).toBeNull();
  await rm(file);
  await writeJson(file, ["/d.pdf"]);
  expect(readJsonSync(file)).toEqual(["/d.pdf"]);
  await rm(folder, { recursive: true });
});

test("the window buttons take the colours of the theme on the screen", () => {
  const prefs = parseThemePrefs({ colours: { dark: { panels: "#123456" } } });
  expect(barColours("dark", prefs)).toEqual({ color: "#123456", symbolColor: "#c3cad6" });
  expect(parseBarColours({ color: "#AABBCC", symbolColor: "000000" })).toEqual({
    color: "#aabbcc",
    symbolColor: "#000000",
  });
  // One bad colour voids both, so the buttons never get half a pair.
  expect(parseBarColours({ color: "#AABBCC", symbolColor: "red" })).toBeNull();
});
