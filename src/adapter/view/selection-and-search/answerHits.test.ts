/*
 * Checks that answerHits searches what fields show, not their names, and gives one hit per widget.
 * "Ann Quill" has widgets on pages 0 and 2, so it is found twice; the empty field named "quill"
 * and the signature give nothing.
 */
import type { FormField } from "@quorvel/forms/fields/model/formField";
import { expect, test } from "vitest";
import { answerHits } from "./answerHits";

test("an answer is found at every place of its field, and what nobody filled in isn't", () => {
  const rect = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const answers: Readonly<Record<string, string>> = { owner: "Ann Quill", quill: "", seal: "Quill" };
  const field = (name: string, type: string, ...pages: number[]) =>
    ({ name, type, widgets: pages.map((page) => ({ page, rect })) }) as unknown as FormField;
  const fields = [field("owner", "text", 0, 2), field("quill", "text", 1), field("seal", "signature", 1)];
  const hits = answerHits({ fields, displayValue: (name) => answers[name] }, "quill", {});
  expect(hits.map(({ hit, context }) => [hit.page, hit.text, context?.before, context?.clippedStart])).toEqual([
    [0, "Quill", "Ann ", false],
    [2, "Quill", "Ann ", false],
  ]);
});
