import type { PageText, TextRange } from "./building/pageText";
import { withoutPresentationForms } from "./presentationForms";
import { limitRange } from "./text-selection/charactersOnPage";

/** What connects points, rectangles and boxes on a page with the characters of its text. All places are page space. */

/** What fonts give for characters of which they don't tell the meaning. Many programs paste no text beyond a zero. */
const UNKNOWN = /[\0\uffff]/g;

/** The text of a range as people want to copy it. */
export function textOfRange(pageText: PageText, range: TextRange): string {
  const { start, end } = limitRange(pageText, range);
  return withoutPresentationForms(pageText.text.slice(start, end)).replace(UNKNOWN, "");
}
