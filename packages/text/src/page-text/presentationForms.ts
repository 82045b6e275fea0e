const PRESENTATION_FORMS = /[\ufb50-\ufdff\ufe10-\ufe19\ufe30-\ufe48\ufe70-\ufeff]/g;

/**
 * Drawings often hold Arabic letters in the shapes in which they are joined, and the signs of vertical text in those that
 * stand upright there; as text the plain characters are wanted.
 */
export function withoutPresentationForms(text: string): string {
  return text.replace(PRESENTATION_FORMS, (character) => character.normalize("NFKC"));
}
