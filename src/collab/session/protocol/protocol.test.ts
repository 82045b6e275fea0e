/*
 * Tests the protocol from both ends: SessionServerApi talks to a test server, and
 * readServerMessage is fed frames as a socket would deliver them. The first test goes over a real
 * HTTP connection, the next ones replace the server's answer, and the last needs no server. Every
 * test gets a fresh server, and stubbed globals are put back afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { playInPage } from "../../test-server/playInPage";
import { serveOverHttp } from "../../test-server/serveOverHttp";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { readServerMessage } from "./readMessage";
import { SessionServerApi } from "./SessionServerApi";

const ANN = { email: "ann@site.example", name: "Ann" };
const PDF = new TextEncoder().encode("%PDF-1.7 and every byte after it: \u00ff");

let server: TestSessionServer;
beforeEach(() => {
  server = new TestSessionServer();
});
afterEach(() => void vi.unstubAllGlobals());

test("a session is made, found and taken away over a real connection", async () => {
  const { address, close } = await serveOverHttp(server);
  try {
    // The spaces and slashes around the address must go: the failure text at the end of this test
    // names the bare address.
    const api = new SessionServerApi(` ${address}// `, ANN);
    const { id, code } = await api.create({ name: "Level 2", invite: ["bob@site.example"], restricted: true });
    expect(await api.byCode(code)).toMatchObject({
      id,
      name: "Level 2",
      attendees: 2,
      owner: ANN.email,
      state: "open",
    });
    // The name holds "#", "&" and spaces, which would cut or split the query if they weren't
    // encoded.
    const document = (await api.addDocument(id, "plan #1 & 2.pdf", PDF))!;
    expect([document.name, await api.document(id, document.id)]).toEqual(["plan #1 & 2.pdf", PDF]);
    expect(await api.markups(id)).toMatchObject({ info: { id }, documents: [document], markups: [] });
    expect([await api.revitMap(id, document.id), await api.report(id, "csv")]).toEqual([null, "csv of Level 2"]);
    await expect(api.document("..", "auth")).rejects.toThrow();
    // An id with a slash has to stay one segment of the path. The server then looks for a session
    // of that name, and doesn't answer for another route.
    await expect(api.document("../auth", "config")).rejects.toThrow("There is no such session.");
    await api.remove(id);
    expect(await api.list()).toEqual([]);
    close();
    await expect(api.list()).rejects.toThrow(
      `The session server at ${address} is not answering. Start the session server, and check its address in Settings.`,
    );
  } finally {
    close();
  }
});

test.each([
  [500, "not JSON", "The session server answered 500."],
  [403, '{"error":"Ask the owner."}', "Ask the owner."],
  [200, '{"sessions":[]}', "The session server's answer could not be read."],
])("an answer %i with %j is told in a sentence", async (status, text, sentence) => {
  playInPage(server, "http://s.example");
  vi.spyOn(server, "answer").mockResolvedValue(new Response(text, { status }));
  await expect(new SessionServerApi("http://s.example", ANN).list()).rejects.toThrow(sentence);
});

/**
 * Readable but untidy: the code has dashes, the owner a space and a capital, and the state is
 * unknown.
 */
const info = { id: "s", name: "Level 2", code: "123-456-789", owner: " Ann@Site.example", state: "odd" };

test("of what a server sends, only what can be read reaches the page", () => {
  const read = (message: unknown) => readServerMessage(JSON.stringify(message));
  for (const frame of ["", "{", "null", "[]", '"ack"', new ArrayBuffer(3)]) expect(readServerMessage(frame)).toBeNull();
  // Each of these lacks something that its kind can't do without, or has a kind that isn't known.
  // The second docId fails for its control character, and the welcome for markups that are no
  // list.
  const unusable = [
    { t: 1 },
    { t: "pong" },
    { t: "__proto__" },
    { t: "ack" },
    { t: "markup", markup: { id: "a" } },
    { t: "markup", markup: { docId: "d\u0000", id: "a" } },
    { t: "welcome", you: { id: "ann" }, snapshot: { info, documents: [], markups: "all" } },
    { t: "info", info: [] },
  ];
  for (const message of unusable) expect(read(message)).toBeNull();

  expect(read({ t: "info", info })).toEqual({
    t: "info",
    info: {
      ...{ id: "s", name: "Level 2", code: "123456789", owner: "ann@site.example" },
      ...{ state: "open", restricted: false },
    },
  });
  const colour = "url(https://elsewhere.example)";
  const attendee = {
    id: "BOB@site.example",
    name: "\u202eBob\u0007",
    status: "owner",
    permissions: ["fullControl", "root"],
    colour,
    page: 0,
  };
  expect(read({ t: "attendee", attendee })).toMatchObject({
    attendee: {
      id: "bob@site.example",
      name: "Bob",
      status: "waiting",
      permissions: ["fullControl"],
      colour: "#6b7280",
      page: null,
    },
  });
  // A revision sent as text counts as 0. The page 1e99 is beyond the safe integers and becomes 1,
  // and neither status has the two texts that it needs.
  const markup = { docId: "d", id: "a", payload: { length: 3 }, rev: "9", page: 1e99, statuses: [null, { model: 1 }] };
  expect(read({ t: "markup", markup, removed: [null, markup] })).toMatchObject({
    markup: { id: "a", payload: "", rev: 0, page: 1, statuses: [], deleted: false, parentId: null },
    removed: [{ id: "a" }],
  });
  // Written as text, because `__proto__` in an object literal would set the prototype and be
  // missing from the JSON.
  const reads = readServerMessage('{"t":"reads","reads":{"__proto__":{"a":2.5},"d":7}}');
  expect(reads).toEqual({
    t: "reads",
    reads: new Map([
      ["__proto__", new Map([["a", 2]])],
      ["d", new Map()],
    ]),
  });
});
