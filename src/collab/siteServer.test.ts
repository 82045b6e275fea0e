import { DEFAULT_SESSION_SERVER } from "@app/model/hub/hubState";
import { hubStore } from "@app/state/hubStore";
import { afterEach, expect, test, vi } from "vitest";
import { setSessionServer, setTestServices } from "./hubSettings";
import { adoptSiteServer, sessionServerOfSite } from "./siteServer";

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
});
const answer = (text: string, type = "application/json") =>
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => {
    return new Response(text, { headers: { "Content-Type": type } });
  });
afterEach(() => void vi.restoreAllMocks());

const SITE = '{"session":{"server":"https://sign.example"}}';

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
  stored.clear();
  answer(SITE);
  await adoptSiteServer();
  const { sessionServer } = hubStore.get().settings;
  expect(sessionServer).toBe("https://sign.example");
  setSessionServer(sessionServer); // as the form with the person's name does
  setTestServices(false);
  expect([...stored.values()]).toEqual(['{"testServices":false}']);
});
