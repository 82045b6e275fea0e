const ARABIC_FORMS = /[\ufb50-\ufdff\ufe70-\ufeff]/g;
/** The signs of vertical lines, such as turned brackets. */
const VERTICAL_FORMS = /[\ufe10-\ufe18\ufe31-\ufe48]/g;
const TO_FULL_WIDTH = 0xfee0;

/** Drawings often hold letters and signs in the shapes in which their line shows them; as text the plain ones are wanted. */
export function withoutPresentationForms(text: string): string {
  return text
    .replace(ARABIC_FORMS, (character) => character.normalize("NFKC"))
    .replace(VERTICAL_FORMS, (character) => character.normalize("NFKC").replace(/[!-~]/, fullWidth));
}

function fullWidth(character: string): string {
  return String.fromCharCode(character.charCodeAt(0) + TO_FULL_WIDTH);
}
