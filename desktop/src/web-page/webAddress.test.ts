/*
 * Fixes which addresses pass, which are refused, and with what sentence. Nothing here touches the
 * network: names are answered from a table inside the last test. Typed addresses go through
 * `checkWebUrl`, while bare addresses go straight to the lower functions, where spellings can be
 * tried that a URL would not hold.
 */
import { expect, test } from "vitest";
import { allowedAddress, blockedAddress, checkWebUrl, ipv6Groups, parseWebPageRequest } from "./webAddress";

const REFUSED = "That address cannot be opened.";
test.each([
  ["  ", "Type a web address."],
  [7, "Type a web address."],
  [` http://a.b/${"x".repeat(2038)} `, "That address is too long."],
  ["plan", "That is not a web address."],
  ["file:///etc/passwd", "Only http and https addresses can be opened."],
  ["http://ann@example.com/", "Leave the user name and password out of the address."],
  ["http://169.254.169.254/", REFUSED],
  ["http://0xa9fea9fe/", REFUSED],
  ["http://[febf::1]/", REFUSED],
  ["http://[::ffff:169.254.169.254]/", REFUSED],
  ["http://[::a9fe:a9fe]/", REFUSED],
  ["http://[fd00:0ec2:0:0:0:0:0:254]/", REFUSED],
  ["http://METADATA.google.internal./", REFUSED],
])("%j is refused: %s", (address, error) => {
  expect(checkWebUrl(address)).toEqual({ ok: false, error });
});

// `fec0` comes right after `febf`, so it shows where the link-local range ends.
test.each([
  "http://10.0.0.5",
  "https://192.168.1.2:8443/a?b",
  "http://127.0.0.1/",
  "http://[::1]/",
  "http://[fec0::1]/",
])("%s is the person's own network, and passes", (address) => {
  expect(checkWebUrl(address)).toMatchObject({ ok: true });
});

test("a request keeps only what it may hold", () => {
  // Unknown sizes and margins fall back to A4 and normal. Landscape needs a real `true`, so "yes"
  // leaves it off, while backgrounds stay on unless they are `false`.
  expect(parseWebPageRequest({ url: " HTTP://Example.com ", size: "B5", margin: "wide", landscape: "yes" })).toEqual({
    ok: true,
    request: { url: "http://example.com/", size: "A4", landscape: false, margin: "normal", backgrounds: true },
  });
  expect(parseWebPageRequest(null)).toEqual({ ok: false, error: "Type a web address." });
});

test("addresses are read in every spelling", () => {
  // The dotted end becomes two groups: 1 × 256 + 2 is 0x102 and 3 × 256 + 4 is 0x304.
  expect(ipv6Groups("::ffff:1.2.3.4")).toEqual([0, 0, 0, 0, 0, 0xffff, 0x102, 0x304]);
  expect(ipv6Groups("::")).toEqual(Array(8).fill(0));
  for (const wrong of ["1::2::3", "1:2:3", "1:2:3:4:5:6:7:8:9", "::12345", "::1.2.3.256", ""]) {
    expect(ipv6Groups(wrong)).toBeNull();
  }
  // False means only that the text isn't a blocked address. `169.254.1` has three parts, so it is
  // read as neither IPv4 nor IPv6.
  expect(["fe80::1%eth0", "192.0.0.192", "example", "169.254.1"].map(blockedAddress)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test("one blocked address among its own refuses a name", async () => {
  // `mixed` is refused for its second address although the first would pass. An empty list and a
  // failed lookup both end in null.
  const answers: Record<string, string[]> = { good: ["10.0.0.1", "::1"], mixed: ["8.8.8.8", "169.254.0.1"], none: [] };
  const resolve = async (host: string) => answers[host] ?? Promise.reject(new Error("ENOTFOUND"));
  const hosts = ["GOOD.", "mixed", "none", "unknown", "metadata", "", "[::1]", "fe80::1%eth0"];
  const found = await Promise.all(hosts.map((host) => allowedAddress(host, resolve)));
  expect(found).toEqual(["10.0.0.1", null, null, null, null, null, "::1", null]);
});
