/*
 * Tests signing in against a test server that stands in for the network. They cover how sign-ins
 * are kept, expire and end, what requests and socket addresses carry, and how refusals and returns
 * from a provider are read. The sign-in store belongs to the module and outlives a test, so each
 * test's record is removed afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { playInPage } from "../test-server/playInPage";
import { TestSessionServer } from "../test-server/TestSessionServer";
import { authHeaders, currentSignIn, keepSignIn, onSignOut, socketAddress } from "./signIns";
import {
  fetchAuthConfig,
  oidcStartAddress,
  parseSignInReturn,
  redeemSignIn,
  register,
  signIn,
  signOut,
} from "./signingIn";

const SERVER = "http://sessions.example";
let server: TestSessionServer;

beforeEach(() => {
  server = new TestSessionServer();
  playInPage(server, SERVER);
});
afterEach(() => {
  keepSignIn(SERVER, null);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("people are signed in at a server, whatever ends its address, until that expires", async () => {
  await register(SERVER, "ann@site.example", "Ann", "correct horse");
  // Signing in with "//" and asking with "/" or nothing must meet in one record, as ending slashes
  // are cut from the key.
  const { token } = (await signIn(`${SERVER}//`, "ann@site.example", "correct horse"))!;
  expect(currentSignIn(SERVER)).toMatchObject({ name: "Ann", via: "password", token });
  expect(authHeaders(`${SERVER}/`, "ann@site.example")).toEqual({ Authorization: `Bearer ${token}` });
  expect(socketAddress("https://other.example/")).toBe("wss://other.example/ws");
  expect(socketAddress(SERVER, "/ws/sign")).toBe(`ws://sessions.example/ws/sign?token=${token}`);

  // Two hours on, the sign-in is over: the bearer token gives way to the plain user header, or to
  // nothing without an address.
  vi.useFakeTimers({ now: Date.now() + 7_200_000 });
  expect(authHeaders(SERVER, "ann@site.example")).toEqual({ "X-Quorvel-User": "ann@site.example" });
  expect(authHeaders(SERVER)).toEqual({});
  await signOut(SERVER);
  // An expired sign-in has no token worth ending, so `signOut` drops the record and sends no
  // request.
  expect(server.log.filter((line) => line.includes("sign-out"))).toEqual([]);
});

test("a clock that is ahead by hours ends no sign-in at once", async () => {
  vi.useFakeTimers({ now: Date.now() });
  const answer = vi.spyOn(server, "answer");
  const account = { email: "ann@site.example", name: "Ann" };
  // By this clock the new sign-in ended two hours ago. It is kept with an end twelve hours from
  // now instead, so it still counts.
  const expires = new Date(Date.now() - 7_200_000).toISOString();
  answer.mockImplementation(async () => Response.json({ token: "t", account, expires }));
  await signIn(SERVER, "ann@site.example", "correct horse");
  expect(currentSignIn(SERVER)?.token).toBe("t");
});

test("nobody goes on in the name of who was there before, signed in or not", async () => {
  const told = { signed: vi.fn(), unsigned: vi.fn() };
  // Registered while nobody is signed in. Ann's own sign-in under the same address is no change of
  // person, so this listener stays silent until Bob comes.
  onSignOut(SERVER, told.unsigned, "ann@site.example");
  await register(SERVER, "ann@site.example", "Ann", "correct horse");
  onSignOut(SERVER, told.signed);
  // A change at another server wakes the listeners too, but the person at this one is the same.
  keepSignIn("http://other.example", null);
  expect(told.unsigned).not.toHaveBeenCalled();
  await register(SERVER, "bob@site.example", "Bob", "correct horse"); // as when Ann's sign-in has expired
  expect([told.signed.mock.calls.length, told.unsigned.mock.calls.length]).toEqual([1, 1]);
});

test("a sign-out holds here even when the server doesn't hear of it", async () => {
  await register(SERVER, "ann@site.example", "Ann", "correct horse");
  // Only the request fails; the record was removed before it.
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("no network")));
  await signOut(SERVER);
  expect(currentSignIn(SERVER)).toBeNull();
  expect(await fetchAuthConfig(SERVER)).toBeNull();
  // The message names the address as it was given, ending slash included.
  await expect(signIn(`${SERVER}/`, "a", "b")).rejects.toThrow(`The session server at ${SERVER}/ is not answering.`);
});

// In turn: an error text in JSON, a body that is no JSON and leaves only the status, and a
// successful answer whose token is a number.
test.each([
  [new Response('{"error":"Wrong password."}', { status: 401 }), "Wrong password."],
  [new Response("<html>", { status: 502 }), "The session server answered 502."],
  [new Response('{"token":7}'), "The session server's answer could not be read."],
])("a refusal is told in the server's words, and nobody is signed in (%#)", async (answer, sentence) => {
  vi.stubGlobal("fetch", async () => answer);
  await expect(signIn(SERVER, "ann@site.example", "x")).rejects.toThrow(sentence);
  expect(currentSignIn(SERVER)).toBeNull();
});

test("a provider sends people back with a code that signs them in", async () => {
  server.codes.set("code_of-Ann1", "ann@site.example");
  expect(parseSignInReturn("#/signin/code_of-Ann1")).toEqual({ code: "code_of-Ann1" });
  expect(await redeemSignIn(SERVER, "code_of-Ann1", "Entra")).toMatchObject({
    email: "ann@site.example",
    via: "Entra",
  });
  expect(oidcStartAddress(`${SERVER}/`, "https://x.example/?a")).toBe(
    `${SERVER}/api/auth/oidc/start?return=https%3A%2F%2Fx.example%2F%3Fa`,
  );
  // In turn: a code of fewer than ten characters, a slash after the code, another page, and no
  // fragment.
  const others = ["#/signin/short", "#/signin/code_of-Ann1/x", "#/settings", ""];
  expect(others.map(parseSignInReturn)).toEqual([null, null, null, null]);
  expect(parseSignInReturn("#/signin-failed/%zz")).toEqual({ error: "Sign-in failed." });
  // The decoded text is cut at 300 characters: "No " takes 3, which leaves 297 of the 400.
  expect(parseSignInReturn(`#/signin-failed/No%20${"x".repeat(400)}`)).toEqual({ error: `No ${"x".repeat(297)}` });
});
