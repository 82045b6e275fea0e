/*
 * Runs cloud accounts through their whole life in a real browser: signing in, using the connector,
 * renewing tokens, disconnecting, and sending drawings for signature. Live services are played by
 * replacing window.open and fetch, while other accounts use the application's own test services or
 * a folder of the browser's storage. The tests share one library, one local store and one hub
 * store. The clean-up after each test therefore matters: accounts or files left over would show up
 * in the next one's exact comparisons.
 */
import { hubStore } from "@app/state/hubStore";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { PERSONAL } from "../../library/store/libraryItems";
import { library, localStore } from "../../library/store/opened";
import { openLibrary } from "../../library/store/openLibrary";
import { envelopes, refreshEnvelope, sendForSignature, voidEnvelope } from "../eSignature";
import { samplePlan } from "../test-services/samplePlan";
import { urlBase64 } from "../urlBase64";
import { connectAccount, connectorOf, disconnectAccount, importRevitSheets } from "./connectAccount";

beforeAll(openLibrary);
afterEach(async () => {
  // The browser's own functions come back first, so the clean-up below doesn't run against a
  // played service.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  hubStore.set({ config: {} });
  for (const { id } of hubStore.get().accounts) await disconnectAccount(id);
  await library().delete((await library().list(PERSONAL, null)).map(({ id }) => id));
});

const namesInLibrary = async () => (await library().list(PERSONAL, null)).map(({ name }) => name);
const token = (id: string) => localStore().getKv(`token:${id}`);

/** Dropbox, made up here: whoever signs in comes back at once. Tokens are valid for a number of seconds. */
function playDropbox(change: (answer: URLSearchParams) => void = () => {}) {
  const asked: string[] = [];
  // Tests change seconds while the service is in use; each token answer reads it anew. The count
  // of renewals is also the number in the current tokens.
  const service = { asked, seconds: 3600, isDown: false, refreshed: 0 };
  let challenge = "";
  // Bound before the spy takes its place; otherwise the call below would end in the spy again.
  const open = window.open.bind(window);
  vi.spyOn(window, "open").mockImplementation((address, name, features) => {
    const query = new URL(String(address)).searchParams;
    expect(Object.fromEntries(query)).toMatchObject({ client_id: "app", code_challenge_method: "S256" });
    expect(query.get("redirect_uri")).toBe(`${location.origin}/oauth`);
    // Kept for the token request, which must prove that it comes from whoever opened this window.
    challenge = query.get("code_challenge")!;
    const answer = new URLSearchParams({ code: "code1", state: query.get("state")! });
    // The answer is right up to here, so a test can spoil one member and leave the others valid.
    change(answer);
    return open(`${query.get("redirect_uri")}?${answer}`, name, features);
  });
  const reach = window.fetch.bind(window);
  const tokens = async (form: URLSearchParams) => {
    if (form.get("grant_type") === "refresh_token") {
      // Each refresh token works once: after "refresh0" is used, only "refresh1" is taken. A
      // second renewal with the old token would get a 400.
      if (form.get("refresh_token") !== `refresh${service.refreshed}`) return new Response("", { status: 400 });
      service.refreshed++;
    } else {
      const verifier = new TextEncoder().encode(form.get("code_verifier")!);
      // The challenge sent at the start must be the SHA-256 digest of the verifier, in URL-safe
      // base64.
      const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", verifier));
      if (form.get("code") !== "code1" || urlBase64(digest) !== challenge) return new Response("", { status: 400 });
    }
    const { refreshed, seconds } = service;
    return Response.json({
      access_token: `access${refreshed}`,
      refresh_token: `refresh${refreshed}`,
      expires_in: `${seconds}`,
    });
  };
  vi.stubGlobal("fetch", async (input: RequestInfo | URL, init?: RequestInit) => {
    // Everything else still goes to the real fetch, since the page may load its own parts with it.
    if (!String(input).includes("dropboxapi.com")) return reach(input, init);
    const request = new Request(input, init);
    if (request.url.endsWith("/oauth2/token")) return tokens(new URLSearchParams(await request.text()));
    // Token requests have returned before this line, so the list holds only the sign-ins of file
    // requests.
    asked.push(request.headers.get("Authorization")!);
    return Response.json({ entries: [] });
  });
  hubStore.set({ config: { dropbox: { clientId: "app" } } });
  return service;
}

test("a live account is signed in to, renewed once when its token ends, and leaves nothing behind", async () => {
  const service = playDropbox();
  service.seconds = 1; // that is already over
  const account = (await connectAccount("dropbox"))!;
  expect(hubStore.get().accounts).toEqual([account]);
  // The hub store knows the account but not its tokens, which lie in the local store.
  expect(JSON.stringify(hubStore.get())).not.toContain("access0");
  const connector = await connectorOf(account.id);
  // Set between connecting and listing: the first token has ended, and the renewed one lasts for
  // both lists.
  service.seconds = 3600;
  // Both requests find the ended token at the same time. Renewal runs one at a time, and the
  // second one reads the stored tokens again, so both send "access1" after a single renewal.
  await Promise.all([connector.list(null), connector.list(null)]);
  expect([service.asked, service.refreshed]).toEqual([["Bearer access1", "Bearer access1"], 1]);

  await disconnectAccount(account.id);
  expect([await token(account.id), hubStore.get().accounts]).toEqual([null, []]);
  // The connector made earlier reads the tokens for each request, so it stops working too.
  await expect(connector.list(null)).rejects.toThrow("Connect the account again.");
  await expect(connectorOf(account.id)).rejects.toThrow("That account is no longer connected.");
});

// Each row spoils one member of the answer. The wrong code is refused by the played token service,
// hence the 400.
test.each<[string, (answer: URLSearchParams) => void, string]>([
  ["somebody else's answer", (answer) => answer.set("state", "other"), "Sign-in answer did not match; try again."],
  ["a refusal", (answer) => answer.set("error", "access_denied"), "Sign-in refused: access_denied"],
  ["a wrong code", (answer) => answer.set("code", "code2"), "Sign-in failed (400)."],
])("%s connects no account", async (_, change, message) => {
  playDropbox(change);
  await expect(connectAccount("dropbox")).rejects.toThrow(message);
  expect(hubStore.get().accounts).toEqual([]);
});

test("other messages are passed over, and closing the window ends the sign-in", async () => {
  playDropbox();
  const popup = { closed: false, close: () => {} };
  // This window never leads to an answer, so the sign-in waits until the test ends it.
  vi.mocked(window.open).mockReturnValue(popup as Window);
  const connecting = connectAccount("dropbox");
  const ended = vi.fn();
  // Attached at once, so that an early failure is noted.
  connecting.catch(ended);
  await vi.waitFor(() => expect(window.open).toHaveBeenCalled());
  // This message has the right origin but another type; the next has the right type but another
  // origin. Neither may end the sign-in.
  window.postMessage({ type: "other" }, location.origin);
  const answer = { type: "quorvel-oauth", code: "code1", state: "" };
  window.dispatchEvent(new MessageEvent("message", { origin: "https://evil.example", data: answer }));
  // Messages arrive later than the call that posts them, so the check needs a short wait.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(ended).not.toHaveBeenCalled();
  popup.closed = true;
  await expect(connecting).rejects.toThrow("Sign-in was closed before it finished.");
});

test("a folder of this computer takes files, and never over another one", async () => {
  const root = await navigator.storage.getDirectory();
  // The browser's private storage gives real folder handles without a dialog, which no one could
  // answer here.
  const folder = await root.getDirectoryHandle("Site", { create: true });
  await (await folder.getDirectoryHandle("Old", { create: true })).getFileHandle("a.pdf", { create: true });
  vi.stubGlobal("showDirectoryPicker", async () => folder);
  const account = (await connectAccount("local"))!;
  expect(account.label).toBe("Site");
  const connector = await connectorOf(account.id);
  // The second file gets the name ".plan (2).pdf" and leaves the first as it was, which the reads
  // below prove. Names with a leading dot don't appear in the list, yet can be read by id.
  for (const byte of [1, 2]) await connector.write(null, ".plan.pdf", Uint8Array.of(byte));
  // The ".." isn't followed: the file lands in "Old", as its listing shows.
  await connector.write("Old/../", "plan.pdf", Uint8Array.of(3));
  expect((await connector.list(null)).map(({ id }) => id)).toEqual(["Old"]);
  expect((await connector.list("Old")).map(({ id }) => id)).toEqual(["Old/a.pdf", "Old/plan.pdf"]);
  // A read that succeeds would give bytes instead of "outside" and fail the comparison.
  expect(await connector.read("../Site/.plan.pdf").catch(() => "outside")).toBe("outside");
  expect([await connector.read(".plan.pdf"), await connector.read(".plan (2).pdf")]).toEqual([
    Uint8Array.of(1),
    Uint8Array.of(2),
  ]);
  await expect(connector.write(null, "../plan.pdf", Uint8Array.of(4))).rejects.toThrow("can't be called");
  await root.removeEntry("Site", { recursive: true });
});

test("the sheets of a test account's model come into the library", async () => {
  const account = (await connectAccount("autodesk"))!;
  expect(account).toMatchObject({ label: "Autodesk (Revit) (test service)", mode: "test" });
  const connector = await connectorOf(account.id);
  let folder: string | null = null;
  // Folders come first in a list, so the first entry leads one level down each time.
  for (let level = 0; level < 3; level++) folder = (await connector.list(folder))[0]!.id;
  const model = (await connector.list(folder)).find(({ name }) => name.endsWith(".rvt"))!;
  expect(await importRevitSheets(account.id, model.id, () => {})).toBe(2);
  expect(await namesInLibrary()).toEqual(["M-101 Ground floor.pdf", "M-102 First floor.pdf"]);
});

test("a file is sent to be signed, and the signed copy comes back beside it, once", async () => {
  const account = (await connectAccount("docusign"))!;
  await expect(connectorOf(account.id)).rejects.toThrow("That account holds no files.");
  const plan = await samplePlan();
  const item = await library().upload(PERSONAL, null, "Contract.PDF", plan);
  await sendForSignature(item, account.id);
  // Sent twice, the file still has one envelope in the list, the one this call returned.
  const envelope = await sendForSignature(item, account.id);
  expect(await envelopes()).toEqual([envelope]);

  expect((await refreshEnvelope(envelope))?.status).toBe("sent");
  // Two refreshes at once may both learn that it is signed, but only one copy may come into the
  // library.
  await Promise.all([refreshEnvelope(envelope), refreshEnvelope(envelope)]);
  expect([await namesInLibrary(), await envelopes()]).toEqual([["Contract (signed).pdf", "Contract.PDF"], []]);
  const [signed] = await library().list(PERSONAL, null);
  expect(await library().read(signed!.id)).toEqual(plan);

  const again = await sendForSignature(item, account.id);
  // A blank reason is refused before anything changes, so the envelope is still listed.
  await expect(voidEnvelope(again, " ")).rejects.toThrow("Give a reason");
  expect(await envelopes()).toEqual([again]);
  await voidEnvelope(again, "Wrong drawing");
  expect(await envelopes()).toEqual([]);

  // One byte more than 25 MiB is already too large, though the message rounds it to 25.0.
  const large = await library().upload(PERSONAL, null, "large.pdf", new Uint8Array(25 * 1024 * 1024 + 1));
  await expect(sendForSignature(large, account.id)).rejects.toThrow("files up to 25 MB; this one is 25.0 MB.");
});

test.each([
  ["https://docusign.example/sender/1", true],
  ["javascript:alert(1)", false],
])("DocuSign's page %s opens apart from the application, or not at all", async (url, opens) => {
  hubStore.set({ config: { docusign: { clientId: "app" } } });
  const account = { id: "live", service: "docusign", label: "DocuSign", mode: "live", connected: "" } as const;
  hubStore.set({ accounts: [account] });
  // No sign-in runs here: the tokens are put where one would keep them, valid for a minute so that
  // no renewal is needed.
  await localStore().setKv("token:live", { accessToken: "a", refreshToken: null, expires: Date.now() + 60_000 });
  const item = await library().upload(PERSONAL, null, "Contract.pdf", await samplePlan());
  // The opener is set so that the test can see it cut, and replace only records where the window
  // would go.
  const page = { document: { title: "", body: {} }, opener: window, location: { replace: vi.fn() }, close: vi.fn() };
  vi.spyOn(window, "open").mockReturnValue(page as unknown as Window);
  const reach = window.fetch.bind(window);
  vi.stubGlobal("fetch", async (input: RequestInfo | URL, init?: RequestInit) => {
    if (!String(input).includes("docusign")) return reach(input, init);
    // One answer serves all DocuSign requests, as each takes from it just the members it needs.
    return Response.json({
      accounts: [{ account_id: "1", base_uri: "https://docusign.example" }],
      envelopeId: "e",
      url,
    });
  });
  const sending = sendForSignature(item, account.id);
  expect(window.open).not.toHaveBeenCalled(); // it would hide what is asked about the drawing
  await (opens ? sending : expect(sending).rejects.toThrow("can't be opened"));
  expect(window.open).toHaveBeenCalledOnce();
  expect(page.opener).toBeNull();
  // A usable address is opened once and the window stays; with the other, nothing is loaded and
  // the window is closed.
  expect([page.location.replace.mock.calls, page.close.mock.calls.length]).toEqual(opens ? [[[url]], 0] : [[], 1]);
  expect(await envelopes()).toHaveLength(opens ? 1 : 0);
  // The first row leaves an envelope in the store, and the second expects none.
  await localStore().setKv("envelopes", null);
});
