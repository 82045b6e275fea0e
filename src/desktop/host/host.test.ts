/*
 * Runs the page's side of the desktop bridge against a fake shell and a fake engine adapter. The
 * tests open drawings with `openFromShell`, mark them as changed with `noteChange`, queue the
 * shell's refusals, and then compare the log of writes, the tab names and the toast. Tabs, toast,
 * adapter and hooks are module state that the tests share, so it is reset before each test, and a
 * test that sets review or library hooks deletes them itself.
 */
import { draftKey } from "@app/drawings/drafts/draftKeys";
import { saveMarkups, saveToClose } from "@app/drawings/exporting/saveMarkups";
import { closeOpenDrawing } from "@app/drawings/opening/closeDrawing";
import { stayAtWork, stopWriting } from "@app/drawings/opening/openInTurn";
import { cycle, installTabs } from "@app/drawings/tabs/drawingTabs";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { appStore } from "@app/state/app-store/appStore";
import type { DialogQuestion } from "@app/state/dialogQuestion";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { desktopHooks, libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { reviewHooks } from "@app/state/reviewFolder";
import { keepWhenTypingEnds } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { AppendResult, FileState, OpenedFile, SaveResult } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { ShellState } from "@quorvel/core/bridge/shell";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { fileOnShell } from "./opening/fileOnShell";
import { openFromShell } from "./opening/openFromShell";
import { reportState } from "./opening/stateReports";
import { keepAllDrawings, saveDrawing, saveDrawingAs } from "./saving/saveDrawing";
import type { SaveTiming } from "./saving/writeToDisk";
import { runShellCommand, wireDesktop } from "./wireDesktop";

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory hands out has to be
 * created up there as well.
 */
const askInDialog = vi.hoisted(() => vi.fn<(question: DialogQuestion) => Promise<boolean>>());
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * The digest is the text itself, which makes the log of writes readable: `opened("a.pdf")` has the
 * token "a.pdf!" and the digest "a.pdf", so an append to it is logged as "append a.pdf! more over
 * a.pdf".
 */
const stateOf = (text: string): FileState => ({ size: text.length, digest: text });
const opened = (name: string): OpenedFile => ({ token: `${name}!`, name, bytes: bytes(name), state: stateOf(name) });

/** The shell as the page knows it. `answers` are those to its next writes; without one they succeed. */
function fakeDesktop() {
  const answers: (AppendResult | SaveResult)[] = [];
  const written: string[] = [];
  const reports: ShellState[] = [];
  const handlers: Record<string, (...args: never[]) => unknown> = {};
  // Logs the write before it looks for an answer, so refused writes are in the log too. A write
  // that succeeds returns the state of the text just written, and the next write is expected to
  // name that state after "over". Without a known state the line ends in "over undefined".
  const take = (how: string, token: string, text: string, seen: FileState | null) => {
    written.push(`${how} ${token} ${text} over ${seen?.digest}`);
    return answers.shift() ?? { ok: true as const, size: 99, ms: 1, state: stateOf(text) };
  };
  const desktop = {
    appendUpdate: async (token: string, _: number, update: Uint8Array, seen: FileState | null) =>
      take("append", token, new TextDecoder().decode(update), seen),
    save: async (token: string, file: Uint8Array, seen: FileState | null) =>
      take("save", token, new TextDecoder().decode(file), seen),
    saveAs: vi.fn(
      async (..._: unknown[]): Promise<unknown> => ({ token: "new!", name: "new.pdf", state: stateOf("new") }),
    ),
    readRange: async (_token: string, _start: number, length: number) => new Uint8Array(length),
    reportState: (state: ShellState) => reports.push(state),
    // The handlers are kept by name so that a test can call them as the shell would, as with
    // `handlers.saveAll`.
    onOpen: (handler: never) => Object.assign(handlers, { open: handler }),
    onOpenFailed: () => {},
    onCommand: (handler: never) => Object.assign(handlers, { command: handler }),
    onNotSaved: (handler: never) => Object.assign(handlers, { notSaved: handler }),
    onSaveAll: (handler: never) => Object.assign(handlers, { saveAll: handler }),
    onDiscardAll: () => {},
    onKeepAll: () => {},
    onReport: () => {},
    ready: vi.fn(),
  };
  return { desktop: desktop as unknown as QuorvelDesktop, answers, written, reports, handlers, saveAs: desktop.saveAs };
}

vi.mock("./notices/showNotices", () => ({ showNotices: () => {} }));
vi.mock("./notices/relieveMemory", () => ({ relieveMemoryWhenIdle: () => {} }));

/** More than goes over at once, with a note that was deleted. */
function bigPlan(): Uint8Array {
  const file = new TestFile();
  // The catalog leads to objects 2 and 4 but not to 3, so the deleted note is still in the bytes
  // although nothing refers to it. The 2 ** 23 spaces of the stream alone fill one whole part,
  // which makes the file go over in two.
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /Metadata 4 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [] /Count 0 >>").object(3, "(deleted)");
  return file
    .stream(4, "", " ".repeat(2 ** 23))
    .table([1, 2, 3, 4], "/Root 1 0 R /Size 5")
    .bytes();
}

/**
 * "a.pdf* b.pdf" stands for two tabs in their order, the first with unsaved changes.
 */
const names = () =>
  viewerStore
    .get()
    .tabs.tabs.map(({ name, dirty }) => (dirty ? `${name}*` : name))
    .join(" ");
const toast = () => appStore.get().toast?.text;
/** Opens whole files as the adapter does: the bytes are the file on the disk. */
const engine = fakeAdapter({
  open: async (file, name, turn, options) => {
    const drawing = await fakeAdapter().open(file, name, turn, options);
    drawing.disk = { bytes: file, plain: file, from: file };
    return drawing;
  },
  // The update reads "more" and the whole file "whole", so the log shows which way a save took.
  // The base size of 1 counts where a test builds the expected draft key from the first byte of a
  // file and the update.
  savePdfAppend: async () => ({ baseSize: 1, update: bytes("more"), breaks: [] }),
  savePdfReport: async () => ({ bytes: bytes("whole"), breaks: [] }),
});

let uninstall = () => {};
// A test may have replaced the adapter or the dialog's answer, so both are set anew. A question
// that a test does not prepare for is answered with no. The drawing is left in a turn of its own
// before the tabs are emptied.
beforeEach(async () => {
  setCurrentAdapter(engine);
  askInDialog.mockReset().mockResolvedValue(false);
  uninstall = installTabs();
  await inTurn((turn) => engine.leaveDrawing(turn));
  viewerStore.set({ tabs: { tabs: [], active: null } });
  appStore.set({ toast: null });
});
afterEach(() => {
  uninstall();
  desktopHooks.save = undefined;
});

describe("saving", () => {
  const found = stateOf("theirs");
  const error = "a.pdf changed on disk since it was opened, so it was not saved into.";
  // A refusal names the state that the shell found on the disk. The kind of mismatch is added
  // where it is used, since the save is expected to go on differently for each kind.
  const changed = { ok: false, error, found } as const;
  // Each case holds its name, the shell's answers, the person's answer in the dialog (null where
  // no question may come), the expected writes, whether the drawing counts as saved, and the
  // toast. In the third case the second write goes over "theirs": the person agreed to replace
  // just the file that was found, so its state goes along.
  const cases: [string, (AppendResult | SaveResult)[], boolean | null, string[], boolean, string | undefined][] = [
    ["appends", [], null, ["append a.pdf! more over a.pdf"], true, undefined],
    [
      "writes the whole file where nothing can be appended",
      [{ ok: false, error: "append is off", mismatch: "switched-off" }],
      null,
      ["append a.pdf! more over a.pdf", "save a.pdf! whole over a.pdf"],
      true,
      undefined,
    ],
    [
      "asks before it replaces another file",
      [{ ...changed, mismatch: "changed" }],
      true,
      ["append a.pdf! more over a.pdf", "save a.pdf! whole over theirs"],
      true,
      undefined,
    ],
    [
      "leaves another file alone",
      [{ ...changed, mismatch: "changed" }],
      false,
      ["append a.pdf! more over a.pdf"],
      false,
      undefined,
    ],
  ];
  test.each(cases)("%s", async (_, answers, agrees, written, isSaved, told) => {
    const shell = fakeDesktop();
    askInDialog.mockResolvedValue(agrees === true);
    await openFromShell(shell.desktop, opened("a.pdf"));
    // Without a change `isUnsaved` would be false from the start, and the check below could not
    // tell a save that failed.
    noteChange(frontDrawing()!);
    shell.answers.push(...answers);
    expect(await saveDrawing(shell.desktop)).toBe(isSaved);
    expect([shell.written, isUnsaved(frontDrawing()!), toast()]).toEqual([written, !isSaved, told]);
    expect(askInDialog.mock.calls.map(([{ title }]) => title)).toEqual(agrees === null ? [] : ["Replace a.pdf?"]);
  });

  test("answers in the file of a shared drawing come into the drawing before a save takes their place", async () => {
    const shell = fakeDesktop();
    await openFromShell(shell.desktop, opened("a.pdf"));
    noteChange(frontDrawing()!);
    // The first look finds two answers, later ones none. So the first save stops with a toast and
    // without a question, and the second, which is refused as well, has nothing left to fetch and
    // asks.
    const takeAnswers = vi.fn(async () => 0).mockResolvedValueOnce(2);
    Object.assign(reviewHooks, { isShared: () => true, takeAnswers });
    askInDialog.mockResolvedValue(true);
    shell.answers.push({ ...changed, mismatch: "changed" }, { ...changed, mismatch: "changed" });
    const save = () => saveDrawing(shell.desktop);
    expect([await save(), toast(), askInDialog.mock.calls.length]).toEqual([
      false,
      "2 answers that others saved in a.pdf came into your drawing. Save again to keep everything.",
      0,
    ]);
    expect([await save(), askInDialog.mock.lastCall?.[0].title]).toEqual([true, "Save into a.pdf, too?"]);
    // The hooks are one object for the whole module; left in place, they would make the drawings
    // of later tests shared ones.
    for (const name of ["isShared", "takeAnswers"] as const) delete reviewHooks[name];
  });

  test("what can't be saved into its file goes into another one, or at least its markups do", async () => {
    const shell = fakeDesktop();
    await openFromShell(shell.desktop, opened("a.pdf"));
    const full = { ok: false, error: "Full." } as const;
    // One refusal for each of the next three saves: at the first the person says no, at the second
    // they agree but name no file, and at the third the drawing moves to "new.pdf".
    shell.answers.push(full, full, full);
    noteChange(frontDrawing()!);
    expect([await saveDrawing(shell.desktop), toast(), names()]).toEqual([false, "Full.", "a.pdf*"]);
    askInDialog.mockResolvedValue(true);
    shell.saveAs.mockResolvedValueOnce(null);
    const { length } = frontDrawing()!.drafts;
    await saveDrawing(shell.desktop);
    expect(frontDrawing()!.drafts.length).toBeGreaterThan(length); // for the file as it is if it was written all the same
    expect([await saveDrawing(shell.desktop), names()]).toEqual([true, "new.pdf"]);

    // Neither an update nor a whole file can be made now, so only the markups are left to offer.
    // They go out as "xfdf", but that does not count as saving the drawing: the result is false
    // and the tab keeps its mark.
    const fail = () => Promise.reject(new Error("torn"));
    setCurrentAdapter({ ...engine, savePdfAppend: fail, savePdfReport: fail });
    noteChange(frontDrawing()!);
    expect([await saveDrawing(shell.desktop), names()]).toEqual([false, "new.pdf*"]);
    expect(shell.saveAs.mock.lastCall?.slice(1)).toEqual(["new.pdf", "xfdf", "new!"]);
    expect(askInDialog.mock.calls.map(([{ text, title }]) => `${text} ${title}`)).toEqual([
      "Full. Save a.pdf as another file?",
      "Full. Save a.pdf as another file?",
      "Full. Save a.pdf as another file?",
      "The drawing could not be saved: torn. Save its markups alone?",
    ]);
  });

  test.each([
    ["changed drawing is the one that is written", true, ["append b.pdf! more over b.pdf"]],
    ["drawing without changes has no other written in its place", false, []],
  ])("a save between two quick changes of the tab: a %s", async (_, isChanged, written) => {
    const shell = fakeDesktop();
    for (const name of ["a.pdf", "b.pdf", "c.pdf"]) {
      await openFromShell(shell.desktop, opened(name));
      // When "b.pdf" has no changes, its two neighbours do, so a save that slipped to one of them
      // would show in the log.
      if (isChanged || name !== "b.pdf") noteChange(frontDrawing()!);
    }
    desktopHooks.save = (within) => saveDrawing(shell.desktop, within);
    // The last opened "c.pdf" is in front, so this goes to "b.pdf", where the save begins. The
    // next step goes on to "a.pdf" before the save is awaited, yet the save has to stay with
    // "b.pdf".
    cycle(-1);
    const saved = saveMarkups();
    cycle(-1);
    await saved;
    expect([shell.written, frontDrawing()?.name]).toEqual([written, "a.pdf"]);
  });

  test("a file that is older than the one on the disk is never appended to", async () => {
    const shell = fakeDesktop();
    await openFromShell(shell.desktop, opened("a.pdf"));
    const drawing = frontDrawing()!;
    // This state has 18 bytes while the drawing was opened with the 5 of "a.pdf". An update made
    // for the 5 would land in the wrong place behind the 18, so the whole file is expected. The
    // second round puts the state back and sets a lock, again with a whole file as the result.
    drawing.seen = stateOf("longer than before");
    await saveDrawing(shell.desktop);
    Object.assign(drawing, { lock: {}, seen: stateOf("a.pdf") });
    await saveDrawing(shell.desktop);
    expect(shell.written.map((line) => line.split(" ")[0])).toEqual(["save", "save"]);
  });

  test("nothing is written when the file has it all, unless it is gone or a failed save may have written something else", async () => {
    const shell = fakeDesktop();
    setCurrentAdapter({
      ...engine,
      // The base of 5 is all of "a.pdf" and the update is empty: the file has everything already.
      savePdfAppend: async () => ({ baseSize: 5, update: new Uint8Array(), breaks: [] }),
    });
    await openFromShell(shell.desktop, opened("a.pdf"));
    // `splice(0)` empties the log, so each call returns its own writes alone.
    const save = async () => [await saveDrawing(shell.desktop), shell.written.splice(0)];
    // The two spaces are where the empty update stands. Even with nothing to add, an append is
    // sent, and its answer tells whether the file is still there and unchanged.
    const look = "append a.pdf!  over a.pdf";
    expect(await save()).toEqual([true, [look]]);
    // The save still counts as done, since this drawing had nothing to add to the file; the person
    // is only told that the file is another one now.
    shell.answers.push({ ...changed, mismatch: "changed" });
    expect([await save(), toast()]).toEqual([
      [true, [look]],
      expect.stringMatching(/Open it again to see the new file/),
    ]);
    const gone = { ok: false, error: "a.pdf was moved or deleted.", mismatch: "gone" } as const;
    // The first answer is for the empty append, the second for the whole file that is tried next.
    // The folder it names appears in the question, which the person answers with no here.
    shell.answers.push(gone, { ...gone, goneFrom: "Projects" });
    expect(await save()).toEqual([false, [look, "save a.pdf! whole over a.pdf"]]); // the person would rather not
    expect(askInDialog.mock.lastCall?.[0].text).toContain('in the folder "Projects"');
    askInDialog.mockResolvedValue(true);
    // The file turns up again just as the drawing knew it, so it is written over without another
    // question: the two calls counted below are the earlier one and the one of this round.
    const isBack = { ...changed, found: stateOf("a.pdf") };
    shell.answers.push(gone, { ...gone, goneFrom: "Projects" }, isBack);
    // First over the known state, then over none because the file was gone, and last over the
    // known state again once it is back.
    const whole = ["a.pdf", undefined, "a.pdf"].map((seen) => `save a.pdf! whole over ${seen}`);
    expect([await save(), askInDialog.mock.calls.length]).toEqual([[true, [look, ...whole]], 2]);
    // More than one draft stands for a save that failed and may yet have reached the disk. Then an
    // empty append proves nothing, and the whole file is written at once, over the "whole" of the
    // round before.
    frontDrawing()!.drafts = ["before", "after"].map((key) => ({ key, pageIds: [] }));
    expect(await save()).toEqual([true, ["save a.pdf! whole over whole"]]);
  });

  test("of a drawing read by ranges nothing is written over another file", async () => {
    const shell = fakeDesktop();
    await openFromShell(shell.desktop, opened("big.pdf"));
    const drawing = frontDrawing()!;
    // Makes the drawing one whose bytes are not held on the page but are read from its file when
    // needed.
    Object.assign(drawing, { bytes: null, disk: null, file: new Blob(["big"]) });
    expect(await saveDrawing(shell.desktop)).toBe(true);
    // The 4 is the length of "more", taken from the state that the shell answered with, not from
    // the 99 beside it.
    expect(drawing.file?.size).toBe(4);
    // What is drawn from now on is kept for the file as it is now.
    expect(drawing.drafts.map(({ key }) => key)).toEqual([
      draftKey("big.pdf", [bytes("b"), bytes("more")], "big.pdf!"),
    ]);
    // With no bytes at hand there is no whole file to replace the other one with. The log
    // therefore ends at two entries, the append that worked and this refused one.
    shell.answers.push({ ...changed, mismatch: "changed" });
    expect(await saveDrawing(shell.desktop)).toBe(false);
    expect([toast(), shell.written.length]).toEqual([error, 2]);
    setCurrentAdapter({
      ...engine,
      savePdfAppend: async () => ({ baseSize: 4, update: new Uint8Array(), breaks: [] }),
    });
    shell.answers.push({ ok: false, error: "It is gone.", mismatch: "gone" });
    expect([await saveDrawing(shell.desktop), toast(), shell.written.length]).toEqual([false, "It is gone.", 3]);
  });

  test("a drawing that is too big to be held goes elsewhere part by part", async () => {
    const shell = fakeDesktop();
    const parts: Uint8Array[] = [];
    let room = 2;
    const streamSave = {
      begin: vi.fn(async () => ({ id: "1", name: "copy.pdf" })),
      // `push` returns the new count of parts, so the shell takes parts as long as their number
      // stays within `room`: with 2, both parts of the plan get through.
      append: async (_: string, part: Uint8Array) => parts.push(part) <= room,
      end: vi.fn(async () => ({ token: "copy!", name: "copy.pdf", state: { size: 9_000_000, digest: "" } })),
      abort: vi.fn(),
    };
    Object.assign(shell.desktop, { streamSave });
    await openFromShell(shell.desktop, opened("big.pdf"));
    const drawing = frontDrawing()!;
    Object.assign(drawing, { bytes: null, disk: null, file: new Blob(["big"]) });
    noteChange(drawing);
    const plan = bigPlan();
    setCurrentAdapter({ ...engine, savedSource: async () => new Blob([plan as Uint8Array<ArrayBuffer>]) });
    expect([await saveDrawingAs(shell.desktop), names(), drawing.token]).toEqual([true, "copy.pdf", "copy!"]);
    // The two lengths add up to `plan.length`, so the copy is as long as its source although the
    // deleted text is missing from it: the place of the note is filled, and no offset in the file
    // moves.
    expect([parts.map(({ length }) => length), drawing.file?.size]).toEqual([
      [2 ** 23, plan.length - 2 ** 23],
      9_000_000,
    ]);
    expect(parts.some((part) => latin1Text(part).includes("deleted"))).toBe(false);
    expect([streamSave.begin.mock.lastCall, streamSave.end.mock.lastCall]).toEqual([
      ["big.pdf", "big.pdf!", true],
      ["1", true],
    ]);

    // Two parts are there from the first copy. The next one is the third and fits, the one after
    // it is the fourth and is refused, so this save breaks off in the middle.
    room = 3;
    noteChange(drawing);
    expect([await saveDrawingAs(shell.desktop), names()]).toEqual([false, "copy.pdf*"]);
    expect(toast()).toBe("copy.pdf could not be saved. The disk may be full.");
    const fail = () => Promise.reject(new Error("torn"));
    // A source whose size is known but whose parts fail to be read. The whole file can't be made
    // either, so the drawing keeps its name and its mark.
    const torn = { size: 9, slice: () => ({ size: 9, arrayBuffer: fail }) };
    setCurrentAdapter({ ...engine, savedSource: async () => torn, savePdfReport: fail });
    expect([await saveDrawingAs(shell.desktop), names()]).toEqual([false, "copy.pdf*"]);
    expect(streamSave.abort).toHaveBeenCalledWith("1");
  });

  test("what has no file is asked for one, which it keeps", async () => {
    const shell = fakeDesktop();
    await openFromShell(shell.desktop, opened("a.pdf"));
    frontDrawing()!.token = null;
    // Null is what comes back when the person closes the file dialog without a choice: nothing is
    // saved and the drawing stays without a file.
    shell.saveAs.mockResolvedValueOnce(null);
    expect([await saveDrawing(shell.desktop), names()]).toEqual([false, "a.pdf"]);
    expect([await saveDrawing(shell.desktop), names(), frontDrawing()!.token]).toEqual([true, "new.pdf", "new!"]);
    expect(await saveDrawingAs(shell.desktop)).toBe(true);
    expect(shell.saveAs).toHaveBeenLastCalledWith(bytes("whole"), "new.pdf", "pdf", "new!");
    expect(toast()).toBeUndefined();
    await openFromShell(shell.desktop, opened("b.pdf"));
    // The fake gives out the token "new!" each time, so the second drawing lands in the file that
    // the first tab still has open. Both tabs stay, and the toast says that the other shows the
    // older content.
    expect([await saveDrawingAs(shell.desktop), names()]).toEqual([true, "new.pdf new.pdf"]);
    expect(toast()).toBe("new.pdf was open in another tab, which still shows it as it was before.");
  });

  test("a drawing of an account that has become a file is saved there when it closes", async () => {
    const { desktop, written } = fakeDesktop();
    await openFromShell(desktop, opened("a.pdf"));
    noteChange(frontDrawing()!);
    desktopHooks.save = (within) => saveDrawing(desktop, within);
    // The hooks offer an account as the place to save to. The drawing has a token of the shell,
    // though, and the append in the log shows that the file on the disk is preferred.
    Object.assign(libraryHooks, { savePlace: () => "Box", toPlace: async () => "Saved to Box." });
    await inTurn((turn) => saveToClose(turn));
    for (const name of ["savePlace", "toPlace"] as const) delete libraryHooks[name];
    expect([written, isUnsaved(frontDrawing()!)]).toEqual([["append a.pdf! more over a.pdf"], false]);
  });

  test("the times of the last 20 saves are known", async () => {
    const { desktop } = fakeDesktop();
    await openFromShell(desktop, opened("a.pdf"));
    // With 21 saves one is more than the list holds, so its length stays at 20. The disk time of 1
    // is the `ms` in the fake's answers.
    for (let save = 0; save < 21; save++) await saveDrawing(desktop);
    const { __quorvelSaveTimes: times } = globalThis as unknown as { __quorvelSaveTimes: SaveTiming[] };
    expect([times.length, times[0].disk]).toEqual([20, 1]);
  });
});

test("drawings of the shell open one after the other, each once and with its own file", async () => {
  const { desktop } = fakeDesktop();
  // All three openings are started at once. The second "a.pdf" adds no tab but brings the existing
  // one to the front, which is why "a.pdf" and not "b.pdf" is there at the end.
  await Promise.all(["a.pdf", "b.pdf", "a.pdf"].map((name) => openFromShell(desktop, opened(name))));
  const tokens = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing.token);
  expect([names(), tokens, frontDrawing()?.name]).toEqual(["a.pdf b.pdf", ["a.pdf!", "b.pdf!"], "a.pdf"]);
});

test("after a crash the drawing that was in front stays there, and the others come to their places behind it", async () => {
  const { desktop } = fakeDesktop();
  const fronts: (string | undefined)[] = [];
  const unfollow = onFrontChange(({ drawing }) => fronts.push(drawing?.name));
  await openFromShell(desktop, opened("c.pdf"));
  // `before` is the token of the tab that the drawing stood in front of, null for the last place.
  // "a.pdf" and then "b.pdf" are put directly before "c.pdf", which keeps their order, and the
  // front changes just once, for "c.pdf".
  for (const [name, before] of [
    ["a.pdf", "c.pdf!"],
    ["b.pdf", "c.pdf!"],
    ["d.pdf", null],
  ] as const) {
    await openFromShell(desktop, { ...opened(name), comesBack: { page: 1, behind: { before } } });
  }
  unfollow();
  expect([names(), fronts]).toEqual(["a.pdf b.pdf c.pdf d.pdf", ["c.pdf"]]);
});

test("drawings of the shell open behind the tab that the person goes to meanwhile, but for one that they close", async () => {
  const { desktop } = fakeDesktop();
  const { open } = engine;
  const openSlowly = async (step: () => unknown, ...files: readonly string[]) => {
    // This opening can't succeed, it can only be given up through its signal. So a drawing that
    // has a tab in the end was opened a second time, by the usual adapter.
    const opening = vi.fn<typeof open>((_file, _name, _turn, options) => {
      return new Promise((_, giveUp) =>
        options?.signal?.addEventListener("abort", () => giveUp(options.signal?.reason)),
      );
    });
    setCurrentAdapter({ ...engine, open: opening });
    const all = files.map((name) => openFromShell(desktop, opened(name)));
    await vi.waitFor(() => expect(opening).toHaveBeenCalled());
    // Put back only after the first opening has begun, so that one hangs while the later ones go
    // through.
    setCurrentAdapter(engine);
    const fronts: (string | undefined)[] = [];
    const unfollow = onFrontChange(({ drawing }) => fronts.push(drawing?.name));
    step();
    await Promise.all(all);
    unfollow();
    return [names(), activeDrawing()?.name, fronts];
  };
  await openFromShell(desktop, opened("a.pdf"));
  expect(await openSlowly(() => cycle(1), "b.pdf", "c.pdf")).toEqual(["a.pdf b.pdf c.pdf", "a.pdf", []]);
  // "d.pdf" is the one being opened when the person closes it, so it gets no tab, while "e.pdf"
  // waiting behind it still does. No toast may follow, since giving up was the person's wish.
  expect(await openSlowly(closeOpenDrawing, "d.pdf", "e.pdf")).toEqual(["a.pdf b.pdf c.pdf e.pdf", "a.pdf", []]);
  expect(toast()).toBeUndefined();
});

test("a drawing that comes from outside in the midst of a text opens behind it, unless the person went there for it", async () => {
  const { desktop } = fakeDesktop();
  await openFromShell(desktop, opened("a.pdf"));
  // Stands for a text being written: until `stopWriting`, a drawing from outside gets its tab but
  // not the front.
  stayAtWork("text");
  await openFromShell(desktop, opened("b.pdf"));
  expect([names(), frontDrawing()?.name]).toEqual(["a.pdf b.pdf", "a.pdf"]);
  stopWriting();
  await openFromShell(desktop, opened("c.pdf"));
  expect(frontDrawing()?.name).toBe("c.pdf");
});

test("a drawing that comes from outside waits for the dialog in which something was typed", async () => {
  const { desktop } = fakeDesktop();
  await openFromShell(desktop, opened("a.pdf"));
  // Whatever is looked for on the page is found, which stands for an open dialog; null further
  // down stands for its closing.
  const querySelector = vi.fn<() => object | null>(() => ({}));
  vi.stubGlobal("document", { querySelector });
  // Not awaited, as it does not finish before the dialog is gone; awaiting it here would block the
  // test.
  const opening = openFromShell(desktop, opened("b.pdf"));
  await vi.waitFor(() => expect(toast()).toBe("b.pdf opens when you have closed this dialog."));
  expect(frontDrawing()?.name).toBe("a.pdf");
  querySelector.mockReturnValue(null);
  await opening;
  vi.unstubAllGlobals();
  expect(frontDrawing()?.name).toBe("b.pdf");
});

test("a drawing whose file others replaced gives way to the new one, unless it has unsaved changes", async () => {
  const { desktop } = fakeDesktop();
  // The same name and token with other content, as when somebody has written over the file on the
  // disk.
  const replaced = (text: string) => ({ ...opened("a.pdf"), bytes: bytes(text), state: stateOf(text) });
  const shown = () => new TextDecoder().decode(frontDrawing()!.bytes!);
  await openFromShell(desktop, opened("a.pdf"));
  await openFromShell(desktop, opened("b.pdf"));
  await openFromShell(desktop, replaced("theirs"));
  expect([names(), shown(), toast()]).toEqual(["a.pdf b.pdf", "theirs", undefined]);

  // The shell read the file before this save was written.
  const stale = openFromShell(desktop, replaced("older"));
  // Falls between the start and the end of the opening above, like a save that finishes meanwhile.
  // What the shell read is then older than what the drawing knows, so "older" must not replace
  // "theirs".
  frontDrawing()!.seen = stateOf("saved");
  await stale;
  expect([names(), shown()]).toEqual(["a.pdf b.pdf", "theirs"]);

  noteChange(frontDrawing()!);
  await openFromShell(desktop, replaced("newest"));
  expect([names(), shown()]).toEqual(["a.pdf* b.pdf", "theirs"]);
  expect(toast()).toContain("still shown as it was");
});

test("a big file is read in parts, and not once it has changed", async () => {
  const readRange = vi.fn(
    async (_token: string, start: number, length: number): Promise<Uint8Array | null> =>
      bytes("0123456789").slice(start, start + length),
  );
  const file = fileOnShell({ readRange } as unknown as QuorvelDesktop, "t", { size: 10, digest: "d" });
  const read = async (start: number, end: number) =>
    new TextDecoder().decode(await file.slice(start, end).arrayBuffer());
  // The file has 10 bytes, so a range that ends at 99 gives the two that are left from 8 on.
  expect([await read(2, 5), await read(8, 99)]).toEqual(["234", "89"]);
  // Null is the shell's sign that the file is no longer the one that was opened, while a rejected
  // call carries a reason of its own. Both have to fail the read, or wrong bytes would pass for
  // the drawing.
  readRange.mockResolvedValueOnce(null);
  await expect(read(0, 4)).rejects.toThrow("The drawing could not be read from disk (it changed while it was open?).");
  readRange.mockRejectedValueOnce(new Error("no answer"));
  await expect(read(0, 4)).rejects.toThrow("The drawing could not be read from disk: no answer");
});

test("the shell is told of what is unsaved, and has everything saved before it closes the window", async () => {
  const { desktop, reports, handlers, answers, written } = fakeDesktop();
  await wireDesktop(desktop, Promise.resolve());
  expect(desktop.ready).toHaveBeenCalledTimes(1);
  const saveAll = handlers.saveAll as () => Promise<boolean>;
  const all: Drawing[] = [];
  for (const name of ["a.pdf", "b.pdf", "c.pdf"]) {
    await openFromShell(desktop, opened(name));
    all.push(frontDrawing()!);
  }
  // Drops what was reported while the drawings were opened.
  reports.length = 0;
  // Each drawing changes twice, but only its first change alters what the shell has to know, hence
  // three reports and not six. `dirty` is about the drawing in front, here "c.pdf", and `unsaved`
  // names them all.
  for (const drawing of [...all, ...all]) noteChange(drawing);
  expect(reports.map(({ dirty, unsaved }) => `${dirty} ${unsaved}`)).toEqual([
    "false a.pdf",
    "false a.pdf,b.pdf",
    "true a.pdf,b.pdf,c.pdf",
  ]);

  // The drawing in front is saved first and takes the good answer. The next one meets the full
  // disk, and the third is not tried, so two writes are logged. The second round writes the
  // remaining two, the third finds nothing to do and leaves the count at 4.
  answers.push({ ok: true, size: 9, ms: 1, state: stateOf("c") }, { ok: false, error: "Full." });
  expect([await saveAll(), names(), written.length]).toEqual([false, "a.pdf* b.pdf* c.pdf", 2]);
  expect([await saveAll(), names(), reports.at(-1)?.unsaved]).toEqual([true, "a.pdf b.pdf c.pdf", []]);
  expect([await saveAll(), written.length]).toEqual([true, 4]);

  // While the bytes of "a.pdf" are being made, somebody draws in "b.pdf", which was saved before.
  // The answer has to be false then, or the window would close over that change.
  const drawnMeanwhile = async () => {
    noteChange(all[1]!);
    return { bytes: bytes("whole"), breaks: [] };
  };
  setCurrentAdapter({ ...engine, savePdfAppend: async () => null, savePdfReport: drawnMeanwhile });
  noteChange(all[0]!);
  expect([await saveAll(), names()]).toEqual([false, "a.pdf b.pdf* c.pdf"]);
});

test("when the system ends, half-drawn shapes are finished in every drawing", async () => {
  const { desktop } = fakeDesktop();
  const halfDrawn = new Set<Drawing | null>();
  for (const name of ["a.pdf", "b.pdf", "c.pdf"]) {
    await openFromShell(desktop, opened(name));
    if (name !== "b.pdf") halfDrawn.add(frontDrawing());
  }
  const finishHalfDrawn = () => {
    // Finishes the shape of the drawing in front only, so `keepAllDrawings` has to bring each
    // half-drawn one there. `delete` is true just once for each, and "b.pdf", which is not in the
    // set, stays unmarked.
    if (halfDrawn.delete(frontDrawing())) noteChange(frontDrawing()!);
  };
  setCurrentAdapter({ ...engine, finishHalfDrawn, isHalfDrawn: (drawing) => halfDrawn.has(drawing) });
  await keepAllDrawings();
  expect(names()).toBe("a.pdf* b.pdf c.pdf*");
});

test("a change of the pages that is still being made keeps the window from closing without a question", () => {
  const { desktop, reports } = fakeDesktop();
  // The null at the end also clears the store again for the tests that follow.
  for (const busy of ["Rename bookmark", null]) {
    pagePanelStore.set({ busy });
    reportState(desktop);
  }
  expect(reports.map(({ unfinished }) => unfinished)).toEqual([["Rename bookmark is not finished."], []]);
});

test("the desktop's menu works on the page", async () => {
  const { desktop } = fakeDesktop();
  await openFromShell(desktop, opened("a.pdf"));
  await openFromShell(desktop, opened("b.pdf"));
  // "b.pdf" is the last tab, so the next one is the first again.
  runShellCommand(desktop, "nextTab");
  await vi.waitFor(() => expect(frontDrawing()?.name).toBe("a.pdf"));
  runShellCommand(desktop, "closeTab");
  await vi.waitFor(() => expect(names()).toBe("b.pdf"));
  // A menu of the system leaves the focus where somebody types.
  const saved: string[] = [];
  // The save command comes while the typing still goes on. It has to wait until the typed text is
  // kept, or the file would be written without it.
  const stopTyping = keepWhenTypingEnds(() => saved.push("what was typed"));
  desktopHooks.save = async () => saved.push("the drawing") > 0;
  runShellCommand(desktop, "save");
  stopTyping();
  await vi.waitFor(() => expect(saved).toEqual(["what was typed", "the drawing"]));
  // A command that is no matter of the shell's own goes on to the page's menu under the same name.
  menuHooks.runCommand = vi.fn();
  runShellCommand(desktop, "zoomIn");
  expect(menuHooks.runCommand).toHaveBeenCalledWith("zoomIn");
});
