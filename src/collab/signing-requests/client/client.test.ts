/*
 * Tests the sender's and the signer's side of signing requests against a TestSessionServer, then
 * the plain functions for lists of people and places on sheets. The server runs inside the page,
 * except in the first test, which talks to it over HTTP. Sending leaves a sender key in the faked
 * local storage, and later calls for the same sender depend on it. Signers act through links that
 * the tests take straight from the server object, and its request log shows when RequestWatch has
 * asked.
 */
import { fakeStorage } from "@app/model/testStorage";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { rectFromCoords, rectsIntersect } from "@quorvel/core/geometry/rect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { register, signOut } from "../../server-sign-in/signingIn";
import { playInPage } from "../../test-server/playInPage";
import { serveOverHttp } from "../../test-server/serveOverHttp";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { placeInList, readRecipientList, recipientProblem, signersOf } from "./recipients";
import { canAskAgain, type SentRequest } from "./requestRecords";
import { RequestWatch } from "./requestWatch";
import { keepSenderKey } from "./senderKeys";
import { carryPlace, layOutPlaces, readTypedPlace, signaturePlaceText } from "./signaturePlaces";
import { declineLink, fetchLinkedPdf, openLink, signLink } from "./signerLink";
import {
  askAgain,
  cancelRequest,
  fetchSignedCopy,
  listRequests,
  type SignerToAsk,
  sendRequest,
} from "./signingRequests";

const SERVER = "http://sessions.example";
const SENDER = { server: SERVER, email: "ann@site.example" };
/**
 * The last character becomes two bytes above 127, so a transfer that treats the file as plain
 * ASCII text would change it and fail the comparisons.
 */
const PDF = new TextEncoder().encode("%PDF-1.7 and every byte after it: \u00ff");
const place = { page: 0, rect: rectFromCoords(10, 20, 110, 50) };
const bob: SignerToAsk = { name: "Bob", email: "bob@site.example", place };
const cat: SignerToAsk = { name: "Cat", email: "cat@site.example", role: "Client", place };

let server: TestSessionServer;
beforeEach(() => {
  fakeStorage();
  server = new TestSessionServer();
  playInPage(server, SERVER);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a drawing goes out, is signed by everyone, and comes back, over a real connection", async () => {
  // Takes away what the setup put in place of the page's own functions, so that the requests
  // really go over the network.
  vi.unstubAllGlobals();
  const { address, close } = await serveOverHttp(server);
  try {
    const sender = { server: address, email: "ann@site.example" };
    const { id, signers } = await sendRequest(sender, { title: "plan.pdf", pdf: PDF, signers: [bob, cat] });
    expect(signers.map(({ name, status, role }) => [name, status, role])).toEqual([
      ["Bob", "sent", ""],
      ["Cat", "sent", "Client"],
    ]);
    const link = { server: address, token: server.linkOf("cat@site.example") };
    expect(await openLink(link)).toEqual({
      ...{ title: "plan.pdf", from: "ann@site.example", name: "Cat" },
      ...{ position: 2, of: 2, field: place },
    });
    expect(await fetchLinkedPdf(link)).toEqual(PDF);
    // Cat signs before Bob although she is second in the list. The request is complete once both
    // have signed, and then the links stop working.
    await signLink(link, "typed", "data:image/png;base64,AA==");
    await signLink({ ...link, token: server.linkOf("bob@site.example") }, "drawn", "data:image/png;base64,AA==");
    expect(server.requests[0]!.status).toBe("completed");
    await expect(openLink(link)).rejects.toThrow("This link no longer works.");
    expect(id).toBe(server.requests[0]!.id);
  } finally {
    close();
  }
});

test("only the holder of the sender key sees and changes what was sent", async () => {
  const { id } = await sendRequest(SENDER, { title: "plan.pdf", pdf: PDF, signers: [bob] });
  // Nobody has signed yet, so the copy is still the file as it was sent.
  expect(await fetchSignedCopy(SENDER, id)).toEqual(PDF);
  expect((await askAgain(SENDER, id, 0, "remind")).signers[0]!.reminders).toBe(1);
  // Read just before the resend: "resend" must replace the signer's link with a new one, while
  // "remind" above raised the count of reminders.
  const before = server.linkOf("bob@site.example");
  await askAgain(SENDER, id, 0, "resend");
  expect(server.linkOf("bob@site.example")).not.toBe(before);

  localStorage.setItem("quorvel-hub.senderKeys", "{}"); // another browser
  await expect(listRequests(SENDER)).rejects.toThrow("Enter your sender key first.");
  expect(keepSenderKey(SENDER, "short")).toBe(false);
  expect(keepSenderKey({ ...SENDER, email: " " }, server.senderKeys.get(SENDER.email)!)).toBe(false);
  // The key is kept under the address without its space and in small letters. That is why the
  // cancellation below, which uses SENDER as written, finds it.
  expect(keepSenderKey({ ...SENDER, email: " Ann@Site.example" }, server.senderKeys.get(SENDER.email)!)).toBe(true);
  expect((await cancelRequest(SENDER, id)).status).toBe("cancelled");
});

test("the sender hears at once when everyone has signed, and the watch rests then", async () => {
  vi.useFakeTimers();
  const completed = vi.fn();
  const watch = new RequestWatch(completed);
  const request = await sendRequest(SENDER, { title: "plan.pdf", pdf: PDF, signers: [bob, cat] });
  watch.watch(SENDER, [request]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server.log.filter((line) => line === "GET /api/sign-requests")).toEqual([]); // the socket is open
  // The check stands before each signature, so completed may not be called after Bob's alone.
  // After Cat's it must have been called once.
  for (const signer of [bob, cat]) {
    expect(completed).not.toHaveBeenCalled();
    await signLink({ server: SERVER, token: server.linkOf(signer.email) }, "typed", "");
  }
  expect(completed).toHaveBeenCalledExactlyOnceWith(SENDER, expect.objectContaining({ status: "completed" }));
  // With nothing left to wait for, no timer may keep running.
  expect(vi.getTimerCount()).toBe(0);
  // Following another sender drops the list of the one before, so Eve doesn't see Ann's requests.
  watch.watch({ ...SENDER, email: "eve@site.example" });
  expect(watch.store.get().requests).toEqual([]);
  watch.stop();
});

test("after a sign-out nothing of what was sent is left, or followed any longer", async () => {
  await register(SERVER, SENDER.email, "Ann", "correct horse");
  const watch = new RequestWatch(() => {});
  watch.watch(SENDER, [await sendRequest(SENDER, { title: "plan.pdf", pdf: PDF, signers: [bob] })]);
  expect(watch.store.get().requests).toHaveLength(1);
  await signOut(SERVER);
  // The signature comes after the sign-out. A watch that still listened would put the request back
  // into its store.
  await signLink({ server: SERVER, token: server.linkOf("bob@site.example") }, "drawn", "data:image/png;base64,AA==");
  expect(watch.store.get().requests).toEqual([]);
});

test("without sockets the server is asked, soon at first and later again after a failure", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("WebSocket", undefined);
  const watch = new RequestWatch(() => {});
  await sendRequest(SENDER, { title: "plan.pdf", pdf: PDF, signers: [bob] });
  watch.watch(SENDER);
  const asked = () => server.log.filter((line) => line === "GET /api/sign-requests").length;
  // Checks the limit from both sides: nothing after 2999 ms, the first question at 3000.
  await vi.advanceTimersByTimeAsync(2999);
  expect(asked()).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect([asked(), watch.store.get().requests.length]).toEqual([1, 1]);
  // In this mode the server turns the question down. The watch must then wait longer: the next
  // 29,999 ms bring no third question.
  server.config = { mode: "accounts" };
  await vi.advanceTimersByTimeAsync(3000);
  expect(asked()).toBe(2);
  await vi.advanceTimersByTimeAsync(29_999);
  expect(asked()).toBe(2);
  server.config = {};
  await declineLink({ server: SERVER, token: server.linkOf(bob.email) }, "Wrong sheet");
  // A minute has room for many questions 3 seconds apart, yet just one is added. It finds the
  // request declined, and with no open request left the asking ends.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([asked(), watch.store.get().requests[0]!.status]).toEqual([3, "declined"]);
  watch.stop();
});

test("a new link is for open requests and people who haven't answered", () => {
  // canAskAgain is given nothing but the two statuses here; the cast spares the other fields.
  const can = (request: string, signer: string) => canAskAgain({ status: request } as SentRequest, { status: signer });
  expect([can("out", "viewed"), can("expired", "expired"), can("out", "signed"), can("completed", "sent")]).toEqual([
    ...[true, true, false, false],
  ]);
});

test("a table of people is read with or without headings, and tells which rows are wrong", () => {
  const csv = `Signer;E-mail address;Signing order;Drawing
Bob;bob@site.example;2;
\n;nobody@site.example;;
Cat;cat@site;;
Cat;cat@site.example;x;Plan.PDF
Cat;CAT@site.example;;plan
Dan;dan@site.example;1;
Eve;;;`;
  const list = readRecipientList(csv);
  // Rows are sorted by signing order, and those without one come last. The "x" is no number, so
  // Cat has no order and follows Dan (1) and Bob (2); list.lines below keeps the matching line
  // numbers 8, 2 and 6.
  expect(list.rows).toEqual([
    { name: "Dan", email: "dan@site.example", order: 1 },
    { name: "Bob", email: "bob@site.example", order: 2 },
    { name: "Cat", email: "cat@site.example", file: "Plan.PDF" },
  ]);
  expect([list.read, list.lines]).toEqual([7, [8, 2, 6]]);
  expect(list.rejected.map(({ line, reason }) => `${line}: ${reason}`)).toEqual([
    ...["4: No name", "5: Not an e-mail address", "7: Already listed", "9: No e-mail"],
  ]);
  // With no headings the columns count by position: name, e-mail, role, order, file.
  expect(readRecipientList("Bob,bob@site.example,Client,3,a.pdf").rows).toEqual([
    { name: "Bob", email: "bob@site.example", role: "Client", order: 3, file: "a.pdf" },
  ]);
  // In small letters this role is a property that plain objects inherit. A lookup of heading words
  // in such an object would find it and take the row for headings.
  expect(readRecipientList("Bob,bob@site.example,Constructor").rows).toMatchObject([
    { name: "Bob", role: "Constructor" },
  ]);
  expect(readRecipientList("Bob,BOB@site.example", list.rows).rejected).toMatchObject([{ reason: "Already listed" }]);
  expect(recipientProblem({ name: "Bob", email: "bob@site.example" }, new Set(list.rows.map(placeInList)))).toBe(
    "Already listed",
  );

  const names = (file: string, isOneEach: boolean) =>
    signersOf(file, list.rows, isOneEach).map((people) => people.map(({ name }) => name).join());
  // A person without a file signs each drawing, one with a file just that one, so Cat is missing
  // for the roof. The flag makes a group of each person instead of one group for all.
  expect([names("plan.pdf", false), names("roof.pdf", true)]).toEqual([["Dan,Bob,Cat"], ["Dan", "Bob"]]);
  expect(signersOf("roof.pdf", [{ ...bob, file: "plan" }], false)).toEqual([]);
});

const a4 = (rotation = 0) => makePageGeometry(0, rectFromCoords(0, 0, 600, 800), { rotation });

test.each([0, 90, 180, 270])(
  "boxes without a place stand bottom right as the sheet is seen, turned by %i",
  (rotation) => {
    const laidOut = layOutPlaces([a4(), a4(rotation)], null, 10);
    if (!laidOut.ok) throw new Error(laidOut.reason);
    const rects = laidOut.places.map(({ rect }) => rect);
    // Each box is 180 by 48 as seen, 36 from the right and lower edges. On a sheet turned by 90
    // the seen corner is the stored upper right one: 600 - 564 and 800 - 764 are both 36, and
    // width and height change places.
    const corner = {
      0: [384, 36, 564, 84],
      90: [516, 584, 564, 764],
      180: [36, 716, 216, 764],
      270: [36, 36, 84, 216],
    };
    const { x1, y1, x2, y2 } = rects[0]!;
    expect([x1, y1, x2, y2]).toEqual(corner[rotation as 0]);
    expect(laidOut.places.every(({ page }) => page === 1)).toBe(true);
    // Compares each box with those before it, so each pair is checked once.
    expect(rects.some((rect, index) => rects.slice(0, index).some((other) => rectsIntersect(rect, other)))).toBe(false);
  },
);

test("boxes fill one column after the other, and a sheet without room for them is refused", () => {
  const first = { page: 0, rect: rectFromCoords(300, 700, 500, 760) };
  const laidOut = layOutPlaces([a4()], first, 12);
  // The boxes are 60 high with a gap of 6, so they step down by 66. Eleven fit, from 700 to 40;
  // the next would start at -26, below the sheet. The twelfth starts a column to the left: 300 -
  // 200 - 6 = 94.
  expect(laidOut.ok && laidOut.places.map(({ rect }) => [rect.x1, rect.y1])).toEqual([
    ...[700, 634, 568, 502, 436, 370, 304, 238, 172, 106, 40].map((y) => [300, y]),
    [94, 700],
  ]);
  // A first box as large as the sheet leaves no room for a second one.
  expect(layOutPlaces([a4()], { page: 0, rect: a4().cropBox }, 2)).toMatchObject({ ok: false });
  expect(layOutPlaces([a4()], { ...first, page: 3 }, 1)).toMatchObject({
    reason: "The file has no sheet 4 (it has 1)",
  });
  expect(layOutPlaces([], null, 1)).toMatchObject({ reason: "The file has no sheets" });
});

test("a place is carried to sheets of another size and turn as people see it", () => {
  const wide = makePageGeometry(0, rectFromCoords(0, 0, 1600, 1200), { rotation: 90 }); // seen 1200 by 1600
  // The target is seen twice as large, so the box becomes 120 to 240 across and 160 to 320 up. In
  // the stored, unturned sheet the height runs along x from the far end: 1600 - 320 = 1280 and
  // 1600 - 160 = 1440. The fifth page becomes the single one there is.
  const carried = carryPlace({ page: 4, rect: rectFromCoords(60, 80, 120, 160) }, Array(5).fill(a4()), [wide]);
  expect(carried).toEqual({ page: 0, rect: rectFromCoords(1280, 120, 1440, 240) });
  expect(signaturePlaceText(carried)).toBe("Page 1, box 1280, 120 to 1440, 240 pt");
  expect(signaturePlaceText(null)).toBe("Last sheet, bottom right");
});

// The values stand in the order page, left, bottom, right, top. In the last row the box is 17 - 10
// = 7 wide, one short of the least width, while its height of 30 is enough.
test.each([
  [["1", "10", "20", "", "50"], "Fill in the page and the four sides, as numbers."],
  [["1.5", "10", "20", "90", "50"], "The page must be a whole number from 1."],
  [["3", "10", "20", "90", "50"], "This file has 2 sheets."],
  [["1", "10", "20", "17", "50"], "The box is too small: at least 8 by 4 pt."],
])("a typed place is checked (%#)", ([page, left, bottom, right, top], reason) => {
  const typed = { page: page!, left: left!, bottom: bottom!, right: right!, top: top! };
  expect(readTypedPlace(typed, 2)).toEqual({ ok: false, reason });
});
