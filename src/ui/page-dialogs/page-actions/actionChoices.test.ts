/*
 * Checks how a choice in the dialog becomes an edit: untouched values give undefined, a removal
 * gives null, and bad input gives a message.
 */
import type { PageAction } from "@quorvel/editing/pages/navigation/pageActionRules";
import { expect, test } from "vitest";
import { type ActionChoice, actionFromChoice, choiceOf } from "./actionChoices";

const other: PageAction = { kind: "unsupported", name: "JavaScript" };

test("what isn't chosen anew stays as it is", () => {
  const link: PageAction = { kind: "uri", uri: "https://example.com/" };
  // The stored go-to has index 3, which is page 4 of a document with 2 pages. It still passes,
  // because an unchanged choice is recognised before the range is checked.
  for (const stored of [undefined, null, other, link, { kind: "goto", page: 3 } as const]) {
    expect(actionFromChoice(choiceOf(stored), stored, 2)).toEqual({ action: undefined });
  }
  // Choosing "none" over an unread or unsupported action is a real change, so it gives null and
  // not undefined.
  const nothing = choiceOf(null);
  expect([undefined, other].map((stored) => actionFromChoice(nothing, stored, 2))).toEqual([
    { action: null },
    { action: null },
  ]);
});

test("pages and addresses are checked", () => {
  const page = { message: "A page from 1 to 5" };
  const address = { message: "An http or https address, no spaces" };
  // Typed pages count from 1 and stored ones from 0, so "5" becomes 4.
  const cases: [Partial<ActionChoice>, ReturnType<typeof actionFromChoice>][] = [
    [{ choice: "goto", page: "5" }, { action: { kind: "goto", page: 4 } }],
    ...["0", "6", "1.5", "", "a"].map((text): (typeof cases)[number] => [{ choice: "goto", page: text }, page]),
    [{ choice: "uri", uri: " https://example.com/a " }, { action: { kind: "uri", uri: "https://example.com/a" } }],
    ...["ftp://example.com", "https://a:b@example.com", "https://example.com/a b", ""].map(
      (uri): (typeof cases)[number] => [{ choice: "uri", uri }, address],
    ),
  ];
  for (const [chosen, wanted] of cases) {
    expect(actionFromChoice({ ...choiceOf(null), ...chosen }, null, 5)).toEqual(wanted);
  }
});
