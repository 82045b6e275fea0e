/*
 * Holds the search text and options as state and hands both to the drawing's finding, which does
 * the searching and whose fields supply the status text. Typing alone starts no search; Enter, the
 * arrow buttons and a changed option do.
 */
import type { SearchOptions } from "@quorvel/text/search/textSearch";
import { type KeyboardEvent, useId, useState } from "react";
import type { Finding } from "./finding";
import { IconButton } from "./IconButton";
import type { OpenDrawing } from "./openDrawing";

type Option = "caseSensitive" | "wholeWord" | "wildcard" | "tag" | "regex";

const OPTIONS: readonly (readonly [option: Option, label: string, hint?: string])[] = [
  ["caseSensitive", "Match case"],
  ["wholeWord", "Whole words only"],
  ["wildcard", "Wildcards", "* stands for any letters and digits, ? for one of them"],
  ["tag", "Drawing tags", "Ignores spaces and hyphens, so AHU01 finds AHU-01"],
  ["regex", "Regex", "The text is a regular expression"],
];

export function SearchForm({ drawing: { finding, viewer } }: { readonly drawing: OpenDrawing }) {
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<SearchOptions>({});
  const optionsId = useId();
  // Options not yet touched are undefined and count as off; with two ticked the button reads
  // "Options (2)".
  const chosen = OPTIONS.filter(([option]) => options[option]).length;

  function write(text: string): void {
    setQuery(text);
    // Emptying the field is passed on at once, so the former query does not linger until Enter.
    if (text === "") finding.find("", options);
  }
  function choose(option: Option, isChosen: boolean): void {
    // The new options go straight to find, because the options variable keeps its old value until
    // the next render.
    const changed = { ...options, [option]: isChosen };
    setOptions(changed);
    finding.find(query, changed);
  }
  function press(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return; // the key belongs to the letters being put together
    // Shift+Enter steps backwards, as the Previous match button does.
    if (event.key === "Enter") finding.find(query, options, event.shiftKey ? -1 : 1);
    if (event.key !== "Escape") return;
    // Escape clears the text and the search before the keyboard goes back to the drawing.
    write("");
    viewer.element.focus();
  }

  return (
    <search>
      <input
        ref={(field) => {
          // Gives finding access to the input; React passes null here when the form is removed.
          finding.field = field;
        }}
        type="search"
        aria-label="Find text"
        placeholder="Find text"
        value={query}
        onChange={({ target }) => write(target.value)}
        onKeyDown={press}
      />
      <button type="button" popoverTarget={optionsId}>
        Options{chosen > 0 && ` (${chosen})`}
      </button>
      <fieldset id={optionsId} popover="auto" aria-label="Search options">
        {OPTIONS.map(([option, label, hint]) => (
          <label key={option} title={hint}>
            <input
              type="checkbox"
              aria-description={hint}
              checked={options[option] ?? false}
              onChange={({ target }) => choose(option, target.checked)}
            />
            {label}
          </label>
        ))}
      </fieldset>
      <IconButton label="Previous match" icon="chevronUp" onClick={() => finding.find(query, options, -1)} />
      <IconButton label="Next match" icon="chevronDown" onClick={() => finding.find(query, options)} />
      <output>{statusOf(finding)}</output>
    </search>
  );
}

/**
 * An empty query gives no text. Matches take precedence over isBusy, so a count shows even while
 * the search still runs. current starts at zero: 0 with a count of 12 reads "1 of 12".
 */
function statusOf({ query, current, count, isBusy }: Finding): string {
  if (!query) return "";
  if (count > 0) return `${current + 1} of ${count}`;
  return isBusy ? "Searching" : "No results";
}
