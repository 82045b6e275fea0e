/*
 * Tests the loading of the shift grid with a tiny grid built in memory and a fake fetch that
 * counts its calls. Replies run from a good packed grid to missing, wrong, truncated and
 * unreachable ones; none of the bad ones may make start throw or ask twice.
 */
import { gzipSync } from "node:zlib";
import { setOstnGrid } from "@quorvel/measure/geo/regions/ostnGrid";
import { afterEach, expect, test } from "vitest";
import { OstnGridLoader, unpackGrid } from "./ostnGridLoading";

// A loaded grid is set for the whole module, so it would otherwise leak into the next test.
afterEach(() => setOstnGrid(null));

/** Two by two cells without any shift. */
function smallGrid(): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(56 + 9 * 4);
  bytes.set([...new TextEncoder().encode("OSG1")]);
  const view = new DataView(bytes.buffer);
  view.setUint32(4, 2, true);
  view.setUint32(8, 2, true);
  for (const [at, value] of [-8, 61, 0.1, 0.1, 1e-5].entries()) view.setFloat64(12 + 8 * at, value, true);
  return bytes;
}

function loaderOf(reply: () => Response | Promise<Response>) {
  let asked = 0;
  const loader = new OstnGridLoader(async () => {
    asked++;
    return reply();
  }, "grid.bin");
  return { loader, asked: () => asked };
}

test("the grid is fetched once, whoever asks meanwhile", async () => {
  const { loader, asked } = loaderOf(() => new Response(gzipSync(smallGrid())));
  let told = 0;
  // Registered first, so the count below shows that a failing listener doesn't keep later ones
  // from being told.
  loader.onLoaded(() => {
    throw new Error("a listener that fails");
  });
  loader.onLoaded(() => told++);
  // The second call finds the loading under way and gives false at once instead of waiting for it.
  expect(await Promise.all([loader.start(), loader.start()])).toEqual([true, false]);
  expect([await loader.start(), asked(), told, loader.state]).toEqual([true, 1, 1, "loaded"]);
});

test.each([
  ["is missing", () => new Response("", { status: 404 })],
  ["is no grid", () => new Response("<html>")],
  ["is cut off", () => new Response(gzipSync(smallGrid()).subarray(0, 20))],
  ["can't be reached", () => Promise.reject(new Error("offline"))],
])("a grid that %s is done without", async (_, reply) => {
  const { loader, asked } = loaderOf(reply);
  expect([await loader.start(), await loader.start(), loader.state, asked()]).toEqual([false, false, "failed", 1]);
});

test("a small file that unpacks to more than a grid is let go", async () => {
  // Zeros pack very small, so only the running count during unpacking can catch these 13 million
  // bytes; the plain array below is judged by its length.
  expect(await unpackGrid(new Uint8Array(gzipSync(new Uint8Array(13e6))))).toBeNull();
  expect(await unpackGrid(new Uint8Array(13e6))).toBeNull();
});
