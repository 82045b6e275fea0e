import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { testPage, testPdf } from "../testPdfs";
import { mayHavePageActions, safeUri } from "./pageActionRules";
import { readPageActions, writePageActions } from "./pageActions";

const LONG = `https://a.example/${"x".repeat(2048 - 18)}`;

test.each([
  [LONG, true],
  [`${LONG}x`, false],
  ["HTTP://A.example", true],
  ["https://user@a.example", false],
  ["ftp://a.example", false],
  ["javascript:alert(1)", false],
  ["https://a.example/\u200b", false],
  ["https://a.example/\u202ex", false],
  ["a.example", false],
])("whether %s is a safe address", (text, isSafe) => expect(safeUri(text)).toBe(isSafe ? text : null));

test.each([
  ["<< /S /GoTo /D [4 0 R /Fit] >>", { kind: "goto", page: 1 }],
  ["<< /S /GoTo /D (named) >>", { kind: "goto", page: 1 }],
  ["<< /S /GoTo /D [1 /Fit] >>", { kind: "unsupported", name: "GoTo" }],
  ["<< /S /URI /URI (https://a.example) >>", { kind: "uri", uri: "https://a.example" }],
  ["<< /S /URI /URI /https:#2F#2Fa.example >>", { kind: "unsupported", name: "URI" }],
  ["<< /S /URI /URI (https://a.example) /Next << >> >>", { kind: "unsupported", name: "URI" }],
  ["<< /S /Java#20Script >>", { kind: "unsupported", name: "JavaScript" }],
  ["<< /S /#C3#A9 >>", { kind: "unsupported", name: "Action" }],
  ["(none)", null],
])("the action %s", async (action, expected) => {
  const names = "/Names << /Dests << /Names [(named) [4 0 R]] >> >>";
  const bytes = testPdf({ 3: testPage(`/AA << /O ${action} >>`), 4: testPage() }, names);
  expect(mayHavePageActions(bytes)).toBe(true);
  expect(await readPageActions(bytes)).toEqual([
    { open: expected, close: null },
    { open: null, close: null },
  ]);
});

test("a file is only searched for actions where there may be some", () => {
  expect(["/A", "x/AA", "/ObjStm"].map((text) => mayHavePageActions(latin1Bytes(text)))).toEqual([false, true, true]);
});

test("written actions read back, and pages that shared theirs no longer do", async () => {
  const shared = testPage("/AA 5 0 R");
  const file = testPdf({ 3: shared, 4: shared, 5: "<< /C << /S /URI /URI (https://old.example) >> >>" });
  const bytes = await writePageActions(file, [
    { page: 0, open: { kind: "uri", uri: "HTTPS://A.Example?(x" }, close: null },
    { page: 1, open: { kind: "goto", page: 0 } },
  ]);
  expect(faultsOf(bytes)).toBe("");
  expect(await readPageActions(bytes)).toEqual([
    { open: { kind: "uri", uri: "https://a.example/?(x" }, close: null },
    { open: { kind: "goto", page: 0 }, close: { kind: "uri", uri: "https://old.example" } },
  ]);
  const cleared = await writePageActions(bytes, [{ page: 0, open: null, close: null }]);
  expect((await readPageActions(cleared))[0]).toEqual({ open: null, close: null });
  await expect(writePageActions(file, [{ page: 2 }])).rejects.toThrow("Page 3 is not in this drawing.");
  const unsafe = [{ page: 0, open: { kind: "uri", uri: "file:///x" } as const }];
  await expect(writePageActions(file, unsafe)).rejects.toThrow("Only an http or https address");
});
