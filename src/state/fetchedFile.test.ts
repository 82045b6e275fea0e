/*
 * Checks that a download made ahead of time is handed over only for its own address, and only
 * once, with `fetch` replaced by a stub.
 */
import { afterEach, expect, test, vi } from "vitest";
import { fetchFile, PREVIEW_MIN_BYTES, takeFetchedFile } from "./fetchedFile";

const ADDRESS = "https://site.example/plan.pdf";
afterEach(() => vi.unstubAllGlobals());

test.each([
  ["a small file", 200, 3, 3],
  ["a big one, whose pages are shown before it is there", 200, PREVIEW_MIN_BYTES, undefined],
  ["an answer that is no file", 404, 3, undefined],
])("%s", async (_, status, size, length) => {
  // The header decides what counts as big, so the body can stay at three bytes in each case.
  const headers = { "Content-Length": String(size) };
  vi.stubGlobal("fetch", async () => new Response(new Uint8Array(3), { status, headers }));
  expect((await fetchFile(ADDRESS))?.length).toBe(length);
  expect((await takeFetchedFile(ADDRESS))?.length).toBe(length);
  expect(takeFetchedFile(ADDRESS)).toBeNull(); // it may be another by now
  void fetchFile(ADDRESS);
  expect(takeFetchedFile(`${ADDRESS}?2`)).toBeNull();
});
