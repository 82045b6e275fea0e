/*
 * Offers two date inputs, one for filters and one for table cells, which read dates in the
 * locale's way of writing and pass them on as yyyy-mm-dd. Both keep the typed text apart from the
 * value: null means that nothing is being typed and the formatted value shows. The filter field
 * reports a date as soon as it is readable, whereas the cell waits for Enter or leaving. Both
 * share the calendar button, whose pick replaces any typed text.
 */
import { datePatternOf, parseLocalDate } from "@app/model/custom-columns/columnDates";
import { formatIsoDate } from "@app/model/custom-columns/columnText";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useEscape } from "@app/widgets/popup/escape";
import { type KeyboardEvent, useId, useRef, useState } from "react";

/** Every locale's own way to write a day fits. */
const MAX_LENGTH = 20;

/**
 * Null means unreadable. Blank text is handled by the callers, for whom it means no date.
 */
function readDate(text: string): string | null {
  return parseLocalDate(text, dateLocale());
}

/**
 * Names the pattern of the current locale, the same one by which readDate judges.
 */
function refusal(): string {
  return `Not a date. Use ${datePatternOf(dateLocale())}.`;
}

interface DateFilterFieldProps {
  readonly label: string;
  /** As yyyy-mm-dd, or empty. */
  readonly value: string;
  /**
   * Gets an empty string when the date is cleared.
   */
  readonly onChange: (date: string) => void;
}

/** Takes each date as soon as it can be read. */
export function DateFilterField({ label, value, onChange }: DateFilterFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const [isRefused, setIsRefused] = useState(false);
  // The value seen at the last render. Comparing it during render shows a change from outside
  // before anything stale is painted.
  const [known, setKnown] = useState(value);
  // After typing a readable date, the parent sends the same date back, both sides agree and the
  // text stays as written. If the filter is cleared elsewhere, value becomes empty while the text
  // still reads as a date, so the text is dropped.
  if (known !== value) {
    setKnown(value);
    // What was typed stays as it is written, unless the date came from elsewhere.
    if (typed !== null && (readDate(typed) ?? "") !== value) setTyped(null);
  }
  // On Enter or leaving, readable or blank text gives way to the formatted value. Unreadable text
  // stays and is marked; it is not judged earlier, since a date half typed is rarely readable.
  const take = () => {
    const isUnreadable = typed !== null && typed.trim() !== "" && !readDate(typed);
    setIsRefused(isUnreadable);
    if (!isUnreadable) setTyped(null);
  };
  return (
    <span className="date-field">
      <input
        className="input small"
        aria-label={label}
        aria-invalid={isRefused || undefined}
        title={isRefused ? refusal() : undefined}
        placeholder={datePatternOf(dateLocale())}
        inputMode="numeric"
        maxLength={MAX_LENGTH}
        autoComplete="off"
        value={typed ?? formatIsoDate(value)}
        onChange={({ target }) => {
          setTyped(target.value);
          setIsRefused(false);
          // Blank text clears the filter at once. Null, for a date not yet readable, leaves the
          // last reported one in force.
          const date = target.value.trim() === "" ? "" : readDate(target.value);
          if (date !== null && date !== value) onChange(date);
        }}
        onBlur={take}
        onKeyDown={({ key }) => key === "Enter" && take()}
      />
      <CalendarButton
        label={`${label}, open calendar`}
        value={value}
        onPick={(date) => {
          setTyped(null);
          setIsRefused(false);
          onChange(date);
        }}
      />
    </span>
  );
}

interface DateCellProps {
  readonly label: string;
  readonly value: string;
  /**
   * Null clears the cell. Inside this component the same state is an empty string, which is turned
   * into null at each commit.
   */
  readonly onCommit: (date: string | null) => void;
}

/** Takes the date on Enter or when it is left. What can't be read stays, with a sentence under it. */
export function DateCell({ label, value, onCommit }: DateCellProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const [isRefused, setIsRefused] = useState(false);
  // The text that store has already handled. It can run while typed is still set, and without this
  // a later blur would commit the same text again.
  const stored = useRef<string | null>(null);
  const errorId = useId();
  // Ends typing and shows the value again. It serves Escape, a calendar pick and the end of a
  // successful take.
  const putBack = () => {
    setTyped(null);
    stored.current = null;
    setIsRefused(false);
  };
  useEscape(typed !== null, putBack);
  /** False when it can't be read. */
  const store = (): boolean => {
    // Nothing typed, or nothing new since the last time, counts as success.
    if (typed === null || typed === stored.current) return true;
    const date = typed.trim() === "" ? "" : readDate(typed);
    if (date === null) return false;
    stored.current = typed;
    // A date equal to the value is not committed, so retyping the same day makes no change.
    if (date !== value) onCommit(date || null);
    return true;
  };
  // Stores and then settles the display: back to the formatted value, or the error under the text.
  const take = (): boolean => {
    const isRead = store();
    if (isRead) putBack();
    else setIsRefused(true);
    return isRead;
  };
  // Gets store and not take, so the date is kept without resetting the field or showing an error.
  useKeepWhenTypingEnds(typed !== null, store);
  return (
    <>
      <span className="date-field">
        <input
          className="input small"
          aria-label={label}
          aria-invalid={isRefused || undefined}
          aria-describedby={isRefused ? errorId : undefined}
          inputMode="numeric"
          maxLength={MAX_LENGTH}
          autoComplete="off"
          value={typed ?? formatIsoDate(value)}
          onChange={({ target }) => {
            setTyped(target.value);
            setIsRefused(false);
          }}
          onBlur={take}
          onKeyDown={(event: KeyboardEvent) => {
            // Enter goes on to the next row only from a date.
            if (event.key === "Enter" && !take()) event.stopPropagation();
          }}
        />
        <CalendarButton
          label="Open calendar"
          value={value}
          onPick={(date) => {
            // Typed text is dropped first, or a later blur would commit it over the picked date.
            putBack();
            onCommit(date || null);
          }}
        />
      </span>
      {isRefused && (
        <span id={errorId} className="error" role="alert">
          {refusal()}
        </span>
      )}
    </>
  );
}

/**
 * value must be yyyy-mm-dd or empty, the form a date input takes and gives back.
 */
interface CalendarButtonProps {
  readonly label: string;
  readonly value: string;
  readonly onPick: (date: string) => void;
}

/** The browser's own calendar, over a date field that only it uses. */
function CalendarButton({ label, value, onPick }: CalendarButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  const open = () => {
    try {
      // showPicker throws where the browser does not allow or know it. The field then gets the
      // focus, so that the date can still be entered there.
      input.current?.showPicker();
    } catch {
      input.current?.focus();
    }
  };
  return (
    <>
      <BarButton small icon="calendar" label={label} help="Pick from a calendar" onClick={open} />
      <input
        ref={input}
        className="unseen"
        type="date"
        tabIndex={-1}
        aria-label={label}
        value={value}
        onChange={({ target }) => onPick(target.value)}
      />
    </>
  );
}
