/*
 * Plays sessions of two or three simulated people against a session server that runs inside the
 * test, all on a fake clock. A person's page changes its own drawing store and sends; settle then
 * moves the clock on, so that messages, answers and reconnections take place, and the sheets are
 * compared with one another and with what the server holds. The server, the session and the
 * drawing are made anew before each test, and whoever joins is put into a shared list so that
 * their connection can be stopped afterwards. A change that is to meet a connected page needs a
 * settle between joining and drawing; tests leave it out where they want two things to cross.
 */
import { DEFAULT_LEGEND_SETTINGS, writeLegendSettings } from "@app/markuplist/legend/legendSettings";
import { Typing } from "@app/state/drawing/typing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { LEGEND_TABLE_KEY, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import {
  createAnnotation,
  type MarkupPatch,
  updateAnnotation,
} from "@quorvel/annotations/model/operations/createAndUpdate";
import { readReviewStatus } from "@quorvel/annotations/model/reviewData";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { playInPage } from "../test-server/playInPage";
import { TestSessionServer } from "../test-server/TestSessionServer";
import { SessionServerApi } from "./protocol/SessionServerApi";
import type { PermissionId } from "./protocol/sessionRecords";
import { ChangeRequests, isChangeRequest } from "./shared-markups/ChangeRequests";
import { dice, type memoryStorage, square, TestPerson } from "./testPerson";

const SERVER = "http://sessions.example";
const [ANN, BOB] = ["ann@site.example", "bob@site.example"];
const PDF = new TextEncoder().encode("%PDF-1.7");

/**
 * beforeEach gives the first three new values for each test. The list of people is filled by join
 * and emptied by afterEach, so a TestPerson made without join would keep its connection running
 * into the next test.
 */
let server: TestSessionServer;
let session: string;
let docId: string;
let people: TestPerson[] = [];

// The fake clock has to come first, so that timers which the server and the pages set are under
// the control of settle. Ann creates the session and is thereby its owner. Only Bob is invited and
// the session is restricted, which is why a third person has to be admitted before their changes
// count.
beforeEach(async () => {
  vi.useFakeTimers();
  setCurrentAdapter(fakeAdapter());
  server = new TestSessionServer();
  playInPage(server, SERVER);
  // The address has two slashes at its end here, while the pages get it without any. Both have to
  // lead to the same server, or the people would find no session.
  const api = new SessionServerApi(`${SERVER}//`, { email: ANN, name: "Ann" });
  ({ id: session } = await api.create({ name: "Review", invite: [BOB], restricted: true }));
  docId = (await api.addDocument(session, "plan #1.pdf", PDF))!.id;
});
// The connections are stopped while the fake clock and the stubbed globals are still in place. The
// other way round, a connection that is being stopped would meet the real ones.
afterEach(() => {
  for (const { connection } of people) connection.stop();
  people = [];
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The optional values are a browser's kept storage and the markups that the drawing's file brings
 * along. Handing over the storage of an earlier person plays the same browser coming back;
 * undefined leaves the choice to TestPerson. Nothing is awaited here, so a caller has to settle
 * before the person is in the session.
 */
function join(email: string, ...more: [ReturnType<typeof memoryStorage>?, ReturnType<typeof square>[]?]): TestPerson {
  const person = new TestPerson(SERVER, session, email, docId, ...more);
  people.push(person);
  return person;
}
/** The changes that the person's page sends take a while. */
function slow({ connection }: TestPerson): void {
  // The original is taken before the spy replaces it; calling connection.send inside the mock
  // would call the mock again. Messages of type op leave 50 ms late, in their order among
  // themselves, but other messages can overtake them. The comparison with undefined gives true, so
  // the page is told at once that its message went out.
  const send = connection.send.bind(connection);
  vi.spyOn(connection, "send").mockImplementation((message) =>
    message.t === "op" ? setTimeout(() => send(message), 50) !== undefined : send(message),
  );
}
const answer = (id: string, inReplyTo: string) => ({ ...square(id), inReplyTo, replyType: "reply" as const });
/**
 * Moves the fake clock and lets promises run in between. The default of 100 ms leaves room for a
 * change that slow holds back for 50 ms, but it is short of the time that a cut connection takes
 * to return, so tests with a cut pass thousands.
 */
const settle = (milliseconds = 100) => vi.advanceTimersByTimeAsync(milliseconds);
/**
 * Ids only, sorted and without contents, whereas a person's sheet also shows the text, as in
 * "a:wall b". Requests for changes are stored among the same markups, so a result with nothing but
 * drawn ids also proves that no request is left over.
 */
const onServer = () =>
  [...server.live.sessions.get(session)!.markups.values()]
    .filter(({ deleted }) => !deleted)
    .map(({ id }) => id)
    .sort()
    .join(" ");

test("two people see what the other draws, changes and deletes", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a", "wall");
  bob.draw("b");
  await settle();
  expect([ann.sheet, bob.sheet]).toEqual(["a:wall b", "a:wall b"]);
  // Three changes of one markup leave before the first is answered. The later ones must neither
  // count as conflicts with the person's own earlier ones nor be lost: both sheets have to end
  // with "3".
  for (const text of ["1", "2", "3"]) bob.draw("b", text); // faster than the server answers
  ann.erase("a");
  await settle();
  expect([ann.sheet, bob.sheet, onServer()]).toEqual(["b:3", "b:3", "b"]);
  ann.draw("a", "undone");
  await settle();
  expect([ann.sheet, bob.sheet]).toEqual(["a:undone b:3", "a:undone b:3"]);
  ann.erase("a");
  await settle();
  // Both start from the same version of "b" and Bob's change is sent first. Ann's then rests on an
  // outdated version, so it gives way although she owns the session: her page shows "b:4" and
  // tells her, and Bob hears nothing.
  bob.draw("b", "4");
  ann.draw("b", "door"); // the owner may change it, too
  await settle();
  expect([ann.sheet, bob.sheet]).toEqual(["b:4", "b:4"]);
  expect([ann.notices, bob.notices]).toEqual([["Someone changed that markup first. Their version is shown."], []]);
  // Changes that were refused must not linger either: an entry left in pending or in the kept
  // storage would be sent again on the next visit.
  expect([ann.state.changes.pending, ann.kept.entries.size, bob.kept.entries.size]).toEqual([0, 0, 0]);
});

test("a thousand markups that come at once change the sheet a few times", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  const changed = vi.fn();
  bob.drawing.store.events.on("change", changed);
  // One put and one send carry all thousand. On Bob's side the store may report fewer than ten
  // changes for them, so his page has to take in what arrives in batches; one event for each
  // markup would make 1000.
  ann.drawing.store.put(Array.from({ length: 1000 }, (_, place) => square(`m${place}`)));
  ann.send();
  await settle();
  expect(bob.drawing.store.size).toBe(1000);
  expect(changed.mock.calls.length).toBeLessThan(10);
});

test("the markups of the file are everybody's, once", async () => {
  // A function rather than a constant, so that each page gets objects of its own, as if it had
  // read the file itself.
  const file = () => [square("f", "note"), square("g")];
  const [ann, bob] = [join(ANN, undefined, file()), join(BOB, undefined, file())];
  await settle();
  ann.erase("f");
  await settle();
  // This page still finds "f" in its file, after Ann has deleted it in the session. The deletion
  // has to outweigh the file, or each newcomer would bring deleted markups back.
  const late = join(BOB, undefined, file());
  await settle();
  expect([ann.sheet, bob.sheet, late.sheet]).toEqual(["g", "g", "g"]);
});

test("whoever opens the drawing first doesn't become the owner of what the file brought along", async () => {
  const file = () => [
    { ...square("f", "note"), author: "Cy" },
    { ...square("g", "other"), author: "Cy" },
  ];
  // Bob isn't the session's owner, so his page leaves the server empty although it shows both
  // markups. They are shared once Ann's page arrives. Had Bob's page sent them, they would count
  // as his and the changes below would be allowed.
  const bob = join(BOB, undefined, file());
  await settle();
  expect(onServer()).toBe("");
  const ann = join(ANN, undefined, file());
  await settle();
  expect(onServer()).toBe("f g");
  bob.draw("f", "not mine");
  bob.erase("g");
  await settle();
  expect([ann.sheet, bob.sheet]).toEqual(["f:note g:other", "f:note g:other"]);
  expect(bob.notices[0]).toMatch(/^Only the person who drew it .* with full control\.$/);
  expect(bob.drawing.store.get("f")?.author).toBe("Cy");
});

describe("markups that came with the drawing", () => {
  const CY = "cy@site.example";
  const file = () => ["answered", "gone", "text"].map((id) => ({ ...square(id), author: "Cy" }));

  // The author is the name that the person's program puts on markups, apart from the email that
  // the server knows them by. It has to be set before the settle, since the page connects during
  // it. Each of these people opens a drawing with the same three markups by "Cy".
  async function joinAs(author: string, email: string, kept?: TestPerson["kept"]): Promise<TestPerson> {
    const person = join(email, kept, file());
    person.author = author;
    await settle();
    return person;
  }
  /** People whom the owner hasn't let in yet are let in. */
  async function admit(ann: TestPerson, ...emails: string[]): Promise<void> {
    // Sent over the owner's connection, as the decision is hers. Somebody who wasn't invited can
    // join and wait, but is only part of the session after this.
    for (const email of emails) ann.connection.send({ t: "admit", email, allow: true });
    await settle();
  }
  // Changes the store directly and then sends, so that the markup keeps its author, "Cy", whoever
  // changes it.
  const change = (person: TestPerson, id: string, contents: string) => {
    person.drawing.store.update(id, { contents });
    person.send();
  };

  test("can be changed by their authors once the owner has said who these are, and by nobody who takes their name", async () => {
    const ann = await joinAs("Ann", ANN);
    // With this off, Ann's page doesn't accept by itself that an email belongs to an author's
    // name. Claims gather in state.claims until answerClaim is called for them.
    ann.trusts = false;
    const cy = await joinAs("Cy", CY);
    const stranger = await joinAs("Cy", BOB);
    await admit(ann, CY);
    const history = new MarkupHistory(cy.drawing.store, { windowMs: 0 });
    change(cy, "text", "Cy's");
    stranger.erase("gone");
    await settle();
    const before = "answered gone text";
    // Until the claims are answered, a change shows on the sheet of whoever made it and nowhere
    // else: Cy sees his text, the stranger misses "gone", and Ann sees the file's markups
    // untouched.
    expect([ann.sheet, cy.sheet, stranger.sheet]).toEqual([before, "answered gone text:Cy's", "answered text"]);
    expect(ann.state.claims).toEqual([
      { person: CY, author: "Cy" },
      { person: BOB, author: "Cy" },
    ]);
    // Both claim the same author's name, and the answers are told apart by email. The yes makes
    // Ann's page carry out Cy's waiting change; the no puts "gone" back on the stranger's sheet
    // and tells him why.
    ann.state.answerClaim({ person: CY, author: "Cy" }, true);
    ann.state.answerClaim({ person: BOB, author: "Cy" }, false);
    await settle();
    const changed = "answered gone text:Cy's";
    expect([ann.sheet, cy.sheet, stranger.sheet, onServer()]).toEqual([changed, changed, changed, before]);
    expect(stranger.notices).toEqual(["The session's owner didn't let you change that markup."]);
    expect([cy, stranger].map(({ state }) => state.isAsAsked(docId, "text"))).toEqual([true, false]);

    ann.trusts = true;
    cy.erase("gone");
    await settle();
    expect([ann.sheet, cy.sheet]).toEqual(["answered text:Cy's", "answered text:Cy's"]);
    // The history has recorded two steps of Cy's, first the text and then the deletion. The first
    // undo brings "gone" back and the second takes the text away, which leaves the sheet as the
    // file had it.
    for (const _ of [1, 2]) history.undo();
    cy.send();
    await settle();
    expect([ann.sheet, cy.sheet, stranger.sheet, onServer()]).toEqual([before, before, before, before]);
    expect([ann, cy].map(({ state, kept, notices }) => [state.changes.pending, kept.entries.size, notices])).toEqual([
      [0, 0, []],
      [0, 0, []],
    ]);
    // An author may have contents changed, but not hand the markup to another name. The change to
    // "Ann" is dropped on both sheets, his own included.
    cy.drawing.store.update("text", { author: "Ann" });
    cy.send();
    await settle();
    for (const { drawing } of [ann, cy]) expect(drawing.store.get("text")?.author).toBe("Cy");
  });

  // Cy's changes are carried out by Ann's page, whose op messages leave 50 ms late. After 0 or 10
  // ms her first ones can't have left yet, while after 60 or 110 ms they may have. At each of
  // these moments Cy's second wish has to replace the first, with no conflict reported to him.
  test.each([0, 10, 60, 110])("end as their author left them %i ms after the change before", async (pause) => {
    const [ann, cy] = [await joinAs("Ann", ANN), await joinAs("Cy", CY)];
    await admit(ann, CY);
    slow(ann);
    change(cy, "text", "1");
    cy.erase("gone");
    await settle(pause);
    cy.drawing.store.put(file().filter(({ id }) => id === "gone")); // undone
    change(cy, "text", "2");
    await settle(500);
    const expected = "answered gone text:2";
    expect([ann.sheet, cy.sheet, cy.notices]).toEqual([expected, expected, []]);
  });

  test("are changed once their owner is back, also when the author has left by then", async () => {
    const ann = await joinAs("Ann", ANN);
    const [bob, cy] = [await joinAs("Bob", BOB), await joinAs("Cy", CY)];
    await admit(ann, CY);
    // With the owner's page gone nobody carries out requests, so they have to wait on the server.
    // Cy replaces his own meanwhile: of three texts only "3" may count, and the deletion of "gone"
    // is taken back before anyone has acted on it.
    ann.connection.stop();
    for (const id of ["answered", "gone"]) cy.erase(id);
    for (const text of ["1", "2", "3"]) {
      change(cy, "text", text);
      await settle();
    }
    cy.drawing.store.put(file().filter(({ id }) => id === "gone")); // undone
    cy.send();
    bob.drawing.store.put([answer("answer", "answered")]);
    bob.send();
    await settle();
    // Cy's sheet already lacks "answered", since he asked for its deletion, while Bob's still
    // shows it with his answer below. This answer later decides the matter: the markup stays, and
    // Cy is told on his return.
    expect([bob.sheet, cy.sheet]).toEqual(["answer answered gone text", "answer gone text:3"]);
    cy.connection.stop();

    const owner = await joinAs("Ann", ANN, ann.kept);
    const after = "answer answered gone text:3";
    expect([owner.sheet, bob.sheet]).toEqual([after, after]);
    const back = await joinAs("Cy", CY, cy.kept);
    expect([back.sheet, back.notices]).toEqual([after, ["Someone answered a markup that you deleted. It stays."]]);
    expect(onServer()).toBe("answer answered gone text");
  });

  /** As a client of somebody's own making may: for any change of any markup. */
  function ask({ state, connection, email }: TestPerson, id: string, contents: string): void {
    // The request is built on the server's current copy, with its page, parent and revision, so
    // that it can't be turned down merely for being outdated. Whether the person may ask at all is
    // what remains to be judged.
    const copy = state.serverMarkup(docId, id)!;
    // Edits the markup's XML as text: an empty contents element goes, and one with the new text is
    // put before the closing tag. The text isn't escaped, and contents that are already there
    // would stay beside the new ones, so this suits plain words and markups without text.
    const payload = copy.payload
      .replace("<contents/>", "")
      .replace("</square>", `<contents>${contents}</contents></square>`);
    const { page, parentId, rev: baseRev } = copy;
    // A separate ChangeRequests on the same connection goes round the page's own judgement of what
    // may be asked for. The decision is thereby left to the owner's page and the server.
    const requests = new ChangeRequests(
      (message) => connection.send(message),
      () => email,
    );
    requests.ask(`any-${id}`, { type: "put", docId, id, page, parentId, payload, baseRev }, copy, []);
  }

  test("are all that can be asked for, and only by people who are in the session", async () => {
    const ann = await joinAs("Ann", ANN);
    const [bob, cy] = [await joinAs("Cy", BOB), await joinAs("Cy", CY)];
    await admit(ann, CY);
    // Bob writes "Cy" as the author of a markup that he sends himself. It didn't come with the
    // drawing, so the name gives Cy no claim to it, and the request for "bob's" below comes to
    // nothing while the one for "text" is carried out.
    bob.drawing.store.put([{ ...square("bob's"), author: "Cy" }]);
    bob.send();
    await settle();
    ask(cy, "bob's", "not his");
    ask(cy, "text", "his");
    await settle();
    expect(ann.sheet).toBe("answered bob's gone text:his");
    ann.connection.stop();
    ask(cy, "gone", "removed since");
    await settle();
    const { attendees, markups } = server.live.sessions.get(session)!;
    // Cy asked while he was in the session but is no longer an attendee when the owner returns.
    // What counts is the moment at which the request would be carried out, so "gone" stays as it
    // was, and the request is cleared away too.
    attendees.delete(CY);
    const owner = await joinAs("Ann", ANN, ann.kept);
    expect(owner.sheet).toBe("answered bob's gone text:his");
    expect([...markups.values()].filter((one) => isChangeRequest(one) && !one.deleted)).toEqual([]);
  });

  test("can be changed by their owner as well, who draws on what others asked for", async () => {
    const [ann, cy] = [await joinAs("Ann", ANN), await joinAs("Cy", CY)];
    await admit(ann, CY);
    slow(ann);
    change(cy, "text", "Cy's");
    // After 20 ms Cy's request has reached Ann's page, but her op for it is still held back by the
    // 50 ms. Her opacity is thus set on top of a change that the server doesn't know yet, and both
    // have to arrive.
    await settle(20);
    ann.drawing.store.update("text", { opacity: 0.5 });
    ann.send();
    await settle(500);
    for (const { drawing } of [ann, cy])
      expect(drawing.store.get("text")).toMatchObject({ contents: "Cy's", opacity: 0.5 });
  });

  test("stay as somebody with full control left them meanwhile, which their owner and their author are told", async () => {
    const ann = await joinAs("Ann", ANN);
    const [bob, cy] = [await joinAs("Bob", BOB), await joinAs("Cy", CY)];
    await admit(ann, CY);
    ann.connection.send({ t: "permissions", email: BOB, permissions: ["fullControl"] });
    await settle();
    // Ann's page is slowed so that Bob, who needs nobody's help with full control, reaches the
    // server first. Her op for Cy's text and her own change then rest on an outdated version. Both
    // of them are told, because each loses a change.
    slow(ann);
    change(cy, "text", "Cy's");
    await settle(20);
    change(ann, "text", "Ann's");
    change(bob, "text", "Bob's");
    await settle(500);
    const conflict = ["Someone changed that markup first. Their version is shown."];
    expect([ann.notices, bob.notices, cy.notices]).toEqual([conflict, [], conflict]);
    for (const { sheet } of [ann, bob, cy]) expect(sheet).toBe("answered gone text:Bob's");
  });

  test("are shared without their pictures where these are too large for the server", async () => {
    // A million characters of picture data, which together with the rest of the markup is more
    // than the server takes. The markups are shared all the same, and each page adds the picture
    // from its own copy of the file.
    const image = { mimeType: "image/png", dataBase64: "A".repeat(1_000_000), pixelWidth: 9, pixelHeight: 9 } as const;
    const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
    const stamp = (id: string) =>
      createAnnotation("stamp", { id, page: 0, box, rotation: 0, name: "Image", image, author: "Cy" });
    const photos = () => ["photo", "plan"].map(stamp);
    const [ann, bob] = [join(ANN, undefined, photos()), join(BOB, undefined, photos())];
    const sheets = () => [ann, bob].map(({ drawing }) => drawing.store.all().map(({ id }) => id));
    await settle();
    expect([onServer(), ann.state.changes.pending]).toEqual(["photo plan", 0]);
    bob.state.setStatus(docId, "photo", "Review", "Accepted");
    await settle();
    expect(ann.drawing.store.get("photo")?.data["review.status"]).toBe("accepted");

    const history = new MarkupHistory(ann.drawing.store, { windowMs: 0 });
    ann.erase("photo");
    await settle();
    expect(sheets()).toEqual([["plan"], ["plan"]]);
    const late = join(BOB, undefined, photos());
    await settle();
    expect(late.sheet).toBe("plan");
    history.undo();
    ann.send();
    await settle();
    expect(sheets()).toEqual([
      ["photo", "plan"],
      ["photo", "plan"],
    ]);
    change(ann, "photo", "Which door?");
    await settle();
    // The picture was never on the server, yet after the deletion, the undo and a new text Bob's
    // copy still has it. A page therefore has to hold on to the file's pictures even for markups
    // that are deleted at the moment.
    expect(bob.drawing.store.get("photo")).toMatchObject({ author: "Cy", contents: "Which door?", image });

    server.live.cut(BOB);
    // Bob changes the photo while he is cut off and Ann deletes it. The deletion wins once he is
    // back, as his change rests on a version from before it.
    ann.erase("photo");
    change(bob, "photo", "This one");
    await settle(5000);
    expect(sheets()).toEqual([["plan"], ["plan"]]);

    change(bob, "plan", "mine");
    await settle();
    // The refused text gives way to the server's copy, which has no picture. The page must put the
    // picture back in, or Bob would be left with an empty stamp.
    expect(bob.drawing.store.get("plan")).toMatchObject({ contents: "", image });
    expect(bob.notices.at(-1)).toMatch(/^Only the person who drew it/);
    expect([ann, bob].map(({ state }) => state.changes.pending)).toEqual([0, 0]);
  });

  test("stay on their author's sheet as they are when the change is too large to ask for", async () => {
    const [ann, cy] = [await joinAs("Ann", ANN), await joinAs("Cy", CY)];
    await admit(ann, CY);
    // In XML each of these characters is written with four, so the text takes about 800,000 as a
    // markup and twice that in a request. The markup alone would pass where the request for it
    // doesn't.
    change(cy, "text", "<".repeat(200_000)); // each takes twice as much in a request
    await settle();
    expect([ann.sheet, cy.notices]).toEqual(["answered gone text", ["That markup is too large to share."]]);
    // The long text stays on Cy's own sheet and is counted as unshared, so his work isn't thrown
    // away just because it can't be sent.
    expect([cy.drawing.store.get("text")?.contents.length, cy.state.changes.unshared]).toEqual([200_000, 1]);
  });
});

test("a markup that somebody sends under another name shows who sent it", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.drawing.store.put([{ ...square("a"), author: "Ann" }]);
  ann.send();
  ann.erase("a");
  await settle();
  bob.drawing.store.put([{ ...square("a", "back"), author: "Ann" }]);
  bob.send();
  await settle();
  expect(ann.drawing.store.get("a")).toMatchObject({ contents: "back", author: `${BOB} (Ann)` });

  ann.drawing.store.update("a", { contents: "checked" }); // as the session's owner may
  ann.send();
  // waitFor tries again until the expectation holds, and under vitest's fake timers it moves the
  // clock on with each try. No fixed settle is needed here.
  await vi.waitFor(() => expect(bob.drawing.store.get("a")).toMatchObject({ contents: "checked", author: "Ann" }));
});

test("an hour without a connection, and a page that closes meanwhile, cost nothing", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a");
  await settle();
  server.live.stop();
  await settle();
  ann.draw("a", "moved");
  // Two versions of "offline" have to end as one markup with the text "2". "brief" is drawn and
  // erased without the server hearing of either, so it must not turn up anywhere later.
  ann.draw("offline", "1");
  ann.draw("offline", "2");
  ann.draw("brief");
  ann.erase("brief");
  bob.draw("b");
  await settle(3_600_000);
  expect(ann.state.changes.pending).toBeGreaterThan(0);
  ann.connection.stop();
  server.live.isDown = false;
  await settle(10_000);
  // Ann's page is closed by now, so only Bob's offline work has arrived: the server has "b", and
  // "a" is still unmoved. What Ann did is in her kept storage and follows when a page opens with
  // it.
  expect([bob.sheet, onServer()]).toEqual(["a b", "a b"]);

  const again = join(ANN, ann.kept);
  await settle();
  expect([again.sheet, bob.sheet]).toEqual(["a:moved b offline:2", "a:moved b offline:2"]);
  expect([again.kept.entries.size, onServer()]).toEqual([0, "a b offline"]);
});

test("what somebody was typing when their page crashed reaches the others once they are back", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  // Plays an open text field: each text is a state of the typing, and a send follows each. The
  // Typing is returned so that the caller can end it; leaving it open is the crash.
  const type = (id: string, ...texts: string[]) => {
    const typing = new Typing(ann.drawing, id);
    for (const contents of texts) {
      typing.typed((markup) => updateAnnotation(markup, { contents }));
      ann.send();
    }
    return typing;
  };
  ann.draw("dropped");
  await settle();
  type("dropped", "No").end();
  ann.draw("ended");
  type("ended", "Win", "Window").end(() => ann.draw("ended", "Window"));
  ann.draw("typed");
  type("typed", "D", "Door"); // before the server has told that it knows the markup
  await settle();
  // Bob sees "typed" without its text, as typing that hasn't ended isn't shared. It is in Ann's
  // kept storage, though, and is the one entry there. "No" was ended without a callback that draws
  // it, so it counts as given up.
  expect([bob.sheet, ann.kept.entries.size]).toEqual(["dropped ended:Window typed", 1]);
  ann.connection.stop();

  const again = join(ANN, ann.kept);
  await settle();
  const all = "dropped ended:Window typed:Door";
  expect([again.sheet, bob.sheet, again.notices, ann.kept.entries.size]).toEqual([all, all, [], 0]);
});

test("what the server refuses stays on the person's own sheet unless others have a newer copy", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a");
  await settle();
  bob.draw("a", "mine"); // only Ann and the owner may
  bob.draw("big", "x".repeat(1_000_001));
  await settle();
  // These are the first nine characters, of a text that goes on for a million. Bob's "a" has
  // fallen back to Ann's version, since the server has one to show, while "big" exists nowhere
  // else and stays.
  expect(bob.sheet.slice(0, 9)).toBe("a big:xxx");
  expect(bob.notices).toEqual([
    expect.stringMatching(/^Only the person who drew it can change that markup\./),
    "That markup is too large to share.",
  ]);
  // The markup that is too large still counts as pending, and the drawing as having unsaved
  // changes, so Bob isn't led to believe that it is shared. Making it smaller sends it and settles
  // both.
  expect([bob.state.changes.pending, bob.drawing.changes > bob.drawing.savedChanges]).toEqual([1, true]);
  bob.draw("big", "small");
  await settle();
  expect([ann.sheet, bob.state.changes.pending, bob.kept.entries.size]).toEqual(["a big:small", 0, 0]);
  expect(bob.drawing.changes).toBe(bob.drawing.savedChanges);
});

test("what others deleted while somebody was away doesn't return with them", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  bob.draw("c");
  await settle();
  server.live.cut(BOB);
  ann.erase("b");
  bob.draw("c", "changed");
  await settle(2000);
  expect([ann.sheet, bob.sheet, bob.notices]).toEqual(["c:changed", "c:changed", []]);
});

test("a server that comes back without the latest markups gets them again", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a");
  await settle();
  // This is the server's own map, not a copy. Clearing it plays a server that restarts with old or
  // no data, after which the pages have to offer what they know.
  const { markups } = server.live.sessions.get(session)!;
  server.live.stop();
  markups.clear();
  server.live.isDown = false;
  await settle(10_000);
  expect([ann.sheet, bob.sheet, onServer()]).toEqual(["a", "a", "a"]);

  // A shallow copy of the map. It preserves the older state as long as the server stores a new
  // record for each change instead of altering the one it has.
  const older = new Map(markups);
  ann.draw("a", "newer");
  await settle();
  ann.draw("a", "newest");
  await settle();
  server.live.stop();
  for (const [key, markup] of older) markups.set(key, markup);
  server.live.isDown = false;
  await settle(10_000);
  expect([ann.sheet, bob.sheet]).toEqual(["a:newest", "a:newest"]);
});

test("a window that gives lost markups back leaves what was changed in another one meanwhile", async () => {
  const [first, second] = [join(BOB), join(BOB)];
  await settle();
  first.draw("b", "1");
  await settle();
  server.live.stop();
  server.live.sessions.get(session)!.markups.clear();
  // Both windows belong to Bob and know "b" from before the loss. The second one has changed it to
  // "2", while the first would give back "1", and does so 50 ms late because it is slowed. The
  // late arrival must neither overwrite "2" nor be reported as a conflict.
  second.draw("b", "2");
  slow(first);
  server.live.isDown = false;
  await settle(20_000);
  expect([first.sheet, second.sheet, first.notices, second.notices]).toEqual(["b:2", "b:2", [], []]);
});

test("a server gets lost markups again from a page that doesn't have their drawing open", async () => {
  const ann = join(ANN);
  await settle();
  ann.draw("a");
  await settle();
  // The page drops its sheets of this drawing but stays in the session. What it knows of the
  // server's markups has to be enough to give "a" back.
  ann.state.forgetSheets(docId);
  server.live.stop();
  server.live.sessions.get(session)!.markups.clear();
  server.live.isDown = false;
  await settle(10_000);
  expect(onServer()).toBe("a");
});

test("what a server can't be told by its id stays on the person's own sheet, and costs no connection", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  const send = vi.spyOn(bob.connection, "send");
  for (const id of ["x".repeat(1500), "two\nlines", "plain"]) bob.draw(id);
  await settle(120_000);
  expect([ann.sheet, bob.drawing.store.all().length, bob.state.changes.pending]).toEqual(["plain", 3, 0]);
  // One message in two minutes, the one with "plain". The two unusable ids are held back before
  // sending, and a reconnection would show as well, since a greeting goes through the same send.
  expect(send).toHaveBeenCalledTimes(1);
});

test("a connection that is gone without a word is noticed", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  server.live.isDown = true; // it hears nothing any more, and the sockets stay open
  ann.draw("a");
  await settle(5000);
  server.live.isDown = false;
  await settle(60_000);
  expect([ann.sheet, bob.sheet, ann.state.changes.pending]).toEqual(["a", "a", 0]);

  const hear = vi.spyOn(bob.state, "receive");
  // Setting the system time moves the clock without running the timers in between, as when a
  // computer sleeps. The page has to notice the jump itself and connect anew.
  vi.setSystemTime(Date.now() + 3_600_000); // the lid was closed
  await settle(20_000);
  // Each call of receive gets a list of messages, hence the two levels to flatten. Exactly one
  // welcome means that it reconnected once and not over and over.
  expect(hear.mock.calls.flat(2).filter(({ t }) => t === "welcome").length).toBe(1);
});

test("what a server has lost comes back also when its owner is gone", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  for (const id of ["lost", "deleted"]) bob.draw(id);
  await settle();
  bob.connection.stop();
  server.live.cut(ANN);
  const { markups } = server.live.sessions.get(session)!;
  // The two records are altered while Ann is cut off and Bob is gone. One is missing altogether,
  // which is a loss that Ann's page makes good; the other is marked as deleted with a higher
  // revision, which is news that it must accept.
  markups.delete(`${docId}/lost`);
  const deleted = markups.get(`${docId}/deleted`)!;
  markups.set(`${docId}/deleted`, { ...deleted, deleted: true, rev: 2 });
  await settle(30_000);
  expect([ann.sheet, onServer(), ann.notices]).toEqual(["lost", "lost", []]);
});

test("what a server has lost while nobody was there comes back with whoever drew it, and nothing that was deleted", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  for (const id of ["lost", "deleted", "seen"]) bob.draw(id);
  await settle();
  ann.erase("seen");
  await settle();
  bob.connection.stop();
  ann.erase("deleted");
  await settle();
  ann.connection.stop();
  const { markups } = server.live.sessions.get(session)!;
  // Three fates in one test: "lost" was alive when Bob left, "deleted" still has its record on the
  // server, and "seen" has lost even that. Bob's page saw the last one go before it closed, so it
  // has to remember this and bring back "lost" alone.
  for (const id of ["lost", "seen"]) markups.delete(`${docId}/${id}`);
  const back = join(BOB, bob.kept);
  await settle(30_000);
  expect([back.sheet, onServer(), back.notices]).toEqual(["lost", "lost", []]);
});

test("what somebody was told is deleted isn't asked for once the server has lost that, too", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a");
  await settle();
  server.live.cut(BOB);
  ann.erase("a");
  bob.state.setStatus(docId, "a", "Review", "Accepted");
  await settle(3000);
  expect(bob.notices).toEqual(["That markup was deleted by someone else."]);
  // Spied on only now, so that the earlier attempt to set the review state isn't counted. After
  // the loss the page greets the server and asks nothing further about "a".
  const send = vi.spyOn(bob.connection, "send");
  server.live.stop();
  server.live.sessions.get(session)!.markups.clear();
  server.live.isDown = false;
  await settle(60_000);
  expect(send.mock.calls.map(([{ t }]) => t)).toEqual(["hello"]);
});

test("a person is told on their return that an answer went with what it answered", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  ann.drawing.store.put([answer("c", "b")]);
  ann.send();
  await settle();
  server.live.cut(ANN);
  bob.erase("b");
  await settle(30_000);
  expect([ann.sheet, bob.sheet]).toEqual(["", ""]);
  expect(ann.notices).toEqual(["An answer of yours was deleted together with the markup that it answered."]);
});

test("a person is told when an answer from their other window goes with what they just deleted in this one", async () => {
  const [bob, second] = [join(BOB), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  second.drawing.store.put([answer("c", "b")]);
  second.send();
  // Sent before the other window's answer can have reached this one, so Bob deletes "b" without
  // knowing that "c" goes with it. That is why he is told here, and not the second time below,
  // when the answer is on his own sheet.
  bob.erase("b");
  await settle();
  expect([bob.sheet, second.sheet]).toEqual(["", ""]);
  expect(bob.notices).toEqual(["An answer of yours was deleted together with the markup that it answered."]);
  bob.draw("b");
  bob.drawing.store.put([answer("c", "b")]);
  bob.send();
  await settle();
  bob.erase("b"); // by now he sees what goes
  await settle();
  expect([second.sheet, bob.notices.length, second.notices]).toEqual(["", 1, []]);
});

test("people are told of lost changes that nobody there can give back", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  ann.draw("a", "old");
  await settle();
  const { markups } = server.live.sessions.get(session)!;
  const older = new Map(markups);
  ann.draw("a", "new");
  await settle();
  ann.connection.stop();
  server.live.cut(BOB);
  // The server falls back to "a:old" while Ann, who drew the newer text, is gone. Bob has seen
  // "new" but is neither the owner nor the author, so his page shows the older version and says
  // so.
  for (const [key, markup] of older) markups.set(key, markup);
  await settle(30_000);
  expect([bob.sheet, bob.notices]).toEqual([
    "a:old",
    ["The session server has lost the latest changes to 1 markup. Older versions are shown."],
  ]);
});

test.each(["the same", "a new"])("in %s visit, what was answered meanwhile isn't deleted any more", async (visit) => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  server.live.cut(BOB);
  // Bob's deletion waits while Ann's answer reaches the server. He decided without knowing of it,
  // so the deletion is dropped and he is told. The new visit plays the same with the deletion read
  // from the kept storage.
  bob.erase("b");
  ann.drawing.store.put([answer("c", "b")]);
  ann.send();
  if (visit === "a new") bob.connection.stop();
  await settle(3000);
  const back = visit === "a new" ? join(BOB, bob.kept) : bob;
  await settle();
  expect([ann.sheet, back.sheet]).toEqual(["b c", "b c"]);
  expect(back.notices).toEqual(["Someone answered a markup that you deleted. It stays."]);
  back.erase("b"); // by now he knows of the answer
  await settle();
  expect([ann.sheet, back.sheet]).toEqual(["", ""]);
  expect(ann.notices).toEqual(["An answer of yours was deleted together with the markup that it answered."]);
});

test("an answer that the session keeps stays on every sheet when what it answers is deleted", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  ann.drawing.store.put([answer("first", "b"), answer("second", "first")]);
  ann.send();
  await settle();
  // The chain is "second" below "first" below "b". Since "second" stays, each page has to keep it
  // too, although the page that deletes could easily remove the whole chain from its own sheet.
  bob.erase("b"); // the server takes the first answer along, and Bob may not delete the second
  await settle();
  expect([ann.sheet, bob.sheet, onServer()]).toEqual(["second", "second", "second"]);
});

test("what somebody else deletes can come back with the answers to it", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  ann.drawing.store.put([answer("hers", "b")]);
  ann.send();
  bob.drawing.store.put([answer("his", "b")]);
  bob.send();
  await settle();
  ann.erase("b");
  await settle();
  expect([ann.sheet, bob.sheet, bob.notices]).toEqual(["", "", []]);
  // The page has collected in lost what others deleted, answers included. Bringing it back has to
  // restore the link between "his" and "b" as well, not just the three markups.
  bob.state.bringBack(bob.lost);
  await settle();
  expect([ann.sheet, bob.sheet, onServer()]).toEqual(Array(3).fill("b hers his"));
  expect(ann.drawing.store.get("his")?.inReplyTo).toBe("b");
});

test("whoever had no connection hears what was deleted meanwhile, and can bring it back", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b", "wall");
  await settle();
  server.live.cut(BOB);
  ann.erase("b");
  await settle(5000);
  expect([bob.sheet, bob.lost.map(({ id }) => id)]).toEqual(["", ["b"]]);
  bob.state.bringBack(bob.lost);
  await settle();
  expect([ann.sheet, bob.sheet]).toEqual(["b:wall", "b:wall"]);
});

// The outcome has to be the same whether or not the server's tellsDeleted is on. Bob is told of
// "b" and that Ann deleted it, but not of "own", which he erased himself, and "a" is untouched.
test.each([false, true])(
  "a person is told who deleted what they drew since their last visit (%s)",
  async (tellsDeleted) => {
    server.live.tellsDeleted = tellsDeleted;
    const [ann, bob] = [join(ANN), join(BOB)];
    await settle();
    for (const id of ["a", "b", "own"]) bob.draw(id);
    await settle();
    bob.erase("own");
    await settle();
    bob.connection.stop();
    await settle();
    ann.erase("b");
    await settle();
    const back = join(BOB, bob.kept);
    await settle(30_000);
    expect([back.sheet, back.lost.map(({ id }) => id), back.deleters, back.notices]).toEqual(["a", ["b"], [ANN], []]);
    back.connection.stop();
    const again = join(BOB, bob.kept); // told once
    await settle(30_000);
    expect([again.sheet, again.lost]).toEqual(["a", []]);
  },
);

test("an answer to what was deleted meanwhile becomes a note on everybody's sheet", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.draw("b");
  await settle();
  server.live.cut(ANN);
  ann.drawing.store.put([answer("late", "b")]);
  ann.send();
  bob.erase("b");
  await settle(5000);
  ann.send();
  await settle();
  // An answer can't hang below a markup that is gone, so its inReplyTo becomes null on both
  // sheets. Ann's words survive as a markup of their own.
  const parents = [ann, bob].map(({ drawing }) => drawing.store.all().map(({ id, inReplyTo }) => [id, inReplyTo]));
  expect(parents).toEqual([[["late", null]], [["late", null]]]);
  expect([ann.state.changes.pending, bob.notices]).toEqual([0, []]);
});

test("a server that answers twice brings back no older version", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  const receive = vi.spyOn(bob.state, "receive");
  bob.draw("b", "1");
  await settle();
  // Bob's first ack is fished out of what his page received and is played again after Ann's
  // change. It speaks of version "1", and taking it at its word would undo "2" on his sheet or
  // base his next change on an outdated revision.
  const answer = receive.mock.calls.flatMap(([messages]) => messages).find(({ t }) => t === "ack")!;
  ann.draw("b", "2");
  await settle();
  bob.state.receive([answer]);
  expect(bob.sheet).toBe("b:2");
  bob.draw("b", "3");
  await settle();
  expect([ann.sheet, bob.notices]).toEqual(["b:3", []]);
});

test("a page that comes back has what others did on it meanwhile", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  bob.drawing.store.put([square("b", "1", 1)]);
  bob.send();
  await settle();
  const { pageIds, store } = ann.drawing;
  // Markup and page leave together, as when a page is taken out of the drawing. This must not be
  // taken for Ann deleting "b", which has to stay on Bob's sheet.
  const [before] = store.remove("b", { origin: "import" });
  ann.drawing.pageIds = pageIds.slice(0, 1);
  ann.send();
  bob.drawing.store.put([square("b", "2", 1), square("new", "", 1)]);
  bob.send();
  await settle();
  ann.drawing.pageIds = pageIds;
  store.put([before!], { origin: "import" });
  ann.send();
  // There is no settle before this. What Bob did while the page was away has reached Ann's page
  // already, so it has to show at once and replace the old copy that was just put back.
  expect([ann.sheet, bob.sheet]).toEqual(["b:2 new", "b:2 new"]);
});

test("a review state whose answer was lost with the page isn't given twice", async () => {
  const ann = join(ANN);
  await settle();
  ann.draw("a");
  await settle();
  // The server carries out what it is asked but its answers get lost, so the page can't know that
  // the review state was stored and keeps it. On the next visit it asks again, and the server must
  // end with one state, not two.
  server.live.losesAnswers = true;
  ann.state.setStatus(docId, "a", "Review", "Accepted");
  await settle();
  ann.connection.stop();
  server.live.losesAnswers = false;
  const again = join(ANN, ann.kept);
  await settle();
  expect([again.state.serverMarkup(docId, "a")?.statuses.length, again.kept.entries.size]).toEqual([1, 0]);
});

test("everybody sees that a review state was undone, and redone", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  server.live.delay = 20; // the server's dates are later
  const history = new MarkupHistory(bob.drawing.store, { windowMs: 0 });
  ann.draw("a");
  await settle();
  const states = () => [ann, bob].map(({ drawing }) => readReviewStatus(drawing.store.get("a")?.data["review.status"]));
  bob.decide("a", "accepted");
  await settle();
  expect(states()).toEqual(["accepted", "accepted"]);
  for (const [step, expected] of [
    ["undo", "open"],
    ["redo", "accepted"],
  ] as const) {
    history[step]();
    bob.send();
    await settle();
    expect(states()).toEqual([expected, expected]);
  }
});

test("a review state given while the server is greeting isn't given twice", async () => {
  const ann = join(ANN);
  await settle();
  ann.draw("a");
  await settle();
  server.live.delay = 20;
  server.live.cut(ANN);
  // The wait is meant to end while the page is greeting the server anew, with the server's 20 ms
  // of delay still running. Should the time until a reconnection change, this number has to
  // follow, or the test passes without reaching that moment.
  await settle(1010);
  ann.state.setStatus(docId, "a", "Review", "Accepted");
  await settle();
  expect(server.live.sessions.get(session)!.markups.get(`${docId}/a`)?.statuses.length).toBe(1);
});

test("undo and redo leave what others did since", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  const history = new MarkupHistory(bob.drawing.store, { windowMs: 0 });
  const change = async ({ drawing, email, sheets }: TestPerson, id: string, patch: MarkupPatch) => {
    drawing.store.update(id, patch);
    sheets.send(email);
    await settle(2000);
  };
  const step = async (direction: "undo" | "redo") => {
    history[direction]();
    bob.send();
    await settle();
    return ann.sheet;
  };
  for (const id of ["moved", "gone", "own"]) bob.draw(id);
  await change(bob, "moved", { contents: "door", opacity: 0.5 });
  await change(bob, "gone", { contents: "wall" });
  await change(ann, "moved", { box: { x1: 50, y1: 0, x2: 59, y2: 9 }, opacity: 0.7 });
  ann.erase("gone");
  await settle();

  // Bob has five steps: drawing "moved", "gone" and "own", then changing "moved" and "gone". The
  // undos run backwards: the text of "gone" has nothing to act on, "door" is taken away, "own"
  // goes, and the drawing of "gone" again has no effect.
  expect(await step("undo")).toBe("moved:door own"); // what Ann deleted doesn't come back
  expect(await step("undo")).toBe("moved own");
  // Bob's step had set both the text and an opacity of 0.5, and Ann has set 0.7 and another box
  // since. Undo and redo may touch only the part that is still as Bob left it, so her values stay
  // throughout.
  const expected = { box: { x1: 50 }, opacity: 0.7 };
  for (const { drawing } of [ann, bob]) expect(drawing.store.get("moved")).toMatchObject(expected);
  expect(await step("undo")).toBe("moved");
  await step("undo");
  expect(await step("undo")).toBe("moved"); // Ann has a part in it by now
  expect(history.state.canUndo).toBe(false);
  while (history.state.canRedo) await step("redo");
  expect([ann.sheet, bob.sheet, onServer()]).toEqual(["moved:door own", "moved:door own", "moved own"]);
  for (const { drawing } of [ann, bob]) expect(drawing.store.get("moved")).toMatchObject(expected);
});

// The last two lists name who gave the review states before the deletion and who gives them after
// the undo. If Ann's page is there, it returns her part under her name; otherwise Bob's page does
// so under his.
test.each([
  ["there", [ANN, BOB], [ANN, BOB]],
  ["away", [ANN, BOB], [BOB, BOB]],
  ["there, but asleep,", [ANN, BOB], [BOB, BOB]],
])("undoing a deletion brings back what a colleague who is %s had said about it", async (where, said, isBackBy) => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  const history = new MarkupHistory(bob.drawing.store, { windowMs: 0 });
  bob.draw("b");
  await settle();
  ann.drawing.store.put([answer("hers", "b"), answer("withdrawn", "b")]);
  ann.send();
  await settle();
  ann.erase("withdrawn");
  ann.state.setStatus(docId, "b", "Review", "Accepted");
  await settle();
  bob.state.setStatus(docId, "b", "Review", "Rejected");
  await settle();
  const given = () => {
    const { markups } = server.live.sessions.get(session)!;
    return [markups.get(`${docId}/hers`)?.owner, markups.get(`${docId}/b`)?.statuses.map(({ author }) => author)];
  };
  expect(given()).toEqual([ANN, said]);
  bob.erase("b");
  await settle();
  if (where === "away") ann.connection.stop();
  else if (where !== "there") vi.spyOn(ann.state, "receive").mockImplementation(() => {});
  await settle();
  history.undo();
  bob.send();
  // With Ann there everything returns within 100 ms. In the other cases Bob's page first leaves
  // her time to act, hence the 20 seconds.
  await settle(where === "there" ? 100 : 20_000);
  expect([given(), onServer(), bob.sheet]).toEqual([[isBackBy[0], isBackBy], "b hers", "b hers"]);
  expect(bob.drawing.store.get("b")?.data["review.status"]).toBe("rejected");
  expect([bob.state.changes.pending, bob.kept.entries.size, bob.notices]).toEqual([0, 0, []]);
});

test("a legend follows on everybody's sheet, and only whoever placed it tells the server", async () => {
  const [ann, bob] = [join(ANN), join(BOB)];
  await settle();
  // The number of rows shows in the text, the box, the settings and the table alike. With 2 rows
  // the box reaches from 90 down to 70.
  const legend = (rows: number) =>
    createAnnotation("stamp", {
      ...{ id: "legend", name: "Markup legend", image: null, page: 0, rotation: 0, contents: `${rows} rows` },
      box: { x1: 0, y1: 90 - 10 * rows, x2: 50, y2: 90 },
      data: {
        // Somebody has put pages in before it.
        [MEASURING_KEYS.legend]: writeLegendSettings({ ...DEFAULT_LEGEND_SETTINGS, page: rows + 1 }, `${rows}`),
        [LEGEND_TABLE_KEY]: { head: ["Name"], align: ["l"], rows: [], note: `${rows}` },
      },
    });
  const follow = async (person: TestPerson, rows: number) => {
    const { contents, box, data } = legend(rows);
    // The origin "remote" marks the change as one that the page makes by itself, not as the
    // person's own. On Bob's page it therefore must not lead to a message about Ann's legend.
    person.drawing.store.update("legend", { contents, box, data }, { origin: "remote" });
    person.send();
    await settle();
  };
  // Reads the number of rows from the payload on the server. It matches a single digit, so the
  // tests have to stay below ten rows.
  const told = () => /(\d) rows/.exec(server.live.sessions.get(session)!.markups.get(`${docId}/legend`)!.payload)?.[1];
  ann.drawing.store.put([legend(0)]);
  ann.send();
  await settle();
  bob.draw("b");
  await follow(bob, 1);
  bob.draw("c");
  await settle();
  expect([told(), bob.notices]).toEqual(["0", []]);
  await follow(ann, 2);
  expect(told()).toBe("2");
  await follow(ann, 3); // as after another window of hers, which would follow this one in turn
  expect(told()).toBe("2");
  ann.draw("a");
  await follow(ann, 4); // before the server has answered
  expect(told()).toBe("4");

  const second = join(ANN); // another window of hers, which shows other layers
  await settle();
  for (const window of [ann, second]) slow(window);
  // Ann's two windows reckon the legend differently, 5 and 6 rows, then 7 and 8. If each answered
  // the other's version, they would go on forever; they have to come to rest on the same sheet,
  // without notices.
  for (const rows of [5, 7]) {
    bob.draw("b", `${rows}`);
    await settle(5);
    for (const [place, window] of [ann, second].entries()) {
      const { contents, data } = legend(rows + place);
      window.drawing.store.update("legend", { contents, data }, { origin: "remote" });
      window.send();
    }
  }
  await settle(500);
  expect([ann.notices, second.notices, ann.sheet]).toEqual([[], [], second.sheet]);

  const permit = async (...permissions: PermissionId[]) => {
    ann.connection.send({ t: "permissions", email: BOB, permissions });
    await settle();
  };
  // Without arguments this leaves Bob no permissions. His legend and "d" then stay unshared in his
  // kept storage, and both go out by themselves as soon as he may mark up again.
  await permit();
  bob.drawing.store.put([{ ...legend(5), id: "bob's" }]);
  bob.send();
  await settle();
  bob.drawing.store.update("bob's", { contents: "6 rows" }, { origin: "remote" });
  bob.draw("d");
  await settle();
  expect([bob.state.changes.unshared, bob.kept.entries.size]).toEqual([2, 2]);
  await permit("markup");
  expect(onServer()).toBe("a b bob's c d legend");
});

test.each(["there", "offline"])(
  "what the session's owner deletes and brings back is still that of whoever drew it and was %s",
  async (where) => {
    const [ann, bob] = [join(ANN), join(BOB)];
    await settle();
    const history = new MarkupHistory(ann.drawing.store, { windowMs: 0 });
    for (const id of ["b", "own"]) bob.draw(id);
    await settle();
    bob.erase("own");
    await settle();
    if (where === "offline") server.live.cut(BOB);
    ann.erase("b");
    await settle(where === "offline" ? 20_000 : 100);
    history.undo();
    ann.send();
    await settle();
    expect(bob.sheet).toBe("b"); // his page gave it back at once
    // The server's copy is still known to the page although the markup is deleted, which is what
    // lets somebody ask for it back.
    const copy = bob.state.serverMarkup(docId, "own")!;
    new ChangeRequests(
      (message) => ann.connection.send(message),
      () => ANN,
    ).askBack(copy); // which he deleted himself
    await settle();
    // Bob can change "b" without being refused, so it is still his after Ann's undo. Her request
    // for "own" comes to nothing, because he deleted that one himself.
    bob.draw("b", "mine");
    await settle();
    expect([ann.sheet, bob.sheet, onServer(), bob.notices]).toEqual(["b:mine", "b:mine", "b", []]);
    expect([ann.state.changes.pending, ann.kept.entries.size]).toEqual([0, 0]);
  },
);

// Each seed gives its own sequence of sixty steps. It stands in the test's name, so a run that
// fails can be started again by its number.
test.each(Array.from({ length: 40 }, (_, seed) => seed + 1))(
  "whatever breaks off, everybody ends with the same markups, and none is lost (%i)",
  async (seed) => {
    const roll = dice(seed * 7919);
    const here = [join(ANN), join(BOB)];
    await settle();
    /** Each person changes only their own: nobody's version may give way then. */
    const drawn = [new Map<string, string>(), new Map<string, string>()];
    const erased: (string | null)[] = [null, null];
    for (let step = 0; step < 60; step++) {
      const who = roll(2);
      const own = drawn[who]!;
      const person = here[who]!;
      // Only markups that the page shows at the moment can be changed or erased. After a reload
      // the person may own more than the sheet has yet.
      const ids = [...own.keys()].filter((drawnId) => person.drawing.store.has(drawnId));
      // With no markup to choose from, roll gets 1 instead of 0 and the id is undefined, which the
      // cases below check for.
      const id = ids[roll(ids.length || 1)];
      const isIn = person.state.you !== null; // a new page shows no drawing before
      // Of 13 equal chances, 0 to 3 draw something new, 4 to 6 change, 7 erases, 8 stops the
      // server, 9 starts it, 10 switches the loss of answers, 11 reloads the page and 12 brings
      // back what was erased last. Without a markup, 4 to 7 draw as well. Before the server's
      // greeting only 8 to 10 are possible.
      const what = isIn ? roll(13) : 8 + roll(3);
      if (what < 4 || (what < 8 && !id)) {
        own.set(`${who}-${step}`, "new");
        person.draw(`${who}-${step}`, "new");
      } else if (what < 7 && id) {
        own.set(id, `at ${step}`);
        person.draw(id, `at ${step}`);
      } else if (what < 8 && id) {
        own.delete(id);
        erased[who] = id;
        person.erase(id);
      } else if (what === 8) server.live.stop();
      else if (what === 9) server.live.isDown = false;
      else if (what === 10) server.live.losesAnswers = !server.live.losesAnswers;
      else if (what === 12) {
        const back = erased[who];
        if (!back) continue;
        own.set(back, `back at ${step}`);
        person.draw(back, `back at ${step}`);
        erased[who] = null;
      } else {
        await settle(1); // the browser's database has it by now
        person.connection.stop();
        here[who] = join(person.email, person.kept);
      }
      // Two steps in three follow the one before without a pause, so that changes pile up and
      // cross with breaks. The others wait for up to five seconds, which may or may not be enough
      // to reconnect.
      if (roll(3) === 0) await settle(roll(5000));
    }
    // The server has to be up and answering before the last wait, or the sheets could not come
    // together at all.
    Object.assign(server.live, { isDown: false, losesAnswers: false });
    await settle(60_000);
    // What each person meant to leave, from both maps, in the form that a sheet has. The whole of
    // "id:text" is sorted, so "0-10:new" comes before "0-1:new", because a digit sorts before the
    // colon.
    const expected = drawn
      .flatMap((own) => Array.from(own, ([id, text]) => `${id}:${text}`))
      .sort()
      .join(" ");
    expect([here[0]!.sheet, here[1]!.sheet]).toEqual([expected, expected]);
    expect(here.map(({ state, kept }) => [state.changes.pending, kept.entries.size])).toEqual([
      [0, 0],
      [0, 0],
    ]);
  },
);
