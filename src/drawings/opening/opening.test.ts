/*
 * Drives the opening of drawings from picked files, bytes and web addresses against fake engines,
 * and checks which tabs exist, which drawing is in front and what the page or the toast says. Most
 * tests swap the current adapter for a fake that waits, fails or logs its calls, start an open,
 * act as the person would meanwhile, and then await the result. The adapter, the two stores and
 * the queue of turns are shared by the whole module, so each test starts from a reset of them. An
 * open reads the adapter when it starts, so a swap in the midst of a test reaches the opens that
 * start after it.
 */
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { fileNameOfUrl } from "@app/state/app-store/drawingNames";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { MOST_BEHIND_MS, newDrawing } from "@app/state/newDrawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { draftStorage } from "../drafts/draftStorage";
import { activate, installTabs } from "../tabs/drawingTabs";
import { closeOpenDrawing } from "./closeDrawing";
import { openBytes } from "./openBytes";
import { openPdfFile, openPdfFiles, tellGivenWay } from "./openFiles";
import { stayAtWork } from "./openInTurn";
import { openPdfUrl, probeRangeSize } from "./openUrl";

const MIB = 1024 * 1024;
/**
 * The fakes below hand over to this one when they are to end with a real drawing, so that tabs and
 * front change as usual.
 */
const plain = fakeAdapter();
/**
 * Claims any size without holding that many bytes: they are allocated only when `arrayBuffer` is
 * called. `size` is a getter on the prototype, which a plain assignment can't replace, hence
 * `defineProperty`. `slice` ignores its range and gives the whole file back.
 */
const pdf = (name: string, size = 1) => {
  const file = new File(["%"], name);
  Object.defineProperty(file, "size", { value: size });
  return Object.assign(file, { arrayBuffer: async () => new ArrayBuffer(size), slice: () => file });
};
const names = () => viewerStore.get().tabs.tabs.map(({ name }) => name);
/**
 * Undefined while no drawing is in front, as after a slow open has taken the former one off the
 * screen.
 */
const shown = () => frontDrawing()?.name;
const page = () => [appStore.get().doc.phase, appStore.get().doc.error];
const toast = () => appStore.get().toast?.text;

/** An engine that opens nothing until it is told to. */
function slowEngine() {
  // One entry for each open that has reached the engine. `go` takes the latest out and lets it
  // finish, so a following `isOpening` waits until the next open has arrived.
  const waiting: (() => void)[] = [];
  const open: MarkupAdapter["open"] = async (bytes, name, turn, options) => {
    await new Promise<void>((done, giveUp) => {
      waiting.push(done);
      // An open that was given up has to end here too: its turn lasts until the engine answers or
      // fails, and what is queued behind it would wait for good.
      options?.signal?.addEventListener("abort", () => giveUp(options.signal?.reason));
    });
    // Reached after `go`; an aborted open rejects above and makes no drawing.
    return plain.open(bytes, name, turn, options);
  };
  setCurrentAdapter(fakeAdapter({ open }));
  return { isOpening: () => vi.waitFor(() => expect(waiting.length).toBeGreaterThan(0)), go: () => waiting.pop()?.() };
}

let uninstall = () => {};
// The tabs are installed once for all tests; what they hold is emptied before each one.
beforeAll(() => {
  uninstall = installTabs();
});
afterAll(() => uninstall());
beforeEach(async () => {
  setCurrentAdapter(plain);
  // Leaving needs a turn of its own, as any change of the drawing in front does. The tabs are
  // emptied after it, so that no drawing stays in front without a tab.
  await inTurn((turn) => plain.leaveDrawing(turn));
  viewerStore.set({ tabs: { tabs: [], active: null } });
  appStore.set({ doc: EMPTY_DOC, toast: null });
  // `showPreview` and `restOf` warn when they fall back to reading a file whole, which some tests
  // bring about on purpose.
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

// One byte above 1 GiB. The engine's null says that the file can't be read by ranges, which leads
// `openFrom` on to its check of the size, and that throws before `readFileBytes`. No drawing is
// open, so the page shows the reason instead of a toast.
test("a file that is too big to be held is refused before it is read", async () => {
  const read = vi.fn();
  const slice = () => new Blob(["%"]);
  // The small slice lets the ends of the file be read for its draft key without touching
  // `arrayBuffer`, whose calls are what the test counts.
  const file = Object.assign(pdf("huge.pdf", 1024 * MIB + 1), { slice, arrayBuffer: read });
  setCurrentAdapter(fakeAdapter({ openLazyFile: async () => null }));
  expect(await openPdfFile(file)).toBe(false);
  expect(page()).toEqual(["error", "huge.pdf is larger than 1 GB, and can't be read part by part."]);
  expect(read).not.toHaveBeenCalled();
});

test("of many files the first 12 PDFs are opened, in their order", async () => {
  const files = Array.from({ length: 14 }, (_, n) => pdf(`${n}.pdf`));
  // 15 files: the text file is left out first, then 14 PDFs are cut to 12. Both steps show a
  // toast, and the one about the limit comes last and is the one seen.
  await openPdfFiles([pdf("notes.txt"), ...files]);
  expect(names()).toEqual(files.slice(0, 12).map(({ name }) => name));
  expect(toast()).toBe("Up to 12 drawings can be open. The first 12 were opened.");
  const before = frontDrawing();
  expect(await openBytes(new Uint8Array(1), "13.pdf")).toBeNull();
  expect([toast(), frontDrawing()]).toEqual(["Up to 12 drawings can be open. Close one first.", before]);
  // With 13.pdf from above these are four refusals of three names: the repeated 15.pdf counts
  // once, so the toast says 3.
  for (const name of ["14.pdf", "15.pdf", "15.pdf"]) await openBytes(new Uint8Array(1), name);
  expect(toast()).toBe("Up to 12 drawings can be open. 3 files were left out: close others first.");
});

test("beside open drawings all files are counted that find no room", async () => {
  await openBytes(new Uint8Array(1), "former.pdf");
  // With a tab open already the list isn't cut beforehand. Each of the 14 is tried: 11 find room
  // beside former.pdf, and the last 3 are refused one by one and counted.
  await openPdfFiles(Array.from({ length: 14 }, (_, n) => pdf(`${n}.pdf`)));
  expect([names().length, toast()]).toEqual([
    12,
    "Up to 12 drawings can be open. 3 files were left out: close others first.",
  ]);
});

test("of several files one that can't be opened takes no other along, until the person closes it", async () => {
  const open: MarkupAdapter["open"] = async (bytes, name, turn, options) => {
    // The message holds the file's name, so `tellFailure` shows it without putting the name in
    // front again. As a.pdf is open, the failure becomes a toast, the page isn't in its error
    // phase, and the loop goes on to b.pdf.
    if (name === "torn.pdf") throw new Error("torn.pdf could not be opened.");
    return plain.open(bytes, name, turn, options);
  };
  setCurrentAdapter(fakeAdapter({ open }));
  await openPdfFiles(["a.pdf", "torn.pdf", "b.pdf"].map((name) => pdf(name)));
  expect([names(), toast()]).toEqual([["a.pdf", "b.pdf"], "torn.pdf could not be opened."]);

  const engine = slowEngine();
  const opening = openPdfFiles(["c.pdf", "d.pdf"].map((name) => pdf(name)));
  await engine.isOpening();
  // Closing gives up c.pdf and ends the whole group: d.pdf isn't opened behind, as it would be
  // after a change of tab.
  await closeOpenDrawing();
  await opening;
  expect([names(), shown()]).toEqual([["a.pdf", "b.pdf"], "b.pdf"]);
});

test("of several files those that aren't open yet open behind the tab that the person goes to", async () => {
  const former = await openBytes(new Uint8Array(1), "former.pdf");
  const engine = slowEngine();
  // 20 MiB is above the size from which pages are previewed. Behind another drawing that preview
  // has to be skipped, or it would take the front.
  const opening = openPdfFiles([pdf("a.pdf"), new File([new Uint8Array(20 * MIB)], "b.pdf"), pdf("c.pdf")]);
  await engine.isOpening();
  setCurrentAdapter(plain);
  // Aborts the group while a.pdf is waiting. That first try ends with null, and `openPdfFiles`
  // opens the file once more behind, now with the plain adapter. This is why a.pdf still comes
  // before b.pdf and c.pdf.
  await activate(former!.id);
  const fronts: unknown[] = [];
  // Followed from after the change of tab, so an empty list proves that no later open came to the
  // front even for a moment.
  const unfollow = onFrontChange((change) => fronts.push(change));
  await opening;
  unfollow();
  expect([names(), shown(), fronts]).toEqual([["former.pdf", "a.pdf", "b.pdf", "c.pdf"], "former.pdf", []]);
});

test("several files take nobody away from the first of them that the person works on", async () => {
  await openBytes(new Uint8Array(1), "former.pdf");
  const engine = slowEngine();
  const opening = openPdfFiles(["a.pdf", "b.pdf", "c.pdf"].map((name) => pdf(name)));
  await engine.isOpening();
  // The front is still what it was before the group, and a bare press there doesn't count as work,
  // so a.pdf goes on opening in front.
  stayAtWork(); // they have chosen to see the first
  engine.go();
  await engine.isOpening();
  setCurrentAdapter(plain);
  // Now a.pdf is in front, which differs from the drawing before the group. The same press
  // therefore aborts the group: b.pdf is given up and tried again behind, and c.pdf follows it
  // there.
  stayAtWork();
  await opening;
  expect([names(), shown()]).toEqual([["former.pdf", "a.pdf", "b.pdf", "c.pdf"], "a.pdf"]);
});

test.each(["text", "drawing"] as const)(
  "a %s in the drawing of before goes on there while others come",
  async (work) => {
    await openBytes(new Uint8Array(1), "former.pdf");
    const engine = slowEngine();
    const opening = openPdfFiles(["a.pdf", "b.pdf"].map((name) => pdf(name)));
    await engine.isOpening();
    setCurrentAdapter(plain);
    // Unlike a bare press, text or drawing makes the group give way even where the front is still
    // the drawing from before it, so already a.pdf opens behind.
    stayAtWork(work);
    await opening;
    expect([names(), shown()]).toEqual([["former.pdf", "a.pdf", "b.pdf"], "former.pdf"]);
  },
);

test("what the person opens while others open behind comes to the front, whatever they press until then", async () => {
  const engine = slowEngine();
  const opening = openPdfFiles(["a.pdf", "b.pdf"].map((name) => pdf(name)));
  await engine.isOpening();
  engine.go();
  await engine.isOpening();
  setCurrentAdapter(plain);
  // Aborts the group, so b.pdf is to be tried again. That try is queued later than wanted.pdf,
  // which asks for its turn right below; hence the order of the tabs at the end.
  stayAtWork();
  const wanted = openPdfFiles([pdf("wanted.pdf")]);
  // The group's signal is aborted by now, so it no longer counts as disturbing, and this press
  // doesn't drop the open of wanted.pdf.
  stayAtWork();
  await Promise.all([opening, wanted]);
  expect([names(), shown()]).toEqual([["a.pdf", "wanted.pdf", "b.pdf"], "wanted.pdf"]);
});

test("a file that gave way is offered until it is open", async () => {
  // The offer follows the tabs, not its own button: other.pdf doesn't match and leaves it, while
  // big.pdf, opened in another way, takes it down.
  tellGivenWay(
    "big.pdf",
    ({ name }) => name === "big.pdf",
    () => {},
  );
  await openBytes(new Uint8Array(1), "other.pdf");
  expect(toast()).toBe("big.pdf was not opened, as you went on to something else.");
  await openBytes(new Uint8Array(1), "big.pdf");
  expect(toast()).toBeUndefined();
});

test("the person's next step comes before a drawing that is still being opened", async () => {
  const former = await openBytes(new Uint8Array(1), "former.pdf");
  const steps: Record<string, () => Promise<unknown>> = {
    "change of tab": () => activate(former!.id),
    close: closeOpenDrawing,
  };
  // Each step has to abort the waiting open, which then gives null without a toast. Closing gives
  // up slow.pdf alone: former.pdf keeps its tab and stays in front.
  for (const [, step] of Object.entries(steps)) {
    const engine = slowEngine();
    const opening = openBytes(new Uint8Array(1), "slow.pdf");
    await engine.isOpening();
    await step();
    expect([await opening, names(), frontDrawing()]).toEqual([null, ["former.pdf"], former]);
  }
  const engine = slowEngine();
  const slow = openBytes(new Uint8Array(1), "slow.pdf");
  await engine.isOpening();
  setCurrentAdapter(plain);
  // An open that isn't queued drops the pending one by itself, before it asks for its turn.
  await openBytes(new Uint8Array(1), "next.pdf");
  expect([await slow, names(), shown()]).toEqual([null, ["former.pdf", "next.pdf"], "next.pdf"]);
});

test("the drawing in front stays there while another is opened, unless that takes long", async () => {
  // Only these two are faked, so that promises and other clocks run as usual. Advancing
  // asynchronously also lets the open get as far as the engine between the timers.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await openBytes(new Uint8Array(1), "former.pdf");
  const engine = slowEngine();
  const slow = openBytes(new Uint8Array(1), "slow.pdf");
  await vi.advanceTimersByTimeAsync(MOST_BEHIND_MS - 1);
  expect([shown(), newDrawing.get().isOpening]).toEqual(["former.pdf", false]);
  // The last millisecond fires the timer in `openInTurn`: the former drawing is left, and that
  // change of the front makes `showOpening` set the loading state.
  await vi.advanceTimersByTimeAsync(1);
  expect([shown(), newDrawing.get().isOpening, appStore.get().doc]).toMatchObject([
    undefined,
    true,
    { phase: "loading", name: "slow.pdf" },
  ]);
  engine.go();
  await slow;
  expect([shown(), newDrawing.get().isOpening]).toEqual(["slow.pdf", false]);
});

test("files that the shell hands over wait for each other", async () => {
  const engine = slowEngine();
  // Without `isQueued` the second call would drop the first as the person's next step.
  const first = openBytes(new Uint8Array(1), "first.pdf", { isQueued: true, token: "1" });
  const second = openBytes(new Uint8Array(1), "second.pdf", { isQueued: true, token: "2" });
  await engine.isOpening();
  engine.go();
  expect((await first)?.token).toBe("1");
  await engine.isOpening();
  engine.go();
  expect((await second)?.token).toBe("2");
});

test("an open that fails takes no drawing away, and says why", async () => {
  const text = "torn.pdf could not be opened.";
  // An engine that fails once the step is done, so the length of the step decides whether the
  // former drawing is still in front by then.
  const tornAfter = (step: () => Promise<unknown>) =>
    setCurrentAdapter(fakeAdapter({ open: () => step().then(() => Promise.reject(new Error(text))) }));
  tornAfter(async () => {});
  expect(await openPdfFile(pdf("torn.pdf"))).toBe(false);
  expect(page()).toEqual(["error", text]);
  setCurrentAdapter(plain);
  await openBytes(new Uint8Array(1), "former.pdf");
  // At once, and after so long that the former drawing has gone meanwhile.
  for (const ms of [0, MOST_BEHIND_MS + 50]) {
    // Cleared so that the second round can't pass with the toast of the first. That round outlasts
    // `MOST_BEHIND_MS`, so former.pdf has been left and `showActive` has to bring it back.
    appStore.set({ toast: null });
    tornAfter(() => new Promise((done) => setTimeout(done, ms)));
    expect(await openPdfFile(pdf("torn.pdf"))).toBe(false);
    expect([toast(), names(), shown()]).toEqual([text, ["former.pdf"], "former.pdf"]);
  }
});

test("what can't be a drawing takes none off the screen", async () => {
  await openPdfFile(pdf("notes.txt"));
  expect(page()).toEqual(["error", "This is not a PDF. Pick a .pdf drawing."]);
  await openBytes(new Uint8Array(1), "plan.pdf");
  // `refuseToOpen` goes by the phase: empty or error puts the reason on the page, any other phase
  // shows a toast and leaves the page alone.
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages: [] } });
  // Doesn't parse even against a base address, unlike a bare word, which would count as a relative
  // path.
  await openPdfUrl("http://[");
  expect([page()[0], toast(), shown()]).toEqual(["ready", "That address is not a valid URL.", "plan.pdf"]);
});

test("the desktop's shell may take a file that was picked", async () => {
  desktopHooks.openFile = () => true;
  expect(await openPdfFile(pdf("plan.pdf"))).toBe(true);
  expect(names()).toEqual([]);
  // The hooks are a shared object that the clean-up after each test doesn't reset.
  desktopHooks.openFile = undefined;
});

test("big files are previewed, the biggest are never read, and what fails is read whole", async () => {
  const log: string[] = [];
  // `bytes` plays the rest of a previewed file. If it rejects, the file itself is read instead,
  // and the preview on the screen is still adopted.
  const engine = (isProtected = false, bytes = async () => new Uint8Array(1)) =>
    setCurrentAdapter(
      fakeAdapter({
        async openFilePreview() {
          log.push("preview");
          // The one preview error that `showPreview` passes on. Others make it read the file
          // whole, but a password that is needed ends the open, so the log stops at "preview".
          if (isProtected) throw new Error(needsPasswordText);
          return { pages: [], bytes };
        },
        async openLazyFile(file, name, turn) {
          log.push("by ranges");
          return plain.open(new Uint8Array(file.size > 200 * MIB ? 2 : 1), name, turn);
        },
        async open(given, name, turn, options) {
          log.push(`whole${options?.adoptPreview ? " for the preview" : ""}`);
          return plain.open(given, name, turn, options);
        },
      }),
    );
  const opened = async (file: File) => {
    // Emptied in place, since the fakes write to this same array.
    log.length = 0;
    await openPdfFile(file);
    return log.join(", ");
  };
  engine();
  expect(await opened(pdf("a.pdf", 10 * MIB))).toBe("whole");
  expect(await opened(pdf("a.pdf", 16 * MIB))).toBe("preview, whole for the preview");
  expect(await opened(pdf("a.pdf", 128 * MIB))).toBe("preview, by ranges");
  engine(false, () => Promise.reject(new Error("gone")));
  expect(await opened(pdf("a.pdf", 16 * MIB))).toBe("preview, whole for the preview");
  engine(true);
  expect([await opened(pdf("a.pdf", 16 * MIB)), toast()]).toEqual(["preview", `a.pdf: ${needsPasswordText}`]);
  engine();
  // Too small for a preview, so the read itself fails: the engine isn't reached, and the person
  // gets the fixed sentence in place of "gone".
  const moved = Object.assign(pdf("a.pdf"), {
    slice: () => ({ arrayBuffer: () => Promise.reject(new Error("gone")) }),
  });
  expect([await opened(moved as unknown as File), toast()]).toEqual(["", "a.pdf: The file could not be read."]);
});

test.each([
  [206, "bytes 0-0/5000000", "", 5_000_000],
  [206, " BYTES 0-0/7 ", "identity", 7],
  [200, "bytes 0-0/5000000", "", null],
  [206, "bytes 0-0/5000000", "gzip", null],
  [206, "bytes 0-0/*", "", null],
  [206, "bytes 0-0/0", "", null],
])("an answer of %i with %j and encoding %j tells the size %j", async (status, range, encoding, size) => {
  // The encoding is sent only where the row gives one; an answer without that header counts as not
  // encoded. With gzip the total would be that of the packed bytes, so it isn't used.
  const headers = { "Content-Range": range, ...(encoding && { "Content-Encoding": encoding }) };
  vi.stubGlobal("fetch", async () => new Response("%", { status, headers }));
  expect(await probeRangeSize("http://plans.test/a.pdf")).toBe(size);
});

test("a drawing is shown at once where the browser's storage takes long to tell of drafts", async () => {
  const log: string[] = [];
  let answer = (_: ReadonlySet<string>) => {};
  const slow = new Promise<ReadonlySet<string>>((resolve) => {
    answer = resolve;
  });
  // Holds up the search for drafts, which has to end before the drawing opens.
  vi.spyOn(draftStorage(), "keys").mockReturnValue(slow);
  setCurrentAdapter(
    fakeAdapter({
      async openFilePreview() {
        log.push("preview");
        return { pages: [], bytes: async () => new Uint8Array(1) };
      },
      async open(given, name, turn, options) {
        log.push(`whole${options?.adoptPreview ? " for the preview" : ""}`);
        return plain.open(given, name, turn, options);
      },
    }),
  );
  const opening = openPdfFile(pdf("a.pdf"));
  // One byte is far below the preview size, so this preview comes from the search running longer
  // than `MOST_HIDDEN_MS`. That takes a second, hence the longer limit of 5 seconds.
  await vi.waitFor(() => expect([log, page()]).toEqual([["preview"], ["preview", null]]), 5000);
  answer(new Set());
  await opening;
  expect([log, shown()]).toEqual([["preview", "whole for the preview"], "a.pdf"]);
});

test("whoever picks a drawing again while its drafts are looked for gets them", async () => {
  let answer = (_: ReadonlySet<string>) => {};
  const slow = new Promise<ReadonlySet<string>>((resolve) => {
    answer = resolve;
  });
  const keys = vi.spyOn(draftStorage(), "keys").mockReturnValue(slow);
  const first = openPdfFile(pdf("a.pdf"));
  await vi.waitFor(() => expect(keys).toHaveBeenCalled());
  // Gives up the first open, which ends at once, though its search goes on and keeps its place in
  // the queue.
  const second = openPdfFile(pdf("a.pdf"));
  expect(await first).toBe(false);
  // Time enough for a second search to show up, if it didn't wait for the first.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(keys).toHaveBeenCalledTimes(1); // else the second would find the place of the drafts taken
  answer(new Set());
  expect([await second, shown()]).toEqual([true, "a.pdf"]);
});

test("a drawing that could not be opened keeps its drafts from no other window", async () => {
  const held = new Set<string>();
  // Like the browser's locks, it holds a name until the work's promise ends; `held` thus tells
  // which draft keys this window keeps to itself.
  const request = async (name: string, _: LockOptions, work: (lock: object | null) => Promise<unknown>) => {
    held.add(name);
    await work({});
    held.delete(name);
  };
  vi.stubGlobal("navigator", { locks: { request } });
  let duringOpen = 0;
  const open = async () => {
    duringOpen = held.size;
    throw new Error("it is damaged");
  };
  setCurrentAdapter(fakeAdapter({ open }));
  expect(await openPdfFile(pdf("damaged.pdf"))).toBe(false);
  // One lock while the engine was opening, none afterwards. The key is let go without the failed
  // open waiting for it, so the count may reach zero a little later.
  await vi.waitFor(() => expect([duringOpen, held.size]).toEqual([1, 0]));
  vi.unstubAllGlobals();
});

test("a big drawing of the web goes on to fit the window, unless somebody zoomed while it was downloaded", async () => {
  const size = 128 * MIB;
  const zooms: number[] = [];
  const preview = async () => ({ pages: [], bytes: async () => new Uint8Array(1) });
  const openLazyFile: MarkupAdapter["openLazyFile"] = (_, name, turn) => plain.open(new Uint8Array(1), name, turn);
  const setZoom = (zoom: number) => void zooms.push(zoom);
  setCurrentAdapter(fakeAdapter({ openPreview: preview, openFilePreview: preview, openLazyFile, setZoom }));
  // The fitted zoom is 0.5 both times. In the first round the download leaves it at that and
  // `setZoom` isn't called; in the second it becomes 2 meanwhile, which is carried over to the
  // opened drawing.
  for (const zoom of [0.5, 2]) {
    appStore.set({ zoom: 0.5 });
    vi.stubGlobal("fetch", async (_: string, { headers }: RequestInit) => {
      // Only the probe for the size sends headers; the request without them is the download.
      if (headers) return new Response("%", { status: 206, headers: { "Content-Range": `bytes 0-0/${size}` } });
      appStore.set({ zoom });
      // A real `Response` would give a blob of its true size, and the file would not count as big.
      // The short slice is what the search for encryption reads, so the file goes on to be opened
      // by ranges.
      return { ok: true, blob: async () => Object.assign(pdf("a.pdf", size), { slice: () => new Blob(["%"]) }) };
    });
    expect(await openPdfUrl("http://plans.test/a.pdf")).not.toBeNull();
  }
  expect(zooms).toEqual([2]);
});

test("a drawing of the web gets its name from the address, or a sentence that tells what went wrong", async () => {
  const nameIn = (path: string) => fileNameOfUrl(new URL(path, "http://plans.test"));
  // A path without a name gets the default. The query is dropped and %20 decoded, while %E0 alone
  // isn't valid UTF-8 and just loses its percent sign.
  expect(["/", "/a/Plan%20A.pdf?x=1", "/Plan%E0.pdf"].map(nameIn)).toEqual(["drawing.pdf", "Plan A.pdf", "PlanE0.pdf"]);
  // Makes a new answer for each fetch: the probe cancels the body of its own, and a body can't be
  // used twice.
  const answer = (respond: () => Response) => vi.stubGlobal("fetch", async () => respond());
  answer(() => new Response("%PDF"));
  expect((await openPdfUrl("http://plans.test/a.pdf"))?.bytes).toEqual(new TextEncoder().encode("%PDF"));
  answer(() => new Response("", { status: 404, statusText: "Not Found" }));
  await openPdfUrl("http://plans.test/b.pdf");
  expect(toast()).toBe("b.pdf: The server answered 404 Not Found.");
  answer(() => {
    // The probe swallows this and reports no size. The download then meets the same error and puts
    // its own sentence in its place.
    throw new TypeError("Failed to fetch");
  });
  await openPdfUrl("http://plans.test/b.pdf");
  expect(toast()).toMatch(/^b.pdf: The drawing could not be downloaded\./);
});
