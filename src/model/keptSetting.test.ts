/*
 * Runs the settings against a fake storage, whose entries the tests also read and write directly
 * to play another window or an older version. The later tests make the browser's own calls throw,
 * to see that a failure comes back as false or as the usual value and never as an exception.
 */
import { expect, test, vi } from "vitest";
import { keptFlag, keptSetting, keptText, overDefaults } from "./keptSetting";
import { fakeStorage } from "./testStorage";

test("a setting comes back as it was set, whatever else stands in its place", () => {
  const stored = fakeStorage();
  const defaults = { name: "", count: 1 };
  const setting = keptSetting("key", overDefaults(defaults));
  expect([setting.get(), setting.set({ name: "Ann", count: 2 }), setting.get()]).toEqual([
    defaults,
    true,
    { name: "Ann", count: 2 },
  ]);
  const read = (text: string) => stored.set("key", text) && setting.get();
  // "many" is a text where the default is a number, so 1 stays; `more` has no default and is
  // dropped.
  expect(read('{"name":"Ann","count":"many","more":1}')).toEqual({ name: "Ann", count: 1 });
  expect([read("{torn"), read("[]")]).toEqual([defaults, defaults]);
});

test("texts and flags stand in the storage as they are", () => {
  const stored = fakeStorage();
  const [unit, isOn] = [keptText("unit", (text) => text ?? "m"), keptFlag("on", true)];
  expect([unit.get(), isOn.get()]).toEqual(["m", true]);
  unit.set("ft");
  isOn.set(false);
  // "0" must really be stored: with a usual value of true, a missing text would read as true
  // again.
  expect([unit.get(), isOn.get(), [...stored.values()]]).toEqual(["ft", false, ["ft", "0"]]);
});

test("what another window sets is told", () => {
  const stored = fakeStorage();
  const told: string[] = [];
  const listeners: ((event: { key: string }) => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, listener: (typeof listeners)[number]) => listeners.push(listener));
  keptText("unit", (text) => text ?? "m").onSetElsewhere((unit) => told.push(unit));
  stored.set("unit", "ft");
  // The event carries no value, so the new one is read from the storage, which must hold it before
  // the listeners run.
  for (const key of ["other", "unit"]) for (const listener of listeners) listener({ key });
  expect(told).toEqual(["ft"]);
});

test("without a storage, or with a full one, nothing fails", () => {
  const setting = keptFlag("key");
  expect([setting.set(true), setting.get()]).toEqual([false, false]);
  fakeStorage();
  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  expect([setting.set(true), setting.get()]).toEqual([false, false]);
});

test("what can't be read once is not written over by whoever took it for empty", () => {
  const stored = fakeStorage();
  const setting = keptSetting("key", (list) => (Array.isArray(list) ? list : []));
  setting.set(["kept"]);
  vi.spyOn(localStorage, "getItem").mockImplementationOnce(() => {
    throw new Error("busy");
  });
  // The arguments come first: `get` fails, yields an empty list and marks the key as unread, so
  // `set` refuses. The next `get` succeeds and lifts the mark.
  expect([setting.set([...setting.get(), "new"]), stored.get("key")]).toEqual([false, '["kept"]']);
  expect([setting.set([...setting.get(), "new"]), stored.get("key")]).toEqual([true, '["kept","new"]']);
});
