import type { PageNumber } from "@quorvel/core/pageCounting";
import { isFillable, listOf } from "@quorvel/forms/fields/model/formField";
import { formsStore } from "./formsStore";

export interface TypedFieldText {
  readonly name: string;
  readonly page: PageNumber;
  readonly value: string;
}

/** What people have written into text fields, for checking its spelling. */
export function spellFields(): readonly TypedFieldText[] {
  const fields = formsStore.get().model?.fields ?? [];
  return fields.flatMap((field): TypedFieldText[] => {
    const value = listOf(field.value).join("");
    const [place] = field.widgets;
    return field.type === "text" && isFillable(field) && place && value
      ? [{ name: field.name, page: place.page + 1, value }]
      : [];
  });
}

/** Puts a text into a field, as if it was typed. */
export function setText(name: string, text: string): void {
  formsStore.get().model?.typeText(name, text);
}
