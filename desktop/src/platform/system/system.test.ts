/*
 * Tries the parts that deal with the operating system: fakes answer for its tools, while files and
 * sockets are real. `SealedSecrets` runs on each of the three faked key stores, and the lock tests
 * start several instances within this one process. One temporary folder serves the whole file, so
 * what a test leaves there is met by the later ones: the last needs that none has made a
 * `Documents` folder in it.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, expect, test, vi } from "vitest";
import { writeDesktopEntry } from "./desktopEntry";
import { parseDisplays } from "./displays";
import type { RunTool } from "./helperPrograms";
import { desktopKeyring, macKeychain, windowsProtection } from "./keyKeepers";
import { type KeyKeeper, SealedSecrets } from "./sealedSecrets";
import { takeInstanceLock } from "./singleInstance";
import { documentsFolder } from "./userFolders";

const folder = mkdtempSync(join(tmpdir(), "quorvel-system-"));
afterAll(() => rmSync(folder, { recursive: true }));

// The main display is listed last and lies higher than the other: `1920x1080+0-20` must come
// first, with y -20. `DP-1` has no size and is left out.
test("displays are read with the main one first", () => {
  const listing = `Screen 0: minimum 8 x 8, current 4480 x 1440, maximum 32767 x 32767
HDMI-1 connected 2560x1440+1920+0 (normal left inverted right x axis y axis) 597mm x 336mm
DP-1 disconnected (normal left inverted right x axis y axis)
eDP-1 connected primary 1920x1080+0-20 (normal left inverted right x axis y axis) 344mm x 194mm`;
  expect(parseDisplays(listing)).toEqual([
    { x: 0, y: -20, width: 1920, height: 1080 },
    { x: 1920, y: 0, width: 2560, height: 1440 },
  ]);
});

/** Answers as the tools of each system do. `seen` is what others on the computer can read: the command lines. */
const KEEPERS: Record<string, () => { keeper: KeyKeeper; lock: () => void; seen: string[] }> = {
  "the keyring of a Linux desktop"() {
    const [seen, state] = [[] as string[], { kept: "", isLocked: false }];
    const run: RunTool = async (_, args, input) => {
      seen.push(args.join(" "));
      if (args[0] === "store") state.kept = input!;
      // A locked keyring still lists its item, while a lookup fails with code 1 just as in an
      // empty one. Only this answer tells the two apart.
      if (args[0] === "search") return { code: 0, output: state.kept && "[/1]" };
      return state.kept && !state.isLocked ? { code: 0, output: state.kept } : { code: 1, output: "" };
    };
    return { keeper: desktopKeyring(run, "secret-tool"), lock: () => Object.assign(state, { isLocked: true }), seen };
  },
  "the keychain of macOS"() {
    const [seen, state] = [[] as string[], { kept: "", isLocked: false }];
    const run: RunTool = async (_, args, input) => {
      seen.push(args.join(" "));
      // The key comes in a command over the input, not in `args`. A command of another form gives
      // no match, and the test fails here.
      if (args[0] === "-i") state.kept = /^add-generic-password .* -w "(.+)"\n$/.exec(input!)![1]!;
      if (state.isLocked) return { code: 36, output: "" };
      return state.kept ? { code: 0, output: `${state.kept}\n` } : { code: 44, output: "" };
    };
    return { keeper: macKeychain(run), lock: () => Object.assign(state, { isLocked: true }), seen };
  },
  "a file that Windows protects"() {
    const [seen, state] = [[] as string[], { isLocked: false }];
    const run: RunTool = async (_, args, input) => {
      seen.push(args.join(" "));
      // The input is a word, a space and base64 text. Reversing undoes itself: bytes 1 2 3 become
      // 3 2 1, and a second run gives 1 2 3 again.
      const [, text] = input!.split(" ");
      // Enough to tell what is protected from what isn't.
      return { code: state.isLocked ? 1 : 0, output: Buffer.from(text!, "base64").reverse().toString("base64") };
    };
    const file = join(mkdtempSync(join(folder, "data-")), "new", "sealing-key");
    const keeper = windowsProtection(run, () => file);
    return { keeper, lock: () => Object.assign(state, { isLocked: true }), seen };
  },
};

test.each(Object.entries(KEEPERS))("secrets are sealed with a key in %s", async (_, make) => {
  const { keeper, lock, seen } = make();
  const storage = new SealedSecrets(keeper);
  const sealed = await storage.seal("sécret");
  // A second object has no key in memory, so this works only if the keeper really kept it.
  expect(await new SealedSecrets(keeper).open(sealed)).toBe("sécret");
  // `sécret` takes 7 bytes in UTF-8, so `sealed` has 12 + 16 + 7 = 35 and its last byte belongs to
  // the body. With one bit flipped there the tag no longer fits, and `final()` throws.
  await expect(storage.open(sealed.with(-1, sealed.at(-1)! ^ 1))).rejects.toThrow();
  const key = (await keeper.find())!;
  expect(key).toHaveLength(32);
  expect(seen.join()).not.toContain(key.toString("base64"));

  // A new key would take the place of the one there, and with it every secret.
  lock();
  const keep = vi.spyOn(keeper, "keep");
  // Asked of a new object, since `storage` still holds the key from before the lock and would say
  // true.
  expect(await new SealedSecrets(keeper).isAvailable()).toBe(false);
  expect(keep).not.toHaveBeenCalled();
});

test("nothing is sealed where no key is kept, or none that is there the next time", async () => {
  const without = new SealedSecrets(null);
  expect(await without.isAvailable()).toBe(false);
  await expect(without.seal("secret")).rejects.toThrow("no keyring");
  // `keep` reports success, but the `find` after it gives null, which doesn't equal the new key.
  const forgetful: KeyKeeper = { find: async () => null, keep: async () => {} };
  await expect(new SealedSecrets(forgetful).seal("secret")).rejects.toThrow("could not be used");
});

// The second name has 120 characters, more than the 100 bytes an address may take, so outside
// Windows the socket is reached through a short link.
test.each([
  ["a folder", "data"],
  ["one whose path is longer than a socket's may be", "data".repeat(30)],
])("of starts at the same moment one is the first, and is given the others, in %s", async (_, name) => {
  const userData = join(folder, name);
  mkdirSync(userData);
  writeFileSync(join(userData, "instance.sock"), ""); // left by an instance that was killed
  const opened: string[] = [];
  const starts = ["a.pdf", "b.pdf", "c.pdf"].map(async (name) => {
    const lock = await takeInstanceLock(userData, { argv: [name], workingFolder: "/plans" });
    if (lock) opened.push(name);
    // The starts that were handed over have no lock here. Without `taken()` they would wait on,
    // and `Promise.all` below with them.
    lock?.takeStarts(({ argv, taken }) => {
      opened.push(...argv);
      taken();
    });
    return lock;
  });
  const locks = (await Promise.all(starts)).filter((lock) => lock !== null);
  expect([locks.length, opened.sort()]).toEqual([1, ["a.pdf", "b.pdf", "c.pdf"]]);
  locks[0]!.release();
});

test("starts wait while the instance may be about to end, and one of them is the next", async () => {
  const start = (name: string) => takeInstanceLock(folder, { argv: [name], workingFolder: "/" });
  const first = (await start("first.pdf"))!;
  const others = [start("second.pdf")];
  // Resolves with the second start, whose `taken` is never called: it was handed over but goes on
  // waiting.
  await new Promise((resolve) => first.takeStarts(resolve)); // and it ends before the drawing shows
  first.takeStarts(null);
  others.push(start("third.pdf"));
  await wait(100);
  first.release();
  // The first to settle is the new instance: the other can't end before `takeStarts` below answers
  // it.
  const next = (await Promise.race(others))!;
  next.takeStarts(({ taken }) => taken());
  expect((await Promise.all(others)).filter((lock) => lock === null)).toHaveLength(1);
  next.release();
});

test("a desktop that knows nothing of the application is told how it opens drawings", async () => {
  const [own, shared] = ["own", "shared"].map((name) => join(folder, "desktop", name));
  const settings = { XDG_DATA_HOME: own, XDG_DATA_DIRS: shared };
  const start = { program: "/opt/50% off/node", args: ['/home/a "b"/$c\\d.mjs'] };
  await writeDesktopEntry("Quorvel PDF", start, settings);
  const entry = readFileSync(join(own!, "applications", "quorvel-pdf.desktop"), "utf8");
  // `%` is doubled. Inside the quotes a quote or dollar sign gets two backslashes before it, and a
  // single backslash becomes four.
  expect(entry).toContain(String.raw`Exec="/opt/50%% off/node" "/home/a \\"b\\"/\\$c\\\\d.mjs" %F`);
  expect(readFileSync(/^Icon=(.*)$/m.exec(entry)![1]!, "utf8")).toContain("<svg");

  mkdirSync(join(shared!, "applications"), { recursive: true });
  writeFileSync(join(shared!, "applications", "quorvel-pdf.desktop"), ""); // of a package
  rmSync(own!, { recursive: true });
  await writeDesktopEntry("Quorvel PDF", start, settings);
  expect(existsSync(own!)).toBe(false);
});

test("the documents folder has the name that the desktop gives it", () => {
  // With no listing and no `Documents` the home folder itself is the answer. `Dokumente` is made
  // next because a named folder that doesn't exist is passed over.
  expect(documentsFolder(folder, folder)).toBe(folder);
  mkdirSync(join(folder, "Dokumente"));
  writeFileSync(join(folder, "user-dirs.dirs"), '# a comment\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
  expect(documentsFolder(folder, folder)).toBe(join(folder, "Dokumente"));
});
