/*
 * Shows the words that wait for correction as a list of input rows. The store holds the listed
 * items and, apart from them, a map of edits by item id; a row shows its edit if there is one and
 * the item's own text otherwise. Typing and taking a suggestion both go into that map, and the
 * spelling is then judged again from it. Nothing here writes to the drawing.
 */
import { ocrStore } from "@app/commands/ocr/ocrStore";
import type { OcrReviewItem } from "@app/commands/ocr/reviewList";
import { useStore } from "@app/state/useStore";
import { Button } from "@app/widgets/button/Button";
import { memo } from "react";
import { setReviewEdit } from "./openOcrDialog";
import { useReviewSpelling } from "./reviewSpelling";
import { OCR_REVIEW_LIMIT } from "./savedText";

/**
 * As maxLength this limits what a person types. It doesn't shorten a value set by code, such as a
 * suggestion.
 */
const LONGEST_WORD = 80;
const SAVED_TEXT_NOTE =
  "Words in the text this file already carries that the dictionary does not know. A fix is written into the text OCR saved here; text another program saved is left as it is.";

/** The words that a person can correct before they are written. */
export function ReviewList() {
  const listed = useStore(ocrStore, (state) => state.listed) ?? [];
  const edits = useStore(ocrStore, (state) => state.edits);
  const saved = useStore(ocrStore, (state) => state.saved);
  const running = useStore(ocrStore, (state) => state.running);
  const spelling = useReviewSpelling();
  // A null in the map marks an unknown word without a better idea. Such words count in the status
  // line, but must not get into the edits, which hold strings.
  const suggestions = [...spelling].flatMap(([id, text]) => (text === null ? [] : [[id, text] as const]));
  // The suggestions are spread last, so they win over an edit with the same id. Other edits stay.
  const takeAll = () => ocrStore.set({ edits: new Map([...edits, ...suggestions]), error: null });
  return (
    <>
      {saved && <p className="quiet">{SAVED_TEXT_NOTE}</p>}
      {spelling.size > 0 && (
        <div className="line">
          <span role="status" className="fill">
            {spelling.size === 1 ? "1 word" : `${spelling.size} words`} the dictionary does not know
          </span>
          {suggestions.length > 0 && (
            <Button disabled={running} onClick={takeAll}>
              Use all suggestions
            </Button>
          )}
        </div>
      )}
      <ul
        className="review"
        aria-label={saved ? "Unknown words in the saved text, in reading order" : "Recognised words, least sure first"}
      >
        {listed.slice(0, OCR_REVIEW_LIMIT).map((item) => (
          <ReviewRow
            key={item.id}
            item={item}
            text={edits.get(item.id) ?? item.text}
            suggestion={spelling.get(item.id) ?? null}
            isUnknown={spelling.has(item.id)}
            saved={saved}
            disabled={running}
          />
        ))}
      </ul>
    </>
  );
}

interface ReviewRowProps {
  readonly item: OcrReviewItem;
  readonly text: string;
  readonly suggestion: string | null;
  /**
   * Not the same as having a suggestion: an unknown word may have none, and its suggestion is then
   * null too.
   */
  readonly isUnknown: boolean;
  readonly saved: boolean;
  readonly disabled: boolean;
}

/** There may be thousands, of which a key changes one. */
const ReviewRow = memo(function ReviewRow({ item, text, suggestion, isUnknown, saved, disabled }: ReviewRowProps) {
  const { id, page, confidence } = item;
  const label = `Word, page ${page + 1}`;
  // Words from saved text carry a fixed confidence of 100, which says nothing, so their rows show
  // the page instead.
  return (
    <li>
      <input
        className="input small"
        aria-label={saved ? label : `${label}, ${confidence} percent sure`}
        aria-invalid={isUnknown || undefined}
        maxLength={LONGEST_WORD}
        value={text}
        disabled={disabled}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => setReviewEdit(id, target.value)}
      />
      {suggestion !== null && (
        <Button
          kind="link"
          disabled={disabled}
          help={`Replace with ${suggestion}`}
          onClick={() => setReviewEdit(id, suggestion)}
        >
          Use {suggestion}
        </Button>
      )}
      <span className="quiet">{saved ? `p. ${page + 1}` : `${confidence}%`}</span>
    </li>
  );
});
