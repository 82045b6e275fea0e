/*
 * Measures how one client copes with thousands of markups in a live session, with the session
 * server played in the page itself. The steps build on each other: 3000 markups arrive from Bob,
 * Ann puts 3000 of her own, her connection is cut, and at last she leaves and joins again with
 * 6000 waiting. The expectations only check that the markups arrive; times and long tasks are
 * logged and fail nothing.
 */
import { setProfile, setSessionServer } from "@app/collab/hubSettings";
import { currentLiveClient, LiveSessionClient, liveStore } from "@app/collab/session/client";
import { SessionServerApi } from "@app/collab/session/protocol";
import { square, TestPerson } from "@app/collab/session/testPerson";
import { playInPage } from "@app/collab/test-server/playInPage";
import { TestSessionServer } from "@app/collab/test-server/TestSessionServer";
import { frontDrawing } from "@app/state/drawing";
import { testForm } from "@quorvel/forms/fields/testForm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { showFrame, soon } from "./testFrame";

const SERVER = "http://sessions.example";
const [ANN, BOB] = ["ann@site.example", "bob@site.example"];
const PLAN = new Uint8Array(testForm({ price: { entries: "/FT /Tx" } }));
const api = new SessionServerApi(SERVER, { email: ANN, name: "Ann" });
let server: TestSessionServer;
// The function returned here is run by Vitest as the cleanup after the test: the client leaves
// before the frame it draws into goes.
beforeEach(async () => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(SERVER);
  setProfile({ name: "Ann", email: ANN });
  const leave = await showFrame();
  return async () => {
    currentLiveClient()?.leave(false);
    await leave();
    localStorage.clear();
  };
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * The name goes into the ids, so batches "a" and "b" don't overwrite each other and add up to
 * 6000.
 */
const many = (count: number, name: string) => Array.from({ length: count }, (_, i) => ({ ...square(`${name}${i}`, `text ${i}`), author: "Bob" }));
/**
 * Starts measuring at once; the function it returns ends the measurement and logs it. Each phase
 * needs a new one, as the observer is disconnected at the end.
 */
function watch() {
  const tasks: number[] = [];
  const observer = new PerformanceObserver((list) => { for (const e of list.getEntries()) tasks.push(Math.round(e.duration)); });
  observer.observe({ entryTypes: ["longtask"] });
  const start = performance.now();
  return async (name: string) => {
    const took = Math.round(performance.now() - start);
    // Entries for long tasks come late, so they get 1.5 seconds more. The time taken was read
    // before and leaves this wait out.
    await new Promise((r) => setTimeout(r, 1500));
    observer.disconnect();
    console.log(name, "took", took, "long tasks", tasks.length, "sum", tasks.reduce((a, b) => a + b, 0), "worst", tasks.toSorted((a, b) => b - a).slice(0, 8).join(" "));
  };
}
test("flood", async () => {
  const { id } = await api.create({ name: "L", invite: [BOB], restricted: true });
  const { id: docId } = (await api.addDocument(id, "plan.pdf", PLAN))!;
  LiveSessionClient.start(api, id);
  await soon(() => expect(liveStore.get()?.snapshot?.documents.length).toBe(1));
  await currentLiveClient()!.openDocument(docId);
  const store = frontDrawing()!.store;
  await soon(() => expect(frontDrawing()!.ownMarkups).not.toBe("unread"));
  await new Promise((r) => setTimeout(r, 1000));
  // Others' changes: messages made by the server, one each.
  const { payloadOf } = await import("@app/collab/session/shared-markups/localMarkups");
  const ops = many(3000, "b").map((m) => ({ t: "op", rid: `x-${m.id}`, op: { type: "put", docId, id: m.id, page: 1, parentId: null, payload: payloadOf(m), baseRev: 0 } }));
  // Bob has no client: his messages are handed straight to the server, and its replies are
  // dropped. His hello has to come before his changes.
  const line = server.live.connect(() => {}, () => {});
  line.receive(JSON.stringify({ t: "hello", v: 1, session: id, email: BOB, name: "Bob" }));
  await new Promise((r) => setTimeout(r, 500));
  // Begins after the messages were built, so that only their handling counts. The loop pauses
  // after every 50th, 60 times in all, to let the page work.
  let done = watch();
  // as from a network: one task each
  for (const [i, op] of ops.entries()) { line.receive(JSON.stringify(op)); if (i % 50 === 49) await new Promise((r) => setTimeout(r, 0)); }
  await soon(() => expect(store.size).toBe(3000));
  await done("others'");
  done = watch();
  store.put(many(3000, "a"));
  // Bob's 3000 and Ann's 3000. The server having them isn't enough: the client must also have
  // nothing pending.
  await soon(() => expect(server.live.sessions.get(id)!.markups.size).toBe(6000));
  await soon(() => expect(liveStore.get()!.pending).toBe(0));
  await done("own");
  done = watch();
  server.live.cut(ANN);
  // This fixed wait is part of the logged time, which is therefore about three seconds at least;
  // the long tasks tell more here.
  await new Promise((r) => setTimeout(r, 3000));
  await done("welcome again");
  currentLiveClient()!.leave(false);
  await new Promise((r) => setTimeout(r, 500));
  done = watch();
  LiveSessionClient.start(api, id);
  await soon(() => expect(liveStore.get()?.snapshot?.documents.length).toBe(1));
  await currentLiveClient()!.openDocument(docId);
  // The front drawing is asked for again, since `store` was taken before the client left.
  await soon(() => expect(frontDrawing()!.store.size).toBe(6000));
  await done("joined");
  expect(store).toBeTruthy();
});
