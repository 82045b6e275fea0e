const PRESENTATION_FORMS = /[\ufb50-\ufdff\ufe70-\ufeff]/g;

/** Drawings often hold Arabic letters in the shapes in which they are joined; as text the plain letters are wanted. */
export function withoutPresentationForms(text: string): string {
  return text.replace(PRESENTATION_FORMS, (character) => character.normalize("NFKC"));
}
