/*
 * Tests addresses and file paths on their own, then whole links: each kind of target is written to
 * XML text and read back, and links with a refused target have to give null.
 */
import { expect, test } from "vitest";
import { quadFromRect } from "../geometry/quad";
import { parseXml, serializeXml } from "../guardedXml";
import { checkLinkAddress, isRelativePdfPath } from "./linkAddress";
import { type LinkRecord, type LinkTarget, linkFromXfdf, linkToXfdf } from "./linkRecord";

// "localhost:8080/a" has the look of a scheme, but the digits behind its colon make it a host with
// a port.
test.each([
  ["plans.example/a", "https://plans.example/a"],
  ["localhost:8080/a", "https://localhost:8080/a"],
  ["mailto:site@example.org", "mailto:site@example.org"],
  ["tel:112", "tel:112"],
  ["HTTP://Example.org", "http://example.org/"],
])("completes %s", (text, uri) => expect(checkLinkAddress(text)).toEqual({ ok: true, uri }));

// 2049 characters are one more than allowed.
test.each([
  [" ", "Type an address"],
  ["a".repeat(2049), "The address is too long"],
  ["ftp://example.org", "Links to ftp: addresses are not allowed"],
  ["javascript:alert(1)", "Links to javascript: addresses are not allowed"],
  ["mailto:site office@example.org", "The address has spaces in it"],
  ["https://", "That is not a web address"],
])("refuses %s", (text, reason) => expect(checkLinkAddress(text)).toEqual({ ok: false, reason }));

test("keeps other drawings inside the folder", () => {
  // The percent sign is allowed here because no two hexadecimal digits follow it. Accents and
  // vowel signs that are characters of their own pass, too.
  for (const path of ["sheets/A-101 (rev 2).PDF", "A-101 [Rev B]; 90% CD = no.pdf", "Gru\u0308n.pdf", "नक्शा.pdf"])
    expect(isRelativePdfPath(path)).toBe(true);
  // A leading or doubled slash leaves an empty segment, and "%2f" reads as a code.
  for (const path of [
    "/a.pdf",
    "../a.pdf",
    "a//b.pdf",
    "C:\\a.pdf",
    "a.txt",
    "a%2f.pdf",
    "a\n.pdf",
    "a.exe?.pdf",
    "a#b.pdf",
  ]) {
    expect(isRelativePdfPath(path)).toBe(false);
  }
});

test.each<LinkTarget>([
  { kind: "uri", uri: "https://example.org/a?b=1&c=2" },
  { kind: "named", name: "NextPage" },
  { kind: "remote", file: "sheets/A-102.pdf", page: 3 },
  { kind: "page", page: 2, at: null },
  { kind: "page", page: 2, at: { x: 10.5, y: null, zoom: null } },
])("writes and reads back a link: %o", (target) => {
  // No more than three decimals, or rounding would make the comparison fail.
  const rect = { x1: 1, y1: 2, x2: 30.125, y2: 4 };
  const quads = [quadFromRect(rect), quadFromRect({ x1: 1, y1: 5, x2: 9, y2: 7 })];
  const link: LinkRecord = { id: "a", page: 1, rect, quads, target, source: "markup" };
  expect(linkFromXfdf(parseXml(serializeXml(linkToXfdf(link))))).toEqual(link);
});

test("leaves out links that lead nowhere safe", () => {
  // Page and rectangle are valid, so a null can only come from the action.
  const link = (action: string) =>
    linkFromXfdf(
      parseXml(`<link page="0" rect="0,0,1,1"><OnActivation><Action>${action}</Action></OnActivation></link>`),
    );
  expect(link('<URI Name="javascript:alert(1)"/>')).toBeNull();
  expect(link('<GoToR File="../secret.pdf" Page="0"/>')).toBeNull();
  expect(link("<Dest/>")).toBeNull();
  // Without a name, the id is made of page 0 and the four edges.
  expect(link('<URI Name="example.org"/>')?.id).toBe("link-0-0-0-1-1");
});
