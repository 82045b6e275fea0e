/*
 * Puts the file handler behind a plain HTTP server and asks for a ten-byte file in many ways. The
 * file is emptied and then removed at the end, so the order of the steps matters.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { answer } from "./servedFile.mjs";

test("a drawing is served whole or by parts", async () => {
  const folder = await mkdtemp(join(tmpdir(), "served-file-"));
  const file = join(folder, "plan.pdf");
  await writeFile(file, "0123456789");
  const server = createServer((request, response) => void answer(file, request, response));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ask = async (headers: Record<string, string>, method = "GET") => {
    const reply = await fetch(address, { headers, method });
    return [reply.status, reply.headers.get("content-range"), await reply.text()];
  };
  const whole = [200, null, "0123456789"];
  // The tag is made of size and modification time, so it holds until the file is written again.
  const tag = (await fetch(address)).headers.get("etag")!;
  expect(await ask({})).toEqual(whole);
  expect(await ask({ range: "bytes=2-4" })).toEqual([206, "bytes 2-4/10", "234"]);
  // An end beyond the file is cut to its last byte, 9.
  expect(await ask({ range: "bytes=8-99" })).toEqual([206, "bytes 8-9/10", "89"]);
  expect(await ask({ range: "bytes=7-", "if-range": tag })).toEqual([206, "bytes 7-9/10", "789"]);
  // The last two bytes: 10 - 2 = 8 is the start.
  expect(await ask({ range: "bytes=-2" })).toEqual([206, "bytes 8-9/10", "89"]);
  // Both give start 10 and end 9, a range without bytes.
  for (const range of ["bytes=10-", "bytes=-0"]) expect(await ask({ range })).toEqual([416, "bytes */10", ""]);
  // Several parts, a reversed range and an unknown unit are ignored, not refused.
  for (const range of ["bytes=0-1,4-5", "bytes=4-2", "lines=1-2"]) expect(await ask({ range })).toEqual(whole);
  // Another tag means the reader's earlier parts are of a different file, so it gets everything.
  expect(await ask({ range: "bytes=2-4", "if-range": '"old"' })).toEqual(whole);
  expect(await ask({}, "HEAD")).toEqual([200, null, ""]);
  await writeFile(file, "");
  // With size 0 the end would be -1, so the reply ends before a stream is opened.
  expect(await ask({})).toEqual([200, null, ""]);
  await rm(folder, { recursive: true });
  expect((await ask({}))[0]).toBe(404);
  server.close();
});
