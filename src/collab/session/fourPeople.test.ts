import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { playInPage } from "../test-server/playInPage";
import { TestSessionServer } from "../test-server/TestSessionServer";
import { SessionServerApi } from "./protocol/SessionServerApi";
import type { SessionMarkup } from "./protocol/sessionRecords";
import { dice, square, TestPerson } from "./testPerson";

const SERVER = "http://sessions.example";
/** The owner, two others, and one of them in a second window. */
const PEOPLE = ["ann@site.example", "bob@site.example", "cat@site.example", "bob@site.example"];
/** What people do, and what befalls them. */
const ACTIONS = [
  ...["draw", "draw", "draw", "change", "change", "change", "change", "erase", "undo", "redo", "answer", "review"],
  ...["stop", "start", "lose", "cut", "crash", "rights"],
];

let server: TestSessionServer;
let session: string;
let docId: string;
let here: TestPerson[];

beforeEach(async () => {
  vi.useFakeTimers();
  setCurrentAdapter(fakeAdapter());
  server = new TestSessionServer();
  playInPage(server, SERVER);
  const api = new SessionServerApi(SERVER, { email: PEOPLE[0]!, name: "Ann" });
  ({ id: session } = await api.create({ name: "Review", invite: PEOPLE.slice(1), restricted: true }));
  docId = (await api.addDocument(session, "plan.pdf", new TextEncoder().encode("%PDF-1.7")))!.id;
  here = PEOPLE.map((email) => new TestPerson(SERVER, session, email, docId));
  await settle();
});
afterEach(() => {
  for (const { connection } of here) connection.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const settle = (milliseconds = 100) => vi.advanceTimersByTimeAsync(milliseconds);

function allow(email: string, mayDraw: boolean): void {
  const permissions = mayDraw ? (["markup", "saveCopy"] as const) : (["saveCopy"] as const);
  here[0]!.connection.send({ t: "permissions", email, permissions });
}

/** All that people see of the markups, from back to front, whichever way they came to them. */
const sheetOf = ({ drawing }: TestPerson) =>
  drawing.store
    .all()
    .map(({ id, page, contents, rect, inReplyTo, data }) =>
      JSON.stringify([id, page, contents, rect, inReplyTo, data["review.status"], data["review.history"]]),
    );

/** In the last ones a page is closed with changes of revisions that the restarted server counts anew. */
const SEEDS = [...Array.from({ length: 40 }, (_, seed) => seed + 1), 992, 2440, 3136, 8116, 14_864];

test.each(SEEDS)(
  "four people who change each other's markups end with the same sheet, and nobody's change is lost untold (%i)",
  async (seed) => {
    const roll = dice(seed * 7919);
    // Where all draw under one name, the others may change what is the owner's, too: the owner's page does it for them.
    const author = seed % 2 ? "All" : null;
    for (const person of here) person.author = author ?? "";
    const histories = here.map(({ drawing }) => new MarkupHistory(drawing.store, { windowMs: 0 }));
    const told = PEOPLE.map(() => 0);
    /** How many messages a person has had, in all of their windows. */
    const toldTo = (person: string) =>
      PEOPLE.reduce(
        (sum, email, place) => sum + (email === person ? told[place]! + here[place]!.notices.length : 0),
        0,
      );
    /** What each person wrote last into a markup, with `toldTo` of then, and what stood there before each text. */
    const written = new Map<string, { email: string; id: string; text: string; toldBefore: number }>();
    const former = new Map<string, string>();
    const taken = new Set<string>();
    let older: ReadonlyMap<string, SessionMarkup> = new Map();
    const { live } = server;
    live.delay = seed % 3 ? 0 : 20;
    for (let step = 0; step < 60; step++) {
      const who = roll(4);
      const person = here[who]!;
      const { store } = person.drawing;
      const action = ACTIONS[roll(ACTIONS.length)]!;
      const before = store.all();
      const target = before[roll(before.length || 1)];
      const text = `text ${step}`;
      const id = `${who}-${step}`;
      const isIn = person.state.you !== null; // a new page shows no drawing before
      if (action === "stop") live.stop();
      else if (action === "start") live.isDown = false;
      else if (action === "lose") live.losesAnswers = !live.losesAnswers;
      else if (action === "cut") live.cut(person.email);
      else if (action === "crash") {
        await settle(1); // the browser's database has it by now
        person.connection.stop();
        told[who]! += person.notices.length;
        here[who] = new TestPerson(SERVER, session, person.email, docId, person.kept);
        here[who].author = person.author;
        histories[who] = new MarkupHistory(here[who].drawing.store, { windowMs: 0 });
      } else if (action === "rights") allow(PEOPLE[1 + roll(2)]!, roll(2) === 0);
      else if (isIn && (target || action === "draw")) {
        const writtenId = action === "change" ? target!.id : id;
        const { email } = person;
        if (/draw|change|answer/.test(action))
          written.set(`${writtenId} ${who}`, { email, id: writtenId, text, toldBefore: toldTo(email) });
        // Each has another clock. What they draw, or carry to another page, lies on top all the same.
        const createdAt = Date.now() - who * 20_000;
        if (action === "draw") store.put([{ ...square(id, text), author, createdAt }]);
        else if (action === "change") {
          former.set(text, target!.contents);
          const isCarried = step % 3 === 0;
          store.update(target!.id, { contents: text, ...(isCarried && { page: 1 - target!.page }) });
          if (isCarried) store.reorder(target!.id, "front");
        } else if (action === "answer")
          store.put([{ ...square(id, text), author, inReplyTo: target!.id, replyType: "reply" }]);
        else if (action === "erase") store.remove(target!.id);
        else if (action === "review") person.decide(target!.id, step % 2 ? "accepted" : "rejected");
        else histories[who]![action === "undo" ? "undo" : "redo"]();
        person.send();
        if (action === "draw") expect(store.ids.at(-1)).toBe(id);
        const isBack = /do$/.test(action);
        for (const one of before) if (!store.has(one.id) || (isBack && store.get(one.id) !== one)) taken.add(one.id);
      }
      if (live.delay > 0 && roll(2) === 0) await settle(roll(80));
      if (roll(3) === 0) await settle(roll(5000));
      const { markups } = live.sessions.get(session)!;
      if (step === 20) older = new Map(markups);
      if (step === 40 && seed % 4 === 0) {
        live.stop(); // it is restarted with what it had saved some time ago
        markups.clear();
        for (const [key, markup] of older) markups.set(key, markup);
        live.isDown = false;
      }
    }
    Object.assign(live, { isDown: false, losesAnswers: false });
    await settle(60_000);
    for (const email of PEOPLE.slice(1)) allow(email, true);
    await settle(60_000);

    const [first, ...others] = here.map(sheetOf);
    for (const sheet of others) expect(sheet).toEqual(first);
    const onServer = [...live.sessions.get(session)!.markups.values()].filter(({ deleted }) => !deleted);
    expect(first!.length).toBe(onServer.length);
    expect(here.map(({ state, kept }) => state.changes.pending + kept.entries.size)).toEqual([0, 0, 0, 0]);
    for (const { email, id, text, toldBefore } of written.values()) {
      let now = here[0]!.drawing.store.get(id)?.contents;
      while (now && now !== text) now = former.get(now);
      const isTold = taken.has(id) || toldTo(email) > toldBefore;
      expect(now === text || isTold, `${text} in ${id}`).toBe(true);
    }
  },
);
