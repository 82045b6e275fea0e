/*
 * Checks that fragments survive parsing and writing unchanged, and which screen an incomplete or
 * broken one falls back to.
 */
import { parseRoute, routeFragment } from "@app/model/hub/routes";
import { expect, test } from "vitest";

test("every screen of the hub has an address, and what has none shows the drawing", () => {
  const fragments = ["home", "documents/a%2Fb", "projects/p1", "projects/p1/f", "account/a", "join/session/XY"];
  for (const path of fragments) expect(routeFragment(parseRoute(`#/${path}`))).toBe(`#/${path}`);
  // The third one's last escape is cut short, so decoding fails.
  const views = ["", "#/nowhere", "#/%E0%A4%A", "#/account", "#/join/party/1", "#/join/session"].map(parseRoute);
  expect(views.map(({ view }) => view)).toEqual(["viewer", "viewer", "viewer", "accounts", "home", "home"]);
});
