/*
 * Plays a session server inside the page and offers it the markups of two uploaded files through
 * FirstOffers, then looks at what the server holds. Each offer is awaited before the next file is
 * added, so the stored markups can be read straight after the end.
 */
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { afterEach, expect, test, vi } from "vitest";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { SessionServerApi } from "../protocol/SessionServerApi";
import { square } from "../testPerson";
import { FirstOffers } from "./fileMarkups";

const [ANN, BOB] = ["ann@site.example", "bob@site.example"];

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a new session has the markups of its drawings from the person who starts it, before anybody else opens them", async () => {
  const logged = vi.spyOn(console, "warn").mockImplementation(() => {});
  const server = new TestSessionServer();
  playInPage(server, "http://sessions.example");
  const api = new SessionServerApi("http://sessions.example", { email: ANN, name: "Ann" });
  const { id } = await api.create({ name: "Review", invite: [BOB], restricted: true });
  const offers = new FirstOffers(api, id);
  const note = { ...square("note", "Cy's"), author: "Cy" };
  const file = await pdfWithMarkups(plainFile(SITE_PLAN), [note], { fonts: null, heldIds: new Set() });
  // Nine zero bytes are no PDF: reading them fails, which gives the one expected warning, and the
  // offer still resolves.
  for (const bytes of [file, new Uint8Array(9)]) {
    const document = await api.addDocument(id, "plan.pdf", bytes);
    await offers.offer(document!.id, bytes);
  }
  offers.end();
  const sent = [...server.live.sessions.get(id)!.markups.values()];
  // The file names Cy as author, yet the owner is Ann, whose connection sent the markup.
  expect(sent.map((markup) => [markup.id, markup.owner])).toEqual([["note", ANN]]);
  expect(logged).toHaveBeenCalledTimes(1);
});
