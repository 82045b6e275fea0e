/*
 * Runs the outbox on the browser's own IndexedDB, to show what one Outbox object leaves there for
 * the next. Each test deletes the database first, since changes stored by an earlier test would be
 * found and counted too.
 */
import { appStore } from "@app/state/app-store/appStore";
import { navigateHub } from "@app/state/hubStore";
import { expect, test } from "vitest";
import { setProfile } from "../hubSettings";
import { offerUnsent } from "./offerUnsent";
import { beginVisit, Outbox, outbox } from "./outbox";

test("the browser's database keeps changes from visit to visit", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  const op = { type: "status", docId: "d", id: "m", model: "Review", value: "Accepted" } as const;
  const before = new Outbox();
  expect(await before.add("s", "ann", { rid: "a", op, next: null })).toBe(true);
  expect(await before.add("s", "ann", { rid: "b", op, next: null })).toBe(true);
  await before.done("a");
  // A second Outbox has nothing of the first one's memory, so whatever it finds must have come
  // from the database.
  const after = new Outbox();
  expect(await after.pending("s", "ann")).toMatchObject([{ rid: "b", op, next: null }]);
  // The size counts the change's JSON text alone, without its rid or the person.
  expect([after.count, after.bytes]).toEqual([1, JSON.stringify(op).length]);
});

test("what a visit in another window will send itself is not left to others", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  const op = { type: "delete", docId: "d", id: "m", baseRev: 1 } as const;
  const kept = new Outbox();
  const end = beginVisit("aaaaaa");
  await kept.add("s", "ann", { rid: "aaaaaa-1", op, next: null });
  await kept.add("s", "ann", { rid: "bbbbbb-1", op, next: null });
  // The open visit "aaaaaa" claims the rids that begin with its name, so only the other change
  // counts as pending.
  expect((await kept.pending("s", "ann")).map(({ rid }) => rid)).toEqual(["bbbbbb-1"]);
  end();
  // Polled, because the end of the visit need not show at once; after it both changes count as
  // left.
  await expect.poll(async () => (await kept.left("ann")).get("s")).toBe(2);
});

test("whoever comes back after a crash is told of what nobody has got", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  setProfile({ name: "Ann Lee", email: "ann@site.example" });
  const op = { type: "delete", docId: "d", id: "m", baseRev: 1 } as const;
  await outbox().add("s", "ann@site.example", { rid: "crashed-1", op, next: null });
  const toast = () => appStore.get().toast?.text;
  await offerUnsent();
  expect(toast()).toBe("1 change of yours in a live session never reached the others.");
  navigateHub({ view: "sessions" });
  expect(toast()).toBeUndefined();
  navigateHub({ view: "viewer" });
});
