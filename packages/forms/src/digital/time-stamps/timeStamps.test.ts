/*
 * Runs requests and checks of time stamps against tokens that the OpenSSL program makes, without a
 * network. `answering` plays the server and is passed as the fetch function, so a test can hand
 * back a genuine token, a broken answer or a token for an altered request. The OpenSSL suite is
 * skipped where the program isn't found.
 */
import { afterAll, describe, expect, test } from "vitest";
import { holderName } from "../certificates/certificateNames";
import { hasOpenssl, Openssl } from "../test-files/openssl";
import { checkTimestampToken } from "./checkTimestampToken";
import { requestTimestamp, type TimestampFetch } from "./requestTimestamp";

const data = new TextEncoder().encode("signed");

/** A server that answers with these bytes. */
const answering =
  (answer: (request: Uint8Array) => Uint8Array, status = 200): TimestampFetch =>
  async (_, { body }) =>
    new Response(new Uint8Array(answer(body)), { status });

describe.skipIf(!hasOpenssl)("time stamps of OpenSSL", () => {
  const openssl = new Openssl();
  afterAll(() => openssl.close());

  test("a token is had for some data and is good for nothing else", async () => {
    const token = await requestTimestamp(
      "http://tsa.test",
      data,
      answering((request) => openssl.timestamp(request)),
    );
    const check = await checkTimestampToken(token, data);
    expect(check).toMatchObject({ valid: true, digest: "SHA-256" });
    expect(Math.abs(check!.time - Date.now())).toBeLessThan(60_000);
    expect(holderName(check!.authority!.subject)).toBe("Lane Clock");
    expect(await checkTimestampToken(token, data.subarray(1))).toMatchObject({ verdict: "invalid", valid: false });
    // One flipped bit near the end must leave a token that still reads: for null, `?.valid` would
    // be undefined and the test would fail.
    const changed = token.map((byte, i) => (i === token.length - 9 ? byte ^ 1 : byte));
    expect((await checkTimestampToken(changed, data))?.valid).toBe(false);
    expect(await checkTimestampToken(data, data)).toBeNull();
  });

  // The short byte answers are a SEQUENCE around a status SEQUENCE: its INTEGER 2 is a refusal,
  // while 0 grants but no token follows.
  test.each<[string, TimestampFetch]>([
    ["The time stamp server could not be reached", () => Promise.reject(new Error("offline"))],
    ["The time stamp server answered 503", answering(() => data, 503)],
    ["The time stamp server's answer could not be read", answering(() => data)],
    ["The time stamp server refused the request", answering(() => Uint8Array.of(0x30, 5, 0x30, 3, 2, 1, 2))],
    ["The time stamp server sent no token", answering(() => Uint8Array.of(0x30, 5, 0x30, 3, 2, 1, 0))],
    [
      "The time stamp does not answer this request",
      answering((request) => {
        const other = request.slice();
        // The request ends with a three-byte BOOLEAN, so the fifth byte from the end is the
        // nonce's last but one.
        other[other.length - 5]! ^= 1; // in the nonce
        return openssl.timestamp(other);
      }),
    ],
    [
      "The time stamp does not verify",
      answering((request) => {
        const other = request.slice();
        // The nonce stays right, so the answer passes `tokenOf` and fails only when its imprint is
        // compared with the data.
        other[40]! ^= 1; // in the digest
        return openssl.timestamp(other);
      }),
    ],
  ])("%s", async (message, fetch) => {
    await expect(requestTimestamp("http://tsa.test", data, fetch)).rejects.toThrow(message);
  });
});
