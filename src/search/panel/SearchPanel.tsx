/*
 * Shows the search panel with its three modes and runs the text search from its field, options and
 * step buttons. The query, its hits and the state of the search live in the app store, while the
 * text being typed stays local until Enter hands it to searchText. Status, step buttons and hit
 * list follow the store, so a search started elsewhere shows here as well. While the panel is
 * mounted the store's search is marked open, and unmounting stops a search that still runs.
 */
import "./searchPanel.css";
import { searchText, stepSearchHit, stopSearch } from "@app/commands/markup-and-view/search";
import { knownPagesWithoutText, noTextSentence } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import type { SearchChoices } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { MOST_HITS } from "@app/state/engine-access/operations/selectionAndSearch";
import { showRightPanel } from "@app/state/sidePanels";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { CheckRow, SearchField, Segments } from "@app/widgets/field/choices";
import { Form } from "@app/widgets/field/Form";
import { Notice, Progress } from "@app/widgets/notices";
import { PanelHead } from "@app/widgets/Panel";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { useFocusReturn } from "@app/widgets/popup/useFocusReturn";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { BatesSearchSection } from "../bates/BatesSearchSection";
import { CatalogueSection } from "../catalogues/CatalogueSection";
import { ScannedPages } from "../scanned-pages/ScannedPages";
import { HitList } from "./HitList";

/**
 * The type of the mode state comes from these values; a new one also needs its own branch in
 * SearchPanel.
 */
const MODES = [
  { value: "text", label: "Text" },
  { value: "bates", label: "Bates number" },
  { value: "catalog", label: "Catalog" },
] as const;

/** Finds text in the drawing, and numbers and words in many files. */
export function SearchPanel() {
  const panel = useRef<HTMLElement>(null);
  const [mode, setMode] = useState<(typeof MODES)[number]["value"]>("text");
  useFocusReturn(panel);
  useEffect(() => {
    // This takes the first input element of the panel, so none may come before the text field.
    const field = panel.current?.querySelector("input");
    field?.focus();
    field?.select();
    setOpen(true);
    return () => {
      setOpen(false);
      stopSearch();
      // Tells the engine that no hit is shown any more, so that none stays marked once the panel
      // has gone.
      callEngine("Search", (adapter) => adapter.showHit(null, []));
    };
  }, []);
  // The text mode is hidden, not unmounted, so its typed text survives a change of mode. The other
  // two are mounted when they are chosen.
  return (
    <section ref={panel} className="panel search-panel" aria-label="Search">
      <PanelHead title="Search" onClose={() => showRightPanel(null)} />
      <div className="modes">
        <Segments label="Search for" value={mode} choices={MODES} onChange={setMode} />
      </div>
      <div className="mode" hidden={mode !== "text"}>
        <TextSearch />
        <HitList />
      </div>
      {mode === "bates" && <BatesSearchSection />}
      {mode === "catalog" && <CatalogueSection />}
    </section>
  );
}

function setOpen(open: boolean): void {
  appStore.set(({ search }) => ({ search: { ...search, open } }));
}

function TextSearch() {
  const { query, error, busy, pagesSearched } = useAppStore(({ search }) => search);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // The query is kept beside the typed text to notice when the store's query changes: if "door"
  // was typed and the query becomes "pump", the field shows "pump". Setting the state during
  // rendering makes React render again before it goes on to the children.
  const [field, setField] = useState({ query, typed: query });
  const { typed } = field;
  // The command search asks for texts, too.
  if (field.query !== query) setField({ query, typed: query });
  // Starting OCR also searches for a typed text that isn't the query yet, so that the hit list and
  // the scanned pages answer the same words.
  return (
    <>
      <SearchForm typed={typed} onType={(text) => setField({ query, typed: text })} />
      {busy && pagesSearched > 0 && (
        <Progress label="Pages searched" done={pagesSearched} total={pageCount} onCancel={stopSearch} />
      )}
      {error && <Notice tone="error" text={error} />}
      <ScannedPages typed={typed} onStart={() => typed !== query && void searchText(typed)} />
    </>
  );
}

interface SearchFormProps {
  readonly typed: string;
  readonly onType: (text: string) => void;
}

function SearchForm({ typed, onType }: SearchFormProps) {
  const { query, hits, current, busy, isAnswered, error } = useAppStore(({ search }) => search);

  /** Others see below that there are pages which can't be searched yet. */
  const noText = useStore(ocrStore, () => knownPagesWithoutText()?.length ?? 0);
  // True just for a finished search of exactly what stands in the field; otherwise the remark
  // about pages without text would follow an outdated result.
  const isWithoutHits = isAnswered && !busy && !error && query.trim() !== "" && hits.length === 0 && typed === query;

  const find = (text: string) => void searchText(text);
  // Emptying the field ends the search at once, without Enter.
  const write = (text: string) => {
    onType(text);
    if (text === "" && query !== "") find("");
  };
  // Steps through the hits if they belong to the typed text. Otherwise it searches, and the
  // direction is dropped: after typing "door", the first Enter searches and the second goes to the
  // second hit.
  const submit = (steps: number) => (hits.length > 0 && typed === query ? stepSearchHit(steps) : find(typed));
  const onKeyDown = (event: KeyboardEvent) => {
    // Plain Enter is left to the form's submit. An Enter that ends the composition of an input
    // method must not search.
    if (event.key !== "Enter" || !event.shiftKey || event.nativeEvent.isComposing) return;
    // Without this the browser would submit the form too, and its step of 1 would undo the -1.
    event.preventDefault();
    submit(-1);
  };
  // The prompt to press Enter stands while the typed text differs from the query or the query has
  // no valid answer, as after a cancel.
  return (
    <Form className="find" onSubmit={() => submit(1)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the key belongs to the field */}
      <span onKeyDown={onKeyDown}>
        <SearchField label="Find text" placeholder="Find text" value={typed} onChange={write} />
      </span>
      <div className="steps">
        <SearchOptions />
        <span className="count fill" role="status">
          {(typed !== query || !isAnswered) && typed.trim() && !busy
            ? "Press Enter to search"
            : statusOf(query, hits.length, current, busy, error)}
          {isWithoutHits && noText > 0 && <span className="unseen">. {noTextSentence(noText)}</span>}
        </span>
        <StepButton label="Previous match" icon="chevronUp" steps={-1} disabled={hits.length === 0} />
        <StepButton label="Next match" icon="chevronDown" steps={1} disabled={hits.length === 0} />
      </div>
    </Form>
  );
}

/**
 * The current hit counts from 0, so 0 with 3 hits reads "1 of 3". A count that has reached
 * MOST_HITS may have been cut off there, hence "or more".
 */
function statusOf(query: string, count: number, current: number, busy: boolean, error: string | null): string {
  if (busy) return "Searching";
  if (error || query.trim() === "") return "";
  if (count === 0) return "No results";
  return `${current + 1} of ${count}${count < MOST_HITS ? "" : " or more"}`;
}

interface StepButtonProps {
  readonly label: string;
  readonly icon: "chevronUp" | "chevronDown";
  readonly steps: 1 | -1;
  readonly disabled: boolean;
}

/**
 * Goes through the listed hits even when the field already holds another text, where Enter would
 * search.
 */
function StepButton({ steps, ...button }: StepButtonProps) {
  return <BarButton {...button} onClick={() => stepSearchHit(steps)} />;
}

const OPTIONS: readonly { readonly key: keyof SearchChoices; readonly label: string; readonly help?: string }[] = [
  { key: "caseSensitive", label: "Match case" },
  { key: "wholeWord", label: "Whole words only" },
  { key: "wildcard", label: "Wildcards", help: "* matches any text, ? one character" },
  { key: "tag", label: "Drawing tags", help: "Ignores spaces and hyphens, so AHU01 finds AHU-01" },
];

function SearchOptions() {
  const search = useAppStore((state) => state.search);
  const chosen = OPTIONS.filter(({ key }) => search[key]).length;
  const choose = (key: keyof SearchChoices, isChosen: boolean) => {
    // The choice must be in the store before searchText runs, which is given nothing but the
    // query. The last query is searched again, not a text that is still being typed.
    appStore.set(({ search: before }) => ({ search: { ...before, [key]: isChosen } }));
    // What is listed was found by other rules.
    if (search.query.trim() !== "") void searchText(search.query);
  };
  const label = chosen > 0 ? `Options (${chosen})` : "Options";
  return (
    <PopupButton popup="search-options" title="Search options" label={label} word={label}>
      {OPTIONS.map(({ key, label: name, help }) => (
        <div key={key} title={help}>
          <CheckRow label={name} value={search[key]} onChange={(isChosen) => choose(key, isChosen)} />
        </div>
      ))}
    </PopupButton>
  );
}
