/*
 * Tests identifiers with a real, a stubbed and a missing random source, and the text of a status.
 */
import { afterEach, expect, test, vi } from "vitest";
import { idsInRow, newId, statusText } from "./markupRecord";

afterEach(() => vi.unstubAllGlobals());

const VERSION_4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

test("makes identifiers with whatever random source the platform has", () => {
  expect(newId()).toMatch(VERSION_4);
  // Without `randomUUID` the bytes are used: of all ones, the version turns ff into 4f and the
  // variant into bf.
  vi.stubGlobal("crypto", { getRandomValues: (bytes: Uint8Array) => bytes.fill(0xff) });
  expect(newId()).toBe("ffffffff-ffff-4fff-bfff-ffffffffffff");
  // The last twelve digits start at their maximum, so the second id wraps to zeros and leaves the
  // stem alone.
  const nextId = idsInRow();
  expect([nextId(), nextId()]).toEqual([
    "ffffffff-ffff-4fff-bfff-ffffffffffff",
    "ffffffff-ffff-4fff-bfff-000000000000",
  ]);
  vi.stubGlobal("crypto", undefined);
  expect(newId).toThrow("newId: no cryptographic random source available");
});

test("names a status with its custom ones", () => {
  const customStatus = [{ setName: "Site", value: "Seen" }];
  expect(statusText({ status: "open", customStatus })).toBe("None, Site: Seen");
});
