import { DEFAULT_SESSION_SERVER, SETTINGS_KEY } from "@app/model/hub/hubState";
import { afterEach, expect, test, vi } from "vitest";
import { sessionServerOfSite } from "./siteServer";

afterEach(() => void vi.unstubAllGlobals());

const SITE = '{"session":{"server":"https://sign.example"}}';

test.each([
  [SITE, "application/json", null, "https://sign.example"],
  [SITE, "text/html", null, DEFAULT_SESSION_SERVER],
  ['{"session":{"server":"javascript:alert(1)"}}', "application/json", null, DEFAULT_SESSION_SERVER],
  ["{", "application/json", null, DEFAULT_SESSION_SERVER],
  [SITE, "application/json", '{"sessionServer":"http://127.0.0.1:5190"}', DEFAULT_SESSION_SERVER],
])("a site names its session server for those who chose none (%#)", async (text, type, stored, expected) => {
  vi.stubGlobal("fetch", async () => new Response(text, { headers: { "Content-Type": type } }));
  vi.stubGlobal("localStorage", { getItem: (key: string) => (key === SETTINGS_KEY ? stored : null) });
  expect(await sessionServerOfSite()).toBe(expected);
});
