/*
 * Runs workTogether against a real directory in the browser's private storage, with Ann Lee at the
 * screen and TestReviewer objects as the people elsewhere. A drawing is opened before each test.
 * The test then usually puts a file of the drawing's name into the folder, calls workTogether and
 * checks the drawing's store, the toast or what a reviewer holds after a pass. Reviews also write
 * and look in their own time, so many results are polled for. The running review, the open tabs
 * and the settings are shared module state, so a test's review must have ended before the next
 * test starts.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { activate, installTabs } from "@app/drawings/tabs/drawingTabs";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import { appStore } from "@app/state/app-store/appStore";
import { EntryStore } from "@app/state/browserDatabase";
import { takeLock } from "@app/state/browserLocks";
import { noteChange } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { currentColumnDefs, loadColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { sharedReviewFolder } from "@app/state/reviewFolder";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { makeJsonElement } from "@quorvel/core/guardedXml";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { remindOfReviews } from "../formerReviews";
import { shortHash } from "../shortHash";
import { browserFolder, type SharedFolder } from "./folders";
import { sheetNames } from "./sheetNames";
import { square, TestReviewer } from "./testReviewers";
import { workTogether } from "./workTogether";

const PLAN = "Level 2.pdf";
const PDF = new TextEncoder().encode("%PDF-1.7");
let root: FileSystemDirectoryHandle;
let uninstallTabs: () => void;

beforeEach(async () => {
  // The browser's private folder stands in for one that a person picks.
  const own = await navigator.storage.getDirectory();
  await own.removeEntry("shared", { recursive: true }).catch(() => {}); // there is none the first time
  root = await own.getDirectoryHandle("shared", { create: true });
  // pickFolder comes to this function when the page has neither __quorvelSideFolder nor a desktop
  // folder. It hands out the same handle each time, so browserFolder(root) in a test reaches the
  // very files that the review works with.
  vi.stubGlobal("showDirectoryPicker", async () => root);
  const plain = fakeAdapter();
  const open: typeof plain.open = async (...request) => {
    const drawing = await plain.open(...request);
    // Markups that are loaded come with the origin "import". The && stops there, so loading a file
    // doesn't count as a change by the person.
    drawing.store.events.on("change", ({ origin }) => origin !== "import" && noteChange(drawing));
    drawing.ownMarkups = "read";
    return drawing;
  };
  // The first fake adapter just lends its open. The one put in use has the wrapped open, so
  // drawings opened from here on report their changes.
  setCurrentAdapter(fakeAdapter({ open }));
  uninstallTabs = installTabs();
  appStore.set({ author: "Ann Lee" });
  await openBytes(PDF, PLAN);
});
afterEach(async () => {
  viewerStore.set({ tabs: { tabs: [], active: null } }); // which ends the review
  await expect.poll(sharedReviewFolder).toBeNull(); // or it would write into the folder of the next test
  await inTurn((turn) => fakeAdapter().leaveDrawing(turn));
  uninstallTabs();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const toast = () => appStore.get().toast?.text;

/** Whoever looks while a file is being written sees it at the next look. */
async function see(one: TestReviewer<SharedFolder>, id: string): Promise<void> {
  // The elements of an array are evaluated in order: each try first finishes a pass, then asks the
  // store, and [1] leaves just that answer to compare. The same form returns in the polls below.
  await expect.poll(async () => [await one.pass(), one.drawing.store.has(id)][1]).toBe(true);
}

// The folder is still empty here, so its list lacks the drawing's name. start returns before it
// makes a review, which is why no folder is shared afterwards.
test("a folder without the drawing is refused", async () => {
  await workTogether();
  expect([toast(), sharedReviewFolder()]).toEqual([`Pick the folder that holds ${PLAN}.`, null]);
});

test("whose own file can't be read is told that nothing of theirs is shared", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  frontDrawing()!.store.add(square("a", "from Ann", "Ann Lee"));
  await workTogether();
  // The name of the person's own file isn't spelled out here. A first review writes the file, and
  // it is then the one name in the folder besides the drawing's.
  const own = (await folder.list()).find((name) => name !== PLAN)!;
  viewerStore.set({ tabs: { tabs: [], active: null } }); // which ends the review
  await expect.poll(sharedReviewFolder).toBeNull();
  await openBytes(PDF, PLAN);
  // A tag that never closes can't be parsed. The second review therefore starts with this name in
  // unreadOwn, and start picks the message that names the file.
  await folder.write(own, "<xfdf");
  await workTogether();
  expect(toast()).toBe(`You see the others' markups. Yours are not shared until ${own} can be read.`);
});

test("people share a drawing through a picked folder, also while they look at another one", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const bob = new TestReviewer("Bob", "b", folder);
  bob.draw("b", "from Bob");
  // Bob's file has to be in the folder before Ann starts, so that her very first pass brings his
  // markup in.
  await bob.pass();
  const plan = frontDrawing()!;
  plan.store.add(square("a", "from Ann", "Ann Lee"));
  await workTogether();
  expect(toast()).toBe("Working together: your markups go to your own file next to the drawing.");
  expect(plan.store.get("b")?.contents).toBe("from Bob");
  // The second argument is the largest size accepted: the file holds the 4 bytes of "%PDF", so 4
  // gives them back and 3 gives null rather than a part of them.
  expect(await sharedReviewFolder()?.readBytes?.(PLAN, 4)).toEqual(new TextEncoder().encode("%PDF"));
  expect(await sharedReviewFolder()?.readBytes?.(PLAN, 3)).toBeNull();

  plan.store.add(square("a2", "in haste", "Ann Lee"));
  await openBytes(PDF, "Other.pdf");
  // The hook compares the review's drawing with the one in front, so it answers null now. The
  // review itself goes on, as Bob's next passes show: "in haste" was added just before the switch
  // and still reaches him.
  expect(sharedReviewFolder()).toBeNull();
  await expect.poll(async () => [await bob.pass(), bob.sheet][1]).toBe("from Ann from Bob in haste");

  bob.erase("b");
  bob.draw("b2", "news");
  await bob.pass();
  // Tabs stand in the order of opening, so the first is the plan. Bob erased and drew while the
  // other drawing was in front, and both changes must be in the plan's store after the return.
  await activate(viewerStore.get().tabs.tabs[0]!.id);
  await expect.poll(() => [plan.store.has("b"), plan.store.has("b2")]).toEqual([false, true]);
  bob.draw("b3", "more");
  await bob.pass();
  await expect.poll(() => plan.store.has("b3")).toBe(true); // found by looking at the folder now and then
  // A review of this drawing is running, so this call makes one more pass and tells of it. No
  // folder is picked again.
  await workTogether();
  expect(toast()).toBe("Everyone's markups are read again.");

  // Both edits start from the same state of "a", because no pass lies between them. Neither may
  // win silently: the two texts must both be in the store afterwards.
  plan.store.update("a", (markup) => ({ ...markup, contents: "changed here" }));
  bob.change("a", { contents: "changed there" });
  await bob.pass();
  await expect.poll(toast).toBe("A markup was changed elsewhere at the same time. Both versions are kept.");
  expect(plan.store.all().map(({ contents }) => contents)).toEqual(
    expect.arrayContaining(["changed here", "changed there"]),
  );

  // The markup is added and the tab closed with no wait in between, so the review has to write
  // once more while it ends. Otherwise "last" would be lost to the others.
  plan.store.add(square("a3", "last", "Ann Lee"));
  viewerStore.set({ tabs: { tabs: [], active: null } });
  await expect.poll(async () => [await bob.pass(), bob.sheet][1]).toContain("last");
});

test("hidden markups reach the others once they are shown", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const plan = frontDrawing()!;
  const { store } = plan;
  const price = square("price", "900", "Ann Lee");
  const internal = { name: "Internal", visible: false, locked: false };
  const onLayer = (id: string, text: string) => ({ ...square(id, text, "Ann Lee"), data: { layer: internal.name } });
  // There are two ways to be hidden: "price" has the flag itself, "note" sits on a layer that
  // isn't visible. Of the three, just "door" may reach Bob.
  store.add([
    { ...price, flags: { ...price.flags, hidden: true } },
    onLayer("note", "ours"),
    square("a", "door", "Ann Lee"),
  ]);
  appStore.set({ layers: [internal] });
  await workTogether();
  const bob = new TestReviewer("Bob", "b", folder);
  await see(bob, "a");
  expect(bob.sheet).toBe("door");
  // Each of the two is shown in its own way: "price" is put again without the flag, and "note"
  // counts as shown once its layer is no longer listed as invisible.
  store.put([price]);
  appStore.set({ layers: [] });
  await expect.poll(async () => [await bob.pass(), bob.sheet][1]).toBe("900 door ours");
  // Hiding a markup that the others have already doesn't withdraw it. Bob keeps it and receives
  // the flag, and "900" is still on his sheet at the end.
  store.put([{ ...price, flags: { ...price.flags, hidden: true } }]);
  await workTogether();
  await bob.pass();
  expect(bob.drawing.store.get("price")?.flags.hidden).toBe(true);

  // Answers go to whoever has the note. What is drawn on its layer now stays here, also when the person leaves at once.
  store.add([{ ...onLayer("answer", "yes"), inReplyTo: "note", replyType: "reply" }, onLayer("late", "100")]);
  appStore.set({ layers: [internal] });
  plan.beside = [makeJsonElement("quorvel-layers", [internal])];
  await openBytes(PDF, "Other.pdf");
  await see(bob, "answer");
  // "yes" came through although its layer is hidden, since Bob has the note it answers. "100" is
  // new on that layer and is missing here.
  expect(bob.sheet).toBe("900 door ours yes");
});

test("hidden markups are back when somebody else has put an older drawing in the place of the person's", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const layers = [{ name: "Internal", visible: false, locked: false }];
  frontDrawing()!.store.add([
    { ...square("note", "900", "Ann Lee"), data: { layer: "Internal" } },
    square("a", "door", "Ann Lee"),
  ]);
  appStore.set({ layers });
  await workTogether();
  viewerStore.set({ tabs: { tabs: [], active: null } }); // which ends the review
  await expect.poll(sharedReviewFolder).toBeNull();
  appStore.set({ layers: [] });
  // These bytes hold no markups and the layers were emptied above, so the hidden note can come
  // back from nothing but what the first review kept in this browser.
  await openBytes(PDF, PLAN);
  const { store } = frontDrawing()!;
  const read = vi.spyOn(EntryStore.prototype, "get").mockRejectedValue(new Error("The storage is busy."));
  const lift = square("lift", "700", "Ann Lee");
  // A hidden markup is added and a pass runs while the kept entries can't be read. That pass must
  // not replace them with "lift" alone, or the note would be gone for good.
  store.add([{ ...lift, flags: { ...lift.flags, hidden: true } }]);
  await workTogether();
  // Without a read that really failed, the checks that follow would prove nothing.
  expect(read).toHaveBeenCalled();
  read.mockRestore();
  await workTogether();
  expect([store.get("note")?.contents, appStore.get().layers]).toEqual(["900", layers]);
  const bob = new TestReviewer("Bob", "b", folder);
  await see(bob, "a");
  expect(bob.sheet).toBe("door");
  // The counterpart: what the person removes while the review runs must also leave the kept
  // entries, or it would return at the next start.
  store.remove("note");
  await workTogether();
  viewerStore.set({ tabs: { tabs: [], active: null } });
  await expect.poll(sharedReviewFolder).toBeNull();
  await openBytes(PDF, PLAN);
  await workTogether();
  expect(frontDrawing()!.store.has("note")).toBe(false);
});

test("whoever asks for the others' markups after saving the drawing as another file is told that the review is over", async () => {
  await browserFolder(root).write(PLAN, "%PDF");
  await workTogether();
  // It is still the same drawing object, so workTogether takes the path of a running review. The
  // pass ends that review, and the check after it keeps "read again" from covering the reason.
  frontDrawing()!.name = "Copy.pdf";
  await workTogether();
  expect(toast()).toBe(`You no longer work together on ${PLAN}: your drawing is another file now.`);
});

test.each([
  ["the markups of somebody without the folder", LOADED_BY_PERSON, "Carla"],
  ["those of a draft", "draft", "Ann Lee"],
] as const)("%s reach the others as soon as the person has loaded them", async (_, source, author) => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  await workTogether();
  // With this origin the listener in the setup doesn't call noteChange. The source is what marks
  // the markups as loaded by the person or taken from a draft, and the author's name must arrive
  // unchanged.
  const loading = { origin: "import", source, keepDates: true } as const;
  frontDrawing()!.store.put([square("c", "lift", author)], loading);
  const bob = new TestReviewer("Bob", "b", folder);
  await see(bob, "c");
  expect(bob.drawing.store.get("c")?.author).toBe(author);
});

test("a person hears of what they drew or changed that is too large to share, and of nothing else", async () => {
  await browserFolder(root).write(PLAN, "%PDF");
  await workTogether();
  const { store } = frontDrawing()!;
  // 70,000 characters are more than one shared markup may hold.
  const photo = "#".repeat(70_000);
  // Loaded, not drawn: this one is too large as well, but it is another person's work, so the
  // toast stays the ordinary one.
  store.put([square("c", photo, "Carla")], { origin: "import", source: LOADED_BY_PERSON, keepDates: true });
  await workTogether();
  expect(toast()).toBe("Everyone's markups are read again.");
  store.put([square("a", photo, "Ann Lee")]);
  await workTogether();
  expect(toast()).toMatch(/1 markup is too large to share/);
  // Once the person changes Carla's markup it counts as theirs to hear about, so the number goes
  // from 1 to 2.
  store.update("c", { contents: `${photo}!` });
  await workTogether();
  expect(toast()).toMatch(/2 markups are too large to share/);
});

test("whoever comes back to a drawing that they shared before is told that it isn't shared any more", async () => {
  const stop = remindOfReviews(workTogether);
  const folder = browserFolder(root);
  for (const name of [PLAN, "Other.pdf"]) await folder.write(name, "%PDF");
  frontDrawing()!.token = "plan";
  await workTogether();
  await openBytes(PDF, "Other.pdf");
  await workTogether(); // there is one such folder at a time
  appStore.set({ toast: null });
  await activate(viewerStore.get().tabs.tabs[0]!.id);
  const reminder = `You worked together on ${PLAN}. Until you do so again, your markups are not shared.`;
  await expect.poll(toast).toBe(reminder);
  stop();
});

test("the person's columns come back with their values when the drawing was never saved", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  // The name has angle brackets and a character outside ASCII, so it comes back whole just when it
  // is escaped and encoded properly on the way.
  const column = { id: "cost", name: "Cost <€>", type: "number" } as const;
  setColumnDefs({ ...EMPTY_COLUMN_STORE, columns: [column] });
  frontDrawing()!.store.add(square("a", "from Ann", "Ann Lee"));
  await workTogether();
  viewerStore.set({ tabs: { tabs: [], active: null } }); // which ends the review
  await expect.poll(sharedReviewFolder).toBeNull();
  loadColumnDefs();
  await openBytes(PDF, PLAN);
  await workTogether();
  expect(currentColumnDefs().columns).toMatchObject([column]);
  // Emptying the columns during a review is a change like any other: the next pass must not bring
  // the old ones back.
  setColumnDefs(EMPTY_COLUMN_STORE);
  await workTogether();
  expect(currentColumnDefs().columns).toEqual([]);
});

test("who moves pages before anybody has drawn tells the others how the folder counts them", async () => {
  // Builds a file of two pages, objects 3 and 4, whose contents are objects 5 and 6. The contents
  // differ in a coordinate and in length (203 and 204 repeats), so the pages can be told apart
  // when kids lists them the other way round.
  const sheets = (kids: string) => {
    const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>");
    file.object(2, `<< /Type /Pages /Kids [${kids}] /Count 2 /MediaBox [0 0 9 9] >>`);
    for (const num of [3, 4]) {
      file.object(num, `<< /Type /Page /Parent 2 0 R /Contents ${num + 2} 0 R >>`);
      file.stream(num + 2, "", `0 0 m ${num} 9 l S `.repeat(200 + num));
    }
    return file.table([...file.offsets.keys()], "/Size 7 /Root 1 0 R").bytes();
  };
  const name = "Sheets.pdf";
  const folder = browserFolder(root);
  await folder.write(name, "%PDF");
  await openBytes(sheets("3 0 R 4 0 R"), name, { token: "sheets" });
  const drawing = frontDrawing()!;
  // Taken before the pages move. The order written into the person's file at the end has to be
  // this one, not that of the moved pages.
  const names = await sheetNames(drawing.bytes!);
  const place = (pageIds: string[]) => Object.assign(drawing, { pageIds, drafts: [{ key: name, pageIds }] });
  place(["a", "b"]);
  await workTogether();
  // Nothing is drawn and no page has moved, so there is nothing to tell and no file is made.
  expect(await folder.list()).toEqual([name]);
  drawing.bytes = sheets("4 0 R 3 0 R");
  place(["b", "a"]); // as a save leaves them
  await workTogether();
  const own = (await folder.list()).find((file) => file !== name)!;
  expect(await folder.read(own)).toContain(`<quorvel-page-order>${names!.join(" ")}</quorvel-page-order>`);
});

test("another window of the same person has a file of its own", async () => {
  const name = "Level 3.pdf";
  await openBytes(PDF, name);
  const folder = browserFolder(root);
  await folder.write(name, "%PDF");
  const [file, text] = ["Level 3.ann-lee.markups.xfdf", "<xfdf>\n<annots>\n</annots>\n</xfdf>"];
  localStorage.setItem("quorvel-markup.sideFiles", "computer");
  const writer = `<quorvel-writer id="${shortHash("computer Ann Lee")}" name="Ann Lee"/>`;
  // A string pattern replaces the first match alone, so the writer's line lands right after the
  // opening tag and the other line breaks stay.
  const others = text.replace("\n", `\n${writer}\n`);
  await folder.write(file, others);
  // Holding the lock that ends in 1 plays the first window. This window then becomes the second
  // and writes to the file with -2, while the first one's file stays as it was to the letter.
  const letGo = await takeLock(`quorvel-markup.sideFiles ${name} 1`);
  frontDrawing()!.store.add(square("a", "from here", "Ann Lee"));
  await workTogether();
  expect(await folder.read(file)).toBe(others);
  expect(await folder.read("Level 3.ann-lee-2.markups.xfdf")).toContain("from here");
  await letGo?.();
});

test("what somebody else deletes of the person's, also in their name, is told and can be brought back", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  // Eve uses Ann's name but has a writer id of her own. Names alone therefore can't tell whether a
  // deletion is Ann's.
  const [bob, eve] = [new TestReviewer("Bob", "b", folder), new TestReviewer("Ann Lee", "e", folder)];
  const { store } = frontDrawing()!;
  store.add(["a", "b", "c"].map((id) => square(id, id, "Ann Lee")));
  await workTogether();
  // The writer id of a first window: the stored text, a space and the name. A reviewer with this
  // id writes into Ann's own file, and even that must not pass for her doing.
  const ownId = shortHash(`${localStorage.getItem("quorvel-markup.sideFiles")} Ann Lee`);
  for (const [one, id, text] of [
    [eve, "b", "Somebody deleted a markup of yours."],
    [bob, "a", "Bob deleted a markup of yours."],
    [new TestReviewer("Ann Lee", ownId, folder), "c", "Somebody deleted a markup of yours."], // in her own file
  ] as const) {
    await see(one, id);
    one.erase(id);
    await one.pass();
    await expect.poll(toast).toBe(text);
    // The deletion is carried out at once. The toast offers to reverse it, it doesn't ask
    // beforehand.
    expect(store.has(id)).toBe(false);
  }
  const { action } = appStore.get().toast!;
  if (action && "run" in action) action.run();
  for (let step = 0; step < 3; step++) await undo();
  expect(
    store
      .all()
      .map(({ id }) => id)
      .sort(),
  ).toEqual(["a", "b", "c"]);
  await expect.poll(async () => [await bob.pass(), bob.sheet][1]).toBe("a b c");
});

test("nobody is told of what they do themselves in another window", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const { store } = frontDrawing()!;
  store.add(["a", "b"].map((id) => square(id, id, "Ann Lee")));
  const close = await takeLock(`quorvel-markup.sideFiles ${PLAN} 2`);
  await workTogether();
  // Clears the message of the start, so that the check at the end fails on whatever toast comes
  // after.
  appStore.set({ toast: null });
  // A second window adds its number to the text that is hashed, and the lock above shows that this
  // window is open.
  const id = shortHash(`${localStorage.getItem("quorvel-markup.sideFiles")} Ann Lee 2`);
  const there = new TestReviewer("Ann Lee", id, folder);
  await see(there, "b");
  there.change("a", { contents: "changed there", modifiedAt: Date.now() + 5000 });
  await there.pass();
  await expect.poll(() => store.get("a")?.contents).toBe("changed there");
  there.erase("b");
  // The lock is gone before the deletion is written, so the id must still count as the person's
  // own after that window has closed.
  await close?.();
  await there.pass();
  await expect.poll(() => store.has("b")).toBe(false);
  expect(toast()).toBeUndefined();
});

test("what somebody writes anew under the person's name is told, and can be changed back for everybody", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const eve = new TestReviewer("Ann Lee", "e", folder);
  const { store } = frontDrawing()!;
  store.add(square("a", "too narrow", "Ann Lee"));
  await workTogether();
  await see(eve, "a");
  // Five seconds ahead, so that this version is the later one for sure and not a change made at
  // the same time.
  eve.change("a", { contents: "fine", modifiedAt: Date.now() + 5000 });
  await eve.pass();
  await expect.poll(toast).toBe("Somebody changed a markup of yours.");
  expect(store.get("a")?.contents).toBe("fine");
  const { action } = appStore.get().toast!;
  if (action && "run" in action) action.run();
  await expect.poll(async () => [await eve.pass(), eve.sheet][1]).toBe("too narrow");
});

test("deletions are told beside what else there is to say, and can be undone also when another drawing was in front", async () => {
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  vi.stubGlobal("__quorvelSideFolder", { ...folder, stamp: undefined }); // looked at only when the person does something
  const bob = new TestReviewer("Bob", "b", folder);
  const { store } = frontDrawing()!;
  store.add(["a", "b"].map((id) => square(id, id, "Ann Lee")));
  await workTogether();
  await see(bob, "a");
  bob.erase("a");
  await bob.pass();
  // Without stamp the review finds nothing between calls. This call is the look that discovers the
  // deletion, so both sentences share one toast.
  await workTogether();
  expect(toast()).toBe("Everyone's markups are read again. Bob deleted a markup of yours.");
  expect(appStore.get().toast?.action).toMatchObject({ label: "Bring back", lasts: true });

  bob.erase("b");
  await bob.pass();
  await openBytes(PDF, "Other.pdf");
  await expect.poll(toast).toBe("Bob deleted a markup of yours.");
  await activate(viewerStore.get().tabs.tabs[0]!.id);
  await undo();
  // One undo takes back one deletion, the latest. "a" was deleted earlier and stays away.
  expect(store.all().map(({ id }) => id)).toEqual(["b"]);
});

test("when the folder is gone just as something changes, that is found later", async () => {
  // Just these four are replaced, so Date keeps running as usual.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "setTimeout", "clearTimeout"] });
  const folder = browserFolder(root);
  await folder.write(PLAN, "%PDF");
  const list = vi.fn(folder.list);
  vi.stubGlobal("__quorvelSideFolder", { ...folder, list });
  await workTogether();
  const bob = new TestReviewer("Bob", "b", folder);
  bob.draw("b", "from Bob");
  await bob.pass();
  // The next listing comes back empty, once, as if the folder were away. Were the change then
  // taken as seen, "b" would never arrive; each poll below moves the clock on by a second until a
  // later look finds it.
  list.mockResolvedValueOnce([]);
  const { store } = frontDrawing()!;
  await expect.poll(() => [vi.advanceTimersByTime(1000), store.has("b")][1]).toBe(true);
});
