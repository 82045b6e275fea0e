/*
 * Checks how the page settles on a session server: the one that the person chose, else the one
 * that the site names, else the default. `fetch` and `localStorage` are replaced, so a test
 * decides what the site answers and can see what was saved. The store and the saved texts outlive
 * a test, so each one sets its own starting point.
 */
import { DEFAULT_SESSION_SERVER } from "@app/model/hub/hubState";
import { hubStore } from "@app/state/hubStore";
import { afterEach, expect, test, vi } from "vitest";
import { setSessionServer, setTestServices } from "./hubSettings";
import { askAsInvited } from "./invitations";
import { ServerRefusalError, ServerUnreachableError } from "./server-sign-in/serverRequests";
import { adoptSiteServer, sessionServerOfSite } from "./siteServer";

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
});
const answer = (text: string, type = "application/json") =>
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => {
    // Made anew for each call, because the body of a response can be read only once.
    return new Response(text, { headers: { "Content-Type": type } });
  });
afterEach(() => void vi.restoreAllMocks());

const SITE = '{"session":{"server":"https://sign.example"}}';

// Valid JSON sent as HTML, an address that is not http or https, and broken JSON all lead to the
// default. In the last row the person's own choice wins over the site.
test.each([
  [SITE, "application/json", "", "https://sign.example"],
  [SITE, "text/html", "", DEFAULT_SESSION_SERVER],
  ['{"session":{"server":"javascript:alert(1)"}}', "application/json", "", DEFAULT_SESSION_SERVER],
  ["{", "application/json", "", DEFAULT_SESSION_SERVER],
  [SITE, "application/json", "https://own.example", "https://own.example"],
])("a site names its session server for those who chose none (%#)", async (text, type, chosen, expected) => {
  answer(text, type);
  setSessionServer(chosen);
  expect(await sessionServerOfSite()).toBe(expected);
});

test("everything asks the server of the site, which nobody chose by saving other settings", async () => {
  setSessionServer("");
  // Cleared after the reset above, so the last check sees only what the later steps save.
  stored.clear();
  answer(SITE);
  await adoptSiteServer();
  const { sessionServer } = hubStore.get().settings;
  expect(sessionServer).toBe("https://sign.example");
  // Handing back the adopted address must not turn it into a choice, so it is absent from the
  // saved text.
  setSessionServer(sessionServer); // as the form with the person's name does
  setTestServices(false);
  expect(stored.get("quorvel-hub.settings")).toBe('{"testServices":false}');
});

test("invited people get in by the site's server where the one that they chose is gone", async () => {
  answer(SITE);
  const serverNow = () => hubStore.get().settings.sessionServer;
  // Stands for a request whose outcome depends on the server asked, and returns the address that
  // answered.
  const knows = (invitation: string) => async (server: string) => {
    if (server === "https://gone.example") throw new ServerUnreachableError("gone");
    if (invitation !== "known") throw new ServerRefusalError("There is no such session.", 404);
    return server;
  };
  setSessionServer("https://gone.example");
  // The site's server refuses as well, so the first error is the one reported and the setting
  // stays.
  await expect(askAsInvited(knows("unknown"))).rejects.toThrow("gone");
  expect(serverNow()).toBe("https://gone.example");
  expect([await askAsInvited(knows("known")), serverNow()]).toEqual(["https://sign.example", "https://sign.example"]);
  setSessionServer("https://own.example");
  await expect(askAsInvited(knows("unknown"))).rejects.toThrow("There is no such session.");
  expect(serverNow()).toBe("https://own.example");
  setSessionServer("");
  await vi.waitFor(() => expect(serverNow()).toBe("https://sign.example"));
});

test("a start without a network takes the server that the site named last, and the site is asked again", async () => {
  const visit = async (start: () => void) => {
    // Fresh modules act like a reload: the remembered promise and the store start over, while
    // `stored` carries on.
    vi.resetModules();
    const [site, hub] = await Promise.all([import("./siteServer"), import("@app/state/hubStore")]);
    const serverNow = async () => {
      await site.adoptSiteServer();
      return hub.hubStore.get().settings.sessionServer;
    };
    start();
    return serverNow;
  };
  stored.clear();
  const offline = () => vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("Failed to fetch"));
  const first = await visit(offline);
  expect(await first()).toBe(DEFAULT_SESSION_SERVER);
  answer(SITE);
  // The failed try was not remembered, so the same visit asks again and now saves the address for
  // the offline visit below.
  expect(await first()).toBe("https://sign.example");
  expect(await (await visit(offline))()).toBe("https://sign.example");
});
