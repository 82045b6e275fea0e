/*
 * Checks on small test forms that fields without an appearance get one drawn, password fields
 * excepted, and that the PDF/A and PDF/X reports call a missing appearance a failure that can be
 * fixed.
 */
import { preflight } from "@quorvel/editing/pages/files/document-facts/preflight";
import { testForm } from "@quorvel/forms/fields/testForm";
import { expect, test } from "vitest";
import { doStandardsWork } from "../standards/standardsWork";
import { withLooks } from "./withLooks";

test("fields that nobody has filled in are drawn as well, but no passwords", async () => {
  const lookless = async (bytes: Uint8Array) =>
    (await preflight(bytes, "2b")).rules.find(({ id }) => id === "annot-appearance")?.objects;
  const form = testForm({
    name: { entries: "/FT /Tx" },
    sheet: { entries: "/FT /Ch /Opt [(A1) (A2)]" },
    secret: { entries: `/FT /Tx /Ff ${1 << 13} /V (hunter2)` },
  });
  const drawn = await withLooks(form);
  // Objects 10 to 12 are the three widgets in order; 12, the password field, stays without a look.
  expect([await lookless(form), await lookless(drawn)]).toEqual([["10 0 R", "11 0 R", "12 0 R"], ["12 0 R"]]);
  // The same array comes back, as a password field left undrawn doesn't count as a change.
  expect(await withLooks(drawn)).toBe(drawn);
});

test("a check knows that the conversion draws what has no look", async () => {
  const form = testForm({ name: { entries: "/FT /Tx" } });
  const reports = [
    await doStandardsWork("checkPdfA", form, { part: "2b", fonts: {} }),
    await doStandardsWork("checkPdfX", form, { part: "x4", fonts: {} }),
  ];
  for (const { rules } of reports) {
    expect(rules.find(({ id }) => id === "annot-appearance")).toMatchObject({ pass: false, fixable: true });
  }
});
