/*
 * Checks how a picked file becomes an index key, then saves and loads indexes through the page's
 * own messages against a folder on disk. The long test is one story whose steps build on each
 * other: the file saved for "a" is made the oldest, the folder is filled to its limit, and one
 * more save pushes "a" out.
 */
import { readdir, stat, symlink, utimes } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestShell } from "../../startup/testShell";
import { indexKey, MAX_INDEX_BYTES, MAX_INDEX_FILES, pickedRoot } from "./savedIndexes";

// In the first row the relative path matches the end of the full path, so "\parts\p1.pdf" is cut
// off and "C:\work\set A" remains. In the last row "set B" doesn't match, so the file's own
// directory is taken.
test.each([
  ["C:\\work\\set A\\parts\\p1.pdf", "set A/parts/p1.pdf", "win32", "C:\\work\\set A"],
  ["C:\\work\\set A\\parts\\p1.pdf", "", "win32", "C:\\work\\set A\\parts"],
  ["/work/set A/p1.pdf", "set A/p1.pdf", "linux", "/work/set A"],
  ["/work/set A/p1.pdf", "set B/p1.pdf", "linux", "/work/set A"],
] as const)("%s, picked as %j, lies in the chosen folder of %s: %s", (path, relativePath, platform, root) => {
  expect(pickedRoot(path, relativePath, platform)).toBe(root);
});

test("a folder has one index, whose name tells nothing", () => {
  expect(indexKey("/work/A/p.pdf", "", "linux")).toMatch(/^[0-9a-f]{64}$/);
  expect(indexKey("/work/A/p.pdf", "", "linux")).not.toBe(indexKey("/work/a/p.pdf", "", "linux"));
  expect(indexKey("C:\\A\\p.pdf", "", "win32")).toBe(indexKey("c:\\a\\q.pdf", "", "win32"));
  // This is 4095 characters long with its slash, the most that passes; one more makes 4096 and
  // gives no key. The relative path has the same limit.
  const longest = `/${"x".repeat(4094)}`;
  expect([indexKey(longest, ""), indexKey(`${longest}x`, ""), indexKey("/a", longest)].map(Boolean)).toEqual([
    true,
    false,
    true,
  ]);
});

test("indexes are kept for the folders that were searched last", async () => {
  const { host } = await startTestShell();
  const folder = join(host.userData, "bates-index");
  const pick = (name: string) => {
    host.pickedPaths.set(name, `/work/${name}/p.pdf`);
    return [name, `${name}/p.pdf`];
  };
  const save = (name: string, text: unknown) => host.ask("desktop:bates-index-save", [...pick(name), text]);
  const load = (name: string) => host.ask("desktop:bates-index-load", pick(name));
  expect(await load("a")).toBeNull();
  expect(await save("a", "first")).toBe(true);
  expect(await save("a", "second")).toBe(true);
  expect(await load("a")).toBe("second");
  expect(await host.ask("desktop:catalog-index-load", pick("a"))).toBeNull();
  expect(await host.ask("desktop:bates-index-save", ["/work/a/p.pdf", "", "x"])).toBe(false);
  // The limit counts bytes and not characters: the euro sign takes three bytes in UTF-8, so
  // 16,000,001 of them make 48,000,003.
  expect([await save("a", ""), await save("a", 7), await save("a", "\u20ac".repeat(16_000_001))]).toEqual([
    false,
    false,
    false,
  ]);

  const [first] = await readdir(folder);
  expect((await stat(join(folder, first!))).mode & 0o777).toBe(0o600);
  // With this old write time "a" is the first to go. The loop brings the folder to exactly 40
  // files, which removes nothing; "c" is the 41st. Loading "a" in between doesn't save it, as only
  // the time of writing counts.
  await utimes(join(folder, first!), 1, 1);
  for (let index = 1; index < MAX_INDEX_FILES; index++) await save(`b${index}`, "x");
  expect(await load("a")).toBe("second");
  await save("c", "x".repeat(MAX_INDEX_BYTES));
  expect([await load("a"), ((await load("c")) as string).length]).toEqual([null, MAX_INDEX_BYTES]);
  expect(await readdir(folder)).toHaveLength(MAX_INDEX_FILES);

  const key = indexKey("/work/d/p.pdf", "d/p.pdf");
  // The link has the right name for this key, but lstat looks at the link itself, which is no
  // regular file, so its target is never read.
  await symlink("/etc/hostname", join(folder, `${key}.json`));
  expect(await load("d")).toBeNull();
});
