import { afterEach, expect, test, vi } from "vitest";
import { draftKey } from "../drafts/draftKeys";
import { DraftStorage, draftStorage } from "../drafts/draftStorage";
import { MemoryDurableStore } from "../drafts/memoryStore";
import { comeBackUnasked } from "../drafts/wantedDrafts";
import { draftKeyForOpening, draftKeyOfFormerVersion } from "./draftPlaces";

afterEach(() => vi.unstubAllGlobals());

const FILE = new TextEncoder().encode("%PDF-1.7 trailer << /ID [<AB> <02>] >> %%EOF");
const [ofA, ofB, ofNobody] = ["a", "b", null].map((token) => draftKey("plan.pdf", [FILE], token));

test.each([
  ["never come from an equal copy that is still there", [ofB], ["b"], ofA, true],
  ["come to the file that they were made on", [ofNobody, ofB, ofA], ["b"], ofA, true],
  ["come, if nobody knows where they were made", [ofB, ofNobody], ["b"], ofNobody, true],
  ["are offered where their file may have been moved", [ofB], [], ofB, false],
])("drafts %s", async (_, waiting, there, expected, isUnasked) => {
  const hasFile = async (token: string) => there.includes(token);
  vi.stubGlobal("window", { quorvelDesktop: { hasFile }, addEventListener() {} });
  const storage = new DraftStorage(new MemoryDurableStore());
  for (const key of waiting) await storage.keep(key!, { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  const options = { token: "a", storage, heldKeys: () => new Set<string>() };
  const key = await draftKeyForOpening("plan.pdf", FILE, options);
  expect([key, comeBackUnasked(key, true)]).toEqual([expected, isUnasked]);
});

test("what was made on a file before others changed it comes to no file of the same name elsewhere", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { hasFile: async () => true }, addEventListener() {} });
  const former = { name: "plan.pdf", at: 5, seq: 1, xfdf: "<xfdf/>", documentId: "AB" };
  await draftStorage().keep("plan.pdf|9|former@b", former);
  expect(await draftKeyOfFormerVersion("plan.pdf", FILE, "a")).toBeNull();
  const withoutId = new TextEncoder().encode("%PDF-1.7 %%EOF");
  for (const file of [FILE, withoutId]) {
    expect(await draftKeyOfFormerVersion("plan.pdf", file, "b")).toBe("plan.pdf|9|former@b");
  }
  expect(await draftKeyOfFormerVersion("plan.pdf", withoutId)).toBeNull();
});

test("of drafts for several versions of a file the last ones come back first", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { hasFile: async () => true }, addEventListener() {} });
  const file = new TextEncoder().encode("%PDF-1.7 as another program wrote it %%EOF");
  const present = draftKey("wing.pdf", [file], "c");
  const keep = (key: string, seq: number) =>
    draftStorage().keep(key, { name: "wing.pdf", xfdf: "<xfdf/>", at: seq, seq });
  const chosen = () => draftKeyOfFormerVersion("wing.pdf", file, "c");
  await keep("wing.pdf|1|left@c", 10);
  await keep("wing.pdf|2|last@c", 20);
  expect(await chosen()).toBe("wing.pdf|2|last@c");
  await keep(present, 15);
  expect(await chosen()).toBe("wing.pdf|2|last@c");
  await keep(present, 30);
  expect(await chosen()).toBeNull();
});
