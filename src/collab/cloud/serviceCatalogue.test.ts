/*
 * Pins down how a site's settings decide the state of each service, and which settings are taken
 * over at all. The states are worked out from hubs passed in by hand, so the real hub store isn't
 * consulted; the settings are read through a stubbed fetch.
 */
import type { CloudServiceId } from "@app/model/hub/accounts";
import { afterEach, expect, test, vi } from "vitest";
import { fetchServiceSettings, serviceState, serviceStates } from "./serviceCatalogue";

// Without this, the stubbed fetch would stay in place for later tests.
afterEach(() => void vi.unstubAllGlobals());

/**
 * The session server ends in two slashes on purpose for the token address expected below, which
 * has just one there.
 */
const hub = (config: object, testServices = true) => ({
  config,
  settings: { testServices, sessionServer: "https://sessions.example//" },
});

// Each row holds the service, its settings, whether test services are allowed, the expected mode
// and the missing keys. A blank or non-text clientId must count as missing, even where "live" is
// asked for.
test.each<[CloudServiceId, object, boolean, string, readonly string[]]>([
  ["local", {}, false, "live", []],
  ["local", { mode: "off" }, true, "off", []],
  ["dropbox", {}, true, "test", ["clientId"]],
  ["dropbox", {}, false, "off", ["clientId"]],
  ["dropbox", { clientId: " key " }, false, "live", []],
  ["dropbox", { clientId: "key", mode: "test" }, true, "test", []],
  ["dropbox", { clientId: "key", mode: "test" }, false, "off", []],
  ["dropbox", { clientId: "  ", mode: "live" }, true, "test", ["clientId"]],
  ["dropbox", { clientId: 5, mode: "live" }, false, "off", ["clientId"]],
  ["dropbox", { clientId: "key", mode: "off" }, true, "off", []],
  ["docusign", { clientId: "key" }, false, "live", []],
])("%s with %o and test services %s is %s", (id, values, hasTests, mode, missing) => {
  const state = serviceState(id, hub({ [id]: values }, hasTests));
  expect([state.mode, state.live, state.missing.map(({ key }) => key)]).toEqual([mode, mode === "live", missing]);
});

test("services whose secret the session server holds get their tokens there, unless the site says otherwise", () => {
  expect(serviceState("box", hub({ box: { mode: "live", clientId: " a " } })).values).toEqual({
    clientId: "a",
    tokenEndpoint: "https://sessions.example/api/oauth/token/box",
  });
  // The site's own tokenEndpoint must replace the session server's.
  const own = { tokenEndpoint: "https://own.example/token" };
  expect(serviceState("procore", hub({ procore: own })).values).toEqual(own);
  expect(serviceStates(hub({})).map(({ spec }) => spec.label)).toHaveLength(9);
});

test.each([
  ['{"box":{"clientId":"a"},"session":{"server":"x"},"egnyte":5}', "application/json", { box: { clientId: "a" } }],
  ['{"box":{"clientId":"a"}}', "text/plain", {}],
  ["[", "application/json", {}],
])("the site's settings %s, served as %s", async (text, type, expected) => {
  // The right text under the wrong content type must give nothing, just like broken JSON.
  vi.stubGlobal("fetch", async () => new Response(text, { headers: { "Content-Type": type } }));
  expect(await fetchServiceSettings()).toEqual(expected);
});
