import type { TextHit } from "@app/state/app-store/appState";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { type FormField, hasFlag } from "@quorvel/forms/fields/model/formField";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import { compileSearch } from "@quorvel/text/search/text-search/compileSearch";
import { findMatches } from "@quorvel/text/search/text-search/findMatches";
import { hitContext } from "@quorvel/text/search/text-search/hitContext";
import type { SearchOptions } from "@quorvel/text/search/text-search/searchOptions";
import { searchSnippet } from "./searchSnippet";

export type FoundHit = Pick<TextHit, "context"> & { readonly hit: SearchHit };

const ANSWERED: readonly string[] = ["text", "dropdown", "list"];

/** The words that a field shows; none for buttons and the like, and for passwords. */
export function answerText(form: Pick<FormModel, "displayValue">, field: FormField): string {
  return ANSWERED.includes(field.type) && !hasFlag(field, "password") ? (form.displayValue(field.name) ?? "") : "";
}

/** Where the fields of a form show a text that somebody filled in: no page has it among its own. */
export function answerHits(
  form: Pick<FormModel, "fields" | "displayValue">,
  query: string,
  options: SearchOptions,
): FoundHit[] {
  const search = compileSearch(query, options);
  return form.fields.flatMap((field) => {
    const answer = answerText(form, field);
    const match = findMatches(answer, search)[0];
    if (!match) return [];
    const { start, end } = match;
    const found = { text: answer.slice(start, end), context: hitContext(answer, start, end) };
    return field.widgets.map(({ page, rect }) => ({
      hit: { ...found, page, range: { page, start, end }, quads: [quadFromRect(rect)] },
      context: searchSnippet(answer, start, end),
    }));
  });
}
