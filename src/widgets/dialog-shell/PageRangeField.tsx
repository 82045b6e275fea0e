import { useSheetLabels } from "@app/state/panel-stores/hooks";
import { formatPageRange, parsePageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { useState } from "react";
import { Field } from "../field/Field";
import { chosenSheetsText } from "./chosenSheetsText";

interface PageRangeFieldProps {
  /** May be empty where the text beside the field says enough. */
  readonly label: string;
  readonly range: Omit<PageRangeText, "pages"> & Partial<PageRangeText>;
  readonly hint?: string;
}

/** Pages as people type them, by number or by label. */
export function PageRangeField({ label, range, hint }: PageRangeFieldProps) {
  const { text, setText, count, labels } = range;
  const { pages, invalid } = parsePageRange(text, count, labels);
  const error = invalid.length > 0 ? `Not in this drawing: ${invalid.join(", ")}` : null;
  return (
    <Field
      label={label}
      hint={hint ?? chosenSheetsText(range.pages ?? pages.map((page) => page + 1), labels)}
      error={error}
    >
      <input
        className="input"
        aria-label={label ? undefined : "Pages"}
        value={text}
        placeholder="1-3, 7, odd, even"
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => setText(event.target.value)}
      />
    </Field>
  );
}

interface PageRangeText {
  readonly text: string;
  readonly setText: (text: string) => void;
  /** Ascending, from 1; empty while some of the text can't be read. */
  readonly pages: readonly number[];
  readonly count: number;
  readonly labels: readonly string[];
}

/**
 * The pages of a dialog and their text. Until someone edits the text, the pages are those that the dialog was opened
 * on: labels need not be unique, so their text may read as other pages.
 */
export function usePageRangeText(initialPages: readonly number[]): PageRangeText {
  const labels = useSheetLabels();
  const count = labels.length;
  const [start] = useState(() => {
    const pages = [...new Set(initialPages)].sort((a, b) => a - b);
    return {
      pages,
      text: formatPageRange(
        pages.map((page) => page - 1),
        labels,
      ),
    };
  });
  const [typed, setTyped] = useState<string | null>(null);
  return { text: typed ?? start.text, setText: setTyped, pages: typed === null ? start.pages : read(), count, labels };

  function read(): number[] {
    const { pages, invalid } = parsePageRange(typed ?? "", count, labels);
    return invalid.length > 0 ? [] : pages.map((page) => page + 1);
  }
}
