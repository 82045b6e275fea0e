import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pageLabelsOrNumbers } from "@app/state/panel-stores/pagePanelStore";
import { formatPageRange, parsePageRange, runsOf } from "@quorvel/editing/pages/sequence/pageRanges";
import { useState } from "react";
import { Field } from "../field/Field";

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
      hint={hint ?? chosenSheets(range.pages ?? pages.map((page) => page + 1), labels)}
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

const MAX_SHOWN_RUNS = 3;

/** "3 sheets: A-101 to A-103", so that nobody has to guess whether a number was read as a label. */
function chosenSheets(pages: readonly number[], labels: readonly string[]): string | undefined {
  if (pages.length === 0) return undefined;
  const nameOf = (page: number) => {
    const label = labels[page - 1] ?? "";
    const isOwn = label !== "" && labels.indexOf(label) === labels.lastIndexOf(label);
    if (!isOwn) return `page ${page}`;
    const isOtherNumber = /^\d+$/.test(label) && Number(label) !== page;
    return isOtherNumber ? `${label} (page ${page})` : label;
  };
  const runs = runsOf(pages);
  const names = runs
    .slice(0, MAX_SHOWN_RUNS)
    .map(([first, last]) => (first === last ? nameOf(first) : `${nameOf(first)} to ${nameOf(last)}`));
  return `${countText(pages.length, "sheet")}: ${names.join(", ")}${runs.length > names.length ? ", ..." : ""}`;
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
  const count = useAppStore(({ doc }) => doc.pages.length);
  const labels = pageLabelsOrNumbers(
    usePagePanelStore(({ facts }) => facts),
    count,
  );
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
