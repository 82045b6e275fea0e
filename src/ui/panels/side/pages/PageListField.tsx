/*
 * Keeps a text field and the selected pages in the store in step, both ways. Without a draft the
 * field shows the stored selection; typing makes a draft that is parsed at each render for the
 * preview. Enter, or leaving the field, writes the parsed pages to the store, and Escape drops the
 * draft.
 */
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { type Ref, useId, useRef, useState } from "react";
import { formatPageList, parsePageList } from "./pageListText";

interface PageListFieldProps {
  readonly labels: readonly string[];
  readonly disabled: boolean;
  readonly ref: Ref<HTMLInputElement>;
}

/** Shows which pages are selected, and selects those that are typed. */
export function PageListField({ labels, disabled, ref }: PageListFieldProps) {
  const selected = usePagePanelStore((state) => state.selected);
  // `over` is the selection that the text was typed over. It is compared by identity, so a new
  // array in the store counts as a change.
  const [typed, setTyped] = useState<{ readonly text: string; readonly over: typeof selected } | null>(null);
  const [error, setError] = useState<string | null>(null);
  const errorId = useId();
  const hasFocus = useRef(false);
  // Pages that were selected elsewhere meanwhile take the place of the text, unless somebody is typing.
  if (typed && typed.over !== selected && !hasFocus.current) {
    setTyped(null);
    setError(null);
  }
  const read = typed && parsePageList(typed.text, labels.length, labels);
  const drop = () => {
    setTyped(null);
    setError(null);
  };
  // When parsing fails, the draft and the selection stay and the reason is shown. Otherwise the
  // draft goes, and the field shows the stored pages as formatPageList writes them.
  const apply = (text: string) => {
    const result = parsePageList(text, labels.length, labels);
    if (!result.ok) return setError(result.reason);
    drop();
    pagePanelStore.set({ selected: result.pages, anchor: result.pages[0] ?? null });
  };
  return (
    <div className="fill">
      <input
        ref={ref}
        className="input"
        aria-label="Multi-select pages"
        aria-invalid={error ? true : undefined}
        aria-describedby={error ? errorId : undefined}
        placeholder="e.g. 1, 3, 5-10"
        value={typed?.text ?? formatPageList(selected)}
        disabled={disabled}
        spellCheck={false}
        autoComplete="off"
        onFocus={() => {
          hasFocus.current = true;
        }}
        onChange={(event) => {
          setTyped({ text: event.target.value, over: selected });
          setError(null);
        }}
        onBlur={(event) => {
          hasFocus.current = false;
          // Without a draft, merely passing through the field leaves the selection alone.
          if (typed && !error) apply(event.target.value);
        }}
        onKeyDown={(event) => {
          if (event.key === "Enter") apply(event.currentTarget.value);
          else if (event.key === "Escape") {
            drop();
            // The text is dropped first, so that leaving the field doesn't apply it.
            const field = event.currentTarget;
            // Blurring at once would run the onBlur of this render, in which `typed` still holds
            // the text.
            requestAnimationFrame(() => field.blur());
          } else return;
          event.preventDefault();
          event.stopPropagation();
        }}
      />
      {!error && read?.ok && <ChosenSheets pages={read.pages} />}
      {error && (
        <p id={errorId} className="error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
