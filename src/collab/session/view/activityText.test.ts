/*
 * Checks the sentences of activityText against a small session of two people and one drawing.
 */
import { expect, test } from "vitest";
import { readAttendee, readDocument } from "../protocol/readRecords";
import { activityText } from "./activityText";

/**
 * Cat is missing on purpose of the "invited" case, which has to print the bare address.
 */
const session = {
  attendees: [
    readAttendee({ id: "ann@site.example", name: "Ann" })!,
    readAttendee({ id: "bob@site.example", name: "Bob" })!,
  ],
  documents: [readDocument({ id: "doc-1", name: "Plan.pdf" })!],
};

// "joined" has a page that must not appear, and "constructor" is a name every plain object
// inherits, which must not pass for a known kind.
test.each([
  ["allowed", { detail: "bob@site.example" }, "Ann let Bob in"],
  ["invited", { detail: "cat@site.example" }, "Ann invited cat@site.example"],
  ["document-added", { detail: "doc-1" }, "Ann added Plan.pdf"],
  ["document-removed", {}, "Ann removed a drawing"],
  ["markup-added", { page: 3 }, "Ann added a markup on page 3"],
  ["status-set", { detail: "Accepted", page: 1 }, "Ann set Accepted on page 1"],
  ["joined", { page: 2 }, "Ann joined"],
  ["constructor", {}, null],
])("%s with %j", (kind, facts, text) => {
  expect(activityText({ at: "2024-05-06T10:00:00Z", by: "ann@site.example", kind, ...facts }, session)).toBe(text);
});
