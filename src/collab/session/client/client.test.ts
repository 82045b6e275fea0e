/*
 * Plays one live session in a single page: Ann's real client, which owns the session, against a
 * session server inside the page, with Bob as a second person whose `sheet` shows what reached
 * him. Before each test there is a new session with the one document `plan.pdf`, Ann connected and
 * no drawing open yet. The clock is fake, so a test acts, calls `settle` to let messages and
 * timers through, and then compares Ann's drawing, the live store and Bob's sheet. Some tests
 * start a second client in Ann's place, so the current one is looked up through `client()` rather
 * than kept. The tests of reconnecting and of alert sentences use the connection and `alertText`
 * directly.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { saveState } from "@app/drawings/save-state/saveState";
import { activate, installTabs } from "@app/drawings/tabs/drawingTabs";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { Typing } from "@app/state/drawing/typing";
import { engineInFront, setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import { setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { wait } from "@quorvel/core/events/wait";
import { withGroupParent } from "@quorvel/tools/selection/markupSelection";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { register, signOut } from "../../server-sign-in/signingIn";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { outbox } from "../outbox";
import { SessionServerApi } from "../protocol/SessionServerApi";
import { payloadOf } from "../shared-markups/localMarkups";
import { square, TestPerson } from "../testPerson";
import { LiveSessionClient } from "./LiveSessionClient";
import { currentLiveClient, liveStore } from "./liveStore";
import { alertText } from "./markupAlerts";
import { SessionConnection } from "./SessionConnection";

const SERVER = "http://sessions.example";
const [ANN, BOB] = ["ann@site.example", "bob@site.example"];
const PDF = new TextEncoder().encode("%PDF-1.7");
/**
 * Moves the fake clock and lets the promises run that timers set off on the way. Without it,
 * anything that waits for a timer stands still.
 */
const settle = (milliseconds = 1000) => vi.advanceTimersByTimeAsync(milliseconds);

let server: TestSessionServer;
let session: string;
let docId: string;
let bob: TestPerson;
let uninstallTabs: () => void;

beforeEach(async () => {
  // Comes first, so that the timers of the server, the client and Bob are all set on the fake
  // clock.
  vi.useFakeTimers();
  const plain = fakeAdapter();
  const open: typeof plain.open = async (...request) => {
    const drawing = await plain.open(...request);
    // `SharedSheets` counts along with `drawing.changes` and calls a drawing saved only while both
    // numbers agree. So this counts what it counts: changes of any origin but "import".
    drawing.store.events.on("change", ({ origin }) => origin !== "import" && noteChange(drawing));
    // While a drawing's markups are "unread", `SharedSheets.send` returns at once and nothing
    // would ever reach Bob.
    drawing.ownMarkups = "read";
    return drawing;
  };
  setCurrentAdapter(fakeAdapter({ open }));
  uninstallTabs = installTabs();
  server = new TestSessionServer();
  playInPage(server, SERVER);
  const api = new SessionServerApi(SERVER, { email: ANN, name: "Ann" });
  ({ id: session } = await api.create({ name: "Level 2: walls", invite: [BOB], restricted: true }));
  docId = (await api.addDocument(session, "plan.pdf", PDF))!.id;
  bob = new TestPerson(SERVER, session, BOB, docId);
  LiveSessionClient.start(api, session);
  await settle();
});
afterEach(async () => {
  // The client may be gone already, as after signing out. Both connections end while the clock is
  // still fake, so that the timers they clear are the ones they set.
  currentLiveClient()?.leave(false);
  bob.connection.stop();
  await inTurn((turn) => fakeAdapter().leaveDrawing(turn));
  viewerStore.set({ tabs: { tabs: [], active: null } });
  uninstallTabs();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Looked up at each call, since `LiveSessionClient.start` and leaving change what is current
 * within a test.
 */
const client = () => currentLiveClient()!;
const view = () => liveStore.get()!;
/**
 * Sorted, so that the stacking order doesn't matter to a comparison. An id can hold a space: "page
 * gone" is one markup.
 */
const ids = (drawing: Drawing) =>
  drawing.store
    .all()
    .map(({ id }) => id)
    .sort()
    .join(" ");
async function openPlan(): Promise<Drawing> {
  await client().openDocument(docId);
  await settle();
  return frontDrawing()!;
}

test("a drawing of the session shows what everybody draws, and which of it is new", async () => {
  bob.draw("b");
  // Only the first request for the document is slow. The second opening comes while it is under
  // way and must not make a second tab. `openPlan` moves the clock after its own call has
  // returned, so that call can't wait for the slow answer.
  const slowAnswer = wait(500).then(() => PDF);
  vi.spyOn(client().server, "document").mockReturnValueOnce(slowAnswer);
  const asked = client().openDocument(docId);
  const plan = await openPlan();
  await asked;
  expect(viewerStore.get().tabs.tabs).toHaveLength(1);
  expect([view().status, view().docId, ids(plan), view().unread]).toEqual(["open", docId, "b", ["b"]]);
  plan.store.add(square("a"));
  // Unsaved from the moment of drawing until the server has answered: after `settle` nothing is
  // pending and the drawing counts as saved.
  expect(isUnsaved(plan)).toBe(true);
  await settle();
  expect([bob.sheet, isUnsaved(plan), view().pending]).toEqual(["a b", false, 0]);

  bob.draw("c");
  await settle();
  expect(appStore.get().toast?.text).toBe(`${BOB} added a markup on page 1.`);
  // An id that isn't unread, as "gone", does no harm. Of "b" and "c", "c" is left, so the document
  // counts 1.
  client().markRead(["b", "gone"]);
  expect([view().unread, view().unreadByDoc]).toEqual([["c"], { [docId]: 1 }]);
  // A change to a markup that was read already makes it unread again.
  bob.draw("b", "changed");
  await settle();
  expect(view().unread).toEqual(["b", "c"]);
  client().markAllRead();
  expect(view().unread).toEqual([]);
  // "d" is grouped under "b", so reading "b" below takes "d" off the list as well.
  bob.drawing.store.put([withGroupParent(square("d"), "b")]);
  bob.send();
  await settle();
  expect(view().unread).toEqual(["d"]);
  client().markRead(["b"]);
  expect(view().unread).toEqual([]);
  await expect(client().openDocument("gone")).rejects.toThrow("That document is no longer in the session.");
});

test("a markup that nobody can read is no news, and keeps nothing else back", async () => {
  const plan = await openPlan();
  appStore.set({ toast: null });
  // The payload breaks off within its first tag. It goes out through the bare connection because
  // `bob.draw` would write one that can be read.
  const op = { type: "put", docId, id: "x", page: 1, parentId: null, payload: "<xfdf", baseRev: 0 } as const;
  bob.connection.send({ t: "op", rid: "x", op });
  await settle(2000);
  // The document's count is there and 0: the markup isn't listed, and isn't counted either.
  expect([appStore.get().toast, view().unread, view().unreadByDoc]).toEqual([null, [], { [docId]: 0 }]);
  bob.draw("b");
  await settle();
  expect([ids(plan), view().unread]).toEqual(["b", ["b"]]);
});

test("the owner can delete what somebody drew who is removed, in all drawings", async () => {
  const add = (name: string) => client().server.addDocument(session, name, PDF);
  // Three cases: "plan.pdf" is in front, "roof.pdf" is open behind it, and "attic.pdf" is never
  // opened here.
  const [behind, closed] = [await add("roof.pdf"), await add("attic.pdf")];
  await settle();
  await client().openDocument(behind!.id);
  const roof = frontDrawing()!;
  const plan = await openPlan();
  plan.store.add(square("a"));
  for (const id of ["b", "c"]) bob.draw(id);
  const drawn = { page: 1, parentId: null, payload: payloadOf(square("d")) };
  // Both documents get a markup with the id "d". The server keeps markups by document and id, so
  // these are two.
  for (const { id } of [behind!, closed!]) bob.state.syncLocal(id, [{ ...drawn, id: "d" }]);
  await settle();
  client().remove(BOB);
  const { text, action } = appStore.get().toast!;
  expect(text).toBe(`${BOB} was removed. What they drew stays.`);
  await settle();
  expect(view().snapshot?.attendees.find(({ id }) => id === BOB)?.status).toBe("gone");
  if (action && "run" in action) action.run();
  await settle();
  // The server keeps deleted markups and marks them, so they have to be left out before counting.
  // Of all three documents just Ann's "a" remains.
  const left = [...server.live.sessions.get(session)!.markups.values()].filter(({ deleted }) => !deleted);
  expect([ids(plan), left.map(({ id }) => id)]).toEqual(["a", ["a"]]);
  // A drawing behind takes in what happened once it is in front again, so it is looked at only
  // after that.
  await activate(roof.id);
  expect(ids(roof)).toBe("");
});

test("a person is told what somebody with full control deletes of theirs, and can bring it back", async () => {
  vi.stubGlobal("window", new EventTarget());
  const plan = await openPlan();
  // Without full control Bob couldn't delete what Ann drew.
  client().setPermissions(BOB, ["markup", "fullControl"]);
  plan.store.put([square("a", "wall"), square("b", "door")]);
  await settle();
  // Two deletions in a row make one toast with the number 2, and its action brings both back.
  for (const id of ["a", "b"]) bob.erase(id);
  await settle(1000);
  const { text, action } = appStore.get().toast!;
  expect([ids(plan), text]).toEqual(["", `${BOB} deleted 2 markups of yours.`]);
  if (action && "run" in action) action.run();
  await settle();
  expect([ids(plan), bob.sheet]).toEqual(["a b", "a:wall b:door"]);
  bob.erase("a");
  await settle(1000);
  // This time the page's own undo brings the markup back instead of the toast's action, and Bob
  // gets it again with its contents.
  await undo();
  await settle();
  expect([ids(plan), bob.sheet]).toEqual(["a b", "a:wall b:door"]);
});

test("the owner is asked once whether somebody is the author of what came with the drawing", async () => {
  const plan = await openPlan();
  const comment = (contents: string) => ({ ...square("old", contents), author: "Cy" });
  plan.store.put([comment("")]); // as the owner's page has offered it
  await settle();
  bob.author = "Cy";
  bob.drawing.store.put([comment("1")]);
  bob.send();
  await settle();
  const { text, action } = appStore.get().toast!;
  expect(text).toBe(`${BOB} (${BOB}) asks to change markups by "Cy" that came with the drawing.`);
  // Until the owner has answered, Bob's change is neither in the drawing nor among the unread.
  expect([plan.store.get("old")?.contents, view().unread]).toEqual(["", []]);
  if (action && "run" in action) action.run();
  await settle();
  // The answer holds for later changes, too: "2" arrives without another claim, and Bob gets no
  // notice.
  bob.drawing.store.put([comment("2")]);
  bob.send();
  await settle();
  expect([plan.store.get("old")?.contents, client().claims, bob.notices]).toEqual(["2", [], []]);
});

test("a drawing that was left at once gets its Revit views when it comes back", async () => {
  const documents = server.live.sessions.get(session)!.documents;
  const stored = documents.get(docId)!;
  // Put straight into the server's records, so no client is told of it. The client that is started
  // next reads the document with its `revit` entry.
  documents.set(docId, { ...stored, document: { ...stored.document, revit: {} } });
  LiveSessionClient.start(client().server, session);
  await settle();
  const pages = [{ pageIndex: 0, viewports: [{ pageRect: [0, 0, 9, 9], scale: 50 }] }];
  vi.spyOn(client().server, "revitMap").mockResolvedValue({ pages });
  const given: (string | undefined)[] = [];
  // Takes 100 ms and notes the drawing only if the same one is still in front by then, so an
  // import that was cut short leaves no trace in `given`.
  vi.spyOn(engineInFront(), "importXfdf").mockImplementation(async () => {
    const front = frontDrawing();
    await wait(100);
    if (frontDrawing() === front) given.push(front?.name);
    return 0;
  });
  const opening = client().openDocument(docId);
  // Less than the 100 ms of the import: the other drawing comes to the front before the views
  // could be given.
  await settle(50);
  const plan = frontDrawing()!;
  await openBytes(PDF, "own.pdf");
  await settle();
  await opening;
  expect(given).toEqual([]);
  await activate(plan.id);
  await settle();
  expect(given).toEqual(["plan.pdf"]);
});

test("other tabs have nothing to do with the session, and its drawing catches up when it returns", async () => {
  const plan = await openPlan();
  plan.store.add([square("a"), square("page gone")]);
  await settle();
  // No `settle` follows before the other tab opens: what was drawn last has to go out although the
  // drawing leaves the front.
  plan.store.add(square("last moment"));
  const own = (await openBytes(PDF, "own.pdf"))!;
  own.store.add(square("private"));
  bob.draw("b");
  await settle();
  // Bob has the "last moment" markup, but his "b" isn't in the drawing yet, as that is behind.
  // "private" is nowhere but in its own drawing.
  expect([view().docId, bob.sheet, ids(plan)]).toEqual([null, "a b last moment page gone", "a last moment page gone"]);
  expect([liveSessionHooks.savingOf?.(own), liveSessionHooks.savingOf?.(plan)?.status]).toEqual([null, "open"]);

  await client().openDocument(docId);
  await settle();
  expect([frontDrawing() === plan, viewerStore.get().tabs.tabs.length]).toEqual([true, 2]);
  // A page goes, here alone, and takes its markups along.
  plan.store.remove("page gone", { origin: "import" });
  plan.store.add(square("z"));
  await settle();
  // What is removed with the origin "import" isn't noted as deleted by the person. So "page gone"
  // is missing here while Bob keeps it.
  expect([ids(plan), bob.sheet]).toEqual(["a b last moment z", "a b last moment page gone z"]);
});

test("whoever adds a column during a session is told that the others don't get it", async () => {
  await openPlan();
  setColumnDefs({ ...EMPTY_COLUMN_STORE, columns: [{ id: "c", name: "Rule", type: "text" }] });
  expect(appStore.get().toast?.text).toMatch(/^Only you see the columns/);
  appStore.set({ toast: null });
  // The columns change a second time, and the toast stays away: the drawing's `SharedSheets`
  // remembers that it has told.
  setColumnDefs(EMPTY_COLUMN_STORE);
  expect(appStore.get().toast).toBeNull();
});

test("others hear of a comment once it is typed, and only then it counts as kept by the session", async () => {
  const plan = await openPlan();
  plan.store.add(square("a"));
  await settle();
  const typing = new Typing(plan, "a");
  const kept = vi.spyOn(outbox(), "add").mockResolvedValue(true);
  // Typed twice, yet the outbox gets one entry below, with the contents as they stand at the end:
  // "Door".
  for (const contents of ["D", "Door"]) typing.typed((markup) => updateAnnotation(markup, { contents }));
  await settle();
  expect([bob.sheet, isUnsaved(plan)]).toEqual(["a", true]);
  // For the next visit, should the page crash.
  expect(kept.mock.calls).toMatchObject([[session, ANN, { op: { id: "a", payload: expect.stringMatching("Door") } }]]);
  kept.mockRestore();
  typing.end(() => plan.store.update("a", { contents: "Door" }));
  await settle();
  expect(isUnsaved(plan)).toBe(false);
});

test("hidden markups stay with the person, also through a crash, and reach the others once they are shown", async () => {
  const layers = [{ name: "Internal", visible: false, locked: false }];
  const onLayer = (id: string) => ({ ...square(id), data: { layer: "Internal" } });
  // Bob's markup names the layer that Ann hides. It is shared already, so its being hidden here
  // doesn't take it from anybody.
  bob.drawing.store.add(onLayer("b"));
  bob.send();
  const plan = await openPlan();
  appStore.set({ layers });
  const kept = vi.spyOn(outbox(), "add").mockResolvedValue(true);
  plan.store.add([onLayer("note"), { ...onLayer("answer"), inReplyTo: "b", replyType: "reply" }]);
  await settle();
  expect(bob.sheet).toBe("answer b"); // whoever has the markup gets the answer
  const change = kept.mock.calls.map(([, , one]) => one).find(({ op }) => op.id === "note")!;
  kept.mockRestore();

  appStore.set({ layers: [] });
  // Stands for the visit after a crash: the outbox hands back what was kept for "note", under
  // another `rid`, to a client that starts anew.
  vi.spyOn(outbox(), "pending").mockResolvedValueOnce([{ ...change, rid: "former-1" }]);
  LiveSessionClient.start(client().server, session);
  await settle();
  const again = await openPlan();
  await settle();
  // The layers were emptied before, so a hidden one has to come from laying the markup back. Its
  // name is read rather than assumed.
  const hidden = appStore.get().layers.find(({ visible }) => !visible)?.name;
  expect([ids(again), again.store.get("note")?.data.layer, bob.sheet]).toEqual(["answer b note", hidden, "answer b"]);
  // With no layer left that hides it, "note" is shown, and the next `send` gives it to Bob.
  appStore.set({ layers: [] });
  await settle();
  expect(bob.sheet).toBe("answer b note");
});

test("a hidden markup can be reviewed, and the others get the review state with it", async () => {
  const plan = await openPlan();
  appStore.set({ layers: [{ name: "Internal", visible: false, locked: false }], author: "Ann", toast: null });
  const data = { layer: "Internal" };
  plan.store.add({ ...square("note"), data });
  await settle();
  const history = [{ status: "accepted", author: "Ann", date: "2026-05-01T09:00:00Z" }];
  plan.store.update("note", { data: { ...data, "review.status": "accepted", "review.history": history } });
  await settle();
  // While the markup is withheld, its review state stays here as well, and Ann isn't bothered with
  // a message.
  expect([appStore.get().toast, bob.sheet]).toEqual([null, ""]);
  appStore.set({ layers: [] });
  await settle();
  const { markups } = server.live.sessions.get(session)!;
  // One entry, not two: the state that was chosen while the markup was hidden is sent once, along
  // with it.
  expect(markups.get(`${docId}/note`)?.statuses.map(({ value }) => value)).toEqual(["Accepted"]);
});

test("whoever leaves keeps an own copy where the session allows copies, and only there", async () => {
  const plan = await openPlan();
  plan.store.add(square("a"));
  await settle();
  // During the session there is no draft, since the server keeps the drawing. Leaving turns this
  // round: one draft, and unsaved.
  expect([plan.drafts.length, isUnsaved(plan)]).toEqual([0, false]);
  client().leave();
  await settle(0);
  expect(appStore.get().toast?.text).toBe("You left the session. The drawing stays open here as your own copy.");
  expect([plan.drafts.length, isUnsaved(plan), liveStore.get()]).toEqual([1, true, null]);
  expect(saveState.get().target).toBe("browser");

  const guest = new SessionServerApi(SERVER, { email: "cat@site.example", name: "Cat" });
  LiveSessionClient.start(guest, session);
  await settle();
  expect(view().status).toBe("waiting");
  // Ann's client has left, so a bare connection says hello in her name to admit the guest. The
  // callback may use `owner` because it runs after `start`, when the constant is set.
  const owner = new SessionConnection(SERVER, {
    opened: () => owner.send({ t: "hello", v: 1, session, email: ANN, name: "Ann" }),
    heard: () => {},
    lost: () => {},
  });
  owner.start();
  await settle();
  owner.send({ t: "admit", email: "cat@site.example", allow: true });
  owner.send({ t: "permissions", email: "cat@site.example", permissions: ["markup"] });
  await settle();
  const copy = await openPlan();
  expect([ids(copy), sessionAllows("saveCopy")]).toEqual(["a", false]);
  // What is allowed goes by the drawing in front: Ann's former one is an own copy by now, while
  // the guest's still belongs to the session.
  await activate(plan.id);
  expect(sessionAllows("saveCopy")).toBe(true);
  client().leave();
  await activate(copy.id);
  expect([sessionAllows("saveCopy"), appStore.get().toast?.text]).toEqual([false, "You left the session."]);
  owner.stop();
});

test("what is drawn when the session has finished is the person's own to keep", async () => {
  const plan = await openPlan();
  plan.store.add(square("a"));
  await settle();
  client().finish();
  await settle();
  plan.store.add(square("late"));
  await settle();
  expect([view().status, view().endedReason, bob.sheet]).toEqual(["ended", "finished", "a"]);
  // "late" came after the end, so Bob doesn't have it; the drawing has become the person's own,
  // with a draft.
  expect([ids(plan), isUnsaved(plan), plan.drafts.length]).toEqual(["a late", true, 1]);
  client().rename("Too late");
  expect(appStore.get().toast?.text).toBe("Not connected to the session; try again in a moment.");
});

test("what is written when the session has ended isn't lost where its drawings can't be kept", async () => {
  // Takes the place of Ann's client. Ann goes on as a `TestPerson`, who lets Cat in with "markup"
  // alone, so that no own copy may be kept.
  LiveSessionClient.start(new SessionServerApi(SERVER, { email: "cat@site.example", name: "Cat" }), session);
  const ann = new TestPerson(SERVER, session, ANN, docId);
  await settle();
  ann.connection.send({ t: "admit", email: "cat@site.example", allow: true });
  ann.connection.send({ t: "permissions", email: "cat@site.example", permissions: ["markup"] });
  await settle();
  const plan = await openPlan();
  const kept = vi.spyOn(outbox(), "add").mockResolvedValue(true);
  ann.connection.send({ t: "finish" });
  await settle();
  plan.store.add(square("note", "the last words"));
  await settle();
  expect([view().status, isUnsaved(plan)]).toEqual(["ended", true]);
  // With no draft to hold it, the late markup goes to the outbox under Cat's address, and the
  // drawing stays unsaved.
  expect(kept.mock.calls).toMatchObject([[session, "cat@site.example", { op: { id: "note", docId } }]]);
  ann.connection.stop();
});

test("the connection is tried again, less and less often, and at once when the browser is back", async () => {
  vi.stubGlobal("navigator", { onLine: true });
  const page = new EventTarget();
  // Bound to `page`, as the connection calls these on `globalThis`, and an `EventTarget` method
  // needs its own target.
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  vi.stubGlobal("removeEventListener", page.removeEventListener.bind(page));
  const tries: number[] = [];
  const start = Date.now();
  class DeadSocket {
    onclose: (() => void) | null = null;
    constructor() {
      tries.push(Date.now() - start);
      // Closes after the constructor has returned, when `onclose` is set. It never opens, so the
      // count of attempts isn't reset and the pauses grow.
      queueMicrotask(() => this.onclose?.());
    }
    close(): void {}
  }
  vi.stubGlobal("WebSocket", DeadSocket);
  const connection = new SessionConnection(SERVER, { opened() {}, heard() {}, lost() {} });
  connection.start();
  await settle(28_500);
  // The pauses of 1, 2, 5, 10 and again 10 seconds add up to these times. The next try would come
  // at 38,000, after the 28,500 that have passed.
  expect(tries).toEqual([0, 1000, 3000, 8000, 18_000, 28_000]);
  // Set before the event, because the connection reads `onLine` when it hears of it. Each 20
  // seconds it looks again and makes no socket, so the number stays at 6.
  vi.stubGlobal("navigator", { onLine: false });
  page.dispatchEvent(new Event("offline"));
  await settle(60_000);
  expect(tries).toHaveLength(6);
  vi.stubGlobal("navigator", { onLine: true });
  page.dispatchEvent(new Event("online"));
  // No `settle` in between: the new try is made within the event itself.
  expect(tries).toHaveLength(7);
  connection.stop();
  await settle(60_000);
  expect(tries).toHaveLength(7);
});

test("what others did within a moment is told in one sentence", () => {
  const names = {
    person: (id: string) => id,
    // A drawing without a name is told as "another drawing".
    drawing: (id: string) => (id === "x" ? undefined : `${id}.pdf`),
    docInFront: () => "plan",
  };
  const by = (person: string, more = {}) => ({ by: person, docId: "plan", page: 2, isReply: false, ...more });
  expect(
    [
      [by("Ann")],
      [by("Ann", { docId: "roof", isReply: true })],
      [by("Ann", { docId: "x" })],
      [by("Ann"), by("Bob"), by("Ann")],
      [by("Ann"), by("Bob"), by("Cat")],
    ].map((markups) => alertText(markups, names)),
  ).toEqual([
    "Ann added a markup on page 2.",
    "Ann replied on roof.pdf, page 2.",
    "Ann added a markup on another drawing, page 2.",
    "Ann and Bob added 3 markups.",
    "Ann and 2 others added 3 markups.",
  ]);
});

test("signing out leaves the session: whoever comes next can't draw in the person's name", async () => {
  await register(SERVER, ANN, "Ann", "correct horse");
  LiveSessionClient.start(client().server, session);
  await settle();
  const plan = await openPlan();
  await signOut(SERVER);
  // Both are gone as soon as signing out is done, before the clock moves. What is drawn afterwards
  // has no session to go to.
  expect([currentLiveClient(), liveStore.get()]).toEqual([null, null]);
  plan.store.add(square("a"));
  await settle();
  expect(bob.sheet).toBe("");
});
