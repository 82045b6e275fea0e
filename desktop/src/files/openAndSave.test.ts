/*
 * Speaks to the shell as the page does, with messages on named channels, and checks what lies on
 * the disk, what the person is shown and what the page gets back. `open` gives the token that
 * names a file and the state in which the page saw it; a save or an append answers with a newer
 * state, which the next one has to present. Dialogs take their answers from `host.dialogs.answers`
 * in turn and are listed in `host.dialogs.shown`, and one without an answer counts as cancelled.
 */
import { existsSync, mkdirSync } from "node:fs";
import {
  appendFile,
  chmod,
  chown,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from "node:fs/promises";
import { basename, join } from "node:path";
import type { AppendResult, FileState, OpenedFile, SavedAs } from "@quorvel/core/bridge/files";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestShell, type TestShell } from "../startup/testShell";

const bytesOf = (text: string) => new TextEncoder().encode(text);
const bytes = bytesOf("new");
const END = "startxref 9 %%EOF\n";
const UPDATE = bytesOf("more objects startxref 99 %%EOF\n");

/** Opens a file as the person would, and gives what the page got. */
async function open({ host, folder, page }: TestShell, name: string): Promise<OpenedFile> {
  // The page sends something that was picked and the host finds the path for it. Here the name
  // itself serves as what was picked.
  host.pickedPaths.set(name, join(folder, name));
  // Only messages from here on count, or a second call in one test would give the drawing of the
  // first.
  const before = page.received.length;
  host.send("desktop:open-picked", [name]);
  const isThere = () => page.received.slice(before).find(([channel]) => channel === "desktop:open");
  return (await vi.waitUntil(isThere))[1] as OpenedFile;
}

test("a save replaces the file that the page saw, and no other", async () => {
  const app = await startTestShell();
  const path = join(app.folder, "plan.pdf");
  await writeFile(path, "old");
  const { token, state } = await open(app, "plan.pdf");
  const save = (...args: unknown[]) => app.host.ask("desktop:save", args);
  // A path is no token, even the right one of an open drawing, so it names nothing to save into.
  expect(await save(path, bytes, state)).toMatchObject({ ok: false });
  expect(await save(token, "text", state)).toEqual({ ok: false, error: "Nothing to save." });
  expect(await readFile(path, "utf8")).toBe("old");
  const hasChanged = (seen: unknown) => app.host.ask("desktop:has-changed", [token, seen]);
  expect(await hasChanged(state)).toBe(false);
  await appendFile(path, "er");
  expect(await hasChanged(state)).toBe(true);
  // Cutting "older" back to 3 bytes gives "old" again. The save goes through with the first state,
  // as the content is what it was, though the file was written to twice in between.
  await truncate(path, 3);
  const saved = (await save(token, bytes, state)) as { state: FileState };
  expect(saved).toMatchObject({ ok: true, state: { size: 3 } });

  // 32 MiB keep the save busy long enough for somebody else to write into the file before it is
  // replaced.
  const saving = save(token, new Uint8Array(2 ** 25), saved.state);
  for (let read = 0; read < 3; read++) await readFile(path); // it has begun by then
  await writeFile(path, "someone else's");
  // The save notices the other content although the file was as expected when it began, and tells
  // its state: "someone else's" has 14 bytes.
  expect(await saving).toMatchObject({ ok: false, found: { size: 14 } });
  const error = "plan.pdf changed on disk since it was opened, so it was not saved into.";
  // An outdated state, none at all and a text are refused alike: where a file lies, the page has
  // to show that it knows this very content.
  for (const seen of [saved.state, null, "text"]) {
    expect(await save(token, bytes, seen)).toMatchObject({ ok: false, error, found: { size: 14 } });
  }
  expect(await readFile(path, "utf8")).toBe("someone else's");
  // A refusal tells the state of the file that is there. Sent back as the one that was seen, it
  // lets the next save replace just that content.
  const { found } = (await save(token, bytes, saved.state)) as { found: FileState };
  const latest = await save(token, bytes, found); // the person said so
  expect(latest).toMatchObject({ ok: true });

  // People save to have the file, also when nothing is new.
  const isThere = () => app.host.ask("desktop:append-update", [token, 3, new Uint8Array(), (latest as SavedAs).state]);
  // An empty update writes nothing, but still checks that the file is there and has its 3 bytes.
  expect(await isThere()).toMatchObject({ ok: true, size: 3 });
  await rm(path);
  expect(await isThere()).toMatchObject({ ok: false, mismatch: "gone", found: undefined });
  expect(await save(token, bytes, state)).toMatchObject({ ok: false, goneFrom: basename(app.folder) });
  // Without a state the save expects no file, so it may create one here. With the old state it was
  // refused just before, and the folder was named.
  expect(await save(token, bytes, null)).toMatchObject({ ok: true });
});

/**
 * On Linux this is usually a file system of its own, held in memory, so a folder on it can play
 * another drive. The test is skipped where it doesn't exist.
 */
const OTHER_DISK = "/dev/shm";

test.runIf(existsSync(OTHER_DISK))(
  "nothing is written where a drive was that isn't connected: it would hide that when it returns",
  async () => {
    const app = await startTestShell();
    const drive = await mkdtemp(join(OTHER_DISK, "quorvel-drive-"));
    onTestFinished(() => rm(drive, { recursive: true }));
    const place = join(app.folder, "drive");
    // The link plays a connected drive. Later an empty folder takes its place, which is what
    // remains of a mount point once its drive is gone.
    await symlink(drive, place);
    await writeFile(join(place, "plan.pdf"), "old");
    const { token, state } = await open(app, "drive/plan.pdf");
    await rm(place);
    await mkdir(place);
    const error = "plan.pdf could not be saved: its disk or network drive isn't connected.";
    expect(await app.host.ask("desktop:save", [token, bytes, state])).toEqual({ ok: false, error });
    expect(await app.host.ask("desktop:append-update", [token, 3, UPDATE, state])).toEqual({ ok: false, error });
    // The token would have the copy proposed beside its drawing. As that drive is missing, the
    // documents folder is proposed, and nothing appears in the empty folder.
    await app.host.ask("desktop:save-as", [bytes, "plan.pdf", "pdf", token]);
    expect([app.host.dialogs.shown.at(-1), await readdir(place)]).toMatchObject([
      { path: join(app.host.documents, "plan.pdf") },
      [],
    ]);
  },
);

test("the page's fields look for files beside the drawing in front", async () => {
  const app = await startTestShell();
  for (const name of ["here", "there"]) {
    await mkdir(join(app.folder, name));
    await writeFile(join(app.folder, name, `${name}.pdf`), "old");
    await open(app, `${name}/${name}.pdf`);
  }
  // The page hasn't said yet which drawing is in front, so the one opened last decides. The report
  // below then moves the choice to "here".
  expect(await app.host.folderToPickIn()).toBe(join(app.folder, "there"));
  const active = [app.shell.drawings.registry.register(join(app.folder, "here", "here.pdf"))];
  app.host.send("desktop:state", [{ active: "here.pdf", dirty: false, unsaved: [], files: { active } }]);
  expect(await app.host.folderToPickIn()).toBe(join(app.folder, "here"));
});

test("the next drawing is looked for beside the last one, as long as its folder is there", async () => {
  const app = await startTestShell();
  const last = join(app.folder, "last");
  await mkdir(last);
  await writeFile(join(last, "plan.pdf"), "old");
  await open(app, "last/plan.pdf");
  const { shown } = app.host.dialogs;
  // In the first round the folder exists and is proposed. It is removed at the end of that round,
  // so the second has none to propose. `force` lets the second removal pass with nothing left to
  // remove.
  for (const folder of [last, undefined]) {
    const before = shown.length;
    app.host.send("desktop:open-dialog", []);
    await vi.waitUntil(() => shown.length > before);
    expect(shown.at(-1)).toMatchObject({ title: "Open drawing", folder });
    await rm(last, { recursive: true, force: true });
  }
});

test("what has no file yet is saved beside the one that was picked last", async () => {
  const app = await startTestShell();
  const propose = async () => {
    // The null says that the content belongs to no open drawing, so there is no file to propose a
    // place beside.
    await app.host.ask("desktop:save-as", [bytes, "Combined.pdf", "pdf", null]);
    await app.host.ask("desktop:folder-write", [[{ name: "a.pdf", bytes }], "the parts"]);
    return app.host.dialogs.shown.slice(-2);
  };
  const { documents, pickedPaths } = app.host;
  expect(await propose()).toMatchObject([{ path: join(documents, "Combined.pdf") }, { folder: documents }]);
  const site = join(documents, "site");
  mkdirSync(site);
  // plan.pdf itself is never written. Picking it is enough for its folder to be proposed from then
  // on, for one file as for several.
  pickedPaths.set(1, join(site, "plan.pdf"));
  await app.host.ask("desktop:token-of", [1, null]);
  expect(await propose()).toMatchObject([{ path: join(site, "Combined.pdf") }, { folder: site }]);
});

test("a save that has begun ends before the application does", async () => {
  const { host, folder } = await startTestShell();
  const path = join(folder, "copy.pdf");
  host.dialogs.answers.push(path);
  // Not awaited, as the application is to end while the 32 MiB are being written.
  void host.ask("desktop:save-as", [new Uint8Array(2 ** 25), "copy.pdf", "pdf", null]);
  await vi.waitUntil(() => host.dialogs.shown.length > 0);
  // The dialog has been shown but its answer may not have been taken up. One turn of the event
  // loop lets the save begin, so that `lastWork` has something to wait for.
  await new Promise((done) => setImmediate(done));
  await host.lastWork();
  expect((await readFile(path)).length).toBe(2 ** 25);
});

test("of quick appends to one file none writes over another", async () => {
  const app = await startTestShell();
  const path = join(app.folder, "plan.pdf");
  await writeFile(path, `%PDF ${END}`);
  const { token, state } = await open(app, "plan.pdf");
  const append = (seen: FileState) => app.host.ask("desktop:append-update", [token, seen.size, UPDATE, seen]);
  // Both are sent with the same state before either is answered. The first one is written, and the
  // second then finds a file that no longer fits its state.
  const answers = (await Promise.all([append(state), append(state)])) as { state: FileState; found?: FileState }[];
  expect(answers).toMatchObject([{ ok: true }, { ok: false, mismatch: "changed" }]);
  // The refused append learns the state that the first one left, with which the page could go on.
  expect(answers[1]!.found).toEqual(answers[0]!.state);
  expect(await append(answers[0]!.state)).toMatchObject({ ok: true });
  expect(await readFile(path, "latin1")).toBe(`%PDF ${END}${Buffer.from(UPDATE).toString().repeat(2)}`);
  // The file began with 23 bytes, 5 of "%PDF " and 18 of `END`, and two updates of 32 bytes make
  // it 87. Opening it again gives the same token.
  expect(await open(app, "plan.pdf")).toMatchObject({ token, state: { size: 23 + 2 * UPDATE.length } });
});

test("a big drawing is read by parts and added to, until somebody else changes it", async () => {
  const app = await startTestShell();
  const path = join(app.folder, "plan.pdf");
  // At 128 MiB a drawing isn't sent whole: the page gets no bytes, only the size of what it may
  // read by parts.
  const size = 2 ** 27;
  await writeFile(path, "%PDF");
  // `truncate` lengthens the file with zeros without writing them out one by one. It leaves room
  // for `END`, so that the file has exactly `size` bytes and ends as a PDF does.
  await truncate(path, size - END.length);
  await appendFile(path, END);
  const drawing = await open(app, "plan.pdf");
  expect(drawing).toMatchObject({ name: "plan.pdf", bytes: new Uint8Array(), ranged: { size } });

  const { token, state } = drawing;
  const read = async (start: number) => {
    const part = await app.host.ask("desktop:read-range", [token, start, 4, state]);
    return part && new TextDecoder().decode(part as Uint8Array);
  };
  const append = () => app.host.ask("desktop:append-update", [token, size, UPDATE, state]);
  // The time of the last change alone is moved, to one second after the start of 1970. The bytes
  // are the same, so reading and appending must go on.
  await utimes(path, 1, 1); // as some shares do
  // The items run in this order. The last read begins where the drawing ended before, so it gives
  // the first four bytes of the update.
  expect([await read(0), await append(), await read(size)]).toMatchObject(["%PDF", { ok: true }, "more"]);
  // The same state is used twice, and by now the file is longer by the update.
  expect(await append()).toMatchObject({ ok: false, mismatch: "changed", found: { size: size + UPDATE.length } });
  expect(await read(0)).toBe("%PDF"); // what was added behind it spoils nothing
  await writeFile(path, "another drawing");
  expect(await read(0)).toBeNull();
  // "another drawing" has 15 bytes, which the refusal reports as the size it found.
  expect(await append()).toMatchObject({ ok: false, found: { size: 15 } });
});

test("a big drawing that another one takes the place of can still be read, or isn't replaced at all", async () => {
  const { host, folder, ...app } = await startTestShell();
  const path = join(folder, "plan.pdf");
  await writeFile(path, "%PDF");
  await truncate(path, 2 ** 27);
  await appendFile(path, END);
  const { token, state: opened } = await open({ host, folder, ...app }, "plan.pdf");
  let state = opened;
  const read = async () => {
    const part = await host.ask("desktop:read-range", [token, 0, 4, state]);
    return part && new TextDecoder().decode(part as Uint8Array);
  };
  expect(await read()).toBe("%PDF");
  // It is saved, and not read since.
  const append = ({ token, state }: Pick<SavedAs, "token" | "state">) =>
    host.ask("desktop:append-update", [token, state.size, UPDATE, state]) as Promise<AppendResult>;
  const added = await append({ token, state });
  if (added.ok) state = added.state;
  // Tells the shell which content of which file a tab still reads by parts. The shell goes by this
  // when it replaces the file.
  const isShown = (digest: string) =>
    host.send("desktop:state", [{ active: "", dirty: false, unsaved: [], readByParts: [{ token, digest }] }]);
  isShown(state.digest);
  const saveAs = () => {
    host.dialogs.answers.push(path);
    return host.ask("desktop:save-as", [bytesOf(END), "other.pdf", "pdf", null]) as Promise<SavedAs | null>;
  };
  const saveInParts = async (near: string | null, isOpen: boolean) => {
    host.dialogs.answers.push(path);
    const save = (await host.ask("desktop:stream-save-begin", ["other.pdf", near, isOpen])) as { id: string } | null;
    return save && (host.ask("desktop:stream-save-end", [save.id, isOpen]) as Promise<SavedAs>);
  };
  // What is saved here begins with "startxref", so a "%PDF" that is read afterwards can only come
  // from the drawing that was replaced. The append shows that the new file can be worked with
  // meanwhile.
  expect([await append((await saveAs())!), await read()]).toMatchObject([{ ok: true }, "%PDF"]);
  expect([await saveInParts(null, true), await read()]).toMatchObject([{ token }, "%PDF"]);
  // The tab now reads other content, so the next save needn't keep the old one readable, and the
  // old state gives null.
  isShown("newer"); // so nothing holds on to the room that the old file takes on the disk
  expect([await saveInParts(null, true), await read()]).toMatchObject([{ token }, null]);

  host.platform = "win32"; // where the file would have to be let go of
  // Each is refused for another reason to hold on: the first two don't come from the open drawing
  // itself, and the third does but won't stay open as its tab.
  expect([await saveAs(), await saveInParts(null, true), await saveInParts(token, false)]).toEqual([null, null, null]);
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: "plan.pdf is open in a tab, so it can't be replaced." });
  // Only the drawing's own tab, which goes on with the result, may replace the file here.
  expect(await saveInParts(token, true)).toMatchObject({ token });
});

/** A drawing that a tab reads by parts. Gives what it reads next. */
async function showBigDrawing(app: TestShell): Promise<{ token: string; read: () => Promise<string> }> {
  await writeFile(join(app.folder, "plan.pdf"), "%PDF");
  await truncate(join(app.folder, "plan.pdf"), 2 ** 27);
  const { token, state } = await open(app, "plan.pdf");
  const read = async () => {
    const part = await app.host.ask("desktop:read-range", [token, 0, 4, state]);
    // A refused read gives null, which is decoded as an empty text, so that a test compares texts
    // in either case.
    return new TextDecoder().decode((part as Uint8Array | null) ?? undefined);
  };
  await read();
  const readByParts = [{ token, digest: state.digest }];
  app.host.send("desktop:state", [{ active: "", dirty: false, unsaved: [], readByParts }]);
  return { token, read };
}

test("on Windows a big drawing is itself however its name is written", async () => {
  const app = await startTestShell([], true, "win32");
  // The shell was started with the rules of Windows. The host changes to Linux only while the
  // drawing is opened, and back before the saves.
  app.host.platform = "linux"; // or the paths of this disk would be refused
  const { token } = await showBigDrawing(app);
  app.host.platform = "win32";
  const begin = async (near: string | null) => {
    app.host.dialogs.answers.push(join(app.folder, "PLAN.pdf"));
    return app.host.ask("desktop:stream-save-begin", ["plan.pdf", near, true]);
  };
  // "PLAN.pdf" differs from the open "plan.pdf" only in its capitals, so it counts as the same
  // file: refused from elsewhere, allowed from its own tab.
  expect([await begin(null), await begin(token)]).toEqual([null, expect.objectContaining({ name: "PLAN.pdf" })]);
});

// Only root can give a file to another user and then act as a third one, so the test is skipped
// for everybody else.
test.runIf(process.getuid?.() === 0)(
  "a big drawing can be read on where another is written into its file",
  async () => {
    const app = await startTestShell();
    const path = join(app.folder, "plan.pdf");
    const { read } = await showBigDrawing(app);
    // Everybody may write into the file and the folder, but the file belongs to user 1234. User
    // 5678 can change what is in it, yet can't make a new file that belongs to 1234.
    for (const shared of [app.folder, path]) await chmod(shared, 0o777);
    await chown(path, 1234, 1234);
    const save = async () => {
      app.host.dialogs.answers.push(path);
      process.seteuid!(5678); // who can't make files for their colleague
      // The change of user holds for the whole process, so it is taken back however the save ends.
      return app.host.ask("desktop:save-as", [bytes, "other.pdf", "pdf", null]).finally(() => process.seteuid!(0));
    };
    app.host.userData = join(app.folder, "full");
    // With this data folder the save is given up before it touches anything: the tab reads on and
    // the file has its full length.
    expect([await save(), await read(), (await stat(path)).size]).toEqual([null, "%PDF", 2 ** 27]);
    expect(app.host.dialogs.shown.at(-1)?.message).toContain("Choose another name, or close it there first.");
    app.host.userData = app.folder;
    const saved = await save();
    // The owner is still 1234, which shows that the new content went into the existing file and no
    // other file took its place.
    expect([saved, await readFile(path, "utf8"), (await stat(path)).uid]).toMatchObject([
      { name: "plan.pdf" },
      "new",
      1234,
    ]);
    expect(await read()).toBe("%PDF");
    // The tab still reads the old content, and yet no copy of it is left to be seen in the data
    // folder.
    expect((await readdir(app.host.userData)).filter((name) => name.endsWith(".copy"))).toEqual([]);
  },
);

test("a drawing is saved where the person says, over nothing that they weren't asked about", async () => {
  const { host, folder } = await startTestShell();
  const saveAs = (kind = "pdf") => host.ask("desktop:save-as", [bytes, "../plan.pdf", kind, null]);
  expect(await saveAs()).toBeNull();
  // The slash in the proposed name is replaced, so a name from the page can't lead out of the
  // folder.
  expect(host.dialogs.shown).toMatchObject([{ title: "Save drawing as", path: join(folder, ".._plan.pdf") }]);
  host.dialogs.answers.push(join(folder, "other"));
  const { token, name, state } = (await saveAs()) as SavedAs;
  expect(name).toBe("other.pdf");
  expect(await host.ask("desktop:save", [token, bytesOf("newer"), state])).toMatchObject({ ok: true });

  // The person typed "other" but the file will be "other.pdf", about which the file dialog didn't
  // ask. The shell asks itself, and 1 declines. "XFDF" isn't a known kind, so the ending is that
  // of a PDF.
  host.dialogs.answers.push(join(folder, "other"), 1);
  expect(await saveAs("XFDF")).toBeNull();
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: "other.pdf is there already. Replace it?" });
  expect(await readFile(join(folder, "other.pdf"), "utf8")).toBe("newer");
  host.dialogs.answers.push(join(folder, "parts"));
  expect(await saveAs("zip")).toMatchObject({ name: "parts.zip" });
  host.dialogs.answers.push(join(folder, "markups"));
  expect(await saveAs("csv")).toMatchObject({ name: "markups.csv" });
});

test("a copy without the hidden markups of a drawing never takes the place of its file", async () => {
  const app = await startTestShell();
  const path = join(app.folder, "plan.pdf");
  await writeFile(path, "old");
  const { token } = await open(app, "plan.pdf");
  const { answers } = app.host.dialogs;
  const saveCopy = (lacksHidden: boolean) =>
    app.host.ask("desktop:save-as", [bytes, "plan (signed).pdf", "pdf", token, lacksHidden]);
  // Picking the drawing's own file brings up a question: 0 leads back to the choice of a file, 1
  // gives up. The empty list afterwards shows that both rounds took place.
  answers.push(path, 0, path, 1);
  expect([await saveCopy(true), answers]).toEqual([null, []]);
  answers.push(path, 0, join(app.folder, "signed.pdf"));
  expect([await saveCopy(true), await readFile(path, "utf8")]).toMatchObject([{ name: "signed.pdf" }, "old"]);
  // A copy that lacks nothing may replace the file without a question, and it keeps the drawing's
  // token.
  answers.push(path);
  expect([await saveCopy(false), await readFile(path, "utf8")]).toMatchObject([{ token }, "new"]);
});

test("a big drawing is saved elsewhere part by part, and isn't opened a second time", async () => {
  const { host, folder, received } = await startTestShell();
  host.send("desktop:ready", []);
  const save = async (isOpen?: boolean) => {
    host.dialogs.answers.push(join(folder, `copy ${isOpen}.pdf`));
    const { id } = (await host.ask("desktop:stream-save-begin", ["plan.pdf", null, isOpen])) as { id: string };
    // The parts are joined in the order they are sent: 4 and 3 bytes make the 7 of "one two".
    for (const part of ["one ", "two"]) await host.ask("desktop:stream-save-append", [id, bytesOf(part)]);
    return host.ask("desktop:stream-save-end", [id, isOpen]) as Promise<SavedAs>;
  };
  const { token, name, state } = await save(true);
  expect([host.dialogs.shown.at(-1)?.title, name, state.size]).toEqual(["Save drawing as", "copy true.pdf", 7]);
  // The tab goes on with the file it saved, so the shell doesn't send it again. The token works
  // for further saves all the same.
  expect(received("desktop:open")).toBeUndefined();
  expect(await host.ask("desktop:save", [token, bytes, state])).toMatchObject({ ok: true });
  expect(await host.ask("desktop:recent", [])).toMatchObject([{ name: "copy true.pdf" }]);
  // Without `isOpen` no tab shows the result, so the shell opens it and the page receives the same
  // token.
  const { token: combined } = await save();
  expect(received("desktop:open")).toMatchObject({ token: combined });
});

test("a drawing on a share that hangs keeps no other from being opened", async () => {
  const { host, folder, shell, received } = await startTestShell(["hangs.pdf", "plan.pdf"]);
  await writeFile(join(folder, "plan.pdf"), "plan");
  // This turn never ends, so whatever else is to happen with that file waits behind it. It is
  // taken before the page is ready, or opening could come first.
  void shell.drawings.turns.take(join(folder, "hangs.pdf"), () => new Promise(() => {}));
  host.send("desktop:ready", []);
  // The drawing that hangs comes first in the list, so the wait is long enough for the shell to go
  // on to the next.
  await vi.waitUntil(() => received("desktop:open"), 20_000);
  expect(received("desktop:open")).toMatchObject({ name: "plan.pdf" });
});

test("only picked and listed files are opened", async () => {
  const app = await startTestShell();
  const { host, folder } = app;
  await writeFile(join(folder, "plan.pdf"), "plan");
  await writeFile(join(folder, "notes.txt"), "notes");
  // Sends one message and gives the text of the next dialog, not of one that an earlier message
  // caused.
  const told = async (...message: [string, unknown]) => {
    const { length } = host.dialogs.shown;
    host.send(message[0], [message[1]]);
    return vi.waitUntil(() => host.dialogs.shown[length]?.message);
  };
  host.pickedPaths.set(1, join(folder, "notes.txt")).set(2, join(folder, "gone.pdf"));
  // The page can't name a path, whatever it sends.
  expect(await told("desktop:open-picked", join(folder, "plan.pdf"))).toBe("That file cannot be opened here.");
  expect(await told("desktop:open-picked", 1)).toBe("That file cannot be opened here.");
  expect(await told("desktop:open-picked", 2)).toBe("gone.pdf could not be found. It may have been moved or deleted.");
  // A folder may have the name of a PDF. It passes the check of its ending and is refused only
  // when it is read.
  await mkdir(join(folder, "sheets.pdf"));
  host.pickedPaths.set(3, join(folder, "sheets.pdf"));
  expect(await told("desktop:open-picked", 3)).toBe("sheets.pdf could not be opened.");
  expect(host.dialogs.shown.at(-1)?.detail).toBe("sheets.pdf is not a file.");
  expect(app.received("desktop:open")).toBeUndefined();

  await open(app, "plan.pdf");
  const [first] = (await host.ask("desktop:recent", [])) as { key: string; name: string }[];
  expect(first).toMatchObject({ name: "plan.pdf" });
  // A new listing gives out new keys, so the one in `first` no longer opens anything.
  await host.ask("desktop:recent", []);
  const { length } = app.page.received;
  host.send("desktop:open-recent", [first!.key]); // of an older listing
  await rm(join(folder, "plan.pdf"));
  const [again] = (await host.ask("desktop:recent", [])) as { key: string }[];
  expect(await told("desktop:open-recent", again!.key)).toContain("plan.pdf could not be found.");
  expect(app.page.received.slice(length).filter(([channel]) => channel === "desktop:open")).toEqual([]);
  // A drawing that couldn't be found when it was opened from the list is taken off it.
  expect(await host.ask("desktop:recent", [])).toEqual([]);
});
