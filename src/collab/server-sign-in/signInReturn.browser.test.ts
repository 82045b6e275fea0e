/*
 * Tests in a real browser page what happens to the address, the storage and the toasts when a
 * person returns from a provider or signs out in another window. Each return is played by setting
 * the hash and calling `offerSessionServer` again, as start-up would.
 */
import { appStore } from "@app/state/app-store/appStore";
import { chestHooks } from "@app/toolchest/chestHooks";
import { afterEach, expect, test, vi } from "vitest";
import { setSessionServer } from "../hubSettings";
import { playInPage } from "../test-server/playInPage";
import { TestSessionServer } from "../test-server/TestSessionServer";
import { noteLeaving, offerSessionServer } from "./signInReturn";
import { currentSignIn, keepSignIn, onSignOut } from "./signIns";

const SERVER = "http://sessions.example";

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
  chestHooks.server = undefined;
});

test("who comes back from a provider is signed in, and the code leaves the address", async () => {
  const server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(`${SERVER}/`);
  server.codes.set("code_of-Ann1", "ann@site.example");
  offerSessionServer();
  expect(chestHooks.server?.()).toBeNull();

  // No `noteLeaving` came before, so the code must not be redeemed. Nothing is awaited on this
  // path, so the toast can be checked at once.
  location.hash = "#/signin/code_of-Ann1"; // as a link that somebody sent
  offerSessionServer();
  expect(location.hash).not.toContain("code");
  expect(appStore.get().toast).toMatchObject({ kind: "error" });
  expect(server.tokens.size).toBe(0);

  noteLeaving(SERVER);
  location.hash = "#/signin/code_of-Ann1";
  offerSessionServer();
  expect(location.hash).not.toContain("code");
  // Polled, because the server is asked for its options and then for the sign-in.
  await expect.poll(() => appStore.get().toast?.text).toBe("Signed in as ann@site.example.");
  const [token] = server.tokens.keys();
  expect(chestHooks.server?.()).toEqual({ address: SERVER, headers: { Authorization: `Bearer ${token}` } });

  // Needed again, since the earlier return used up the note.
  noteLeaving(SERVER);
  location.hash = "#/signin/code_of-Eve2";
  offerSessionServer();
  await expect.poll(() => appStore.get().toast).toMatchObject({ text: "That sign-in has expired.", kind: "error" });
});

test("whoever signs out in another window is signed out here, too, and stays it", () => {
  const signIn = { token: "t", email: "ann@site.example", name: "Ann", expires: "2999-01-01", via: "password" };
  keepSignIn(SERVER, signIn);
  const signedOut = vi.fn();
  const stop = onSignOut(SERVER, signedOut);
  localStorage.setItem("quorvel-hub.signin", "{}"); // as the other window does
  // Browsers send no storage event to the window that wrote the change, so the test sends it
  // itself.
  dispatchEvent(new StorageEvent("storage", { key: "quorvel-hub.signin" }));
  expect([currentSignIn(SERVER), signedOut.mock.calls.length]).toEqual([null, 1]);
  keepSignIn("http://other.example", signIn);
  // Keeping a sign-in writes the whole map back, so a record left in memory would bring the ended
  // sign-in back into storage.
  expect(localStorage.getItem("quorvel-hub.signin")).not.toContain(SERVER);
  stop();
});
