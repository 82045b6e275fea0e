import "./redaction.css";
import {
  askToRedact,
  clearMarks,
  goToMark,
  type MarkRow,
  markRowsByPage,
  removeMarks,
} from "@app/commands/content/redaction-marks/marks";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import {
  DETAIL_KINDS,
  markSearchResults,
  runRedactionSearch,
  setRedactionSearch,
} from "@app/commands/content/redactionSearch";
import { findPagesWithoutText, knownPagesWithoutText, noTextSentence } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, SearchField } from "@app/widgets/field/choices";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { PanelHead, Section } from "@app/widgets/Panel";
import { useFocusReturn } from "@app/widgets/popup/useFocusReturn";
import { Pill } from "@app/widgets/status";
import { authorAndTime } from "@app/widgets/view-aids/authorAndTime";
import { useEffect, useMemo, useRef } from "react";
import { useRedactingText } from "./useRedactingText";

/** Finds what has to go, and lists what is marked. */
export function RedactionPanel() {
  const panel = useRef<HTMLElement>(null);
  const count = useStore(pageEditStore, ({ marks }) => marks.length);
  const busy = useStore(pageEditStore, (state) => state.busy);
  const redacting = useRedactingText();
  useFocusReturn(panel);
  return (
    <section ref={panel} className="panel redaction-panel" aria-label="Redaction">
      <PanelHead title="Redaction" onClose={() => showRightPanel(null)} />
      <SearchForm />
      <div className="body">
        <Results />
        <Section title="Marked for redaction">
          {count === 0 ? <p className="quiet none">Nothing marked yet.</p> : <Marks />}
        </Section>
      </div>
      <div className="foot">
        <Button disabled={count === 0} onClick={clearMarks}>
          Clear
        </Button>
        <span className="fill" />
        <Button kind="primary" disabled={count === 0 || busy !== null} onClick={() => askToRedact(null)}>
          {busy === "Redaction" ? redacting : count > 0 ? `Redact all (${count})` : "Redact all"}
        </Button>
      </div>
    </section>
  );
}

function SearchForm() {
  const search = useStore(pageEditStore, (state) => state.search);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const { terms, patterns, regex, busy, error, ran, results } = search;
  const found = ran ? `${results.length} found` : "";
  const noText = useStore(ocrStore, () => (isReady ? knownPagesWithoutText() : null));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pages may have changed since the last search
  useEffect(() => {
    if (ran) void findPagesWithoutText();
  }, [ran, results]);
  return (
    <search>
      <Form className="find" onSubmit={() => void runRedactionSearch()}>
        <SearchField
          label="Words to redact"
          placeholder={regex ? "Regular expression" : "Words to find, comma separated"}
          value={terms}
          onChange={(text) => setRedactionSearch({ terms: text })}
        />
        {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
        <div role="group" aria-label="Details to find" className="chips">
          {DETAIL_KINDS.map(({ id, label }) => (
            <Pill
              key={id}
              text={label}
              pressed={patterns.includes(id)}
              onClick={() =>
                setRedactionSearch({
                  patterns: patterns.includes(id) ? patterns.filter((other) => other !== id) : [...patterns, id],
                })
              }
            />
          ))}
          <Pill text="Regex" pressed={regex} onClick={() => setRedactionSearch({ regex: !regex })} />
        </div>
        <div className="run">
          <span className="quiet fill" role="status">
            {busy ? "Searching" : error ? "" : found}
          </span>
          <Button submits disabled={!isReady || busy}>
            Find
          </Button>
        </div>
        {error && <Notice tone="error" text={error} />}
        {ran && noText !== null && noText.length > 0 && (
          <Notice tone="warn" text={`${noTextSentence(noText.length)} Run OCR to find words on scans, too.`} />
        )}
      </Form>
    </search>
  );
}

/** More than anybody looks through one by one. All are marked all the same. */
const SHOWN_RESULTS = 500;

function Results() {
  const { results, picked } = useStore(pageEditStore, ({ search }) => search);
  const busy = useStore(pageEditStore, (state) => state.busy);
  const chosen = useMemo(() => new Set(picked), [picked]);
  if (results.length === 0) return null;
  const pick = (keys: readonly string[]) => setRedactionSearch({ picked: keys });
  const more = results.length - SHOWN_RESULTS;
  return (
    <div className="results">
      <div className="run">
        <CheckRow
          label="All results"
          value={picked.length === results.length}
          onChange={(all) => pick(all ? results.map(({ key }) => key) : [])}
        />
        <span className="fill" />
        <Button disabled={picked.length === 0} onClick={() => void markSearchResults(false)}>
          Mark
        </Button>
        <Button disabled={picked.length === 0 || busy !== null} onClick={() => void markSearchResults(true)}>
          Redact
        </Button>
      </div>
      <ul aria-label="Results">
        {results.slice(0, SHOWN_RESULTS).map(({ key, text, page }) => (
          <li key={key}>
            <CheckRow
              label={text}
              note={`Page ${page + 1}`}
              value={chosen.has(key)}
              onChange={(isPicked) => pick(isPicked ? [...picked, key] : picked.filter((other) => other !== key))}
            />
          </li>
        ))}
        {more > 0 && <li className="quiet">{more} more</li>}
      </ul>
    </div>
  );
}

function Marks() {
  const marks = useStore(pageEditStore, (state) => state.marks);
  const previews = useStore(pageEditStore, (state) => state.previews);
  const pages = useMemo(() => markRowsByPage(marks, previews), [marks, previews]);
  return (
    <ol className="marks">
      {[...pages].map(([page, rows]) => (
        <li key={page}>
          <h4>Page {page}</h4>
          <ul>
            {rows.map((row) => (
              <MarkLine key={row.id} row={row} />
            ))}
          </ul>
        </li>
      ))}
    </ol>
  );
}

function MarkLine({ row: { id, label, overlay, author, date } }: { readonly row: MarkRow }) {
  const by = authorAndTime(author, date, Date.now());
  return (
    <li>
      <button type="button" className="list-row" title={label} onClick={() => goToMark(id)}>
        <span className="cut">{label}</span>
        {overlay && <span className="quiet cut">Shows "{overlay}"</span>}
        {by && <span className="quiet cut">{by}</span>}
      </button>
      <BarButton icon="trash" label="Remove mark" small onClick={() => removeMarks([id])} />
    </li>
  );
}
