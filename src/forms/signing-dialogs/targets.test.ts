/*
 * Checks which place to sign is preselected for several mixes of marks and fields. Each row runs
 * through targetChoices and then usualChoice, as in the dialog.
 */
import { expect, test } from "vitest";
import type { PlacedSignature } from "../signing-client/placedSignatures";
import { targetChoices, usualChoice } from "./targets";

const placed = (id: string, kind: Partial<PlacedSignature> = {}) =>
  ({ id, page: 0, stamp: false, unsignedSeal: false, ...kind }) as PlacedSignature;
const review = placed("review", { stamp: true });
/**
 * Also a stamp, but unsignedSeal lets it be preselected.
 */
const seal = placed("seal", { stamp: true, unsignedSeal: true });
const field = { field: "Owner", page: 0 };

// Each row gives the marks, the unsigned fields, whether the person certifies, and the expected
// value. In the third, the stamp and the field are both passed over, which leaves "invisible".
test.each([
  ["nothing but a review stamp", [review], [], false, "invisible"],
  ["a field beside a review stamp", [review], [field], false, "field:Owner"],
  ["a field that is for others", [review], [field], true, "invisible"],
  ["a place for a seal", [review, seal], [field], false, "placed:seal"],
  ["a drawn signature", [review, placed("drawn")], [field], true, "placed:drawn"],
] as const)("with %s a review stamp stays what it is until it is chosen", (_, marks, unsigned, certifies, expected) => {
  const choices = targetChoices(marks, { signatures: [], unsigned });
  expect(choices[0].value).toBe("placed:review");
  expect(usualChoice(choices, certifies).value).toBe(expected);
});
