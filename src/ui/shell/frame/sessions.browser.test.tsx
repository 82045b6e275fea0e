/*
 * Plays live sessions in the frame against a test server, from starting and joining to leaving and
 * bringing back late changes. The person at the screen is Ann, unless a test sets another profile;
 * further people and documents come in through the server's interface without a screen. Each test
 * gets a new server, whose state the tests also read and change directly. What the screen and the
 * stores show follows the server with a delay, so most expectations are repeated until they hold.
 */
import { setProfile, setSessionServer } from "@app/collab/hubSettings";
import { currentLiveClient, liveStore } from "@app/collab/session/client/liveStore";
import { outbox } from "@app/collab/session/outbox";
import { SessionServerApi } from "@app/collab/session/protocol/SessionServerApi";
import { payloadOf } from "@app/collab/session/shared-markups/localMarkups";
import { square, TestPerson } from "@app/collab/session/testPerson";
import { joinSession } from "@app/collab/session/view/joinSession";
import { playInPage } from "@app/collab/test-server/playInPage";
import { TestSessionServer } from "@app/collab/test-server/TestSessionServer";
import { deleteSelection, selectMarkups } from "@app/commands/markup-and-view/markups";
import { openBytes } from "@app/drawings/opening/openBytes";
import { appStore } from "@app/state/app-store/appStore";
import { comingDrawing } from "@app/state/comingDrawing";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { hubStore, navigateHub, openHubDialog } from "@app/state/hubStore";
import { showRightPanel } from "@app/state/sidePanels";
import { testForm } from "@quorvel/forms/fields/testForm";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { unzipSync } from "fflate";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

const SERVER = "http://sessions.example";
const [ANN, BOB] = ["ann@site.example", "bob@site.example"];
const PLAN = new Uint8Array(testForm({ price: { entries: "/FT /Tx" } }));
const api = new SessionServerApi(SERVER, { email: ANN, name: "Ann" });
let server: TestSessionServer;

beforeEach(async () => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(SERVER);
  setProfile({ name: "Ann", email: ANN });
  const leave = await showFrame();
  // The returned function runs after the test. The session is left while the frame is still there,
  // and the storage is emptied last, so that nothing written during the closing reaches the next
  // test.
  return async () => {
    currentLiveClient()?.leave(false);
    hubStore.set({ dialog: null, sessionPanel: false });
    navigateHub({ view: "viewer" });
    await leave();
    localStorage.clear();
  };
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const button = (name: string) => page.getByRole("button", { name, exact: true });
const toast = () => appStore.get().toast?.text;

/**
 * Starts a session with two drawings as a person would and returns its id. On the way it checks
 * that a wrong address in the invitation holds the start back.
 */
async function startInScreen(): Promise<string> {
  navigateHub({ view: "sessions" });
  await button("Start session").click();
  await expect.element(button("From this computer")).toBeVisible();
  const picker = document.querySelector<HTMLInputElement>("input[aria-label='Drawings from this computer']")!;
  // The two names differ only in case. They still count as the same name, so the second drawing
  // becomes "plan (2).PDF" and keeps its own spelling.
  const files = ["Plan.pdf", "plan.PDF"].map((name) => new File([PLAN], name, { type: "application/pdf" }));
  await userEvent.upload(picker, files);
  await userEvent.fill(page.getByRole("textbox", { name: "Invite" }), `${BOB}, nobody`);
  await button("Start").click();
  await expect.element(page.getByText("Not e-mail addresses: nobody")).toBeVisible();
  // One of the two addresses is good, yet no session was made: the invitation is taken as a whole
  // or not at all.
  expect(server.live.sessions.size).toBe(0);
  await userEvent.fill(page.getByRole("textbox", { name: "Invite" }), BOB);
  await button("Start").click();
  // An id of a document in the store, not just a session, shows that the first drawing has
  // arrived.
  await soon(() => expect(liveStore.get()?.docId).toBeTruthy());
  return liveStore.get()!.sessionId;
}

test("a session is started in its screen, others are let in, and all its drawings come home with their markups", async () => {
  const session = await startInScreen();
  const { documents, info } = liveStore.get()!.snapshot!;
  expect([info.name, documents.map(({ name }) => name)]).toEqual(["Plan", ["Plan.pdf", "plan (2).PDF"]]);

  // This person was not invited and so has to wait at the door. Changes are taken only after the
  // click on "Let in", which is why drawing waits for that.
  const guest = new TestPerson(SERVER, session, "cat@site.example", documents[0]!.id);
  await button("Let in").click();
  await soon(() => expect(guest.state.takesChanges).toBe(true));
  guest.draw("drawn by cat");
  await soon(() => expect(frontDrawing()!.store.get("drawn by cat")).toBeTruthy());
  guest.draw("to be deleted");
  await soon(() => expect(frontDrawing()!.store.get("to be deleted")).toBeTruthy());
  // The deletion goes the other way, from the screen to the guest, whereas the two markups came
  // from the guest.
  selectMarkups(["to be deleted"]);
  deleteSelection();
  await soon(() => expect(guest.drawing.store.has("to be deleted")).toBe(false));
  // Two more documents for the download: a third one of the same name, which becomes "plan
  // (3).pdf", and bytes that are no drawing, which have to come home all the same.
  await api.addDocument(session, "plan.pdf", PLAN);
  await api.addDocument(session, "broken", new TextEncoder().encode("no drawing"));

  const saved: Blob[] = [];
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockReturnValue();
  // push returns the new length, so the first address is "blob:1", the next "blob:2". The blobs
  // are kept for reading, and the mocked click keeps the browser from following such an address.
  vi.spyOn(URL, "createObjectURL").mockImplementation((blob) => `blob:${saved.push(blob as Blob)}`);
  await button("Session actions").click();
  await page.getByRole("menuitem", { name: "Download all drawings" }).click();
  await soon(() => expect(toast()).toBe("Downloaded 4 drawings with markups."));
  const files = unzipSync(new Uint8Array(await saved.at(-1)!.arrayBuffer()));
  expect(Object.keys(files)).toEqual(["Plan.pdf", "plan (2).PDF", "plan (3).pdf", "broken.pdf"]);
  // This decoding gives one character for each byte, so binary parts of the file cannot make it
  // fail. Only the first drawing got a square that was not deleted.
  const isMarkedUp = Object.values(files).map((file) => new TextDecoder("latin1").decode(file).includes("/Square"));
  expect(isMarkedUp).toEqual([true, false, false, false]);
  // The guest has a connection of its own, which leaving the session on the screen does not end.
  guest.connection.stop();
});

test("whoever starts a session with the drawing in front goes on in its copy, where they were", async () => {
  const own = (await openBytes(testDrawing(["", "", ""]), "Plan.pdf"))!;
  goTo(2);
  await soon(() => expect(appStore.get().page).toBe(2));
  // The markup makes the person's own drawing unsaved, which the message at the end has to
  // mention.
  own.store.add(square("mine"));
  openHubDialog("create-session");
  await button("The open drawing").click();
  await button("Start").click();
  await soon(() => expect(liveStore.get()?.docId).toBeTruthy());
  // The drawing in front is another object with the same name, and it stands at page 2 like the
  // one it was made from.
  expect([frontDrawing() === own, frontDrawing()!.name, appStore.get().page]).toEqual([false, "Plan.pdf", 2]);
  const mark = (name: string) => page.getByRole("tab", { name }).getByLabelText("In the live session");
  // The tab shows "Plan.pdf (2)" although the drawing's name is still "Plan.pdf": the number only
  // tells the two tabs apart. Just one of them may carry the mark.
  await expect.element(mark("Plan.pdf (2)")).toBeVisible();
  expect(page.getByLabelText("In the live session").all()).toHaveLength(1);
  appStore.set({ toast: null }); // the code of the session was told first
  await soon(() =>
    expect(toast()).toBe(
      "Go on here: this Plan.pdf is the session's. Your own stays in its tab, with its unsaved changes.",
    ),
  );
});

test("the panel of the session and those at the right take each other's place", async () => {
  await startInScreen();
  const dock = page.getByRole("complementary", { name: "Session" });
  await expect.element(dock).toBeVisible();
  // Checked in both directions: a panel at the right closes the dock, and opening the dock empties
  // the right side in the store.
  showRightPanel("search");
  await expect.element(dock).not.toBeInTheDocument();
  await page.getByTitle("Session panel").click();
  await expect.element(dock).toBeVisible();
  expect(appStore.get().panels.right).toBeNull();
});

test("a drawing belongs to its session until the person leaves that", async () => {
  await startInScreen();
  const { docId } = liveStore.get()!;
  await soon(() => expect(hubStore.get().open).toEqual({ kind: "session", id: docId, name: "Plan.pdf" }));
  currentLiveClient()!.leave();
  // Read without waiting, so leaving has to cut the tie at once. The drawing itself stays in
  // front.
  expect([hubStore.get().open, frontDrawing()!.name]).toEqual([null, "Plan.pdf"]);
});

test("whoever joins on a slow line is told what comes and from whom, and can give up", async () => {
  const { id } = await api.create({ name: "Site meeting", invite: [], restricted: false });
  await api.addDocument(id, "Plan.pdf", PLAN);
  // Bound before the spy replaces the method. Calling server.answer from within the mock would end
  // up in the mock again.
  const answer = server.answer.bind(server);
  const held: (() => void)[] = [];
  vi.spyOn(server, "answer").mockImplementation(async (request) => {
    // Holds back only the bytes of a single document. Longer paths and other methods are answered
    // at once, so that the names of the session and its drawing can be shown while the drawing is
    // still under way.
    const isDrawing = request.method === "GET" && /\/documents\/[^/]+$/.test(request.url);
    if (isDrawing) await new Promise<void>((resolve) => held.push(resolve));
    return answer(request);
  });
  setProfile({ name: "Bob", email: BOB });
  // Not awaited, because it cannot finish while the document is held. The title is expected right
  // after the call.
  void joinSession(id);
  expect(comingDrawing.get().coming?.title).toBe("Joining the session");
  await expect.element(page.getByText("Plan.pdf is coming")).toBeVisible();
  await expect.element(page.getByText(`From Ann's session "Site meeting"`)).toBeVisible();
  await button("Cancel").click();
  await expect.element(page.getByRole("heading", { name: "Open a drawing" })).toBeVisible();
  // Releases the request that was given up. It also empties the list, so the one entry expected
  // after the next click can only be the new request.
  held.pop()!();
  await button("Plan.pdf").click();
  await soon(() => expect(held).toHaveLength(1));
  held.pop()!();
  await soon(() => expect(frontDrawing()?.name).toBe("Plan.pdf"));
  expect(page.getByText("Plan.pdf is coming").query()).toBeNull();
});

test("what was drawn without a connection, and came too late, is brought back", async () => {
  const { id } = await api.create({ name: "Level 2", invite: [], restricted: true });
  const { id: docId } = (await api.addDocument(id, "plan.pdf", PLAN))!;
  // Finished on the server directly, after the document was added, so that any later change comes
  // too late.
  Object.assign(server.live.sessions.get(id)!.info, { state: "finished" });
  const payload = payloadOf(square("late"));
  const op = { type: "put", docId, id: "late", page: 1, parentId: null, payload, baseRev: 0 } as const;
  // Puts the change where it would wait without a connection, under Ann's id, without drawing it
  // on the screen.
  await outbox().add(id, api.personId, { rid: "late-1", op, next: null });

  navigateHub({ view: "sessions" });
  await expect.element(page.getByText("Level 2: 1 change of yours never reached it.")).toBeVisible();
  await button("Open in a copy").click();
  await soon(() => expect(toast()).toBe("Your changes are in a copy of your own. Save it to keep them."));
  const copy = frontDrawing()!;
  await soon(() => expect([copy.store.get("late")?.type, isUnsaved(copy)]).toEqual(["square", true]));

  navigateHub({ view: "sessions" });
  await button("Discard").click();
  // The change is still counted after it was opened in a copy and after one click on "Discard".
  // Only the second click removes it, and then the session is gone from the map as well.
  expect((await outbox().left(api.personId)).get(id)).toBe(1);
  await button("Discard").click();
  await soon(async () => expect((await outbox().left(api.personId)).size).toBe(0));
});
